#pragma once

#include "codecs/svac/svac_kernels.h"

enum SvacMbKind : uint8_t {
  kSvacIntra4x4,
  kSvacIntra8x8,
  kSvacInter16x16,
  kSvacInter16x8,
  kSvacInter8x16,
  kSvacInter8x8,
  kSvacSkipped,
  kSvacMissing
};

constexpr int kSvacRefMissing = -1;
constexpr int kSvacRefIntra = -2;

// The motion of an 8x8 block. Without a reference the vector is zero.
struct alignas(8) SVACDEC_MV_ENTRY {
  SvacVector mv;
  int32_t ref;
};

// What the later macroblocks of a slice and the loop filter need of a macroblock. 8x8 blocks count row by row.
struct SvacMacroblock {
  SVACDEC_MV_ENTRY motion[4];
  uint8_t modes[16];  // of intra macroblocks, as coded, by 4x4 blocks row by row
  uint8_t mvd[2][4];  // magnitudes by component and block, as far as the arithmetic decoder tells them apart
  uint64_t stamp;     // of the slice's row that decoded it
  SvacMbKind kind;
  uint8_t cbp;  // bits 0 to 3 luma, 4 Cb, 5 Cr
  uint8_t cipred_mode;
  uint8_t qp;
  uint8_t qp_chroma;

  bool intra() const { return kind <= kSvacIntra8x8; }
  bool available() const { return kind != kSvacMissing; }
};

// Stands for a neighbour outside the slice. For the contexts of the pattern it counts as coded.
inline constexpr SvacMacroblock kSvacNoMacroblock = {
    {{{}, kSvacRefMissing}, {{}, kSvacRefMissing}, {{}, kSvacRefMissing}, {{}, kSvacRefMissing}},
    {},
    {},
    0,
    kSvacMissing,
    15,
    0,
    0,
    0};

// The macroblock being decoded.
struct SvacPlace {
  SvacMacroblock* mb;
  const SvacMacroblock* left;
  const SvacMacroblock* above;
  const SvacMacroblock* above_right;
  const SvacMacroblock* above_left;
  int x, y;
  uint8_t* luma;
  uint8_t* chroma;
};
