#pragma once

#include <cstdint>

#include "codecs/avc/avc_types.h"

// How the files of the syntax side call each other.

// --- NAL units and parameter sets: avc_params.cpp

// Finds the first NAL unit. Answers its length from its start code on, 0 when there is none.
uint32_t AVCDEC_get_one_nalu(const uint8_t* data, uint32_t length, uint32_t* start, uint32_t* type);
// Removes the emulation prevention bytes in place and answers how many there were.
uint32_t AVCDEC_ebsp_to_rbsp(uint8_t* data, uint32_t length);
// Starts the reader behind the NAL header; data and length: the unit without start code, emulation bytes removed.
void AVCDEC_init_bitstream(AVCDEC_BITSTREAM* bits, const uint8_t* data, uint32_t length);

// Store the set that ctx->bits holds in ctx->params.
void AVCDEC_update_handle_sps(AVCDEC_CONTEXT* ctx);
void AVCDEC_update_handle_pps(AVCDEC_CONTEXT* ctx);
const AVCDEC_SPS* AVCDEC_find_sps(const AVCDEC_PARAMETER_SETS* sets, uint32_t id);
const AVCDEC_PPS* AVCDEC_find_pps(const AVCDEC_PARAMETER_SETS* sets, uint32_t id);
// Makes the two sets the slice's own: cur_sps, cur_pps, scaling_on and, with scaling lists, the level scales.
void AVCDEC_activate_sets(AVCDEC_CONTEXT* ctx, const AVCDEC_SPS* sps, const AVCDEC_PPS* pps);
// AVC_InterpretSPS behind its null checks; the data stays as it is.
int32_t AVCDEC_interpret_sps(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);

// Adds mb_qp_delta to slice_qp and brings along all that depends on it; delta 0 at the start of a slice.
void AVCDEC_update_qp(AVCDEC_CONTEXT* ctx, int32_t delta);

// --- Macroblocks. Each reads the syntax of the macroblock at ctx->cur_mb, whose neighbours' cells are set up, into the
// caches, the record and coef_buf.

// CAVLC: avc_cavlc.cpp. 1: read (a skipped macroblock too), 0: damaged.
int32_t AVCDEC_read_one_mb_cavld(AVCDEC_CONTEXT* ctx);
// CABAC: avc_cabac.cpp. 1: skipped, 0: coded, -1: damaged.
int32_t AVCDEC_read_one_mb_cabad(AVCDEC_CONTEXT* ctx);
// Start of a slice's data: the context states from slice_type, slice_qp and cabac_init_idc, and the engine on the next
// whole byte of ctx->bits. 0: no slice can start with these bits.
int32_t AVCDEC_init_cabad_context(AVCDEC_CONTEXT* ctx);
// end_of_slice_flag.
int32_t AVCDEC_cabad_decode_terminal(AVCDEC_CABAC* cabac);

// --- Watermark: avc_watermark.cpp; called in I slices while watermark_on is set.

void AVCDEC_get_watermark_intrapred(AVCDEC_CONTEXT* ctx);  // every intra NxN macroblock, from ipred_cache
void AVCDEC_get_watermark_chromaAC(AVCDEC_CONTEXT* ctx);   // every macroblock but PCM, from coef_buf
