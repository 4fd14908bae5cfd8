/*
 * Predicts macroblocks of the enhancement layer by doubling blocks of the base layer in both
 * directions. svac_predict_from_base finds the matching base part and passes luma and chroma on to
 * upsample. Even rows come from base rows and odd ones from filtered rows between them;
 * store_doubled then does the same along each row.
 */
#include "codecs/svac/svac_upsample.h"

#include <cstring>

namespace {

// Rows of samples as vectors of the compiler's, which it maps to whatever the processor has.
using Bytes8 = uint8_t __attribute__((vector_size(8)));
using Row = int16_t __attribute__((vector_size(16)));

Row load_row(const uint8_t* from) {
  Bytes8 bytes;
  std::memcpy(&bytes, from, sizeof bytes);
  return __builtin_convertvector(bytes, Row);
}

Row half(Row a, Row b, Row c, Row d) {
  // Weights of -1, 9, 9, -1 over 16: samples 0, 100, 200, 200 give 2508 >> 4 = 156. Sums stay
  // within 16 bits, but 0, 255, 255, 0 would give 287, hence the clipping.
  const Row value = ((b + c) * 9 - a - d + 8) >> 4, black = {}, white = black + 255;
  const Row positive = value > black ? value : black;
  return positive < white ? positive : white;
}

// A row of the base block, seen from one sample to the left up to two to the right.
struct Shifted {
  Row at[4];
};

// C components in turn.
template <int C>
void store_doubled(uint8_t* dst, const Shifted& row) {
  const Bytes8 whole = __builtin_convertvector(row.at[1], Bytes8);
  const Bytes8 between = __builtin_convertvector(half(row.at[0], row.at[1], row.at[2], row.at[3]), Bytes8);
  // Indices from 8 up pick from between. With two components the pairs must stay whole, so they
  // alternate two bytes at a time.
  const auto mixed =
      C == 1 ? __builtin_shufflevector(whole, between, 0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15)
             : __builtin_shufflevector(whole, between, 0, 1, 8, 9, 2, 3, 10, 11, 4, 5, 12, 13, 6, 7, 14, 15);
  std::memcpy(dst, &mixed, 16);
}

template <int C>
void upsample(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* base, ptrdiff_t base_stride) {
  constexpr int kRows = 8 / C;
  Shifted rows[kRows + 3];
  for (int y = 0; y < kRows + 3; ++y) {
    // A step of C keeps each chroma component among its own samples. Base row y lands in rows[y +
    // 1].
    for (int i = 0; i < 4; ++i) rows[y].at[i] = load_row(base + (y - 1) * base_stride + C * (i - 1));
  }
  for (int y = 0; y < kRows; ++y) {
    // The centres come from the vertical halves after their clipping.
    Shifted below;
    for (int i = 0; i < 4; ++i)
      below.at[i] = half(rows[y].at[i], rows[y + 1].at[i], rows[y + 2].at[i], rows[y + 3].at[i]);
    store_doubled<C>(dst + 2 * y * dst_stride, rows[y + 1]);
    store_doubled<C>(dst + (2 * y + 1) * dst_stride, below);
  }
}

}  // namespace

void SVACDEC_svc_pred_luma(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* base, ptrdiff_t base_stride) {
  upsample<1>(dst, dst_stride, base, base_stride);
}

void SVACDEC_svc_pred_chroma(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* base, ptrdiff_t base_stride) {
  upsample<2>(dst, dst_stride, base, base_stride);
}

bool svac_predict_from_base(const SVACDEC_CONTEXT& ctx, const SvacSlice& slice, int mb_x, int mb_y) {
  const SvacPart& source = ctx.unit.parts[0][slice.second_field];
  const SvacView &base = source.view, &full = slice.part->view;
  // The filter reads past the block, and so past the picture at its edges, which is why the base
  // must be padded first.
  if (!source.padded || base.planes->content != full.planes->content) return false;
  SVACDEC_svc_pred_luma(full.luma + 16 * (mb_y * full.stride + mb_x), full.stride,
                        base.luma + 8 * (mb_y * base.stride + mb_x), base.stride);
  SVACDEC_svc_pred_chroma(full.chroma + 8 * (mb_y * full.stride + 2 * mb_x), full.stride,
                          base.chroma + 4 * (mb_y * base.stride + 2 * mb_x), base.stride);
  return true;
}
