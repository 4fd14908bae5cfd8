#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>
#include <string_view>

// Variable-length codes, turned into look-up tables by the compiler:
//
//   inline constexpr vlc::Code kSizes[] = {{"1", 0}, {"01", 1}, {"0010 1", 2}};
//   const int size = vlc::Table<kSizes, 5>::Read(bits);
namespace vlc {

// What bits that are no code read as. They are not taken.
inline constexpr int kInvalid = INT16_MIN;

struct Code {
  uint32_t bits = 0;
  int length = 0;
  int value = 0;  // of 16 bits with sign

  constexpr Code() = default;
  constexpr Code(uint32_t its_bits, int its_length, int meaning) : bits(its_bits), length(its_length), value(meaning) {}
  // As the standards print it; blanks are passed over.
  constexpr Code(std::string_view digits, int meaning) : value(meaning) {
    for (const char digit : digits) {
      if (digit == ' ') continue;
      bits = bits << 1 | (digit == '1');
      ++length;
    }
  }
};

struct Entry {
  int16_t value = kInvalid;
  int16_t length = 0;  // below 0: that many more bits select an entry from number value on
};

// Not constexpr: a table that would call it doesn't compile.
void OneCodeBeginsAnother();

// CODES is a constant array of Code; empty ones are left out. Those of up to ROOT_BITS take one look-up, others two.
template <const auto& CODES, int ROOT_BITS>
class Table {
 public:
  // The value and the whole length of the code in the highest places of the window.
  [[gnu::always_inline]] static Entry Find(uint64_t window) {
    Entry entry = kEntries[window >> (64 - ROOT_BITS)];
    if constexpr (kSize > kRootSize) {
      if (entry.length < 0) [[unlikely]] {
        entry = kEntries[static_cast<size_t>(entry.value) + (window << ROOT_BITS >> (64 + entry.length))];
      }
    }
    return entry;
  }

  // From a BitWindow that holds enough, or a BitReader.
  template <class Bits>
  [[gnu::always_inline]] static int Read(Bits& bits) {
    const Entry entry = Find(bits.Window());
    bits.Skip(static_cast<unsigned>(entry.length));
    return entry.value;
  }

 private:
  static constexpr size_t kRootSize = size_t{1} << ROOT_BITS;

  // How far the longest code that begins with each root reaches beyond it.
  static constexpr auto kMoreBits = [] {
    std::array<int, kRootSize> more = {};
    for (const Code& code : CODES) {
      const int beyond = code.length - ROOT_BITS;
      if (beyond > 0) more[code.bits >> beyond] = std::max(more[code.bits >> beyond], beyond);
    }
    return more;
  }();

  static constexpr size_t kSize = [] {
    size_t size = kRootSize;
    for (const int more : kMoreBits) size += more ? size_t{1} << more : 0;
    return size;
  }();
  static_assert(kSize <= INT16_MAX);

  static constexpr auto kEntries = [] {
    std::array<Entry, kSize> entries = {};
    size_t used = kRootSize;
    for (size_t root = 0; root < kRootSize; ++root) {
      if (!kMoreBits[root]) continue;
      entries[root] = {static_cast<int16_t>(used), static_cast<int16_t>(-kMoreBits[root])};
      used += size_t{1} << kMoreBits[root];
    }
    for (const Code& code : CODES) {
      if (code.length == 0) continue;
      const int beyond = code.length - ROOT_BITS;
      int spare = -beyond;
      size_t first = 0;
      if (beyond <= 0) {
        first = size_t{code.bits} << spare;
      } else {
        const Entry link = entries[code.bits >> beyond];
        spare -= link.length;
        first = static_cast<size_t>(link.value) + ((code.bits & ((1u << beyond) - 1)) << spare);
      }
      for (size_t i = first; i < first + (size_t{1} << spare); ++i) {
        if (entries[i].length != 0) OneCodeBeginsAnother();
        entries[i] = {static_cast<int16_t>(code.value), static_cast<int16_t>(code.length)};
      }
    }
    return entries;
  }();
};

}  // namespace vlc
