#pragma once

#include "codecs/hevc/hevc_decoder.h"

// The prediction of motion from a block's neighbours and from the collocated picture.

// The vectors and reference indices of a merge candidate.
void HEVCDEC_luma_mv_merge_mode(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, int part_idx, int merge_idx,
                                HevcMotion* motion);
HevcMv HEVCDEC_luma_mv_mvp_mode(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, int list, int ref_idx, int mvp_flag);

// Whether the blocks of the coding unit take their candidates from the list of the whole unit. Its neighbours must then
// be kept before the first block takes their place.
inline bool hevc_shares_merge_list(const HEVCDEC_LOCAL_CONTEXT& lc) {
  return lc.ctx->pps.log2_parallel_merge_level > 2 && lc.cu.log2_size == 3 && lc.cu.part_mode != kHevc2Nx2N;
}
void HEVCDEC_keep_unit_neighbours(HEVCDEC_LOCAL_CONTEXT& lc);
