/*
 * SSE2 counterparts of the four functions in svac_transform.cpp, for builds with ZELVO_LANES. A
 * vector holds four 32-bit sums, so one call of svac_inverse8 or svac_inverse4 handles four rows
 * or columns, and transposes turn the data between the passes. svac_fill_transform_lanes writes
 * the same table entries as svac_fill_transforms, so on one table the later call decides. Here too
 * the input buffers are left zeroed.
 */
#include "codecs/support/lanes.h"
#include "codecs/svac/svac_kernels.h"
#include "codecs/svac/svac_transform.h"

#if ZELVO_LANES
namespace {

using namespace lanes;
using Sums = uint32_t __attribute__((vector_size(16)));

[[gnu::always_inline]] inline void transpose(const Sums* in, Sums* out) {
  // All four inputs are read before the first output is written, so in and out may be the same
  // array.
  const __m128i a = _mm_unpacklo_epi32(__m128i(in[0]), __m128i(in[1])),
                b = _mm_unpacklo_epi32(__m128i(in[2]), __m128i(in[3]));
  const __m128i c = _mm_unpackhi_epi32(__m128i(in[0]), __m128i(in[1])),
                d = _mm_unpackhi_epi32(__m128i(in[2]), __m128i(in[3]));
  out[0] = Sums(_mm_unpacklo_epi64(a, b));
  out[1] = Sums(_mm_unpackhi_epi64(a, b));
  out[2] = Sums(_mm_unpacklo_epi64(c, d));
  out[3] = Sums(_mm_unpackhi_epi64(c, d));
}

// Four columns of four rows of coefficients.
[[gnu::always_inline]] inline void load_columns(const int32_t* first, int stride, Sums* columns) {
  Sums rows[4];
  for (int y = 0; y < 4; ++y) rows[y] = Sums(load<16>(first + y * stride));
  transpose(rows, columns);
}

// With memset the compiler may choose a string instruction, which takes longer to start than this takes.
[[gnu::always_inline]] inline void clear(void* block, int bytes) {
#pragma GCC unroll 16
  // Works in whole vectors, so bytes must be a multiple of 16: 100 would clear 112.
  for (int i = 0; i < bytes; i += 16) store<16>(static_cast<uint8_t*>(block) + i, _mm_setzero_si128());
}

// Rounds only after the narrowing, where nothing can wrap.
template <int SHIFT>
[[gnu::always_inline]] inline __m128i rounded(Sums left, Sums right) {
  // Shifting by one less keeps a bit of fraction for the rounding below. With SHIFT 11 a sum of
  // 3072, which is 1.5, becomes 3, then 4, then 2.
  const __m128i doubled =
      _mm_packs_epi32(_mm_srai_epi32(__m128i(left), SHIFT - 1), _mm_srai_epi32(__m128i(right), SHIFT - 1));
  return _mm_srai_epi16(_mm_adds_epi16(doubled, _mm_set1_epi16(1)), 1);
}

// Calls use(y, residuals) for each row of a block that has no coefficients below ROWS.
template <int ROWS, class Use>
[[gnu::always_inline]] inline void transform_rows(int32_t* coefficients, Use use) {
  // Row y is split into left[y] and right[y]. They start as zeros because with ROWS 4 the loop
  // fills only the first four, while the second pass reads all eight.
  Sums left[8] = {}, right[8] = {};
  for (int top = 0; top < ROWS; top += 4) {
    Sums line[8];
    load_columns(coefficients + 8 * top, 8, line);
    load_columns(coefficients + 8 * top + 4, 8, line + 4);
    svac_inverse8(line);
    // The first pass drops 3 bits, as in the plain version. The 3 of the second pass are part of
    // the 11 that rounded takes off.
    for (Sums& sums : line) sums = Sums(_mm_srai_epi32(__m128i(sums), 3));
    transpose(line, left + top);
    transpose(line + 4, right + top);
  }
  clear(coefficients, 32 * ROWS);
  svac_inverse8(left);
  svac_inverse8(right);
  for (int y = 0; y < 8; ++y) use(y, rounded<11>(left[y], right[y]));
}

template <class Use>
[[gnu::always_inline]] inline void transform8x8(int32_t* coefficients, Use use) {
  // Rows of zeros transform to zeros, so when the lower 32 coefficients are all zero, their first
  // pass can be left out. 0xFFFF means that every byte of the four comparisons matched.
  __m128i lower = _mm_setzero_si128();
  for (int i = 32; i < 64; i += 4) lower |= load<16>(coefficients + i);
  if (_mm_movemask_epi8(_mm_cmpeq_epi32(lower, _mm_setzero_si128())) == 0xFFFF) {
    transform_rows<4>(coefficients, use);
  } else {
    transform_rows<8>(coefficients, use);
  }
}

template <int N>
[[gnu::always_inline]] inline void add_row(uint8_t* row, __m128i residuals) {
  // The sum can't overflow 16 bits, since rounded returns at most 16383 and at least -16384.
  store_clipped<N>(row, _mm_add_epi16(load_wide<N>(row), residuals));
}

void SVACDEC_idct8x8_add_lum_sse2(uint8_t* dst, int32_t* coefficients, ptrdiff_t stride) {
  transform8x8(coefficients, [&](int y, __m128i residuals) { add_row<8>(dst + y * stride, residuals); });
}

void SVACDEC_idct8x8_cr_sse2(int16_t* out, int32_t* coefficients, ptrdiff_t stride) {
  transform8x8(coefficients, [&](int y, __m128i residuals) { store<16>(out + y * stride, residuals); });
}

void SVACDEC_idct4x4_add_lum_sse2(uint8_t* dst, int32_t* coefficients, ptrdiff_t stride) {
  Sums columns[4], rows[4];
  load_columns(coefficients, 4, columns);
  // As in the plain version, 64 coefficients are cleared though only 16 were read.
  clear(coefficients, 256);
  svac_inverse4(columns);
  transpose(columns, rows);
  svac_inverse4(rows);
  for (int y = 0; y < 4; ++y) add_row<4>(dst + y * stride, rounded<10>(rows[y], rows[y]));
}

void SVACDEC_rec_cr_nv12_sse2(int16_t* residual, const uint8_t* pred, uint8_t* dst, ptrdiff_t dst_stride,
                              ptrdiff_t pred_stride) {
  for (int y = 0; y < 8; ++y) {
    const __m128i cb = load<16>(residual + 8 * y), cr = load<16>(residual + 64 + 8 * y);
    const __m128i pairs = load<16>(pred + y * pred_stride);
    // The residuals come from memory and may have any 16-bit value, so the additions saturate
    // before the pack clips to 0 to 255.
    store<16>(dst + y * dst_stride, _mm_packus_epi16(_mm_adds_epi16(widen(pairs), _mm_unpacklo_epi16(cb, cr)),
                                                     _mm_adds_epi16(widen_high(pairs), _mm_unpackhi_epi16(cb, cr))));
    clear(residual + 8 * y, 16);
    clear(residual + 64 + 8 * y, 16);
  }
}

}  // namespace

void svac_fill_transform_lanes(SVACDEC_simd_funcs& table) {
  table.idct8x8_add_lum = SVACDEC_idct8x8_add_lum_sse2;
  table.idct4x4_add_lum = SVACDEC_idct4x4_add_lum_sse2;
  table.idct8x8_cr = SVACDEC_idct8x8_cr_sse2;
  table.rec_cr_nv12 = SVACDEC_rec_cr_nv12_sse2;
}
#endif
