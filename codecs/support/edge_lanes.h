#pragma once

#include <initializer_list>

#include "codecs/support/lanes.h"

// What deblocking filters of the H.264 kind are made of, with one sample in each 8-bit lane, 16 along an edge at once.
// Means of bytes round up, which a correction of the lowest bit takes back where a formula rounds down.

#if ZELVO_LANES
namespace lanes {

[[gnu::always_inline]] inline __m128i both(__m128i a, __m128i b) {
  return _mm_and_si128(a, b);
}
[[gnu::always_inline]] inline __m128i mean(__m128i a, __m128i b) {
  return _mm_avg_epu8(a, b);
}
// (a + b) >> 1
[[gnu::always_inline]] inline __m128i mean_down(__m128i a, __m128i b) {
  return _mm_sub_epi8(mean(a, b), both(_mm_xor_si128(a, b), _mm_set1_epi8(1)));
}
[[gnu::always_inline]] inline __m128i distance(__m128i a, __m128i b) {
  return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}
[[gnu::always_inline]] inline __m128i invert(__m128i a) {
  return _mm_xor_si128(a, _mm_set1_epi8(-1));
}
// a where mask is set, else b.
[[gnu::always_inline]] inline __m128i choose(__m128i mask, __m128i a, __m128i b) {
  return _mm_or_si128(both(mask, a), _mm_andnot_si128(mask, b));
}
// 0xFF where value is 0.
[[gnu::always_inline]] inline __m128i zero(__m128i value) {
  return _mm_cmpeq_epi8(value, _mm_setzero_si128());
}
[[gnu::always_inline]] inline bool any(__m128i mask) {
  return _mm_movemask_epi8(mask) != 0;
}

// 0xFF where the samples beside the edge are close enough to be filtered.
[[gnu::always_inline]] inline __m128i filtered(__m128i p1, __m128i p0, __m128i q0, __m128i q1, __m128i alpha,
                                               __m128i beta) {
  const __m128i inner = _mm_max_epu8(distance(p1, p0), distance(q1, q0));
  const __m128i room = _mm_min_epu8(_mm_subs_epu8(alpha, distance(p0, q0)), _mm_subs_epu8(beta, inner));
  return invert(zero(room));
}

// Moves p0 and q0 towards each other by (4 * (q0 - p0) + p1 - q1 + 4) >> 3, at most by limit, which stays below 95.
[[gnu::always_inline]] inline void move_together(__m128i p1, __m128i& p0, __m128i& q0, __m128i q1, __m128i limit) {
  const __m128i bias = _mm_set1_epi8(static_cast<char>(128 + 33));
  __m128i delta = mean(mean(invert(q1), p1), _mm_set1_epi8(3));
  delta = mean(delta, both(_mm_xor_si128(p0, q0), _mm_set1_epi8(1)));
  delta = _mm_adds_epu8(delta, mean(invert(p0), q0));
  const __m128i up = _mm_min_epu8(_mm_subs_epu8(delta, bias), limit);
  const __m128i down = _mm_min_epu8(_mm_subs_epu8(bias, delta), limit);
  p0 = _mm_adds_epu8(_mm_subs_epu8(p0, down), up);
  q0 = _mm_adds_epu8(_mm_subs_epu8(q0, up), down);
}

// Each of 4 bytes for 4 lanes.
[[gnu::always_inline]] inline __m128i spread(uint32_t bytes) {
  __m128i v = _mm_cvtsi32_si128(static_cast<int>(bytes));
  v = _mm_unpacklo_epi8(v, v);
  return _mm_unpacklo_epi16(v, v);
}

[[gnu::always_inline]] inline __m128i all(int value) {
  return _mm_set1_epi8(static_cast<char>(value));
}

// Samples across a luma edge, p3 to q3.
struct Across {
  __m128i p[4], q[4];
};

// Turns 16 rows of 8 samples into 8 columns.
[[gnu::always_inline]] inline Across load_columns(const uint8_t* pix, ptrdiff_t stride) {
  __m128i a[8], b[8];
  for (int i = 0; i < 8; ++i) a[i] = _mm_unpacklo_epi8(load<8>(pix + i * stride), load<8>(pix + (i + 8) * stride));
  for (int i = 0; i < 4; ++i) {
    b[i] = _mm_unpacklo_epi8(a[i], a[i + 4]);
    b[i + 4] = _mm_unpackhi_epi8(a[i], a[i + 4]);
  }
  for (int half = 0; half < 8; half += 4) {  // columns 0 to 3, then 4 to 7
    for (int i = 0; i < 2; ++i) {
      a[half + i] = _mm_unpacklo_epi8(b[half + i], b[half + i + 2]);
      a[half + i + 2] = _mm_unpackhi_epi8(b[half + i], b[half + i + 2]);
    }
  }
  const auto low = [&](int i) { return _mm_unpacklo_epi8(a[i], a[i + 1]); };
  const auto high = [&](int i) { return _mm_unpackhi_epi8(a[i], a[i + 1]); };
  return {{high(2), low(2), high(0), low(0)}, {low(4), high(4), low(6), high(6)}};
}

// Writes 4 columns to 16 rows.
[[gnu::always_inline]] inline void store_columns(uint8_t* to, ptrdiff_t stride, __m128i c0, __m128i c1, __m128i c2,
                                                 __m128i c3) {
  const __m128i left[2] = {_mm_unpacklo_epi8(c0, c1), _mm_unpackhi_epi8(c0, c1)};
  const __m128i right[2] = {_mm_unpacklo_epi8(c2, c3), _mm_unpackhi_epi8(c2, c3)};
  for (int half = 0; half < 2; ++half) {
    for (__m128i rows : {_mm_unpacklo_epi16(left[half], right[half]), _mm_unpackhi_epi16(left[half], right[half])}) {
      for (int i = 0; i < 4; ++i, to += stride, rows = _mm_srli_si128(rows, 4)) store<4>(to, rows);
    }
  }
}

// Pairs of Cb and Cr across a chroma edge.
struct PairsAcross {
  __m128i p1, p0, q0, q1;
};

// 8 rows of 4 pairs to 4 columns of pairs.
[[gnu::always_inline]] inline PairsAcross load_pair_columns(const uint8_t* pix, ptrdiff_t stride) {
  __m128i a[4], b[4];
  for (int i = 0; i < 4; ++i) a[i] = _mm_unpacklo_epi16(load<8>(pix + i * stride), load<8>(pix + (i + 4) * stride));
  for (int i = 0; i < 2; ++i) {
    b[i] = _mm_unpacklo_epi16(a[i], a[i + 2]);
    b[i + 2] = _mm_unpackhi_epi16(a[i], a[i + 2]);
  }
  return {_mm_unpacklo_epi16(b[0], b[1]), _mm_unpackhi_epi16(b[0], b[1]), _mm_unpacklo_epi16(b[2], b[3]),
          _mm_unpackhi_epi16(b[2], b[3])};
}

[[gnu::always_inline]] inline void store_pair_columns(uint8_t* to, ptrdiff_t stride, __m128i c0, __m128i c1) {
  for (__m128i rows : {_mm_unpacklo_epi16(c0, c1), _mm_unpackhi_epi16(c0, c1)}) {
    for (int i = 0; i < 4; ++i, to += stride, rows = _mm_srli_si128(rows, 4)) store<4>(to, rows);
  }
}

}  // namespace lanes
#endif
