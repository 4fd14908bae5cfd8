#pragma once

#include "codecs/svac/svac_context.h"

// The modes that a macroblock's blocks predict theirs from: its own 4x4 blocks, with a row above and a column to the
// left.
class SvacModeGrid {
 public:
  SvacModeGrid(const SvacPlace& place, bool small_blocks);

  // x and y count 4x4 blocks.
  int predicted(int x, int y) const {
    const int lower = std::min(modes_[y + 1][x], modes_[y][x + 1]);
    return lower < 0 ? int{kSvacDc} : lower;
  }
  void set(int x, int y, int mode) { modes_[y + 1][x + 1] = static_cast<int8_t>(mode); }
  void save(SvacMacroblock& mb) const;

 private:
  int8_t modes_[5][5];
};

// The kernels that do a macroblock's modes with the neighbours it has.
struct SvacIntraModes {
  int8_t luma[16];
  int8_t chroma;
};
// False when a mode needs a neighbour that is missing.
bool SVACDEC_modify_mb_i(const SvacPlace& place, SvacIntraModes& modes);

// Predicts the block of N by N samples at x, y in the macroblock, where the blocks before it are reconstructed. The
// loop filter hasn't been to this row of macroblocks yet.
template <int N>
void svac_predict_luma(const SVACDEC_CONTEXT& ctx, const SvacPlace& place, ptrdiff_t stride, int x, int y, int mode);
void svac_predict_chroma(const SVACDEC_CONTEXT& ctx, const SvacPlace& place, ptrdiff_t stride, int mode);
