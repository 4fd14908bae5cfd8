/*
 * SSSE3 forms of the quarter-sample passes, with eight outputs at a time in 16-bit lanes.
 * Pass::row pairs its samples by shuffling a register, Pass::columns by interleaving lines. Both
 * hand the pairs to filter and the packed result to store, which does the averaging and writes.
 * The shuffle orders, mirroring included, are worked out at compile time.
 */
#include "codecs/mpeg4/mpeg4_quarterpel.h"
#include "codecs/support/lanes.h"

#if ZELVO_LANES
#include <tmmintrin.h>

using namespace mpeg4_quarterpel;

namespace {

// Eight outputs; pair(i) gives, for each of them, the samples under taps 2i and 2i + 1.
template <class Pair>
[[gnu::always_inline]] inline __m128i filter(int rounding, Pair pair) {
  __m128i sum = _mm_set1_epi16(static_cast<int16_t>(16 - rounding));
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    // Each lane holds two taps, the first in its low byte: -1 and 3 make 3 * 256 + 255. The
    // samples have to be the first operand, which is the unsigned one. Sums stay within 16 bits,
    // between -14 * 255 = -3570 and 46 * 255 = 11730 before the rounding term.
    const __m128i taps = _mm_set1_epi16(static_cast<int16_t>(kTaps[2 * i + 1] * 256 + (kTaps[2 * i] & 255)));
    sum = _mm_add_epi16(sum, _mm_maddubs_epi16(pair(i), taps));
  }
  return _mm_srai_epi16(sum, 5);
}

// Shuffles that pair the samples for outputs first to first + 7; place(m) is where the register holds sample m.
struct Shuffles {
  alignas(16) int8_t of[4][16];
};
template <class Place>
consteval Shuffles shuffles(int size, int first, Place place) {
  Shuffles all = {};
  for (int pair = 0; pair < 4; ++pair) {
    for (int i = 0; i < 16; ++i) {
      // For output 0 the first pair asks for samples -3 and -2, which mirror to 2 and 1.
      all.of[pair][i] = static_cast<int8_t>(place(mirrored(first + i / 2 + 2 * pair + i % 2 - 3, size)));
    }
  }
  return all;
}
constexpr Shuffles kLeftOf16 = shuffles(16, 0, [](int m) { return m; });
// Outputs 8 to 15 look no further back than sample 5, so a register that begins with sample 1
// serves them and also holds sample 16.
constexpr Shuffles kRightOf16 = shuffles(16, 8, [](int m) { return m - 1; });
// Samples 0 to 7 lie in the low half and 1 to 8 in the high one, which puts sample 8 in byte 15.
constexpr Shuffles kAllOf8 = shuffles(8, 0, [](int m) { return m < 8 ? m : 15; });

[[gnu::always_inline]] inline __m128i filter_row(__m128i samples, const Shuffles& order, int rounding) {
  return filter(rounding, [&](int i) { return _mm_shuffle_epi8(samples, lanes::load<16>(order.of[i])); });
}

template <int SIZE, bool VERTICAL, Neighbour NEIGHBOUR, bool ADD>
struct Pass {
  static void run(uint8_t* dst, const uint8_t* src, int count, ptrdiff_t stride, int rounding) {
    if constexpr (VERTICAL) {
      // count plays no part here: all SIZE columns are filtered together.
      columns(dst, src, stride, rounding);
    } else {
      for (; count > 0; --count, dst += stride, src += stride) row(dst, src, rounding);
    }
  }

  [[gnu::always_inline]] static void row(uint8_t* dst, const uint8_t* src, int rounding) {
    const __m128i before = lanes::load<SIZE>(src), behind = lanes::load<SIZE>(src + 1);
    const __m128i left = SIZE == 16 ? filter_row(before, kLeftOf16, rounding)
                                    : filter_row(_mm_unpacklo_epi64(before, behind), kAllOf8, rounding);
    const __m128i right = SIZE == 16 ? filter_row(behind, kRightOf16, rounding) : left;
    // Packing with unsigned saturation does the clipping to 0 to 255.
    store(dst, _mm_packus_epi16(left, right), before, behind, rounding);
  }

  [[gnu::always_inline]] static void columns(uint8_t* dst, const uint8_t* src, ptrdiff_t stride, int rounding) {
    __m128i line[SIZE + 7];
    for (int i = 0; i < SIZE + 7; ++i) line[i] = lanes::load<SIZE>(src + mirrored(i - 3, SIZE) * stride);
    for (int k = 0; k < SIZE; ++k, dst += stride) {
      const __m128i* const at = line + k;
      const __m128i left = filter(rounding, [&](int i) { return _mm_unpacklo_epi8(at[2 * i], at[2 * i + 1]); });
      const __m128i right =
          SIZE == 16 ? filter(rounding, [&](int i) { return _mm_unpackhi_epi8(at[2 * i], at[2 * i + 1]); }) : left;
      store(dst, _mm_packus_epi16(left, right), at[3], at[4], rounding);
    }
  }

  [[gnu::always_inline]] static void store(uint8_t* dst, __m128i value, __m128i before, __m128i behind, int rounding) {
    if constexpr (NEIGHBOUR != kNone) {
      const __m128i other = NEIGHBOUR == kBefore ? before : behind;
      // _mm_avg_epu8 rounds up. Where the lowest bits differ the sum was odd, and rounding 1 takes
      // the extra 1 off again: 10 and 13 give 12, then 11. It works as a mask, so it must be 0 or
      // 1.
      const __m128i rounded_up = _mm_and_si128(_mm_xor_si128(value, other), _mm_set1_epi8(static_cast<char>(rounding)));
      value = _mm_sub_epi8(_mm_avg_epu8(value, other), rounded_up);
    }
    lanes::store<SIZE>(dst, ADD ? _mm_avg_epu8(value, lanes::load<SIZE>(dst)) : value);
  }
};

}  // namespace

void mpeg4_fill_quarterpel_ssse3(MP4DEC_KERNELS& table) {
  constexpr MP4DEC_QP_FUNCS kPut = passes<Pass, false>(), kAdd = passes<Pass, true>();
  table.put.QP_Funcs = kPut;
  table.add.QP_Funcs = kAdd;
}
#endif
