#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

// An encoder that marks its streams hides a record in parities: four bits in every 15 values, as the syndrome of a
// Hamming code, so that at most one value has to change.

namespace watermark {

constexpr int32_t kHead = 6;  // magic and length of the payload

// XOR of the places (1 to 15) whose bits are set.
inline uint8_t syndrome(uint32_t bits) {
  uint8_t h = 0;
  for (int j = 0; j < 4; ++j) {
    constexpr uint32_t places[4] = {0xAAAA, 0xCCCC, 0xF0F0, 0xFF00};
    h |= static_cast<uint8_t>((std::popcount(bits & places[j]) & 1) << j);
  }
  return h;
}

// A full buffer keeps its last byte for whatever still comes.
inline void collect(uint8_t* buffer, int32_t size, int32_t* count, uint8_t value) {
  const int32_t at = std::min(*count, size - 1);
  buffer[at] = value;
  *count = at + 1;
}

// The four bytes in the AC levels of a macroblock's eight 4x4 chroma blocks.
inline void collect_chroma(uint8_t* buffer, int32_t size, int32_t* count, const int16_t* levels) {
  for (int pair = 0; pair < 4; ++pair) {
    uint8_t value = 0;
    for (int block = 0; block < 2; ++block, levels += 16) {
      uint8_t places = 0;
      for (int i = 1; i < 16; ++i) places ^= static_cast<uint8_t>(-(levels[i] & 1) & i);
      value |= static_cast<uint8_t>(places << (4 * block));
    }
    collect(buffer, size, count, value);
  }
}

// The record at the start of a buffer: its length with the head; 0 when it is not whole, -1 when there is none.
inline int32_t record_length(const uint8_t* buffer, int32_t count) {
  if (count < 4 || (std::memcmp(buffer, "ZWMI", 4) != 0 && std::memcmp(buffer, "UWMI", 4) != 0)) return -1;
  if (count < kHead) return 0;
  const int32_t length = kHead + (buffer[4] | buffer[5] << 8);
  return length <= count ? length : 0;
}

}  // namespace watermark
