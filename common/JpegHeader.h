#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace zelvo {

// Those of luminance, then those of chrominance, each in zigzag order as files have them.
using JpegQuantisers = std::array<uint8_t, 128>;

// The standard's tables, scaled to a quality of 1 to 100; 50 leaves them as they are.
JpegQuantisers JpegQuantisersOf(int quality);

struct JpegFormat {
  uint16_t width;
  uint16_t height;
  uint8_t luma_factors = 0x22;    // of luminance, across and down: 4:2:0
  uint16_t restart_interval = 0;  // MCUs
};

constexpr uint32_t kJpegHeaderSize = 618;  // 624 with a restart interval

// All that stands in front of the scan data of a baseline image with the standard's codes. Answers its length.
uint32_t WriteJpegHeader(std::span<uint8_t> header, const JpegFormat& format, std::span<const uint8_t, 128> quantisers);

}  // namespace zelvo
