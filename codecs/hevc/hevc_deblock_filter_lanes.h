/*
 * Fills the unguarded deblocking entries of the kernel table with functions on vectors of 16-bit
 * lanes. The loop functions cut an edge into pieces that fit a vector; each piece loads the lines
 * across the edge, turned if the edge is vertical, filters them and stores them back. Lanes can't
 * branch, so decisions become masks that set a bound to 0 where a filter doesn't apply.
 * fill_deblock leaves the four guarded entries alone, so they have to be filled separately.
 */
#pragma once

#include "codecs/hevc/hevc_kernels_columns.h"

// Deblocking in vector form: a lane for each line, so two or four segments are decided and filtered at once.

namespace {

// Each byte, scaled to the bit depth, in so many lanes.
template <int DEPTH, class V, int LANES>
HEVC_INLINE V spread(uint32_t bytes) {
  // The low byte picks a source byte, and the 0x80 above it makes the shuffle write 0, which
  // widens the value to 16 bits. With LANES 4, lanes 4 to 7 take byte 1 and lanes 8 to 11 byte 2.
  // The splat repeats all four bytes in both halves because a 256-bit shuffle can't cross them.
  const auto from = [](int lane) HEVC_INLINE_LAMBDA { return static_cast<short>(0x8000 | lane / LANES); };
  V order;
  if constexpr (sizeof(V) == 16) {
    order = _mm_setr_epi16(from(0), from(1), from(2), from(3), from(4), from(5), from(6), from(7));
  } else {
    order = _mm256_setr_epi16(from(0), from(1), from(2), from(3), from(4), from(5), from(6), from(7), from(8), from(9),
                              from(10), from(11), from(12), from(13), from(14), from(15));
  }
  const V values = shuffle8(splat32<V>(static_cast<int32_t>(bytes)), order);
  return DEPTH == 8 ? values : shift_left(values, DEPTH - 8);
}

template <int COUNT>
HEVC_INLINE uint32_t bytes_at(const uint8_t* from) {
  // Starts at 0 so that the bytes past COUNT read as 0 without touching memory behind the table.
  uint32_t bytes = 0;
  std::memcpy(&bytes, from, COUNT);
  return bytes;
}

// The value of its first and of its last line, in all lanes of a segment.
template <class V>
HEVC_INLINE Two<V> ends(V lines) {
  return {shuffle8(lines, repeat<V>(_mm_setr_epi8(0, 1, 0, 1, 0, 1, 0, 1, 8, 9, 8, 9, 8, 9, 8, 9))),
          shuffle8(lines, repeat<V>(_mm_setr_epi8(6, 7, 6, 7, 6, 7, 6, 7, 14, 15, 14, 15, 14, 15, 14, 15)))};
}

template <class V>
HEVC_INLINE V limit(V value, V bound) {
  return clamp(value, sub(V{}, bound), bound);
}

// lines: p3 to q3; the results are not yet clipped. Returns how many samples may have changed on either side.
template <class V>
HEVC_INLINE int filter_luma(V (&lines)[8], V beta, V tc) {
  // This copies the array, so the names keep the unfiltered samples while lines is written.
  const auto [p3, p2, p1, p0, q0, q1, q2, q3] = lines;
  const V curve_p = magnitude(sub(add(p2, p0), add(p1, p1))), curve_q = magnitude(sub(add(q2, q0), add(q1, q1)));
  const Two<V> ends_p = ends(curve_p), ends_q = ends(curve_q);
  const V dp = add(ends_p.first, ends_p.second), dq = add(ends_q.first, ends_q.second);
  // A tc of 0 has to be masked here, since the other segments in the vector may still need
  // filtering.
  const V filtered = is_greater(beta, add(dp, dq)) & is_greater(tc, V{});
  if (!any(filtered)) return 0;

  const V step = sub(q0, p0), tc2 = add(tc, tc), tc5 = add(add(tc2, tc2), tc);
  // The average with 0 rounds up and so gives (5 * tc + 1) >> 1: a tc of 4 allows steps below 10.
  const Two<V> flat = ends(is_greater(shift_right(beta, 2), shift_left(add(curve_p, curve_q), 1)) &
                           is_greater(shift_right(beta, 3), add(magnitude(sub(p3, p0)), magnitude(sub(q3, q0)))) &
                           is_greater(average(tc5, V{}), magnitude(step)));
  const V strong = filtered & flat.first & flat.second;

  // Lanes that a filter doesn't concern get a bound of 0, so both filters can add to the same lines.
  const V raw = round_off<4>(sub(multiply(step, splat<V>(9)), multiply(sub(q1, p1), splat<V>(3))));
  // strong is a subset of filtered, so the XOR leaves the filtered lanes that aren't strong.
  const V normal_tc = tc & (filtered ^ strong) & is_greater(add(tc5, tc5), magnitude(raw));
  const V delta = limit(raw, normal_tc), half_tc = shift_right(normal_tc, 1);
  const V side_limit = shift_right(add(beta, shift_right(beta, 1)), 3);
  lines[2] = add(p1, limit(shift_right(add(sub(average(p2, p0), p1), delta), 1), half_tc & is_greater(side_limit, dp)));
  lines[3] = add(p0, delta);
  lines[4] = sub(q0, delta);
  lines[5] = add(q1, limit(shift_right(sub(sub(average(q2, q0), q1), delta), 1), half_tc & is_greater(side_limit, dq)));
  if (!any(strong)) return 2;

  const V bound = tc2 & strong;
  // Strong lanes had a normal_tc of 0, so lines still holds their old samples and adding the
  // bounded change is enough.
  const auto pull = [&](int line, V from, V to)
                        HEVC_INLINE_LAMBDA { lines[line] = add(lines[line], limit(sub(to, from), bound)); };
  // Sums that several results share: p0 needs p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1, which is four_p
  // + inner_p + q1.
  const V inner_p = add(p1, add(p0, q0)), inner_q = add(q1, add(p0, q0));
  const V four_p = add(p2, inner_p), four_q = add(q2, inner_q);
  pull(1, p2, round_off<3>(add(four_p, shift_left(add(p3, p2), 1))));
  pull(2, p1, round_off<2>(four_p));
  pull(3, p0, round_off<3>(add(four_p, add(inner_p, q1))));
  pull(4, q0, round_off<3>(add(four_q, add(inner_q, p1))));
  pull(5, q1, round_off<2>(four_q));
  pull(6, q2, round_off<3>(add(four_q, shift_left(add(q3, q2), 1))));
  return 3;
}

// As many segments as V holds.
template <int DEPTH, bool VERTICAL, class V>
HEVC_INLINE void luma_segments(uint8_t* pix, ptrdiff_t stride, const uint8_t* beta, const uint8_t* tc) {
  // Eight lines are two segments with one beta, sixteen are four segments with two.
  constexpr int kLines = sizeof(V) / 2;
  const uint32_t tcs = bytes_at<kLines / 4>(tc);
  if (tcs == 0) return;
  uint8_t* p3 = pix - 4 * (VERTICAL ? kHevcSampleBytes<DEPTH> : stride);
  V lines[8];
  if constexpr (VERTICAL) {
    load_columns<DEPTH>(lines, p3, stride);
  } else {
    for (int i = 0; i < 8; ++i) lines[i] = load_samples<DEPTH, kLines>(p3 + i * stride);
  }
  const int reach = filter_luma(lines, spread<DEPTH, V, 8>(bytes_at<kLines / 8>(beta)), spread<DEPTH, V, 4>(tcs));
  if (reach == 0) return;
  if constexpr (VERTICAL) {
    store_columns<DEPTH>(p3, stride, lines);
  } else {
    for (int i = 1; i < 7; ++i) {
      if (reach == 3 || (i > 1 && i < 6)) store_samples<DEPTH, kLines>(p3 + i * stride, lines[i]);
    }
  }
}

template <int DEPTH, bool VERTICAL>
void loop_filter_luma(uint8_t* pix, ptrdiff_t stride, const uint8_t* beta, const uint8_t* tc, int segments) {
  constexpr int kAtOnce = sizeof(Widest) / 8;
  const ptrdiff_t step = 4 * (VERTICAL ? stride : kHevcSampleBytes<DEPTH>);
  ptrdiff_t i = 0;
  for (; i + kAtOnce <= segments; i += kAtOnce) {
    luma_segments<DEPTH, VERTICAL, Widest>(pix + i * step, stride, beta + (i >> 1), tc + i);
  }
  // If Widest holds four segments, a count of six leaves two for an Xmm. The count has to be even,
  // as this call takes two.
  if (kAtOnce > 2 && i < segments) luma_segments<DEPTH, VERTICAL, Xmm>(pix + i * step, stride, beta + (i >> 1), tc + i);
}

template <int DEPTH, bool VERTICAL, int SEGMENTS>
HEVC_INLINE void chroma_segments(uint8_t* pix, ptrdiff_t stride, const uint8_t* tc) {
  const uint32_t tcs = bytes_at<SEGMENTS>(tc);
  if (tcs == 0) return;
  uint8_t* p1 = pix - 2 * (VERTICAL ? kHevcSampleBytes<DEPTH> : stride);
  Xmm lines[4];
  if constexpr (VERTICAL) {
    for (int segment = 0; segment < SEGMENTS; ++segment) {
      Xmm rows[4];
      for (int y = 0; y < 4; ++y) rows[y] = load_samples<DEPTH, 4>(p1 + (4 * segment + y) * stride);
      transpose(rows);
      // The second segment goes to the upper half, so that lane y holds row y.
      for (int i = 0; i < 4; ++i) lines[i] = segment ? zip_low64(lines[i], rows[i]) : rows[i];
    }
  } else {
    for (int i = 0; i < 4; ++i) lines[i] = load_samples<DEPTH, 4 * SEGMENTS>(p1 + i * stride);
  }
  const Xmm raw = round_off<3>(add(shift_left(sub(lines[2], lines[1]), 2), sub(lines[0], lines[3])));
  const Xmm delta = limit(raw, spread<DEPTH, Xmm, 4>(tcs));
  const Xmm p0 = add(lines[1], delta), q0 = sub(lines[2], delta);
  if constexpr (VERTICAL) {
    constexpr int kBytes = kHevcSampleBytes<DEPTH>;
    alignas(16) uint8_t pairs[16 * kBytes];
    store_samples<DEPTH, 8>(pairs, zip_low(p0, q0));
    store_samples<DEPTH, 8>(pairs + 8 * kBytes, zip_high(p0, q0));
    // Each row gets back just p0 and q0, the only samples that chroma changes.
    for (int y = 0; y < 4 * SEGMENTS; ++y) std::memcpy(pix + y * stride - kBytes, pairs + 2 * y * kBytes, 2 * kBytes);
  } else {
    store_samples<DEPTH, 4 * SEGMENTS>(pix - stride, p0);
    store_samples<DEPTH, 4 * SEGMENTS>(pix, q0);
  }
}

template <int DEPTH, bool VERTICAL>
void loop_filter_chroma(uint8_t* pix, ptrdiff_t stride, const uint8_t* tc, int segments) {
  const ptrdiff_t step = 4 * (VERTICAL ? stride : kHevcSampleBytes<DEPTH>);
  ptrdiff_t i = 0;
  for (; i + 2 <= segments; i += 2) chroma_segments<DEPTH, VERTICAL, 2>(pix + i * step, stride, tc + i);
  // Chroma has one segment for each block, so the count can be odd.
  if (i < segments) chroma_segments<DEPTH, VERTICAL, 1>(pix + i * step, stride, tc + i);
}

template <int DEPTH>
void fill_deblock(HEVCDEC_dsp_table& table) {
  table.hevc_h_loop_filter_luma = loop_filter_luma<DEPTH, false>;
  table.hevc_v_loop_filter_luma = loop_filter_luma<DEPTH, true>;
  table.hevc_h_loop_filter_chroma = loop_filter_chroma<DEPTH, false>;
  table.hevc_v_loop_filter_chroma = loop_filter_chroma<DEPTH, true>;
}

}  // namespace
