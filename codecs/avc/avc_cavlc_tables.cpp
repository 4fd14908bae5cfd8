/*
 * Builds the lookup tables for residual codes at compile time. The codes stand here as strings of
 * bits, and make_tables enters each one at every index that a reader can form from the bits that
 * begin with it, so one access gives both value and length. Long codes with many leading zeros are
 * indexed by the count of zeros and a few bits behind the first 1, which keeps the tables small;
 * short ones by the next bits directly. Codes that collide or don't fit stop the build.
 */
#include "codecs/avc/avc_cavlc_tables.h"

#include <string_view>

namespace {

// coeff_token by TotalCoeff and TrailingOnes, for nC 0 and 1; 2 and 3; 4 to 7; chroma DC.
constexpr const char* kToken0[17][4] = {
    {"1", "", "", ""},
    {"000101", "01", "", ""},
    {"00000111", "000100", "001", ""},
    {"000000111", "00000110", "0000101", "00011"},
    {"0000000111", "000000110", "00000101", "000011"},
    {"00000000111", "0000000110", "000000101", "0000100"},
    {"0000000001111", "00000000110", "0000000101", "00000100"},
    {"0000000001011", "0000000001110", "00000000101", "000000100"},
    {"0000000001000", "0000000001010", "0000000001101", "0000000100"},
    {"00000000001111", "00000000001110", "0000000001001", "00000000100"},
    {"00000000001011", "00000000001010", "00000000001101", "0000000001100"},
    {"000000000001111", "000000000001110", "00000000001001", "00000000001100"},
    {"000000000001011", "000000000001010", "000000000001101", "00000000001000"},
    {"0000000000001111", "000000000000001", "000000000001001", "000000000001100"},
    {"0000000000001011", "0000000000001110", "0000000000001101", "000000000001000"},
    {"0000000000000111", "0000000000001010", "0000000000001001", "0000000000001100"},
    {"0000000000000100", "0000000000000110", "0000000000000101", "0000000000001000"},
};

// As in kToken0 and kToken4, no code has more than three bits behind its first 1. That is what the
// eight places of a coeff_token row can tell apart.
constexpr const char* kToken2[17][4] = {
    {"11", "", "", ""},
    {"001011", "10", "", ""},
    {"000111", "00111", "011", ""},
    {"0000111", "001010", "001001", "0101"},
    {"00000111", "000110", "000101", "0100"},
    {"00000100", "0000110", "0000101", "00110"},
    {"000000111", "00000110", "00000101", "001000"},
    {"00000001111", "000000110", "000000101", "000100"},
    {"00000001011", "00000001110", "00000001101", "0000100"},
    {"000000001111", "00000001010", "00000001001", "000000100"},
    {"000000001011", "000000001110", "000000001101", "00000001100"},
    {"000000001000", "000000001010", "000000001001", "00000001000"},
    {"0000000001111", "0000000001110", "0000000001101", "000000001100"},
    {"0000000001011", "0000000001010", "0000000001001", "0000000001100"},
    {"0000000000111", "00000000001011", "0000000000110", "0000000001000"},
    {"00000000001001", "00000000001000", "00000000001010", "0000000000001"},
    {"00000000000111", "00000000000110", "00000000000101", "00000000000100"},
};

constexpr const char* kToken4[17][4] = {
    {"1111", "", "", ""},
    {"001111", "1110", "", ""},
    {"001011", "01111", "1101", ""},
    {"001000", "01100", "01110", "1100"},
    {"0001111", "01010", "01011", "1011"},
    {"0001011", "01000", "01001", "1010"},
    {"0001001", "001110", "001101", "1001"},
    {"0001000", "001010", "001001", "1000"},
    {"00001111", "0001110", "0001101", "01101"},
    {"00001011", "00001110", "0001010", "001100"},
    {"000001111", "00001010", "00001101", "0001100"},
    {"000001011", "000001110", "00001001", "00001100"},
    {"000001000", "000001010", "000001101", "00001000"},
    {"0000001101", "000000111", "000001001", "000001100"},
    {"0000001001", "0000001100", "0000001011", "0000001010"},
    {"0000000101", "0000001000", "0000000111", "0000000110"},
    {"0000000001", "0000000100", "0000000011", "0000000010"},
};

// A chroma DC block has four levels at most, hence five rows. No code is longer than eight bits,
// so the next eight bits index the table directly.
constexpr const char* kTokenDc[5][4] = {
    {"01", "", "", ""},
    {"000111", "1", "", ""},
    {"000100", "000110", "001", ""},
    {"000011", "0000011", "0000010", "000101"},
    {"000010", "00000011", "00000010", "0000000"},
};

// total_zeros by TotalCoeff - 1; then for chroma DC.
constexpr const char* kTotalZeros[15][16] = {
    {"1", "011", "010", "0011", "0010", "00011", "00010", "000011", "000010", "0000011", "0000010", "00000011",
     "00000010", "000000011", "000000010", "000000001"},
    {"111", "110", "101", "100", "011", "0101", "0100", "0011", "0010", "00011", "00010", "000011", "000010", "000001",
     "000000"},
    {"0101", "111", "110", "101", "0100", "0011", "100", "011", "0010", "00011", "00010", "000001", "00001", "000000"},
    {"00011", "111", "0101", "0100", "110", "101", "100", "0011", "011", "0010", "00010", "00001", "00000"},
    {"0101", "0100", "0011", "111", "110", "101", "100", "011", "0010", "00001", "0001", "00000"},
    {"000001", "00001", "111", "110", "101", "100", "011", "010", "0001", "001", "000000"},
    {"000001", "00001", "101", "100", "011", "11", "010", "0001", "001", "000000"},
    {"000001", "0001", "00001", "011", "11", "10", "010", "001", "000000"},
    {"000001", "000000", "0001", "11", "10", "001", "01", "00001"},
    {"00001", "00000", "001", "11", "10", "01", "0001"},
    {"0000", "0001", "001", "010", "1", "011"},
    {"0000", "0001", "01", "1", "001"},
    {"000", "001", "1", "01"},
    {"00", "01", "1"},
    {"0", "1"},
};

// With TotalCoeff levels in four places, at most 4 - TotalCoeff zeros remain, so each row is one
// code shorter than the one before.
constexpr const char* kTotalZerosDc[3][4] = {
    {"1", "01", "001", "000"},
    {"1", "01", "00"},
    {"1", "0"},
};

// run_before by the zeros left - 1; the last row for more than six, where a run above 6 is coded as run - 4 zeros and
// a 1.
constexpr const char* kRunBefore[7][7] = {
    {"1", "0"},
    {"1", "01", "00"},
    {"11", "10", "01", "00"},
    {"11", "10", "01", "001", "000"},
    {"11", "10", "011", "010", "001", "000"},
    {"11", "000", "001", "011", "010", "101", "100"},
    {"111", "110", "101", "100", "011", "010", "001"},
};

// Enters a code at every place that its bits lead to. Two codes in one place don't compile.
template <class Entry>
constexpr void enter(Entry& place, Entry entry) {
  // 0 marks a free place. That works because every entry contains the length of its code, which is
  // at least 1. The throw is reached only on a collision, and a throw can't be part of a constant
  // expression.
  if (place != 0) throw "not prefix-free";
  place = entry;
}

// By the next BITS bits.
template <int BITS, class Entry>
constexpr void enter_direct(Entry (&table)[1 << BITS], std::string_view code, Entry entry) {
  // The code forms the high bits of the index and the open low bits take every value. With BITS 8,
  // the code 001 gives first = 1 and open = 5, so it fills places 32 to 63.
  unsigned first = 0;
  for (char bit : code) first = 2 * first + (bit == '1');
  // A code longer than BITS would make this negative, and a shift by a negative count doesn't
  // compile in a constant expression.
  const int open = BITS - static_cast<int>(code.size());
  for (unsigned i = 0; i < 1u << open; ++i) enter(table[(first << open) + i], entry);
}

// By the zeros before the first 1 and the BITS bits behind it. A code of zeros alone fills the rows from its length on.
template <int ROWS, int BITS, class Entry>
constexpr void enter_by_zeros(Entry (&table)[ROWS][1 << BITS], std::string_view code, Entry entry) {
  size_t zeros = 0;  // counted here: GCC 12 can't optimise a search for the 1 at link time
  while (zeros < code.size() && code[zeros] == '0') ++zeros;
  if (zeros == code.size()) {
    // The bits behind such a code belong to the next element and may be zeros too, so a reader can
    // count more zeros than the code has. 000000 in total_zeros fills rows 6 to 9.
    for (size_t row = code.size(); row < ROWS; ++row) enter_direct<BITS>(table[row], "", entry);
  } else {
    // The first 1 itself isn't stored, as the row implies it. 0000101 goes to row 4 with 01 behind
    // the 1; one of three bits stays open, so it takes places 2 and 3.
    enter_direct<BITS>(table[zeros], code.substr(zeros + 1), entry);
  }
}

constexpr AvcCavlcTables make_tables() {
  AvcCavlcTables t{};
  // The code 00000110 for a total of 3 with 1 trailing one becomes 8 << 8 | 3 << 2 | 1 = 0x80D.
  // Two bits are enough for ones, which ends at 3.
  const auto token = [](std::string_view code, int total, int ones) {
    return static_cast<uint16_t>(code.size() << 8 | static_cast<unsigned>(total << 2 | ones));
  };
  for (int total = 0; total <= 16; ++total) {
    // There can't be more trailing ones than levels, so the first rows have fewer codes.
    for (int ones = 0; ones <= 3 && ones <= total; ++ones) {
      const std::string_view codes[3] = {kToken0[total][ones], kToken2[total][ones], kToken4[total][ones]};
      for (int i = 0; i < 3; ++i) enter_by_zeros<16, 3>(t.coeff_token[i], codes[i], token(codes[i], total, ones));
      if (total <= 4) {
        const std::string_view code = kTokenDc[total][ones];
        enter_direct<8>(t.coeff_token_dc, code, token(code, total, ones));
      }
    }
  }
  // Both halves fit a byte: the largest value is 15 and the longest of these codes has nine bits,
  // which gives 0xF9. The code 010 for two zeros becomes 0x23.
  const auto value = [](std::string_view code, int v) {
    return static_cast<uint8_t>(static_cast<unsigned>(v) << 4 | code.size());
  };
  // A full block of 16 levels has no zeros to count, so the rows end at 15.
  for (int total = 1; total <= 15; ++total)
    for (int zeros = 0; zeros <= 16 - total; ++zeros)
      enter_by_zeros<10, 2>(t.total_zeros[total - 1], kTotalZeros[total - 1][zeros],
                            value(kTotalZeros[total - 1][zeros], zeros));
  for (int total = 1; total <= 3; ++total)
    for (int zeros = 0; zeros <= 4 - total; ++zeros)
      enter_direct<3>(t.total_zeros_dc[total - 1], kTotalZerosDc[total - 1][zeros],
                      value(kTotalZerosDc[total - 1][zeros], zeros));
  // A run can't exceed the zeros left. The last row takes only runs 0 to 6, whose codes are 111
  // down to 001. Place 0 stays 0 there and tells the reader that a longer code follows; in the
  // other rows 000 is an ordinary code or part of one.
  for (int left = 1; left <= 7; ++left)
    for (int run = 0; run <= (left < 7 ? left : 6); ++run)
      enter_direct<3>(t.run_before[left - 1], kRunBefore[left - 1][run], value(kRunBefore[left - 1][run], run));
  return t;
}

}  // namespace

// The extern declaration in the header gives this constant external linkage. Without it, constexpr
// would keep the table local to this file and other users wouldn't link.
constexpr AvcCavlcTables kAvcCavlc = make_tables();
