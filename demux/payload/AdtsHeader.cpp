/*
 * Builds the seven-byte ADTS header in front of a raw AAC frame and converts between sampling
 * rates and their table indices.
 */
#include "demux/payload/AdtsHeader.h"

#include <algorithm>
#include <iterator>

namespace zelvo {

namespace {
constexpr uint32_t kSampleRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                     22050, 16000, 12000, 11025, 8000,  7350};
}  // namespace

void WriteAdtsHeader(uint8_t* out, AdtsVersion version, uint32_t index, uint32_t channels, uint32_t frame_length) {
  // The length field counts the header too and has 13 bits, spread over three bytes: a frame of
  // 200 bytes gives 207, written as 0, 25 and 7.
  const uint32_t length = (frame_length + kAdtsHeaderSize) & 0x1FFF;
  constexpr uint32_t kLowComplexity = 1;
  out[0] = 0xFF;
  out[1] = static_cast<uint8_t>(version);
  out[2] = static_cast<uint8_t>(kLowComplexity << 6 | (index & 15) << 2 | (channels >> 2 & 1));
  out[3] = static_cast<uint8_t>((channels & 3) << 6 | length >> 11);
  out[4] = static_cast<uint8_t>(length >> 3);
  // The low five bits here and the top six of the next byte are the buffer fullness, all ones for
  // a variable rate.
  out[5] = static_cast<uint8_t>((length & 7) << 5 | 0x1F);
  out[6] = 0xFC;
}

uint32_t AacSampleRate(uint32_t index) {
  // Indices 13 to 15 fit the four-bit field but have no rate here.
  return index < std::size(kSampleRates) ? kSampleRates[index] : 0;
}

uint32_t AacSampleRateIndex(uint32_t rate) {
  constexpr uint32_t kIndexOf16000 = 8;
  const auto* found = std::find(std::begin(kSampleRates), std::end(kSampleRates), rate);
  return found == std::end(kSampleRates) ? kIndexOf16000 : static_cast<uint32_t>(found - kSampleRates);
}

}  // namespace zelvo
