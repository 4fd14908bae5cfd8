/*
 * Fills the motion compensation slots with portable kernels. Luma is made in 8x8 blocks:
 * interpolate8x8 filters across into a buffer of unrounded sums, filters these downwards and
 * rounds, and by_quadrants then puts each block into the destination or averages it with what is
 * there. Chroma is weighted between four neighbouring pairs directly.
 */
#include "codecs/svac/svac_mc.h"

#include "codecs/support/lanes.h"

// Interpolation. All sums are exact and rounded once, at the end.

namespace {

// By phase, for the samples from two before to three behind.
constexpr int kTaps[4][6] = {
    {0, 0, 1, 0, 0, 0}, {-1, -2, 96, 42, -7, 0}, {0, -1, 5, 5, -1, 0}, {0, -7, 42, 96, -2, -1}};
// The taps of a phase add up to 1 << kShift: 96 + 42 - 1 - 2 - 7 = 128 for phase 1.
constexpr int kShift[4] = {0, 7, 3, 7};

template <int PHASE, class T>
int filter(const T* at, ptrdiff_t step) {
  int sum = 0;
  for (int i = 0; i < 6; ++i) {
    // Skipping zero taps also keeps phase 0 from reading beside the sample, as rows has no spare
    // rows when Y is 0.
    if (kTaps[PHASE][i] != 0) sum += kTaps[PHASE][i] * at[(i - 2) * step];
  }
  return sum;
}

template <bool AVG>
void put(uint8_t& to, int value) {
  to = static_cast<uint8_t>(AVG ? (to + value + 1) >> 1 : value);
}

// The diagonal positions are the mean of the centre and the nearest whole sample.
template <int X, int Y>
void interpolate8x8(uint8_t* out, const uint8_t* src, ptrdiff_t stride) {
  constexpr bool kDiagonal = X & Y & 1;
  constexpr int kAcross = kDiagonal ? 2 : X, kDown = kDiagonal ? 2 : Y;
  constexpr int kBits = kShift[kAcross] + kShift[kDown] + kDiagonal;
  // Two rows above, the eight of the block and three below.
  constexpr int kAbove = Y ? 2 : 0, kRows = Y ? 13 : 8;
  int rows[kRows * 8];
  for (int y = 0; y < kRows; ++y) {
    for (int x = 0; x < 8; ++x) rows[8 * y + x] = filter<kAcross>(src + (y - kAbove) * stride + x, 1);
  }
  for (int y = 0; y < 8; ++y) {
    for (int x = 0; x < 8; ++x) {
      int sum = filter<kDown>(rows + 8 * (y + kAbove) + x, 8);
      // The centre is scaled by 64, so the sample gets the same weight and the shift is 7. Phase 3
      // takes the next sample, phase 1 the current one.
      if (kDiagonal) sum += 64 * src[(y + Y / 2) * stride + x + X / 2];
      // At whole positions kBits is 0 and the rounding term 1 >> 1 is 0 too.
      out[8 * y + x] = lanes::clip255((sum + (1 << kBits >> 1)) >> kBits);
    }
  }
}

template <bool AVG>
[[gnu::noinline]] void by_quadrants(uint8_t* dst, const uint8_t* src, ptrdiff_t stride, int size,
                                    SVACDEC_simd_funcs::Luma interpolate) {
  for (ptrdiff_t top = 0; top < size; top += 8) {
    for (int left = 0; left < size; left += 8) {
      uint8_t block[64];
      interpolate(block, src + top * stride + left, stride);
      for (int y = 0; y < 8; ++y) {
        for (int x = 0; x < 8; ++x) put<AVG>(dst[(top + y) * stride + left + x], block[8 * y + x]);
      }
    }
  }
}

struct Portable {
  template <int N, int X, int Y, bool AVG>
  static void luma(uint8_t* dst, const uint8_t* src, ptrdiff_t stride) {
    by_quadrants<AVG>(dst, src, stride, N, interpolate8x8<X, Y>);
  }

  template <int N, bool AVG>
  static void chroma(const uint8_t* __restrict src, uint8_t* __restrict dst, ptrdiff_t stride, SvacVector mv) {
    // Negative vectors also give 0 to 7: -3 becomes 5.
    const int fx = mv.x & 7, fy = mv.y & 7;
    for (int y = 0; y < N; ++y, src += stride, dst += stride) {
      for (int i = 0; i < 2 * N; ++i) {
        // The next sample of the same component is two bytes on.
        const int upper = (8 - fx) * src[i] + fx * src[i + 2];
        const int lower = (8 - fx) * src[stride + i] + fx * src[stride + i + 2];
        put<AVG>(dst[i], ((8 - fy) * upper + fy * lower + 32) >> 6);
      }
    }
  }
};

}  // namespace

void svac_fill_mc(SVACDEC_simd_funcs& table) {
  svac_fill_mc_from<Portable>(table);
}
