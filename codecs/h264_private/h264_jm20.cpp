/*
 * Reads one JM2.0 macroblock: its type, then intra modes or motion as the type asks, then the
 * coded pattern and the levels it announces. Results go into the decoder instance, and the return
 * value tells the caller whether the macroblock is coded, copied, skipped or damaged. Intra modes
 * are ranks looked up by the modes above and to the left, so blocks must be read in stream order.
 */
#include <cstring>

#include "codecs/h264_private/h264_mb_layer.h"
#include "codecs/support/watermark.h"

// The macroblock layer of the JM2.0 syntax. Its pictures have no slice header.

namespace {

// One code holds the ranks of two blocks' modes.
constexpr uint8_t H264_IPRED_ORDER[36][2] = {
    {0, 0}, {1, 0}, {0, 1}, {0, 2}, {1, 1}, {2, 0}, {3, 0}, {2, 1}, {1, 2}, {0, 3}, {0, 4}, {1, 3},
    {2, 2}, {3, 1}, {4, 0}, {5, 0}, {4, 1}, {3, 2}, {2, 3}, {1, 4}, {0, 5}, {1, 5}, {2, 4}, {3, 3},
    {4, 2}, {5, 1}, {5, 2}, {4, 3}, {3, 4}, {2, 5}, {3, 5}, {4, 4}, {5, 3}, {5, 4}, {4, 5}, {5, 5},
};

// The modes by their rank, for the modes above and to the left, each plus 1.
constexpr char H264_PRED_IPRED[7][7][7] = {
    {"000000", "045000", "045000", "045000", "045000", "405000", "504000"},
    {"021000", "041352", "014325", "012345", "304152", "403512", "540312"},
    {"102000", "104325", "102435", "102345", "310425", "401532", "015432"},
    {"201000", "230415", "203145", "210345", "231054", "240351", "201453"},
    {"012000", "304215", "032145", "302145", "304215", "430512", "530412"},
    {"012000", "043152", "041325", "042135", "403512", "403512", "450312"},
    {"012000", "043512", "014352", "013245", "305412", "405312", "504132"},
};

// A block of SIZE by SIZE cells.
template <int SIZE>
void set_mode(int8_t* cell, ptrdiff_t pitch, int rank) {
  // A neighbour cell of -1 becomes index 0. With mode 0 above and -1 to the left, the row is
  // "021000", so rank 1 gives mode 2.
  const int mode = H264_PRED_IPRED[cell[-pitch] + 1][cell[-1] + 1][rank] - '0';
  for (int y = 0; y < SIZE; ++y) std::memset(cell + y * pitch, mode, SIZE);
}

// The left block must be set before the right one, which reads it as its left neighbour. Code 7
// holds {2, 1}: rank 2 for the left block, rank 1 for the right.
template <int SIZE>
bool read_mode_pair(H264DEC_INSTANCE& d, int row, int column) {
  const uint32_t code = H264_read_linfo(d.bits);
  if (code > 35) return false;
  int8_t* const cell = d.modes() + row * d.line_pitch + column;
  set_mode<SIZE>(cell, d.line_pitch, H264_IPRED_ORDER[code][0]);
  set_mode<SIZE>(cell + SIZE, d.line_pitch, H264_IPRED_ORDER[code][1]);
  return true;
}

bool H264_JM20_SetIntra4x4PredMode(H264DEC_INSTANCE& d) {
  for (int i = 0; i < 8; ++i) {
    // Pairs go quadrant by quadrant, upper row first: i = 3 is row 1, column 2, and i = 4 is row
    // 2, column 0.
    if (!read_mode_pair<1>(d, (i >> 1 & 2) + (i & 1), i & 2)) return false;
  }
  return true;
}

bool H264_JM20_SetIntra8x8PredMode(H264DEC_INSTANCE& d) {
  return read_mode_pair<2>(d, 0, 0) && read_mode_pair<2>(d, 2, 0);
}

void H264_JM20_get_direct_mv(H264DEC_INSTANCE& d) {
  const H264DEC_MV col = d.ref->motion.mv[d.mb_number];
  // Nothing is written for a zero vector; direct_mv keeps what it held.
  if (col.zero()) return;
  const bool two_taps = !(d.flags & (kH264Flag6Tap | kH264FlagBicubic));
  const int16_t inset = d.flags & kH264Flag6Tap ? 4 : 0;
  for (const H264Direction direction : {kH264Forward, kH264Backward}) {
    // With td = 3, b_index = 1 and a component of 9, forward gives 9 * 1 / 3 = 3 and backward 9 *
    // -2 / 3 = -6. Two taps then round odd values towards zero, so 3 becomes 2.
    const int64_t distance = direction == kH264Forward ? d.b_index : d.b_index - d.td;
    const auto scaled = [&](int component) {
      const auto value = static_cast<int16_t>(static_cast<int32_t>(component * distance) / d.td);
      return two_taps ? static_cast<int16_t>(value / 2 * 2) : value;
    };
    const H264DEC_MV mv = {scaled(col.x), scaled(col.y)};
    d.direct_mv[direction][d.mb_number] =
        two_taps ? mv : H264_limit_direct(d, mv, static_cast<int16_t>(-124 + inset), static_cast<int16_t>(120 - inset));
  }
}

}  // namespace

H264MbResult H264_JM20_read_one_macroblock(H264DEC_INSTANCE& d) {
  if (!H264_read_mb_type(d)) return kH264MbDamaged;
  switch (d.mb->type) {
    case kH264MbSkipOrDirect:
      if (d.kind == kH264P) {
        d.ref->motion.ref[d.mb_number] = 0;
        return kH264MbCopied;
      }
      // H264_JM20_get_direct_mv divides by td.
      if (d.td == 0) return kH264MbDamaged;
      H264_JM20_get_direct_mv(d);
      // A negative counter means a direct macroblock that still has a coded pattern and perhaps
      // levels.
      if (d.skip_counter >= 0) return kH264MbSkippedB;
      break;
    case kH264MbInter:
      H264_readMotionInfoFromNAL(d);
      break;
    case kH264MbIntra4x4:
      if (!(d.flags & kH264FlagTransform8x8 ? H264_JM20_SetIntra8x8PredMode(d) : H264_JM20_SetIntra4x4PredMode(d))) {
        return kH264MbDamaged;
      }
      break;
  }
  // An intra 16x16 macroblock has a coded pattern too, which overrules that of its type.
  if (!H264_read_linfo_cbp(d)) return kH264MbDamaged;
  if (d.cbp == 0) return kH264MbCoded;
  H264_read_linfo(d.bits);  // a change of the quantiser, which has no effect
  H264_JM20_read_residual(d);
  // From 32 on the pattern includes the chroma levels behind the DC ones; they start at 256, after
  // the 256 luma levels.
  if (d.cbp >= 32 && d.detect_watermark && d.kind != kH264B) {
    watermark::collect_chroma(d.watermark, d.watermark_size, &d.watermark_count, d.coef + 256);
  }
  return kH264MbCoded;
}
