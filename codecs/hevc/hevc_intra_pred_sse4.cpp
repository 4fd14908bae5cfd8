/*
 * Supplies the inner loops of intra prediction with SSE vectors and enters them into the table for
 * 8 and 10 bits. hevc_intra_pred drives Vectorised just as it does the portable form, with the
 * same reference layout. Samples are mostly worked on as eight 16-bit lanes, which store_row
 * narrows again at 8 bits. Loads may run past the last reference, into the room that
 * HevcReferences keeps behind it.
 */
#if defined(__SSE2__)
#include "codecs/hevc/hevc_intra_pred.h"
#include "codecs/hevc/hevc_kernels_columns.h"

namespace {

// For each fraction in 32nds: the weights of two neighbours as bytes, or that of their difference.
struct Weights {
  alignas(16) int16_t of[32][8];
};
template <int DEPTH>
constexpr Weights kWeights = [] {
  Weights weights{};
  for (int fraction = 0; fraction < 32; ++fraction) {
    for (int16_t& lane : weights.of[fraction]) {
      // At 8 bits the low byte weighs the first neighbour and the high byte the second: fraction
      // 20 gives 12 and 20. At higher depths, fraction << 10 is the fraction in 32nds as a Q15
      // factor; 31 << 10 still fits a signed lane.
      lane = static_cast<int16_t>(DEPTH == 8 ? fraction << 8 | (32 - fraction) : fraction << 10);
    }
  }
  return weights;
}();

template <int DEPTH, int N>
struct Vectorised {
  using Sample = HevcSample<DEPTH>;
  static constexpr int kBytes = sizeof(Sample), kCount = N < 8 ? N : 8;

  HEVC_INLINE static void fill(Sample* to, int value) {
    const Xmm values = DEPTH == 8 ? splat8<Xmm>(value) : splat<Xmm>(value);
    for_pieces<N * kBytes>([&]<int BYTES>(int x) HEVC_INLINE_LAMBDA { store<BYTES>(to + x / kBytes, values); });
  }

  // Away from the edges of picture and slice, the near neighbours are all there, and the far ones all or none.
  HEVC_INLINE static void gather(const Sample* block, ptrdiff_t stride, HevcNeighbours usable, Sample* __restrict top,
                                 Sample* __restrict left) {
    // The bit patterns for N and for 2N samples: 0b11 and 0b1111 for N = 8.
    constexpr unsigned kNear = (1u << N / 4) - 1, kAll = (1u << N / 2) - 1;
    const unsigned left_groups = usable.left & kAll, top_groups = usable.top & kAll;
    // Any other pattern, or a missing corner, goes to the general scan. The operands are combined
    // without short-circuits, leaving one branch.
    if (!(usable.corner & ((left_groups == kNear) | (left_groups == kAll)) &
          ((top_groups == kNear) | (top_groups == kAll)))) {
      return hevc_gather_references<DEPTH, N>(block, stride, usable, top, left);
    }
    const Sample* above = block - stride;
    left[-1] = top[-1] = above[-1];
    std::memcpy(top, above, N * kBytes);
    // Fills the far half as substitution would, with the last near sample. The copy that follows
    // either replaces it by real samples or copies it onto itself, which is why it has to be
    // memmove.
    fill(top + N, above[N - 1]);
    // Which it is can't be predicted; choosing addresses costs less than a branch.
    std::memmove(top + N, top_groups == kAll ? above + N : top + N, N * kBytes);
    const Sample* from = block - 1;
#pragma GCC unroll 8
    for (int y = 0; y < N; ++y) left[y] = from[y * stride];
    from += (N - 1) * stride;
    // The mask makes the step either stride or 0. With 0, the loop below reads row N - 1 again and
    // again, which is the substitute for missing samples.
    const ptrdiff_t step = stride & -static_cast<ptrdiff_t>(left_groups == kAll);
#pragma GCC unroll 8
    for (int y = 0; y < N; ++y) left[N + y] = from[(y + 1) * step];
  }

  HEVC_INLINE static void smooth(Sample* to, const Sample* side) {
    for_pieces<2 * N * kBytes>([&]<int BYTES>(int offset) HEVC_INLINE_LAMBDA {
      const int i = offset / kBytes;
      // Rounding down matters: for 0, 0, 1 the outer mean is 0 and the result 0, as (0 + 0 + 1 +
      // 2) >> 2 is. A mean rounded up to 1 would give 1.
      const Xmm before = load<BYTES>(side + i - 1), own = load<BYTES>(side + i), after = load<BYTES>(side + i + 1);
      // With the mean of the outer two rounded down, the rounded mean of all is exact.
      store<BYTES>(to + i,
                   DEPTH == 8 ? average8(own, ~average8(~before, ~after)) : average(own, ~average(~before, ~after)));
    });
    // The pieces above cover this index too, with a neighbour that is no reference, so it must be
    // set after them.
    to[2 * N - 1] = side[2 * N - 1];
  }

