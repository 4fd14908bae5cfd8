/*
 * Filters 16 positions of an edge at once in 128-bit registers, when ZELVO_LANES is on.
 * WideFilters loads the samples as rows or columns, passes them to a filter as one set of
 * registers and stores them if the filter answers true. A filter turns the thresholds into a mask
 * of lanes; lanes outside it keep their samples through a zero limit or a final choice.
 */
#pragma once

#include "codecs/avc/avc_deblock.h"
#include "codecs/support/edge_lanes.h"

// Edge filters with one sample in each 8-bit lane, 16 along an edge at once; chroma edges hold 8 pairs of Cb and Cr.
// Everything here is local to the file that includes it.

#if ZELVO_LANES
namespace {

using namespace lanes;
using Luma = Across;
using Chroma = PairsAcross;

// p1 moved towards the mean of p2 and the middle of the edge, at most by limit.
inline __m128i move_second(__m128i p2, __m128i p1, __m128i middle, __m128i limit) {
  // Saturating steps stop the range at 0 and 255: p1 = 2 with limit 5 allows 0 to 7. A limit of 0
  // gives p1 back.
  const __m128i wanted = mean_down(p2, middle);
  return _mm_min_epu8(_mm_max_epu8(wanted, _mm_subs_epu8(p1, limit)), _mm_adds_epu8(p1, limit));
}

inline uint32_t clips(const uint8_t* clip, const uint8_t* strength) {
  // One byte a strength, the first lowest: limits 1, 2, 3, 4 make 0x04030201. The top byte is
  // shifted unsigned, since 128 or more would reach the sign bit of an int.
  return clip[strength[0]] | clip[strength[1]] << 8 | clip[strength[2]] << 16 |
         static_cast<uint32_t>(clip[strength[3]]) << 24;
}

// Answers false when no sample changes.
inline bool filter_luma(Luma& s, const AvcEdgeParam& param, const uint8_t* strength) {
  const __m128i beta = all(param.beta);
  const __m128i p0 = s.p[0], p1 = s.p[1], q0 = s.q[0], q1 = s.q[1];
  const __m128i mask = _mm_andnot_si128(zero(spread(avc::edge_strengths(strength, 0))),
                                        filtered(p1, p0, q0, q1, all(param.alpha), beta));
  if (!any(mask)) return false;
  // Zero limits outside the mask are what leaves those lanes alone; nothing is chosen back
  // afterwards.
  const __m128i clip = both(spread(clips(param.clip, strength)), mask);
  // beta less the distance, stopped at 0, is nonzero just when the distance is below beta. At beta
  // 6 a distance of 5 is flat and 6 isn't.
  const __m128i flat_p = _mm_andnot_si128(zero(_mm_subs_epu8(beta, distance(s.p[2], p0))), mask);
  const __m128i flat_q = _mm_andnot_si128(zero(_mm_subs_epu8(beta, distance(s.q[2], q0))), mask);
  const __m128i middle = mean(p0, q0);
  s.p[1] = move_second(s.p[2], p1, middle, both(clip, flat_p));
  s.q[1] = move_second(s.q[2], q1, middle, both(clip, flat_q));
  // A set mask byte is -1, so subtracting it adds 1: clip 2 with both sides flat becomes 4. The
  // old p1 and q1 are passed because s.p[1] and s.q[1] have changed by now.
  move_together(p1, s.p[0], s.q[0], q1, _mm_sub_epi8(_mm_sub_epi8(clip, flat_p), flat_q));
  return true;
}

// The strong filter for one side on 8 lanes of 16 bits.
struct Smooth {
  __m128i p0, p1, p2;
};
// The weights add up to 8, so sums reach 2040 and need 16 bits.
inline Smooth smooth(__m128i p3, __m128i p2, __m128i p1, __m128i p0, __m128i q0, __m128i q1) {
  const __m128i sum = _mm_add_epi16(_mm_add_epi16(p2, p1), _mm_add_epi16(p0, q0));
  const __m128i twice = _mm_add_epi16(_mm_add_epi16(sum, sum), _mm_set1_epi16(4));
  const __m128i outer = _mm_add_epi16(_mm_add_epi16(p3, p2), _mm_set1_epi16(2));
  // twice counts p2 double, and q1 - p2 turns that into the weights 1, 2, 2, 2, 1 from p2 to q1.
  // Doubling outer also doubles its 2 to the 4 that a shift by 3 rounds with.
  return {_mm_srli_epi16(_mm_add_epi16(twice, _mm_sub_epi16(q1, p2)), 3),
          _mm_srli_epi16(_mm_add_epi16(sum, _mm_set1_epi16(2)), 2),
          _mm_srli_epi16(_mm_add_epi16(_mm_add_epi16(outer, outer), sum), 3)};
}

inline void smooth_side(__m128i (&p)[4], __m128i q0, __m128i q1, __m128i mask, __m128i flat) {
  // Rounding down first and up second gives (2 * p1 + p0 + q1 + 2) >> 2 exactly. For p0 10, q1 13,
  // p1 11 that is 11; rounding up twice would give 12.
  const __m128i weak = mean(mean_down(p[0], q1), p[1]);
  __m128i strong[3] = {weak, p[1], p[2]};
  if (any(flat)) {
    const Smooth low = smooth(lanes::widen(p[3]), lanes::widen(p[2]), lanes::widen(p[1]), lanes::widen(p[0]),
                              lanes::widen(q0), lanes::widen(q1));
    const Smooth high = smooth(lanes::widen_high(p[3]), lanes::widen_high(p[2]), lanes::widen_high(p[1]),
                               lanes::widen_high(p[0]), lanes::widen_high(q0), lanes::widen_high(q1));
    strong[0] = choose(flat, _mm_packus_epi16(low.p0, high.p0), weak);
    strong[1] = choose(flat, _mm_packus_epi16(low.p1, high.p1), p[1]);
    strong[2] = choose(flat, _mm_packus_epi16(low.p2, high.p2), p[2]);
  }
  // weak was computed for every lane and needs the mask; the other two differ just where flat is
  // set, which lies inside the mask.
  p[0] = choose(mask, strong[0], p[0]);
  p[1] = strong[1];
  p[2] = strong[2];
}

inline bool filter_luma_strongly(Luma& s, const AvcEdgeParam& param) {
  const __m128i beta = all(param.beta);
  const __m128i p0 = s.p[0], p1 = s.p[1], q0 = s.q[0], q1 = s.q[1];
  const __m128i mask = filtered(p1, p0, q0, q1, all(param.alpha), beta);
  if (!any(mask)) return false;
  const __m128i small_step = _mm_andnot_si128(zero(_mm_subs_epu8(all((param.alpha >> 2) + 2), distance(p0, q0))), mask);
  const __m128i flat_p = _mm_andnot_si128(zero(_mm_subs_epu8(beta, distance(s.p[2], p0))), small_step);
  const __m128i flat_q = _mm_andnot_si128(zero(_mm_subs_epu8(beta, distance(s.q[2], q0))), small_step);
  smooth_side(s.p, q0, q1, mask, flat_p);
  // s.p is smoothed by now, so this side gets the copied p0 and p1.
  smooth_side(s.q, p0, p1, mask, flat_q);
  return true;
}

// Thresholds of Cb and Cr in turn.
inline __m128i pairs(int cb, int cr) {
  return _mm_set1_epi16(static_cast<int16_t>(cb | cr << 8));
}

inline bool filter_chroma(Chroma& s, const AvcEdgeParam& cb, const AvcEdgeParam& cr, const uint8_t* strength) {
  const __m128i mask =
      _mm_andnot_si128(zero(spread(avc::edge_strengths(strength, 0))),
                       filtered(s.p1, s.p0, s.q0, s.q1, pairs(cb.alpha, cr.alpha), pairs(cb.beta, cr.beta)));
  if (!any(mask)) return false;
  // Two pairs of samples for each strength.
  const __m128i both_clips = _mm_unpacklo_epi8(_mm_cvtsi32_si128(static_cast<int>(clips(cb.clip, strength))),
                                               _mm_cvtsi32_si128(static_cast<int>(clips(cr.clip, strength))));
  // Bytes cb0 cr0 cb1 cr1 become cb0 cr0 cb0 cr0 cb1 cr1 and so on, in step with the samples.
  const __m128i clip = _mm_unpacklo_epi16(both_clips, both_clips);
  // The 1 is added before masking; the other way round, lanes outside the mask would get a limit
  // of 1.
  move_together(s.p1, s.p0, s.q0, s.q1, both(_mm_add_epi8(clip, all(1)), mask));
  return true;
}

inline bool filter_chroma_strongly(Chroma& s, const AvcEdgeParam& cb, const AvcEdgeParam& cr) {
  const __m128i mask = filtered(s.p1, s.p0, s.q0, s.q1, pairs(cb.alpha, cr.alpha), pairs(cb.beta, cr.beta));
  if (!any(mask)) return false;
  const __m128i p0 = mean(mean_down(s.p0, s.q1), s.p1), q0 = mean(mean_down(s.q0, s.p1), s.q1);
  s.p0 = choose(mask, p0, s.p0);
  s.q0 = choose(mask, q0, s.q0);
  return true;
}

struct WideFilters {
  template <bool VERTICAL>
  static void luma(uint8_t* pix, ptrdiff_t stride, const AvcEdgeParam& param, const uint8_t* strength) {
    if constexpr (VERTICAL) {
      Luma s = load_columns(pix - 4, stride);
      if (filter_luma(s, param, strength)) store_columns(pix - 2, stride, s.p[1], s.p[0], s.q[0], s.q[1]);
    } else {
      Luma s;
      for (int i = 0; i < 3; ++i) {
        // The fourth row of each side isn't loaded, as filter_luma doesn't read s.p[3] or s.q[3].
        s.p[i] = load<16>(pix - (i + 1) * stride);
        s.q[i] = load<16>(pix + i * stride);
      }
      if (!filter_luma(s, param, strength)) return;
      for (int i = 0; i < 2; ++i) {
        store<16>(pix - (i + 1) * stride, s.p[i]);
        store<16>(pix + i * stride, s.q[i]);
      }
    }
  }

