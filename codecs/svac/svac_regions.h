#pragma once

#include "codecs/svac/svac_context.h"

// Regions of interest are rectangles of base-layer macroblocks, numbered from 1; a later one covers an earlier one.

// Whether they lie in the picture and, in a field picture, can be halved.
bool svac_regions_valid(const SvacSlice& slice);

// The region of each macroblock in a row of the slice's frame or field, valid until the next call.
const uint8_t* svac_region_row(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, int mb_y);

// At the end of a slice: fills in a background that isn't coded, once all regions stand. False when its source is
// unusable.
bool svac_fill_background(SVACDEC_CONTEXT& ctx, const SvacSlice& slice);
