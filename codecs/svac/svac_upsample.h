#pragma once

#include "codecs/svac/svac_context.h"

// Double 8x8 samples of luma or 4x4 pairs of chroma. They read one sample before the block and two behind it.
void SVACDEC_svc_pred_luma(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* base, ptrdiff_t base_stride);
void SVACDEC_svc_pred_chroma(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* base, ptrdiff_t base_stride);

// Predicts a macroblock of the enhancement layer. False when the base layer's frame or field isn't all there.
bool svac_predict_from_base(const SVACDEC_CONTEXT& ctx, const SvacSlice& slice, int mb_x, int mb_y);
