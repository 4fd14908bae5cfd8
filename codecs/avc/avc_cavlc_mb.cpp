/*
 * Parses one CAVLC macroblock from the bit reader into its record and the context.
 * AVCDEC_read_one_mb_cavld takes the skip run first, then mb_type, then prediction modes or
 * motion, and last the pattern, QP delta and residual. The skip run stays in the context between
 * macroblocks. Helpers answer false for values out of range, which ends the macroblock with 0; 1
 * means it was read or skipped.
 */
#include "codecs/avc/avc_cavlc_mb.h"

#include "codecs/avc/avc_cavlc_tables.h"
#include "codecs/avc/avc_mb_layer.h"
#include "codecs/avc/avc_motion.h"
#include "codecs/avc/avc_syntax.h"

namespace {

constexpr uint16_t AVCDEC_PSLICE_MBTYPE_MAP[5] = {0x1000, 0x3001, 0x3002, 0x3003, 0x3203};

constexpr uint16_t AVCDEC_BSLICE_MBTYPE_MAP[23] = {
    0x0800, 0x1000, 0x4000, 0x5000, 0x3001, 0x3002, 0xC001, 0xC002, 0x9001, 0x9002, 0x6001, 0x6002,
    0xB001, 0xB002, 0xE001, 0xE002, 0x7001, 0x7002, 0xD001, 0xD002, 0xF001, 0xF002, 0xF003,
};

constexpr uint32_t kIntraPcm = 25;

bool read_intra_type(AVCDEC_CONTEXT* ctx, uint32_t type) {
  AVCDEC_MB_RECORD& mb = *ctx->cur_mb;
  if (type > kIntraPcm) return false;
  if (type == 0) {
    mb.mb_flags = kMbIntraNxN;
  } else if (type == kIntraPcm) {
    mb.mb_flags = kMbPcm;
  } else {
    static constexpr uint8_t kModes[4] = {2, 1, 0, 3};
    // Types 1 to 24 pack mode, chroma and luma pattern into one number. Type 18: 17 % 4 = 1 is
    // horizontal, 17 / 4 % 3 = 1 is chroma DC only, and from 13 on all luma is coded.
    ctx->intra16_mode = kModes[(type - 1) % 4];
    // Vertical and plane prediction need the row above, horizontal prediction the column to the left.
    if (ctx->mb_y == 0 && (ctx->intra16_mode >= 2 || (ctx->intra16_mode == 1 && ctx->mb_x == 0))) return false;
    mb.mb_flags = kMbIntra16x16;
    mb.cbp_flags = static_cast<uint16_t>((type - 1) / 4 % 3 << 4 | (type >= 13 ? kCbpLuma : 0));
  }
  return true;
}

void AVCDEC_read_ipcm_cavld(AVCDEC_CONTEXT* ctx) {
  zelvo::BitReader& reader = ctx->bits.reader;
  reader.Align();
  // 256 luma samples and twice 64 chroma samples, one byte each.
  for (int i = 0; i < 384; ++i) ctx->coef_buf[i] = static_cast<int16_t>(reader.Read(8));
  avc_mark_pcm(ctx);
}

bool read_intra_prediction(AVCDEC_CONTEXT* ctx) {
  AVCDEC_MB_RECORD& mb = *ctx->cur_mb;
  zelvo::BitReader& reader = ctx->bits.reader;
  if (mb.mb_flags & kMbIntraNxN) {
    if (ctx->allow_8x8 && reader.Flag()) mb.mb_flags |= kMbTransform8x8;
    const bool exist = avc_read_modes(ctx, [&reader](int predicted) {
      if (reader.Flag()) return predicted;
      const int mode = static_cast<int>(reader.Read(3));
      // With 2 predicted, 1 stays 1 and 2 becomes 3, as the predicted mode itself needs only the
      // flag.
      return mode < predicted ? mode : mode + 1;
    });
    if (!exist) return false;
    if (ctx->watermark_on && ctx->slice_type == kAvcI) AVCDEC_get_watermark_intrapred(ctx);
  }
  const uint32_t mode = reader.ReadUe();
  if (mode > 3) return false;
  mb.mb_flags |= static_cast<uint16_t>(mode << kMbChromaModeShift);
  return true;
}

bool read_pattern(AVCDEC_CONTEXT* ctx) {
  AVCDEC_MB_RECORD& mb = *ctx->cur_mb;
  zelvo::BitReader& reader = ctx->bits.reader;
  const uint32_t code = reader.ReadUe();
  if (code > 47) return false;
  // Intra 16x16 doesn't come here, so whatever isn't NxN is inter and takes the second column.
  mb.cbp_flags = AVCDEC_NCBP[code][mb.mb_flags & kMbIntraNxN ? 0 : 1];
  // Flag() consumes a bit, so it must stay behind the conditions under which that bit is in the
  // stream.
  if (!(mb.mb_flags & kMbIntra) && ctx->allow_8x8 && (mb.cbp_flags & kCbpLuma) && reader.Flag())
    mb.mb_flags |= kMbTransform8x8;
  return true;
}

bool read_residual(AVCDEC_CONTEXT* ctx) {
  const int32_t delta = ctx->bits.reader.ReadSe();
  if (delta != 0) {
    ctx->qp_changed = 1;
    AVCDEC_update_qp(ctx, delta);
  }
  return AVCDEC_cavld_block_residual(ctx);
}

// Whether the macroblock is skipped. A run that leaves the picture is no run.
bool read_skip(AVCDEC_CONTEXT* ctx, bool& skipped) {
  // A negative skip_run means that a run has to be read. A run of 2 skips two macroblocks while
  // falling to 0; the third finds 0, is coded and leaves -1, so the one after it reads a new run.
  // The run may at most reach the end of the picture, or of the field, which has half the rows.
  if (ctx->skip_run < 0) {
    const int left = (ctx->mb_height >> ctx->field_pic) * ctx->mb_width - (ctx->mb_y * ctx->mb_width + ctx->mb_x);
    const uint32_t run = ctx->bits.reader.ReadUe();
    if (run > static_cast<uint32_t>(left)) return false;
    ctx->skip_run = static_cast<int32_t>(run);
  }
  skipped = ctx->skip_run > 0;
  --ctx->skip_run;
  return true;
}

}  // namespace

