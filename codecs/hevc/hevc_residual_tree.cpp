/*
 * Walks the transform tree of a coding unit, reading the split and coded-block flags on the way
 * down and rebuilding the blocks at the leaves. transform_node recurses over the quarters; at a
 * leaf luma_block and chroma_blocks predict if the unit is intra, then have the residual decoded
 * on top. Prediction reads the finished samples of neighbouring blocks, so a block must be
 * complete before the next one starts. The INTRA parameter separates the two kinds of unit at
 * compile time. All functions share the CABAC state and the QP in lc.
 */
#include "codecs/hevc/hevc_blocks.h"
#include "codecs/hevc/hevc_scan.h"

// The transform tree of a coding unit. Intra prediction goes by its blocks too.

namespace {

// Position and size are in luma samples, for chroma too.
struct Node {
  int x;
  int y;
  int log2_size;
  // Bits kHevcLeft, kHevcAbove and so on, for the neighbours that can be read.
  unsigned available;
};

enum ChromaCbf : unsigned { kCb = 1, kCr = 2 };

// ---- Intra prediction ----

bool is_intra(const HEVCDEC_CONTEXT& ctx, int x, int y) {
  const int log2_ctb = ctx.sps.log2_ctb_size;
  return ctx.ctbs[(y >> log2_ctb) * ctx.sps.ctb_width + (x >> log2_ctb)].intra >> hevc_map_bit(ctx, x, y) & 1;
}

// log2_unit: how many luma samples a bit stands for.
HevcNeighbours keep_intra(const HEVCDEC_CONTEXT& ctx, const Node& node, int log2_unit, HevcNeighbours usable) {
  // A unit's bit is tested before its place is looked up, so is_intra isn't asked about places
  // outside the picture.
  for (int i = 0; i < 16; ++i) {
    const auto others = static_cast<uint16_t>(~(1u << i));
    if (usable.left >> i & 1 && !is_intra(ctx, node.x - 1, node.y + (i << log2_unit))) usable.left &= others;
    if (usable.top >> i & 1 && !is_intra(ctx, node.x + (i << log2_unit), node.y - 1)) usable.top &= others;
  }
  usable.corner = usable.corner && is_intra(ctx, node.x - 1, node.y - 1);
  return usable;
}

HevcNeighbours usable_neighbours(const HEVCDEC_CONTEXT& ctx, const Node& node, int log2_unit) {
  const int units = 1 << (node.log2_size - log2_unit);
  const auto side = [&](unsigned near, unsigned far, int room) {
    const uint32_t run = hevc_ones(units);
    // The low run stands for the side next to the block, the run above it for its continuation.
    // For an 8 x 8 luma block with units of 4, both runs together are 1111.
    const uint32_t bits = (node.available & near ? run : 0) | (node.available & far ? run << units : 0);
    // Cuts off units beyond the picture. With 12 luma samples left, 12 >> 2 = 3 units remain and
    // 1111 becomes 0111.
    return static_cast<uint16_t>(bits & hevc_ones(std::min(room >> log2_unit, 16)));
  };
  const HevcNeighbours usable = {side(kHevcLeft, kHevcBelowLeft, ctx.sps.height - node.y),
                                 side(kHevcAbove, kHevcAboveRight, ctx.sps.width - node.x),
                                 (node.available & kHevcAboveLeft) != 0};
  return ctx.pps.constrained_intra_pred_flag ? keep_intra(ctx, node, log2_unit, usable) : usable;
}

HevcScan scan_for(int intra_mode) {
  // Modes 6 to 14 lie around horizontal prediction and 22 to 30 around vertical prediction; each
  // group is scanned across its direction.
  if (intra_mode >= 6 && intra_mode <= 14) return kHevcVerticalScan;
  return intra_mode >= 22 && intra_mode <= 30 ? kHevcHorizontalScan : kHevcDiagonalScan;
}

// ---- Transform units ----

void read_cu_qp_delta(HEVCDEC_LOCAL_CONTEXT& lc) {
  CabacReader reader(lc.cabac);
  // Set before the first bin, since a delta of 0 counts as coded too and must not be read again by
  // the next block.
  lc.is_cu_qp_delta_coded = true;
  if (!reader.Decision(kHevcCuQpDeltaAbs)) return;
  // 64 bits, because the Exp-Golomb part of a damaged stream may exceed an int.
  int64_t delta = 1;
  while (delta < 5 && reader.Decision(kHevcCuQpDeltaAbs + 1)) ++delta;
  if (delta == 5) delta += hevc_bypass_golomb(reader, 0);
  if (reader.Bypass()) delta = -delta;
  const int offset = lc.ctx->sps.qp_bd_offset;
  const int range = 52 + offset;
  // At 8 bits the delta may be -26 to 25. Anything else marks the stream as failed and leaves qp_y
  // as it was.
  if (delta < -range / 2 || delta >= range / 2) {
    lc.failed = true;
    return;
  }
  lc.qp_y += static_cast<int>(delta);
  // The QP wraps round within -offset to 51. At 8 bits 50 + 5 = 55 becomes 3, and 2 - 10 = -8
  // becomes 44. After the check above one wrap is enough.
  if (lc.qp_y > 51) lc.qp_y -= range;
  if (lc.qp_y < -offset) lc.qp_y += range;
}

template <bool INTRA>
void luma_block(HEVCDEC_LOCAL_CONTEXT& lc, const Node& node, bool coded, int mode) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  // Without intra prediction and coefficients the block adds nothing and has no edge to mark.
  if (!INTRA && !coded) return;
  uint8_t* dst = ctx.Samples(0, node.x, node.y);
  if constexpr (INTRA) {
    const unsigned smoothing = ctx.sps.sps_strong_intra_smoothing_enable_flag ? unsigned{kHevcIntraStrongSmoothing} : 0;
    ctx.kernels.pred.intra_pred[node.log2_size - 2](dst, ctx.linesize[0], mode, usable_neighbours(ctx, node, 2),
                                                    kHevcIntraLuma | smoothing);
  }
  // Comes before the return below, as the edges of an intra block count even if it has no
  // coefficients.
  hevc_mark_edges(lc, node.x, node.y, node.log2_size, INTRA ? kHevcStrength2 : kHevcStrength1);
  if (!coded) return;
  // The scan follows the mode for intra blocks of 4 x 4 and 8 x 8. The parser and the stream must
  // agree on it, or the coefficients land in wrong places.
  const HevcScan scan = INTRA && node.log2_size <= 3 ? scan_for(mode) : kHevcDiagonalScan;
  HEVCDEC_hls_residual_coding(lc, dst, node.log2_size, scan, 0);
}

