#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace zelvo {

// Those of luminance, then those of chrominance, each in zigzag order as files have them.
using JpegQuantisers = std::array<uint8_t, 128>;

// The standard's tables, scaled to a quality of 1 to 100; 50 leaves them as they are.
JpegQuantisers JpegQuantisersOf(int quality);

constexpr uint32_t kJpegHeaderSize = 618;

// All that stands in front of the scan data of a baseline 4:2:0 image with the standard's codes.
void WriteJpegHeader(std::span<uint8_t, kJpegHeaderSize> header, uint16_t width, uint16_t height,
                     std::span<const uint8_t, 128> quantisers);

}  // namespace zelvo
