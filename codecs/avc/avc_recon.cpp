/*
 * AVCDEC_recon_one_macroblock leads the way: it files counts and QP in the macroblock's record,
 * gets the deblocking strengths, predicts, adds the residual, saves the borders and deblocks last.
 * Intra prediction takes its outer neighbours from intra_left and the intra_top rows, never from
 * the picture, where they may already be filtered. As intra_left holds just one macroblock's edge,
 * macroblocks of a row must come from left to right. Sample work goes through AVCDEC_simd_funcs,
 * with separate kernels for streams with and without scaling lists.
 */
#include <cstring>

#include "codecs/avc/avc_types.h"
#include "codecs/support/lanes.h"

// One macroblock from its syntax to final samples. It is deblocked at once, so what later macroblocks predict from is
// kept apart before.

namespace {

// Available neighbours of the 4x4 blocks of a macroblock, by its own: a nibble for each block of a row. A block above
// and to the right counts where it comes earlier in decoding order.
struct BlockAvailability {
  uint16_t row[16][4];
  constexpr BlockAvailability() : row() {
    for (unsigned mb = 0; mb < 16; ++mb) {
      for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 4; ++x) {
          // The upper right of column 3 lies in the macroblock to the right. That of column 1 in
          // an odd row lies in a quadrant that is coded later: block (1, 1) would need (2, 0).
          const bool later = x == 3 || (x == 1 && y % 2 == 1);
          const auto has = [&](AvcNeighbour n) { return (mb & n) != 0; };
          unsigned bits = 0;
          if (x > 0 || has(kAvcLeft)) bits |= kAvcLeft;
          if (y > 0 || has(kAvcTop)) bits |= kAvcTop;
          // In the top row the neighbour belongs to the macroblock above, or for column 3 to the
          // one above and to the right.
          if (y == 0 ? has(x == 3 ? kAvcTopRight : kAvcTop) : !later) bits |= kAvcTopRight;
          if (x > 0 ? (y > 0 || has(kAvcTop)) : has(y > 0 ? kAvcLeft : kAvcTopLeft)) bits |= kAvcTopLeft;
          row[mb][y] = static_cast<uint16_t>(row[mb][y] | bits << 4 * x);
        }
      }
    }
  }
  unsigned operator()(unsigned mb, int x, int y) const { return row[mb][y] >> 4 * x & 15; }
};
constexpr BlockAvailability AVCDEC_B16_B4_MAP;

// Neighbours that intra prediction may use; with constrained prediction only intra ones.
unsigned AVCDEC_update_intra_mb_avail(const AVCDEC_CONTEXT* ctx) {
  unsigned avail = ctx->mb_avail;
  if (!ctx->cur_pps->constrained_intra_pred_flag) return avail;
  const AVCDEC_MB_RECORD* above = ctx->top_records + ctx->mb_x;
  const auto keep_intra = [&](AvcNeighbour n, const AVCDEC_MB_RECORD& mb) {
    // The record is read only if the neighbour is available, so picture edges do not matter here.
    if ((avail & n) && !(mb.mb_flags & kMbIntra)) avail &= ~unsigned{n};
  };
  keep_intra(kAvcLeft, ctx->cur_mb[-1]);
  keep_intra(kAvcTop, above[0]);
  keep_intra(kAvcTopRight, above[1]);
  keep_intra(kAvcTopLeft, above[-1]);
  return avail;
}

// Same order as the 4x4 lists in level_scale4x4, which these values index. Cr must directly follow
// Cb, as add_chroma takes cb + 1.
enum ScalingList { kIntraY, kIntraCb, kIntraCr, kInterY, kInterCb, kInterCr };

