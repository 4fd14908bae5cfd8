#pragma once

#include <cstdint>

namespace zelvo {

// The header that an AAC frame needs outside its container.
constexpr uint32_t kAdtsHeaderSize = 7;

enum class AdtsVersion : uint8_t { kMpeg4 = 0xF1, kMpeg2 = 0xF9 };

// index: of the sampling frequency; frame_length: without the header.
void WriteAdtsHeader(uint8_t* out, AdtsVersion version, uint32_t index, uint32_t channels, uint32_t frame_length);

// Of an index into the table of AAC sampling frequencies, 0 for one that has none.
uint32_t AacSampleRate(uint32_t index);
// A rate that isn't in the table counts as 16,000 Hz.
uint32_t AacSampleRateIndex(uint32_t rate);

}  // namespace zelvo
