/*
 * Predicts a block's motion either as a merge candidate, which supplies vectors and reference
 * indices together, or as a vector predictor to which the caller adds a decoded difference. Both
 * ways find which neighbours exist, point at those with motion, and turn to the collocated picture
 * only when the spatial candidates haven't settled the index. Candidates are counted as they turn
 * up and the search ends at the wanted index, so the order of the tests decides the result. The
 * neighbour pointers lead into lines that later blocks overwrite.
 */
#include "codecs/hevc/hevc_motion.h"

#include <cstdlib>
#include <cstring>

#include "codecs/hevc/hevc_blocks.h"

namespace {

// ---- Spatial neighbours ----

// In the order of the merge list.
enum Neighbour { kA1, kB1, kB0, kA0, kB2, kNeighbours };
// Null where a neighbour isn't available or has no motion.
using Neighbours = std::array<const HEVCDEC_MV_FIELD*, kNeighbours>;

// A block that fills its unit takes the unit's flags. For a part, a side that lies inside the unit
// counts as decoded, and only sides on the unit's border use its flags. With a 16x16 unit split
// into two 8x16 blocks, the second has left set, takes above right from the unit and has no below
// left, since that area comes later.
unsigned HEVCDEC_set_neighbour_available(const HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block) {
  const HevcCodingUnit& cu = lc.cu;
  const int size = 1 << cu.log2_size;
  unsigned available = cu.available;
  if (block.width != size || block.height != size) {
    const bool at_left = block.x == cu.x;
    const bool at_top = block.y == cu.y;
    const bool left = !at_left || (cu.available & kHevcLeft);
    const bool above = !at_top || (cu.available & kHevcAbove);
    const bool above_left = at_left && at_top ? cu.available & kHevcAboveLeft : left && above;
    const bool above_right = block.x + block.width < cu.x + size ? above : at_top && (cu.available & kHevcAboveRight);
    const bool below_left = at_left && (block.y + block.height < cu.y + size ? left : cu.available & kHevcBelowLeft);
    available = left * kHevcLeft | above * kHevcAbove | above_left * kHevcAboveLeft | above_right * kHevcAboveRight |
                below_left * kHevcBelowLeft;
  }
  if (block.x + block.width == lc.ctx->sps.width) available &= ~kHevcAboveRight;
  if (block.y + block.height == lc.ctx->sps.height) available &= ~kHevcBelowLeft;
  return available;
}

[[gnu::always_inline]] inline Neighbours find_neighbours(const HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block,
                                                         unsigned available) {
  // The flag is tested first because the pointer may lead to an entry that holds nothing valid for
  // this block.
  const auto inter = [&](unsigned flag, const HEVCDEC_MV_FIELD* field) {
    return (available & flag) && field->IsInter() ? field : nullptr;
  };
  // The lines hold one entry per 4 samples. For a block at y 16 with height 8, below is entry 6,
  // so A1 reads entry 5, the last beside the block, and A0 entry 6.
  const HEVCDEC_MV_FIELD* right = lc.ctx->above + ((block.x + block.width) >> 2);
  const HEVCDEC_MV_FIELD* below = lc.ctx->left + ((block.y + block.height) >> 2);
  return {inter(kHevcLeft, below - 1), inter(kHevcAbove, right - 1), inter(kHevcAboveRight, right),
          inter(kHevcBelowLeft, below), inter(kHevcAboveLeft, &hevc_above_left(lc, block.y))};
}

// ---- Temporal neighbours ----

HevcMv scale(HevcMv mv, int from_distance, int to_distance) {
  // Two long-term references carry the same mark as distance, so their vectors leave here
  // unscaled.
  if (from_distance == to_distance) return mv;
  const int td = std::clamp(from_distance, -128, 127);
  const int tb = std::clamp(to_distance, -128, 127);
  // Fixed-point division, so from_distance must not be zero. From distance 4 to 2, tx is 4096 and
  // factor 128, which is one half in units of 1/256; a component of 10 becomes 5.
  const int tx = (16384 + (std::abs(td) >> 1)) / td;
  const int factor = std::clamp((tb * tx + 32) >> 6, -4096, 4095);
  const auto component = [&](int value) {
    // The extra 1 for negative products makes rounding symmetrical: -128 gives 0, as 128 does.
    const int product = factor * value;
    return static_cast<int16_t>(std::clamp((product + 127 + (product < 0)) >> 8, INT16_MIN, INT16_MAX));
  };
  return {component(mv.x), component(mv.y)};
}

// A vector serves for a reference at another distance if both references are long-term, or neither.
std::optional<HevcMv> adapt(HevcMv mv, int from_distance, int to_distance) {
  if ((from_distance == kHevcLongTerm) != (to_distance == kHevcLongTerm)) return std::nullopt;
  return scale(mv, from_distance, to_distance);
}

std::optional<HevcMv> derive_temporal_colocated_mvs(const HEVCDEC_CONTEXT& ctx, const HevcColMotion& col, int list,
                                                    int ref_idx) {
  // Without references that follow the current picture, the block's own list is tried first,
  // otherwise the one opposite to collocated_list. The other list steps in if the first has no
  // vector.
  int col_list = ctx.no_backward_refs ? list : !ctx.sh.collocated_list;
  if (col.distance[col_list] == kHevcNoReference) col_list = !col_list;
  if (col.distance[col_list] == kHevcNoReference) return std::nullopt;
  return adapt(col.mv[col_list], col.distance[col_list], ctx.ref_pic_list[list][ref_idx].distance);
}

std::optional<HevcMv> temporal_luma_motion_vector(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, int list,
                                                  int ref_idx) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  if (!ctx.sh.slice_temporal_mvp_enabled_flag) return std::nullopt;
  HEVCDEC_PICTURE* picture = ctx.ref_pic_list[ctx.sh.collocated_list][ctx.sh.collocated_ref_idx].picture;
  // No motion below this row of tree blocks is read, so decoding needn't wait for more of the
  // other picture. With tree blocks of 64 and y 70, ctb_end is 128.
  const int ctb_end = block.y - ctx.InCtb(block.y) + (1 << ctx.sps.log2_ctb_size);
  if (!HEVCDEC_thread_await_progress(picture, ctb_end - kHevcFilterLag)) {
    lc.failed = true;
    return std::nullopt;
  }
  const auto at = [&](int x, int y) {
    const HevcColMotion& col = picture->motion_field[(y >> 4) * ctx.motion_field_width + (x >> 4)];
    return derive_temporal_colocated_mvs(ctx, col, list, ref_idx);
  };
  const int right = block.x + block.width;
  const int below = block.y + block.height;
  // The position below right comes first, unless it leaves the picture or the row of tree blocks.
  // A block at y 48 with height 16 reaches 64, so with tree blocks of 64 it falls back to its
  // centre.
  if (right < ctx.sps.width && below < std::min(ctb_end, ctx.sps.height))
    if (const std::optional<HevcMv> mv = at(right, below)) return mv;
  return at(block.x + block.width / 2, block.y + block.height / 2);
}

