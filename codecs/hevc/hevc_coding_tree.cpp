/*
 * Walks a coding tree block's quadtree in z order and decodes each leaf as a coding unit, which is
 * skipped, inter or intra. Contexts and predictions come from neighbours, so each unit leaves its
 * modes, depth and QpY behind before the next one starts. lc.cu describes the current unit and is
 * filled by the quadtree before HEVCDEC_coding_unit runs. Bins have to be read in exactly this
 * order, as each one moves the arithmetic decoder on.
 */
#include <cstring>

#include "codecs/hevc/hevc_blocks.h"

// The coding quadtree and its coding units, with the prediction of QpY and of the intra modes.

namespace {

// ---- Quantisation parameter ----

int8_t* qp_entry(const HEVCDEC_LOCAL_CONTEXT& lc, int x, int y) {
  // One entry for each 8x8 block, relative to the CTB.
  return &lc.ctb->qp_y[(lc.ctx->InCtb(y) >> 3) * HevcCtb::kQpStride + (lc.ctx->InCtb(x) >> 3)];
}

void start_quantisation_group(HEVCDEC_LOCAL_CONTEXT& lc, int x, int y) {
  const int8_t* here = qp_entry(lc, x, y);
  // Neighbours count only inside the CTB; beyond it the QpY of the last unit decoded stands in.
  // With 30 at the left and 33 above the prediction is 32.
  const int left = lc.ctx->InCtb(x) ? here[-1] : lc.qp_y_prev;
  const int above = lc.ctx->InCtb(y) ? here[-HevcCtb::kQpStride] : lc.qp_y_prev;
  lc.qp_y = (left + above + 1) >> 1;
  lc.is_cu_qp_delta_coded = false;
}

// Writes past the unit, to the right: those blocks are still to come.
void store_qp(HEVCDEC_LOCAL_CONTEXT& lc) {
  int8_t* row = qp_entry(lc, lc.cu.x, lc.cu.y);
  const int qp = lc.qp_y_prev = lc.qp_y;
  // Always eight entries a row, whatever the unit's size. A unit in the last column of a 64x64 CTB
  // writes seven beyond it, for which kQpStride needs room.
  for (int rows = 1 << (lc.cu.log2_size - 3); rows > 0; --rows, row += HevcCtb::kQpStride) std::memset(row, qp, 8);
}

// ---- Intra ----

// The coding unit in HevcCtb::unfiltered or HevcCtb::intra.
uint64_t unit_bits(const HEVCDEC_LOCAL_CONTEXT& lc) {
  const int blocks = 1 << (lc.cu.log2_size - 3);
  // The shift keeps one bit for each row of the unit, and the product widens it to the unit's
  // columns. A 16x16 unit gives 0x0101 * 3 = 0x0303, which at x 8, y 0 moves to 0x0606.
  const uint64_t square = (0x0101010101010101u >> 8 * (8 - blocks)) * hevc_ones(blocks);
  return square << hevc_map_bit(*lc.ctx, lc.cu.x, lc.cu.y);
}

void read_pcm_samples(HEVCDEC_LOCAL_CONTEXT& lc) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const HevcCodingUnit& cu = lc.cu;
  const int size = 1 << cu.log2_size;
  // Two chroma planes of a quarter size add half the luma count: 8x8 at 8 bits takes 64 * 24 / 16
  // = 96 bytes.
  const int bytes = size * size * (2 * ctx.sps.pcm_bit_depth + ctx.sps.pcm_bit_depth_chroma) / 16;
  CabacReader reader(lc.cabac);
  const int64_t start = reader.NextByte();
  // Arithmetic decoding resumes behind the samples, which are then read from the start noted
  // before.
  hevc_restart(reader, start + bytes);
  // Positions count from the end of the data, so a sum above 0 means that the samples would run
  // past it.
  if (start + bytes > 0) {
    lc.failed = true;
    return;
  }
  zelvo::BitReader bits(reader.End() + start, static_cast<size_t>(bytes));
  for (int c = 0; c < 3; ++c) {
    const int half = c > 0;
    ctx.kernels.dsp.put_pcm(ctx.Samples(c, cu.x >> half, cu.y >> half), ctx.linesize[half], size >> half, bits,
                            half ? ctx.sps.pcm_bit_depth_chroma : ctx.sps.pcm_bit_depth);
  }
}

