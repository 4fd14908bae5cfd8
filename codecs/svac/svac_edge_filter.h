/*
 * Declares the portable edge filters, which also serve the lane versions when limits are too large
 * for bytes.
 */
#pragma once

#include "codecs/svac/svac_kernels.h"

/* edge is the first sample past the edge; up to four samples before it are read as well. */
void SVACDEC_filter_lv_c(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                         int bs_second);
void SVACDEC_filter_lh_c(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                         int bs_second);
void SVACDEC_filter_cv_c(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                         int bs_second);
void SVACDEC_filter_ch_c(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first,
                         int bs_second);
