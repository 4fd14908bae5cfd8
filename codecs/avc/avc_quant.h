#pragma once

#include "codecs/avc/avc_types.h"

// Reads the scaling lists of a parameter set behind its matrix-present flag. The first six are 4x4, the rest 8x8.
// Set: AVCDEC_SPS or AVCDEC_PPS.
template <class Set>
void AVCDEC_decode_scaling_mtx(zelvo::BitReader& reader, Set& set, int lists);
