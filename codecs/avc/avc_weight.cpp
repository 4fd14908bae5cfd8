/*
 * Fills the kernel table with functions that scale one prediction, or blend two, by weights and
 * offsets and write the clipped result to the picture. Each operation exists as a plain loop and,
 * where lanes are available, as a vector version that computes the same formula. Luma entries are
 * thin adapters around the chroma kernels, so the arithmetic is written once for both.
 */
#include "codecs/avc/avc_kernels.h"
#include "codecs/support/lanes.h"

// Weighted prediction. The predictions lie in blocks with a pitch of 16 bytes. Luma is handled as chroma whose two
// components have the same parameters: even bytes take the first of each pair, odd bytes the second.

namespace {

constexpr int kPitch = 16;

template <int BYTES, int ROWS>
void weigh_c(uint8_t* dst, const uint8_t* src, int stride, const int16_t* weight, const int16_t* offset, int log_wd) {
  // Half the divisor, to round to nearest; a shift of 0 needs none. With log_wd 5, weight 40 and
  // offset 3, a sample of 100 gives (4000 + 16) >> 5 = 125, then 128.
  const int round = log_wd > 0 ? 1 << (log_wd - 1) : 0;
  const int shift = log_wd > 0 ? log_wd : 0;
  for (int r = 0; r < ROWS; ++r, src += kPitch, dst += stride) {
    for (int i = 0; i < BYTES; ++i) {
      // The offset is added after the shift, so it counts in whole sample steps and is not scaled
      // down.
      dst[i] = lanes::clip255(((src[i] * weight[i & 1] + round) >> shift) + offset[i & 1]);
    }
  }
}

template <int BYTES, int ROWS>
void weigh_both_c(uint8_t* dst, const uint8_t* src0, const uint8_t* src1, int stride, const int16_t* weight0,
                  const int16_t* weight1, const int16_t* offset, int shift) {
  const int round = shift > 0 ? 1 << (shift - 1) : 0;
  if (shift < 0) shift = 0;
  for (int r = 0; r < ROWS; ++r, src0 += kPitch, src1 += kPitch, dst += stride) {
    for (int i = 0; i < BYTES; ++i) {
      // With both weights 32 and a shift of 6, samples 100 and 120 give 7040, and (7040 + 32) >> 6
      // = 110.
      const int sum = src0[i] * weight0[i & 1] + src1[i] * weight1[i & 1];
      dst[i] = lanes::clip255(((sum + round) >> shift) + offset[i & 1]);
    }
  }
}

#if ZELVO_LANES
inline __m128i spread_pair(const int16_t* pair) {
  // Yields pair[0], pair[1], pair[0], pair[1] and so on, the lane equivalent of indexing with i &
  // 1.
  return _mm_unpacklo_epi16(_mm_set1_epi16(pair[0]), _mm_set1_epi16(pair[1]));
}

// A sample times its weight fits 16 bits, and so do rounding and offset on top, for all that a slice header may carry.
template <int LANES, int BYTES, int ROWS>
void weigh(uint8_t* dst, const uint8_t* src, int stride, const int16_t* weight, const int16_t* offset, int log_wd) {
  const __m128i weights = spread_pair(weight);
  const __m128i offsets = spread_pair(offset);
  const __m128i round = _mm_set1_epi16(static_cast<int16_t>(log_wd > 0 ? 1 << (log_wd - 1) : 0));
  const __m128i shift = _mm_cvtsi32_si128(log_wd > 0 ? log_wd : 0);
  for (int r = 0; r < ROWS; ++r, src += kPitch, dst += stride) {
    for (int i = 0; i < BYTES; i += LANES) {
      const __m128i product = _mm_mullo_epi16(lanes::load_wide<LANES>(src + i), weights);
      // The shift must be arithmetic because weights can be negative: sample 10, weight -2 and
      // log_wd 2 give (-20 + 2) >> 2 = -5.
      const __m128i scaled = _mm_sra_epi16(_mm_add_epi16(product, round), shift);
      lanes::store_clipped<LANES>(dst + i, _mm_adds_epi16(scaled, offsets));
    }
  }
}

// The sum of two products needs 17 bits: multiply-add into 32-bit lanes.
template <int LANES, int BYTES, int ROWS>
void weigh_both(uint8_t* dst, const uint8_t* src0, const uint8_t* src1, int stride, const int16_t* weight0,
                const int16_t* weight1, const int16_t* offset, int shift) {
  // Lanes run weight0[0], weight1[0], weight0[1], weight1[1], matching samples interleaved from
  // src0 and src1. Each multiply-add therefore yields one pixel's complete sum; changing either
  // interleaving alone would pair samples with the wrong weights.
  const __m128i weights = _mm_unpacklo_epi16(spread_pair(weight0), spread_pair(weight1));
  const __m128i offsets = spread_pair(offset);
  const __m128i round = _mm_set1_epi32(shift > 0 ? 1 << (shift - 1) : 0);
  const __m128i count = _mm_cvtsi32_si128(shift > 0 ? shift : 0);
  const auto sum = [=](__m128i samples) {
    return _mm_sra_epi32(_mm_add_epi32(_mm_madd_epi16(samples, weights), round), count);
  };
  for (int r = 0; r < ROWS; ++r, src0 += kPitch, src1 += kPitch, dst += stride) {
    for (int i = 0; i < BYTES; i += LANES) {
      const __m128i both = _mm_unpacklo_epi8(lanes::load<LANES>(src0 + i), lanes::load<LANES>(src1 + i));
      // Low half first keeps the pixels in order. Packing saturates to 16 bits instead of
      // wrapping, so an extreme sum still clips to the correct end of the range.
      const __m128i scaled = _mm_packs_epi32(sum(lanes::widen(both)), sum(lanes::widen_high(both)));
      lanes::store_clipped<LANES>(dst + i, _mm_adds_epi16(scaled, offsets));
    }
  }
}
#endif

// Gives a chroma kernel the luma signature by doubling each parameter. FORM is a template
// argument, so every instance is an ordinary function whose address fits the table. Weight and
// offset must fit 16 bits.
template <AvcChromaWeightFn FORM>
void luma_form(uint8_t* dst, const uint8_t* src, int stride, int weight, int offset, int log_wd) {
  const int16_t w = static_cast<int16_t>(weight), o = static_cast<int16_t>(offset);
  const int16_t weights[2] = {w, w}, offsets[2] = {o, o};
  FORM(dst, src, stride, weights, offsets, log_wd);
}

// The same for two predictions; the type of FORM decides which of the two overloads is meant.
template <AvcChromaBiWeightFn FORM>
void luma_form(uint8_t* dst, const uint8_t* src0, const uint8_t* src1, int stride, int weight0, int weight1, int offset,
               int shift) {
  const int16_t w0 = static_cast<int16_t>(weight0), w1 = static_cast<int16_t>(weight1);
  const int16_t o = static_cast<int16_t>(offset);
  const int16_t weights0[2] = {w0, w0}, weights1[2] = {w1, w1}, offsets[2] = {o, o};
  FORM(dst, src0, src1, stride, weights0, weights1, offsets, shift);
}

// WIDTH and HEIGHT are the luma size. Chroma keeps the width in bytes, since two components share
// a row, but has half the rows: 16x16 luma goes with 16 bytes by 8 rows, which is 8 pairs per row.
template <int WIDTH, int HEIGHT>
void set_portable(AvcKernels& table, AvcShape shape) {
  table.luma_weighted_mc_pred[shape] = luma_form<weigh_c<WIDTH, HEIGHT>>;
  table.chroma_weighted_mc_pred[shape] = weigh_c<WIDTH, HEIGHT / 2>;
  table.luma_bi_weighted_mc_pred[shape] = luma_form<weigh_both_c<WIDTH, HEIGHT>>;
  table.chroma_bi_weighted_mc_pred[shape] = weigh_both_c<WIDTH, HEIGHT / 2>;
}

#if ZELVO_LANES
// LANES must divide WIDTH, as the kernels advance by whole groups: a row of 16 takes two steps of
// 8.
template <int LANES, int WIDTH, int HEIGHT>
void set_lanes(AvcKernels& table, AvcShape shape) {
  table.luma_weighted_mc_pred[shape] = luma_form<weigh<LANES, WIDTH, HEIGHT>>;
  table.chroma_weighted_mc_pred[shape] = weigh<LANES, WIDTH, HEIGHT / 2>;
  table.luma_bi_weighted_mc_pred[shape] = luma_form<weigh_both<LANES, WIDTH, HEIGHT>>;
  table.chroma_bi_weighted_mc_pred[shape] = weigh_both<LANES, WIDTH, HEIGHT / 2>;
}
#endif

}  // namespace

// The portable functions go in first so that each of the five shapes has a working entry; the lane
// versions then overwrite those the feature bits allow. Reversing the order would undo the faster
// choice.
void avc_fill_weighted(AvcKernels& table, unsigned features) {
  set_portable<16, 16>(table, kAvc16x16);
  set_portable<16, 8>(table, kAvc16x8);
  set_portable<8, 16>(table, kAvc8x16);
  set_portable<8, 8>(table, kAvc8x8);
  set_portable<4, 4>(table, kAvc4x4);
#if ZELVO_LANES
  if (features & kAvcMmx) set_lanes<4, 4, 4>(table, kAvc4x4);
  if (features & kAvcSse2) {
    set_lanes<8, 16, 16>(table, kAvc16x16);
    set_lanes<8, 16, 8>(table, kAvc16x8);
    set_lanes<8, 8, 16>(table, kAvc8x16);
    set_lanes<8, 8, 8>(table, kAvc8x8);
  }
#else
  static_cast<void>(features);
#endif
}
