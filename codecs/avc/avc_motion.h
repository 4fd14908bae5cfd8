#pragma once

#include <algorithm>
#include <cstdint>

#include "codecs/avc/avc_types.h"

// Motion data of the macroblock at ctx->cur_mb, in ref_cache and mv_cache.

// Each of these fills the macroblock's cells and keeps its bottom row for the macroblocks below.
void AVCDEC_skip_mv(AVCDEC_CONTEXT* ctx);  // P_Skip
// B_Skip and B_Direct_16x16. Answers the shape of the motion.
unsigned AVCDEC_direct_mv(AVCDEC_CONTEXT* ctx);
// Read the motion of the partitions that mb_flags names. 0: damaged.
int32_t AVCDEC_cavld_motion_vec(AVCDEC_CONTEXT* ctx);
int32_t AVCDEC_cabad_motion_vec(AVCDEC_CONTEXT* ctx);

// B_8x8 before its indices are read: derives the quadrants whose bit is set in direct.
void AVCDEC_direct_mv_8x8(AVCDEC_CONTEXT* ctx, unsigned direct);

// The motion of the macroblock is complete: keeps its bottom row and calls in the samples it points to.
void AVCDEC_save_border_mv(AVCDEC_CONTEXT* ctx);

// Availability of the neighbours of block (x, y), width blocks wide, from that of the macroblock's.
struct AvcBlockAvail {
  uint8_t bits[5][16][16];  // width, block, macroblock's availability
  constexpr AvcBlockAvail() : bits() {
    // Place of each block in decoding order.
    constexpr int order[16] = {0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15};
    for (int width : {1, 2, 4}) {
      for (int block = 0; block < 16; ++block) {
        for (unsigned mb = 0; mb < 16; ++mb) {
          const int x = block & 3;
          const int y = block >> 2;
          const int right = x + width;
          unsigned avail = 0;
          if (x > 0 || (mb & kAvcLeft)) avail |= kAvcLeft;
          if (y > 0 || (mb & kAvcTop)) avail |= kAvcTop;
          if (y == 0 ? (mb & (right < 4 ? kAvcTop : kAvcTopRight)) != 0
                     : right < 4 && order[block - 4 + width] < order[block])
            avail |= kAvcTopRight;
          if (mb & (y == 0 ? (x == 0 ? kAvcTopLeft : kAvcTop) : (x == 0 ? kAvcLeft : 0)) || (x > 0 && y > 0))
            avail |= kAvcTopLeft;
          bits[width][block][mb] = static_cast<uint8_t>(avail);
        }
      }
    }
  }
};
inline constexpr AvcBlockAvail kAvcBlockAvail;

inline int16_t avc_median(int a, int b, int c) {
  return static_cast<int16_t>(std::max(std::min(std::max(a, b), c), std::min(a, b)));
}

// The vector predicted for the block at a cell, width blocks wide, whose index is in place.
inline AVCDEC_MV AVCDEC_pred_mv(const int8_t* ref, const AVCDEC_MV* mv, unsigned avail, int width) {
  const int index = ref[0];
  const int c_cell = avail & kAvcTopRight ? width - 8 : -9;
  const AVCDEC_MV a = mv[-1];
  const AVCDEC_MV b = mv[-8];
  const AVCDEC_MV c = mv[c_cell];
  const bool same_a = ref[-1] == index;
  const bool same_b = ref[-8] == index;
  const bool same_c = ref[c_cell] == index;
  const int same = same_a + same_b + same_c;
  if (same == 1) return same_a ? a : same_b ? b : c;
  if (same == 0 && avail == kAvcLeft) return a;
  return {avc_median(a.x, b.x, c.x), avc_median(a.y, b.y, c.y)};
}

template <int WIDTH, int HEIGHT, class Cell>
[[gnu::always_inline]] inline void avc_fill(Cell* cell, Cell value, int stride = 8) {
  for (int y = 0; y < HEIGHT; ++y)
    for (int x = 0; x < WIDTH; ++x) cell[y * stride + x] = value;
}
