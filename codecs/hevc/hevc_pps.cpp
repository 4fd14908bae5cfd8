/*
 * Parses picture parameter sets and later fits them to a sequence parameter set. Parsing fills a
 * local set and stores it under its id only after every check has passed, so a broken one doesn't
 * replace an earlier one. Activation then tightens the ranges and completes the tile boundaries,
 * which depend on the picture's size. The information query reads just the first part and stores
 * nothing.
 */
#include "codecs/hevc/hevc_syntax.h"

// A picture parameter set is read within the ranges that any SPS allows. Which SPS it belongs to is known only when a
// picture activates it, since another may arrive in between.

namespace {

// All that comes before the tiles.
bool read_tools(zelvo::BitReader& bits, HEVCDEC_PPS* pps) {
  if (!hevc_read_ue(bits, &pps->pps_id, kHevcMaxPps - 1) || !hevc_read_ue(bits, &pps->sps_id, kHevcMaxSps - 1))
    return false;
  pps->dependent_slice_segments_enabled_flag = bits.Flag();
  pps->output_flag_present_flag = bits.Flag();
  pps->num_extra_slice_header_bits = static_cast<int>(bits.Read(3));
  pps->sign_data_hiding_flag = bits.Flag();
  pps->cabac_init_present_flag = bits.Flag();
  for (int& count : pps->num_ref_idx_default_active)
    if (!hevc_read_ue(bits, &count, kHevcMaxRefs, 1)) return false;
  // The bit depth isn't known yet, so the lower limit allows for the largest offset, 12.
  // Activation narrows it to -26 - qp_bd_offset.
  if (!hevc_read_se(bits, &pps->pic_init_qp_minus26, -26 - 12, 25)) return false;
  pps->constrained_intra_pred_flag = bits.Flag();
  pps->transform_skip_enabled_flag = bits.Flag();
  pps->cu_qp_delta_enabled_flag = bits.Flag();
  if (pps->cu_qp_delta_enabled_flag && !hevc_read_ue(bits, &pps->diff_cu_qp_delta_depth, 3)) return false;
  for (int& offset : pps->chroma_qp_offset)
    if (!hevc_read_se(bits, &offset, -12, 12)) return false;
  pps->pps_slice_chroma_qp_offsets_present_flag = bits.Flag();
  pps->weighted_pred_flag = bits.Flag();
  pps->weighted_bipred_flag = bits.Flag();
  pps->transquant_bypass_enable_flag = bits.Flag();
  pps->tiles_enabled_flag = bits.Flag();
  pps->entropy_coding_sync_enabled_flag = bits.Flag();
  return bits.Ok();
}

bool read_tiles(zelvo::BitReader& bits, HEVCDEC_PPS* pps) {
  // Without tiles the picture counts as a single one, so activation needs no special case.
  pps->columns.count = pps->rows.count = 1;
  pps->uniform_spacing_flag = pps->loop_filter_across_tiles_enabled_flag = true;
  if (!pps->tiles_enabled_flag) return true;
  for (HevcTileSpacing* tiles : {&pps->columns, &pps->rows})
    if (!hevc_read_ue(bits, &tiles->count, kHevcMostCtbsASide, 1)) return false;
  pps->uniform_spacing_flag = bits.Flag();
  if (!pps->uniform_spacing_flag) {
    // Boundary 0 stays zero from the cleared set. Each further one builds on the one before, so
    // they rise strictly and no tile is empty.
    for (HevcTileSpacing* tiles : {&pps->columns, &pps->rows})
      for (int i = 1; i < tiles->count; ++i)
        if (!hevc_read_ue(bits, &tiles->boundary[i], kHevcMostCtbsASide, tiles->boundary[i - 1] + 1)) return false;
  }
  pps->loop_filter_across_tiles_enabled_flag = bits.Flag();
  return true;
}

bool read_deblocking(zelvo::BitReader& bits, HEVCDEC_PPS* pps) {
  pps->deblocking_filter_override_enabled_flag = bits.Flag();
  pps->disable_dbf = bits.Flag();
  // Disabled deblocking has no offsets in the stream; reading them would put all later fields out
  // of step.
  return pps->disable_dbf || hevc_read_deblocking_offsets(bits, &pps->beta_offset, &pps->tc_offset);
}

bool place_tiles(HevcTileSpacing* tiles, bool uniform, int ctbs) {
  // More tiles than tree blocks would leave some empty.
  if (tiles->count > ctbs) return false;
  // Rounding down spreads the remainder: 10 tree blocks in 3 columns give boundaries 3 and 6, thus
  // widths of 3, 3 and 4.
  if (uniform)
    for (int i = 1; i < tiles->count; ++i) tiles->boundary[i] = static_cast<uint16_t>(i * ctbs / tiles->count);
  tiles->boundary[tiles->count] = static_cast<uint16_t>(ctbs);
  // Explicit boundaries were read without knowing the picture's size. As they rise, checking the
  // last one covers them all.
  return tiles->boundary[tiles->count - 1] < ctbs;
}

}  // namespace