  template <bool VERTICAL>
  static void strong_luma(uint8_t* pix, ptrdiff_t stride, const AvcEdgeParam& param) {
    if constexpr (VERTICAL) {
      Luma s = load_columns(pix - 4, stride);
      if (!filter_luma_strongly(s, param)) return;
      // Four columns go out at a time, so the unchanged p3 and q3 are written back too.
      store_columns(pix - 4, stride, s.p[3], s.p[2], s.p[1], s.p[0]);
      store_columns(pix, stride, s.q[0], s.q[1], s.q[2], s.q[3]);
    } else {
      Luma s;
      for (int i = 0; i < 4; ++i) {
        s.p[i] = load<16>(pix - (i + 1) * stride);
        s.q[i] = load<16>(pix + i * stride);
      }
      if (!filter_luma_strongly(s, param)) return;
      for (int i = 0; i < 3; ++i) {
        store<16>(pix - (i + 1) * stride, s.p[i]);
        store<16>(pix + i * stride, s.q[i]);
      }
    }
  }

  template <bool VERTICAL>
  static void chroma(uint8_t* pix, ptrdiff_t stride, const AvcEdgeParam& cb, const AvcEdgeParam& cr,
                     const uint8_t* strength) {
    chroma_edge<VERTICAL>(pix, stride, [&](Chroma& s) { return filter_chroma(s, cb, cr, strength); });
  }

  template <bool VERTICAL>
  static void strong_chroma(uint8_t* pix, ptrdiff_t stride, const AvcEdgeParam& cb, const AvcEdgeParam& cr) {
    chroma_edge<VERTICAL>(pix, stride, [&](Chroma& s) { return filter_chroma_strongly(s, cb, cr); });
  }

 private:
  template <bool VERTICAL, class Filter>
  static void chroma_edge(uint8_t* pix, ptrdiff_t stride, Filter filter) {
    if constexpr (VERTICAL) {
      Chroma s = load_pair_columns(pix - 4, stride);
      if (filter(s)) store_pair_columns(pix - 2, stride, s.p0, s.q0);
    } else {
      Chroma s = {load<16>(pix - 2 * stride), load<16>(pix - stride), load<16>(pix), load<16>(pix + stride)};
      if (!filter(s)) return;
      store<16>(pix - stride, s.p0);
      store<16>(pix, s.q0);
    }
  }
};

}  // namespace
#endif
