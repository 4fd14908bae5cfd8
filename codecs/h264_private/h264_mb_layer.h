#pragma once

#include <algorithm>
#include <bit>

#include "codecs/avc/avc_cavlc_tables.h"
#include "codecs/avc/avc_motion.h"
#include "codecs/h264_private/h264_decoder.h"

// What the macroblock layers of both syntaxes share: codes, types, coded vectors.

// A code whose value leaves 32 bits uses the reader up, so that the picture fails.
[[gnu::always_inline]] inline uint32_t H264_read_linfo(zelvo::BitReader& bits) {
  const uint64_t window = bits.Window();
  const int length = 2 * std::countl_zero(window | 1) + 1;
  if (length <= 57) [[likely]] {
    bits.Skip(static_cast<uint64_t>(length));
    return static_cast<uint32_t>(window >> (64 - length)) - 1;
  }
  if (length <= 63) return bits.ReadUe();
  bits.Skip(bits.Left() + kH264MissingBits + 1);
  return 0;
}

[[gnu::always_inline]] inline int32_t H264_read_linfo_signed(zelvo::BitReader& bits) {
  const uint32_t code = H264_read_linfo(bits);
  const auto size = static_cast<int32_t>((code + 1) / 2), negative = static_cast<int32_t>(code & 1) - 1;
  return (size ^ negative) - negative;
}

// False: no such pattern.
inline bool H264_read_linfo_cbp(H264DEC_INSTANCE& d) {
  const uint32_t code = H264_read_linfo(d.bits);
  if (code >= 48) return false;
  d.cbp = AVCDEC_NCBP[code][!d.mb->intra()];
  return true;
}

inline bool H264_set_intra_mb_mode(H264DEC_INSTANCE& d, uint32_t code) {
  if (code > 24) return false;
  d.mb->type = code == 0 ? kH264MbIntra4x4 : kH264MbIntra16x16;
  if (code == 0) return true;
  constexpr int kMode[4] = {2, 1, 0, 3};
  d.intra16x16_mode = kMode[(code - 1) % 4];
  d.cbp = static_cast<int32_t>((code - 1) / 4 % 3 * 16) + (code >= 13 ? 15 : 0);
  return true;
}

// Starts a macroblock: its record, direction and what its type says. Afterwards the skip counter is negative unless
// the macroblock belongs to a run. False: no such type.
[[gnu::always_inline]] inline bool H264_read_mb_type(H264DEC_INSTANCE& d) {
  *d.mb = {kH264MbSkipOrDirect, 0};
  d.cbp = 0;
  if (d.kind == kH264I) return H264_set_intra_mb_mode(d, H264_read_linfo(d.bits));
  d.direction = d.kind == kH264P ? kH264Forward : kH264Both;
  if (d.skip_counter < 0) {
    d.skip_counter = static_cast<int32_t>(H264_read_linfo(d.bits));
    if (d.skip_counter < 0) return false;
  }
  if (d.skip_counter-- > 0) return true;

  const uint32_t code = H264_read_linfo(d.bits);
  if (d.kind == kH264P) {
    d.mb->type = kH264MbInter;
    return code < 5 || H264_set_intra_mb_mode(d, code - 5);
  }
  if (code > 3) return code >= 23 && H264_set_intra_mb_mode(d, code - 23);
  if (code > 0) {
    d.mb->type = kH264MbInter;
    d.direction = static_cast<H264Direction>(code - 1);
  }
  return true;
}

inline H264DEC_MV H264_SetMotionVectorPredictor(const H264DEC_INSTANCE& d, const H264DEC_MOTION& motion) {
  // A macroblock without a vector holds a zero one.
  const int n = d.mb_number;
  const H264DEC_MV a = d.mb_x > 0 ? motion.mv[n - 1] : H264DEC_MV{};
  if (d.mb_y == 0) return a;
  const int above = n - d.mb_width;
  const int corner = d.mb_x < d.mb_width - 1 ? above + 1 : d.mb_x > 0 ? above - 1 : -1;
  const H264DEC_MV b = motion.mv[above], c = corner >= 0 ? motion.mv[corner] : H264DEC_MV{};
  const int missing =
      (d.mb_x > 0 ? motion.ref[n - 1] : -1) + motion.ref[above] + (corner >= 0 ? motion.ref[corner] : -1);
  if (missing == -2) return {static_cast<int16_t>(a.x | b.x | c.x), static_cast<int16_t>(a.y | b.y | c.y)};
  return {avc_median(a.x, b.x, c.x), avc_median(a.y, b.y, c.y)};
}

[[gnu::always_inline]] inline void H264_read_vector(H264DEC_INSTANCE& d, const H264DEC_MOTION& motion) {
  // The block stays within 31.5 samples of the picture; the limited vector is the one that predicts others.
  const auto component = [&](int predicted, int position, int size) {
    const int64_t sum = int64_t{predicted} + H264_read_linfo_signed(d.bits);
    const int low = std::max(-126 - 4 * position, INT16_MIN), high = std::min(4 * (size - position) + 62, INT16_MAX);
    return static_cast<int16_t>(std::clamp<int64_t>(sum, low, high));
  };
  const H264DEC_MV predicted = H264_SetMotionVectorPredictor(d, motion);
  const int16_t x = component(predicted.x, 16 * d.mb_x, d.width);
  const int16_t y = component(predicted.y, 16 * d.mb_y, d.height);
  motion.mv[d.mb_number] = {x, y};
  motion.ref[d.mb_number] = 0;
}

inline void H264_readMotionInfoFromNAL(H264DEC_INSTANCE& d) {
  if (d.kind == kH264P) return H264_read_vector(d, d.ref->motion);
  if (d.direction != kH264Backward) H264_read_vector(d, d.b_motion[kH264Forward]);
  if (d.direction != kH264Forward) H264_read_vector(d, d.b_motion[kH264Backward]);
}

// Direct vectors of macroblocks at the picture's edge may point only so far out of it.
inline H264DEC_MV H264_limit_direct(const H264DEC_INSTANCE& d, H264DEC_MV mv, int16_t low, int16_t high) {
  if (d.mb_x == 0) mv.x = std::max(mv.x, low);
  if (d.mb_x == d.mb_width - 1) mv.x = std::min(mv.x, high);
  if (d.mb_y == 0) mv.y = std::max(mv.y, low);
  if (16 * d.mb_y == d.height - 16) mv.y = std::min(mv.y, high);
  return mv;
}
