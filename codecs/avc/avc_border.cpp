/*
 * Copies the edge samples of a decoded picture outwards into its borders, a range of macroblock
 * rows at a time. AVCDEC_line_mb_padding works out the addresses and calls the kernels through a
 * table that avc_fill_border must have filled before. The sides are padded first, then the lines
 * above and below, because those are copied at full length and so fill the corners too.
 */
#include <algorithm>
#include <cstring>

#include "codecs/avc/avc_types.h"

// Borders of replicated edge samples around a picture, so that motion compensation may point outside it. They are
// filled row by row while the picture is decoded and the row is still in the cache.

namespace {

// Lines of a frame or field that motion vectors can reach above and below it.
constexpr int kLumaLines = 20;
// Half of the luma lines, as 4:2:0 chroma has half the height.
constexpr int kChromaLines = 10;

// row points at the left end of the side border, not at the picture, and length covers both
// borders. The first picture sample is therefore at kAvcSideBorder and the last at length -
// kAvcSideBorder - 1.
void AVCDEC_line_mb_hor_padding_luma_c(uint8_t* row, int length, int step) {
  for (int y = 0; y < 16; ++y, row += step) {
    std::memset(row, row[kAvcSideBorder], kAvcSideBorder);
    std::memset(row + length - kAvcSideBorder, row[length - kAvcSideBorder - 1], kAvcSideBorder);
  }
}

// Cb and Cr alternate, so a pair is repeated instead of a byte; the border's width has to be even.
void fill_pairs(uint8_t* to, const uint8_t* pair) {
  const uint8_t cb = pair[0], cr = pair[1];
  for (int i = 0; i < kAvcSideBorder; i += 2) {
    to[i] = cb;
    to[i + 1] = cr;
  }
}

void AVCDEC_line_mb_hor_padding_chroma_c(uint8_t* row, int length, int step) {
  for (int y = 0; y < 8; ++y, row += step) {
    fill_pairs(row, row + kAvcSideBorder);
    // The last pair starts two bytes before the right border.
    fill_pairs(row + length - kAvcSideBorder, row + length - kAvcSideBorder - 2);
  }
}

template <int LINES>
void copy_line(uint8_t* to, const uint8_t* line, int length, int step) {
  for (int y = 0; y < LINES; ++y, to += step) std::memcpy(to, line, static_cast<size_t>(length));
}

// row is the topmost border line; the source is the picture's first line, 20 lines further down.
void AVCDEC_line_mb_vertop_padding_luma_c(uint8_t* row, int length, int step) {
  copy_line<kLumaLines>(row, row + kLumaLines * ptrdiff_t{step}, length, step);
}

void AVCDEC_line_mb_vertop_padding_chroma_c(uint8_t* row, int length, int step) {
  copy_line<kChromaLines>(row, row + kChromaLines * ptrdiff_t{step}, length, step);
}

// row is the first line below the picture, so the source is the line just before it.
void AVCDEC_line_mb_verbot_padding_luma_c(uint8_t* row, int length, int step) {
  copy_line<kLumaLines>(row, row - step, length, step);
}

void AVCDEC_line_mb_verbot_padding_chroma_c(uint8_t* row, int length, int step) {
  copy_line<kChromaLines>(row, row - step, length, step);
}

}  // namespace

// Enters the plain C++ versions; the second argument is not used.
void avc_fill_border(AvcKernels& table, unsigned) {
  table.line_mb_hor_padding_luma = AVCDEC_line_mb_hor_padding_luma_c;
  table.line_mb_hor_padding_chroma = AVCDEC_line_mb_hor_padding_chroma_c;
  table.line_mb_vertop_padding_luma = AVCDEC_line_mb_vertop_padding_luma_c;
  table.line_mb_vertop_padding_chroma = AVCDEC_line_mb_vertop_padding_chroma_c;
  table.line_mb_verbot_padding_luma = AVCDEC_line_mb_verbot_padding_luma_c;
  table.line_mb_verbot_padding_chroma = AVCDEC_line_mb_verbot_padding_chroma_c;
}

void AVCDEC_line_mb_padding(AVCDEC_CONTEXT* ctx, int first_row, int end_row) {
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  const int length = ctx->width + 2 * kAvcSideBorder;
  const int step = ctx->line_stride;
  const int rows = ctx->field_pic ? ctx->mb_height / 2 : ctx->mb_height;
  const int first_line = ctx->structure == kAvcBottomField ? 1 : 0;
  // Skips the upper border in lines of the full length, which leads to the left end of the first
  // picture line's border. A bottom field starts one line lower.
  uint8_t* luma = ctx->cur_pic->luma + (kAvcLumaBorder + first_line) * ptrdiff_t{length};
  uint8_t* chroma = ctx->cur_pic->chroma + (kAvcChromaBorder + first_line) * ptrdiff_t{length};

  end_row = std::min(end_row, rows);
  for (int row = first_row; row < end_row; ++row) {
    kernels.line_mb_hor_padding_luma(luma + 16 * row * ptrdiff_t{step}, length, step);
    kernels.line_mb_hor_padding_chroma(chroma + 8 * row * ptrdiff_t{step}, length, step);
  }
  // An empty range must stop here: with both rows at 0, the top border would be copied from a line
  // whose sides are not padded yet.
  if (first_row >= end_row) return;
  if (first_row == 0) {
    kernels.line_mb_vertop_padding_luma(luma - kLumaLines * ptrdiff_t{step}, length, step);
    kernels.line_mb_vertop_padding_chroma(chroma - kChromaLines * ptrdiff_t{step}, length, step);
  }
  // Runs with the batch that holds the last row: 68 rows put the first luma line below the picture
  // at 16 * 68 = 1088.
  if (end_row == rows) {
    kernels.line_mb_verbot_padding_luma(luma + 16 * rows * ptrdiff_t{step}, length, step);
    kernels.line_mb_verbot_padding_chroma(chroma + 8 * rows * ptrdiff_t{step}, length, step);
  }
}
