/*
 * Holds the plain forms of the band and edge offsets, which work sample by sample, and the step
 * that the edge forms share for borders. An edge filter first treats every sample as if all its
 * neighbours were usable; hevc_sao_restore then copies back from the source those that looked
 * across a closed border. The source must therefore still hold the unfiltered samples and have
 * readable bytes around the block. hevc_fill_sao puts the forms for one bit depth into the table
 * of kernels. Strides are in bytes, widths in samples.
 */
#include "codecs/hevc/hevc_sao_filter.h"

#include <algorithm>

template <int DEPTH>
void hevc_sao_restore(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int eo_class,
                      int width, int height, unsigned closed) {
  // The end is excluded, here and for columns.
  const auto restore_row = [&](int y, int from, int to) {
    std::copy_n(hevc_samples<DEPTH>(src + y * src_stride) + from, to - from,
                hevc_samples<DEPTH>(dst + y * dst_stride) + from);
  };
  const auto restore_column = [&](int x, int from, int to) {
    for (int y = from; y < to; ++y) {
      hevc_samples<DEPTH>(dst + y * dst_stride)[x] = hevc_samples<DEPTH>(src + y * src_stride)[x];
    }
  };
  // The two corner samples on a diagonal class's own diagonal look at the diagonal neighbour and at no other.
  const int falling = eo_class == 2, rising = eo_class == 3;
  // Class 1 compares along the column and never looks left or right.
  if (eo_class != 1) {
    // For a falling diagonal this starts at row 1: the sample at the top left compares with the
    // block's inside and the neighbour above left, so kHevcSaoAboveLeft decides about it. For a
    // rising one the bottom sample is left out in the same way.
    if (closed & kHevcSaoLeft) restore_column(0, falling, height - rising);
    if (closed & kHevcSaoRight) restore_column(width - 1, rising, height - falling);
  }
  // Class 0 compares along the row and never looks up or down.
  if (eo_class != 0) {
    if (closed & kHevcSaoAbove) restore_row(0, falling, width - rising);
    if (closed & kHevcSaoBelow) restore_row(height - 1, rising, width - falling);
  }
  // The corners left out above, each a column of one sample.
  if (falling && (closed & kHevcSaoAboveLeft)) restore_column(0, 0, 1);
  if (falling && (closed & kHevcSaoBelowRight)) restore_column(width - 1, height - 1, height);
  if (rising && (closed & kHevcSaoAboveRight)) restore_column(width - 1, 0, 1);
  if (rising && (closed & kHevcSaoBelowLeft)) restore_column(0, height - 1, height);
}
// The header just declares the template, so a depth that other translation units call needs a line
// here. Depth 9 is instantiated through the edge filter below.
template void hevc_sao_restore<8>(uint8_t*, ptrdiff_t, const uint8_t*, ptrdiff_t, int, int, int, unsigned);
template void hevc_sao_restore<10>(uint8_t*, ptrdiff_t, const uint8_t*, ptrdiff_t, int, int, int, unsigned);

namespace {

template <int DEPTH>
void sao_band_filter(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                     const int16_t* offset_val, int band_position, int width, int height) {
  int offsets[32] = {};
  // Four bands in a row get an offset and the others keep 0. They wrap round: position 30 covers
  // bands 30, 31, 0 and 1.
  for (int k = 0; k < 4; ++k) offsets[(band_position + k) & 31] = offset_val[k + 1];
  for (int y = 0; y < height; ++y) {
    const HevcSample<DEPTH>* from = hevc_samples<DEPTH>(src + y * src_stride);
    HevcSample<DEPTH>* to = hevc_samples<DEPTH>(dst + y * dst_stride);
    // After damage, 16-bit planes can hold more than their depth allows.
    for (int x = 0; x < width; ++x) to[x] = hevc_clip_sample<DEPTH>(from[x] + offsets[from[x] >> (DEPTH - 5) & 31]);
  }
}

int sign(int value) {
  return (value > 0) - (value < 0);
}

template <int DEPTH>
void sao_edge_filter(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                     const int16_t* offset_val, int eo_class, int width, int height, unsigned closed) {
  // The shared helper counts in bytes, while the pointers below step by samples.
  const ptrdiff_t step = hevc_sao_neighbour<DEPTH>(eo_class, src_stride) / kHevcSampleBytes<DEPTH>;
  for (int y = 0; y < height; ++y) {
    const HevcSample<DEPTH>* from = hevc_samples<DEPTH>(src + y * src_stride);
    HevcSample<DEPTH>* to = hevc_samples<DEPTH>(dst + y * dst_stride);
    for (int x = 0; x < width; ++x) {
      // Ranges from 0 for a local minimum to 4 for a maximum. A sample of 50 between 60 and 50
      // gives 2 - 1 + 0 = 1, which is category 2 and takes the second offset.
      const int shape = 2 + sign(from[x] - from[x - step]) + sign(from[x] - from[x + step]);
      to[x] = hevc_clip_sample<DEPTH>(from[x] + offset_val[kHevcSaoEdgeIdx[shape]]);
    }
  }
  // With no border closed this changes nothing.
  hevc_sao_restore<DEPTH>(dst, dst_stride, src, src_stride, eo_class, width, height, closed);
}

}  // namespace

// Replaces both entries together, so they agree on the bit depth.
template <int DEPTH>
void hevc_fill_sao(HEVCDEC_dsp_table& table) {
  table.sao_band_filter = sao_band_filter<DEPTH>;
  table.sao_edge_filter = sao_edge_filter<DEPTH>;
}
template void hevc_fill_sao<8>(HEVCDEC_dsp_table&);
template void hevc_fill_sao<9>(HEVCDEC_dsp_table&);
template void hevc_fill_sao<10>(HEVCDEC_dsp_table&);