std::array<int, 3> most_probable_modes(int a, int b) {
  if (a != b) {
    // The third mode is the first of planar, DC and vertical that the neighbours don't use.
    if (a != kHevcPlanar && b != kHevcPlanar) return {a, b, kHevcPlanar};
    return {a, b, a != kHevcDc && b != kHevcDc ? kHevcDc : kHevcVertical};
  }
  if (a <= kHevcDc) return {kHevcPlanar, kHevcDc, kHevcVertical};
  // The same angle twice adds the two angles next to it, wrapping within 2 to 33: 10 gives 9 and
  // 11, and 2 gives 33 and 3.
  return {a, 2 + (a + 29) % 32, 2 + (a + 31) % 32};
}

uint8_t read_luma_mode(CabacReader& reader, bool probable, const std::array<int, 3>& modes) {
  if (probable) return static_cast<uint8_t>(modes[static_cast<size_t>(hevc_bypass_unary(reader, 2))]);
  const auto [least, most] = std::ranges::minmax(modes);
  int mode = static_cast<int>(reader.Bypass(5));
  // The five bits number the 32 modes left over, so each probable mode at or below the value
  // pushes it up by one. This works only in ascending order: with 9, 10 and 11 probable, a 9
  // becomes 10, 11 and at last 12.
  for (const int skipped : {least, modes[0] + modes[1] + modes[2] - least - most, most}) mode += mode >= skipped;
  return static_cast<uint8_t>(mode);
}

void read_intra_modes(HEVCDEC_LOCAL_CONTEXT& lc) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  HevcCodingUnit& cu = lc.cu;
  const bool split = cu.part_mode == kHevcNxN;
  const int blocks = split ? 4 : 1;
  const int size = 1 << (cu.log2_size - split);
  CabacReader reader(lc.cabac);
  unsigned probable = 0;
  // The stream sends the flags of all blocks before the first mode, hence two loops.
  for (int i = 0; i < blocks; ++i) probable |= reader.Decision(kHevcPrevIntraLumaPredFlag) << i;
  for (int i = 0; i < blocks; ++i) {
    const HevcBlock block = {cu.x + (i & 1) * size, cu.y + (i >> 1) * size, size, size};
    const int a = (i & 1) || (cu.available & kHevcLeft) ? ctx.left[block.y >> 2].intra_pred_mode : int{kHevcDc};
    // Above the CTB the mode counts as DC, even where that block is available.
    const int b = ctx.InCtb(block.y) ? ctx.above[block.x >> 2].intra_pred_mode : int{kHevcDc};
    cu.pu_intra_pred_mode[i] = read_luma_mode(reader, probable >> i & 1, most_probable_modes(a, b));
    // Stored at once, because the next blocks of an NxN unit predict from this one.
    hevc_store_block(lc, block, {}, cu.pu_intra_pred_mode[i]);
  }
  cu.intra_pred_mode_c = cu.pu_intra_pred_mode[0];
  if (reader.Decision(kHevcIntraChromaPredMode)) {
    static constexpr uint8_t kModes[] = {kHevcPlanar, kHevcVertical, kHevcHorizontal, kHevcDc};
    const uint8_t mode = kModes[reader.Bypass(2)];
    // The chosen mode would repeat the luma mode, which the other bin value already expresses, so
    // it means 34 instead.
    cu.intra_pred_mode_c = mode == cu.pu_intra_pred_mode[0] ? 34 : mode;
  }
}

