/*
 * Portable inter prediction: interpolates reference samples into an intermediate block of biased
 * 14-bit values, then turns one or two such blocks into samples by rounding, averaging or explicit
 * weights. put makes the block; put_uni and put_bi keep one on the stack and hand it straight to
 * the matching output function, so they give the same samples as the separate calls. Copying and
 * averaging at whole-sample positions skip the block. Width is an ordinary argument here, so the
 * table gets the same functions for every width.
 */
#include <cstring>

#include "codecs/hevc/hevc_kernels_forms.h"
#include "codecs/hevc/hevc_kernels_tables.h"

namespace {

// step: from one tap's value to the next.
template <int TAPS, int SHIFT, int BIAS, class Value>
[[gnu::noinline]] void filter(int16_t* __restrict dst, const Value* src, ptrdiff_t stride, ptrdiff_t step, int width,
                              int height, int fraction) {
  const int8_t* taps = hevc_filter_taps<TAPS>(fraction);
  // Steps back so that the sample itself meets tap TAPS / 2 - 1: three steps for luma, one for
  // chroma.
  src -= (TAPS / 2 - 1) * step;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      int sum = 0;
      for (int k = 0; k < TAPS; ++k) sum += taps[k] * src[y * stride + x + k * step];
      dst[y * kHevcPredStride + x] = static_cast<int16_t>((sum >> SHIFT) - BIAS);
    }
  }
}

template <int DEPTH, int TAPS>
[[gnu::noinline]] void put(int16_t* dst, const uint8_t* src, ptrdiff_t src_stride, int width, int height, int mx,
                           int my) {
  const HevcSample<DEPTH>* from = hevc_samples<DEPTH>(src);
  // filter counts in samples, so the byte stride must be a multiple of the sample size.
  const ptrdiff_t stride = src_stride / kHevcSampleBytes<DEPTH>;
  if (mx && my) {
    constexpr int kAbove = TAPS / 2 - 1;
    // Up to 64 rows plus the 7 extra ones that the vertical luma filter needs (3 for chroma).
    int16_t rows[(64 + TAPS - 1) * kHevcPredStride];
    // Starts kAbove rows early to give the second pass its margin. No bias is taken off yet: the
    // positive taps sum to at most 88, so 8-bit samples reach 88 * 255 = 22440, which fits 16
    // bits.
    filter<TAPS, DEPTH - 8, 0>(rows, from - kAbove * stride, stride, 1, width, height + TAPS - 1, mx);
    // Starts at row kAbove, so that the step back inside filter lands on row 0. The shift by 6
    // undoes the gain of 64 of the second filter. Here the bias is essential: at 8 bits the
    // half-sample luma filter can peak at (88 * 22440 + 24 * 6120) >> 6 = 33150, too much for
    // int16_t, but 24958 once the bias is off.
    filter<TAPS, 6, kHevcPredBias>(dst, rows + kAbove * kHevcPredStride, kHevcPredStride, kHevcPredStride, width,
                                   height, my);
  } else if (mx || my) {
    // One of the fractions is 0, so the OR is the other one. The taps add 6 bits and the shift
    // removes DEPTH - 8, which leaves the 14-bit scale at each depth.
    filter<TAPS, DEPTH - 8, kHevcPredBias>(dst, from, stride, mx ? 1 : stride, width, height, mx | my);
  } else {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        // Reaches the same scale as the filters: at 8 bits, 255 becomes 16320 and is stored as
        // 8128.
        dst[y * kHevcPredStride + x] = static_cast<int16_t>((from[y * stride + x] << (14 - DEPTH)) - kHevcPredBias);
      }
    }
  }
}

// What an element of an intermediate block stands for.
int prediction(int16_t element) {
  // The sum is an int, since it may exceed 16 bits again.
  return element + kHevcPredBias;
}

// value(i): the sample for element i of the intermediate blocks.
template <int DEPTH, class Value>
void write_samples(uint8_t* __restrict dst, ptrdiff_t stride, int width, int height, Value value) {
  for (int y = 0; y < height; ++y) {
    HevcSample<DEPTH>* row = hevc_samples<DEPTH>(dst + y * stride);
    // Elements are counted with the fixed row length of the intermediate block, whatever the width
    // or the stride of dst.
    for (int x = 0; x < width; ++x) row[x] = hevc_clip_sample<DEPTH>(value(y * kHevcPredStride + x));
  }
}

template <int DEPTH>
[[gnu::noinline]] void put_unweighted_pred(uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src, int width,
                                           int height) {
  // Adds half of the divisor before shifting back to the sample depth: at 8 bits, 128 is 8192 on
  // the 14-bit scale, and (8192 + 32) >> 6 is 128 again.
  write_samples<DEPTH>(dst, dst_stride, width, height,
                       [=](int i) { return (prediction(src[i]) + (1 << (13 - DEPTH))) >> (14 - DEPTH); });
}

template <int DEPTH>
[[gnu::noinline]] void put_weighted_pred_avg(uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src0,
                                             const int16_t* src1, int width, int height) {
  write_samples<DEPTH>(dst, dst_stride, width, height, [=](int i) {
    // One more bit of shift than for a single list halves the sum. At 8 bits, samples 100 and 101
    // give (6400 + 6464 + 64) >> 7 = 101.
    return (prediction(src0[i]) + prediction(src1[i]) + (1 << (14 - DEPTH))) >> (15 - DEPTH);
  });
}

