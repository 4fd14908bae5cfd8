/*
 * Measures how much a 4x4 block differs from the previous picture and decides by that how much of
 * the difference stays. The block's mean squared change, counted four times, is added to the
 * stored energies of the four blocks beside it, and the sum is held against three limits. The new
 * energies then replace the old ones in the map. A plain form and one for vector registers do the
 * same work, and the fill function picks between them.
 */
#include <algorithm>
#include <cstring>

#include "codecs/h264_private/h264_kernels.h"
#include "codecs/support/lanes.h"

// Blends the 4x4 blocks of a macroblock with the previous picture, the more the less they and their neighbours change.
// The blocks of a macroblock see each other's old energies.

namespace {

void reduce_noise_c(uint8_t* current, const uint8_t* previous, ptrdiff_t stride, uint16_t* map, ptrdiff_t map_stride,
                    const H264NoiseLimits& limits) {
  uint16_t energy[4][4];
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      const auto for_samples = [&](auto visit) {
        for (int y = 4 * row; y < 4 * row + 4; ++y) {
          for (int x = 4 * column; x < 4 * column + 4; ++x) visit(current[y * stride + x], previous[y * stride + x]);
        }
      };
      int squares = 0;
      for_samples([&](int now, int before) { squares += (now - before) * (now - before); });
      // Far above every limit, so that the wide form may saturate there.
      energy[row][column] = static_cast<uint16_t>(std::min(squares >> 4, INT16_MAX));
      const uint16_t* const entry = map + row * map_stride + column;
      const int sum = 4 * energy[row][column] + entry[-1] + entry[1] + entry[-map_stride] + entry[map_stride];
      const int k = (sum <= limits.t1) + (sum <= limits.t2) + (sum <= limits.t3);
      // Meeting no limit keeps the sample, and meeting three keeps an eighth of the change. With
      // now 100, before 92 and k 2, the result is (100 + 276 + 2) >> 2 = 94.
      for_samples([=](uint8_t& now, int before) {
        now = static_cast<uint8_t>((now + ((1 << k) - 1) * before + (1 << k >> 1)) >> k);
      });
    }
  }
  for (int row = 0; row < 4; ++row) std::memcpy(map + row * map_stride, energy[row], sizeof energy[row]);
}

#if ZELVO_LANES
void reduce_noise(uint8_t* current, const uint8_t* previous, ptrdiff_t stride, uint16_t* map, ptrdiff_t map_stride,
                  const H264NoiseLimits& limits) {
  using lanes::load;
  using lanes::Words8;
  __m128i energy[4];
  for (int row = 0; row < 4; ++row) {
    Words8 before[4][2], change[4][2];
    __m128i squares[2] = {};
    for (int y = 0; y < 4; ++y) {
      for (int half = 0; half < 2; ++half) {
        const ptrdiff_t at = (4 * row + y) * stride + 8 * half;
        before[y][half] = Words8(lanes::load_wide<8>(previous + at));
        change[y][half] = Words8(lanes::load_wide<8>(current + at)) - before[y][half];
        const auto difference = __m128i(change[y][half]);
        squares[half] = _mm_add_epi32(squares[half], _mm_madd_epi16(difference, difference));
      }
    }
    // A block's squares lie in two neighbouring sums. Reordering them to 0, 2, 1, 3 lets the
    // unpacking below line up the first sums of the four blocks with their second ones.
    for (__m128i& pairs : squares) pairs = _mm_shuffle_epi32(pairs, _MM_SHUFFLE(3, 1, 2, 0));
    const __m128i mean = _mm_srli_epi32(
        _mm_add_epi32(_mm_unpacklo_epi64(squares[0], squares[1]), _mm_unpackhi_epi64(squares[0], squares[1])), 4);
    // Saturates at 32767, the same cap as in the plain form.
    energy[row] = _mm_packs_epi32(mean, mean);

    __m128i sum = _mm_adds_epu16(energy[row], energy[row]);
    sum = _mm_adds_epu16(sum, sum);
    for (const ptrdiff_t beside : {ptrdiff_t{-1}, ptrdiff_t{1}, -map_stride, map_stride}) {
      sum = _mm_adds_epu16(sum, load<8>(map + row * map_stride + beside));
    }
    const auto within = [&](uint16_t limit) {
      // The saturating subtraction gives 0 exactly when the sum is not above the limit, which
      // makes it an unsigned comparison.
      return Words8(_mm_subs_epu16(sum, _mm_set1_epi16(static_cast<int16_t>(limit)))) == 0;
    };
    // The eighths of the change that stay.
    const auto share = __m128i(8 - (within(limits.t3) & 4) - (within(limits.t2) & 2) - (within(limits.t1) & 1));
    // Spreads the shares over four columns each: a b c d becomes aaaabbbb and ccccdddd.
    const __m128i twice = _mm_unpacklo_epi16(share, share);
    const Words8 shares[2] = {Words8(_mm_unpacklo_epi32(twice, twice)), Words8(_mm_unpackhi_epi32(twice, twice))};
    for (int y = 0; y < 4; ++y) {
      const auto blended = [&](int half) {
        // Shares of 8, 4, 2 and 1 match k from 0 to 3, provided that t1 <= t2 <= t3. A change of 8
        // from 92 with share 2 gives 92 + (20 >> 3) = 94.
        return __m128i(before[y][half] + ((change[y][half] * shares[half] + 4) >> 3));
      };
      lanes::store<16>(current + (4 * row + y) * stride, _mm_packus_epi16(blended(0), blended(1)));
    }
  }
  for (int row = 0; row < 4; ++row) lanes::store<8>(map + row * map_stride, energy[row]);
}
#endif

}  // namespace

void H264_fill_noise_reducer(H264DEC_simd_funcs& table, [[maybe_unused]] unsigned features) {
  table.H264_MacroBlockNoiseReducer = reduce_noise_c;
#if ZELVO_LANES
  if (features & kH264Sse2) table.H264_MacroBlockNoiseReducer = reduce_noise;
#endif
}
