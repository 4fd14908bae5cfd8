#pragma once

#include <cstdint>

// The codes of residual blocks, ready to look up.
struct AvcCavlcTables {
  // Length << 8 | TotalCoeff << 2 | TrailingOnes; 0: no such code. By the zeros before the first 1 and the three bits
  // behind it, for nC 0 and 1, 2 and 3, 4 to 7.
  uint16_t coeff_token[3][16][8];
  uint16_t coeff_token_dc[256];  // chroma DC, by the next eight bits
  // Value << 4 | length.
  uint8_t total_zeros[15][10][4];  // by TotalCoeff - 1, the zeros before the first 1 (at most 9) and two bits behind it
  uint8_t total_zeros_dc[3][8];    // by TotalCoeff - 1 and the next three bits
  uint8_t run_before[7][8];  // by the zeros left - 1 (at most 6) and the next three bits; 0: run - 4 zeros and a 1
};
extern const AvcCavlcTables kAvcCavlc;

// coded_block_pattern by its code: intra NxN, inter.
inline constexpr uint8_t AVCDEC_NCBP[48][2] = {
    {47, 0},  {31, 16}, {15, 1},  {0, 2},   {23, 4},  {27, 8},  {29, 32}, {30, 3},  {7, 5},   {11, 10},
    {13, 12}, {14, 15}, {39, 47}, {43, 7},  {45, 11}, {46, 13}, {16, 14}, {3, 6},   {5, 9},   {10, 31},
    {12, 35}, {19, 37}, {21, 42}, {26, 44}, {28, 33}, {35, 34}, {37, 36}, {42, 40}, {44, 39}, {1, 43},
    {2, 45},  {4, 46},  {8, 17},  {17, 18}, {18, 20}, {20, 24}, {24, 19}, {6, 21},  {9, 26},  {22, 28},
    {25, 23}, {32, 27}, {33, 29}, {34, 30}, {36, 22}, {40, 25}, {38, 38}, {41, 41},
};