void add_luma8x8(const AVCDEC_CONTEXT* ctx, uint8_t* dst, int16_t* coeffs, bool inter) {
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  if (ctx->scaling_on) {
    // The inter flag is itself the index: 0 is the intra list, 1 the inter one. The row goes by QP
    // % 6, so the full QP is handed over too.
    kernels.luma8x8_scal_dequant_idct8x8(dst, coeffs, ctx->line_stride, ctx->level_scale8x8[inter][ctx->qp_mod6[0]],
                                         ctx->slice_qp);
  } else {
    kernels.luma8x8_dequant_idct8x8(dst, coeffs, AVCDEC_DEQUANT8x8_SHIFT_TBL[ctx->slice_qp], ctx->line_stride);
  }
}

// Coefficients 0 to 255 are luma, and chroma starts behind them at 256. The argument cb names the
// Cb list, intra or inter.
void add_chroma(const AVCDEC_CONTEXT* ctx, uint8_t* dst, int16_t* coeffs, ScalingList cb) {
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  if (!(ctx->cur_mb->cbp_flags & kCbpChroma)) return;
  if (ctx->scaling_on) {
    const int32_t* scale[2] = {ctx->level_scale4x4[cb][ctx->qp_mod6[1]], ctx->level_scale4x4[cb + 1][ctx->qp_mod6[2]]};
    kernels.cr8x8_scal_dequant_idct4x4(dst, coeffs + 256, ctx->line_stride, scale, ctx->chroma_qp);
  } else {
    kernels.cr8x8_dequant_idct4x4(dst, coeffs + 256, ctx->dequant_rows[1], ctx->dequant_rows[2], ctx->line_stride);
  }
}

void recon_intra16x16(const AVCDEC_CONTEXT* ctx, int16_t* coeffs, uint8_t* luma, const uint8_t* top, unsigned avail) {
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  const int stride = ctx->line_stride;
  const int cbp = ctx->cur_mb->cbp_flags;
  kernels.intra_luma_pred16x16[ctx->intra16_mode](luma, ctx->intra_left, top, avail, stride);
  if (ctx->scaling_on) {
    // Called even if cbp has no luma bits, because the DC values come separately in dc_buf.
    kernels.luma16x16_scal_dequant_idct4x4(luma, ctx->dc_buf, coeffs, ctx->slice_qp,
                                           ctx->level_scale4x4[kIntraY][ctx->qp_mod6[0]], stride, cbp);
  } else {
    kernels.luma16x16_dequant_idct4x4(luma, ctx->dc_buf, coeffs, ctx->dequant_rows[0], stride, cbp);
  }
}

// Each quadrant gets its residual before the next is predicted, since the next one reads its
// finished samples.
void recon_intra8x8(const AVCDEC_CONTEXT* ctx, int16_t* coeffs, uint8_t* luma, const uint8_t* top, unsigned avail) {
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  const int stride = ctx->line_stride;
  const int8_t* modes = ctx->ipred_cache + kCacheFirst;
  for (int y = 0; y < 2; ++y) {
    for (int x = 0; x < 2; ++x) {
      uint8_t* dst = luma + 8 * x + 8 * y * ptrdiff_t{stride};
      // Left, top and upper left are those of the quadrant's first 4x4 block, but the upper right
      // is that of the block beside it. For quadrant 2 this is block (1, 2), whose upper right is
      // already decoded; for quadrant 3 it is (3, 2), which has none.
      const unsigned corners = AVCDEC_B16_B4_MAP(avail, 2 * x, 2 * y) & ~unsigned{kAvcTopRight};
      const unsigned block = corners | (AVCDEC_B16_B4_MAP(avail, 2 * x + 1, 2 * y) & kAvcTopRight);
      // At the left edge the neighbours are packed in intra_left, one byte apart; further in they
      // are a picture column, one stride apart. Modes are kept per 4x4 block in rows of eight
      // cells, so 16 * y goes down two rows.
      kernels.intra_luma_pred8x8[modes[16 * y + 2 * x]](dst, x == 0 ? ctx->intra_left + 8 * y : dst - 1,
                                                        y == 0 ? top + 8 * x : dst - stride, block, stride,
                                                        x == 0 ? 1 : stride, y);
      const int quadrant = 2 * y + x;
      if (ctx->cur_mb->cbp_flags & 1 << quadrant) add_luma8x8(ctx, dst, coeffs + 64 * quadrant, false);
    }
  }
}

