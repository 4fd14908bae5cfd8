/*
 * Adds residuals to predicted samples one sample at a time, and writes PCM samples in place of a
 * prediction. hevc_fill_transform enters the kernels for one bit depth in a table, through which
 * they are then called. Each residual kernel adds into dst, clips there and sets the coefficients
 * it used back to zero, so that the buffer is clear for the next block.
 */
#include <algorithm>

#include "codecs/hevc/hevc_kernels_forms.h"
#include "codecs/hevc/hevc_kernels_tables.h"
#include "common/BitReader.h"

namespace {

template <int DEPTH>
void put_pcm(uint8_t* dst, ptrdiff_t stride, int size, zelvo::BitReader& bits, int pcm_bit_depth) {
  for (int y = 0; y < size; ++y, dst += stride) {
    for (int x = 0; x < size; ++x) {
      const uint32_t value = bits.Read(static_cast<unsigned>(pcm_bit_depth));
      // With 5-bit PCM in 8-bit video the shift is 3, so 31 becomes 248. pcm_bit_depth must not
      // exceed DEPTH, or the shift would be negative.
      hevc_samples<DEPTH>(dst)[x] = static_cast<HevcSample<DEPTH>>(value << (DEPTH - pcm_bit_depth));
    }
  }
}

template <int DEPTH, int N, int SHIFT, class Value>
void add_row(uint8_t* dst, const Value* values) {
  HevcSample<DEPTH>* row = hevc_samples<DEPTH>(dst);
  // 1 << SHIFT >> 1 is half a unit, and 0 when SHIFT is 0, so bypassed values are added unchanged.
  for (int x = 0; x < N; ++x) row[x] = hevc_clip_sample<DEPTH>(row[x] + ((values[x] + (1 << SHIFT >> 1)) >> SHIFT));
}

// Bypass and transform skip differ only in the shift.
template <int DEPTH, int N, int SHIFT>
void add_untransformed(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride) {
  for (int y = 0; y < N; ++y) add_row<DEPTH, N, SHIFT>(dst + y * stride, coeffs + y * N);
  std::fill_n(coeffs, N * N, 0);
}

template <int DEPTH, int N>
void transform_add(const HevcBasis<N>& basis, uint8_t* dst, int16_t* coeffs, ptrdiff_t stride, int last_x, int last_y) {
  for (int y = 0; y < N; ++y) {
    int columns[N] = {};
    // Rows past last_y must hold zeros: they are neither read here nor cleared below.
    for (int k = 0; k <= last_y; ++k) {
      for (int x = 0; x < N; ++x) columns[x] += coeffs[k * N + x] * basis.at[k][y];
    }
    int row[N] = {};
    for (int k = 0; k <= last_x; ++k) {
      const int16_t value = hevc_saturate((columns[k] + 64) >> 7);
      for (int x = 0; x < N; ++x) row[x] += value * basis.at[k][x];
    }
    add_row<DEPTH, N, 20 - DEPTH>(dst + y * stride, row);
  }
  std::fill_n(coeffs, N * (last_y + 1), 0);
}

template <int DEPTH>
void transform_4x4_luma_add(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride) {
  transform_add<DEPTH>(kHevcSines, dst, coeffs, stride, 3, 3);
}

template <int DEPTH, int N>
void idct_add(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride, int last_x, int last_y) {
  transform_add<DEPTH>(kHevcCosines<N>, dst, coeffs, stride, last_x, last_y);
}

template <int DEPTH, int LOG2>
void fill_size(HEVCDEC_dsp_table& table) {
  table.transquant_bypass[LOG2 - 2] = add_untransformed<DEPTH, 1 << LOG2, 0>;
  table.idct[LOG2 - 2] = idct_add<DEPTH, 1 << LOG2>;
}

}  // namespace

template <int DEPTH>
void hevc_fill_transform(HEVCDEC_dsp_table& table) {
  table.put_pcm = put_pcm<DEPTH>;
  // The shift is the 20 - DEPTH of the second pass less 7. At 8 bits a coefficient of 16 gives (16
  // + 16) >> 5 = 1.
  table.transform_skip = add_untransformed<DEPTH, 4, 13 - DEPTH>;
  table.idct_4x4_luma = transform_4x4_luma_add<DEPTH>;
  fill_size<DEPTH, 2>(table);
  fill_size<DEPTH, 3>(table);
  fill_size<DEPTH, 4>(table);
  fill_size<DEPTH, 5>(table);
}
template void hevc_fill_transform<8>(HEVCDEC_dsp_table&);
template void hevc_fill_transform<9>(HEVCDEC_dsp_table&);
template void hevc_fill_transform<10>(HEVCDEC_dsp_table&);
