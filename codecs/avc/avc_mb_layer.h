#pragma once

#include <algorithm>
#include <cstring>

#include "codecs/avc/avc_types.h"

// Steps of the macroblock layer that don't depend on the entropy coder.

// A record that stands for an unavailable neighbour.
constexpr AVCDEC_MB_RECORD avc_neighbour(unsigned mb_flags, unsigned cbp_flags) {
  AVCDEC_MB_RECORD record = {};
  record.mb_flags = static_cast<uint16_t>(mb_flags);
  record.cbp_flags = static_cast<uint16_t>(cbp_flags);
  return record;
}

// Record and counts of a PCM macroblock.
inline void avc_mark_pcm(AVCDEC_CONTEXT* ctx) {
  constexpr int kFullCount = 16;
  ctx->cur_mb->cbp_flags = kCbpPcm;
  ctx->intra16_mode = 0;
  for (int y = 0; y < 4; ++y) std::memset(ctx->nz_cache + kCacheFirst + 8 * y, kFullCount, 4);
  for (int y = 0; y < 2; ++y) {
    std::memset(ctx->nz_cache + kCacheCb + 8 * y, kFullCount, 2);
    std::memset(ctx->nz_cache + kCacheCr + 8 * y, kFullCount, 2);
  }
}

// Prediction modes of an intra NxN macroblock lie in ipred_cache. This sets the cells of the neighbours; -1 makes
// the mode predicted from them DC.
inline void avc_set_mode_neighbours(AVCDEC_CONTEXT* ctx) {
  int8_t* cell = ctx->ipred_cache + kCacheFirst;
  const bool constrained = ctx->cur_pps->constrained_intra_pred_flag;
  const auto without_modes = [&](unsigned flags) {
    return static_cast<int8_t>(constrained && !(flags & kMbIntra) ? -1 : 2);
  };

  const unsigned left = ctx->mb_avail & kAvcLeft ? ctx->cur_mb[-1].mb_flags : 0u;
  if (left & kMbIntraNxN) {
    // The macroblock to the left was the last one read.
    for (int y = 0; y < 4; ++y) cell[8 * y - 1] = cell[8 * y + 3];
  } else {
    const int8_t mode = ctx->mb_avail & kAvcLeft ? without_modes(left) : int8_t{-1};
    for (int y = 0; y < 4; ++y) cell[8 * y - 1] = mode;
  }

  const AVCDEC_MB_RECORD& top = ctx->top_records[ctx->mb_x];
  if (!(ctx->mb_avail & kAvcTop)) {
    std::memset(cell - 8, -1, 4);
  } else if (top.mb_flags & kMbIntraNxN) {
    std::memcpy(cell - 8, top.ipred_bottom, 4);
  } else {
    std::memset(cell - 8, without_modes(top.mb_flags), 4);
  }
}

// Reads the modes into ipred_cache and the record; read(predicted) answers the next one. False: there is no such mode.
template <class Read>
inline bool avc_read_modes(AVCDEC_CONTEXT* ctx, Read read) {
  avc_set_mode_neighbours(ctx);
  const bool large = ctx->cur_mb->mb_flags & kMbTransform8x8;
  for (int block = 0; block < 16; block += large ? 4 : 1) {
    const int x = (block & 1) + (block >> 1 & 2);
    const int y = (block >> 1 & 1) + (block >> 2 & 2);
    int8_t* cell = ctx->ipred_cache + kCacheFirst + 8 * y + x;
    const int predicted = std::min(cell[-1], cell[-8]);
    const int mode = read(predicted < 0 ? 2 : predicted);
    if (mode > 8) return false;
    cell[0] = static_cast<int8_t>(mode);
    if (large) cell[1] = cell[8] = cell[9] = cell[0];
  }
  std::memcpy(ctx->cur_mb->ipred_bottom, ctx->ipred_cache + kCacheFirst + 24, 4);
  return true;
}
