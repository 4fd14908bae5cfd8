/*
 * Computes at compile time what the arithmetic decoder looks up for a context state, and assembles
 * the last words of its input. make_tables derives unlikely ranges, their scaling and successor
 * states from two base tables, for each probability index and likely value. cabac_last_bytes
 * serves cabac_refill where a plain 4-byte load would run beyond the data.
 */
#include "codecs/support/cabac.h"

namespace {

constexpr uint8_t lps_range[64][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205}, {116, 142, 169, 195},
    {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166}, {95, 116, 137, 158},  {90, 110, 130, 150},
    {85, 104, 123, 142},  {81, 99, 117, 135},   {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},
    {66, 80, 95, 110},    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},     {41, 50, 59, 69},
    {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},     {33, 41, 48, 56},     {32, 39, 46, 53},
    {30, 37, 43, 50},     {29, 35, 41, 48},     {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},
    {23, 28, 33, 39},     {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},     {14, 18, 21, 24},
    {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},     {12, 14, 17, 20},     {11, 14, 16, 19},
    {11, 13, 15, 18},     {10, 12, 15, 17},     {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},
    {8, 10, 12, 14},      {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2},
};

constexpr uint8_t lps_state[64] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16, 16,
    18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30,
    31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63,
};

constexpr CabacTables make_tables() {
  CabacTables t{};
  for (int state = 0; state < 128; ++state) {
    const int p = state >> 1;
    const int mps = state & 1;
    for (int q = 0; q < 4; ++q) {
      const unsigned range = lps_range[p][q];
      // Places that bring the range back to 256 or more: 6 has 13 leading zeros in 16 bits, so 6
      // places make it 384.
      const auto places = static_cast<unsigned>(std::countl_zero(static_cast<uint16_t>(range)) - 7);
      t.unlikely[state] |= uint64_t{places << 8 | range} << 16 * q;
    }
    // The index climbs no higher than 62; 63 is left only for itself.
    const int after_likely = (p < 62 ? p + 1 : p) << 1 | mps;
    // At index 0 the likely value flips instead: state 1 goes to 0.
    const int after_unlikely = lps_state[p] << 1 | (p == 0 ? 1 - mps : mps);
    t.next_state[state] = static_cast<uint16_t>(after_unlikely << 8 | after_likely);
  }
  return t;
}

}  // namespace

// The header's extern declaration gives this external linkage, which constexpr alone would not.
constexpr CabacTables cabac_tables = make_tables();

uint32_t cabac_last_bytes(const uint8_t* end, int64_t past_end) {
  uint32_t word = 0;
  // First byte highest, as cabac_refill has it after its byte swap. With past_end -2 the word is
  // end[-2], end[-1], 0, 0.
  for (int64_t i = past_end; i < past_end + 4; ++i) word = word << 8 | (i < 0 ? end[i] : 0);
  return word;
}
