/*
 * Smooths the samples on both sides of a block edge, 16 positions one after another.
 * PortableFilters steps along the edge, wraps each position in a Line and applies a filter, which
 * tests the thresholds first and then writes in place. VERTICAL merely swaps the steps across and
 * along the edge. The normal filters limit changes by the clip value of a strength; the strong
 * ones take no strength.
 */
#pragma once

#include <algorithm>
#include <cstdlib>

#include "codecs/avc/avc_kernels.h"
#include "codecs/support/lanes.h"

// The portable edge filters. Everything here is local to the file that includes it.

namespace {

// The samples across an edge, from p3 to q3, and how the filters of the standard change them. STEP apart: p0 is
// pix[-step], q0 is pix[0].
struct Line {
  uint8_t* pix;
  ptrdiff_t step;

  int p(int i) const { return pix[-(i + 1) * step]; }
  int q(int i) const { return pix[i * step]; }
  void set_p(int i, int value) const { pix[-(i + 1) * step] = static_cast<uint8_t>(value); }
  void set_q(int i, int value) const { pix[i * step] = static_cast<uint8_t>(value); }

  // Strictly below, so an alpha or beta of 0 turns filtering off.
  bool filtered(const AvcEdgeParam& param) const {
    return std::abs(p(0) - q(0)) < param.alpha && std::abs(p(1) - p(0)) < param.beta &&
           std::abs(q(1) - q(0)) < param.beta;
  }
  // p0 and q0 move by the same delta in opposite directions. With p1 = p0 = 60, q0 = q1 = 68 and
  // limit 2, delta is (32 - 8 + 4) >> 3 = 3, cut to 2, which gives 62 and 66. p1 and q1 must still
  // be unfiltered here.
  void move_together(int limit) const {
    const int delta = std::clamp((4 * (q(0) - p(0)) + p(1) - q(1) + 4) >> 3, -limit, limit);
    const int p0 = lanes::clip255(p(0) + delta), q0 = lanes::clip255(q(0) - delta);
    set_p(0, p0);
    set_q(0, q0);
  }
};

inline void filter_luma(const Line& line, const AvcEdgeParam& param, int clip) {
  if (!line.filtered(param)) return;
  const int p0 = line.p(0), p1 = line.p(1), p2 = line.p(2), q0 = line.q(0), q1 = line.q(1), q2 = line.q(2);
  const bool flat_p = std::abs(p2 - p0) < param.beta, flat_q = std::abs(q2 - q0) < param.beta;
  // A flat side widens the limit by one: clip 2 with both sides flat allows 4.
  line.move_together(clip + flat_p + flat_q);
  // Uses the old p0 and q0, copied before move_together overwrote them.
  const int middle = (p0 + q0 + 1) >> 1;
  if (flat_p) line.set_p(1, p1 + std::clamp((p2 + middle - 2 * p1) >> 1, -clip, clip));
  if (flat_q) line.set_q(1, q1 + std::clamp((q2 + middle - 2 * q1) >> 1, -clip, clip));
}

inline void filter_luma_strongly(const Line& line, const AvcEdgeParam& param) {
  if (!line.filtered(param)) return;
  const int p0 = line.p(0), p1 = line.p(1), p2 = line.p(2), p3 = line.p(3);
  const int q0 = line.q(0), q1 = line.q(1), q2 = line.q(2), q3 = line.q(3);
  const bool small_step = std::abs(p0 - q0) < (param.alpha >> 2) + 2;
  // The sides are judged apart, so one can have three samples smoothed while the other changes
  // just its first. Both compute from the copies above, not from values already written.
  if (small_step && std::abs(p2 - p0) < param.beta) {
    line.set_p(0, (p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3);
    line.set_p(1, (p2 + p1 + p0 + q0 + 2) >> 2);
    line.set_p(2, (2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
  } else {
    line.set_p(0, (2 * p1 + p0 + q1 + 2) >> 2);
  }
  if (small_step && std::abs(q2 - q0) < param.beta) {
    line.set_q(0, (q2 + 2 * q1 + 2 * q0 + 2 * p0 + p1 + 4) >> 3);
    line.set_q(1, (q2 + q1 + q0 + p0 + 2) >> 2);
    line.set_q(2, (2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
  } else {
    line.set_q(0, (2 * q1 + q0 + p1 + 2) >> 2);
  }
}

struct PortableFilters {
  template <bool VERTICAL>
  static void luma(uint8_t* pix, int stride, const AvcEdgeParam& param, const uint8_t* strength) {
    const ptrdiff_t across = VERTICAL ? 1 : stride, along = VERTICAL ? stride : 1;
    for (int i = 0; i < 16; ++i) {
      if (strength[i / 4]) filter_luma({pix + i * along, across}, param, param.clip[strength[i / 4]]);
    }
  }

  template <bool VERTICAL>
  static void strong_luma(uint8_t* pix, int stride, const AvcEdgeParam& param) {
    const ptrdiff_t across = VERTICAL ? 1 : stride, along = VERTICAL ? stride : 1;
    for (int i = 0; i < 16; ++i) filter_luma_strongly({pix + i * along, across}, param);
  }

  template <bool VERTICAL>
  static void chroma(uint8_t* pix, int stride, const AvcEdgeParam& cb, const AvcEdgeParam& cr,
                     const uint8_t* strength) {
    const ptrdiff_t across = VERTICAL ? 2 : stride, along = VERTICAL ? stride : 2;
    for (int i = 0; i < 16; ++i) {
      const AvcEdgeParam& param = i & 1 ? cr : cb;
      // Cb and Cr alternate in memory. i = 5 is the Cr of pair 2, at pix + 2 * along + 1, with
      // strength[1]: a strength covers two pairs.
      const Line line = {pix + (i / 2) * along + (i & 1), across};
      const int bs = strength[i / 4];
      if (bs && line.filtered(param)) line.move_together(param.clip[bs] + 1);
    }
  }

  template <bool VERTICAL>
  static void strong_chroma(uint8_t* pix, int stride, const AvcEdgeParam& cb, const AvcEdgeParam& cr) {
    const ptrdiff_t across = VERTICAL ? 2 : stride, along = VERTICAL ? stride : 2;
    for (int i = 0; i < 16; ++i) {
      const Line line = {pix + (i / 2) * along + (i & 1), across};
      if (!line.filtered(i & 1 ? cr : cb)) continue;
      const int p0 = line.p(0), p1 = line.p(1), q0 = line.q(0), q1 = line.q(1);
      line.set_p(0, (2 * p1 + p0 + q1 + 2) >> 2);
      line.set_q(0, (2 * q1 + q0 + p1 + 2) >> 2);
    }
  }
};

}  // namespace
