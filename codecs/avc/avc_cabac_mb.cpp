/*
 * Parses one CABAC macroblock into its record and the context. AVCDEC_read_one_mb_cabad lets
 * ReadType decode skip and mb_type, then has motion derived or read, then lets ReadPattern and the
 * residual follow. Contexts depend on the left and top records and on prev_qp_delta, which carries
 * over between macroblocks. The stages share the decoder state in ctx->cabac, so they must run in
 * bitstream order. The result is 1 for skipped, 0 for otherwise read and -1 for damaged.
 */
#include "codecs/avc/avc_cabac_mb.h"

#include <cstring>

#include "codecs/avc/avc_mb_layer.h"
#include "codecs/avc/avc_motion.h"
#include "codecs/avc/avc_syntax.h"
#include "codecs/support/cabac.h"

namespace {

// Intra16x16PredMode to the order of the predictors: DC, horizontal, vertical, plane.
constexpr uint8_t AVCDEC_INTRA16_MAP[4] = {2, 1, 0, 3};

// Contexts of an intra mb_type by slice type: first bin, then the five behind the terminating bin.
constexpr uint8_t AVC_CTX_MAP[3][6] = {{17, 18, 19, 19, 20, 20}, {32, 33, 34, 34, 35, 35}, {3, 6, 7, 8, 9, 10}};

// By the two bins behind the first.
constexpr uint16_t AVC_PMODE_MAP[4] = {0x1000, 0x3003, 0x3002, 0x3001};

// B mb_type 3 to 21.
constexpr uint16_t AVC_BMODE_MAP[19] = {
    0x5000, 0x3001, 0x3002, 0xC001, 0xC002, 0x9001, 0x9002, 0x6001, 0x6002, 0xB001,
    0xB002, 0xE001, 0xE002, 0x7001, 0x7002, 0xD001, 0xD002, 0xF001, 0xF002,
};

// Nothing it says makes a condition true.
constexpr AVCDEC_MB_RECORD kNoNeighbour = avc_neighbour(kMbSkip | kMbDirect | kMbIntraNxN, kCbpLuma);

class MacroblockReader {
 public:
  explicit MacroblockReader(AVCDEC_CONTEXT* ctx)
      : ctx_(ctx),
        mb_(*ctx->cur_mb),
        left_(ctx->mb_avail & kAvcLeft ? ctx->cur_mb[-1] : kNoNeighbour),
        top_(ctx->mb_avail & kAvcTop ? ctx->top_records[ctx->mb_x] : kNoNeighbour) {}

  // Up to mb_type, for an intra macroblock up to its prediction modes. False: skipped.
  bool ReadType() {
    CabacReader reader(ctx_->cabac);
    if (ctx_->slice_type != kAvcI) {
      const unsigned skip = ctx_->slice_type == kAvcP ? 11 : 24;
      if (reader.Decision(skip + Unlike(kMbSkip))) return false;
    }
    mb_.mb_flags = static_cast<uint16_t>(ctx_->slice_type == kAvcI   ? IntraType(reader)
                                         : ctx_->slice_type == kAvcP ? TypeP(reader)
                                                                     : TypeB(reader));
    if (mb_.mb_flags == kMbPcm) {
      ReadPcm(reader);
    } else if (mb_.mb_flags & kMbIntra) {
      if (mb_.mb_flags & kMbIntraNxN) ReadModes(reader);
      ReadChromaMode(reader);
    }
    return true;
  }

  // From coded_block_pattern to mb_qp_delta. False: no residual follows.
  bool ReadPattern() {
    CabacReader reader(ctx_->cabac);
    // Intra 16x16 has its pattern from mb_type, stored by IntraType, and goes on to mb_qp_delta
    // even when that pattern is 0.
    if (!(mb_.mb_flags & kMbIntra16x16)) {
      const unsigned luma = LumaPattern(reader);
      mb_.cbp_flags = static_cast<uint16_t>(luma | ChromaPattern(reader) << 4);
      if (!(mb_.mb_flags & kMbIntra) && luma != 0 && ctx_->allow_8x8) ReadTransformSize(reader);
      if (mb_.cbp_flags == 0) {
        // Without coefficients the stream has no mb_qp_delta, and the next macroblock must choose
        // its first context as after a delta of 0.
        ctx_->prev_qp_delta = 0;
        return false;
      }
    }
    ReadQpDelta(reader);
    return true;
  }

 private:
  // Context increment: how many neighbours have none of the flags, or some of them.
  unsigned Unlike(unsigned flags) const { return !(left_.mb_flags & flags) + !(top_.mb_flags & flags); }
  unsigned Like(unsigned flags) const { return ((left_.mb_flags & flags) != 0) + ((top_.mb_flags & flags) != 0); }

