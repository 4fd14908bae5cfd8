/*
 * Fills the 8x8 luma and chroma intra slots with forms that build a whole row in a register and
 * give the same samples as the portable kernels. predict prepares one register from above and one
 * from the left, then combines them for each row. The diagonal modes filter one long line once and
 * store it at a different byte offset for each row. The slots for 4x4 luma and the chroma plane
 * aren't written here, so svac_fill_intra has to run first.
 */
#include <utility>

#include "codecs/support/edge_lanes.h"
#include "codecs/svac/svac_kernels.h"

// Intra prediction with a row in one register: 8 samples of luma (C = 1), or 8 pairs of chroma (C = 2).

#if ZELVO_LANES
namespace {

using namespace lanes;

// (a + 2 * b + c + 2) >> 2
inline __m128i low_pass(__m128i a, __m128i b, __m128i c) {
  // The inner mean must round down. For a = 0, b = 0, c = 1 the result is 0, but rounding up twice
  // would give 1.
  return mean(mean_down(a, c), b);
}

template <int BYTES, int C>
inline __m128i smoothed(const uint8_t* before) {
  return low_pass(load<BYTES>(before), load<BYTES>(before + C), load<BYTES>(before + 2 * C));
}

// Hands over the row number as a type, because the shuffles and byte shifts need their counts at
// compile time.
template <class Row>
inline void for_rows(Row row) {
  [&]<int... Y>(std::integer_sequence<int, Y...>) {
    (row(std::integral_constant<int, Y>()), ...);
  }
  (std::make_integer_sequence<int, 8>());
}

// The 16-bit lane Y in all lanes.
template <int Y>
inline __m128i repeat(__m128i words) {
  // Doubling puts lane Y twice into one 32-bit lane, which the shuffle then spreads. Y = 6 takes
  // the high half and its lane 2, with the control 0xAA.
  const __m128i doubled = Y < 4 ? _mm_unpacklo_epi16(words, words) : _mm_unpackhi_epi16(words, words);
  return _mm_shuffle_epi32(doubled, (Y & 3) * 0x55);
}

template <int C, SvacLumaMode MODE>
void predict(uint8_t* dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride) {
  constexpr int kBytes = 8 * C;
  constexpr bool kFromLeft = MODE == kSvacHorizontal || MODE == kSvacDcLeft;
  __m128i above = all(128), beside = above;
  if (MODE == kSvacVertical) above = load<kBytes>(top + C);
  if (MODE == kSvacDc || MODE == kSvacDcTop) above = smoothed<kBytes, C>(top);
  if (MODE == kSvacHorizontal) beside = load<kBytes>(left + C);
  if (MODE == kSvacDc || MODE == kSvacDcLeft) beside = smoothed<kBytes, C>(left);
  // repeat spreads 16-bit lanes. A chroma pair is one already, while a luma sample must be doubled
  // to fill one.
  if (C == 1) beside = _mm_unpacklo_epi8(beside, beside);
  for_rows([&](auto y) {
    const __m128i own = repeat<y()>(beside);
    store<kBytes>(dst + y() * stride, MODE == kSvacDc ? mean_down(above, own) : kFromLeft ? own : above);
  });
}

void down_left(uint8_t* dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride) {
  // Byte i is centred on sample i + 1, and row y starts at sample y + 2, hence the shift by y + 1.
  const __m128i line = mean_down(smoothed<16, 1>(top), smoothed<16, 1>(left));
  for_rows([&](auto y) { store<8>(dst + y() * stride, _mm_srli_si128(line, decltype(y)::value + 1)); });
}

void down_right(uint8_t* dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride) {
  uint64_t downwards;
  std::memcpy(&downwards, left + 1, 8);
  const uint64_t upwards = __builtin_bswap64(downwards);
  const __m128i before = _mm_unpacklo_epi64(load<8>(&upwards), load<8>(top));
  // One run goes from left[8] up to left[1], then from the corner to top[8]. It has 17 samples, so
  // the upper half is loaded anew to bring in top[8].
  const __m128i middle = _mm_unpacklo_epi64(_mm_srli_si128(before, 1), load<8>(top + 1));
  const __m128i line = low_pass(before, middle, _mm_srli_si128(middle, 1));
  // Row 0 starts at byte 7, centred on the corner. Byte 15 was filtered with a zero shifted in,
  // but the last byte used is 14.
  for_rows([&](auto y) { store<8>(dst + y() * stride, _mm_srli_si128(line, 7 - decltype(y)::value)); });
}

}  // namespace

void svac_fill_intra_lanes(SVACDEC_simd_funcs& table) {
  table.intra_pred_l[kSvacVertical] = predict<1, kSvacVertical>;
  table.intra_pred_l[kSvacHorizontal] = predict<1, kSvacHorizontal>;
  table.intra_pred_l[kSvacDc] = predict<1, kSvacDc>;
  table.intra_pred_l[kSvacDownLeft] = down_left;
  table.intra_pred_l[kSvacDownRight] = down_right;
  table.intra_pred_l[kSvacDcLeft] = predict<1, kSvacDcLeft>;
  table.intra_pred_l[kSvacDcTop] = predict<1, kSvacDcTop>;
  table.intra_pred_l[kSvacDc128] = predict<1, kSvacDc128>;
  table.intra_pred_c[kSvacChromaDc] = predict<2, kSvacDc>;
  table.intra_pred_c[kSvacChromaHorizontal] = predict<2, kSvacHorizontal>;
  table.intra_pred_c[kSvacChromaVertical] = predict<2, kSvacVertical>;
  table.intra_pred_c[kSvacChromaDcLeft] = predict<2, kSvacDcLeft>;
  table.intra_pred_c[kSvacChromaDcTop] = predict<2, kSvacDcTop>;
  table.intra_pred_c[kSvacChromaDc128] = predict<2, kSvacDc128>;
}
#endif
