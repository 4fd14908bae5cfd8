/*
 * Filters all 16 positions of an edge at once, with results equal to the portable filter's.
 * Samples are loaded so that index 0 lies beside the edge on both sides, for rows and columns
 * alike. Where the portable code branches for each sample, this code computes both outcomes and
 * picks by masks, and it stores nothing if no lane passes the tests.
 */
#pragma once

#include "codecs/avc/avc_edge_filters_lanes.h"
#include "codecs/h264_private/h264_deblock_mb.h"

// The JM2.0 edge filter with one sample in each 8-bit lane. Included once by the file of each instruction set;
// everything here is local to that file.

namespace {

// The new first three samples of side p.
inline void smooth_jm20(const __m128i (&p)[4], const __m128i (&q)[4], __m128i (&out)[3]) {
  // The sums need 16 bits, as they reach 8 * 255 + 4 = 2044, so each half of the lanes is summed
  // apart and packed again at the end.
  lanes::Words8 sums[2][3];
  for (int half = 0; half < 2; ++half) {
    const auto wide = [=](__m128i bytes) {
      return lanes::Words8(half ? lanes::widen_high(bytes) : lanes::widen(bytes));
    };
    const auto p0 = wide(p[0]), p1 = wide(p[1]), p2 = wide(p[2]), p3 = wide(p[3]), q0 = wide(q[0]), q1 = wide(q[1]);
    const auto common = p2 + p1 + p0 + q0 + 4;
    sums[half][0] = (common + p1 + p0 + q0 + q1) >> 3;
    sums[half][1] = (common + p3 + p2 + p1 + p0) >> 3;
    sums[half][2] = (common + ((p3 + p2) << 1)) >> 3;
  }
  for (int i = 0; i < 3; ++i) out[i] = _mm_packus_epi16(__m128i(sums[0][i]), __m128i(sums[1][i]));
}

// Answers false when no sample changes.
template <bool CHROMA, bool STRONG>
inline bool filter_jm20(Luma& s, const H264EdgeParam& param, const uint8_t* strength) {
  // The strong filter works on the samples as they were before the ordinary one moved them.
  const Luma old = s;
  const __m128i beta = all(param.beta);
  const __m128i mask = _mm_andnot_si128(zero(spread(avc::edge_strengths(strength, 0))),
                                        filtered(s.p[1], s.p[0], s.q[0], s.q[1], all(param.alpha), beta));
  if (!any(mask)) return false;
  // Bytes have no unsigned comparison here, so a saturating subtraction does it: limit 5 less
  // value 3 leaves 2 and keeps the lane, while value 5 leaves 0 and drops it.
  const auto below = [](__m128i value, __m128i limit, __m128i among) {
    return _mm_andnot_si128(zero(_mm_subs_epu8(limit, value)), among);
  };
  const __m128i clip = both(spread(clips(param.clip, strength)), mask);
  const __m128i flat_p = below(distance(s.p[2], s.p[0]), beta, mask),
                flat_q = below(distance(s.q[2], s.q[0]), beta, mask);
  // A set mask byte is -1, so subtracting it adds one to the limit. Lanes outside the mask have a
  // clip of 0 and no flat side, and so don't move.
  move_together(s.p[1], s.p[0], s.q[0], s.q[1], _mm_sub_epi8(_mm_sub_epi8(clip, flat_p), flat_q));
  if (!CHROMA) {
    s.p[1] = move_second(s.p[2], s.p[1], s.p[0], both(clip, flat_p));
    s.q[1] = move_second(s.q[2], s.q[1], s.q[0], both(clip, flat_q));
  }
  if (!STRONG) return true;

  const __m128i step = distance(old.p[0], old.q[0]);
  // Two comparisons give 2 <= step < strong_below. The flat masks already lie within the mask of
  // filtered lanes.
  const __m128i smoothed = below(all(1), step, below(step, all(param.strong_below), both(flat_p, flat_q)));
  if (!any(smoothed)) return true;
  __m128i p[3], q[3];
  smooth_jm20(old.p, old.q, p);
  smooth_jm20(old.q, old.p, q);
  for (int i = 0; i < (CHROMA ? 2 : 3); ++i) {
    s.p[i] = choose(smoothed, p[i], s.p[i]);
    s.q[i] = choose(smoothed, q[i], s.q[i]);
  }
  return true;
}

struct WideJm20Edge {
  template <bool VERTICAL, bool CHROMA, bool STRONG>
  static void filter(uint8_t* pix, ptrdiff_t stride, const H264EdgeParam& param, const uint8_t* strength) {
    // Luma changes 2 samples a side, or 3 if strong; chroma 1, or 2 if strong.
    constexpr int kChanged = 1 + !CHROMA + STRONG;  // samples on each side
    Luma s = {};
    if constexpr (!VERTICAL) {
      for (int i = 0; i < 3 + STRONG; ++i) {
        s.p[i] = load<16>(pix - (i + 1) * stride);
        s.q[i] = load<16>(pix + i * stride);
      }
    } else if constexpr (CHROMA) {
      const Chroma p = load_pair_columns(pix - 8, stride), q = load_pair_columns(pix, stride);
      // The four columns left of the edge are turned round, so that s.p[0] is the nearest one.
      s = {{p.q1, p.q0, p.p0, p.p1}, {q.p1, q.p0, q.q0, q.q1}};
    } else {
      s = load_columns(pix - 4, stride);
    }
    if (!filter_jm20<CHROMA, STRONG>(s, param, strength)) return;
    if constexpr (!VERTICAL) {
      for (int i = 0; i < kChanged; ++i) {
        store<16>(pix - (i + 1) * stride, s.p[i]);
        store<16>(pix + i * stride, s.q[i]);
      }
    } else if constexpr (CHROMA && STRONG) {
      store_pair_columns(pix - 4, stride, s.p[1], s.p[0]);
      store_pair_columns(pix, stride, s.q[0], s.q[1]);
    } else if constexpr (CHROMA) {
      store_pair_columns(pix - 2, stride, s.p[0], s.q[0]);
    } else if constexpr (STRONG) {
      // Columns are stored four at a time, so the unchanged outermost one is written back too.
      store_columns(pix - 4, stride, s.p[3], s.p[2], s.p[1], s.p[0]);
      store_columns(pix, stride, s.q[0], s.q[1], s.q[2], s.q[3]);
    } else {
      store_columns(pix - 2, stride, s.p[1], s.p[0], s.q[0], s.q[1]);
    }
  }
};

inline void set_edge_filters(H264DEC_simd_funcs& table) {
  table.H264_DeblockMb_jm20 = H264_DeblockMb<H264Jm20Filters<WideJm20Edge>>;
  table.H264_DeblockMb_jm61e = H264_DeblockMb<WideFilters>;
}

}  // namespace
