#include <algorithm>
#include <cstdlib>

#include "codecs/h264_private/h264_decoder.h"

// Thresholds and strengths of both loop filters. One quantiser serves the whole picture.

namespace {

constexpr uint8_t H264_ALPHA_TABLE[40] = {0,   0,   0,   0,   0,   0,   0,   0,   4,   4,   5,   6,  7,  9,
                                          10,  12,  14,  17,  20,  24,  28,  33,  39,  46,  55,  65, 76, 90,
                                          106, 126, 148, 175, 207, 245, 255, 255, 255, 255, 255, 255};

// Wherever alpha lets anything through, beta and the clipping values are the standard's of 12 steps higher.
H264EdgeParam jm20_thresholds(int qp) {
  H264EdgeParam param = {avc_edge_param(qp + 12, 0, 0), qp >> 2};
  param.alpha = H264_ALPHA_TABLE[qp];
  return param;
}

// The four strengths of an edge are worked on as one word, segment 0 in its first byte.
static_assert(std::endian::native == std::endian::little);
constexpr uint32_t kEachSegment = 0x01010101;

// A byte for each of the bits 0 to 3, and for each of the bits 0, 4, 8 and 12.
constexpr uint32_t row_segments(unsigned bits) {
  return (bits & 15) * 0x00204081 & kEachSegment;
}
constexpr uint32_t column_segments(unsigned bits) {
  const uint32_t halves = ((bits & 0x1111) | (bits & 0x1111) << 8) & 0x00FF00FF;
  return (halves | halves << 4) & kEachSegment;
}

class Strengths {
 public:
  explicit Strengths(const H264DEC_INSTANCE& d)
      : d_(d),
        field_rules_(d.syntax_version == kH264Jm90 && d.interlace),
        intra_edge_{4 * kEachSegment, (field_rules_ ? 3 : 4) * kEachSegment} {}

  // False: no edge of the macroblock is filtered.
  bool H264_GetBs(H264_MB_STRENGTH& strength, int n, bool has_left, bool has_top) const {
    const H264DEC_MB mb = d_.records[n];
    auto& [vertical, horizontal] = strength.edge;
    if (mb.intra()) {
      for (int e = 1; e < 4; ++e) vertical[e] = horizontal[e] = 3 * kEachSegment;
      vertical[0] = has_left ? intra_edge_[0] : 0;
      horizontal[0] = has_top ? intra_edge_[1] : 0;
    } else {
      vertical[0] = has_left ? H264_GetStrength<0>(n, n - 1) : 0;
      horizontal[0] = has_top ? H264_GetStrength<1>(n, n - d_.mb_width) : 0;
      if ((vertical[0] | horizontal[0] | mb.mask) == 0) return false;
      const unsigned or_left = mb.mask | mb.mask << 1, or_above = mb.mask | mb.mask << 4;
      for (int e = 1; e < 4; ++e) {
        vertical[e] = 2 * column_segments(or_left >> e);
        horizontal[e] = 2 * row_segments(or_above >> 4 * e);
      }
    }
    if (d_.flags & kH264FlagTransform8x8) vertical[1] = vertical[3] = horizontal[1] = horizontal[3] = 0;
    return true;
  }

 private:
  template <int DIR>
  uint32_t H264_GetStrength(int n, int other) const {
    const H264DEC_MB mb = d_.records[n], neighbour = d_.records[other];
    if (neighbour.intra()) return intra_edge_[DIR];
    const uint32_t coded =
        DIR == 0 ? column_segments(mb.mask | neighbour.mask >> 3) : row_segments(mb.mask | neighbour.mask >> 12);
    return coded + (motion_differs(n, other) ? kEachSegment : coded);
  }

  bool motion_differs(int n, int other) const {
    const auto apart = [&](const H264DEC_MV* mv) {
      return (std::abs(mv[n].x - mv[other].x) >= 4) | (std::abs(mv[n].y - mv[other].y) >= (field_rules_ ? 2 : 4));
    };
    // An I picture has inter macroblocks only behind damage, and those stand still.
    if (d_.kind != kH264B) return d_.kind == kH264P && apart(d_.ref->motion.mv);
    const auto& [forward, backward] = d_.b_motion;
    if (d_.syntax_version == kH264Jm90) {
      if (forward.ref[n] != forward.ref[other] || backward.ref[n] != backward.ref[other]) return true;
    } else if (d_.records[n].type == kH264MbSkipOrDirect) {
      // The neighbour's direct vectors count, zero though they are when it has others.
      return apart(d_.direct_mv[kH264Forward]) || apart(d_.direct_mv[kH264Backward]);
    }
    return apart(forward.mv) || apart(backward.mv);
  }

  const H264DEC_INSTANCE& d_;
  const bool field_rules_;
  const uint32_t intra_edge_[2];
};

}  // namespace

void H264_init_deblock(H264DEC_INSTANCE& d) {
  auto& [luma, cb, cr] = d.edge_params;
  if (d.deblock_mode == kH264DeblockJm20 || d.deblock_mode == kH264DeblockJm20Tables) {
    const int qp = std::clamp(d.qp, 0, 39);
    luma = jm20_thresholds(qp);
    cb = cr = jm20_thresholds(H264_QP_SCALE_CR_JM20[qp]);
  } else {
    const int qp = d.syntax_version == kH264Jm20 ? d.qp + 12 : d.qp;
    luma = {avc_edge_param(qp, 0, 0), 0};
    cb = cr = {avc_edge_param(AVCDEC_QP_SCALE_CR_TBL[qp], 0, 0), 0};
  }
  const bool off = d.deblock_mode == kH264DeblockNone || (d.kind == kH264B && !d.b_deblock) || luma.alpha == 0;
  d.syntax_funcs.deblock = off                                  ? nullptr
                           : d.deblock_mode == kH264DeblockJm20 ? d.kernels.H264_DeblockMb_jm20
                                                                : d.kernels.H264_DeblockMb_jm61e;
}

void H264_deblock_row(H264DEC_INSTANCE& d, int row) {
  const Strengths strengths(d);
  const auto [luma, chroma] = d.row_of_current(row);
  for (int x = 0; x < d.mb_width; ++x) {
    H264_MB_STRENGTH strength;
    if (!strengths.H264_GetBs(strength, row * d.mb_width + x, x > 0, row > 0)) continue;
    d.syntax_funcs.deblock(luma + 16 * x, chroma + 16 * x, d.stride, strength, d.edge_params);
  }
}
