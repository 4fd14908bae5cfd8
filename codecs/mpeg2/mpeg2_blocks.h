#pragma once

#include <algorithm>

#include "codecs/mpeg2/mpeg2_decoder.h"
#include "codecs/mpeg2/mpeg2_tables.h"
#include "codecs/support/bit_window.h"

// The coefficients of a block: codes, inverse scan, inverse quantisation, mismatch control. Inlined into the macroblock
// loop, so that the bit window stays in registers.

namespace mpeg2 {

// A table's codes with their signs, so that one look-up tells all. As the first code of a non-intra block, a 1 is run 0
// and level 1.
template <size_t OWN>
constexpr auto with_signs(const vlc::Code (&own)[OWN], bool first) {
  std::array<vlc::Code, 2 * (OWN + std::size(kCoefficientsOfBoth))> all = {};
  size_t count = 0;
  const auto add = [&](vlc::Code code) {
    if (first && code.value == kEndOfBlock) return;
    if (first && code.value == run_level(0, 1)) code = {"1", code.value};
    const int sign_bit = code.value < kEndOfBlock;
    for (int sign = 0; sign <= sign_bit; ++sign) {
      all[count++] = {code.bits << sign_bit | sign, code.length + sign_bit, code.value | sign};
    }
  };
  for (const vlc::Code& code : own) add(code);
  for (const vlc::Code& code : kCoefficientsOfBoth) add(code);
  return all;
}

inline constexpr auto kSignedFirst = with_signs(kCoefficientsZero, true);
inline constexpr auto kSignedZero = with_signs(kCoefficientsZero, false);
inline constexpr auto kSignedOne = with_signs(kCoefficientsOne, false);
using FirstTable = vlc::Table<kSignedFirst, 11>;
using TableZero = vlc::Table<kSignedZero, 11>;
using TableOne = vlc::Table<kSignedOne, 11>;

// From the code that entry describes to the end of the block. place is the last one filled. A run beyond the block, or
// bits that are no code, end it without a word: the slice then soon meets an invalid macroblock code.
template <bool INTRA, class Table>
[[gnu::always_inline]] inline void read_coefficients(const MP2DEC_CTX& ctx, BitWindow& bits, vlc::Entry entry,
                                                     unsigned place, int sum, int16_t* block) {
  const uint8_t* const scan = ctx.scan;
  const uint8_t* const matrix = INTRA ? ctx.intra_quantiser_matrix : ctx.non_intra_quantiser_matrix;
  const unsigned scale = ctx.quantiser_scale;
  // The look-up needs no more bits than the last code has left, so it doesn't wait for the refill.
  for (;; entry = Table::Find(bits.Window())) {
    bits.Refill();
    bits.Skip(static_cast<unsigned>(entry.length));
    const unsigned advance = static_cast<uint16_t>(entry.value) >> 8;
    unsigned twice_level_and_sign = static_cast<uint8_t>(entry.value);
    place += advance;
    if (place > 63) {
      if (entry.value == kEndOfBlock) [[likely]]
        break;
      if (entry.value != kEscape) return;
      place += bits.Read(6) + 1 - advance;
      const unsigned level = bits.Read(12);
      twice_level_and_sign = level < 2048 ? 2 * level : 2 * (4096 - level) + 1;
      if (place > 63) return;
    }
    const unsigned at = scan[place];
    const unsigned halves = INTRA ? twice_level_and_sign & ~1u : twice_level_and_sign | 1;
    const int magnitude = static_cast<int>(std::min(halves * scale * matrix[at] >> 5, 2047u));
    const int sign = -static_cast<int>(twice_level_and_sign & 1);
    block[at] = static_cast<int16_t>((magnitude ^ sign) - sign);
    sum ^= magnitude;
  }
  block[63] ^= ~sum & 1;
}

template <const auto& SIZES>
[[gnu::always_inline]] inline int read_dc_differential(BitWindow& bits) {
  const int size = vlc::Table<SIZES, 7>::Read(bits);
  const int value = static_cast<int>(bits.Read(size));
  return 2 * value >> size ? value : value + 1 - (1 << size);
}

}  // namespace mpeg2

[[gnu::always_inline]] inline int MP2DEC_get_Luma_DC_diff(BitWindow& bits) {
  return mpeg2::read_dc_differential<mpeg2::MP2DEC_DC_LUM>(bits);
}

[[gnu::always_inline]] inline int MP2DEC_get_Chroma_DC_diff(BitWindow& bits) {
  return mpeg2::read_dc_differential<mpeg2::kChromaDcSizes>(bits);
}

// Both take a cleared block. cc: 0 Y, 1 Cb, 2 Cr.
template <class Table>
[[gnu::always_inline]] inline void MP2DEC_intra_block_vld(const MP2DEC_CTX& ctx, BitWindow& bits, int cc,
                                                          int (&dc_dct_pred)[3], int16_t* block) {
  using namespace mpeg2;
  bits.Refill();
  dc_dct_pred[cc] += cc == 0 ? MP2DEC_get_Luma_DC_diff(bits) : MP2DEC_get_Chroma_DC_diff(bits);
  const int dc =
      static_cast<int>(std::clamp<int64_t>(int64_t{dc_dct_pred[cc]} * (8 >> ctx.intra_dc_precision), -2048, 2047));
  block[0] = static_cast<int16_t>(dc);
  read_coefficients<true, Table>(ctx, bits, Table::Find(bits.Window()), 0, dc, block);
}

// The window holds a code already.
[[gnu::always_inline]] inline void MP2DEC_inter_block_vld(const MP2DEC_CTX& ctx, BitWindow& bits, int16_t* block) {
  using namespace mpeg2;
  read_coefficients<false, TableZero>(ctx, bits, FirstTable::Find(bits.Window()), ~0u, 0, block);
}
