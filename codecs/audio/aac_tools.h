#pragma once

#include "codecs/audio/aac_state.h"

namespace aac {

// In this order, between dequantisation and the filter bank.
void raac_StereoProcess(uint32_t rate_index, Element& element);
// state: of the noise generator, which goes on from frame to frame.
void raac_PNS(uint32_t rate_index, Element& element, int channel, uint32_t& state);
void raac_TNSFilter(uint32_t rate_index, Channel& channel);

}  // namespace aac
