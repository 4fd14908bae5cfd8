/*
 * Prepares intra prediction for a macroblock: which modes its blocks use and which samples they
 * are predicted from. SvacModeGrid holds the neighbours' modes that its own are predicted from,
 * SVACDEC_modify_mb_i() turns the decoded modes into kernels that suit the neighbours present, and
 * the two predict functions gather the samples above and to the left, fill the gaps and call the
 * kernel. Samples above the macroblock come from lines kept in the context, not from the picture.
 */
#include "codecs/svac/svac_intra.h"

#include <cstring>

namespace {

// What becomes of each mode without a neighbour; -1: not allowed.
constexpr int8_t SVACDEC_LEFT_MDF_LUM[8] = {0, -1, 6, -1, -1, 7, 6, 7};
// Applied after the left table when both neighbours are missing: luma mode 2 becomes 6 there and 7
// here.
constexpr int8_t SVACDEC_TOP_MDF_LUM[8] = {-1, 1, 5, -1, -1, 5, 7, 7};
constexpr int8_t SVACDEC_LEFT_MDF_CR[7] = {5, -1, 2, -1, 6, 5, 6};
constexpr int8_t SVACDEC_TOP_MDF_CR[7] = {4, 1, -1, -1, 4, 6, 6};

// By a block's first 4x4 position, row by row: whether what lies above and to the right of it, or below and to the
// left, comes before it.
template <int N>
constexpr unsigned kHasAboveRight = N == 8 ? 0x0101 : 0x5757;
// Bit y + x / 4 stands for the block. 0x0515 has bits 0, 2, 4, 8 and 10: the 4x4 block at x 8, y 0
// is bit 2 and finds samples, the one at x 4, y 0 is bit 1 and doesn't.
template <int N>
constexpr unsigned kHasBelowLeft = N == 8 ? 0x0001 : 0x0515;

// -1 marks a missing neighbour, which predicted() turns into kSvacDc; one that is there but isn't
// intra counts as kSvacDc straight away.
int8_t mode_of(const SvacMacroblock& mb, int x, int y) {
  return static_cast<int8_t>(mb.intra() ? mb.modes[4 * y + x] : mb.available() ? kSvacDc : -1);
}

uint8_t mb_corner(const SvacPlace& place, uint8_t corner, uint8_t top, uint8_t left) {
  if (place.above_left->available()) return corner;
  if (!place.left->available()) return top;
  return place.above->available() ? static_cast<uint8_t>((top + left + 1) >> 1) : left;
}

}  // namespace

SvacModeGrid::SvacModeGrid(const SvacPlace& place, bool small_blocks) : modes_() {
  // An 8x8 block looks at the first 4x4 block of its neighbour, not at the nearest.
  const int last = small_blocks ? 3 : 2;
  for (int i = 0; i < 4; ++i) {
    modes_[0][i + 1] = mode_of(*place.above, i, last);
    modes_[i + 1][0] = mode_of(*place.left, last, i);
  }
}

void SvacModeGrid::save(SvacMacroblock& mb) const {
  for (int y = 0; y < 4; ++y) std::memcpy(mb.modes + 4 * y, &modes_[y + 1][1], 4);
}

// Works on a copy, so the macroblock keeps its decoded modes for later neighbours. Without a left
// neighbour, blocks 0, 4, 8 and 12 change; without one above, blocks 0 to 3. After false the modes
// are half done and not for use.
bool SVACDEC_modify_mb_i(const SvacPlace& place, SvacIntraModes& modes) {
  std::memcpy(modes.luma, place.mb->modes, sizeof modes.luma);
  modes.chroma = static_cast<int8_t>(place.mb->cipred_mode);
  const auto replace = [&](int step, const int8_t* luma, const int8_t* chroma) {
    for (int i = 0; i < 4 * step; i += step) {
      if ((modes.luma[i] = luma[modes.luma[i]]) < 0) return false;
    }
    return (modes.chroma = chroma[modes.chroma]) >= 0;
  };
  return (place.left->available() || replace(4, SVACDEC_LEFT_MDF_LUM, SVACDEC_LEFT_MDF_CR)) &&
         (place.above->available() || replace(1, SVACDEC_TOP_MDF_LUM, SVACDEC_TOP_MDF_CR));
}

template <int N>
void svac_predict_luma(const SVACDEC_CONTEXT& ctx, const SvacPlace& place, ptrdiff_t stride, int x, int y, int mode) {
  uint8_t* block = place.luma + y * stride + x;
  const uint8_t* above = y == 0 ? ctx.luma_line + 16 * place.x + x : block - stride;
  const SVACDEC_simd_funcs::Intra predict =
      N == 8 ? ctx.simd_funcs.intra_pred_l[mode] : ctx.simd_funcs.intra_pred_l4x4[mode];
  if (mode == kSvacVertical) return predict(block, above - 1, nullptr, stride);

  // Entry 0 is the corner, 1 to N lie next to the block, N + 1 to 2 * N go on beyond it, and the
  // last repeats the one before.
  uint8_t top[2 * N + 2], left[2 * N + 2];
  const unsigned position = 1u << (y + x / 4);
  for (int i = 0; i < N; ++i) left[1 + i] = block[i * stride - 1];
  if (kHasBelowLeft<N> & position) {
    for (int i = N; i < 2 * N; ++i) left[1 + i] = block[i * stride - 1];
  } else {
    std::memset(left + 1 + N, left[N], N);
  }
  std::memcpy(top + 1, above, N);
  // For the last block of the top row these samples lie above the next macroblock, so its
  // neighbour decides instead of the bits.
  if (y == 0 && x + N == 16 ? place.above_right->available() : kHasAboveRight<N> & position) {
    std::memcpy(top + 1 + N, above + N, N);
  } else {
    std::memset(top + 1 + N, above[N - 1], N);
  }
  top[2 * N + 1] = top[2 * N];
  left[2 * N + 1] = left[2 * N];

  uint8_t corner = above[-1];
  if (x == 0 && y == 0) {
    corner = mb_corner(place, corner, top[1], left[1]);
  } else if (y == 0 && !place.above->available()) {
    corner = left[1];
  } else if (x == 0 && !place.left->available()) {
    corner = top[1];
  }
  top[0] = left[0] = corner;
  predict(block, top, left, stride);
}

// The template's body is here, not in the header, so other files can link just these two sizes.
template void svac_predict_luma<4>(const SVACDEC_CONTEXT&, const SvacPlace&, ptrdiff_t, int, int, int);
template void svac_predict_luma<8>(const SVACDEC_CONTEXT&, const SvacPlace&, ptrdiff_t, int, int, int);

void svac_predict_chroma(const SVACDEC_CONTEXT& ctx, const SvacPlace& place, ptrdiff_t stride, int mode) {
  // Ten pairs of the two components: the corner, eight along the block and one beyond it.
  uint8_t top[20], left[20];
  std::memcpy(top, ctx.chroma_line + 16 * place.x - 2, sizeof top);
  if (!place.above_right->available()) std::memcpy(top + 18, top + 16, 2);
  for (int y = 0; y < 8; ++y) std::memcpy(left + 2 + 2 * y, place.chroma + y * stride - 2, 2);
  std::memcpy(left + 18, left + 16, 2);
  for (int c = 0; c < 2; ++c) top[c] = left[c] = mb_corner(place, top[c], top[2 + c], left[2 + c]);
  ctx.simd_funcs.intra_pred_c[mode](place.chroma, top, left, stride);
}
