/*
 * Decodes the motion of one prediction block and predicts its samples. The motion comes from a
 * merge candidate, or from a predictor plus a difference for each list used. It is then completed
 * with picture slots, compared with the neighbours to mark edges for deblocking, and stored for
 * later blocks and pictures. Edges must be marked before storing, since that replaces the
 * neighbours in the lines.
 */
#include <cstdlib>

#include "codecs/hevc/hevc_blocks.h"
#include "codecs/hevc/hevc_motion.h"

namespace {

// ---- Syntax ----

[[gnu::always_inline]] inline int HEVCDEC_merge_idx_decode(CabacReader& reader, int candidates) {
  // A single candidate takes no bits. With five, the first bit separates 0 from the rest and up to
  // three more reach 4.
  if (candidates == 1 || !reader.Decision(kHevcMergeIdx)) return 0;
  return 1 + hevc_bypass_unary(reader, candidates - 2);
}

// Bit x: list x is used.
unsigned HEVCDEC_inter_pred_idc_decode(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block) {
  CabacReader reader(lc.cabac);
  // Blocks of 8x4 and 4x8 can't use both lists, so the stream leaves this bit out for them.
  if (block.width + block.height != 12 && reader.Decision(kHevcInterPredIdc + static_cast<unsigned>(lc.cu.ct_depth)))
    return 3;
  return 1 + reader.Decision(kHevcInterPredIdc + 4);
}

[[gnu::always_inline]] inline int HEVCDEC_ref_idx_lx_decode(CabacReader& reader, int refs) {
  // Each step stops where the number of references leaves no choice: with two, one bit decides and
  // the second isn't there.
  if (refs == 1 || !reader.Decision(kHevcRefIdx)) return 0;
  if (refs == 2 || !reader.Decision(kHevcRefIdx + 1)) return 1;
  return 2 + hevc_bypass_unary(reader, refs - 3);
}

[[gnu::always_inline]] inline HevcMv HEVCDEC_hls_mvd_coding(CabacReader& reader) {
  // The flags of both components are interleaved in the stream, so each stage needs a loop of its
  // own.
  uint32_t value[2];
  for (uint32_t& component : value) component = reader.Decision(kHevcAbsMvdGreater0Flag);
  for (uint32_t& component : value)
    if (component) component += reader.Decision(kHevcAbsMvdGreater1Flag);
  for (uint32_t& component : value) {
    if (component == 0) continue;
    // A value of 2 means two or more, and the rest follows.
    if (component == 2) component += hevc_bypass_golomb(reader, 1);
    component = static_cast<uint32_t>(reader.Signed(static_cast<uint16_t>(component)));
  }
  return {static_cast<int16_t>(value[0]), static_cast<int16_t>(value[1])};
}

HevcMotion read_motion(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block) {
  const HEVCDEC_SLICE_HEADER& sh = lc.ctx->sh;
  const unsigned lists = sh.slice_type == kHevcB ? HEVCDEC_inter_pred_idc_decode(lc, block) : 1;
  HevcMotion motion;
  for (int list = 0; list < 2; ++list) {
    if (!(lists >> list & 1)) continue;
    CabacReader reader(lc.cabac);
    const int ref_idx = HEVCDEC_ref_idx_lx_decode(reader, sh.num_refs[list]);
    // If the slice says so, a block with both lists carries no difference for list 1, and the
    // predictor is used as it is.
    const HevcMv mvd = list == 1 && lists == 3 && sh.mvd_l1_zero_flag ? HevcMv{} : HEVCDEC_hls_mvd_coding(reader);
    const auto mvp_flag = static_cast<int>(reader.Decision(kHevcMvpFlag));
    const HevcMv mvp = HEVCDEC_luma_mv_mvp_mode(lc, block, list, ref_idx, mvp_flag);
    // The sum wraps to 16 bits: 32767 + 1 becomes -32768.
    motion.mv[list] = {static_cast<int16_t>(mvp.x + mvd.x), static_cast<int16_t>(mvp.y + mvd.y)};
    motion.ref_idx[list] = static_cast<int8_t>(ref_idx);
  }
  return motion;
}

// ---- Edge strengths ----

// Whether two blocks show different pictures, or the same from a sample apart. The lists may be paired either way.
[[gnu::always_inline]] inline bool HEVCDEC_boundary_strength(const HevcMotion& p, const HevcMotion& q) {
  const auto apart = [&](int in_p, int in_q) {
    // Adding 3 and comparing as unsigned tests both signs at once: differences from -3 to 3 give 0
    // to 6, while -4 wraps to a huge number. Four quarter samples make one sample.
    const auto x = static_cast<unsigned>(p.mv[in_p].x - q.mv[in_q].x + 3);
    const auto y = static_cast<unsigned>(p.mv[in_p].y - q.mv[in_q].y + 3);
    return unsigned{p.slot[in_p] != q.slot[in_q]} | unsigned{std::max(x, y) > 6};
  };
  // Both pairings must differ. Unused lists have slot -1 and a zero vector, so they match each
  // other, even when one block uses list 0 and the other list 1.
  return (apart(0, 0) | apart(1, 1)) & (apart(0, 1) | apart(1, 0));
}

// The left or upper edge of a block, neighbour by neighbour.
template <HevcEdgeDirection DIRECTION>
void mark_motion_edge(const HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, const HevcMotion& motion) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  constexpr bool kVertical = DIRECTION == kHevcVerticalEdge;
  const int across = kVertical ? block.x : block.y;
  const int along = kVertical ? block.y : block.x;
  // Only edges on the grid of 8 samples are marked, and the picture's border isn't one.
  if (across == 0 || across % 8 != 0) return;
  int at = ctx.InCtb(along) >> 2;
  const int end = at + ((kVertical ? block.height : block.width) >> 2);
  const HEVCDEC_MV_FIELD* line = (kVertical ? ctx.left : ctx.above) + ((along >> 2) - at);
  uint32_t segments = 0;
  do {
    const int next = line[at].end[kVertical];
    // One bit per 4 samples: from 2 to 4 the mask is 16 - 4 = 12, bits 2 and 3. The last neighbour
    // may reach past the block, so the bits beyond end are cut off below.
    segments |= ((1u << next) - (1u << at)) * HEVCDEC_boundary_strength(line[at], motion);
    at = next;
  } while (at < end);
  lc.ctb->edges[DIRECTION][ctx.InCtb(across) >> 3] |= segments & hevc_ones(end);
}

}  // namespace