template <int DEPTH>
void weighted_pred(int denom, int weight, int offset, uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src, int width,
                   int height) {
  // At least 4 at the depths used here, so the rounding term's shift - 1 can't turn negative.
  const int shift = denom + 14 - DEPTH;
  write_samples<DEPTH>(dst, dst_stride, width, height, [=](int i) {
    // The offset is added after the shift, in units of samples: at 10 bits an offset of 3 adds 12.
    return ((prediction(src[i]) * weight + (1 << (shift - 1))) >> shift) + (offset << (DEPTH - 8));
  });
}

template <int DEPTH>
void weighted_pred_avg(int denom, int weight0, int weight1, int offset0, int offset1, uint8_t* dst,
                       ptrdiff_t dst_stride, const int16_t* src0, const int16_t* src1, int width, int height) {
  const int shift = denom + 14 - DEPTH;
  // The offsets go in before the final shift by shift + 1, so they are averaged along with the
  // predictions, and the added 1 is the rounding half. At 8 bits, offsets 3 and 4 contribute (7 +
  // 1) << shift, which comes out as 4.
  const int offset = (((offset0 + offset1) << (DEPTH - 8)) + 1) << shift;
  write_samples<DEPTH>(dst, dst_stride, width, height, [=](int i) {
    return (prediction(src0[i]) * weight0 + prediction(src1[i]) * weight1 + offset) >> (shift + 1);
  });
}

// The unnamed fractions only make the signature match HevcUniFn; they are ignored.
template <int DEPTH>
void copy_pixels(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width, int height,
                 int, int) {
  const auto bytes = static_cast<size_t>(width * kHevcSampleBytes<DEPTH>);
  // Row by row, since the strides may differ. memcpy requires that source and destination rows
  // don't overlap.
  for (int y = 0; y < height; ++y) std::memcpy(dst + y * dst_stride, src + y * src_stride, bytes);
}

template <int DEPTH, int TAPS>
void put_uni(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width, int height,
             int mx, int my) {
  // Starts uninitialised; put fills just the width x height elements that are read afterwards.
  HevcPredBlock block;
  put<DEPTH, TAPS>(block.values, src, src_stride, width, height, mx, my);
  put_unweighted_pred<DEPTH>(dst, dst_stride, block.values, width, height);
}

template <int DEPTH, int TAPS>
void put_bi(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width, int height, int mx,
            int my, const int16_t* other) {
  HevcPredBlock block;
  put<DEPTH, TAPS>(block.values, src, src_stride, width, height, mx, my);
  // other must carry the same bias as block, as put leaves it. The average is symmetric, so it
  // doesn't matter which list was predicted first.
  put_weighted_pred_avg<DEPTH>(dst, dst_stride, block.values, other, width, height);
}

template <int DEPTH>
void put_pixels_avg(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src0, ptrdiff_t src0_stride, const uint8_t* src1,
                    ptrdiff_t src1_stride, int width, int height) {
  for (int y = 0; y < height; ++y) {
    const HevcSample<DEPTH>* first = hevc_samples<DEPTH>(src0 + y * src0_stride);
    const HevcSample<DEPTH>* second = hevc_samples<DEPTH>(src1 + y * src1_stride);
    HevcSample<DEPTH>* row = hevc_samples<DEPTH>(dst + y * dst_stride);
    // Equals put_weighted_pred_avg on two unfiltered blocks, because the common factor of 1 << (14
    // - DEPTH) cancels out. The sum is an int and can't overflow.
    for (int x = 0; x < width; ++x) row[x] = static_cast<HevcSample<DEPTH>>((first[x] + second[x] + 1) >> 1);
  }
}

}  // namespace

template <int DEPTH>
void hevc_fill_mc(HEVCDEC_dsp_table& table) {
  for (int w = 0; w < kHevcWidthCount; ++w) {
    for (int v = 0; v < 2; ++v) {
      for (int h = 0; h < 2; ++h) {
        table.put_hevc_qpel[w][v][h] = put<DEPTH, 8>;
        table.put_hevc_epel[w][v][h] = put<DEPTH, 4>;
        // Only the slot for two zero fractions copies. As copy_pixels ignores mx and my, callers
        // must choose the slot by the same fractions that they pass. put tests the fractions
        // itself, so the other tables hold one function in all four slots.
        table.put_hevc_qpel_uni[w][v][h] = v || h ? put_uni<DEPTH, 8> : copy_pixels<DEPTH>;
        table.put_hevc_epel_uni[w][v][h] = v || h ? put_uni<DEPTH, 4> : copy_pixels<DEPTH>;
        table.put_hevc_qpel_bi[w][v][h] = put_bi<DEPTH, 8>;
        table.put_hevc_epel_bi[w][v][h] = put_bi<DEPTH, 4>;
      }
    }
    table.put_pixels_avg[w] = put_pixels_avg<DEPTH>;
    table.put_unweighted_pred[w] = put_unweighted_pred<DEPTH>;
    table.put_weighted_pred_avg[w] = put_weighted_pred_avg<DEPTH>;
    table.weighted_pred[w] = weighted_pred<DEPTH>;
    table.weighted_pred_avg[w] = weighted_pred_avg<DEPTH>;
  }
}
// The template is defined in this file and only declared in the header, so each depth in use needs
// its instantiation here, or linking fails.
template void hevc_fill_mc<8>(HEVCDEC_dsp_table&);
template void hevc_fill_mc<9>(HEVCDEC_dsp_table&);
template void hevc_fill_mc<10>(HEVCDEC_dsp_table&);