bool hevc_read_deblocking_offsets(zelvo::BitReader& bits, int* beta_offset, int* tc_offset) {
  // The stream holds half the offset, so -6 to 6 becomes -12 to 12.
  for (int* offset : {beta_offset, tc_offset}) {
    if (!hevc_read_se(bits, offset, -6, 6)) return false;
    *offset *= 2;
  }
  return true;
}

HevcStatus HEVCDEC_update_handle_pps(HevcParameterSets* sets, zelvo::BitReader& bits) {
  HEVCDEC_PPS pps = {};
  if (!read_tools(bits, &pps) || !read_tiles(bits, &pps)) return kHevcInvalid;
  pps.loop_filter_across_slices_enabled_flag = bits.Flag();
  if (bits.Flag() && !read_deblocking(bits, &pps)) return kHevcInvalid;
  pps.scaling_list_data_present_flag = bits.Flag();
  if (pps.scaling_list_data_present_flag) {
    HEVCDEC_set_default_scaling_list_data(&pps.scaling_list);
    if (HEVCDEC_read_scaling_list_data(bits, &pps.scaling_list)) return kHevcInvalid;
  }
  pps.lists_modification_present_flag = bits.Flag();
  if (!hevc_read_ue(bits, &pps.log2_parallel_merge_level, kHevcMaxLog2Ctb, 2)) return kHevcInvalid;
  pps.slice_header_extension_present_flag = bits.Flag();
  // The flags above are read without checks of their own, so a set that ends too early is caught
  // here, before it is stored.
  if (!bits.Ok()) return kHevcInvalid;
  sets->pps_list.Store(pps.pps_id, pps);
  return kHevcFine;
}

// Changes the set as well as checking it: uniform boundaries are computed anew for the given SPS,
// and the closing boundary is written in either case.
HevcStatus HEVCDEC_activate_pps(HEVCDEC_PPS* pps, const HEVCDEC_SPS& sps) {
  const bool fits = pps->pic_init_qp_minus26 >= -26 - sps.qp_bd_offset &&
                    pps->diff_cu_qp_delta_depth <= sps.log2_ctb_size - sps.log2_min_cb_size &&
                    pps->log2_parallel_merge_level <= sps.log2_ctb_size &&
                    place_tiles(&pps->columns, pps->uniform_spacing_flag, sps.ctb_width) &&
                    place_tiles(&pps->rows, pps->uniform_spacing_flag, sps.ctb_height);
  // The Main profiles have either.
  const bool tiles_and_wavefronts = pps->entropy_coding_sync_enabled_flag && pps->columns.count * pps->rows.count > 1;
  return fits && !tiles_and_wavefronts ? kHevcFine : kHevcInvalid;
}

int32_t HEVCDEC_interpret_pps(zelvo::BitReader& bits, _VEK_VIDEO_INFORMATION_STRU* info) {
  HEVCDEC_PPS pps = {};
  if (!read_tools(bits, &pps)) return kHevcInvalid;
  info->extension[1] = 0;  // frame threads serve every stream
  return kCodecOk;
}
