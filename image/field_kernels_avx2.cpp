/*
 * Rebuilds a line with the picture before as a guide, 32 samples at a time, with the same results
 * as adapt_c. Motion selects a multiplier that scales the old line's detail, and two medians then
 * bound the outcome. The code exists only when this source is compiled for AVX2 and may run only
 * on processors that have it. The caller finishes the samples beyond the answered count.
 */
#include "image/field_kernels.h"

#if defined(__AVX2__)
#include <immintrin.h>

namespace {

__m256i Load(const uint8_t* from) {
  return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from));
}

__m256i Median32(__m256i a, __m256i b, __m256i c) {
  return _mm256_max_epu8(_mm256_min_epu8(a, b), _mm256_min_epu8(_mm256_max_epu8(a, b), c));
}

}  // namespace

int AdaptAvx2(uint8_t* out, const uint8_t* above, const uint8_t* below, const uint8_t* const own[3],
              const uint8_t* const previous[3], int width, int shift) {
  // The upper half of a 16-bit product with 2^(12 - motion) shifts 16 times the detail right by the motion. From 12 on
  // nothing but the sign is left.
  const __m256i scale_low = _mm256_broadcastsi128_si256(
      _mm_setr_epi8(0, 0, 0, 0, 0, static_cast<char>(128), 64, 32, 16, 8, 4, 2, 1, 1, 1, 1));
  // The two tables hold the low and high bytes of the multiplier: motion 3 finds 0 and 2, which
  // make 0x0200 = 512 = 2^9. They are repeated because the shuffle looks up within each 128-bit
  // half.
  const __m256i scale_high =
      _mm256_broadcastsi128_si256(_mm_setr_epi8(16, 8, 4, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  const __m256i kept_bits = _mm256_set1_epi8(static_cast<char>(0xFF >> shift)), most = _mm256_set1_epi8(15);
  const __m256i zero = _mm256_setzero_si256();
  int x = 0;
  for (; x + 32 <= width; x += 32) {
    __m256i moved[3], then[3];
    for (int i = 0; i < 3; ++i) {
      const __m256i now = Load(own[i] + x);
      then[i] = Load(previous[i] + x);
      moved[i] = _mm256_sub_epi8(_mm256_max_epu8(now, then[i]), _mm256_min_epu8(now, then[i]));
    }
    __m256i motion = _mm256_avg_epu8(moved[1], _mm256_avg_epu8(moved[0], moved[2]));
    motion = _mm256_min_epu8(_mm256_and_si256(_mm256_srl_epi16(motion, _mm_cvtsi32_si128(shift)), kept_bits), most);
    const __m256i low = _mm256_shuffle_epi8(scale_low, motion), high = _mm256_shuffle_epi8(scale_high, motion);

    const __m256i up = Load(above + x), down = Load(below + x);
    const __m256i middle = _mm256_avg_epu8(up, down), around = _mm256_avg_epu8(then[0], then[2]);
    const auto estimate = [](__m256i average, __m256i was, __m256i beside, __m256i scale) {
      // At most 64 x 255 = 16320, so it fits a signed word. A difference of 10 at motion 3 gives
      // 640 x 512 >> 16 = 5, the same as 40 >> 3.
      const __m256i detail = _mm256_slli_epi16(_mm256_sub_epi16(was, beside), 6);
      return _mm256_add_epi16(average, _mm256_mulhi_epi16(detail, scale));
    };
    // Unpacking and packing both work within 128-bit halves, so the samples return to their order.
    const __m256i guess =
        _mm256_packus_epi16(estimate(_mm256_unpacklo_epi8(middle, zero), _mm256_unpacklo_epi8(then[1], zero),
                                     _mm256_unpacklo_epi8(around, zero), _mm256_unpacklo_epi8(low, high)),
                            estimate(_mm256_unpackhi_epi8(middle, zero), _mm256_unpackhi_epi8(then[1], zero),
                                     _mm256_unpackhi_epi8(around, zero), _mm256_unpackhi_epi8(low, high)));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + x),
                        Median32(Load(own[1] + x), guess, Median32(up, then[1], down)));
  }
  return x;
}
#endif