// ---- Merge ----

// Drops the neighbours that are decoded side by side with the block.
unsigned outside_merge_region(const HevcBlock& block, int log2_region) {
  // At position 0 the outer coordinate is -1, which shifts to -1 and so matches no region.
  const auto same = [&](int a, int b) { return a >> log2_region == b >> log2_region; };
  const bool left = same(block.x - 1, block.x);
  const bool above = same(block.y - 1, block.y);
  const int right = block.x + block.width;
  const int below = block.y + block.height;
  return ~((left && same(below - 1, block.y)) * kHevcLeft | (above && same(right - 1, block.x)) * kHevcAbove |
           (above && same(right, block.x)) * kHevcAboveRight | (left && same(below, block.y)) * kHevcBelowLeft |
           (left && above) * kHevcAboveLeft);
}

Neighbours merge_neighbours(const HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, int part_idx) {
  unsigned available = HEVCDEC_set_neighbour_available(lc, block);
  const int log2_region = lc.ctx->pps.log2_parallel_merge_level;
  // A level of 2 means regions of 4 samples, the step of the motion lines, so no neighbour would
  // be dropped.
  if (log2_region > 2) available &= outside_merge_region(block, log2_region);
  // The second of two blocks doesn't merge with the first: they would have been one.
  if (part_idx == 1 && lc.cu.part_mode != kHevcNxN) available &= block.x == lc.cu.x ? ~kHevcAbove : ~kHevcLeft;
  return find_neighbours(lc, block, available);
}