  unsigned IntraType(CabacReader& reader) {
    const uint8_t* context = AVC_CTX_MAP[ctx_->slice_type];
    if (!reader.Decision(context[0] + (ctx_->slice_type == kAvcI ? Unlike(kMbIntraNxN) : 0))) return kMbIntraNxN;
    if (reader.Terminal()) return kMbPcm;
    const unsigned luma = reader.Decision(context[1]) ? kCbpLuma : 0;
    unsigned chroma = reader.Decision(context[2]);
    if (chroma) chroma += reader.Decision(context[3]);
    mb_.cbp_flags = static_cast<uint16_t>(luma | chroma << 4);
    const unsigned mode = reader.Decision(context[4]) * 2;
    ctx_->intra16_mode = AVCDEC_INTRA16_MAP[mode + reader.Decision(context[5])];
    return kMbIntra16x16;
  }

  unsigned TypeP(CabacReader& reader) {
    if (reader.Decision(14)) return IntraType(reader);
    const unsigned high = reader.Decision(15);
    return AVC_PMODE_MAP[2 * high + reader.Decision(16 + high)];
  }

  unsigned TypeB(CabacReader& reader) {
    if (!reader.Decision(27 + Unlike(kMbSkip | kMbDirect))) return kMbDirect;
    if (!reader.Decision(30)) return reader.Decision(32) ? kMbPart0List1 : kMbPart0List0;
    // Four bins form a code. 0 to 7 are mb_type 3 to 10, 13 to 15 stand alone, and 8 to 12 take
    // one more bin: code 9 and bin 1 give index 9 + 2 + 1 = 12, which is mb_type 15.
    unsigned code = reader.Decision(31);
    for (int i = 0; i < 3; ++i) code = 2 * code + reader.Decision(32);
    if (code < 8) return AVC_BMODE_MAP[code];
    if (code == 13) return IntraType(reader);
    if (code == 14) return AVC_BMODE_MAP[11 - 3];
    if (code == 15) return kMb8x8;
    return AVC_BMODE_MAP[12 - 3 + 2 * (code - 8) + reader.Decision(32)];
  }

  void ReadTransformSize(CabacReader& reader) {
    if (reader.Decision(399 + Like(kMbTransform8x8))) mb_.mb_flags |= kMbTransform8x8;
  }

  void ReadModes(CabacReader& reader) {
    if (ctx_->allow_8x8) ReadTransformSize(reader);
    avc_read_modes(ctx_, [&reader](int predicted) {
      if (reader.Decision(68)) return predicted;
      // Lowest bit first: bins 1, 0, 1 give 5. The predicted mode is never coded this way, so
      // codes from it upwards move by one: with 4 predicted, 3 stays 3 and 4 becomes 5.
      int mode = static_cast<int>(reader.Decision(69));
      mode += static_cast<int>(2 * reader.Decision(69));
      mode += static_cast<int>(4 * reader.Decision(69));
      return mode < predicted ? mode : mode + 1;
    });
  }

  void ReadChromaMode(CabacReader& reader) {
    unsigned mode = reader.Decision(64 + Like(3 << kMbChromaModeShift));
    if (mode) mode += reader.Decision(67);
    if (mode == 2) mode += reader.Decision(67);
    mb_.mb_flags |= static_cast<uint16_t>(mode << kMbChromaModeShift);
  }

  // Bit q belongs to quadrant q in raster order. A left neighbour without coefficients adds 1 to
  // the context, an upper one 2. b0 and b2 look left into quadrants 1 and 3, b0 and b1 look up
  // into 2 and 3; the rest depends on bins just read, which fixes the order.
  unsigned LumaPattern(CabacReader& reader) {
    // A quadrant's neighbours count when they have no coefficients.
    const unsigned left = ~unsigned{left_.cbp_flags};
    const unsigned top = ~unsigned{top_.cbp_flags};
    const unsigned b0 = reader.Decision(73 + (left >> 1 & 1) + (top >> 1 & 2));
    const unsigned b1 = reader.Decision(73 + (b0 ^ 1) + (top >> 2 & 2));
    const unsigned b2 = reader.Decision(73 + (left >> 3 & 1) + 2 * (b0 ^ 1));
    const unsigned b3 = reader.Decision(73 + (b2 ^ 1) + 2 * (b1 ^ 1));
    return b0 | b1 << 1 | b2 << 2 | b3 << 3;
  }

