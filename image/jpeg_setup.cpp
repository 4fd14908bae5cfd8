/*
 * Prepares the encoder's state within the caller's memory: Huffman codes, quantiser steps and the
 * factors that replace division by them. JPGENC_GetMemSize comes first; the caller then supplies
 * the memory and a quality, and JPGENC_Create picks an aligned place in the block and leaves the
 * rest to JPGENC_SetQuality. That one can be called again later, and it rebuilds the codes as well
 * as the quantisers.
 */
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <span>

#include "common/JpegHeader.h"
#include "image/jpeg_encoder.h"
#include "image/jpeg_state.h"

namespace {

constexpr uint32_t kMemorySize = 7064;
constexpr uint32_t kVersion = 0x08611C7B;  // 2.3.1 of 2014-03-27

// Ends the process, so a broken table never reaches the caller as a result code.
void Require(bool holds, const char* broken) {
  if (holds) return;
  std::fprintf(stderr, "jcparam: JPGENC_make_c_derived_tbl: Assertion \"%s\" failed\n", broken);
  std::abort();
}

void AddHuffmanTable(JPGENC_HUFF_TBL& table, std::span<const uint8_t, 16> counts, std::span<const uint8_t> symbols,
                     JPGENC_DERIVED_TBL& derived, bool dc) {
  table = {};
  // The source begins with the codes of 1 bit, while the table is indexed by length, so entry 0
  // stays unused.
  std::copy(counts.begin(), counts.end(), table.counts + 1);
  std::copy(symbols.begin(), symbols.end(), table.symbols);
  JPGENC_make_c_derived_tbl(table, derived, dc);
}

// The quantiser multiplies with these instead of dividing.
void AddDivisors(const uint16_t* quantiser, uint16_t* divisors, uint16_t* biases) {
  // Steps must be at least 1. Rounding the reciprocal up matters: for a step of 3, 5 becomes 6 x
  // 21846 >> 16 = 2, but with 21845 it would be 1. A step of 1 would need 65537, too much for 16
  // bits; 65535 with a bias of 1 gives back each value, as 6 x 65535 >> 16 = 5.
  for (int i = 0; i < 64; ++i) {
    uint32_t step = quantiser[i];
    divisors[i] = static_cast<uint16_t>(step == 1 ? 65535 : 65536 / step + 1);
    biases[i] = static_cast<uint16_t>(step == 1 ? 1 : step / 2);
  }
}

}  // namespace

// Numbers the codes of each length consecutively and appends a 0 bit when going on to the next.
// One code of 2 bits, five of 3 and one of 4 give 00, then 010 to 110, then 1110. The check of the
// total comes first because it keeps the loop within the 256 symbols. Symbols not listed keep
// length 0.
void JPGENC_make_c_derived_tbl(const JPGENC_HUFF_TBL& table, JPGENC_DERIVED_TBL& derived, bool dc) {
  int count = std::accumulate(table.counts + 1, table.counts + 17, 0);
  Require(count <= 256, "!(i < 0 || p + i > 256)");
  derived = {};
  uint32_t code = 0;
  int next = 0;
  for (uint32_t length = 1; length <= 16; ++length, code <<= 1) {
    for (int i = 0; i < table.counts[length]; ++i, ++code) {
      Require(code < 1u << length, "!((S32)code >= (1 << si))");
      uint8_t symbol = table.symbols[next++];
      Require(!dc || symbol <= 15, "! (i < 0 || i > maxsymbol)");
      derived.codes[symbol] = {static_cast<uint16_t>(code), static_cast<uint16_t>(length)};
    }
  }
}

uint32_t JPGENC_GetMemSize(JPGENC_CREATE_PARAM* param) {
  if (!param) return kJpegNullArgument;
  param->memory_size = kMemorySize;
  return kJpegOk;
}

uint32_t JPGENC_Create(JPGENC_CREATE_PARAM* param, void** encoder) {
  if (!param || !param->memory || !param->quality || !encoder) return kJpegNullArgument;
  // From 1 to 16 bytes, 16 if the block is aligned already. The encoder is therefore never the
  // block's own address, and it is the block that has to be freed.
  uint32_t skipped = 16 - reinterpret_cast<uintptr_t>(param->memory) % 16;
  if (param->memory_size < skipped + sizeof(JPGENC_STATE)) return kJpegNoRoom;
  *encoder = param->memory + skipped;
  return JPGENC_SetQuality(*encoder, static_cast<int32_t>(*param->quality));
}

uint32_t JPGENC_SetQuality(void* encoder, int32_t quality) {
  if (!encoder) return kJpegNullArgument;
  JPGENC_STATE& state = *static_cast<JPGENC_STATE*>(encoder);
  auto& [luminance, chrominance] = state.codes;
  AddHuffmanTable(state.dc_huffman[0], bits_dc_luminance, val_dc_luminance, luminance.dc, true);
  AddHuffmanTable(state.ac_huffman[0], bits_ac_luminance, val_ac_luminance, luminance.ac, false);
  AddHuffmanTable(state.dc_huffman[1], bits_dc_chrominance, val_dc_chrominance, chrominance.dc, true);
  AddHuffmanTable(state.ac_huffman[1], bits_ac_chrominance, val_ac_chrominance, chrominance.ac, false);

  const zelvo::JpegQuantisers quantisers = zelvo::JpegQuantisersOf(quality);
  for (size_t i = 0; i < quantisers.size(); ++i) {
    // The source is in zigzag order, the state in natural order. Entry 72 is coefficient 8 of the
    // second table, the first of its second row, and comes from 64 + 2 = 66.
    state.quantisers[i / 64][i % 64] = quantisers[i / 64 * 64 + JPGENC_ZIGZAG_ORDER[i % 64]];
  }
  for (int i : {0, 1}) AddDivisors(state.quantisers[i], state.divisors[i], state.biases[i]);
  return kJpegOk;
}

uint32_t JPGENC_GetVersion() {
  return kVersion;
}
