/*
 * Turns the code counts and symbols of a Huffman table into two ways of decoding. Codes of up to
 * 10 bits sit in a direct table indexed by the next 10 bits, while longer ones are found by
 * comparing with the last code of each length. JPGDEC_get_huff relies on the direct table having
 * failed first.
 */
#include "codecs/jpeg_decoder/jpeg_huffman.h"

#include <algorithm>

namespace {

constexpr int kLookAhead = JPGDEC_HUFF_TBL::kLookAhead;

JpegSymbol symbol_of(uint8_t value, int length) {
  const uint8_t size = value & 15;
  return {static_cast<uint8_t>(length + size), static_cast<uint8_t>(length), static_cast<uint8_t>(value >> 4), size};
}

}  // namespace

bool JPGDEC_make_hufftbl(bool is_dc, std::span<const uint8_t, 16> counts, std::span<const uint8_t> symbols,
                         JPGDEC_HUFF_TBL* table) {
  uint32_t used = 0;  // of the 16-bit patterns
  for (int length = 1; length <= 16; ++length) used += uint32_t{counts[length - 1]} << (16 - length);
  if (used > 1 << 16 || symbols.size() > 256) return false;
  if (is_dc && std::ranges::any_of(symbols, [](uint8_t size) { return size > 15; })) return false;

  std::ranges::copy(symbols, table->huffval);
  JpegSymbol* look = table->look;
  int32_t code = 0, index = 0;
  for (int length = 1; length <= 16; ++length, code *= 2) {
    const int count = counts[length - 1];
    // With one code of 2 bits and five of 3, the latter are 2 to 6 and start at index 1, so their
    // offset is 1 - 2 = -1.
    table->valoffset[length] = index - code;
    table->maxcode[length] = count > 0 ? code + count - 1 : -1;
    for (int i = 0; i < count && length <= kLookAhead; ++i) {
      look = std::fill_n(look, 1 << (kLookAhead - length), symbol_of(table->huffval[index + i], length));
    }
    code += count;
    index += count;
  }
  std::fill(look, std::end(table->look), JpegSymbol{});
  table->defined = true;
  return true;
}

JpegSymbol JPGDEC_get_huff(uint64_t window, const JPGDEC_HUFF_TBL& table) {
  for (int length = kLookAhead + 1; length <= 16; ++length) {
    const auto code = static_cast<int32_t>(window >> (64 - length));
    if (code <= table.maxcode[length]) return symbol_of(table.huffval[table.valoffset[length] + code], length);
  }
  return {};
}
