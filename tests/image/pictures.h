#pragma once

#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

using Bytes = std::vector<uint8_t>;

inline Bytes RandomBytes(size_t size, unsigned seed, int low = 0, int high = 255) {
  std::mt19937 random(seed);
  std::uniform_int_distribution<int> sample(low, high);
  Bytes bytes(size);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(sample(random));
  return bytes;
}

// Waves of all directions with a little noise: like a photograph, every frequency in it and most energy in the low.
inline Bytes SmoothPlane(uint32_t width, uint32_t height, double scale) {
  Bytes noise = RandomBytes(size_t{width} * height, width, 0, 12);
  Bytes plane(noise.size());
  for (uint32_t y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x) {
      const double value =
          128 + 60 * std::sin(x * scale) * std::cos(y * scale * 0.7) + 40 * std::sin((x + 2 * y) * 0.31);
      plane[size_t{y} * width + x] = static_cast<uint8_t>(value + noise[size_t{y} * width + x] - 6);
    }
  }
  return plane;
}
