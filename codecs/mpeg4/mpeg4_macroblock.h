#pragma once

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "codecs/mpeg4/mpeg4_tables.h"
#include "codecs/mpeg4/mpeg4_walk.h"

// What the macroblocks of the three kinds of VOP share. False: damaged.

// What only the blocks of an intra macroblock need of its header.
struct MP4DEC_INTRA_HEADER {
  bool ac_pred;
  bool dc_has_code;
};

[[gnu::always_inline]] inline int MP4DEC_get_cbpy(BitWindow& bits, bool intra) {
  const int pattern = vlc::Table<MP4DEC_CBPY, 6>::Read(bits);
  return intra || pattern == vlc::kInvalid ? pattern : 15 - pattern;
}

// The header of a coded macroblock of an I- or P-VOP, from behind MCBPC up to dct_type.
[[gnu::always_inline]] inline bool MP4DEC_read_mb_header(MP4DEC_WALK& walk, int mcbpc, MP4DEC_MB_INFO& mb,
                                                         MP4DEC_INTRA_HEADER& intra) {
  constexpr int MP4DEC_DEQUANT[4] = {-1, -2, 1, 2};
  if (mcbpc == vlc::kInvalid) return false;
  BitWindow& bits = walk.bits;
  mb.mode = static_cast<MP4DEC_MODE>(mcbpc >> 2);
  intra.ac_pred = mb.intra() && bits.Flag();
  const int cbpy = MP4DEC_get_cbpy(bits, mb.intra());
  if (cbpy == vlc::kInvalid) return false;
  mb.cbp = static_cast<uint8_t>(cbpy << 2 | (mcbpc & 3));

  const int running = walk.quant;
  if (mb.mode == kMpeg4InterQ || mb.mode == kMpeg4IntraQ) {
    walk.quant = std::clamp(running + MP4DEC_DEQUANT[bits.Read(2)], 1, 31);
  }
  mb.quant = static_cast<uint8_t>(walk.quant);
  // The quantiser of the coded macroblock before decides; the first of a packet has only its own.
  intra.dc_has_code = (walk.packet_has_coded ? running : walk.quant) < walk.dec.intra_dc_threshold;
  walk.packet_has_coded = true;
  mb.field_dct = walk.dec.interlaced && (mb.intra() || mb.cbp != 0) && bits.Flag();
  return true;
}

bool MP4DEC_mb_intra(MP4DEC_WALK& walk, const MP4DEC_MB_INFO& mb, MP4DEC_INTRA_HEADER header);

// Adds the residual of an inter macroblock to its prediction.
[[gnu::always_inline]] inline bool MP4DEC_mb_decode(MP4DEC_WALK& walk, unsigned cbp, bool field_dct) {
  if (cbp == 0) return true;
  MP4DEC_DECODER& dec = walk.dec;
  uint8_t *places[6], *dst[6];
  uint32_t strides[6], stride[6];
  walk.locate_blocks(field_dct, places, strides);
  int count = 0;
  for (int i = 0; i < 6; ++i) {
    dst[count] = places[i];
    stride[count] = strides[i];
    count += cbp >> (5 - i) & 1;
  }
  const int scan = dec.alternate_scan ? kMpeg4AlternateVertical : kMpeg4Zigzag;
  if (!dec.inter_block_vld(walk.bits, dec.blocks, count, scan, walk.quant, dec.quant_matrices.inter)) return false;
  dec.kernels.idct_inter(dec.blocks, dst, stride, count);
  return true;
}

inline constexpr auto kMpeg4SignedMotionCodes = [] {
  std::array<vlc::Code, 2 * std::size(MP4DEC_MV_CODE) - 1> codes = {MP4DEC_MV_CODE[0]};
  for (size_t i = 1; i < codes.size(); ++i) {
    const vlc::Code magnitude = MP4DEC_MV_CODE[(i + 1) / 2];
    const bool negative = i % 2;
    codes[i] = {magnitude.bits << 1 | negative, magnitude.length + 1, negative ? -magnitude.value : magnitude.value};
  }
  return codes;
}();

// Adds the difference in the stream to the predictor that vector holds, within the range of the f_code.
[[gnu::always_inline]] inline bool MP4DEC_get_mv(BitWindow& bits, int fcode, MP4DEC_VECTOR& vector) {
  const auto read = [&](int16_t& component) {
    int difference = vlc::Table<kMpeg4SignedMotionCodes, 9>::Read(bits);
    if (difference == vlc::kInvalid) return false;
    if (fcode > 1 && difference != 0) {
      const auto residual = static_cast<int>(bits.Read(static_cast<unsigned>(fcode - 1)));
      const int magnitude = ((std::abs(difference) - 1) << (fcode - 1)) + residual + 1;
      difference = difference < 0 ? -magnitude : magnitude;
    }
    const int unused_bits = 32 - 5 - fcode;
    component = static_cast<int16_t>((component + difference) << unused_bits >> unused_bits);
    return true;
  };
  bits.Refill();
  return read(vector.x) && read(vector.y);
}

// The vertical component is coded in lines of the field, and kept in those of the frame.
inline bool MP4DEC_get_field_mv(BitWindow& bits, int fcode, MP4DEC_VECTOR& vector) {
  vector.y /= 2;
  if (!MP4DEC_get_mv(bits, fcode, vector)) return false;
  vector.y *= 2;
  return true;
}
