#include "codecs/h264_private/h264_kernels.h"
#include "codecs/support/lanes.h"

// The portable forms of the luma filters that the standard doesn't have.

namespace {

constexpr int mean(int a, int b) {
  return (a + b + 1) >> 1;
}

// There are no quarter positions: an odd fraction counts as the even one below. The centre is a mean of means.
int two_taps(const uint8_t* at, ptrdiff_t stride, int fx, int fy) {
  const ptrdiff_t right = fx >> 1, below = (fy >> 1) * stride;
  return mean(mean(at[0], at[right]), mean(at[below], at[below + right]));
}

template <class Sample>
int four_taps(int fraction, Sample sample) {
  int sum = 0;
  for (int t = 0; t < 4; ++t) sum += SubsampleBicubic[fraction][t] * sample(t - 1);
  return sum;
}

// Halves are rounded up in the vertical stage and down in the horizontal one.
int bicubic(const uint8_t* at, ptrdiff_t stride, int fx, int fy) {
  const auto vertical = [=](int x, int shift) {
    return (four_taps(fy, [=](int y) { return at[y * stride + x]; }) + (1 << (shift - 1))) >> shift;
  };
  const auto horizontal = [=](int shift, auto sample) {
    return (four_taps(fx, sample) + (1 << (shift - 1)) - 1) >> shift;
  };
  const int sx = kH264BicubicShift[fx], sy = kH264BicubicShift[fy];
  if (fx == 0) return fy == 0 ? *at : vertical(0, sy);
  if (fy == 0) return horizontal(sx, [=](int x) { return at[x]; });
  return horizontal(7, [=](int x) { return vertical(x, sx + sy - 7); });
}

template <auto FILTER, bool AVG>
void predict(const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride, const int16_t* mv) {
  for (ptrdiff_t y = 0; y < 16; ++y) {
    for (int x = 0; x < 16; ++x) {
      const int sample = lanes::clip255(FILTER(src + y * src_stride + x, src_stride, mv[0], mv[1]));
      uint8_t& to = dst[y * dst_stride + x];
      to = static_cast<uint8_t>(AVG ? mean(to, sample) : sample);
    }
  }
}

void average(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* a, ptrdiff_t a_stride, const uint8_t* b,
             ptrdiff_t b_stride, int width, int rows) {
  for (int y = 0; y < rows; ++y) {
    for (int x = 0; x < width; ++x) {
      dst[y * dst_stride + x] = static_cast<uint8_t>(mean(a[y * a_stride + x], b[y * b_stride + x]));
    }
  }
}

}  // namespace

void H264_fill_interpolation(H264DEC_simd_funcs& table) {
  table.H264_luma_prediction_2tap = {predict<two_taps, false>, predict<two_taps, true>};
  table.H264_luma_prediction_bicubic = {predict<bicubic, false>, predict<bicubic, true>};
  table.H264_average = average;
}
