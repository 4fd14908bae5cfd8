/*
 * Reads the JM9.0 slice header and then, one call at a time, its macroblocks. The header leaves
 * the picture kind, the order distance, the direct scale and the quantiser in the decoder
 * instance, and the macroblock reader relies on them, so it must have succeeded first. Motion of P
 * pictures stays in the reference's arrays, where direct macroblocks of B pictures pick it up by
 * macroblock number.
 */
#include <cstdlib>

#include "codecs/h264_private/h264_mb_layer.h"

// The JM9.0 syntax: a standard CAVLC slice for one fixed parameter set, with one vector a macroblock.

namespace {

void FindSkipModeMotionVector(H264DEC_INSTANCE& d) {
  const H264DEC_MOTION& motion = d.ref->motion;
  const auto still = [&](int n) { return motion.ref[n] == 0 && motion.mv[n].zero(); };
  const int n = d.mb_number;
  // At the left or top edge, or beside a still neighbour, the stored vector isn't touched here.
  if (d.mb_x > 0 && d.mb_y > 0 && !still(n - 1) && !still(n - d.mb_width)) {
    motion.mv[n] = H264_SetMotionVectorPredictor(d, motion);
  }
  motion.ref[n] = 0;
}

void H264_JM90_get_direct_mv(H264DEC_INSTANCE& d) {
  const int n = d.mb_number;
  const H264DEC_MV col = d.ref->motion.mv[n];
  for (const H264Direction direction : {kH264Forward, kH264Backward}) {
    d.b_motion[direction].ref[n] = 0;
    if (col.zero()) continue;
    // The scale counts in 256ths. At 128, a component of 10 gives (1280 + 128) >> 8 = 5 forward
    // and, with -128, (-1280 + 128) >> 8 = -5 backward.
    const int scale = direction == kH264Forward ? d.direct_scale : d.direct_scale - 256;
    const auto scaled = [=](int component) { return static_cast<int16_t>((scale * component + 128) >> 8); };
    d.b_motion[direction].mv[n] = H264_limit_direct(d, {scaled(col.x), scaled(col.y)}, -120, 116);
  }
}

void H264_JM90_SetIntra4x4PredMode(H264DEC_INSTANCE& d) {
  constexpr int kDc = 2;
  zelvo::BitReader bits = d.bits;
  const ptrdiff_t pitch = d.line_pitch;
  int8_t* const first = d.modes();
  for (int k = 0; k < 16; ++k) {
    // Quadrant by quadrant, so that the blocks above and to the left are done first: k = 6 is row
    // 1, column 2.
    int8_t* const cell = first + ((k >> 1 & 1) | (k >> 2 & 2)) * pitch + ((k & 1) | (k >> 1 & 2));
    const int least = std::min(cell[-1], cell[-pitch]), predicted = least < 0 ? kDc : least;
    // A leading 1 takes the predicted mode and uses one bit. Otherwise three more bits name one of
    // the other eight: if 2 is predicted, code 1 stays 1 and code 2 becomes 3.
    const int code = static_cast<int>(bits.Peek(4));
    bits.Skip(code >= 8 ? 1 : 4);
    *cell = static_cast<int8_t>(code >= 8 ? predicted : code + (code >= predicted));
  }
  d.bits = bits;
}

}  // namespace

bool H264_JM90_SliceHeader(H264DEC_INSTANCE& d) {
  zelvo::BitReader& bits = d.bits;
  const H264Kind previous = d.kind;
  bits.Skip(1);  // first_mb_in_slice
  uint32_t type = H264_read_linfo(bits);
  if (type >= 5) type -= 5;
  if (type > kH264I || !bits.Ok()) return false;
  d.kind = static_cast<H264Kind>(type);
  bits.Skip(1);  // pic_parameter_set_id
  // The read comes before the test of the kind, so the 11 bits are consumed in every slice.
  const bool idr = bits.Read(11) == 0 && d.kind == kH264I;
  // The second flag is in the stream only if the first is set, which the short circuit follows.
  d.field_index = d.interlace && bits.Flag() && bits.Flag();
  if (idr) H264_read_linfo(bits);
  const auto poc = static_cast<int32_t>(bits.Read(14));
  if (!bits.Ok()) return false;

  // The order count doesn't wrap: only an I picture takes it back.
  if (d.field_index == 0 && d.kind != kH264B) {
    if (d.kind == kH264P && poc < d.reference_poc) return false;
    d.td = int64_t{poc} - d.reference_poc;
    d.reference_poc = poc;
  }
  if (d.kind == kH264I) {
    d.td = 1;
    d.flags |= kH264Flag6Tap | kH264FlagStandardScales;
    d.deblock_mode = kH264DeblockJm61e;
  }
  d.chroma_vertical_offset = d.interlace && previous == kH264I && d.kind == kH264P ? 2 : 0;
  if (d.kind == kH264B) {
    if (d.td == 0) return false;
    // With td = 2 and a B picture halfway, tb = 1 and tx = 16385 / 2 = 8192, so the scale is 8224
    // >> 6 = 128.
    const int64_t tx = (16384 + std::abs(d.td / 2)) / d.td, tb = d.td + poc - d.reference_poc;
    d.direct_scale = static_cast<int32_t>(std::clamp<int64_t>((tb * tx + 32) >> 6, -1024, 1023));
  }
  // Flags for lists and marking, none of which has an effect.
  bits.Skip(d.kind == kH264B ? 4 : d.kind == kH264P ? 3 : idr ? 2 : 1);
  d.qp = 26 + std::clamp(H264_read_linfo_signed(bits), -128, 127);
  return bits.Ok();
}

H264MbResult H264_JM90_read_one_macroblock(H264DEC_INSTANCE& d) {
  if (!H264_read_mb_type(d) || (d.flags & kH264FlagTransform8x8)) return kH264MbDamaged;
  const uint16_t type = d.mb->type;
  if (type == kH264MbSkipOrDirect) {
    if (d.kind == kH264P) {
      FindSkipModeMotionVector(d);
      return kH264MbCopied;
    }
    H264_JM90_get_direct_mv(d);
    if (d.skip_counter >= 0) return kH264MbSkippedB;
  } else if (type == kH264MbInter) {
    H264_readMotionInfoFromNAL(d);
  } else {
    if (type == kH264MbIntra4x4) H264_JM90_SetIntra4x4PredMode(d);
    const uint32_t chroma_mode = H264_read_linfo(d.bits);
    if (chroma_mode > 3) return kH264MbDamaged;
    d.chroma_intra_mode = static_cast<int32_t>(chroma_mode);
  }
  // An intra 16x16 macroblock has its pattern from its type, and goes on even if that is 0,
  // because its DC levels are coded regardless.
  if (type != kH264MbIntra16x16) {
    if (!H264_read_linfo_cbp(d)) return kH264MbDamaged;
    if (d.cbp == 0) return kH264MbCoded;
  }
  H264_read_linfo(d.bits);  // mb_qp_delta, which has no effect
  return H264_JM90_readCoeffsFromNAL(d) ? kH264MbCoded : kH264MbDamaged;
}
