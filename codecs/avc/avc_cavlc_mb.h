#pragma once

#include "codecs/avc/avc_types.h"

// Reads the levels of the macroblock's coded blocks into coef_buf and dc_buf and their counts into nz_cache. 0:
// damaged.
int32_t AVCDEC_cavld_block_residual(AVCDEC_CONTEXT* ctx);
