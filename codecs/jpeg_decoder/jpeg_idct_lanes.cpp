/*
 * Fills the kernel table with SSE2 forms of the transform. Whole blocks go straight to the
 * picture, and a pair is two of them in turn. put_halved keeps the rows in registers, clears the
 * block and averages neighbours before it stores.
 */
#include "codecs/idct/idct_lanes.h"
#include "codecs/jpeg_decoder/jpeg_kernels.h"

#if ZELVO_LANES
namespace {

void JPGDEC_idct8x8_put_sse2(uint8_t* dst, uint32_t stride, int16_t* coef, uint32_t, uint32_t) {
  idct::write_block<idct::Output::kStore>(coef, IdctRounders, dst, stride);
}

void pair_sse2(uint8_t* first, uint32_t first_stride, uint8_t* second, uint32_t second_stride, int16_t* coef) {
  JPGDEC_idct8x8_put_sse2(first, first_stride, coef, 0, 0);
  JPGDEC_idct8x8_put_sse2(second, second_stride, coef + 64, 0, 0);
}

template <int H_SHIFT, int V_SHIFT>
void put_halved(uint8_t* dst, uint32_t stride, int16_t* coef, uint32_t column_parity, uint32_t row_parity) {
  __m128i rows[8];
  idct::packed_rows(coef, IdctRounders, rows);
  idct::clear_block(coef);
  dst += 4 * (H_SHIFT * column_parity + V_SHIFT * row_parity * size_t{stride});
  for (int y = 0; y < 8; y += 1 << V_SHIFT, dst += stride) {
    // Rows that are joined are added unclipped; otherwise each is clipped to 0..255 first, as in
    // the plain loops of Packed.
    __m128i sums =
        V_SHIFT ? _mm_add_epi16(rows[y], rows[y + V_SHIFT]) : lanes::widen(_mm_packus_epi16(rows[y], rows[y]));
    if constexpr (H_SHIFT) {
      sums = _mm_madd_epi16(sums, _mm_set1_epi16(1));
      sums = _mm_packs_epi32(sums, sums);
    }
    constexpr int kShift = H_SHIFT + V_SHIFT;
    // For shifts of 1 and 2 half the divisor equals the shift, so kShift is also the rounder.
    lanes::store_clipped<(8 >> H_SHIFT)>(dst, _mm_srai_epi16(_mm_add_epi16(sums, _mm_set1_epi16(kShift)), kShift));
  }
}

}  // namespace

void JPGDEC_fill_sse2(JpegDecoderKernels& kernels) {
  kernels = {{JPGDEC_idct8x8_put_sse2, put_halved<1, 0>, put_halved<0, 1>, put_halved<1, 1>}, pair_sse2};
}
#endif