int32_t AVCDEC_read_one_mb_cavld(AVCDEC_CONTEXT* ctx) {
  AVCDEC_MB_RECORD& mb = *ctx->cur_mb;
  mb.cbp_flags = 0;
  ctx->allow_8x8 = ctx->cur_pps->transform_8x8_mode_flag;

  bool skipped = false;
  if (ctx->slice_type != kAvcI && !read_skip(ctx, skipped)) return 0;
  if (skipped && ctx->slice_type == kAvcP) {
    mb.mb_flags = kMbSkip | kMbPart0List0;
    AVCDEC_skip_mv(ctx);
    return 1;
  }
  if (skipped) {
    mb.mb_flags = static_cast<uint16_t>(kMbDirect | AVCDEC_direct_mv(ctx));
    return 1;
  }

  uint32_t type = ctx->bits.reader.ReadUe();
  // Intra types follow the inter types of the slice: 5 in a P slice is intra type 0, and 48 in a B
  // slice is 48 - 23 = 25, PCM.
  const uint32_t inter_types = ctx->slice_type == kAvcI ? 0 : ctx->slice_type == kAvcP ? 5 : 23;
  if (type >= inter_types) {
    if (!read_intra_type(ctx, type - inter_types)) return 0;
    if (mb.mb_flags == kMbPcm) {
      AVCDEC_read_ipcm_cavld(ctx);
      return 1;
    }
    if (!read_intra_prediction(ctx)) return 0;
  } else {
    mb.mb_flags = ctx->slice_type == kAvcP ? AVCDEC_PSLICE_MBTYPE_MAP[type] : AVCDEC_BSLICE_MBTYPE_MAP[type];
    if (mb.mb_flags & kMbDirect) {
      mb.mb_flags = static_cast<uint16_t>(kMbDirect | AVCDEC_direct_mv(ctx));
      // read_pattern checks allow_8x8 before it reads the transform flag, so this has to be
      // settled first.
      if (!ctx->cur_sps->direct_8x8_inference_flag) ctx->allow_8x8 = 0;
    } else {
      if (!AVCDEC_cavld_motion_vec(ctx)) return 0;
      if ((mb.mb_flags & kMbShape) == kMbSub8x8) ctx->allow_8x8 = 0;
    }
  }

  if (!(mb.mb_flags & kMbIntra16x16) && !read_pattern(ctx)) return 0;
  // Intra 16x16 has a QP delta and a DC block to read even when its pattern is 0.
  if ((mb.cbp_flags != 0 || (mb.mb_flags & kMbIntra16x16)) && !read_residual(ctx)) return 0;
  if (ctx->watermark_on && ctx->slice_type == kAvcI) AVCDEC_get_watermark_chromaAC(ctx);
  return 1;
}
