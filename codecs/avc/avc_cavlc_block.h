#pragma once

#include <algorithm>
#include <bit>

#include "codecs/avc/avc_cavlc_tables.h"
#include "codecs/avc/avc_types.h"

// One block of CAVLC levels. Everything here is local to the file that includes it.

namespace {

enum TokenTable : uint8_t { kToken0, kToken2, kToken4, kToken8, kTokenDc };

// The code table for a block by the sum of its neighbours' counts; unavailable ones count kNzUnavailable.
struct TokenTables {
  TokenTable by_sum[2 * kNzUnavailable + 1];
  constexpr TokenTables() : by_sum() {
    for (int sum = 0; sum <= 2 * kNzUnavailable; ++sum) {
      const int count = sum < kNzUnavailable ? (sum + 1) / 2 : sum % kNzUnavailable;
      by_sum[sum] = count < 2 ? kToken0 : count < 4 ? kToken2 : count < 8 ? kToken4 : kToken8;
    }
  }
};
constexpr TokenTables kTokenTables;

// The stream's next bits in a register.
class Window {
 public:
  explicit Window(zelvo::BitReader& reader) : reader_(reader), bits_(reader.Window()) {}
  ~Window() { reader_.Skip(taken_); }
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  // Makes sure of so many bits, 57 at most.
  void Need(unsigned count) {
    if (taken_ + count <= 57) return;
    reader_.Skip(taken_);
    taken_ = 0;
    bits_ = reader_.Window();
  }
  unsigned Zeros() const { return static_cast<unsigned>(std::countl_zero(bits_)); }
  unsigned Peek(unsigned count) const { return static_cast<unsigned>(bits_ >> (64 - count)); }
  void Skip(unsigned count) {
    bits_ <<= count;
    taken_ += count;
  }
  unsigned Read(unsigned count) {
    // In two steps, so that no bits at all can be read too.
    const auto value = static_cast<unsigned>(bits_ >> 1 >> (63 - count));
    Skip(count);
    return value;
  }

 private:
  zelvo::BitReader& reader_;
  uint64_t bits_;
  unsigned taken_ = 0;
};

// Zeros before a level's first 1 in any stream whose levels fit 16 bits.
constexpr unsigned kLongestPrefix = 18;
constexpr unsigned kLongestLevel = 2 * kLongestPrefix - 2;

// suffix_length grows with the levels. first: the level behind fewer than three trailing ones, whose size is above 1.
// False: no such level.
template <bool CAPPED>
[[gnu::always_inline]] inline bool read_level(Window& window, unsigned& suffix_length, bool first, int16_t& level) {
  const unsigned prefix = CAPPED ? std::min(window.Zeros(), 15u) : window.Zeros();
  unsigned code;
  if (prefix < 14 || (prefix == 14 && suffix_length > 0)) [[likely]] {
    window.Skip(prefix + 1);
    code = (prefix << suffix_length) + window.Read(suffix_length);
  } else if (prefix == 14) {
    window.Skip(prefix + 1);
    code = prefix + window.Read(4);
  } else if (prefix <= kLongestPrefix) {
    window.Skip(prefix + 1);
    code = (15u << suffix_length) + window.Read(prefix - 3);
    if (suffix_length == 0) code += 15;
    if (prefix > 15) code += (1u << (prefix - 3)) - 4096;
  } else {
    return false;
  }
  if (first) code += 2;
  const int size = static_cast<int>(code / 2 + 1);
  const int negative = -static_cast<int>(code & 1);
  level = static_cast<int16_t>((size ^ negative) - negative);
  if (suffix_length == 0) suffix_length = 1;
  if (size > 3 << (suffix_length - 1) && suffix_length < 6) ++suffix_length;
  return true;
}

// One block of at most MAX levels into the places that scan names. Answers how many there are, -1 for a damaged one.
// CAPPED: as in the private profile, where more zeros than the longest prefix or run has count as that one.
template <int MAX, bool CAPPED = false>
[[gnu::always_inline]] inline int AVCDEC_cavld_cof4x4(zelvo::BitReader& reader, TokenTable table, const uint8_t* scan,
                                                      int16_t* levels) {
  Window window(reader);
  unsigned total, ones;
  if (MAX > 4 && table == kToken8) {
    const unsigned code = window.Read(6);
    total = code == 3 ? 0 : (code >> 2) + 1;
    ones = code == 3 ? 0 : code & 3;
    if (ones > total) return -1;
  } else {
    unsigned token;
    if constexpr (MAX == 4) {
      token = kAvcCavlc.coeff_token_dc[window.Peek(8)];
    } else {
      const unsigned zeros = window.Zeros();
      if (zeros > 15) return -1;
      token = kAvcCavlc.coeff_token[table][zeros][window.Peek(zeros + 4) & 7];
    }
    if (token == 0) return -1;
    window.Skip(token >> 8);
    total = token >> 2 & 63;
    ones = token & 3;
  }
  if (total == 0) return 0;
  if (total > MAX) return -1;

  int16_t level[16];
  for (unsigned i = 0; i < 3; ++i) level[i] = static_cast<int16_t>(1 - 2 * static_cast<int>(window.Peek(i + 1) & 1));
  window.Skip(ones);
  if (total > ones) {
    unsigned suffix_length = total > 10 && ones < 3;
    for (unsigned i = ones; i < total; ++i) {
      window.Need(kLongestLevel);
      if (!read_level<CAPPED>(window, suffix_length, i == ones && ones < 3, level[i])) return -1;
    }
  }

  // total_zeros has up to 9 bits, and all run_before together up to 31.
  window.Need(40);
  unsigned left = 0;
  if (total < MAX) {
    unsigned zeros;
    if constexpr (MAX == 4) {
      zeros = kAvcCavlc.total_zeros_dc[total - 1][window.Peek(3)];
    } else {
      // A code of zeros alone may be followed by more of them.
      const unsigned row = std::min(window.Zeros(), 9u);
      zeros = kAvcCavlc.total_zeros[total - 1][row][window.Peek(row + 3) & 3];
    }
    if (zeros == 0) return -1;
    window.Skip(zeros & 15);
    left = zeros >> 4;
    if (total + left > MAX) return -1;
  }
  const uint8_t* place = scan + total + left - 1;
  levels[*place] = level[0];
  unsigned i = 1;
  for (; i < total && left > 0; ++i) {
    const unsigned entry = kAvcCavlc.run_before[left < 7 ? left - 1 : 6][window.Peek(3)];
    const unsigned run = entry != 0 ? entry >> 4 : (CAPPED ? std::min(window.Zeros(), 10u) : window.Zeros()) + 4;
    if (run > left) return -1;
    window.Skip(entry != 0 ? entry & 15 : run - 3);
    left -= run;
    place -= run + 1;
    levels[*place] = level[i];
  }
  for (; i < total; ++i) levels[*--place] = level[i];
  return static_cast<int>(total);
}

}  // namespace
