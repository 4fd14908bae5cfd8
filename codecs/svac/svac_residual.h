#pragma once

#include "codecs/svac/svac_tables.h"

enum SvacBlockKind { kSvacIntraBlock, kSvacIntraBlock4x4, kSvacInterBlock, kSvacChromaBlock };

constexpr int svac_positions(SvacBlockKind kind) {
  return kind == kSvacIntraBlock4x4 ? 16 : 64;
}

// The coefficients of a block as they are coded, from the highest frequency down. An advance is the run of zeros
// below its coefficient, plus one.
struct SvacRunLevels {
  int16_t levels[64];
  uint8_t advances[64];
  int count;
  int positions;  // the sum of the advances
};

// Puts the coefficients into a block of zeros. The products of damaged levels wrap.
template <SvacBlockKind KIND>
inline void svac_dequantise(const SvacRunLevels& list, int qp, bool field, int32_t* block) {
  constexpr bool kSmall = KIND == kSvacIntraBlock4x4;
  const uint8_t *scan = SVACDEC_SACNINDEX_TBL[field], *scales = SVACDEC_IQCOFF8_TBL[qp % 7];
  if (kSmall) {
    scan = SVACDEC_SACNINDEX_4x4TBL[field];
    scales = SVACDEC_IQCOFF4_TBL[qp % 7];
  }
  const int shift = qp / 7;
  int position = list.positions - 1;
  for (int i = 0, count = list.count; i < count; position -= list.advances[i++]) {
    const int index = scan[position];
    const int scale = scales[kSmall ? index : (index >> 1 & 12) | (index & 3)];
    block[index] = static_cast<int32_t>(static_cast<uint32_t>(list.levels[i] * scale) << shift);
  }
}