// The bytes of an unused list are compared too, so whoever drops a list must reset its vector and
// index.
bool same_motion(const HevcMotion& a, const HevcMotion* b) {
  return b && std::memcmp(&a, b, sizeof(HevcMotion)) == 0;
}

// The first n * (n - 1) rows use just the candidates below n: 2 rows for two, 6 for three, 12 for
// four.
constexpr uint8_t l0_l1_cand_idx[12][2] = {{0, 1}, {1, 0}, {0, 2}, {2, 0}, {1, 2}, {2, 1},
                                           {0, 3}, {3, 0}, {1, 3}, {3, 1}, {2, 3}, {3, 2}};

// Builds the list no further than to the candidate wanted.
HevcMotion merge_candidate(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, const Neighbours& near, int merge_idx) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const HevcMotion* list[5];
  int count = 0;
  // Skips a missing candidate or one equal to a given twin, and is true once the wanted index is
  // filled. Only certain pairs are compared, so duplicates may stay in the list.
  const auto is_wanted = [&](const HevcMotion* motion, const HevcMotion* twin, const HevcMotion* other_twin) {
    if (!motion || same_motion(*motion, twin) || same_motion(*motion, other_twin)) return false;
    list[count] = motion;
    return count++ == merge_idx;
  };
  // B2 is considered only if one of the other four dropped out, which leaves a place in the list
  // for the temporal candidate.
  if (is_wanted(near[kA1], nullptr, nullptr) || is_wanted(near[kB1], near[kA1], nullptr) ||
      is_wanted(near[kB0], near[kB1], nullptr) || is_wanted(near[kA0], near[kA1], nullptr) ||
      (count < 4 && is_wanted(near[kB2], near[kA1], near[kB1]))) {
    return *list[merge_idx];
  }

  const bool b = ctx.sh.slice_type == kHevcB;
  HevcMotion temporal;
  for (int x = 0; x <= b; ++x) {
    if (const std::optional<HevcMv> mv = temporal_luma_motion_vector(lc, block, x, 0)) {
      temporal.mv[x] = *mv;
      temporal.ref_idx[x] = 0;
    }
  }
  if (temporal.IsInter() && is_wanted(&temporal, nullptr, nullptr)) return temporal;

  // Here count is at most merge_idx, which must not exceed 4, so the pairs stay within the table.
  const int pairs = b ? count * (count - 1) : 0;
  for (int i = 0; i < pairs; ++i) {
    const HevcMotion& l0 = *list[l0_l1_cand_idx[i][0]];
    const HevcMotion& l1 = *list[l0_l1_cand_idx[i][1]];
    if (!l0.Uses(0) || !l1.Uses(1)) continue;
    const bool same_picture = ctx.ref_pic_list[0][l0.ref_idx[0]].picture == ctx.ref_pic_list[1][l1.ref_idx[1]].picture;
    // Both halves would fetch the same samples, which is no more than prediction from one list.
    if (same_picture && l0.mv[0] == l1.mv[1]) continue;
    if (count++ == merge_idx) return {{l0.mv[0], l1.mv[1]}, {l0.ref_idx[0], l1.ref_idx[1]}};
  }

  // Zero vectors fill the rest, with rising reference indices. For merge_idx 4 and count 2, the
  // index is 2 with three references but 0 with two.
  const int refs = b ? std::min(ctx.sh.num_refs[0], ctx.sh.num_refs[1]) : ctx.sh.num_refs[0];
  const auto ref_idx = static_cast<int8_t>(merge_idx - count < refs ? merge_idx - count : 0);
  return {{}, {ref_idx, b ? ref_idx : int8_t{-1}}};
}

}  // namespace