template <bool INTRA>
void chroma_blocks(HEVCDEC_LOCAL_CONTEXT& lc, const Node& node, unsigned cbf) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  if (!INTRA && !cbf) return;
  uint8_t* const dst[2] = {ctx.Samples(1, node.x >> 1, node.y >> 1), ctx.Samples(2, node.x >> 1, node.y >> 1)};
  HevcScan scan = kHevcDiagonalScan;
  if constexpr (INTRA) {
    const int mode = lc.cu.intra_pred_mode_c;
    // A unit is 8 luma samples here, that is 4 of chroma.
    const HevcNeighbours usable = usable_neighbours(ctx, node, 3);
    for (uint8_t* block : dst) ctx.kernels.pred.intra_pred[node.log2_size - 3](block, ctx.linesize[1], mode, usable, 0);
    // This is the 4 x 4 chroma block; larger ones keep the diagonal scan.
    if (node.log2_size == 3) scan = scan_for(mode);
  }
  if (cbf & kCb) HEVCDEC_hls_residual_coding(lc, dst[0], node.log2_size - 1, scan, 1);
  if (cbf & kCr) HEVCDEC_hls_residual_coding(lc, dst[1], node.log2_size - 1, scan, 2);
}

// ---- The tree ----

template <bool INTRA>
[[gnu::always_inline]] inline bool split_transform(const HEVCDEC_LOCAL_CONTEXT& lc, CabacReader& reader, int log2_size,
                                                   int depth) {
  const HEVCDEC_SPS& sps = lc.ctx->sps;
  const bool parted = lc.cu.part_mode != kHevc2Nx2N;
  // An intra unit in four parts gets one level more, because its first split is forced and
  // shouldn't use up the depth allowed.
  const int deepest =
      INTRA ? sps.max_transform_hierarchy_depth_intra + parted : sps.max_transform_hierarchy_depth_inter;
  // These splits are implied and read no bin: the block is too large for a transform, an intra
  // unit has four modes, or a parted inter unit has no depth of its own.
  if (log2_size > sps.log2_max_trafo_size || (parted && depth == 0 && (INTRA || deepest == 0))) return true;
  return log2_size > sps.log2_min_tb_size && depth < deepest &&
         reader.Decision(kHevcSplitTransformFlag + 5 - static_cast<unsigned>(log2_size));
}