void recon_intra4x4(const AVCDEC_CONTEXT* ctx, int16_t* coeffs, uint8_t* luma, const uint8_t* top, unsigned avail) {
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  const int stride = ctx->line_stride;
  const int32_t* scale = ctx->level_scale4x4[kIntraY][ctx->qp_mod6[0]];
  // Raster order is enough, since a block needs only its left neighbour and the row above. The
  // availability map still follows coding order: block (1, 1) must not use (2, 0), although that
  // one is finished by now.
  for (int y = 0; y < 4; ++y) {
    for (int x = 0; x < 4; ++x, coeffs += 16) {
      const int cell = kCacheFirst + 8 * y + x;
      uint8_t* dst = luma + 4 * x + 4 * y * ptrdiff_t{stride};
      kernels.intra_luma_pred4x4[ctx->ipred_cache[cell]](
          dst, x == 0 ? ctx->intra_left + 4 * y : dst - 1, y == 0 ? top + 4 * x : dst - stride,
          AVCDEC_B16_B4_MAP(avail, x, y), stride, x == 0 ? 1 : stride, y);
      // A block without coefficients is complete after prediction; the loop header still moves
      // coeffs on by 16.
      if (!ctx->nz_cache[cell]) continue;
      if (ctx->scaling_on) {
        kernels.luma4x4_scal_dequant_idct4x4(dst, coeffs, stride, scale, ctx->slice_qp);
      } else {
        kernels.luma4x4_dequant_idct4x4(dst, coeffs, ctx->dequant_rows[0], stride);
      }
    }
  }
}

void add_inter_residual(const AVCDEC_CONTEXT* ctx, int16_t* coeffs, uint8_t* luma, uint8_t* chroma) {
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  const int stride = ctx->line_stride;
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    if (!(ctx->cur_mb->cbp_flags & 1 << quadrant)) continue;
    const int x = quadrant & 1, y = quadrant >> 1;
    uint8_t* dst = luma + 8 * x + 8 * y * ptrdiff_t{stride};
    if (ctx->cur_mb->mb_flags & kMbTransform8x8) {
      // With the 8x8 transform, coefficients lie in runs of 64 for each quadrant.
      add_luma8x8(ctx, dst, coeffs + 64 * quadrant, true);
    } else if (ctx->scaling_on) {
      // With the 4x4 transform, blocks of 16 coefficients lie in raster order. Quadrant 3 starts
      // at block 10, and 128 + 32 = 160 = 10 * 16.
      kernels.luma8x8_scal_dequant_idct4x4(dst, coeffs + 128 * y + 32 * x, stride,
                                           ctx->level_scale4x4[kInterY][ctx->qp_mod6[0]], ctx->slice_qp);
    } else {
      kernels.luma8x8_dequant_idct4x4(dst, coeffs + 128 * y + 32 * x, ctx->dequant_rows[0], stride);
    }
  }
  add_chroma(ctx, chroma, coeffs, kInterCb);
}

// Must run before deblocking, as intra prediction uses unfiltered samples. The right edge goes to
// intra_left: 16 luma bytes, then 8 interleaved chroma pairs. The bottom rows go to separate
// buffers, because the next macroblock still needs the last sample above this one as its upper
// left.
void AVCDEC_backup_intra_border_c(AVCDEC_CONTEXT* ctx, const uint8_t* luma, const uint8_t* chroma) {
  const ptrdiff_t stride = ctx->line_stride;
  for (int y = 0; y < 16; ++y) ctx->intra_left[y] = luma[15 + y * stride];
  for (int y = 0; y < 8; ++y) std::memcpy(ctx->intra_left + 16 + 2 * y, chroma + 14 + y * stride, 2);
  std::memcpy(ctx->intra_next_luma + 16 * ctx->mb_x, luma + 15 * stride, 16);
  std::memcpy(ctx->intra_next_chroma + 16 * ctx->mb_x, chroma + 7 * stride, 16);
}

