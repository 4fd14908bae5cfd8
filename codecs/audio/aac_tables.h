#pragma once

#include <cstdint>

// A canonical code: the code words of each length are consecutive.
//
// Symbols of book 0 are differences. Those of the others begin with the number of sign bits that follow, then come
// four values of 3 bits (books 1 to 4), two of 5 bits (5 to 10) or two of 6 bits (11).
struct RaacHuffInfo {
  uint8_t longest;
  uint8_t counts[19];  // of each length from 1
  const int16_t* symbols;
};
extern const RaacHuffInfo aac_codebooks[12];

// Scale factor bands by sampling frequency index.
struct AacBands {
  uint32_t count;
  const uint16_t* edges;  // and the end of the last one
};
extern const AacBands aac_long_bands[12];
extern const AacBands aac_short_bands[12];