bool HEVCDEC_hls_prediction_unit(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, int part_idx) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  if (hevc_shares_merge_list(lc) && part_idx == 0) HEVCDEC_keep_unit_neighbours(lc);
  int merge_idx = -1;
  {
    // The braces end this reader before read_motion opens its own on the same lc.cabac.
    CabacReader reader(lc.cabac);
    if (lc.cu.skip || reader.Decision(kHevcMergeFlag))
      merge_idx = HEVCDEC_merge_idx_decode(reader, ctx.sh.max_num_merge_cand);
  }
  HevcMotion motion;
  if (merge_idx >= 0) {
    HEVCDEC_luma_mv_merge_mode(lc, block, part_idx, merge_idx, &motion);
  } else {
    motion = read_motion(lc, block);
  }

  // Keeps distances instead of indices, which would mean nothing to a later picture with other
  // reference lists.
  HevcColMotion col = {{motion.mv[0], motion.mv[1]}, {kHevcNoReference, kHevcNoReference}};
  for (int list = 0; list < 2; ++list) {
    motion.slot[list] = -1;
    if (!motion.Uses(list)) continue;
    const HevcReference& ref = ctx.ref_pic_list[list][motion.ref_idx[list]];
    motion.slot[list] = ref.picture->slot;
    col.distance[list] = ref.distance;
  }
  mark_motion_edge<kHevcVerticalEdge>(lc, block, motion);
  mark_motion_edge<kHevcHorizontalEdge>(lc, block, motion);
  hevc_store_block(lc, block, motion, kHevcDc);
  if (ctx.sps.sps_temporal_mvp_enabled_flag) hevc_store_col_motion(ctx, block, col);
  // Last, or the loads above would wait until its samples have left the store buffer.
  HEVCDEC_predict_inter(lc, block, motion);
  return merge_idx >= 0;
}
