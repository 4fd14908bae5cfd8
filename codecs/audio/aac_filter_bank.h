#pragma once

#include "codecs/audio/aac_state.h"

namespace aac {

// Turns the coefficients of a channel into 1,024 samples, stride apart, and keeps the overlap with the next frame.
// out: null for a channel that nobody hears.
void raac_IMDCT(Channel& channel, Overlap& overlap, int16_t* out, int stride);

}  // namespace aac
