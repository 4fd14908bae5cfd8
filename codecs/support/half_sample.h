#pragma once

#include "codecs/support/lanes.h"

// Prediction at whole and half sample positions, as MPEG-2 and MPEG-4 have it. A block is read one column wider with
// half_x and one row higher with half_y, and no further. ROUNDING 1 rounds halves down instead of up.
namespace half_sample {

enum class Blend {
  kPut,
  kAverage,  // with what the target holds, always rounded up
};

template <int WIDTH, Blend BLEND, int ROUNDING = 0>
inline void predict_plain(uint8_t* target, ptrdiff_t target_stride, const uint8_t* source, ptrdiff_t source_stride,
                          int height, bool half_x, bool half_y) {
  // A sample that counts twice or four times gives the sums of the simpler cases.
  const ptrdiff_t right = half_x, below = half_y ? source_stride : 0;
  for (ptrdiff_t y = 0; y < height; ++y) {
    const uint8_t* from = source + y * source_stride;
    uint8_t* to = target + y * target_stride;
    for (int x = 0; x < WIDTH; ++x) {
      const int value = (from[x] + from[x + right] + from[x + below] + from[x + below + right] + 2 - ROUNDING) >> 2;
      to[x] = static_cast<uint8_t>(BLEND == Blend::kPut ? value : (to[x] + value + 1) >> 1);
    }
  }
}

#if ZELVO_LANES
// The byte average rounds up; on inverted samples it rounds down.
template <int ROUNDING>
[[gnu::always_inline]] inline __m128i invert_for(__m128i samples) {
  return ROUNDING ? ~samples : samples;
}

template <int WIDTH, int ROUNDING>
[[gnu::always_inline]] inline __m128i take(const uint8_t* source) {
  return invert_for<ROUNDING>(lanes::load<WIDTH>(source));
}

template <int WIDTH, Blend BLEND, int ROUNDING>
[[gnu::always_inline]] inline void give(uint8_t* target, __m128i samples) {
  samples = invert_for<ROUNDING>(samples);
  lanes::store<WIDTH>(target, BLEND == Blend::kPut ? samples : _mm_avg_epu8(samples, lanes::load<WIDTH>(target)));
}

// The rounded means of neighbours in a line, and in the lowest bit whether they were rounded.
struct Means {
  __m128i value, inexact;
};

[[gnu::always_inline]] inline Means means_of(__m128i left, __m128i right) {
  return {_mm_avg_epu8(left, right), left ^ right};
}

// The mean of means is one too high where both steps rounded.
[[gnu::always_inline]] inline __m128i mean_of_four(Means upper, Means lower) {
  const __m128i excess = (upper.inexact | lower.inexact) & (upper.value ^ lower.value) & _mm_set1_epi8(1);
  return _mm_sub_epi8(_mm_avg_epu8(upper.value, lower.value), excess);
}

// With a constant height the loops unroll.
template <int WIDTH, Blend BLEND, int ROUNDING = 0>
[[gnu::always_inline]] inline void predict_lanes(uint8_t* target, ptrdiff_t target_stride, const uint8_t* source,
                                                 ptrdiff_t source_stride, int height, bool half_x, bool half_y) {
  if (height <= 0) return;
  if (!half_y) {
    if (!half_x) {
      for (int y = 0; y < height; ++y, source += source_stride, target += target_stride) {
        give<WIDTH, BLEND, 0>(target, take<WIDTH, 0>(source));
      }
    } else {
      for (int y = 0; y < height; ++y, source += source_stride, target += target_stride) {
        give<WIDTH, BLEND, ROUNDING>(target,
                                     _mm_avg_epu8(take<WIDTH, ROUNDING>(source), take<WIDTH, ROUNDING>(source + 1)));
      }
    }
  } else if (!half_x) {
    __m128i upper = take<WIDTH, ROUNDING>(source);
    for (int y = 0; y < height; ++y, target += target_stride) {
      source += source_stride;
      const __m128i lower = take<WIDTH, ROUNDING>(source);
      give<WIDTH, BLEND, ROUNDING>(target, _mm_avg_epu8(upper, lower));
      upper = lower;
    }
  } else {
    Means upper = means_of(take<WIDTH, ROUNDING>(source), take<WIDTH, ROUNDING>(source + 1));
    for (int y = 0; y < height; ++y, target += target_stride) {
      source += source_stride;
      const Means lower = means_of(take<WIDTH, ROUNDING>(source), take<WIDTH, ROUNDING>(source + 1));
      give<WIDTH, BLEND, ROUNDING>(target, mean_of_four(upper, lower));
      upper = lower;
    }
  }
}
#endif

}  // namespace half_sample
