/*
 * Points luma_scale and chroma_scale at the scales for the current quantiser, either in the shared
 * standard tables or in one built here at compile time. In the second case the 8x8 luma scales are
 * put together inside the instance. A quantiser out of range answers false and leaves both
 * pointers as they were.
 */
#include <array>

#include "codecs/h264_private/h264_decoder.h"

const uint8_t H264_QP_SCALE_CR_JM20[40] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13,
                                           14, 15, 16, 17, 17, 18, 19, 20, 20, 21, 22, 22, 23, 23,
                                           24, 24, 25, 25, 26, 26, 26, 27, 27, 27, 28, 28};

namespace {

// Eight scales for each quantiser from -8 on, in one array: the 8x8 transform takes three entries in a row, and at the
// top those are the empty ones.
constexpr auto H264_dequant_coef_shift_jm20 = [] {
  constexpr int kBase[6][3] = {{16, 20, 26}, {18, 23, 29}, {20, 25, 32}, {22, 28, 36}, {25, 32, 40}, {28, 36, 45}};
  constexpr int kKind[8] = {0, 1, 0, 1, 1, 2, 1, 2};
  std::array<int16_t, 50 * 8> table = {};
  for (size_t k = 0; k < 48; ++k) {
    // Row k belongs to quantiser k - 8: for quantiser 0, k is 8, and base row 2 shifted by 1 gives
    // 40, 50 and 64.
    for (size_t i = 0; i < 8; ++i) table[8 * k + i] = static_cast<int16_t>(kBase[k % 6][kKind[i]] << k / 6);
  }
  return table;
}();

const int16_t* jm20_entry(int qp) {
  return H264_dequant_coef_shift_jm20.data() + 8 * (qp + 8);
}

}  // namespace

bool H264_init_dequant_coeff(H264DEC_INSTANCE& d) {
  const bool transform8x8 = d.flags & kH264FlagTransform8x8;
  if (d.flags & kH264FlagStandardScales) {
    // JM20 quantisers start 12 lower than the table's: 39 becomes 51.
    const int q = d.syntax_version == kH264Jm20 ? d.qp + 12 : d.qp;
    if (q < (transform8x8 ? 12 : 6) || q > 51) return false;
    d.luma_scale = transform8x8 ? AVCDEC_DEQUANT8x8_SHIFT_TBL[q] : AVCDEC_DEQUANT4x4_SHIFT_TBL[q];
    d.chroma_scale = AVCDEC_DEQUANT4x4_SHIFT_TBL[AVCDEC_QP_SCALE_CR_TBL[q]];
    return true;
  }
  if (d.qp < 0 || d.qp > 39) return false;
  d.luma_scale = jm20_entry(d.qp);
  d.chroma_scale = jm20_entry(H264_QP_SCALE_CR_JM20[d.qp]);
  if (transform8x8) {
    constexpr int kGroupOfColumn[4] = {0, 1, 2, 1};
    // Reads the entries for qp, qp + 1 and qp + 2 through d.luma_scale, which therefore moves to
    // scale8x8 only after the loop.
    for (int i = 0; i < 32; ++i)
      d.scale8x8[i] = static_cast<int16_t>(4 * d.luma_scale[8 * kGroupOfColumn[i / 8] + i % 8]);
    d.luma_scale = d.scale8x8;
  }
  return true;
}
