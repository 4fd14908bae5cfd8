#pragma once

#include <cstdint>
#include <span>

#include "codecs/jpeg_decoder/jpeg_bits.h"

struct JpegSymbol {
  uint8_t total;   // bits of the code and of the value behind it
  uint8_t length;  // of the code; 0: there is no such code
  uint8_t run;
  uint8_t size;
};

struct JPGDEC_HUFF_TBL {
  static constexpr int kLookAhead = 10;

  bool defined;
  JpegSymbol look[1 << kLookAhead];  // all zero where the code is longer
  int32_t maxcode[17];               // the last code of each length, or -1
  int32_t valoffset[17];             // from a code of each length to its place in huffval
  uint8_t huffval[256];
};

// False, and the table stays as it was, when these are no prefix code or hold a symbol that can't be.
bool JPGDEC_make_hufftbl(bool is_dc, std::span<const uint8_t, 16> counts, std::span<const uint8_t> symbols,
                         JPGDEC_HUFF_TBL* table);

// The symbol of a code that is longer than the look-ahead.
JpegSymbol JPGDEC_get_huff(uint64_t window, const JPGDEC_HUFF_TBL& table);

// The symbol at the top of a window.
[[gnu::always_inline]] inline JpegSymbol JPGDEC_decode_huff(uint64_t window, const JPGDEC_HUFF_TBL& table) {
  const JpegSymbol symbol = table.look[window >> (64 - JPGDEC_HUFF_TBL::kLookAhead)];
  if (symbol.length != 0) [[likely]]
    return symbol;
  return JPGDEC_get_huff(window, table);
}

// False for no code.
[[gnu::always_inline]] inline bool JPGDEC_decode_dc(JPGDEC_BITSTREAM& bs, const JPGDEC_HUFF_TBL& table,
                                                    int32_t* difference) {
  bs.Fill();
  const JpegSymbol symbol = JPGDEC_decode_huff(bs.Window(), table);
  // A size of 0 is too frequent to be worth a branch.
  const uint64_t bits = bs.Window() << symbol.length;
  const auto value = static_cast<int32_t>(bits >> 1 >> (63 - symbol.size));
  *difference = value - (static_cast<int32_t>(static_cast<int64_t>(~bits) >> 63) & ((1 << symbol.size) - 1));
  bs.Skip(symbol.total);
  return symbol.length != 0;
}
