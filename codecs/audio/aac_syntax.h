#pragma once

#include "codecs/audio/aac_state.h"
#include "common/BitReader.h"

namespace aac {

// Each answers a Result. Whoever reads past the end learns so from the reader.

// A channel pair's common part.
uint32_t ReadPair(zelvo::BitReader& in, uint32_t rate_index, Element& element);
// One channel of an element, up to its dequantised coefficients.
uint32_t raac_DecodeNoiselessData(zelvo::BitReader& in, uint32_t rate_index, Element& element, int channel);

// In aac_spectrum.cpp
int32_t raac_DecodeHuffmanScalar(zelvo::BitReader& in, const RaacHuffInfo& book);
uint32_t DecodeSpectrum(zelvo::BitReader& in, uint32_t rate_index, Channel& channel);
void raac_Dequantize(uint32_t rate_index, Channel& channel);

}  // namespace aac
