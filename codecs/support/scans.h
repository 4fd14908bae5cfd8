#pragma once

#include <array>
#include <cstdint>

#include "common/JpegTables.h"

// The orders in which JPEG, MPEG-2 and MPEG-4 send the coefficients of an 8x8 block.
namespace scans {

// The raster index of each coefficient.
using Scan = std::array<uint8_t, 64>;

inline constexpr Scan kZigzag = [] {
  Scan scan = {};
  for (uint8_t i = 0; i < 64; ++i) scan[std_zigzag_position[i]] = i;
  return scan;
}();

// clang-format off
inline constexpr Scan kAlternateVertical = {
     0,  8, 16, 24,  1,  9,  2, 10, 17, 25, 32, 40, 48, 56, 57, 49,
    41, 33, 26, 18,  3, 11,  4, 12, 19, 27, 34, 42, 50, 58, 35, 43,
    51, 59, 20, 28,  5, 13,  6, 14, 21, 29, 36, 44, 52, 60, 37, 45,
    53, 61, 22, 30,  7, 15, 23, 31, 38, 46, 54, 62, 39, 47, 55, 63,
};
// clang-format on

inline constexpr Scan kAlternateHorizontal = [] {
  Scan scan = kAlternateVertical;
  for (uint8_t& at : scan) at = static_cast<uint8_t>(at % 8 * 8 + at / 8);
  return scan;
}();

}  // namespace scans
