/*
 * Fills the intra slots with portable kernels that work out each predicted sample by itself from
 * the line above and the line to the left. sample gives one mode's value at one place, predict
 * runs it over a block, and size, component count and mode are template arguments. Both lines
 * begin with the corner, so the neighbour of column x is top[x + 1]. Chroma's plane mode has its
 * own function, since it needs the slopes of both lines first.
 */
#include "codecs/support/lanes.h"
#include "codecs/svac/svac_kernels.h"

// Intra prediction of blocks of N by N samples in C interleaved components: 1 for luma, 2 for chroma.

namespace {

constexpr int low_pass(int a, int b, int c) {
  return (a + 2 * b + c + 2) >> 2;
}

template <int C>
int smoothed(const uint8_t* line, int k) {
  return low_pass(line[C * (k - 1)], line[C * k], line[C * (k + 1)]);
}

template <int C, SvacLumaMode MODE>
int sample(const uint8_t* top, const uint8_t* left, int x, int y) {
  switch (MODE) {
    case kSvacVertical:
      return top[C * (x + 1)];
    case kSvacHorizontal:
      return left[C * (y + 1)];
    case kSvacDc:
      return (smoothed<C>(top, x + 1) + smoothed<C>(left, y + 1)) >> 1;
    case kSvacDownLeft:
      // For x = y = 7 the centre is sample 16, so index 17 is read, the last of the 18 samples.
      return (smoothed<C>(top, x + y + 2) + smoothed<C>(left, x + y + 2)) >> 1;
    case kSvacDownRight: {
      // Joins both lines into one that runs up left, through the corner and along top. For x = y
      // the filter takes left[1], the corner and top[1]. The indexes leave out C, so this mode
      // suits one component only.
      const auto around = [&](int d) { return d >= 0 ? top[d] : left[-d]; };
      return low_pass(around(x - y - 1), around(x - y), around(x - y + 1));
    }
    case kSvacDcLeft:
      return smoothed<C>(left, y + 1);
    case kSvacDcTop:
      return smoothed<C>(top, x + 1);
    case kSvacDc128:
      break;
  }
  return 128;
}

template <int N, int C, SvacLumaMode MODE>
void predict(uint8_t* __restrict dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride) {
  for (int y = 0; y < N; ++y, dst += stride) {
    for (int x = 0; x < N; ++x) {
      for (int c = 0; c < C; ++c) dst[C * x + c] = static_cast<uint8_t>(sample<C, MODE>(top + c, left + c, x, y));
    }
  }
}

// Weighs differences around the fourth pair, in 32nds of a step per sample. A ramp rising by 1 per
// pair gives sum = 60 and (1020 + 16) >> 5 = 32.
int slope(const uint8_t* pairs) {
  int sum = 0;
  for (int i = 1; i <= 4; ++i) sum += i * (pairs[2 * (4 + i)] - pairs[2 * (4 - i)]);
  return (17 * sum + 16) >> 5;
}

void SVACDEC_intra_pred_chroma_plane_c(uint8_t* __restrict dst, const uint8_t* top, const uint8_t* left,
                                       ptrdiff_t stride) {
  // All sums fit 16 bits, in which the compiler does a row at once.
  int16_t row[16], down[16];
  for (int c = 0; c < 2; ++c) {
    const int across = slope(top + c), below = slope(left + c);
    // Includes the rounding for the shift by 5 and starts three rows up, so that at x = y = 3 the
    // result is the rounded mean of the two end samples.
    const int corner = 16 * (top[16 + c] + left[16 + c]) + 16 - 3 * below;
    for (int x = 0; x < 8; ++x) {
      row[2 * x + c] = static_cast<int16_t>(corner + across * (x - 3));
      down[2 * x + c] = static_cast<int16_t>(below);
    }
  }
  for (int y = 0; y < 8; ++y, dst += stride) {
    for (int i = 0; i < 16; ++i) dst[i] = lanes::clip255(static_cast<int16_t>(row[i] + y * down[i]) >> 5);
  }
}

template <int N>
void fill_luma(SVACDEC_simd_funcs::Intra (&table)[8]) {
  table[kSvacVertical] = predict<N, 1, kSvacVertical>;
  table[kSvacHorizontal] = predict<N, 1, kSvacHorizontal>;
  table[kSvacDc] = predict<N, 1, kSvacDc>;
  table[kSvacDownLeft] = predict<N, 1, kSvacDownLeft>;
  table[kSvacDownRight] = predict<N, 1, kSvacDownRight>;
  table[kSvacDcLeft] = predict<N, 1, kSvacDcLeft>;
  table[kSvacDcTop] = predict<N, 1, kSvacDcTop>;
  table[kSvacDc128] = predict<N, 1, kSvacDc128>;
}

}  // namespace

void svac_fill_intra(SVACDEC_simd_funcs& table) {
  fill_luma<8>(table.intra_pred_l);
  fill_luma<4>(table.intra_pred_l4x4);
  // Chroma numbers its modes in another order than luma, so each slot is paired by name.
  table.intra_pred_c[kSvacChromaDc] = predict<8, 2, kSvacDc>;
  table.intra_pred_c[kSvacChromaHorizontal] = predict<8, 2, kSvacHorizontal>;
  table.intra_pred_c[kSvacChromaVertical] = predict<8, 2, kSvacVertical>;
  table.intra_pred_c[kSvacChromaPlane] = SVACDEC_intra_pred_chroma_plane_c;
  table.intra_pred_c[kSvacChromaDcLeft] = predict<8, 2, kSvacDcLeft>;
  table.intra_pred_c[kSvacChromaDcTop] = predict<8, 2, kSvacDcTop>;
  table.intra_pred_c[kSvacChromaDc128] = predict<8, 2, kSvacDc128>;
}