#if ZELVO_LANES
// Must store the same bytes as AVCDEC_backup_intra_border_c.
void backup_intra_border(AVCDEC_CONTEXT* ctx, const uint8_t* luma, const uint8_t* chroma) {
  using lanes::load;
  const ptrdiff_t stride = ctx->line_stride;
  // Interleaving rows again and again brings their last samples together at the upper end.
  const auto four_rows = [&](int y) {
    const auto pair = [&](const uint8_t* at) { return _mm_unpacklo_epi8(load<4>(at), load<4>(at + stride)); };
    const uint8_t* at = luma + 12 + y * stride;
    // From columns 12 to 15 of four rows this makes four groups of four bytes, one for each
    // column. The last group is column 15, from top to bottom.
    return _mm_unpacklo_epi16(pair(at), pair(at + 2 * stride));
  };
  // The upper eight bytes now hold column 15 of rows 0 to 7, and those of lower hold rows 8 to 15.
  const __m128i upper = _mm_unpackhi_epi32(four_rows(0), four_rows(4));
  const __m128i lower = _mm_unpackhi_epi32(four_rows(8), four_rows(12));
  lanes::store<16>(ctx->intra_left, _mm_unpackhi_epi64(upper, lower));

  const auto four_pairs = [&](int y) {
    const auto pair = [&](const uint8_t* at) { return _mm_unpacklo_epi16(load<4>(at), load<4>(at + stride)); };
    const uint8_t* at = chroma + 12 + y * stride;
    // Here the unit is a Cb and Cr pair, so the upper half holds the last pair of each of four
    // rows.
    return _mm_unpacklo_epi32(pair(at), pair(at + 2 * stride));
  };
  lanes::store<16>(ctx->intra_left + 16, _mm_unpackhi_epi64(four_pairs(0), four_pairs(4)));

  lanes::store<16>(ctx->intra_next_luma + 16 * ctx->mb_x, load<16>(luma + 15 * stride));
  lanes::store<16>(ctx->intra_next_chroma + 16 * ctx->mb_x, load<16>(chroma + 7 * stride));
}
#endif

}  // namespace

// The plain version is set first, so the entry is valid whatever the processor offers.
void avc_fill_intra_border(AvcKernels& table, unsigned features) {
  table.backup_intra_border = AVCDEC_backup_intra_border_c;
#if ZELVO_LANES
  if (features & kAvcSse2) table.backup_intra_border = backup_intra_border;
#else
  static_cast<void>(features);
#endif
}

// Luma is predicted and completed by transform size, then chroma in one piece. Both use the same
// availability, already narrowed for constrained intra prediction.
void AVCDEC_recon_intra_mb(AVCDEC_CONTEXT* ctx, int16_t* coeffs, uint8_t* luma, uint8_t* chroma) {
  const unsigned avail = AVCDEC_update_intra_mb_avail(ctx);
  const uint16_t flags = ctx->cur_mb->mb_flags;
  const uint8_t* top = ctx->intra_top_luma + 16 * ctx->mb_x;
  if (flags & kMbIntra16x16) {
    recon_intra16x16(ctx, coeffs, luma, top, avail);
  } else if (flags & kMbTransform8x8) {
    recon_intra8x8(ctx, coeffs, luma, top, avail);
  } else {
    recon_intra4x4(ctx, coeffs, luma, top, avail);
  }
  AVCDEC_simd_funcs.intra_chroma_pred8x8[flags >> kMbChromaModeShift & 3](
      chroma, ctx->intra_left + 16, ctx->intra_top_chroma + 16 * ctx->mb_x, avail, ctx->line_stride);
  add_chroma(ctx, chroma, coeffs, kIntraCb);
}

