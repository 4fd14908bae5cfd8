/*
 * Adds residuals to the samples at dst with vector instructions and clears the coefficients while
 * loading them. fill_transform enters the kernels in a table. Blocks of 4x4 stay in registers
 * throughout. For larger ones idct_add hands a lone DC coefficient to add_dc; otherwise
 * transform_columns writes row_pairs and transform_rows reads them, and both must use the same
 * number of column groups. The unnamed namespace gives each source file that includes this header
 * its own copies.
 */
#pragma once

#include "codecs/hevc/hevc_kernels_lanes.h"
#include "codecs/hevc/hevc_kernels_tables.h"

// Residuals in vector form. From 8x8 on, the lanes are the positions of one line, and each pair of coefficients is
// multiplied into all of them. So nothing is ever transposed, and the work shrinks with the extent of the coefficients.

namespace {

template <int DEPTH, int COUNT, class V>
HEVC_INLINE void add_residual(uint8_t* dst, V residual) {
  store_samples<DEPTH, COUNT>(dst, add_saturated(load_samples<DEPTH, COUNT>(dst), residual));
}

// The shift rounds down, so callers add half a unit beforehand: 64 for a shift of 7, 1 << (19 -
// DEPTH) for one of 20 - DEPTH.
template <int SHIFT, class V>
HEVC_INLINE V scale_and_pack(V low, V high) {
  return pack_words(shift_right32(low, SHIFT), shift_right32(high, SHIFT));
}

// ---- 4x4 ----

// Rows 0 and 1, rows 2 and 3.
HEVC_INLINE Two<Xmm> take_4x4(int16_t* coeffs) {
  const Two<Xmm> rows = {load<16>(coeffs), load<16>(coeffs + 8)};
  store<16>(coeffs, Xmm{});
  store<16>(coeffs + 8, Xmm{});
  return rows;
}

template <int DEPTH>
HEVC_INLINE void add_4x4(uint8_t* dst, ptrdiff_t stride, Two<Xmm> residual) {
  const auto two_rows = [&](uint8_t* at, Xmm values) HEVC_INLINE_LAMBDA {
    // The upper row sits in the low half and the lower row in the high half, the same layout as
    // the residual.
    const Xmm sum = add_saturated(zip_low64(load_samples<DEPTH, 4>(at), load_samples<DEPTH, 4>(at + stride)), values);
    store_samples<DEPTH, 4>(at, sum);
    store_samples<DEPTH, 4>(at + stride, zip_high64(sum, sum));
  };
  two_rows(dst, residual.first);
  two_rows(dst + 2 * stride, residual.second);
}

template <int DEPTH>
void transform_skip(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride) {
  add_4x4<DEPTH>(dst, stride, round_off<13 - DEPTH>(take_4x4(coeffs)));
}

template <int DEPTH, const HevcBasis<4>& BASIS>
void transform_4x4_add(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride) {
  const Two<Xmm> in = take_4x4(coeffs);
  // Now each 32-bit lane holds one column's coefficients from rows 0 and 2, or from rows 1 and 3,
  // so one multiply-add covers two rows.
  const Xmm even = zip_low(in.first, in.second), odd = zip_high(in.first, in.second);
  const auto down = [&](int y) HEVC_INLINE_LAMBDA {
    return add32(add32(dot_pairs(even, splat32<Xmm>(word_pair(BASIS.at[0][y], BASIS.at[2][y]))), splat32<Xmm>(64)),
                 dot_pairs(odd, splat32<Xmm>(word_pair(BASIS.at[1][y], BASIS.at[3][y]))));
  };
  const auto weights = [](int k) HEVC_INLINE_LAMBDA -> Xmm {
    const int8_t *first = BASIS.at[k], *second = BASIS.at[k + 1];
    return _mm_setr_epi16(first[0], second[0], first[1], second[1], first[2], second[2], first[3], second[3]);
  };
  const auto along = [&](Xmm first_pair, Xmm second_pair) HEVC_INLINE_LAMBDA {
    return add32(add32(dot_pairs(first_pair, weights(0)), splat32<Xmm>(1 << (19 - DEPTH))),
                 dot_pairs(second_pair, weights(2)));
  };
  const auto two_rows = [&](int y) HEVC_INLINE_LAMBDA {
    // Words 0 to 3 are output row y, words 4 to 7 row y + 1. The shuffles 0x00 and 0x55 spread the
    // two pairs of the upper row over all lanes, 0xAA and 0xFF those of the lower one.
    const Xmm rows = scale_and_pack<7>(down(y), down(y + 1));
    return scale_and_pack<20 - DEPTH>(along(_mm_shuffle_epi32(rows, 0x00), _mm_shuffle_epi32(rows, 0x55)),
                                      along(_mm_shuffle_epi32(rows, 0xAA), _mm_shuffle_epi32(rows, 0xFF)));
  };
  add_4x4<DEPTH>(dst, stride, {two_rows(0), two_rows(2)});
}

// A shortcut for the lone DC coefficient would save less than its mispredicted branch costs.
template <int DEPTH>
void idct_4x4(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride, int, int) {
  transform_4x4_add<DEPTH, kHevcCosines<4>>(dst, coeffs, stride);
}

// ---- 8x8 and larger ----

// Frequencies go in groups of four, as two pairs: 4g with 4g + 2, and 4g + 1 with 4g + 3. Even frequencies are the same
// in both halves of a line, odd ones change their sign, so only the first half is multiplied out.
template <int N>
struct PairedBasis {
  alignas(32) int32_t at[N / 2][N / 2];  // [pair][position]
};
template <int N>
constexpr PairedBasis<N> kPairedCosines = [] {
  PairedBasis<N> basis{};
  for (int pair = 0; pair < N / 2; ++pair) {
    // Pairs 0, 1, 2 and 3 start at frequencies 0, 1, 4 and 5, so even pairs hold even frequencies
    // and odd pairs odd ones. For N = 32 the last pair, 15, holds 29 and 31.
    const int frequency = pair / 2 * 4 + pair % 2;
    for (int x = 0; x < N / 2; ++x) {
      basis.at[pair][x] = word_pair(kHevcCosines<N>.at[frequency][x], kHevcCosines<N>.at[frequency + 2][x]);
    }
  }
  return basis;
}();

template <int N>
struct Line {
  using V = std::conditional_t<N == 8, Xmm, Widest>;
  // With 256-bit vectors, N = 32 has 8 lanes and 2 vectors for each half of the line.
  static constexpr int kLanes = sizeof(V) / 4, kVectors = N / 2 / kLanes;
  V front[kVectors], back[kVectors];  // from either end towards the middle