// cbf: the parent's. Blocks of 4 x 4 have no chroma of their own; it follows the last of them.
template <bool INTRA>
void transform_node(HEVCDEC_LOCAL_CONTEXT& lc, const Node& node, int depth, unsigned cbf, int mode) {
  bool split;
  bool cbf_luma = true;
  {
    // The reader's scope ends before the recursion and the block functions, which open their own
    // on the same state.
    CabacReader reader(lc.cabac);
    split = split_transform<INTRA>(lc, reader, node.log2_size, depth);
    // Blocks of 4 x 4 keep the parent's flags in cbf, which the test for the QP delta needs.
    if (node.log2_size > 2) {
      const unsigned context = kHevcCbfCbCr + static_cast<unsigned>(depth);
      // A component without coefficients in the parent has none below it, so no bin is read. Cb
      // gets a statement of its own because C++ doesn't fix the order in which the operands of |
      // are evaluated.
      const unsigned cb = cbf & kCb ? reader.Decision(context) : 0;
      cbf = cb | (cbf & kCr ? reader.Decision(context) : 0) << 1;
    }
    // An inter root without chroma coefficients must have luma ones, so cbf_luma stays true there
    // without a bin.
    if (!split && (INTRA || depth > 0 || cbf)) cbf_luma = reader.Decision(kHevcCbfLuma + (depth == 0));
  }

  if (split) {
    const int half = 1 << (node.log2_size - 1);
    // The four modes belong to the first split. Deeper levels inherit theirs through mode.
    const bool own_modes = INTRA && depth == 0 && lc.cu.part_mode == kHevcNxN;
    for (unsigned i = 0; i < 4; ++i) {
      const Node quarter = {node.x + (i & 1 ? half : 0), node.y + (i & 2 ? half : 0), node.log2_size - 1,
                            hevc_quarter_available[node.available][i]};
      transform_node<INTRA>(lc, quarter, depth + 1, cbf, own_modes ? lc.cu.pu_intra_pred_mode[i] : mode);
    }
  } else {
    // Has to precede both block functions, since scaling takes the QP from lc. For a 4 x 4 block
    // cbf is the parent's, so the delta comes with the first of the four even if just the chroma
    // after them is coded.
    if (lc.ctx->pps.cu_qp_delta_enabled_flag && !lc.is_cu_qp_delta_coded && (cbf_luma || cbf)) read_cu_qp_delta(lc);
    luma_block<INTRA>(lc, node, cbf_luma, mode);
  }
  // For an 8 x 8 node split into four, this runs once all four luma blocks are done, and the
  // node's own cbf applies.
  if (split ? node.log2_size == 3 : node.log2_size > 2) chroma_blocks<INTRA>(lc, node, cbf);
}

}  // namespace

void HEVCDEC_transform_tree(HEVCDEC_LOCAL_CONTEXT& lc) {
  const HevcCodingUnit& cu = lc.cu;
  const Node root = {cu.x, cu.y, cu.log2_size, cu.available};
  if (cu.intra) {
    // The root has no parent, so both bits are set to have its flags read.
    transform_node<true>(lc, root, 0, kCb | kCr, cu.pu_intra_pred_mode[0]);
  } else {
    transform_node<false>(lc, root, 0, kCb | kCr, 0);
  }
}