// For PCM the coefficient buffer carries plain samples: 256 luma, 64 Cb from 256 and 64 Cr from
// 320. The picture interleaves chroma, so Cr at column 3 of row 1 goes from coeffs[331] to byte 7
// of that row.
void AVCDEC_recon_ipcm_mb(AVCDEC_CONTEXT* ctx, int16_t* coeffs, uint8_t* luma, uint8_t* chroma) {
  const ptrdiff_t stride = ctx->line_stride;
  for (int y = 0; y < 16; ++y) {
    for (int x = 0; x < 16; ++x) luma[y * stride + x] = static_cast<uint8_t>(coeffs[16 * y + x]);
  }
  for (int y = 0; y < 8; ++y) {
    for (int x = 0; x < 8; ++x) {
      chroma[y * stride + 2 * x] = static_cast<uint8_t>(coeffs[256 + 8 * y + x]);
      chroma[y * stride + 2 * x + 1] = static_cast<uint8_t>(coeffs[320 + 8 * y + x]);
    }
  }
  // Otherwise the samples would be taken for coefficients of the next macroblock.
  std::memset(coeffs, 0, 384 * sizeof *coeffs);
  ctx->prev_qp_delta = 0;
}

void AVCDEC_recon_one_macroblock(AVCDEC_CONTEXT* ctx, int16_t* coeffs) {
  AVCDEC_MB_RECORD* mb = ctx->cur_mb;
  uint8_t* luma = ctx->cur_pic->luma + ctx->luma_offset;
  uint8_t* chroma = ctx->cur_pic->chroma + ctx->chroma_offset;

  const uint8_t* counts = ctx->nz_cache;
  // Only the bottom row of each plane is kept, for the macroblock below: luma row 3, and row 1 of
  // Cb and Cr.
  std::memcpy(mb->nz_bottom, counts + kCacheFirst + 24, 4);
  std::memcpy(mb->nz_bottom + 4, counts + kCacheCb + 8, 2);
  std::memcpy(mb->nz_bottom + 6, counts + kCacheCr + 8, 2);
  mb->mb_qp = static_cast<int16_t>(ctx->slice_qp);

  // Every macroblock calls in a quarter of the lines that the one four columns on will write.
  constexpr int kAhead = 64;
  // 64 bytes are four macroblocks of 16. Each call starts four luma and two chroma lines further
  // down, so four columns together cover all 16 and 8 lines.
  const int quarter = ctx->mb_x & 3;
  AVCDEC_simd_funcs.prefetch_luma(luma + kAhead + 4 * quarter * ptrdiff_t{ctx->line_stride}, ctx->line_stride);
  AVCDEC_simd_funcs.prefetch_chroma(chroma + kAhead + 2 * quarter * ptrdiff_t{ctx->line_stride}, ctx->line_stride);

  alignas(16) uint8_t strength[32] = {};
  if (mb->mb_flags & kMbIntra) {
    if (ctx->deblock_on) AVCDEC_get_strength_intra(ctx, mb, strength, ctx->mb_x, ctx->mb_y);
    if (mb->mb_flags == kMbPcm) {
      AVCDEC_recon_ipcm_mb(ctx, coeffs, luma, chroma);
      // Deblocking treats PCM as QP 0, while slice_qp stays as the base for the next delta.
      // Setting qp_changed marks that one QP no longer fits the whole picture.
      mb->mb_qp = 0;
      ctx->qp_changed = 1;
    } else {
      AVCDEC_recon_intra_mb(ctx, coeffs, luma, chroma);
    }
  } else {
    if (ctx->deblock_on) AVCDEC_get_strength_inter(ctx, mb, strength, ctx->mb_x, ctx->mb_y);
    // Small partitions or finely derived direct motion force 4x4 compensation; otherwise the two
    // low flag bits pick the function.
    const int shape = mb->mb_flags & kMbSub8x8 ? kAvc4x4 : mb->mb_flags & 3;
    ctx->mc_func[shape](ctx);
    add_inter_residual(ctx, coeffs, luma, chroma);
  }
  // Has to stay between reconstruction and deblocking: earlier the samples are not finished, later
  // they are filtered.
  AVCDEC_simd_funcs.backup_intra_border(ctx, luma, chroma);
  if (ctx->deblock_on) AVCDEC_simd_funcs.deblock_one_mb(ctx, luma, chroma, strength);
}