void intra_unit(HEVCDEC_LOCAL_CONTEXT& lc) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const HEVCDEC_SPS& sps = ctx.sps;
  HevcCodingUnit& cu = lc.cu;
  const HevcBlock whole = {cu.x, cu.y, 1 << cu.log2_size, 1 << cu.log2_size};
  // Only units of the smallest size send the bin; a 0 splits them into four.
  const bool split = cu.log2_size == sps.log2_min_cb_size && !CabacReader(lc.cabac).Decision(kHevcPartMode);
  cu.part_mode = split ? kHevcNxN : kHevc2Nx2N;
  if (ctx.pps.constrained_intra_pred_flag) lc.ctb->intra |= unit_bits(lc);
  // Pictures that take this one as collocated must find no motion here.
  if (sps.sps_temporal_mvp_enabled_flag) hevc_store_col_motion(ctx, whole, {{}, {kHevcNoReference, kHevcNoReference}});

  // Terminal reads a bin, so it comes last: the stream has that bin only when all the other
  // conditions hold.
  const bool pcm = sps.pcm_enabled_flag && !split && cu.log2_size >= sps.pcm_log2_min_cb_size &&
                   cu.log2_size <= sps.pcm_log2_max_cb_size && CabacReader(lc.cabac).Terminal();
  if (pcm) {
    hevc_store_block(lc, whole, {}, kHevcDc);
    // PCM units have no transform tree, so their edges are marked here.
    hevc_mark_edges(lc, cu.x, cu.y, cu.log2_size, kHevcStrength2);
    if (sps.pcm_loop_filter_disabled_flag) lc.ctb->unfiltered |= unit_bits(lc);
    read_pcm_samples(lc);
  } else {
    read_intra_modes(lc);
    HEVCDEC_transform_tree(lc);
  }
}

// ---- Inter ----

HevcPartMode HEVCDEC_part_mode_decode(HEVCDEC_LOCAL_CONTEXT& lc) {
  const HEVCDEC_SPS& sps = lc.ctx->sps;
  CabacReader reader(lc.cabac);
  if (reader.Decision(kHevcPartMode)) return kHevc2Nx2N;
  const bool wide = reader.Decision(kHevcPartMode + 1);
  if (lc.cu.log2_size == sps.log2_min_cb_size) {
    if (wide) return kHevc2NxN;
    // An 8x8 unit can't be split into four for inter prediction, so no third bin is read for it.
    return lc.cu.log2_size == 3 || reader.Decision(kHevcPartMode + 2) ? kHevcNx2N : kHevcNxN;
  }
  if (!sps.amp_enabled_flag || reader.Decision(kHevcPartMode + 3)) return wide ? kHevc2NxN : kHevcNx2N;
  // The bypass bin picks the first or second of two neighbouring enumerators, so their order in
  // HevcPartMode matters.
  return static_cast<HevcPartMode>((wide ? kHevc2NxnU : kHevcnLx2N) + reader.Bypass());
}

// In quarters of the coding unit, by HevcPartMode.
constexpr struct {
  int count;
  HevcBlock blocks[4];
} kPartitions[] = {
    {1, {{0, 0, 4, 4}}},
    {2, {{0, 0, 4, 2}, {0, 2, 4, 2}}},
    {2, {{0, 0, 2, 4}, {2, 0, 2, 4}}},
    {4, {{0, 0, 2, 2}, {2, 0, 2, 2}, {0, 2, 2, 2}, {2, 2, 2, 2}}},
    {2, {{0, 0, 4, 1}, {0, 1, 4, 3}}},
    {2, {{0, 0, 4, 3}, {0, 3, 4, 1}}},
    {2, {{0, 0, 1, 4}, {1, 0, 3, 4}}},
    {2, {{0, 0, 3, 4}, {3, 0, 1, 4}}},
};

void inter_unit(HEVCDEC_LOCAL_CONTEXT& lc) {
  HevcCodingUnit& cu = lc.cu;
  cu.part_mode = cu.skip ? kHevc2Nx2N : HEVCDEC_part_mode_decode(lc);
  const int quarter = cu.log2_size - 2;
  bool merged = false;
  for (int i = 0; i < kPartitions[cu.part_mode].count; ++i) {
    const HevcBlock& part = kPartitions[cu.part_mode].blocks[i];
    // In a 64x64 unit a quarter is 16 samples: the part {0, 1, 4, 3} starts 16 rows down and
    // measures 64x48.
    const HevcBlock block = {cu.x + (part.x << quarter), cu.y + (part.y << quarter), part.width << quarter,
                             part.height << quarter};
    merged = HEVCDEC_hls_prediction_unit(lc, block, i);
  }
  if (cu.skip) return;
  // merged holds the last part's answer, which is the whole unit's for 2Nx2N. A merged 2Nx2N unit
  // without residual would have been sent as skipped, so the stream leaves the bin out and the
  // residual is certain.
  if ((merged && cu.part_mode == kHevc2Nx2N) || CabacReader(lc.cabac).Decision(kHevcRqtRootCbf))
    HEVCDEC_transform_tree(lc);
}

