#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "codecs/avc/avc_kernels.h"

// What the portable and the wide forms of the residual kernels share.

namespace avc {

// level * factor * 2^up / 2^down. The levels of a damaged stream may leave 32 bits, which only unsigned numbers do
// without harm.
struct Scaler {
  int up;
  int down;
  uint32_t rounding;

  int32_t operator()(int32_t level, int32_t factor) const {
    const uint32_t product = static_cast<uint32_t>(level) * static_cast<uint32_t>(factor);
    return static_cast<int32_t>((product << up) + rounding) >> down;
  }
};

// Level scales hold the factors for the quantiser modulo 6; the rest of it is the power of two, less shift.
inline Scaler level_scaler(int qp, int shift) {
  const int power = qp / 6 - shift;
  return power >= 0 ? Scaler{power, 0, 0} : Scaler{0, -power, 1u << (-power - 1)};
}

constexpr Scaler kFlatLumaDc = {0, 2, 2};
inline Scaler scaled_luma_dc(int qp) {
  return level_scaler(qp, 6);
}
constexpr Scaler kFlatChromaDc = {0, 1, 0};
inline Scaler scaled_chroma_dc(int qp) {
  return {qp / 6, 5, 0};
}

inline int16_t saturate(int32_t value) {
  return static_cast<int16_t>(std::clamp(value, -32768, 32767));
}

// The scaled DC levels of an Intra16x16 macroblock, block by block in raster order.
inline void luma_dc_levels(const int16_t* dc, int32_t factor, const Scaler& scaler, int16_t* levels) {
  int32_t sums[16];
  for (int y = 0; y < 4; ++y) {
    const int a = dc[y] + dc[4 + y], b = dc[y] - dc[4 + y];
    const int c = dc[8 + y] + dc[12 + y], d = dc[8 + y] - dc[12 + y];
    sums[y] = a + c;
    sums[4 + y] = a - c;
    sums[8 + y] = b - d;
    sums[12 + y] = b + d;
  }
  for (int x = 0; x < 4; ++x) {
    const int32_t* f = sums + 4 * x;
    const int a = f[0] + f[1], b = f[0] - f[1], c = f[2] + f[3], d = f[2] - f[3];
    levels[x] = saturate(scaler(a + c, factor));
    levels[4 + x] = saturate(scaler(a - c, factor));
    levels[8 + x] = saturate(scaler(b - d, factor));
    levels[12 + x] = saturate(scaler(b + d, factor));
  }
}

// The scaled DC levels of the four blocks of one chroma component.
inline void chroma_dc_levels(const int16_t* blocks, int32_t factor, const Scaler& scaler, int16_t* levels) {
  const int a = blocks[0] + blocks[16], b = blocks[0] - blocks[16];
  const int c = blocks[32] + blocks[48], d = blocks[32] - blocks[48];
  levels[0] = static_cast<int16_t>(scaler(a + c, factor));
  levels[1] = static_cast<int16_t>(scaler(b + d, factor));
  levels[2] = static_cast<int16_t>(scaler(a - c, factor));
  levels[3] = static_cast<int16_t>(scaler(b - d, factor));
}

// Block b of a quadrant: its samples and its levels.
constexpr ptrdiff_t block_samples(int b, int stride) {
  return (b >> 1) * 4 * ptrdiff_t{stride} + (b & 1) * 4;
}
constexpr int block_levels(int b) {
  return (b >> 1) * 64 + (b & 1) * 16;
}
// Quadrant q of a macroblock: its samples and the levels of its 4x4 blocks.
constexpr ptrdiff_t quadrant_samples(int q, int stride) {
  return (q >> 1) * 8 * ptrdiff_t{stride} + (q & 1) * 8;
}
constexpr int quadrant_levels(int q) {
  return (q >> 1) * 128 + (q & 1) * 32;
}

}  // namespace avc

void avc_fill_residual_lanes(AvcKernels& table, unsigned features);  // avc_residual_lanes.cpp
