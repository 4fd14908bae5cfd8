#pragma once

#include <cstdint>

// The codes of residual blocks, ready to look up.
struct AvcCavlcTables {
  // Length << 8 | TotalCoeff << 2 | TrailingOnes; 0: no such code. By the zeros before the first 1 and the three bits
  // behind it, for nC 0 and 1, 2 and 3, 4 to 7.
  uint16_t coeff_token[3][16][8];
  uint16_t coeff_token_dc[256];  // chroma DC, by the next eight bits
  // Value << 4 | length.
  uint8_t total_zeros[15][9][4];  // by TotalCoeff - 1, the zeros before the first 1 (at most 8) and two bits behind it
  uint8_t total_zeros_dc[3][8];   // by TotalCoeff - 1 and the next three bits
  uint8_t run_before[7][8];       // by the zeros left - 1 (at most 6) and the next three bits; 0: run - 4 zeros and a 1
};
extern const AvcCavlcTables kAvcCavlc;