  unsigned ChromaPattern(CabacReader& reader) {
    const unsigned left = left_.cbp_flags >> 4 & 3;
    const unsigned top = top_.cbp_flags >> 4 & 3;
    // The first bin tells whether there is chroma at all, the second whether AC levels come with
    // the DC ones, so neighbours are compared with 0 first and then with 2.
    if (!reader.Decision(77 + (left != 0) + 2 * (top != 0))) return 0;
    return 1 + reader.Decision(81 + (left == 2) + 2 * (top == 2));
  }

  void ReadQpDelta(CabacReader& reader) {
    constexpr int kLongestDelta = 103;
    int code = 0;
    unsigned context = 60 + (ctx_->prev_qp_delta != 0);
    // Damaged data could go on with ones, so the length is bounded.
    while (code < kLongestDelta && reader.Decision(context)) {
      context = code == 0 ? 62 : 63;
      ++code;
    }
    // Codes alternate in sign: 1, 2, 3, 4 become 1, -1, 2, -2.
    const int delta = code & 1 ? (code + 1) / 2 : -(code / 2);
    ctx_->prev_qp_delta = static_cast<int8_t>(delta);
    if (delta == 0) return;
    ctx_->qp_changed = 1;
    AVCDEC_update_qp(ctx_, delta);
  }

  void ReadPcm(CabacReader& reader) {
    constexpr int kSamples = 384;
    // This position counts from the end of the data and is negative while bytes remain. At -100,
    // the first 100 samples are read and the other 284 become 0. Arithmetic decoding restarts
    // behind all 384, even if that is past the end.
    const int64_t first = reader.NextByte();
    for (int i = 0; i < kSamples; ++i) ctx_->coef_buf[i] = first + i < 0 ? reader.End()[first + i] : 0;
    reader.Restart(first + kSamples);
    ctx_->prev_qp_delta = 0;
    avc_mark_pcm(ctx_);
  }

  AVCDEC_CONTEXT* ctx_;
  AVCDEC_MB_RECORD& mb_;
  const AVCDEC_MB_RECORD& left_;
  const AVCDEC_MB_RECORD& top_;
};

// The cache is four cells wide, so these are the four quadrants. The cells before and above them
// belong to the neighbours that CabacMotion::Index consults.
void set_direct(AVCDEC_CONTEXT* ctx, uint8_t direct) {
  uint8_t* flags = ctx->direct_cache + 5;
  flags[0] = flags[1] = flags[4] = flags[5] = direct;
}

}  // namespace

int32_t AVCDEC_read_one_mb_cabad(AVCDEC_CONTEXT* ctx) {
  AVCDEC_MB_RECORD& mb = *ctx->cur_mb;
  mb.cbp_flags = 0;
  ctx->allow_8x8 = ctx->cur_pps->transform_8x8_mode_flag;
  if (ctx->slice_type == kAvcB) set_direct(ctx, 0);

  MacroblockReader reader(ctx);
  const bool skipped = !reader.ReadType();
  if (skipped && ctx->slice_type == kAvcP) {
    AVCDEC_skip_mv(ctx);
    mb.mb_flags = kMbSkip;
  } else if (skipped || (mb.mb_flags & kMbDirect)) {
    mb.mb_flags = static_cast<uint16_t>((skipped ? kMbSkip : kMbDirect) | AVCDEC_direct_mv(ctx));
    set_direct(ctx, 1);
    // ReadPattern reads the transform size of an inter macroblock only while allow_8x8 is set, so
    // it has to be cleared before that call.
    if (!ctx->cur_sps->direct_8x8_inference_flag) ctx->allow_8x8 = 0;
  } else if (!(mb.mb_flags & kMbIntra)) {
    if (!AVCDEC_cabad_motion_vec(ctx)) return -1;
    if ((mb.mb_flags & kMbShape) == kMbSub8x8) ctx->allow_8x8 = 0;
  }
  // The bottom quadrants are kept in the record, also for a skipped macroblock, so this must come
  // before the return below.
  if (ctx->slice_type == kAvcB) std::memcpy(mb.direct_bottom, ctx->direct_cache + 9, 2);

  if (skipped) {
    ctx->prev_qp_delta = 0;
    return 1;
  }
  if (mb.mb_flags == kMbPcm) return 0;
  if (reader.ReadPattern() && !AVCDEC_cabad_residual(ctx)) return -1;
  if (ctx->watermark_on && ctx->slice_type == kAvcI) {
    if (mb.mb_flags & kMbIntraNxN) AVCDEC_get_watermark_intrapred(ctx);
    AVCDEC_get_watermark_chromaAC(ctx);
  }
  return 0;
}
