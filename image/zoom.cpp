/*
 * Stretches or shrinks pictures of four bytes a pixel by bilinear interpolation. The public
 * functions differ in how they find a row, by offset or through a table of pointers, and hand this
 * to Stretch as two lambdas. For each output row, StretchRow first blends neighbours across the
 * upper source row into the output; a second pass then blends the lower source row over it, so no
 * buffer in between is needed.
 */
#include "image/zoom.h"

#include <algorithm>

#include "image/switches.h"

namespace {

constexpr int kOne = 1 << 16;  // positions have 16 bits of fraction, of which 7 count

struct Position {
  uint32_t pixel;
  int weight;  // of the next one, out of 128
  // Shifts bind tighter than &, so this takes the top 7 bits of the fraction: 0x18000 gives pixel
  // 1 and weight 64, halfway to pixel 2.
  explicit Position(uint32_t at) : pixel(at >> 16), weight(static_cast<int>(at >> 9 & 127)) {}
};

// Calls put with each of the four bytes of every pixel of a stretched row.
template <typename Put>
void StretchRow(const uint8_t* source, int source_width, int width, uint32_t step, Put put) {
  uint32_t at = 0;
  for (int x = 0; x < width; ++x, at += step) {
    const Position position(at);
    const uint8_t* left = source + 4 * size_t{position.pixel};
    // The last pixel has no right neighbour and is blended with itself, so nothing behind the row
    // is read.
    const uint8_t* right = left + (position.pixel + 1 < static_cast<uint32_t>(source_width) ? 4 : 0);
    for (int i = 0; i < 4; ++i) {
      put(4 * x + i, (left[i] * (128 - position.weight) + right[i] * position.weight) >> 7);
    }
  }
}

template <typename Row, typename SourceRow>
void Stretch(int width, int height, int source_width, int source_height, Row row, SourceRow source_row) {
  if (width <= 0 || height <= 0 || source_width <= 0 || source_height <= 0) return;
  if (std::max(source_width, source_height) >= kOne / 2) return;
  // The limit above keeps this product in an int: 32767 * 65536 is 2147418112. Rounding down keeps
  // positions inside the source; 2 pixels to 4 give a step of 32768.
  const auto step_x = static_cast<uint32_t>(source_width * kOne / width);
  const auto step_y = static_cast<uint32_t>(source_height * kOne / height);
  uint32_t at = 0;
  for (int y = 0; y < height; ++y, at += step_y) {
    auto* out = reinterpret_cast<uint8_t*>(row(y));
    const Position position(at);
    const int above = static_cast<int>(position.pixel);
    StretchRow(source_row(above), source_width, width, step_x,
               [&](int i, int value) { out[i] = static_cast<uint8_t>(value); });
    if (position.weight == 0) continue;
    StretchRow(source_row(std::min(above + 1, source_height - 1)), source_width, width, step_x, [&](int i, int value) {
      // out holds the upper row's value: 100 against 50 at weight 64 becomes 100 - 25 = 75.
      out[i] = static_cast<uint8_t>(out[i] + (((value - out[i]) * position.weight) >> 7));
    });
  }
}

}  // namespace

void POSTPROC_ZoomImageRGB32(const uint8_t* source, int source_width, int source_height, uint32_t* destination,
                             int width, int height) {
  // Column width - 3 is read below, which needs three columns.
  if (width < 3) return;
  auto row = [&](int y) { return destination + static_cast<ptrdiff_t>(y) * width; };
  Stretch(width, height, source_width, source_height, row,
          [&](int y) { return source + 4 * static_cast<ptrdiff_t>(y) * source_width; });
  for (int y = 0; y < height; ++y) std::fill_n(row(y) + width - 2, 2, row(y)[width - 3]);
}

void Shrink_Stretch(uint32_t* destination, int width, int height, const uint8_t* source, int source_width,
                    int source_height) {
  POSTPROC_ZoomImageRGB32(source, source_width, source_height, destination, width, height);
}

void ZoomImage(const uint8_t* source, int source_width, int source_height, uint32_t* destination, int width,
               int height) {
  if (VEK_MMX_ENABLED_FLAG) {
    POSTPROC_ZoomImageRGB32(source, source_width, source_height, destination, width, height);
  }
}

void _Thum_BlitStretch(uint32_t* const* destination, int width, int height, const uint8_t* const* source,
                       int source_width, int source_height) {
  // Rows need not be adjacent in memory, as each is looked up.
  Stretch(
      width, height, source_width, source_height, [&](int y) { return destination[y]; },
      [&](int y) { return source[y]; });
}
