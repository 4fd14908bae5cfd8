/*
 * Derives the deblocking thresholds of a macroblock's edges from the quantisers on both sides, and
 * picks the kernel that applies them. avc_edge_param turns one mean quantiser into thresholds;
 * MacroblockEdges does so for Y, Cb and Cr of the left, top and inner edges, or takes those of ctx
 * when the quantiser is the same everywhere.
 */
#include "codecs/avc/avc_deblock.h"

#include <algorithm>

#include "codecs/avc/avc_edge_filters.h"

namespace {

// Thresholds by mean quantiser plus offset. Both run beyond the tables by up to 12, where the first and the last entry
// hold on.
constexpr uint8_t AVCDEC_LP_ALPHA_TBL[52] = {
    0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  4,   4,   5,   6,   7,   8,   9,   10,  12,  13,
    15, 17, 20, 22, 25, 28, 32, 36, 40, 45, 50, 56, 63, 71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
constexpr uint8_t AVCDEC_LP_BETA_TBL[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0, 2,  2,
                                            2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,  9,  9, 10, 10,
                                            11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
// The column is the strength, 0 to 3. At index 17 only strength 3 has a limit other than 0.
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

}  // namespace

AvcEdgeParam avc_edge_param(int qp, int filter_offset_a, int filter_offset_b) {
  // Alpha and the clip row share this index, beta has its own. A quantiser of 50 with offset 12
  // gives 62, held at 51: alpha 255.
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
      // The mean is taken after each side is mapped to its chroma quantiser. The mapping isn't
      // linear, so mapping the mean could give another result.
      out[i] = avc_edge_param((component_qp(own) + component_qp(other) + 1) >> 1, ctx->alpha_offset, ctx->beta_offset);
    }
    return out;
  };
  // Set first, so that an edge at the picture's border or beside an equal quantiser keeps the
  // inner thresholds.
  left = top = inner = params(params_[0], own);
  const int left_qp = ctx->mb_x > 0 ? ctx->cur_mb[-1].mb_qp : own;
  const int top_qp = ctx->mb_y > 0 ? ctx->top_records[ctx->mb_x].mb_qp : own;
  if (left_qp != own) left = params(params_[1], left_qp);
  // If both neighbours have the same quantiser, left already points to params_[1], as that
  // quantiser differs from own. With 30 here and 28 at both, luma uses 29 for both edges.
  if (top_qp != own) top = top_qp == left_qp ? left : params(params_[2], top_qp);
}

void avc_fill_deblock(AvcKernels& table, unsigned features) {
  // The portable kernel comes first, since the call behind it replaces it only where the processor
  // has the features.
  table.deblock_one_mb = avc::deblock_one_mb<PortableFilters>;
  avc_fill_deblock_lanes(table, features);
}
