#pragma once

#include "codecs/avc/avc_kernels.h"
#include "codecs/support/lanes.h"

// Luma interpolation on lanes, over strips of columns. A strip type holds one row of its columns in 16-bit lanes and
// brings kColumns, Lanes, load, horizontal, round_half, bytes and add_saturated. Included once by the file of each
// instruction set; everything here is local to that file.
//
// Letters are the standard's: G, H, M full samples; b, s horizontal, h, m vertical half samples; j the centre.

#if ZELVO_LANES
namespace {

// a - 5 b + 20 c + 20 d - 5 e + f; for samples this fits 16 bits.
template <class V>
inline V six_tap(V a, V b, V c, V d, V e, V f) {
  return (a + f) + (((c + d) << 2) - (b + e)) * 5;
}

// The six taps over horizontal sums, rounded and scaled back to samples. Nested floors replace the 32-bit sum; where
// the saturating addition does saturate, the result lies far outside 0 to 255 and is clipped either way.
template <class S>
inline typename S::Lanes centre(typename S::Lanes a, typename S::Lanes b, typename S::Lanes c, typename S::Lanes d,
                                typename S::Lanes e, typename S::Lanes f) {
  a += f;
  b += e;
  c += d;
  const typename S::Lanes scaled = (S::add_saturated(((a - b) >> 2) - b, c) >> 2) + c;
  return (scaled + 32) >> 6;
}

// Calls row(y, h) with the vertical half samples below and above src.
template <class S, class Row>
inline void vertical_half(const uint8_t* src, ptrdiff_t stride, int rows, Row row) {
  auto r0 = S::load(src - 2 * stride);
  auto r1 = S::load(src - stride);
  auto r2 = S::load(src);
  auto r3 = S::load(src + stride);
  auto r4 = S::load(src + 2 * stride);
  src += 3 * stride;
  for (int y = 0; y < rows; ++y, src += stride) {
    const auto r5 = S::load(src);
    row(y, S::bytes(S::round_half(six_tap(r0, r1, r2, r3, r4, r5))));
    r0 = r1, r1 = r2, r2 = r3, r3 = r4, r4 = r5;
  }
}

// Calls row(y, j, sums of row y, sums of row y + 1) with the centre samples.
template <class S, class Row>
inline void centre_half(const uint8_t* src, ptrdiff_t stride, int rows, Row row) {
  auto r0 = S::horizontal(src - 2 * stride);
  auto r1 = S::horizontal(src - stride);
  auto r2 = S::horizontal(src);
  auto r3 = S::horizontal(src + stride);
  auto r4 = S::horizontal(src + 2 * stride);
  src += 3 * stride;
  for (int y = 0; y < rows; ++y, src += stride) {
    const auto r5 = S::horizontal(src);
    row(y, S::bytes(centre<S>(r0, r1, r2, r3, r4, r5)), r2, r3);
    r0 = r1, r1 = r2, r2 = r3, r3 = r4, r4 = r5;
  }
}

template <class S, bool AVG>
[[gnu::noinline]] void predict_strip(const uint8_t* src, uint8_t* dst, ptrdiff_t src_stride, ptrdiff_t dst_stride,
                                     int fraction, int rows) {
  constexpr int kBytes = S::kColumns;
  using lanes::load;
  const auto write = [=](int y, __m128i bytes) {
    uint8_t* to = dst + y * dst_stride;
    lanes::store<kBytes>(to, AVG ? _mm_avg_epu8(bytes, load<kBytes>(to)) : bytes);
  };
  const auto mean = [](__m128i a, __m128i b) { return _mm_avg_epu8(a, b); };
  const auto horizontal_half = [](const uint8_t* at) { return S::bytes(S::round_half(S::horizontal(at))); };

  const int x = fraction & 3;
  const int y_fraction = fraction >> 2;
  // The full sample, row or column that a quarter position leans to.
  const uint8_t* const near_column = src + (x == 3);
  const uint8_t* const near_row = src + (y_fraction == 3 ? src_stride : 0);

  switch (fraction) {
    case 0:  // G
      for (int y = 0; y < rows; ++y) write(y, load<kBytes>(src + y * src_stride));
      break;
    case 2:  // b
      for (int y = 0; y < rows; ++y) write(y, horizontal_half(src + y * src_stride));
      break;
    case 1:  // a
    case 3:  // c
      for (int y = 0; y < rows; ++y) {
        write(y, mean(horizontal_half(src + y * src_stride), load<kBytes>(near_column + y * src_stride)));
      }
      break;
    case 8:  // h
      vertical_half<S>(src, src_stride, rows, write);
      break;
    case 4:   // d
    case 12:  // n
      vertical_half<S>(src, src_stride, rows,
                       [=](int y, __m128i h) { write(y, mean(h, load<kBytes>(near_row + y * src_stride))); });
      break;
    case 5:   // e
    case 7:   // g
    case 13:  // p
    case 15:  // r
      vertical_half<S>(near_column, src_stride, rows,
                       [=](int y, __m128i h) { write(y, mean(h, horizontal_half(near_row + y * src_stride))); });
      break;
    case 10:  // j
      centre_half<S>(src, src_stride, rows, [=](int y, __m128i j, auto, auto) { write(y, j); });
      break;
    case 6:  // f
      centre_half<S>(src, src_stride, rows,
                     [=](int y, __m128i j, auto b, auto) { write(y, mean(j, S::bytes(S::round_half(b)))); });
      break;
    case 14:  // q
      centre_half<S>(src, src_stride, rows,
                     [=](int y, __m128i j, auto, auto s) { write(y, mean(j, S::bytes(S::round_half(s)))); });
      break;
    default: {  // i, k
      alignas(16) uint8_t column[16][16];
      vertical_half<S>(near_column, src_stride, rows, [&](int y, __m128i h) { lanes::store<kBytes>(column[y], h); });
      centre_half<S>(src, src_stride, rows,
                     [&](int y, __m128i j, auto, auto) { write(y, mean(j, load<kBytes>(column[y]))); });
    }
  }
}

template <class S, int W, int H, bool AVG>
void luma_mc(const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride, const int16_t* mv) {
  src += (mv[1] >> 2) * static_cast<ptrdiff_t>(src_stride) + (mv[0] >> 2);
  const int fraction = (mv[0] & 3) + 4 * (mv[1] & 3);
  for (int x = 0; x < W; x += S::kColumns) {
    predict_strip<S, AVG>(src + x, dst + x, src_stride, dst_stride, fraction, H);
  }
}

template <class S, int W, int H>
void set_luma_mc(AvcKernels& table, AvcShape shape) {
  table.luma_mc_put[shape] = luma_mc<S, W, H, false>;
  table.luma_mc_avg[shape] = luma_mc<S, W, H, true>;
}

}  // namespace
#endif
