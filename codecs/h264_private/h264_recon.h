/*
 * Adds the inverse-transformed luma residual to the prediction at luma, one coded 8x8 quadrant at
 * a time.
 */
#pragma once

#include <bit>

#include "codecs/avc/avc_residual.h"
#include "codecs/h264_private/h264_decoder.h"

// The residual of those quadrants that the coded pattern names.
inline void H264_add_luma_residual(H264DEC_INSTANCE& d, uint8_t* luma) {
  // Each round clears the lowest set bit: a cbp of 5 gives q 0, then 2.
  for (unsigned coded = d.cbp & 15; coded != 0; coded &= coded - 1) {
    const int q = std::countr_zero(coded);
    uint8_t* const at = luma + avc::quadrant_samples(q, d.stride);
    if (d.flags & kH264FlagTransform8x8) {
      d.kernels.H264_luma_idct8x8(at, d.coef + 64 * q, d.luma_scale, d.stride);
    } else {
      d.kernels.H264_luma_idct_inter8x8(at, d.coef + avc::quadrant_levels(q), d.luma_scale, d.stride);
    }
  }
}
