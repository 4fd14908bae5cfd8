#pragma once

#include <cstdint>
#include <span>

namespace g722 {

constexpr int kRegions = 14;
constexpr int kRegionSize = 20;
constexpr int kFrame = 320;  // samples, and coefficients

// Noise in place of what was not sent.
class Noise {
 public:
  int16_t get_rand();

 private:
  int16_t seeds_[4] = {1, 1, 1, 1};
};

// Reads the coefficients of one frame, 16-bit words with the low byte first. Returns how far they are shifted up.
int decoder(std::span<const uint8_t> frame, Noise& noise, int16_t (&coefficients)[kFrame]);

}  // namespace g722
