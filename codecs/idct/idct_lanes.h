/*
 * Turns coefficients into samples with eight or sixteen 16-bit lanes. packed_rows weighs each row
 * by multiply-adds and then runs column_pass over the registers; as each holds a whole row, the
 * columns are done side by side and nothing is transposed. OneBlock and TwoBlocks supply the
 * operations for that. write_block and write_two_blocks go on from there: they clear the
 * coefficients, add the samples already there if asked to, clip by saturating packs and store two
 * lines per step.
 */
#pragma once

#include "codecs/idct/idct.h"
#include "codecs/idct/idct_packed.h"
#include "codecs/support/lanes.h"

// The packed transform with a row in each register. All of it is inlined, for the reason given in lanes.h.
#if ZELVO_LANES
#if defined(__AVX2__)
#include <immintrin.h>
#endif

namespace idct {

// A row's weights as the multiply-add wants them: for the coefficients 0 and 2, 1 and 3, 4 and 6, 5 and 7.
struct alignas(16) PairedWeights {
  int16_t of[8][4][8];
};
inline constexpr PairedWeights kPairedWeights = [] {
  PairedWeights paired = {};
  for (int row = 0; row < 8; ++row) {
    for (int pair = 0; pair < 4; ++pair) {
      for (int i = 0; i < 8; ++i) {
        // Neighbouring i share the result i / 2 and differ in the coefficient: pair 3 with i = 5
        // holds the weight of coefficient 4 + 1 + 2 = 7 in result 2.
        paired.of[row][pair][i] = static_cast<int16_t>(row_weights(row)[i / 2][pair / 2 * 4 + pair % 2 + i % 2 * 2]);
      }
    }
  }
  return paired;
}();

struct OneBlock {
  using Row = __m128i;
  [[gnu::always_inline]] static Row add(Row a, Row b) { return _mm_adds_epi16(a, b); }
  [[gnu::always_inline]] static Row sub(Row a, Row b) { return _mm_subs_epi16(a, b); }
  [[gnu::always_inline]] static Row scale(Row a, int16_t factor) { return _mm_mulhi_epi16(a, _mm_set1_epi16(factor)); }
  [[gnu::always_inline]] static Row shift(Row a, int bits) { return _mm_srai_epi16(a, bits); }

  [[gnu::always_inline]] static Row row_pass(const int16_t* row, const int16_t (&weights)[4][8], int32_t rounder) {
    // 0xD8 swaps the middle two of four words, which gives the order 0 2 1 3 4 6 5 7. Each 32-bit
    // element is then a pair that the shuffles below can spread over a whole register.
    const Row pairs = _mm_shufflehi_epi16(_mm_shufflelo_epi16(lanes::load<16>(row), 0xD8), 0xD8);
    const Row p02 = _mm_madd_epi16(_mm_shuffle_epi32(pairs, 0x00), lanes::load<16>(weights[0]));
    const Row p13 = _mm_madd_epi16(_mm_shuffle_epi32(pairs, 0x55), lanes::load<16>(weights[1]));
    const Row p46 = _mm_madd_epi16(_mm_shuffle_epi32(pairs, 0xAA), lanes::load<16>(weights[2]));
    const Row p57 = _mm_madd_epi16(_mm_shuffle_epi32(pairs, 0xFF), lanes::load<16>(weights[3]));
    const Row even = _mm_add_epi32(_mm_add_epi32(p02, _mm_set1_epi32(rounder)), p46), odd = _mm_add_epi32(p13, p57);
    // even - odd yields the results 7, 6, 5, 4 in that order, so 0x1B reverses them before the
    // pack, which also saturates to 16 bits.
    return _mm_packs_epi32(_mm_srai_epi32(_mm_add_epi32(even, odd), kRowShift),
                           _mm_shuffle_epi32(_mm_srai_epi32(_mm_sub_epi32(even, odd), kRowShift), 0x1B));
  }
};

#if defined(__AVX2__)
// Two blocks that follow each other in memory, the second in the upper half of each register.
struct TwoBlocks {
  using Row = __m256i;
  [[gnu::always_inline]] static Row add(Row a, Row b) { return _mm256_adds_epi16(a, b); }
  [[gnu::always_inline]] static Row sub(Row a, Row b) { return _mm256_subs_epi16(a, b); }
  [[gnu::always_inline]] static Row scale(Row a, int16_t factor) {
    return _mm256_mulhi_epi16(a, _mm256_set1_epi16(factor));
  }
  [[gnu::always_inline]] static Row shift(Row a, int bits) { return _mm256_srai_epi16(a, bits); }

