#pragma once

#include <algorithm>

#include "codecs/mpeg2/mpeg2_macroblock.h"
#include "codecs/mpeg2/mpeg2_tables.h"
#include "codecs/support/bit_window.h"

// Motion vectors. Inlined into the macroblock loop, so that the bit window stays in registers.

// One component: at most 11 + 14 bits. What is no code reads as 0 and stays in the stream.
[[gnu::always_inline]] inline int MP2DEC_vector_component(BitWindow& bits, int predictor, int r_size) {
  const int magnitude = std::max(vlc::Table<mpeg2::kMotionCodes, 10>::Read(bits), 0);
  // Whether a vector changes, and which way, can't be foreseen: masks stand in for branches.
  const int changes = -(magnitude != 0);
  const int sign_and_residual = static_cast<int>(bits.Read((r_size + 1) & changes));
  const int sign = -(sign_and_residual >> r_size), limit = 16 << r_size;
  const int delta = (((magnitude - 1) << r_size) + (sign_and_residual & ((1 << r_size) - 1)) + 1) & changes;
  // Mirrored by the sign, the vector grows and wraps at the upper limit.
  const int grown = (predictor ^ sign) + delta;
  return (grown - (2 * limit & changes & -(grown >= limit))) ^ sign;
}

[[gnu::always_inline]] inline int MP2DEC_get_dmvector(BitWindow& bits) {
  return vlc::Table<mpeg2::kDualPrimeOffsets, 2>::Read(bits);
}

[[gnu::always_inline]] inline void MP2DEC_motion_vector(BitWindow& bits, mpeg2::Vector& vector, mpeg2::Vector& dmvector,
                                                        const int (&f_code)[2], bool dmv, bool mvscale) {
  vector.x = MP2DEC_vector_component(bits, vector.x, f_code[0] - 1);
  if (dmv) dmvector.x = MP2DEC_get_dmvector(bits);
  vector.y = MP2DEC_vector_component(bits, vector.y >> mvscale, f_code[1] - 1) * (1 + mvscale);
  if (dmv) dmvector.y = MP2DEC_get_dmvector(bits);
}

// The vectors of direction s. False if the picture has no range for them.
[[gnu::always_inline]] inline bool MP2DEC_motion_vectors(BitWindow& bits, int s, MP2DEC_MB_INFO& mb,
                                                         const int (&f_code)[2], bool dmv) {
  if (f_code[0] == 0 || f_code[1] == 0) return false;
  for (int r = 0; r < mb.motion_vector_count; ++r) {
    bits.Refill();
    if (!mb.mv_format && !dmv) {
      mb.motion_vertical_field_select[r][s] = mb.motion_vertical_field_select[1][s] = bits.Flag();
    }
    mpeg2::Vector vector = mb.PMV[r][s];
    MP2DEC_motion_vector(bits, vector, mb.dmvector, f_code, dmv, mb.mvscale);
    mb.PMV[r][s] = vector;
    if (mb.motion_vector_count == 1) mb.PMV[1][s] = vector;
  }
  return true;
}
