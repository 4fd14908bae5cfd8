/*
 * Smooths block edges one line at a time, in plain C++. The four entry points set the steps across
 * and along the edge for filter_edge(), which gives each half of the lines its strength and calls
 * filter_line(). That works from copies of the samples on both sides, so no result feeds into
 * another on the same line. svac_edge_thresholds() supplies the limits, scaled to the bit depth.
 */
#include "codecs/svac/svac_edge_filter.h"

#include <algorithm>
#include <cstdlib>

#include "codecs/support/lanes.h"
#include "codecs/svac/svac_tables.h"

namespace {

using lanes::clip255;

// One side of a line across the edge, from the edge outwards, as it was before the filter.
template <bool LUMA>
struct Side {
  Side(uint8_t* nearest, ptrdiff_t outwards) : at(nearest), step(outwards) {
    for (int i = 0; i < (LUMA ? 4 : 3); ++i) s[i] = at[i * step];
  }
  bool flat(int beta) const { return std::abs(s[2] - s[0]) < beta; }

  void smooth(const Side& other, bool wide) const {
    const int* o = other.s;
    // Both sets of weights keep a flat area as it is. With 100 on this side and 108 beyond, the
    // wide one gives 828 >> 3 = 103, the narrow one 410 >> 2 = 102.
    at[0] = clip255(wide ? (s[2] + s[1] + 3 * s[0] + 2 * o[0] + o[1] + 4) >> 3 : (2 * s[1] + s[0] + o[1] + 2) >> 2);
    if (!LUMA || !wide) return;
    at[step] = clip255((s[2] + s[1] + s[0] + o[0] + 2) >> 2);
    at[2 * step] = clip255((2 * (s[3] + s[2] + s[1]) + s[0] + o[0] + 4) >> 3);
  }
  void move_second(const Side& other, int limit) const {
    at[step] = clip255(s[1] + std::clamp((s[3] + s[2] - 4 * s[1] + s[0] + other.s[0] + 2) >> 2, -limit, limit));
  }

  uint8_t* at;
  ptrdiff_t step;
  int s[4] = {};
};

template <bool LUMA>
void filter_line(uint8_t* q0, ptrdiff_t across, const SvacEdgeThresholds& limits, bool strong, int strength) {
  const Side<LUMA> p(q0 - across, -across), q(q0, across);
  const int gap = std::abs(p.s[0] - q.s[0]), beta = limits.beta;
  // A step as large as the limits counts as picture detail and stays, so an alpha or beta of 0
  // turns the filter off.
  if (gap >= limits.alpha || std::abs(p.s[1] - p.s[0]) >= beta || std::abs(q.s[1] - q.s[0]) >= beta) return;
  if (strong) {
    const bool small = gap < (limits.alpha >> 2) + 2;
    p.smooth(q, small && p.flat(beta));
    q.smooth(p, small && q.flat(beta));
    return;
  }
  const int tc0 = limits.tc0[strength - 1];
  const int tc = tc0 + (LUMA ? p.flat(beta) + q.flat(beta) : 1);
  // With 100, 100 before the edge and 108, 108 after it, this is 28 >> 3 = 3; a tc of 2 cuts it to
  // 2, which leaves 102 and 106.
  const int delta = std::clamp((4 * (q.s[0] - p.s[0]) + p.s[1] - q.s[1] + 4) >> 3, -tc, tc);
  p.at[0] = clip255(p.s[0] + delta);
  q.at[0] = clip255(q.s[0] - delta);
  if (LUMA && p.flat(beta)) p.move_second(q, tc0);
  if (LUMA && q.flat(beta)) q.move_second(p, tc0);
}

template <bool LUMA>
void filter_edge(uint8_t* edge, ptrdiff_t across, ptrdiff_t along, int lines, const SvacEdgeThresholds& limits,
                 int bs_first, int bs_second) {
  // The first strength alone selects the strong filter, so 3 has to come for both halves.
  const bool strong = bs_first == 3;
  for (int line = 0; line < lines; ++line) {
    const int strength = line < lines / 2 ? bs_first : bs_second;
    if (strong || strength) filter_line<LUMA>(edge + line * along, across, limits, strong, strength);
  }
}

}  // namespace

SvacEdgeThresholds svac_edge_thresholds(int alpha_index, int beta_index, int bit_depth) {
  const auto scaled = [&](const uint8_t* table, int index) {
    // Offsets can take the index out of the table, so it is held at the ends. At 10 bits, an entry
    // of 5 becomes 20.
    return table[std::clamp(index, 0, kSvacMaxQp)] << (bit_depth - 8);
  };
  return {scaled(SVACDEC_ALPHA_TAB, alpha_index),
          scaled(SVACDEC_BETA_TAB, beta_index),
          {scaled(SVACDEC_TC_TAB, alpha_index), scaled(SVACDEC_TC_TAB, alpha_index + 1),
           scaled(SVACDEC_TC_TAB, alpha_index + 2)}};
}

void SVACDEC_filter_lv_c(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                         int bs_second) {
  filter_edge<true>(edge, 1, stride, 16, limits, bs_first, bs_second);
}

void SVACDEC_filter_lh_c(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                         int bs_second) {
  filter_edge<true>(edge, stride, 1, 16, limits, bs_first, bs_second);
}

void SVACDEC_filter_cv_c(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                         int bs_second) {
  // The two chroma components alternate, so the next sample across is 2 bytes away and each
  // component takes its own pass.
  for (int c = 0; c < 2; ++c) filter_edge<false>(edge + c, 2, stride, 8, limits, bs_first, bs_second);
}

void SVACDEC_filter_ch_c(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                         int bs_second) {
  filter_edge<false>(edge, stride, 1, 16, limits, bs_first, bs_second);
}

void svac_fill_edge_filters(SVACDEC_simd_funcs& table) {
  table.filter_lv = SVACDEC_filter_lv_c;
  table.filter_lh = SVACDEC_filter_lh_c;
  table.filter_cv = SVACDEC_filter_cv_c;
  table.filter_ch = SVACDEC_filter_ch_c;
}
