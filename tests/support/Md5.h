/*
 * Computes the MD5 sum of data that is in memory as a whole. The full 64-byte blocks are digested
 * in place, then a padded copy of the rest, both into the same state, which is printed as hex
 * digits at the end.
 */
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <vector>

#include "common/ByteReader.h"

// RFC 1321, as md5sum prints it.
inline std::string Md5(std::span<const uint8_t> data) {
  static const std::vector<uint32_t> sines = [] {
    std::vector<uint32_t> all;
    for (int i = 1; i <= 64; ++i) all.push_back(static_cast<uint32_t>(std::abs(std::sin(i)) * 4294967296.0));
    return all;
  }();
  uint32_t state[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
  const auto digest = [&](std::span<const uint8_t> blocks) {
    constexpr int kTurns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    for (zelvo::ByteReader in(blocks); in.Left() > 0;) {
      uint32_t words[16];
      for (uint32_t& word : words) word = in.U32Le();
      // Copies, so state keeps the old values that the results are added to.
      auto [a, b, c, d] = state;
      for (int i = 0; i < 64; ++i) {
        const uint32_t mixed = i < 16   ? ((b & c) | (~b & d)) + words[i]
                               : i < 32 ? ((d & b) | (~d & c)) + words[(5 * i + 1) % 16]
                               : i < 48 ? (b ^ c ^ d) + words[(3 * i + 5) % 16]
                                        : (c ^ (b | ~d)) + words[7 * i % 16];
        const uint32_t next = b + std::rotl(a + mixed + sines[i], kTurns[i / 16][i % 4]);
        a = d, d = c, c = b, b = next;
      }
      state[0] += a, state[1] += b, state[2] += c, state[3] += d;
    }
  };
  const size_t whole = data.size() / 64 * 64;
  digest(data.first(whole));
  std::vector<uint8_t> rest(data.begin() + static_cast<ptrdiff_t>(whole), data.end());
  rest.push_back(0x80);
  // The 0x80 and 8 bytes of length must fit: a rest of 55 bytes takes one block, one of 56 takes
  // two.
  rest.resize(rest.size() <= 56 ? 64 : 128);
  zelvo::ByteWriter(std::span(rest).last(8)).U64Le(uint64_t{8} * data.size());
  digest(rest);
  char text[33];
  // Lowest byte first: 0x67452301 would print as 01234567.
  for (int i = 0; i < 16; ++i) std::snprintf(text + 2 * i, 3, "%02x", state[i / 4] >> (i % 4 * 8) & 0xFF);
  return text;
}