// Copies rather than points, because storing the first block overwrites the lines. An empty field
// stands for a missing neighbour.
void HEVCDEC_keep_unit_neighbours(HEVCDEC_LOCAL_CONTEXT& lc) {
  const Neighbours near = merge_neighbours(lc, {lc.cu.x, lc.cu.y, 8, 8}, 0);
  for (size_t i = 0; i < kNeighbours; ++i) lc.unit_neighbours[i] = near[i] ? *near[i] : HEVCDEC_MV_FIELD{};
}

void HEVCDEC_luma_mv_merge_mode(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, int part_idx, int merge_idx,
                                HevcMotion* motion) {
  HevcBlock merged = block;
  Neighbours near;
  if (hevc_shares_merge_list(lc)) {
    merged = {lc.cu.x, lc.cu.y, 8, 8};
    for (size_t i = 0; i < kNeighbours; ++i)
      near[i] = lc.unit_neighbours[i].IsInter() ? &lc.unit_neighbours[i] : nullptr;
  } else {
    near = merge_neighbours(lc, block, part_idx);
  }
  *motion = merge_candidate(lc, merged, near, merge_idx);
  // Blocks of 8x4 and 4x8 may not use both lists. The test takes the block's own size, not that of
  // the shared 8x8 unit.
  if (block.width + block.height == 12 && motion->Uses(0)) {
    motion->mv[1] = {};
    motion->ref_idx[1] = -1;
  }
}

HevcMv HEVCDEC_luma_mv_mvp_mode(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, int list, int ref_idx,
                                int mvp_flag) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const HevcReference& target = ctx.ref_pic_list[list][ref_idx];
  const Neighbours near = find_neighbours(lc, block, HEVCDEC_set_neighbour_available(lc, block));
  const auto first_of = [&](std::initializer_list<Neighbour> places, auto vector_of) -> std::optional<HevcMv> {
    for (const Neighbour place : places) {
      if (!near[place]) continue;
      for (const int x : {list, 1 - list})
        if (const std::optional<HevcMv> mv = vector_of(*near[place], x)) return mv;
    }
    return std::nullopt;
  };
  // Compares pictures, not indices, since different indices or lists may name the same picture.
  // Such a vector needs no scaling.
  const auto same_picture = [&](const HevcMotion& motion, int x) {
    return motion.slot[x] == target.picture->slot ? std::optional(motion.mv[x]) : std::nullopt;
  };
  const auto any_picture = [&](const HevcMotion& motion, int x) {
    return motion.Uses(x) ? adapt(motion.mv[x], ctx.ref_pic_list[x][motion.ref_idx[x]].distance, target.distance)
                          : std::nullopt;
  };

  std::optional<HevcMv> a = first_of({kA0, kA1}, same_picture);
  if (!a) a = first_of({kA0, kA1}, any_picture);
  if (a && mvp_flag == 0) return *a;
  std::optional<HevcMv> b = first_of({kB0, kB1, kB2}, same_picture);
  // With no motion at the left, the unscaled vector from above takes the first place and the
  // second is searched again with scaling allowed.
  if (!near[kA0] && !near[kA1]) {
    a = b;
    b = first_of({kB0, kB1, kB2}, any_picture);
  }
  int count = 0;
  if (a && count++ == mvp_flag) return *a;
  if (b && b != a && count++ == mvp_flag) return *b;
  // If both vectors are equal, only one counts and flag 1 gets the temporal vector. If neither
  // exists, flag 1 is zero with or without a temporal vector, so none is fetched.
  return count == mvp_flag ? temporal_luma_motion_vector(lc, block, list, ref_idx).value_or(HevcMv{}) : HevcMv{};
}
