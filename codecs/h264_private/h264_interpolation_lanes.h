/*
 * Predicts 16x16 luma blocks at fractional positions, and averages two blocks, many samples at a
 * time. The fraction in mv selects the path: a plain copy, one filter stage, or a vertical stage
 * whose 16-bit results feed a horizontal one. mv also indexes the tap table, so src must already
 * point at the whole position. Rounding has to follow the portable forms step by step for the
 * results to be equal.
 */
#pragma once

#include "codecs/h264_private/h264_kernels.h"
#include "codecs/support/lanes.h"

// Luma filters on lanes. A strip type holds one row of its columns in 16-bit lanes and brings kColumns, Lanes,
// Unsigned, load and bytes, and Bytes, the widest vector of samples, with mean. Included once by the file of each
// instruction set; everything here is local to that file.

namespace {

// AVG blends with the samples that an earlier prediction left in the target, rounding halves up.
template <int BYTES, bool AVG>
[[gnu::always_inline]] inline void write_samples(uint8_t* to, __m128i samples) {
  lanes::store<BYTES>(to, AVG ? _mm_avg_epu8(samples, lanes::load<BYTES>(to)) : samples);
}

// Rounding twice matters: 1 and 2 above 3 and 3 give means of 2 and 3, and then 3, though the true
// mean is 2.25.
template <bool AVG>
void two_taps(const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride, const int16_t* mv) {
  const ptrdiff_t right = mv[0] >> 1;
  const auto row = [=](ptrdiff_t y) {
    return _mm_avg_epu8(lanes::load<16>(src + y * src_stride), lanes::load<16>(src + y * src_stride + right));
  };
  if (mv[1] < 2) {
    for (ptrdiff_t y = 0; y < 16; ++y) write_samples<16, AVG>(dst + y * dst_stride, row(y));
    return;
  }
  __m128i above = row(0);
  for (ptrdiff_t y = 0; y < 16; ++y) {
    const __m128i below = row(y + 1);
    write_samples<16, AVG>(dst + y * dst_stride, _mm_avg_epu8(above, below));
    above = below;
  }
}

// Sums wrap around in their 16 bits.
template <class S>
struct FourTaps {
  using Lanes = typename S::Lanes;
  using Unsigned = typename S::Unsigned;

  // Negative taps are kept modulo 65536: -3 is 65533, and twice that wraps to 65530, which reads
  // as -6 once the sum is signed again.
  Unsigned tap[4];
  Unsigned offset;
  int shift;