  // pairs: of this line, N apart.
  template <int GROUPS>
  HEVC_INLINE static Line transform(const int32_t* pairs, int rounding) {
    Line line;
    for (int i = 0; i < kVectors; ++i) {
      const auto term = [&](int pair) HEVC_INLINE_LAMBDA {
        return dot_pairs(splat32<V>(pairs[pair * N]), load<sizeof(V)>(kPairedCosines<N>.at[pair] + i * kLanes));
      };
      // Rounding goes into the even sum because that enters both halves with a plus; in the odd
      // sum it would be subtracted from the back half.
      V even = add32(term(0), splat32<V>(rounding)), odd = term(1);
      for (int group = 1; group < GROUPS; ++group) {
        even = add32(even, term(2 * group));
        odd = add32(odd, term(2 * group + 1));
      }
      line.front[i] = add32(even, odd);
      line.back[i] = sub32(even, odd);
    }
    return line;
  }
};

// Gives the pairs of each row, the rows of the lower half from the bottom up.
template <int N, int GROUPS>
void transform_columns(int32_t* __restrict row_pairs, int16_t* __restrict coeffs, int column_groups) {
  using V = typename Line<N>::V;
  alignas(32) int32_t pairs[2 * GROUPS * N];
  // Eight columns are loaded at a time, so an odd number of groups takes four more than it needs:
  // 3 groups ask for 12 columns and get 16. That stays inside the row, as N is a multiple of 8.
  for (int x = 0; x < 4 * column_groups; x += 8) {
    for (int pair = 0; pair < 2 * GROUPS; ++pair) {
      int16_t* from = coeffs + (pair / 2 * 4 + pair % 2) * N + x;
      const Xmm first = load<16>(from), second = load<16>(from + 2 * N);
      store<16>(from, Xmm{});
      store<16>(from + 2 * N, Xmm{});
      store<16>(pairs + pair * N + x, zip_low(first, second));
      store<16>(pairs + pair * N + x + 4, zip_high(first, second));
    }
  }
  // Within each 128-bit half, packing leaves four words of one column and then four of the other.
  // This interleaves them into one pair per row, ready for the multiply-add of the second pass.
  const V zip = repeat<V>(_mm_setr_epi8(0, 1, 8, 9, 2, 3, 10, 11, 4, 5, 12, 13, 6, 7, 14, 15));
  for (int pair = 0; pair < 2 * column_groups; ++pair) {
    const int32_t* column = pairs + pair / 2 * 4 + pair % 2;
    const auto first = Line<N>::template transform<GROUPS>(column, 64);
    const auto second = Line<N>::template transform<GROUPS>(column + 2, 64);
    for (int i = 0; i < Line<N>::kVectors; ++i) {
      int32_t* to = row_pairs + pair * N + i * Line<N>::kLanes;
      store<sizeof(V)>(to, shuffle8(scale_and_pack<7>(first.front[i], second.front[i]), zip));
      // Entry N / 2 + j belongs to row N - 1 - j, which transform_rows undoes when it picks the
      // destination line.
      store<sizeof(V)>(to + N / 2, shuffle8(scale_and_pack<7>(first.back[i], second.back[i]), zip));
    }
  }
}

template <int DEPTH, int N, int GROUPS>
void transform_rows(uint8_t* dst, ptrdiff_t stride, const int32_t* row_pairs) {
  using V = typename Line<N>::V;
  constexpr int kVectors = Line<N>::kVectors, kCount = sizeof(V) / 2;
  for (int row = 0; row < N; ++row) {
    const auto line = Line<N>::template transform<GROUPS>(row_pairs + row, 1 << (19 - DEPTH));
    // The i-th run of positions, counted from the left.
    const auto run = [&](int i) HEVC_INLINE_LAMBDA -> V {
      if (i < kVectors) return line.front[i];
      // The back vectors run from the right edge inwards. With two vectors a half, run 2 is
      // back[1] and run 3 is back[0], each with its lanes reversed.
      const V backwards = line.back[2 * kVectors - 1 - i];
      if constexpr (sizeof(V) == 16) {
        return _mm_shuffle_epi32(backwards, 0x1B);
      } else {
        return _mm256_permutevar8x32_epi32(backwards, _mm256_setr_epi32(7, 6, 5, 4, 3, 2, 1, 0));
      }
    };
    uint8_t* to = dst + (row < N / 2 ? row : N / 2 + N - 1 - row) * stride;
    for (int i = 0; i < kVectors; ++i) {
      add_residual<DEPTH, kCount>(to + i * kCount * kHevcSampleBytes<DEPTH>,
                                  straighten(scale_and_pack<20 - DEPTH>(run(2 * i), run(2 * i + 1))));
    }
  }
}

template <int DEPTH, int N>
void add_dc(uint8_t* dst, ptrdiff_t stride, int dc) {
  // Both passes in one, with the DC weight of 64 divided out: (64 * dc + 64) >> 7 equals (dc + 1)
  // >> 1, and the second shift drops from 20 - DEPTH to 14 - DEPTH. At 8 bits a dc of 100 gives
  // 50, then (50 + 32) >> 6 = 1.
  const int residual = (((dc + 1) >> 1) + (1 << (13 - DEPTH))) >> (14 - DEPTH);
  if (residual == 0) return;
  // At least one of the two is 0. A residual of -3 gives up = 0 and down = 3, so unsigned
  // saturating bytes do the clipping without widening the samples.
  const int up = hevc_clip3(0, 255, residual), down = hevc_clip3(0, 255, -residual);
  for (int y = 0; y < N; ++y, dst += stride) {
    for_pieces<N * kHevcSampleBytes<DEPTH>>([&]<int BYTES>(int x) HEVC_INLINE_LAMBDA {
      const auto samples = load<BYTES>(dst + x);
      using V = std::remove_const_t<decltype(samples)>;
      store<BYTES>(dst + x, DEPTH == 8 ? sub_saturated_unsigned8(add_saturated_unsigned8(samples, splat8<V>(up)),
                                                                 splat8<V>(down))
                                       : clip_words<DEPTH>(add_saturated(samples, splat<V>(residual))));
    });
  }
}

// Calls pass<GROUPS>() with enough groups to reach the last frequency.
template <int N, int GROUPS = 1, class Pass>
HEVC_INLINE void with_groups(int last, Pass pass) {
  if constexpr (4 * GROUPS < N) {
    // The group count goes 1, 2, 3, 4, 6, 8 as far as N allows. For N = 32 a last frequency of 17
    // is beyond the 16 that 4 groups reach, so 6 are used.
    if (last >= 4 * GROUPS) return with_groups<N, GROUPS + (GROUPS < 4 ? 1 : 2)>(last, pass);
  }
  pass.template operator()<GROUPS>();
}

template <int DEPTH, int N>
void idct_add(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride, int last_x, int last_y) {
  if ((last_x | last_y) == 0) {
    add_dc<DEPTH, N>(dst, stride, coeffs[0]);
    // Cleared here because add_dc doesn't touch the coefficients, and returns early when the
    // residual rounds to 0.
    coeffs[0] = 0;
    return;
  }
  // Left uninitialised: transform_columns fills the first 2 * column_groups pairs of each row, and
  // the chosen transform_rows reads exactly those.
  alignas(32) int32_t row_pairs[N / 2 * N];
  int column_groups = 0;
  void (*rows)(uint8_t*, ptrdiff_t, const int32_t*) = nullptr;
  // The columns are settled first, since the first pass needs their number to know how many to
  // transform.
  with_groups<N>(last_x, [&]<int GROUPS>() HEVC_INLINE_LAMBDA {
    column_groups = GROUPS;
    rows = transform_rows<DEPTH, N, GROUPS>;
  });
  with_groups<N>(
      last_y, [&]<int GROUPS>() HEVC_INLINE_LAMBDA { transform_columns<N, GROUPS>(row_pairs, coeffs, column_groups); });
  rows(dst, stride, row_pairs);
}

template <int DEPTH>
void fill_transform(HEVCDEC_dsp_table& table) {
  // The entries for PCM and transquant bypass are left as they stand in the table.
  table.transform_skip = transform_skip<DEPTH>;
  table.idct_4x4_luma = transform_4x4_add<DEPTH, kHevcSines>;
  table.idct[0] = idct_4x4<DEPTH>;
  table.idct[1] = idct_add<DEPTH, 8>;
  table.idct[2] = idct_add<DEPTH, 16>;
  table.idct[3] = idct_add<DEPTH, 32>;
}

}  // namespace