  template <int FIRST>
  [[gnu::always_inline]] static Row weigh_pair(Row row, const int16_t* weights) {
    // Takes the words FIRST and FIRST + 2 of each half: for FIRST = 4 the mask is 0x0D0C0908, the
    // bytes of words 4 and 6.
    const Row pair = _mm256_shuffle_epi8(row, _mm256_set1_epi32(0x05040100 + 0x02020202 * FIRST));
    return _mm256_madd_epi16(pair, _mm256_broadcastsi128_si256(lanes::load<16>(weights)));
  }
  [[gnu::always_inline]] static Row row_pass(const int16_t* row, const int16_t (&weights)[4][8], int32_t rounder) {
    // row + 64 is the same row of the next block, so one set of weights and one rounder serve
    // both.
    const Row both = _mm256_set_m128i(lanes::load<16>(row + 64), lanes::load<16>(row));
    const Row even = _mm256_add_epi32(_mm256_add_epi32(weigh_pair<0>(both, weights[0]), _mm256_set1_epi32(rounder)),
                                      weigh_pair<4>(both, weights[2]));
    const Row odd = _mm256_add_epi32(weigh_pair<1>(both, weights[1]), weigh_pair<5>(both, weights[3]));
    // Shuffle and pack work within each 128-bit half, so the two blocks don't mix.
    return _mm256_packs_epi32(_mm256_srai_epi32(_mm256_add_epi32(even, odd), kRowShift),
                              _mm256_shuffle_epi32(_mm256_srai_epi32(_mm256_sub_epi32(even, odd), kRowShift), 0x1B));
  }
};
#endif

// Leaves the results in rows, not clipped, and the coefficients as they are. The rounders should be a constant.
template <class Blocks = OneBlock>
[[gnu::always_inline]] inline void packed_rows(const int16_t* block, const Rounders& rounders,
                                               typename Blocks::Row (&rows)[8]) {
#pragma GCC unroll 8
  for (int y = 0; y < 8; ++y) rows[y] = Blocks::row_pass(block + 8 * y, kPairedWeights.of[y], rounders[y]);
  column_pass<Blocks>(rows);
}

[[gnu::always_inline]] inline void clear_block(int16_t* block) {
#pragma GCC unroll 8
  for (int y = 0; y < 8; ++y) lanes::store<16>(block + 8 * y, _mm_setzero_si128());
}

// The halves of a register to two lines.
[[gnu::always_inline]] inline void store_two_lines(uint8_t* target, size_t stride, __m128i samples) {
  lanes::store<8>(target, samples);
  _mm_storeh_pi(reinterpret_cast<__m64*>(target + stride), _mm_castsi128_ps(samples));
}

// Transforms a block, writes it as 8x8 samples and clears it.
template <Output OUTPUT>
[[gnu::always_inline]] inline void write_block(int16_t* block, const Rounders& rounders, uint8_t* target,
                                               size_t stride) {
  __m128i rows[8];
  packed_rows(block, rounders, rows);
  // The results are in rows by now, so the coefficients are no longer needed.
  clear_block(block);
#pragma GCC unroll 4
  for (int y = 0; y < 8; y += 2, target += 2 * stride) {
    __m128i upper = rows[y], lower = rows[y + 1];
    if constexpr (OUTPUT == Output::kAdd) {
      // This plain add can't overflow: -512 to 511 plus 0 to 255 stays well within 16 bits, and
      // the unsigned pack below clips the sum.
      upper = _mm_add_epi16(upper, lanes::load_wide<8>(target));
      lower = _mm_add_epi16(lower, lanes::load_wide<8>(target + stride));
    }
    // Above grey, the signed pack clips to -128 to 127 and flipping the top bit then adds 128: a
    // result of 200 becomes 127, then 255.
    store_two_lines(target, stride,
                    OUTPUT == Output::kStoreAboveGrey
                        ? _mm_xor_si128(_mm_packs_epi16(upper, lower), _mm_set1_epi8(-128))
                        : _mm_packus_epi16(upper, lower));
  }
}

#if defined(__AVX2__)
// The same for two blocks that follow each other.
template <Output OUTPUT>
[[gnu::always_inline]] inline void write_two_blocks(int16_t* blocks, const Rounders& rounders, uint8_t* first,
                                                    size_t first_stride, uint8_t* second, size_t second_stride) {
  __m256i rows[8];
  packed_rows<TwoBlocks>(blocks, rounders, rows);
#pragma GCC unroll 8
  // Eight stores of 32 bytes cover the 128 coefficients of both blocks.
  for (int i = 0; i < 8; ++i) _mm256_storeu_si256(reinterpret_cast<__m256i*>(blocks) + i, _mm256_setzero_si256());
#pragma GCC unroll 4
  for (int y = 0; y < 8; y += 2, first += 2 * first_stride, second += 2 * second_stride) {
    if constexpr (OUTPUT == Output::kAdd) {
#pragma GCC unroll 2
      // Lines of both targets are read before either is written, so the two must not overlap: the
      // second store would drop what the first had added.
      for (size_t i = 0; i < 2; ++i) {
        // The first target's samples go low and the second's high, so that widening puts each line
        // into the half that holds its block.
        const __m128i there =
            _mm_unpacklo_epi64(lanes::load<8>(first + i * first_stride), lanes::load<8>(second + i * second_stride));
        rows[y + i] = _mm256_add_epi16(rows[y + i], _mm256_cvtepu8_epi16(there));
      }
    }
    const __m256i samples = OUTPUT == Output::kStoreAboveGrey
                                ? _mm256_xor_si256(_mm256_packs_epi16(rows[y], rows[y + 1]), _mm256_set1_epi8(-128))
                                : _mm256_packus_epi16(rows[y], rows[y + 1]);
    // The pack has put two lines of the first block into the lower half and the same two of the
    // second into the upper.
    store_two_lines(first, first_stride, _mm256_castsi256_si128(samples));
    store_two_lines(second, second_stride, _mm256_extracti128_si256(samples, 1));
  }
}

#endif

// Defined only where idct_avx2.cpp is compiled with AVX2 enabled. The kernels use those
// instructions, so check for kCpuAvx2 before taking them.
BlockKernels avx2_kernels();

}  // namespace idct
#endif
