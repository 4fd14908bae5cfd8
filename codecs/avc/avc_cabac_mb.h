#pragma once

#include "codecs/avc/avc_types.h"

// Reads the levels of the macroblock's coded blocks into coef_buf and dc_buf, their counts into nz_cache and which DC
// blocks have levels into cbp_flags. 0: damaged.
int32_t AVCDEC_cabad_residual(AVCDEC_CONTEXT* ctx);
