/*
 * Builds bit streams for tests from readable pieces, Exp-Golomb codes among them, and packs them
 * into bytes.
 */
#pragma once

#include <bit>
#include <cstdint>
#include <string>

#include "tests/writers/ByteString.h"

// Streams as text of 0 and 1; spaces are for the eye.

inline std::string Fixed(uint64_t value, int count) {
  std::string bits;
  while (count-- > 0) bits += value >> count & 1 ? '1' : '0';
  return bits;
}

// For 3 the value 4 is written, 100, behind two zeros: 00100.
inline std::string Ue(uint64_t value) {
  const int length = static_cast<int>(std::bit_width(value + 1));
  return Fixed(0, length - 1) + Fixed(value + 1, length);
}

// 1, -1, 2, -2 become 1, 2, 3, 4.
inline std::string Se(int64_t value) {
  return Ue(static_cast<uint64_t>(value > 0 ? 2 * value - 1 : -2 * value));
}

inline std::string Times(int count, const std::string& bits) {
  std::string all;
  while (count-- > 0) all += bits;
  return all;
}

// Filled up with zeros.
inline writers::ByteString BytesOf(std::string bits) {
  std::erase(bits, ' ');
  writers::ByteString bytes((bits.size() + 7) / 8);
  // The first bit is the highest of its byte.
  for (size_t i = 0; i < bits.size(); ++i) bytes[i / 8] |= static_cast<uint8_t>((bits[i] - '0') << (7 - i % 8));
  return bytes;
}
