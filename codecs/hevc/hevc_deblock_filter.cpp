/*
 * Filters edges in segments of four lines, in scalar code for each bit depth. guarded_luma and
 * guarded_chroma walk the segments, and segment_of gives each a view in which both edge directions
 * and both sides look alike. Luma is decided for a whole segment from its first and last line,
 * then filtered line by line. The plain forms are the guarded ones with null guards, which let
 * both sides be written.
 */
#include <cstdlib>

#include "codecs/hevc/hevc_kernels_forms.h"

namespace {

// The samples of one line on one side of the edge, counted away from it.
template <int DEPTH>
struct Side {
  HevcSample<DEPTH>* first;
  ptrdiff_t step;
  bool writable;

  int operator[](int i) const { return first[i * step]; }
  void set(int i, int value) const {
    if (writable) first[i * step] = hevc_clip_sample<DEPTH>(value);
  }
  // An even ramp has none: 10, 20, 30 gives 0, while 10, 20, 40 gives 10.
  int curvature() const { return std::abs((*this)[2] - 2 * (*this)[1] + (*this)[0]); }
};

template <int DEPTH>
struct Segment {
  HevcSample<DEPTH>* q0;
  ptrdiff_t across, along;
  bool write_p, write_q;

  Side<DEPTH> p(int line) const { return {q0 + line * along - across, -across, write_p}; }
  Side<DEPTH> q(int line) const { return {q0 + line * along, across, write_q}; }
};

template <int DEPTH, bool VERTICAL>
Segment<DEPTH> segment_of(uint8_t* pix, ptrdiff_t stride, int index, const uint8_t* no_p, const uint8_t* no_q) {
  // The stride comes in bytes, but the pointer moves in samples.
  const ptrdiff_t row = stride / kHevcSampleBytes<DEPTH>;
  const ptrdiff_t along = VERTICAL ? row : 1;
  return {hevc_samples<DEPTH>(pix) + 4 * index * along, VERTICAL ? 1 : row, along, !no_p || !no_p[index],
          !no_q || !no_q[index]};
}

template <int DEPTH>
void filter_strongly(const Side<DEPTH>& side, int other0, int other1, int tc) {
  // Read before the first set, as each result needs the old samples. With a tc of 4, a flat 100
  // beside a flat 108 becomes 103, 102, 101 going away from the edge, and the other side 105, 106,
  // 107.
  const int s0 = side[0], s1 = side[1], s2 = side[2], s3 = side[3];
  side.set(0, hevc_clip3(s0 - 2 * tc, s0 + 2 * tc, (s2 + 2 * s1 + 2 * s0 + 2 * other0 + other1 + 4) >> 3));
  side.set(1, hevc_clip3(s1 - 2 * tc, s1 + 2 * tc, (s2 + s1 + s0 + other0 + 2) >> 2));
  side.set(2, hevc_clip3(s2 - 2 * tc, s2 + 2 * tc, (2 * s3 + 3 * s2 + s1 + s0 + other0 + 4) >> 3));
}

template <int DEPTH>
void filter_normally(const Side<DEPTH>& side, int delta, bool second, int tc) {
  // Sample 1 goes first because its formula needs sample 0 unfiltered.
  if (second) {
    side.set(1, side[1] + hevc_clip3(-(tc >> 1), tc >> 1, (((side[2] + side[0] + 1) >> 1) - side[1] + delta) >> 1));
  }
  side.set(0, side[0] + delta);
}

template <int DEPTH>
void hevc_loop_filter_luma(const Segment<DEPTH>& segment, int beta, int tc) {
  const int dp = segment.p(0).curvature() + segment.p(3).curvature();
  const int dq = segment.q(0).curvature() + segment.q(3).curvature();
  // A beta of 0 always ends here, as the sum can't be negative.
  if (dp + dq >= beta) return;

  const auto is_flat = [&](int line) {
    const Side<DEPTH> p = segment.p(line), q = segment.q(line);
    return 2 * (p.curvature() + q.curvature()) < beta >> 2 &&
           std::abs(p[3] - p[0]) + std::abs(q[0] - q[3]) < beta >> 3 && std::abs(p[0] - q[0]) < (5 * tc + 1) >> 1;
  };
  const bool strong = is_flat(0) && is_flat(3);
  // A beta of 36 gives 6: a side whose two curvatures add up to 6 or more keeps its second sample.
  const int side_limit = (beta + (beta >> 1)) >> 3;
  for (int line = 0; line < 4; ++line) {
    const Side<DEPTH> p = segment.p(line), q = segment.q(line);
    // Taken before P is written, so that Q is filtered against P's old samples.
    const int p0 = p[0], p1 = p[1], q0 = q[0], q1 = q[1];
    if (strong) {
      filter_strongly(p, q0, q1, tc);
      filter_strongly(q, p0, p1, tc);
    } else if (const int step = (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4; std::abs(step) < 10 * tc) {
      // A step of 10 * tc or more doesn't get here and leaves the line as it is. For a flat 100
      // beside a flat 108 the step is (72 - 24 + 8) >> 4, or 3.
      const int delta = hevc_clip3(-tc, tc, step);
      filter_normally(p, delta, dp < side_limit, tc);
      filter_normally(q, -delta, dq < side_limit, tc);
    }
  }
}

template <int DEPTH>
void hevc_loop_filter_chroma(const Segment<DEPTH>& segment, int tc) {
  for (int line = 0; line < 4; ++line) {
    const Side<DEPTH> p = segment.p(line), q = segment.q(line);
    // A flat 100 beside a flat 108 gives (32 - 8 + 4) >> 3, or 3, if tc allows that much.
    const int delta = hevc_clip3(-tc, tc, ((q[0] - p[0]) * 4 + p[1] - q[1] + 4) >> 3);
    p.set(0, p[0] + delta);
    q.set(0, q[0] - delta);
  }
}

template <int DEPTH, bool VERTICAL>
void guarded_luma(uint8_t* pix, ptrdiff_t stride, const uint8_t* beta, const uint8_t* tc, int segments,
                  const uint8_t* no_p, const uint8_t* no_q) {
  for (int i = 0; i < segments; ++i) {
    if (tc[i] == 0) continue;
    // Two segments share a beta, so tc has to start at the first of a pair. Both tables are on the
    // 8-bit scale: at 10 bits a tc of 5 becomes 20.
    hevc_loop_filter_luma(segment_of<DEPTH, VERTICAL>(pix, stride, i, no_p, no_q), beta[i / 2] << (DEPTH - 8),
                          tc[i] << (DEPTH - 8));
  }
}

template <int DEPTH, bool VERTICAL>
void guarded_chroma(uint8_t* pix, ptrdiff_t stride, const uint8_t* tc, int segments, const uint8_t* no_p,
                    const uint8_t* no_q) {
  for (int i = 0; i < segments; ++i) {
    if (tc[i]) hevc_loop_filter_chroma(segment_of<DEPTH, VERTICAL>(pix, stride, i, no_p, no_q), tc[i] << (DEPTH - 8));
  }
}

template <int DEPTH, bool VERTICAL>
void luma(uint8_t* pix, ptrdiff_t stride, const uint8_t* beta, const uint8_t* tc, int segments) {
  guarded_luma<DEPTH, VERTICAL>(pix, stride, beta, tc, segments, nullptr, nullptr);
}

template <int DEPTH, bool VERTICAL>
void chroma(uint8_t* pix, ptrdiff_t stride, const uint8_t* tc, int segments) {
  guarded_chroma<DEPTH, VERTICAL>(pix, stride, tc, segments, nullptr, nullptr);
}

}  // namespace

template <int DEPTH>
void hevc_fill_deblock(HEVCDEC_dsp_table& table) {
  table.hevc_h_loop_filter_luma = luma<DEPTH, false>;
  table.hevc_v_loop_filter_luma = luma<DEPTH, true>;
  table.hevc_h_loop_filter_chroma = chroma<DEPTH, false>;
  table.hevc_v_loop_filter_chroma = chroma<DEPTH, true>;
  table.hevc_h_loop_filter_luma_c = guarded_luma<DEPTH, false>;
  table.hevc_v_loop_filter_luma_c = guarded_luma<DEPTH, true>;
  table.hevc_h_loop_filter_chroma_c = guarded_chroma<DEPTH, false>;
  table.hevc_v_loop_filter_chroma_c = guarded_chroma<DEPTH, true>;
}
template void hevc_fill_deblock<8>(HEVCDEC_dsp_table&);
template void hevc_fill_deblock<9>(HEVCDEC_dsp_table&);
template void hevc_fill_deblock<10>(HEVCDEC_dsp_table&);
