#include <cstring>

#include "codecs/h264_private/h264_recon.h"

// Intra macroblocks. Only the picture's edges take neighbours away. A mode that lacks its neighbours, or has no
// predictor, is predicted as DC.

namespace {

// As the predictors take them.
constexpr unsigned kLeft = 1, kTop = 2, kTopRight = 4, kBoth = kLeft | kTop;

// The standard's numbers for blocks; JM2.0 has its own.
constexpr int kVertical = 0, kHorizontal = 1, kDc = 2;
constexpr int8_t kModeOfJm20[6] = {kDc, kDc, kVertical, kDc, kHorizontal, kDc};
constexpr uint8_t kBlockNeeds[9] = {kTop, kLeft, 0, kTop, kBoth, kBoth, kBoth, kTop, kLeft};
// For whole macroblocks: DC, horizontal, vertical, plane.
constexpr uint8_t kMacroblockNeeds[4] = {0, kLeft, kTop, kBoth};

int block_mode(const H264DEC_INSTANCE& d, int row, int column, unsigned available) {
  const int coded = d.modes()[row * d.line_pitch + column];
  const int mode = d.syntax_version == kH264Jm20 ? kModeOfJm20[coded] : coded;
  return kBlockNeeds[mode] & ~available ? kDc : mode;
}

unsigned beside_block(unsigned beside_macroblock, int row, int column) {
  return beside_macroblock | (column > 0 ? kLeft : 0) | (row > 0 ? kTop : 0);
}

// Unlike the standard's, on the neighbours as they are.
void H264_Intra8x8Prediction(uint8_t* block, ptrdiff_t stride, int mode, unsigned available) {
  int dc = 128;
  if (mode == kDc && available) {
    int sum = 0;
    for (int i = 0; i < 8; ++i) {
      sum += (available & kTop ? block[i - stride] : 0) + (available & kLeft ? block[i * stride - 1] : 0);
    }
    dc = available == kBoth ? (sum + 8) >> 4 : (sum + 4) >> 3;
  }
  for (uint8_t* row = block; row != block + 8 * stride; row += stride) {
    if (mode == kVertical) {
      std::memcpy(row, block - stride, 8);
    } else {
      std::memset(row, mode == kHorizontal ? row[-1] : dc, 8);
    }
  }
}

void recon_8x8(H264DEC_INSTANCE& d, uint8_t* luma, unsigned beside) {
  for (int q = 0; q < 4; ++q) {
    const int row = q & 2, column = 2 * (q & 1);
    const unsigned available = beside_block(beside, row, column);
    uint8_t* const block = luma + avc::quadrant_samples(q, d.stride);
    H264_Intra8x8Prediction(block, d.stride, block_mode(d, row, column, available), available);
    if (d.cbp >> q & 1) d.kernels.H264_luma_idct8x8(block, d.coef + 64 * q, d.luma_scale, d.stride);
  }
}

void recon_4x4(H264DEC_INSTANCE& d, uint8_t* luma, unsigned beside) {
  // A bit for each block, in raster order, whose neighbour above and to the right counts.
  unsigned top_right = d.mb_x == d.mb_width - 1 ? 0x5757 : 0x575F;
  if (d.mb_y == 0) top_right &= ~15u;
  const int stride = d.stride;
  const unsigned mask = d.mb->mask;
  for (int k = 0; k < 16; ++k) {
    const int row = k >> 2, column = k & 3;
    const unsigned available = beside_block(beside, row, column) | (top_right >> k & 1 ? kTopRight : 0);
    uint8_t* const block = luma + 4 * (ptrdiff_t{row} * stride + column);
    d.kernels.intra4x4[block_mode(d, row, column, available)](block, block - 1, block - stride, available, stride,
                                                              stride, 0);
    if (mask >> k & 1) d.kernels.H264_luma_idct(block, d.coef + 16 * k, d.luma_scale, stride);
  }
}

// BYTES: 1 for luma, 2 for a pair of chroma samples.
template <int BYTES>
void predict_macroblock(const AvcIntraMbFn* predictors, int mode, uint8_t* block, int stride, unsigned beside) {
  uint8_t left[16] = {}, blank[16] = {};
  if (beside & kLeft) {
    for (int y = 0; y < 16 / BYTES; ++y) std::memcpy(left + BYTES * y, block + ptrdiff_t{y} * stride - BYTES, BYTES);
  }
  predictors[kMacroblockNeeds[mode] & ~beside ? 0 : mode](block, left, beside & kTop ? block - stride : blank, beside,
                                                          stride);
}

}  // namespace

void H264_recon_intra_macroblock(H264DEC_INSTANCE& d, uint8_t* luma, uint8_t* chroma) {
  const unsigned beside = (d.mb_x > 0 ? kLeft : 0) | (d.mb_y > 0 ? kTop : 0);
  if (d.flags & kH264FlagTransform8x8) {
    recon_8x8(d, luma, beside);
  } else if (d.mb->type == kH264MbIntra4x4) {
    recon_4x4(d, luma, beside);
  } else {
    predict_macroblock<1>(d.kernels.intra16x16, d.intra16x16_mode, luma, d.stride, beside);
    // JM2.0 has no transform of the DC levels.
    if (d.syntax_version == kH264Jm20) {
      H264_add_luma_residual(d, luma);
    } else {
      d.kernels.H264_luma_idct16x16(luma, d.luma_dc, d.coef, d.luma_scale, d.stride, d.cbp & 15);
    }
  }
  predict_macroblock<2>(d.kernels.intra_chroma, d.chroma_intra_mode, chroma, d.stride, beside);
}
