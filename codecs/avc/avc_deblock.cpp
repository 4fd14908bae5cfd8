#include "codecs/avc/avc_deblock.h"

#include <algorithm>
#include <cstdlib>

#include "codecs/support/lanes.h"

namespace {

// Thresholds by mean quantiser plus offset. Both run beyond the tables by up to 12, where the first and the last entry
// hold on.
constexpr uint8_t AVCDEC_LP_ALPHA_TBL[52] = {
    0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  4,   4,   5,   6,   7,   8,   9,   10,  12,  13,
    15, 17, 20, 22, 25, 28, 32, 36, 40, 45, 50, 56, 63, 71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
constexpr uint8_t AVCDEC_LP_BETA_TBL[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0, 2,  2,
                                            2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,  9,  9, 10, 10,
                                            11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
constexpr uint8_t AVCDEC_LP_CLIP_TBL[52][4] = {
    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},  {0, 0, 0, 0},   {0, 0, 0, 0},   {0, 0, 0, 0},
    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},  {0, 0, 0, 0},   {0, 0, 0, 0},   {0, 0, 0, 0},
    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 0},    {0, 0, 0, 1},  {0, 0, 0, 1},   {0, 0, 0, 1},   {0, 0, 0, 1},
    {0, 0, 1, 1},    {0, 0, 1, 1},    {0, 1, 1, 1},    {0, 1, 1, 1},  {0, 1, 1, 1},   {0, 1, 1, 1},   {0, 1, 1, 2},
    {0, 1, 1, 2},    {0, 1, 1, 2},    {0, 1, 1, 2},    {0, 1, 2, 3},  {0, 1, 2, 3},   {0, 2, 2, 3},   {0, 2, 2, 4},
    {0, 2, 3, 4},    {0, 2, 3, 4},    {0, 3, 3, 5},    {0, 3, 4, 6},  {0, 3, 4, 6},   {0, 4, 5, 7},   {0, 4, 5, 8},
    {0, 4, 6, 9},    {0, 5, 7, 10},   {0, 6, 8, 11},   {0, 6, 8, 13}, {0, 7, 10, 14}, {0, 8, 11, 16}, {0, 9, 12, 18},
    {0, 10, 13, 20}, {0, 11, 15, 23}, {0, 13, 17, 25},
};

// The samples across an edge, from p3 to q3, and how the filters of the standard change them. STEP apart: p0 is
// pix[-step], q0 is pix[0].
struct Line {
  uint8_t* pix;
  ptrdiff_t step;

  int p(int i) const { return pix[-(i + 1) * step]; }
  int q(int i) const { return pix[i * step]; }
  void set_p(int i, int value) const { pix[-(i + 1) * step] = static_cast<uint8_t>(value); }
  void set_q(int i, int value) const { pix[i * step] = static_cast<uint8_t>(value); }

  bool filtered(const AvcEdgeParam& param) const {
    return std::abs(p(0) - q(0)) < param.alpha && std::abs(p(1) - p(0)) < param.beta &&
           std::abs(q(1) - q(0)) < param.beta;
  }
  void move_together(int limit) const {
    const int delta = std::clamp((4 * (q(0) - p(0)) + p(1) - q(1) + 4) >> 3, -limit, limit);
    const int p0 = lanes::clip255(p(0) + delta), q0 = lanes::clip255(q(0) - delta);
    set_p(0, p0);
    set_q(0, q0);
  }
};

void filter_luma(const Line& line, const AvcEdgeParam& param, int clip) {
  if (!line.filtered(param)) return;
  const int p0 = line.p(0), p1 = line.p(1), p2 = line.p(2), q0 = line.q(0), q1 = line.q(1), q2 = line.q(2);
  const bool flat_p = std::abs(p2 - p0) < param.beta, flat_q = std::abs(q2 - q0) < param.beta;
  line.move_together(clip + flat_p + flat_q);
  const int middle = (p0 + q0 + 1) >> 1;
  if (flat_p) line.set_p(1, p1 + std::clamp((p2 + middle - 2 * p1) >> 1, -clip, clip));
  if (flat_q) line.set_q(1, q1 + std::clamp((q2 + middle - 2 * q1) >> 1, -clip, clip));
}

void filter_luma_strongly(const Line& line, const AvcEdgeParam& param) {
  if (!line.filtered(param)) return;
  const int p0 = line.p(0), p1 = line.p(1), p2 = line.p(2), p3 = line.p(3);
  const int q0 = line.q(0), q1 = line.q(1), q2 = line.q(2), q3 = line.q(3);
  const bool small_step = std::abs(p0 - q0) < (param.alpha >> 2) + 2;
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

AvcEdgeParam avc_edge_param(int qp, int filter_offset_a, int filter_offset_b) {
  const int a = std::clamp(qp + filter_offset_a, 0, 51);
  return {AVCDEC_LP_ALPHA_TBL[a], AVCDEC_LP_BETA_TBL[std::clamp(qp + filter_offset_b, 0, 51)], AVCDEC_LP_CLIP_TBL[a]};
}

avc::MacroblockEdges::MacroblockEdges(const AVCDEC_CONTEXT* ctx)
    : left(ctx->deblock_param), top(ctx->deblock_param), inner(ctx->deblock_param) {
  // While all macroblocks of the picture share a quantiser, so do all edges.
  if (!ctx->qp_changed) return;
  const int own = ctx->cur_mb->mb_qp;
  const int offset[3] = {0, ctx->cur_pps->chroma_qp_index_offset, ctx->cur_pps->second_chroma_qp_index_offset};
  const auto params = [&](AvcEdgeParam(&out)[3], int other) {
    for (int i = 0; i < 3; ++i) {
      const auto component_qp = [&](int qp) -> int {
        return i == 0 ? qp : AVCDEC_QP_SCALE_CR_TBL[std::clamp(qp + offset[i], 0, 51)];
      };
      out[i] = avc_edge_param((component_qp(own) + component_qp(other) + 1) >> 1, ctx->alpha_offset, ctx->beta_offset);
    }
    return out;
  };
  left = top = inner = params(params_[0], own);
  const int left_qp = ctx->mb_x > 0 ? ctx->cur_mb[-1].mb_qp : own;
  const int top_qp = ctx->mb_y > 0 ? ctx->top_records[ctx->mb_x].mb_qp : own;
  if (left_qp != own) left = params(params_[1], left_qp);
  if (top_qp != own) top = top_qp == left_qp ? left : params(params_[2], top_qp);
}

void avc_fill_deblock(AvcKernels& table, unsigned features) {
  table.deblock_one_mb = avc::deblock_one_mb<PortableFilters>;
  avc_fill_deblock_lanes(table, features);
}
