/*
 * Builds test records bit by bit; the calls can be chained, and fields may start and end inside a
 * byte.
 */
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "common/IntelReader.h"

// Bits as a camera writes them, from the highest of a byte to the lowest.
class BitString {
 public:
  BitString& Put(uint32_t value, unsigned count) {
    while (count-- > 0) {
      if (used_ % 8 == 0) bytes_.push_back(0);
      // The first bit goes to position 7: Put(5, 4) on an empty string gives 0x50.
      bytes_.back() = static_cast<uint8_t>(bytes_.back() | (value >> count & 1) << (7 - used_ % 8));
      ++used_;
    }
    return *this;
  }
  BitString& Bytes(std::initializer_list<uint8_t> bytes) {
    for (const uint8_t byte : bytes) Put(byte, 8);
    return *this;
  }
  // An Exp-Golomb code.
  BitString& Ue(uint32_t value) {
    // For 10 it writes 11, which is 1011, behind three zeros: 0001011.
    const auto length = static_cast<unsigned>(std::bit_width(value + 1));
    return Put(0, length - 1).Put(value + 1, length);
  }
  BitString& Align() { return used_ % 8 ? Put(0, 8 - used_ % 8) : *this; }

  INTEL_RECORD Record() const { return {bytes_.data(), static_cast<uint32_t>(bytes_.size())}; }
  std::vector<uint8_t>& Data() { return bytes_; }

 private:
  std::vector<uint8_t> bytes_;
  unsigned used_ = 0;
};
