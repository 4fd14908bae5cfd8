/*
 * Checks the deblocking kernels against a slow, literal form of the filter. deblock_by_the_book
 * walks the edges of one macroblock, filter_line gathers the samples across an edge into a Line
 * and writes them back, and Line::filter does the arithmetic. The first test runs this and the
 * table filled for feature set 0 on copies of the same random macroblock.
 */
#include <algorithm>

#include "tests/avc_kernels/deblock_cases.h"

#include <gtest/gtest.h>

using namespace avc_check;

namespace {

// The standard's filter for one line of samples across an edge, p3 to q3 (chroma: p1 to q1 in the middle).
struct Line {
  int p[4], q[4];

  void filter(const AvcEdgeParam& t, int strength, bool chroma) {
    if (strength == 0 || std::abs(p[0] - q[0]) >= t.alpha || std::abs(p[1] - p[0]) >= t.beta ||
        std::abs(q[1] - q[0]) >= t.beta)
      return;
    // The formulas take unfiltered samples while p and q are overwritten one by one, so they read
    // this copy. For chroma p[2] and q[2] are zero, and ap and aq go unused.
    const Line s = *this;
    const bool ap = std::abs(p[2] - p[0]) < t.beta, aq = std::abs(q[2] - q[0]) < t.beta;
    if (strength < 4) {
      const int tc0 = t.clip[strength];
      const int tc = chroma ? tc0 + 1 : tc0 + ap + aq;
      // With p1 = p0 = 60 and q0 = q1 = 68 this is (32 - 8 + 4) >> 3 = 3; a tc of 2 limits it to
      // 2, giving p0 = 62 and q0 = 66.
      const int delta = std::clamp((((s.q[0] - s.p[0]) << 2) + (s.p[1] - s.q[1]) + 4) >> 3, -tc, tc);
      p[0] = std::clamp(s.p[0] + delta, 0, 255);
      q[0] = std::clamp(s.q[0] - delta, 0, 255);
      if (chroma) return;
      const int middle = (s.p[0] + s.q[0] + 1) >> 1;
      // No clamp to 0..255 is needed: p[1] moves at most as far as the mean of p[2] and middle,
      // which is itself a sample value.
      if (ap) p[1] += std::clamp((s.p[2] + middle - (s.p[1] << 1)) >> 1, -tc0, tc0);
      if (aq) q[1] += std::clamp((s.q[2] + middle - (s.q[1] << 1)) >> 1, -tc0, tc0);
      return;
    }
    const bool close = std::abs(s.p[0] - s.q[0]) < (t.alpha >> 2) + 2;
    if (!chroma && ap && close) {
      p[0] = (s.p[2] + 2 * s.p[1] + 2 * s.p[0] + 2 * s.q[0] + s.q[1] + 4) >> 3;
      p[1] = (s.p[2] + s.p[1] + s.p[0] + s.q[0] + 2) >> 2;
      p[2] = (2 * s.p[3] + 3 * s.p[2] + s.p[1] + s.p[0] + s.q[0] + 4) >> 3;
    } else {
      p[0] = (2 * s.p[1] + s.p[0] + s.q[1] + 2) >> 2;
    }
    if (!chroma && aq && close) {
      q[0] = (s.p[1] + 2 * s.p[0] + 2 * s.q[0] + 2 * s.q[1] + s.q[2] + 4) >> 3;
      q[1] = (s.p[0] + s.q[0] + s.q[1] + s.q[2] + 2) >> 2;
      q[2] = (2 * s.q[3] + 3 * s.q[2] + s.q[1] + s.q[0] + s.p[0] + 4) >> 3;
    } else {
      q[0] = (2 * s.q[1] + s.q[0] + s.p[1] + 2) >> 2;
    }
  }
};

void filter_line(uint8_t* at, int step, const AvcEdgeParam& param, int strength, bool chroma) {
  const int depth = chroma ? 2 : 4;
  Line line = {};
  for (int i = 0; i < depth; ++i) {
    line.p[i] = at[-(i + 1) * step];
    line.q[i] = at[i * step];
  }
  line.filter(param, strength, chroma);
  for (int i = 0; i < depth; ++i) {
    at[-(i + 1) * step] = static_cast<uint8_t>(line.p[i]);
    at[i * step] = static_cast<uint8_t>(line.q[i]);
  }
}

void deblock_by_the_book(EdgeSamples& m) {
  constexpr int kStride = EdgeSamples::kStride;
  // Horizontal edges must come second, as they filter samples that the vertical ones have already
  // changed.
  for (const bool vertical : {true, false}) {
    for (int edge = 0; edge < 4; ++edge) {
      const int other = edge > 0 ? m.qp[0] : m.qp[vertical ? 1 : 2];
      for (int i = 0; i < 16; ++i) {
        const int strength = m.strength[(vertical ? 0 : 16) + 4 * edge + i / 4];
        const AvcEdgeParam param = avc_edge_param((m.qp[0] + other + 1) >> 1, m.alpha_offset, m.beta_offset);
        uint8_t* luma = m.luma_at() + (vertical ? 4 * edge + i * kStride : 4 * edge * kStride + i);
        filter_line(luma, vertical ? 1 : kStride, param, strength, false);
        if (edge % 2) continue;
        // The 16 steps cover eight chroma lines of two interleaved components, so one strength
        // serves two chroma lines.
        const int c = i % 2;
        const int mean = (EdgeSamples::component_qp(m.qp[0], m.chroma_offset[c]) +
                          EdgeSamples::component_qp(other, m.chroma_offset[c]) + 1) >>
                         1;
        uint8_t* chroma = m.chroma_at() + c + (vertical ? 4 * edge + i / 2 * kStride : 2 * edge * kStride + i / 2 * 2);
        filter_line(chroma, vertical ? 2 : kStride, avc_edge_param(mean, m.alpha_offset, m.beta_offset), strength,
                    true);
      }
    }
  }
}

}  // namespace

TEST(Deblocking, PortableFormFollowsTheStandard) {
  AvcKernels table{};
  avc_fill_deblock(table, 0);
  int changed = 0;
  for (unsigned seed = 0; seed < 2000; ++seed) {
    Random random(seed);
    const EdgeSamples before(random);
    EdgeSamples expected = before, actual = before;
    deblock_by_the_book(expected);
    actual.deblock(table);
    ASSERT_EQ(actual.luma, expected.luma) << seed;
    ASSERT_EQ(actual.chroma, expected.chroma) << seed;
    changed += expected.luma != before.luma;
  }
  // Equal results would prove little if the thresholds seldom let the filter act.
  EXPECT_GT(changed, 500);
}

TEST(Deblocking, EveryFormEqualsThePortableOne) {
  EXPECT_EQ(difference(deblock_cases(), current_table, 3000), "");
}
