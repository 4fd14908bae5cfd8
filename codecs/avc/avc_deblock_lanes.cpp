#include "codecs/avc/avc_deblock.h"
#include "codecs/support/lanes.h"

// Edge filters with one sample in each 8-bit lane, 16 along an edge at once; chroma edges hold 8 pairs of Cb and Cr.
// Means of bytes round up, which a correction of the lowest bit takes back where the standard rounds down.

#if ZELVO_LANES
namespace {

using lanes::load;
using lanes::store;

inline __m128i both(__m128i a, __m128i b) {
  return _mm_and_si128(a, b);
}
inline __m128i mean(__m128i a, __m128i b) {
  return _mm_avg_epu8(a, b);
}
// (a + b) >> 1
inline __m128i mean_down(__m128i a, __m128i b) {
  return _mm_sub_epi8(mean(a, b), both(_mm_xor_si128(a, b), _mm_set1_epi8(1)));
}
inline __m128i distance(__m128i a, __m128i b) {
  return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}
inline __m128i invert(__m128i a) {
  return _mm_xor_si128(a, _mm_set1_epi8(-1));
}
// a where mask is set, else b.
inline __m128i choose(__m128i mask, __m128i a, __m128i b) {
  return _mm_or_si128(both(mask, a), _mm_andnot_si128(mask, b));
}
// 0xFF where value is 0.
inline __m128i zero(__m128i value) {
  return _mm_cmpeq_epi8(value, _mm_setzero_si128());
}
inline bool any(__m128i mask) {
  return _mm_movemask_epi8(mask) != 0;
}

// 0xFF where the samples beside the edge are close enough to be filtered.
inline __m128i filtered(__m128i p1, __m128i p0, __m128i q0, __m128i q1, __m128i alpha, __m128i beta) {
  const __m128i inner = _mm_max_epu8(distance(p1, p0), distance(q1, q0));
  const __m128i room = _mm_min_epu8(_mm_subs_epu8(alpha, distance(p0, q0)), _mm_subs_epu8(beta, inner));
  return invert(zero(room));
}

// Moves p0 and q0 towards each other by (4 * (q0 - p0) + p1 - q1 + 4) >> 3, at most by limit.
inline void move_together(__m128i p1, __m128i& p0, __m128i& q0, __m128i q1, __m128i limit) {
  const __m128i bias = _mm_set1_epi8(static_cast<char>(128 + 33));
  __m128i delta = mean(mean(invert(q1), p1), _mm_set1_epi8(3));
  delta = mean(delta, both(_mm_xor_si128(p0, q0), _mm_set1_epi8(1)));
  delta = _mm_adds_epu8(delta, mean(invert(p0), q0));
  const __m128i up = _mm_min_epu8(_mm_subs_epu8(delta, bias), limit);
  const __m128i down = _mm_min_epu8(_mm_subs_epu8(bias, delta), limit);
  p0 = _mm_adds_epu8(_mm_subs_epu8(p0, down), up);
  q0 = _mm_adds_epu8(_mm_subs_epu8(q0, up), down);
}

// p1 moved towards the mean of p2 and the middle of the edge, at most by limit.
inline __m128i move_second(__m128i p2, __m128i p1, __m128i middle, __m128i limit) {
  const __m128i wanted = mean_down(p2, middle);
  return _mm_min_epu8(_mm_max_epu8(wanted, _mm_subs_epu8(p1, limit)), _mm_adds_epu8(p1, limit));
}

// Each of 4 bytes for 4 lanes.
inline __m128i spread(uint32_t bytes) {
  __m128i v = _mm_cvtsi32_si128(static_cast<int>(bytes));
  v = _mm_unpacklo_epi8(v, v);
  return _mm_unpacklo_epi16(v, v);
}

inline uint32_t clips(const uint8_t* clip, const uint8_t* strength) {
  return clip[strength[0]] | clip[strength[1]] << 8 | clip[strength[2]] << 16 |
         static_cast<uint32_t>(clip[strength[3]]) << 24;
}

inline __m128i all(int value) {
  return _mm_set1_epi8(static_cast<char>(value));
}

// Samples across a luma edge, p3 to q3.
struct Luma {
  __m128i p[4], q[4];
};

// Answers false when no sample changes.
inline bool filter_luma(Luma& s, const AvcEdgeParam& param, const uint8_t* strength) {
  const __m128i beta = all(param.beta);
  const __m128i p0 = s.p[0], p1 = s.p[1], q0 = s.q[0], q1 = s.q[1];
  const __m128i mask = _mm_andnot_si128(zero(spread(avc::edge_strengths(strength, 0))),
                                        filtered(p1, p0, q0, q1, all(param.alpha), beta));
  if (!any(mask)) return false;
  const __m128i clip = both(spread(clips(param.clip, strength)), mask);
  const __m128i flat_p = _mm_andnot_si128(zero(_mm_subs_epu8(beta, distance(s.p[2], p0))), mask);
  const __m128i flat_q = _mm_andnot_si128(zero(_mm_subs_epu8(beta, distance(s.q[2], q0))), mask);
  const __m128i middle = mean(p0, q0);
  s.p[1] = move_second(s.p[2], p1, middle, both(clip, flat_p));
  s.q[1] = move_second(s.q[2], q1, middle, both(clip, flat_q));
  move_together(p1, s.p[0], s.q[0], q1, _mm_sub_epi8(_mm_sub_epi8(clip, flat_p), flat_q));
  return true;
}

// The strong filter for one side on 8 lanes of 16 bits.
struct Smooth {
  __m128i p0, p1, p2;
};
inline Smooth smooth(__m128i p3, __m128i p2, __m128i p1, __m128i p0, __m128i q0, __m128i q1) {
  const __m128i sum = _mm_add_epi16(_mm_add_epi16(p2, p1), _mm_add_epi16(p0, q0));
  const __m128i twice = _mm_add_epi16(_mm_add_epi16(sum, sum), _mm_set1_epi16(4));
  const __m128i outer = _mm_add_epi16(_mm_add_epi16(p3, p2), _mm_set1_epi16(2));
  return {_mm_srli_epi16(_mm_add_epi16(twice, _mm_sub_epi16(q1, p2)), 3),
          _mm_srli_epi16(_mm_add_epi16(sum, _mm_set1_epi16(2)), 2),
          _mm_srli_epi16(_mm_add_epi16(_mm_add_epi16(outer, outer), sum), 3)};
}

inline void smooth_side(__m128i (&p)[4], __m128i q0, __m128i q1, __m128i mask, __m128i flat) {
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
  smooth_side(s.q, p0, p1, mask, flat_q);
  return true;
}

// Turns 16 rows of 8 samples into 8 columns.
inline Luma load_columns(const uint8_t* pix, ptrdiff_t stride) {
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
inline void store_columns(uint8_t* to, ptrdiff_t stride, __m128i c0, __m128i c1, __m128i c2, __m128i c3) {
  const __m128i left[2] = {_mm_unpacklo_epi8(c0, c1), _mm_unpackhi_epi8(c0, c1)};
  const __m128i right[2] = {_mm_unpacklo_epi8(c2, c3), _mm_unpackhi_epi8(c2, c3)};
  for (int half = 0; half < 2; ++half) {
    for (__m128i rows : {_mm_unpacklo_epi16(left[half], right[half]), _mm_unpackhi_epi16(left[half], right[half])}) {
      for (int i = 0; i < 4; ++i, to += stride, rows = _mm_srli_si128(rows, 4)) store<4>(to, rows);
    }
  }
}

// Thresholds of Cb and Cr in turn.
inline __m128i pairs(int cb, int cr) {
  return _mm_set1_epi16(static_cast<int16_t>(cb | cr << 8));
}

struct Chroma {
  __m128i p1, p0, q0, q1;
};

inline bool filter_chroma(Chroma& s, const AvcEdgeParam& cb, const AvcEdgeParam& cr, const uint8_t* strength) {
  const __m128i mask =
      _mm_andnot_si128(zero(spread(avc::edge_strengths(strength, 0))),
                       filtered(s.p1, s.p0, s.q0, s.q1, pairs(cb.alpha, cr.alpha), pairs(cb.beta, cr.beta)));
  if (!any(mask)) return false;
  // Two pairs of samples for each strength.
  const __m128i both_clips = _mm_unpacklo_epi8(_mm_cvtsi32_si128(static_cast<int>(clips(cb.clip, strength))),
                                               _mm_cvtsi32_si128(static_cast<int>(clips(cr.clip, strength))));
  const __m128i clip = _mm_unpacklo_epi16(both_clips, both_clips);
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

// 8 rows of 4 pairs to 4 columns of pairs.
inline Chroma load_pair_columns(const uint8_t* pix, ptrdiff_t stride) {
  __m128i a[4], b[4];
  for (int i = 0; i < 4; ++i) a[i] = _mm_unpacklo_epi16(load<8>(pix + i * stride), load<8>(pix + (i + 4) * stride));
  for (int i = 0; i < 2; ++i) {
    b[i] = _mm_unpacklo_epi16(a[i], a[i + 2]);
    b[i + 2] = _mm_unpackhi_epi16(a[i], a[i + 2]);
  }
  return {_mm_unpacklo_epi16(b[0], b[1]), _mm_unpackhi_epi16(b[0], b[1]), _mm_unpacklo_epi16(b[2], b[3]),
          _mm_unpackhi_epi16(b[2], b[3])};
}

inline void store_pair_columns(uint8_t* to, ptrdiff_t stride, __m128i c0, __m128i c1) {
  for (__m128i rows : {_mm_unpacklo_epi16(c0, c1), _mm_unpackhi_epi16(c0, c1)}) {
    for (int i = 0; i < 4; ++i, to += stride, rows = _mm_srli_si128(rows, 4)) store<4>(to, rows);
  }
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

void avc_fill_deblock_lanes(AvcKernels& table, unsigned features) {
  if (features & kAvcSse2) table.deblock_one_mb = avc::deblock_one_mb<WideFilters>;
}
#else
void avc_fill_deblock_lanes(AvcKernels&, unsigned) {}
#endif
