#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "codecs/hevc/hevc_decoder.h"

// What a block finds of its neighbours, and what it leaves for them and for the filters.

// ---- Availability ----

// The HevcAvailable of the quarters of a square, in z order. Above right and below left mean the squares of the same
// size there, as far as they lie in the picture.
inline constexpr auto hevc_quarter_available = [] {
  std::array<std::array<uint8_t, 4>, 32> table{};
  for (unsigned whole = 0; whole < table.size(); ++whole) {
    const auto if_has = [&](unsigned has, unsigned gets) { return whole & has ? gets : 0; };
    table[whole] = {
        static_cast<uint8_t>(if_has(kHevcLeft, kHevcLeft | kHevcBelowLeft) |
                             if_has(kHevcAbove, kHevcAbove | kHevcAboveRight) | (whole & kHevcAboveLeft)),
        static_cast<uint8_t>(kHevcLeft | if_has(kHevcAbove, kHevcAbove | kHevcAboveLeft) | (whole & kHevcAboveRight)),
        static_cast<uint8_t>(kHevcAbove | kHevcAboveRight | if_has(kHevcLeft, kHevcLeft | kHevcAboveLeft) |
                             (whole & kHevcBelowLeft)),
        kHevcLeft | kHevcAbove | kHevcAboveLeft,
    };
  }
  return table;
}();

// ---- Maps of the CTB ----

inline uint32_t hevc_ones(int count) {
  return (1u << count) - 1;
}

// The bit of a sample in HevcCtb::unfiltered and HevcCtb::intra.
inline int hevc_map_bit(const HEVCDEC_CONTEXT& ctx, int x, int y) {
  return ctx.InCtb(y) / 8 * 8 + ctx.InCtb(x) / 8;
}

// Gives all four edges of a transform block a strength, as far as they lie on the grid of 8.
inline void hevc_mark_edges(const HEVCDEC_LOCAL_CONTEXT& lc, int x, int y, int log2_size, uint32_t strength) {
  const int start[2] = {lc.ctx->InCtb(x), lc.ctx->InCtb(y)};
  const int size = 1 << log2_size;
  const uint32_t run = hevc_ones(size >> 2) * strength;
  for (const int direction : {kHevcVerticalEdge, kHevcHorizontalEdge}) {
    // Of a block of 4 only one edge does, which both sums come to.
    const uint32_t segments = run << (start[!direction] >> 2);
    lc.ctb->edges[direction][(start[direction] + 4) >> 3] |= segments;
    lc.ctb->edges[direction][(start[direction] + size) >> 3] |= segments;
  }
}

// ---- The border of what is decoded ----

inline const HEVCDEC_MV_FIELD& hevc_above_left(const HEVCDEC_LOCAL_CONTEXT& lc, int y) {
  const bool starts = lc.left_starts >> (lc.ctx->InCtb(y) >> 2) & 1;
  const HEVCDEC_MV_FIELD* rows = starts ? lc.ctx->above_left : lc.ctx->left;
  return rows[y >> 2];
}

// Makes a prediction block of the current coding unit the neighbour of those right of it and below it.
inline void hevc_store_block(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, const HevcMotion& motion,
                             uint8_t intra_pred_mode) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const int columns = block.width >> 2;
  const int rows = block.height >> 2;
  const int first_row = ctx.InCtb(block.y) >> 2;
  const HEVCDEC_MV_FIELD field = {
      motion,
      intra_pred_mode,
      static_cast<uint8_t>(lc.cu.ct_depth << 1 | lc.cu.skip),
      {static_cast<uint8_t>((ctx.InCtb(block.x) >> 2) + columns), static_cast<uint8_t>(first_row + rows)}};
  HEVCDEC_MV_FIELD* above = ctx.above + (block.x >> 2);
  HEVCDEC_MV_FIELD* left = ctx.left + (block.y >> 2);
  ctx.above_left[block.y >> 2] = above[columns - 1];
  lc.left_starts = (lc.left_starts & ~(hevc_ones(rows) << first_row)) | 1u << first_row;
  // As one value: the compiler would put the record together anew for every store, and wait for its pieces.
  using Whole = uint8_t __attribute__((vector_size(sizeof(field))));
  const auto whole = std::bit_cast<Whole>(field);
  for (int i = 0; i < columns; ++i) std::memcpy(static_cast<void*>(above + i), &whole, sizeof(whole));
  for (int i = 0; i < rows; ++i) std::memcpy(static_cast<void*>(left + i), &whole, sizeof(whole));
}

// For the pictures that will take this one as collocated.
inline void hevc_store_col_motion(const HEVCDEC_CONTEXT& ctx, const HevcBlock& block, const HevcColMotion& motion) {
  const int first = (block.x + 15) >> 4;
  const int count = ((block.x + block.width + 15) >> 4) - first;
  const int end = (block.y + block.height + 15) >> 4;
  HevcColMotion* field = ctx.current_picture->motion_field + first;
  const int stride = ctx.motion_field_width;
  for (int y = (block.y + 15) >> 4; y < end; ++y) std::fill_n(field + y * stride, count, motion);
}
