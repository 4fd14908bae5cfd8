/*
 * Builds scan orders as tables of positions, usable at compile time. Entries past size * size stay
 * at 0, 0, so callers take only the first part.
 */
#pragma once

#include <array>
#include <cstdint>

enum HevcScan : int { kHevcDiagonalScan, kHevcHorizontalScan, kHevcVerticalScan };

struct HevcScanPosition {
  uint8_t x;
  uint8_t y;
};

// The places of a square of up to 8 x 8 in the order of a scan.
constexpr std::array<HevcScanPosition, 64> hevc_scan_order(HevcScan scan, int size) {
  std::array<HevcScanPosition, 64> order{};
  size_t count = 0;
  const auto add = [&](int x, int y) { order[count++] = {static_cast<uint8_t>(x), static_cast<uint8_t>(y)}; };
  if (scan == kHevcDiagonalScan) {
    // Each sum is one diagonal, walked from bottom left to top right. With size 4, sum 4 keeps x
    // from 1 to 3.
    for (int sum = 0; sum < 2 * size - 1; ++sum)
      for (int x = 0; x <= sum; ++x)
        if (x < size && sum - x < size) add(x, sum - x);
  } else {
    for (int line = 0; line < size; ++line)
      for (int i = 0; i < size; ++i) scan == kHevcHorizontalScan ? add(i, line) : add(line, i);
  }
  return order;
}