  // The sums need all 16 bits at 10 bits and 32x32.
  HEVC_INLINE static void pred_planar(Sample* dst, ptrdiff_t stride, const Sample* top, const Sample* left) {
    // Row by row, sum holds right * (x + 1) + N * above + N + (y + 1) * (bottom - above), which is
    // the planar formula without its left term. Adding 1 to above before the product with N
    // supplies the rounding. Lanes may wrap on the way, as the final sum is at most 64 * 1023 + 32
    // = 65504 and is shifted as unsigned.
    const Xmm right = splat<Xmm>(top[N]), bottom = splat<Xmm>(left[N]);
    Xmm sum[N / kCount], slope[N / kCount], left_weight[N / kCount];
    for (int i = 0; i < N / kCount; ++i) {
      const Xmm above = load_samples<DEPTH, kCount>(top + 8 * i);
      const Xmm right_weight = add(_mm_setr_epi16(1, 2, 3, 4, 5, 6, 7, 8), splat<Xmm>(8 * i));
      left_weight[i] = sub(splat<Xmm>(N), right_weight);
      slope[i] = sub(bottom, above);
      sum[i] = add(multiply(right, right_weight), multiply(add(above, splat<Xmm>(1)), splat<Xmm>(N)));
    }
    for (int y = 0; y < N; ++y) {
      const Xmm beside = _mm_set1_epi16(static_cast<short>(left[y]));
      store_row(dst + y * stride, [&](int i) HEVC_INLINE_LAMBDA {
        // Changes state, so store_row must ask for every i exactly once per row. The step comes
        // before the use because row 0 already weighs bottom by 1.
        sum[i] = add(sum[i], slope[i]);
        return shift_right_unsigned(add(sum[i], multiply(beside, left_weight[i])), __builtin_ctz(2 * N));
      });
    }
  }

  HEVC_INLINE static int pred_dc(Sample* dst, ptrdiff_t stride, const Sample* top, const Sample* left) {
    Xmm sum{};
    for (int i = 0; i < N; i += 8) {
      sum = add(sum, add(load_samples<DEPTH, kCount>(top + i), load_samples<DEPTH, kCount>(left + i)));
    }
    // Widens to 32-bit lanes. Until here a 16-bit lane holds at most 8 samples, 8 * 1023 = 8184.
    sum = dot_pairs(sum, splat<Xmm>(1));
    sum = add32(sum, zip_high64(sum, sum));
    const int dc = (_mm_cvtsi128_si32(sum) + _mm_extract_epi32(sum, 1) + N) >> __builtin_ctz(2 * N);
    for (int y = 0; y < N; ++y) fill(dst + y * stride, dc);
    return dc;
  }

  HEVC_INLINE static void pred_angular(Sample* dst, ptrdiff_t stride, const Sample* main, int angle, bool vertical) {
    if (vertical) {
      for (int y = 0; y < N; ++y) {
        store_row(dst + y * stride,
                  [&](int i) HEVC_INLINE_LAMBDA { return interpolate(main + 8 * i, (y + 1) * angle); });
      }
    } else if constexpr (N == 4) {
      // Horizontal modes run along columns: each is computed as a row from consecutive references,
      // then turned.
      Xmm lines[4];
      for (int x = 0; x < 4; ++x) lines[x] = interpolate(main, (x + 1) * angle);
      transpose(lines);
      for (int y = 0; y < 4; ++y) store_samples<DEPTH, 4>(dst + y * stride, lines[y]);
    } else {
      for (int x = 0; x < N; x += 8) {
#pragma GCC unroll 1
        for (int y = 0; y < N; y += 8) {
          Xmm columns[8];
          // Column x + i of the 8x8 tile; the tile's y moves the start along the references.
          for (int i = 0; i < 8; ++i) columns[i] = interpolate(main + y, (x + i + 1) * angle);
          store_columns<DEPTH>(reinterpret_cast<uint8_t*>(dst + y * stride + x), stride * kBytes, columns);
        }
      }
    }
  }

 private:
  // Eight samples from a position in 32nds on.
  HEVC_INLINE static Xmm interpolate(const Sample* main, int position) {
    const Sample* from = main + (position >> 5);
    const int fraction = position & 31;
    if constexpr (DEPTH == 8) {
      // One load brings the nine samples needed, paired as 0 and 1, 1 and 2, and so on. With
      // fraction 0 the second of a pair has weight 0, so a value past the references does no harm.
      const Xmm pairs = shuffle8(load<16>(from), _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8));
      return round_off<5>(dot_pairs8(pairs, load<16>(kWeights<DEPTH>.of[fraction])));
    } else {
      const Xmm first = load<16>(from);
      // first + (difference * fraction + 16 >> 5) equals the two-weight form, since 32 * first
      // passes through the shift unchanged.
      return add(first, multiply_q15(sub(load<16>(from + 1), first), load<16>(kWeights<DEPTH>.of[fraction])));
    }
  }

  // words(i): the i-th eight samples, which need no clipping.
  template <class Words>
  HEVC_INLINE static void store_row(Sample* to, Words words) {
    // x counts bytes. Above 8 bits a 16-byte piece is one vector of words; at 8 bits it takes two,
    // and blocks narrower than 16 are a single piece at x = 0.
    for_pieces<N * kBytes>([&]<int BYTES>(int x) HEVC_INLINE_LAMBDA {
      if constexpr (DEPTH > 8) {
        store<BYTES>(to + x / 2, words(x / 16));
      } else if constexpr (BYTES == 16) {
        store<16>(to + x, pack_bytes(words(x / 8), words(x / 8 + 1)));
      } else {
        store_samples<8, BYTES>(to, words(0));
      }
    });
  }
};

}  // namespace

template <int DEPTH>
void hevc_fill_intra_sse4(HEVCDEC_pred_table& table) {
  hevc_fill_intra_with<DEPTH, Vectorised>(table);
}
template void hevc_fill_intra_sse4<8>(HEVCDEC_pred_table&);
template void hevc_fill_intra_sse4<10>(HEVCDEC_pred_table&);
#endif
