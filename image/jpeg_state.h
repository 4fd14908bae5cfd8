#pragma once

#include <cstdint>

#include "common/JpegTables.h"

// The encoder as it lies in the caller's memory.

struct JPGENC_HUFF_TBL {
  uint8_t counts[32];    // [k]: codes of k bits, 1 to 16
  uint8_t symbols[256];  // in order of increasing code
};

struct JpegCode {
  uint16_t code;
  uint16_t length;  // 0: the symbol has no code
};

struct JPGENC_DERIVED_TBL {
  JpegCode codes[256];
};

struct JPGENC_STATE {
  JPGENC_HUFF_TBL dc_huffman[2];  // luminance, chrominance, as all that follows
  JPGENC_HUFF_TBL ac_huffman[2];
  uint16_t quantisers[2][64];  // in natural order
  struct {
    JPGENC_DERIVED_TBL dc;
    JPGENC_DERIVED_TBL ac;
  } codes[2];
  uint16_t divisors[2][64];
  uint16_t biases[2][64];
  uint32_t width;
  uint32_t height;
};
static_assert(sizeof(JPGENC_STATE) == 6024);

// The place of each coefficient of a block in the zigzag sequence.
inline constexpr const uint8_t (&JPGENC_ZIGZAG_ORDER)[64] = std_zigzag_position;

void JPGENC_make_c_derived_tbl(const JPGENC_HUFF_TBL& table, JPGENC_DERIVED_TBL& derived, bool dc);
