/*
 * Puts transformed blocks into planes whose stride is their width. JPGDEC_put_block chooses a
 * kernel by the plane's shifts and trims what hangs over the right and bottom edges.
 * JPGDEC_fill_beyond paints grey what lies outside the given columns and rows of blocks.
 */
#include <algorithm>

#include "codecs/jpeg_decoder/jpeg_context.h"

void JPGDEC_put_block(const JPGDEC_CTX* ctx, int c, uint32_t column, uint32_t row, int16_t* block) {
  const JpegPlane& plane = ctx->planes[c];
  JpegPut* const put = ctx->kernels.idct8x8_put[plane.h_shift + 2 * plane.v_shift];
  const uint32_t width = 8 >> plane.h_shift, height = 8 >> plane.v_shift;
  const uint32_t x = column * width, y = row * height;
  if (x + width <= plane.width && y + height <= plane.height) {
    // Halved across, column 5 has x = 20: the 8x8 square starts at 16 and the odd parity adds 4.
    put(plane.samples + size_t{y / 8 * 8} * plane.width + x / 8 * 8, plane.width, block, column % 2, row % 2);
  } else if (x < plane.width && y < plane.height) {
    uint8_t samples[8][8];
    put(samples[0], 8, block, 0, 0);
    for (uint32_t i = 0; i < std::min(height, plane.height - y); ++i) {
      std::copy_n(samples[i], std::min(width, plane.width - x), plane.samples + size_t{y + i} * plane.width + x);
    }
  } else {
    // Kernels leave a block cleared, so a skipped one is cleared too.
    std::fill_n(block, 64, int16_t{0});
  }
}

void JPGDEC_fill_beyond(const JPGDEC_CTX* ctx, int c, uint32_t columns, uint32_t rows) {
  const JpegPlane& plane = ctx->planes[c];
  const uint32_t width = std::min(columns * (8 >> plane.h_shift), plane.width), height = rows * (8 >> plane.v_shift);
  for (uint32_t y = 0; y < plane.height; ++y) {
    uint8_t* const line = plane.samples + size_t{y} * plane.width;
    std::fill(line + (y < height ? width : 0), line + plane.width, uint8_t{128});
  }
}