  FourTaps(int fraction, int added, int shifted) : offset(Unsigned{} + static_cast<uint16_t>(added)), shift(shifted) {
    for (int t = 0; t < 4; ++t) tap[t] = Unsigned{} + static_cast<uint16_t>(SubsampleBicubic[fraction][t]);
  }
  Lanes operator()(Lanes a, Lanes b, Lanes c, Lanes d) const {
    // The shift is made on signed lanes, so the complete sum has to lie within -32768 to 32767,
    // whatever the partial sums do.
    return Lanes(Unsigned(a) * tap[0] + Unsigned(b) * tap[1] + Unsigned(c) * tap[2] + Unsigned(d) * tap[3] + offset) >>
           shift;
  }
};

// Calls row(y, samples) for a strip of 16 rows.
template <class S, class Row>
[[gnu::always_inline]] inline void bicubic_vertical(const uint8_t* src, ptrdiff_t stride, int fraction, int shift,
                                                    Row row) {
  const FourTaps<S> filter(fraction, 1 << (shift - 1), shift);
  // The window slides down, so that each row is loaded once. Rows -1 to 17 of the source have to
  // be readable.
  auto a = S::load(src - stride), b = S::load(src), c = S::load(src + stride);
  for (int y = 0; y < 16; ++y) {
    const auto d = S::load(src + (y + 2) * stride);
    row(y, filter(a, b, c, d));
    a = b, b = c, c = d;
  }
}

template <class S, bool AVG>
void bicubic(const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride, const int16_t* mv) {
  using Lanes = typename S::Lanes;
  const int fx = mv[0], fy = mv[1], sx = kH264BicubicShift[fx], sy = kH264BicubicShift[fy];
  // With both fractions 0, two_taps averages each sample with itself, which is a copy.
  if (fx == 0 && fy == 0) return two_taps<AVG>(src, dst, src_stride, dst_stride, mv);
  const auto write = [=](int x, ptrdiff_t y, Lanes samples) {
    write_samples<S::kColumns, AVG>(dst + y * dst_stride + x, S::bytes(samples));
  };
  if (fx == 0) {
    for (int x = 0; x < 16; x += S::kColumns) {
      bicubic_vertical<S>(src + x, src_stride, fy, sy, [=](int y, Lanes samples) { write(x, y, samples); });
    }
    return;
  }
  const auto horizontal = [&](const FourTaps<S>& filter, int16_t added, auto load) {
    for (int y = 0; y < 16; ++y) {
      for (int x = 0; x < 16; x += S::kColumns) {
        // added makes up for an offset taken off before the shift: 128 << 7 less in the sum is
        // exactly 128 less after a shift by 7.
        write(x, y, filter(load(x - 1, y), load(x, y), load(x + 1, y), load(x + 2, y)) + added);
      }
    }
  };
  if (fy == 0) {
    // The offset is one less than half, so halves go down: with a shift of 4, a sum of 24 gives
    // (24 + 7) >> 4 = 1, where the vertical stage would give 2.
    return horizontal({fx, (1 << (sx - 1)) - 1, sx}, 0,
                      [=](int x, ptrdiff_t y) { return S::load(src + y * src_stride + x); });
  }

  // Columns -1 to 17; the last strip overlaps the one before.
  int16_t first_stage[16][20];
  // The taps reach one column to the left and two to the right of the 16. Strips of 8 start at -1,
  // 7 and 10, strips of 16 at -1 and 2.
  for (int next = -1; next < 18; next += S::kColumns) {
    const int x = next + S::kColumns > 18 ? 18 - S::kColumns : next;
    // This stage takes off only sx + sy - 7 bits, and the horizontal one the other 7, which keeps
    // precision between them.
    bicubic_vertical<S>(src + x, src_stride, fy, sx + sy - 7,
                        [&](int y, Lanes values) { std::memcpy(&first_stage[y][x + 1], &values, sizeof values); });
  }
  // These sums reach from -9180 to 41820, and fit the lanes once 128 << 7 is taken off.
  horizontal({fx, 63 - (128 << 7), 7}, 128, [&](int x, int y) {
    Lanes values;
    std::memcpy(&values, &first_stage[y][x + 1], sizeof values);
    return values;
  });
}

template <class S>
void average(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* a, ptrdiff_t a_stride, const uint8_t* b,
             ptrdiff_t b_stride, int width, int rows) {
  using Bytes = typename S::Bytes;
  constexpr int kStep = sizeof(Bytes);
  const int wide = width / kStep * kStep;
  for (ptrdiff_t y = 0; wide > 0 && y < rows; ++y) {
    for (int x = 0; x < wide; x += kStep) {
      Bytes from_a, from_b;
      std::memcpy(&from_a, a + y * a_stride + x, kStep);
      std::memcpy(&from_b, b + y * b_stride + x, kStep);
      const Bytes mean = S::mean(from_a, from_b);
      std::memcpy(dst + y * dst_stride + x, &mean, kStep);
    }
  }
  // The rest is handled as exactly 16 bytes a row, so width has to leave either nothing or 16.
  // With 32-byte vectors, a width of 16 makes wide 0 and runs only this loop.
  for (ptrdiff_t y = 0; wide < width && y < rows; ++y) {
    lanes::store<16>(dst + y * dst_stride + wide,
                     _mm_avg_epu8(lanes::load<16>(a + y * a_stride + wide), lanes::load<16>(b + y * b_stride + wide)));
  }
}

template <class S>
void set_interpolation(H264DEC_simd_funcs& table) {
  table.H264_luma_prediction_2tap = {two_taps<false>, two_taps<true>};
  table.H264_luma_prediction_bicubic = {bicubic<S, false>, bicubic<S, true>};
  table.H264_average = average<S>;
}

}  // namespace
