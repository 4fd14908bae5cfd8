/*
 * Reads the residual levels of one macroblock in stream order: luma DC, luma blocks, both chroma
 * DC blocks, chroma AC. Each block's count goes into nz_cache, where it selects the code table of
 * the blocks to its right and below, so the order of the blocks can't change. A negative count
 * means damage and ends the macroblock.
 */
#include <cstring>

#include "codecs/avc/avc_cavlc_block.h"
#include "codecs/avc/avc_cavlc_mb.h"
#include "codecs/avc/avc_scan.h"

namespace {

// The block at a cell of nz_cache, with its count.
template <int MAX>
[[gnu::always_inline]] inline bool read_block(zelvo::BitReader& reader, uint8_t* cell, const uint8_t* scan,
                                              int16_t* levels) {
  // The cache has rows of 8 cells: -1 is the block to the left, -8 the one above.
  const TokenTable table = kTokenTables.by_sum[cell[-1] + cell[-8]];
  const int count = AVCDEC_cavld_cof4x4<MAX>(reader, table, scan, levels);
  *cell = static_cast<uint8_t>(count);
  return count >= 0;
}

constexpr int kQuadrantCell[4] = {kCacheFirst, kCacheFirst + 2, kCacheFirst + 16, kCacheFirst + 18};

template <int MAX>
[[gnu::noinline]] bool AVCDEC_cavld_luma_ac(AVCDEC_CONTEXT* ctx) {
  zelvo::BitReader reader = ctx->bits.reader;
  // For 15 levels the scan starts one place later, because the DC level comes in a block of its
  // own.
  const uint8_t* scan = AVCDEC_ZIGSCAN_TAB[ctx->field_pic] + 16 - MAX;
  for (int q = 0; q < 4; ++q) {
    if (!(ctx->cur_mb->cbp_flags >> q & 1)) continue;
    // Blocks of 16 levels, four to a row: the last one (q 3, i 3) starts at 128 + 32 + 64 + 16 =
    // 240.
    int16_t* levels = ctx->coef_buf + 128 * (q >> 1) + 32 * (q & 1);
    for (int i = 0; i < 4; ++i) {
      const int cell = kQuadrantCell[q] + 8 * (i >> 1) + (i & 1);
      if (!read_block<MAX>(reader, ctx->nz_cache + cell, scan, levels + 64 * (i >> 1) + 16 * (i & 1))) return false;
    }
  }
  // Written back only on success; after damage ctx keeps the position before these blocks.
  ctx->bits.reader = reader;
  return true;
}

// A quadrant's levels come as four blocks that take its scan positions in turn.
[[gnu::noinline]] bool AVCDEC_cavld_luma_idct8x8(AVCDEC_CONTEXT* ctx) {
  zelvo::BitReader reader = ctx->bits.reader;
  for (int q = 0; q < 4; ++q) {
    if (!(ctx->cur_mb->cbp_flags >> q & 1)) continue;
    uint8_t* cell = ctx->nz_cache + kQuadrantCell[q];
    for (int i = 0; i < 4; ++i)
      if (!read_block<16>(reader, cell + 8 * (i >> 1) + (i & 1), AVCDEC_ZIGZAG_8x8[ctx->field_pic][i],
                          ctx->coef_buf + 64 * q))
        return false;
    // A set bit may still bring four empty blocks. The bit is then cleared, so that cbp_flags
    // marks only quadrants with levels.
    if ((cell[0] | cell[1] | cell[8] | cell[9]) == 0) ctx->cur_mb->cbp_flags &= static_cast<uint16_t>(~(1u << q));
  }
  ctx->bits.reader = reader;
  return true;
}

[[gnu::noinline]] bool AVCDEC_cavld_chroma_ac(AVCDEC_CONTEXT* ctx) {
  zelvo::BitReader reader = ctx->bits.reader;
  const uint8_t* scan = AVCDEC_ZIGSCAN_TAB[ctx->field_pic] + 1;
  for (int i = 0; i < 8; ++i) {
    // Blocks 0 to 3 are Cb, 4 to 7 Cr. Block 6 is the lower left one of Cr, with its levels at 256
    // + 96 = 352.
    uint8_t* cell = ctx->nz_cache + (i < 4 ? kCacheCb : kCacheCr) + 8 * (i >> 1 & 1) + (i & 1);
    if (!read_block<15>(reader, cell, scan, ctx->coef_buf + 256 + 16 * i)) return false;
  }
  ctx->bits.reader = reader;
  return true;
}

[[gnu::noinline]] bool read_luma_dc(AVCDEC_CONTEXT* ctx) {
  // The table follows from the neighbours of the first luma block. The count isn't stored, since
  // that cell is for the block's AC count.
  const uint8_t* cell = ctx->nz_cache + kCacheFirst;
  std::memset(ctx->dc_buf, 0, sizeof ctx->dc_buf);
  return AVCDEC_cavld_cof4x4<16>(ctx->bits.reader, kTokenTables.by_sum[cell[-1] + cell[-8]],
                                 AVCDEC_ZIGSCAN_TAB[ctx->field_pic], ctx->dc_buf) >= 0;
}

[[gnu::noinline]] bool AVCDEC_cavld_chroma_dc2x2(AVCDEC_CONTEXT* ctx, int16_t* levels) {
  // Each DC level goes to the first place of its block of 16, which the AC scan leaves out.
  static constexpr uint8_t kPlaces[4] = {0, 16, 32, 48};
  return AVCDEC_cavld_cof4x4<4>(ctx->bits.reader, kTokenDc, kPlaces, levels) >= 0;
}

}  // namespace

int32_t AVCDEC_cavld_block_residual(AVCDEC_CONTEXT* ctx) {
  const unsigned flags = ctx->cur_mb->mb_flags;
  const unsigned cbp = ctx->cur_mb->cbp_flags;
  if (flags & kMbIntra16x16) {
    // Luma DC is coded even when no luma bit of cbp is set.
    if (!read_luma_dc(ctx)) return 0;
    if ((cbp & kCbpLuma) && !AVCDEC_cavld_luma_ac<15>(ctx)) return 0;
  } else if (cbp & kCbpLuma) {
    if (!(flags & kMbTransform8x8 ? AVCDEC_cavld_luma_idct8x8(ctx) : AVCDEC_cavld_luma_ac<16>(ctx))) return 0;
  }
  if (cbp & kCbpChroma) {
    if (!AVCDEC_cavld_chroma_dc2x2(ctx, ctx->coef_buf + 256)) return 0;
    if (!AVCDEC_cavld_chroma_dc2x2(ctx, ctx->coef_buf + 320)) return 0;
    // The DC levels of both planes come before any AC level; AC follows only for the value 0x20.
    if ((cbp & kCbpChroma) == 0x20 && !AVCDEC_cavld_chroma_ac(ctx)) return 0;
  }
  return 1;
}
