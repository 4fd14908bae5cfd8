#include <algorithm>
#include <cstring>

#include "codecs/h264_private/h264_recon.h"

// The macroblocks of one row, and those of them that are predicted from references.

namespace {

// Far enough outside that every filter sees nothing but the picture's edge, and near enough to stay in the border. The
// fractions are kept, because they decide how the bicubic filter rounds.
inline int within_border(int position, int size) {
  constexpr int kLow = -4 * 24;
  const int high = 4 * (size + 8);
  if (position >= kLow && position < high) [[likely]]
    return position;
  return (position < 0 ? kLow : high) + (position & 7);
}

template <AvcMotionFn H264Interpolation::*BLEND>
[[gnu::always_inline]] inline void predict(const H264DEC_INSTANCE& d, const H264DEC_REFERENCE& from, H264DEC_MV mv,
                                           uint8_t* luma, uint8_t* chroma) {
  const int x = within_border(64 * d.mb_x + mv.x, d.width), y = within_border(64 * d.mb_y + mv.y, d.height);
  const int chroma_y = y + d.chroma_vertical_offset;
  const int16_t luma_fraction[2] = {static_cast<int16_t>(x & 3), static_cast<int16_t>(y & 3)};
  const int16_t chroma_fraction[2] = {static_cast<int16_t>(x & 7), static_cast<int16_t>(chroma_y & 7)};
  const ptrdiff_t stride = from.stride;
  (d.syntax_funcs.luma_prediction.*BLEND)(from.luma + (y >> 2) * stride + (x >> 2), luma, from.stride, d.stride,
                                          luma_fraction);
  (d.kernels.H264_chroma_prediction.*BLEND)(from.chroma + (chroma_y >> 3) * stride + 2 * (x >> 3), chroma, from.stride,
                                            d.stride, chroma_fraction);
}

// Most macroblocks of a camera's picture stand still. Those in a row are written together, a line at a time, when the
// first one comes that doesn't: the one at mb_x.
[[gnu::noinline]] void write_still_run(H264DEC_INSTANCE& d) {
  const int x = 16 * (d.mb_x - d.still_run), width = 16 * d.still_run;
  d.still_run = 0;
  const H264DEC_REFERENCE &a = d.kind == kH264B ? d.forward : d.backward, &b = d.backward;
  const auto write = [&](uint8_t* to, const uint8_t* from_a, const uint8_t* from_b, int rows) {
    const ptrdiff_t y = rows * d.mb_y;
    d.kernels.H264_average(to + x, d.stride, from_a + y * a.stride + x, a.stride, from_b + y * b.stride + x, b.stride,
                           width, rows);
  };
  write(d.row.luma, a.luma, b.luma, 16);
  write(d.row.chroma, a.chroma, b.chroma, 8);
}

[[gnu::always_inline]] inline void H264_recon_one_macroblock(H264DEC_INSTANCE& d) {
  const int n = d.mb_number;
  const bool intra = d.mb->intra();
  H264DEC_MV forward = {}, backward = {};
  if (!intra) {
    if (d.kind == kH264B) {
      const bool direct = d.syntax_version == kH264Jm20 && d.mb->type == kH264MbSkipOrDirect;
      forward = (direct ? d.direct_mv[kH264Forward] : d.b_motion[kH264Forward].mv)[n];
      backward = (direct ? d.direct_mv[kH264Backward] : d.b_motion[kH264Backward].mv)[n];
    } else {
      backward = d.ref->motion.mv[n];
    }
    const bool as_the_run = d.kind == kH264B ? d.direction == kH264Both : d.chroma_vertical_offset == 0;
    if (d.cbp == 0 && as_the_run && forward.zero() && backward.zero()) {
      ++d.still_run;
      return;
    }
  }
  if (d.still_run > 0) write_still_run(d);

  uint8_t* const luma = d.row.luma + 16 * d.mb_x;
  uint8_t* const chroma = d.row.chroma + 16 * d.mb_x;
  if (intra) {
    H264_recon_intra_macroblock(d, luma, chroma);
  } else {
    const bool from_forward = d.kind == kH264B && d.direction != kH264Backward;
    predict<&H264Interpolation::put>(d, from_forward ? d.forward : d.backward, from_forward ? forward : backward, luma,
                                     chroma);
    if (d.direction == kH264Both) predict<&H264Interpolation::avg>(d, d.backward, backward, luma, chroma);
    H264_add_luma_residual(d, luma);
  }
  if (d.cbp >= 16) d.kernels.H264_chroma_idct(chroma, d.coef + 256, d.chroma_scale, d.chroma_scale, d.stride);
}

// The rest of the row as skipped macroblocks without motion.
void conceal(H264DEC_INSTANCE& d) {
  for (; d.mb_x < d.mb_width; ++d.mb_x, ++d.mb_number, ++d.still_run) {
    d.records[d.mb_number] = {kH264MbSkipOrDirect, 0};
    if (d.kind != kH264P) continue;
    d.ref->motion.mv[d.mb_number] = {};
    d.ref->motion.ref[d.mb_number] = 0;
  }
}

}  // namespace

void H264_next_lines(const H264DEC_INSTANCE& d, void* above, int blocks, int outside, int unset) {
  auto* line = static_cast<uint8_t*>(above);
  const auto length = static_cast<size_t>(blocks * d.mb_width);
  if (d.mb_y == 0) {
    std::memset(line, outside, length);
  } else {
    std::memcpy(line, line + blocks * d.line_pitch, length);
  }
  for (int i = 0; i < blocks; ++i) {
    line += d.line_pitch;
    line[-1] = static_cast<uint8_t>(outside);
    std::memset(line, unset, length);
  }
}

bool H264_decode_row(H264DEC_INSTANCE& d, bool intact) {
  // Blocks without a mode of their own count as DC, which the syntaxes number differently.
  const bool jm90 = d.syntax_version == kH264Jm90;
  H264_next_lines(d, d.mode_lines, 4, -1, jm90 ? 2 : 0);
  if (jm90) H264_reset_nz_coeff(d);

  d.mb_x = d.still_run = 0;
  d.mb_number = d.mb_y * d.mb_width;
  for (; intact && d.mb_x < d.mb_width; ++d.mb_x, ++d.mb_number) {
    d.mb = d.records + d.mb_number;
    intact = d.syntax_funcs.read_macroblock(d) != kH264MbDamaged && d.bits.Ok(kH264MissingBits);
    if (!intact) break;
    H264_recon_one_macroblock(d);
  }
  if (!intact) conceal(d);
  if (d.still_run > 0) write_still_run(d);
  return intact;
}