// ---- The tree ----

// How many of the two neighbours of a square pass a test of their depth_and_skip.
template <class Test>
unsigned count_neighbours(const HEVCDEC_CONTEXT& ctx, int x, int y, unsigned available, Test test) {
  // depth_and_skip has the skip flag in bit 0 and the depth above it. The sum, 0 to 2, selects one
  // of three contexts.
  return unsigned{(available & kHevcLeft) && test(ctx.left[y >> 2].depth_and_skip)} +
         unsigned{(available & kHevcAbove) && test(ctx.above[x >> 2].depth_and_skip)};
}

void HEVCDEC_coding_unit(HEVCDEC_LOCAL_CONTEXT& lc) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  HevcCodingUnit& cu = lc.cu;
  cu.cu_transquant_bypass_flag =
      ctx.pps.transquant_bypass_enable_flag && CabacReader(lc.cabac).Decision(kHevcCuTransquantBypassFlag);
  if (cu.cu_transquant_bypass_flag) lc.ctb->unfiltered |= unit_bits(lc);
  cu.skip = false;
  cu.intra = true;
  if (ctx.sh.slice_type != kHevcI) {
    const unsigned skipped = count_neighbours(ctx, cu.x, cu.y, cu.available, [](int other) { return other & 1; });
    // This reader's scope ends before the intra or inter functions make their own on the same
    // engine.
    CabacReader reader(lc.cabac);
    cu.skip = reader.Decision(kHevcCuSkipFlag + skipped);
    cu.intra = !cu.skip && reader.Decision(kHevcPredModeFlag);
  }
  if (cu.intra) {
    intra_unit(lc);
  } else {
    inter_unit(lc);
  }
  // Comes last, because the transform tree may still change the unit's QpY by a coded delta.
  store_qp(lc);
}

}  // namespace

void HEVCDEC_coding_quadtree(HEVCDEC_LOCAL_CONTEXT& lc, int x, int y, int log2_size, int ct_depth, unsigned available) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const int size = 1 << log2_size;
  bool split = log2_size > ctx.sps.log2_min_cb_size;
  // A square that crosses the picture's edge is split without a flag: at height 1080, a 64x64
  // block at y 1024 would reach 1088.
  if (split && x + size <= ctx.sps.width && y + size <= ctx.sps.height) {
    const unsigned deeper = count_neighbours(ctx, x, y, available, [&](int other) { return other >> 1 > ct_depth; });
    split = CabacReader(lc.cabac).Decision(kHevcSplitCuFlag + deeper);
  }
  // Nested squares at the same corner start the group again with the same result, as no unit lies
  // between. Units below this depth share the group's prediction and its one delta.
  if (ctx.pps.cu_qp_delta_enabled_flag && ct_depth <= ctx.pps.diff_cu_qp_delta_depth)
    start_quantisation_group(lc, x, y);
  if (!split) {
    lc.cu.x = x;
    lc.cu.y = y;
    lc.cu.log2_size = log2_size;
    lc.cu.ct_depth = ct_depth;
    lc.cu.available = available;
    HEVCDEC_coding_unit(lc);
    return;
  }
  for (unsigned i = 0; i < 4; ++i) {
    const int x1 = x + (i & 1 ? size / 2 : 0);
    const int y1 = y + (i & 2 ? size / 2 : 0);
    // Quarters that begin outside the picture have nothing in the stream.
    if (x1 < ctx.sps.width && y1 < ctx.sps.height)
      HEVCDEC_coding_quadtree(lc, x1, y1, log2_size - 1, ct_depth + 1, hevc_quarter_available[available][i]);
  }
}
