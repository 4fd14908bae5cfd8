/*
 * Does the work of the portable edge filters on sixteen samples at once, with masks in place of
 * branches. The kernels load the samples on both sides, let filter_strongly() or filter_normally()
 * alter them in registers and store the result, unless no sample changes. Limits that don't fit go
 * to the portable functions before anything is loaded. Either version may serve an edge, so the
 * two have to agree sample for sample.
 */
#include "codecs/support/edge_lanes.h"
#include "codecs/svac/svac_edge_filter.h"

// Edge filters with one sample in each 8-bit lane, a whole edge at once.

#if ZELVO_LANES
namespace {

using namespace lanes;

// Only bit depths above 8 give thresholds that bytes don't hold, or bounds that move_together() doesn't reach.
inline bool fits_bytes(const SvacEdgeThresholds& limits) {
  // The OR is below 256 exactly when each part is, so tc0[2] may be at most 63.
  return (limits.alpha | limits.beta | limits.tc0[2] << 2) < 256;
}

// (a + b + c + d + 2) >> 2
inline __m128i mean_of_four(__m128i a, __m128i b, __m128i c, __m128i d) {
  // Rounding up twice can be one too much: 1, 0, 0, 0 gives 1 and 0, then 1, where 0 is right. The
  // correction takes one off where a pair and the two means both had an odd sum.
  const __m128i first = mean(a, b), second = mean(c, d);
  return _mm_sub_epi8(mean(first, second), ((a ^ b) | (c ^ d)) & (first ^ second) & all(1));
}

// One byte for the first eight lanes, another for the others.
inline __m128i halves(int first, int second) {
  return spread(static_cast<uint32_t>(first | second << 16) * 0x101);
}

// Those of mask where a and b are less than limit apart.
inline __m128i within(__m128i mask, __m128i a, __m128i b, __m128i limit) {
  return _mm_andnot_si128(zero(_mm_subs_epu8(limit, distance(a, b))), mask);
}

inline __m128i move_second(const __m128i (&p)[4], __m128i q0, __m128i limit) {
  // The portable form adds a clamped difference to p[1]; clamping the mean around p[1] comes to
  // the same. A limit of 0 gives p[1] back, so the caller needs no mask afterwards.
  const __m128i wanted = mean_of_four(p[3], p[2], p[0], q0);
  return _mm_min_epu8(_mm_max_epu8(wanted, _mm_subs_epu8(p[1], limit)), _mm_adds_epu8(p[1], limit));
}

// These two answer false when no sample changes.
template <bool LUMA>
[[gnu::always_inline]] inline bool filter_normally(Across& s, const SvacEdgeThresholds& limits, int bs_first,
                                                   int bs_second) {
  // One more than tc0, so that 0 is left to mean strength 0 even where tc0 itself is 0.
  const auto bound = [&](int strength) { return strength ? limits.tc0[strength - 1] + 1 : 0; };
  const __m128i bounds = halves(bound(bs_first), bound(bs_second)), beta = all(limits.beta);
  const __m128i p0 = s.p[0], p1 = s.p[1], q0 = s.q[0], q1 = s.q[1];
  const __m128i mask = _mm_andnot_si128(zero(bounds), filtered(p1, p0, q0, q1, all(limits.alpha), beta));
  if (!any(mask)) return false;
  __m128i tc = bounds & mask;
  if constexpr (LUMA) {
    // Set lanes of a mask are -1: adding mask takes the extra one off again, and subtracting
    // flat_p and flat_q below adds one for each flat side.
    const __m128i tc0 = _mm_add_epi8(tc, mask);
    const __m128i flat_p = within(mask, s.p[2], p0, beta), flat_q = within(mask, s.q[2], q0, beta);
    // Has to come before move_together(), which changes the p[0] and q[0] that these two read.
    s.p[1] = move_second(s.p, q0, tc0 & flat_p);
    s.q[1] = move_second(s.q, p0, tc0 & flat_q);
    tc = _mm_sub_epi8(_mm_sub_epi8(tc0, flat_p), flat_q);
  }
  move_together(p1, s.p[0], s.q[0], q1, tc);
  return true;
}

template <bool LUMA>
[[gnu::always_inline]] inline void smooth_side(__m128i (&p)[4], __m128i q0, __m128i q1, __m128i mask, __m128i flat) {
  const auto eighths = [&](auto sum) {
    // The weighted sums reach 8 * 255 + 4 = 2044, so they are done in 16-bit words, half the lanes
    // at a time.
    const Words8 low = sum([](__m128i bytes) { return Words8(widen(bytes)); });
    const Words8 high = sum([](__m128i bytes) { return Words8(widen_high(bytes)); });
    return _mm_packus_epi16(__m128i((low + 4) >> 3), __m128i((high + 4) >> 3));
  };
  const __m128i p0 = p[0], p1 = p[1], p2 = p[2];
  // Rounding down first and up second gives (2 * p1 + p0 + q1 + 2) >> 2: for p0 100, q1 109 and p1
  // 100, that is 104, then 102.
  p[0] = choose(mask, mean(mean_down(p0, q1), p1), p0);
  if (!any(flat)) return;
  p[0] = choose(flat, eighths([&](auto w) { return w(p2) + w(p1) + w(p0) + (w(p0) + w(q0)) * 2 + w(q1); }), p[0]);
  if constexpr (LUMA) {
    p[1] = choose(flat, mean_of_four(p2, p1, p0, q0), p1);
    p[2] = choose(flat, eighths([&](auto w) { return (w(p2) + w(p1) + w(p[3])) * 2 + (w(p0) + w(q0)); }), p2);
  }
}

template <bool LUMA>
[[gnu::always_inline]] inline bool filter_strongly(Across& s, const SvacEdgeThresholds& limits) {
  const __m128i beta = all(limits.beta);
  const __m128i p0 = s.p[0], p1 = s.p[1], q0 = s.q[0], q1 = s.q[1];
  const __m128i mask = filtered(p1, p0, q0, q1, all(limits.alpha), beta);
  if (!any(mask)) return false;
  const __m128i small = within(mask, p0, q0, all((limits.alpha >> 2) + 2));
  smooth_side<LUMA>(s.p, q0, q1, mask, within(small, s.p[2], p0, beta));
  // s.p has changed by now, so this side gets the p0 and p1 from before.
  smooth_side<LUMA>(s.q, p0, p1, mask, within(small, s.q[2], q0, beta));
  return true;
}

template <bool LUMA>
void filter_horizontal(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first, int bs_second) {
  if (!fits_bytes(limits))
    return (LUMA ? SVACDEC_filter_lh_c : SVACDEC_filter_ch_c)(edge, stride, limits, bs_first, bs_second);
  Across s = {};
  for (int i = 0; i < (LUMA ? 4 : 3); ++i) {
    s.p[i] = load<16>(edge - (i + 1) * stride);
    s.q[i] = load<16>(edge + i * stride);
  }
  const auto store_rows = [&](int rows) {
    for (int i = 0; i < rows; ++i) {
      store<16>(edge - (i + 1) * stride, s.p[i]);
      store<16>(edge + i * stride, s.q[i]);
    }
  };
  if (bs_first == 3) {
    if (filter_strongly<LUMA>(s, limits)) store_rows(LUMA ? 3 : 1);
  } else if (filter_normally<LUMA>(s, limits, bs_first, bs_second)) {
    store_rows(LUMA ? 2 : 1);
  }
}

void SVACDEC_filter_lv_sse2(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                            int bs_second) {
  if (!fits_bytes(limits)) return SVACDEC_filter_lv_c(edge, stride, limits, bs_first, bs_second);
  Across s = load_columns(edge - 4, stride);
  if (bs_first == 3) {
    if (!filter_strongly<true>(s, limits)) return;
    store_columns(edge - 4, stride, s.p[3], s.p[2], s.p[1], s.p[0]);
    store_columns(edge, stride, s.q[0], s.q[1], s.q[2], s.q[3]);
  } else if (filter_normally<true>(s, limits, bs_first, bs_second)) {
    store_columns(edge - 2, stride, s.p[1], s.p[0], s.q[0], s.q[1]);
  }
}

void SVACDEC_filter_cv_sse2(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                            int bs_second) {
  if (!fits_bytes(limits)) return SVACDEC_filter_cv_c(edge, stride, limits, bs_first, bs_second);
  const PairsAcross near = load_pair_columns(edge - 4, stride);
  Across s = {{near.p0, near.p1}, {near.q0, near.q1}};
  if (bs_first == 3) {
    // Loading from two bytes further left puts the third pair in the place of p1; two bytes
    // further right, the one beyond q1 comes in its place. The normal filter does without both.
    s.p[2] = load_pair_columns(edge - 6, stride).p1;
    s.q[2] = load_pair_columns(edge - 2, stride).q1;
    if (!filter_strongly<false>(s, limits)) return;
  } else if (!filter_normally<false>(s, limits, bs_first, bs_second)) {
    return;
  }
  store_pair_columns(edge - 2, stride, s.p[0], s.q[0]);
}

}  // namespace

void svac_fill_edge_filter_lanes(SVACDEC_simd_funcs& table) {
  table.filter_lv = SVACDEC_filter_lv_sse2;
  table.filter_lh = filter_horizontal<true>;
  table.filter_cv = SVACDEC_filter_cv_sse2;
  table.filter_ch = filter_horizontal<false>;
}
#endif
