/*
 * Checks the intra predictors of every feature set from masks() against formulas evaluated one
 * sample at a time. For 4x4 and 8x8 blocks check_blocks copies the neighbours into a Border,
 * smooths them for 8x8 and asks predicted for each sample; for whole macroblocks Component reads
 * the neighbours directly. The expected samples go into a copy of the whole target buffer, so a
 * write outside the block also fails the comparison.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "tests/avc_kernels/avc_check.h"

using namespace avc_check;

namespace {

constexpr unsigned kLeft = 1, kTop = 2, kTopRight = 4, kTopLeft = 8;

int mean3(int a, int b, int c) {
  return (a + 2 * b + c + 2) >> 2;
}
int mean2(int a, int b) {
  return (a + b + 1) >> 1;
}

// Samples beside a block of N x N, by the standard's p[x, y].
template <int N>
struct Border {
  std::array<int, 2 * N + 1> above;  // p[-1, -1] to p[2N - 1, -1]
  std::array<int, N> beside;         // p[-1, 0] to p[-1, N - 1]

  // Any y of 0 or more reads the left column, whatever x is, so callers must pass x = -1 there.
  int p(int x, int y) const { return y < 0 ? above[static_cast<size_t>(x + 1)] : beside[static_cast<size_t>(y)]; }
};

// The standard's smoothing of the samples beside an 8x8 block.
Border<8> smoothed(const Border<8>& s, unsigned avail) {
  // All sums read s and write to out, since smoothing must not take in samples that are already
  // smoothed.
  Border<8> out = s;
  const bool corner = avail & kTopLeft;
  // Without a corner the first sample takes over its weight, 3 to 1 in place of 1 to 2 to 1. The
  // row's last sample does the same for want of a right neighbour.
  out.above[1] = corner ? mean3(s.p(-1, -1), s.p(0, -1), s.p(1, -1)) : (3 * s.p(0, -1) + s.p(1, -1) + 2) >> 2;
  for (int x = 1; x < 15; ++x)
    out.above[static_cast<size_t>(x + 1)] = mean3(s.p(x - 1, -1), s.p(x, -1), s.p(x + 1, -1));
  out.above[16] = (s.p(14, -1) + 3 * s.p(15, -1) + 2) >> 2;
  // Computed even when the neighbours are missing; only modes 4 to 6 read the corner, and needed()
  // grants them all three.
  out.above[0] = mean3(s.p(0, -1), s.p(-1, -1), s.p(-1, 0));
  out.beside[0] = corner ? mean3(s.p(-1, -1), s.p(-1, 0), s.p(-1, 1)) : (3 * s.p(-1, 0) + s.p(-1, 1) + 2) >> 2;
  for (int y = 1; y < 7; ++y) out.beside[static_cast<size_t>(y)] = mean3(s.p(-1, y - 1), s.p(-1, y), s.p(-1, y + 1));
  out.beside[7] = (s.p(-1, 6) + 3 * s.p(-1, 7) + 2) >> 2;
  return out;
}

// One predicted sample as the standard's clause for the mode gives it.
template <int N>
int predicted(const Border<N>& s, int mode, unsigned avail, int x, int y) {
  const auto p = [&](int px, int py) { return s.p(px, py); };
  switch (mode) {
    case 0:
      return p(x, -1);
    case 1:
      return p(-1, y);
    case 2: {
      int sum = 0, sides = 0;
      if (avail & kTop) ++sides;
      if (avail & kLeft) ++sides;
      for (int i = 0; i < N; ++i) sum += (avail & kTop ? p(i, -1) : 0) + (avail & kLeft ? p(-1, i) : 0);
      // Adding half the divisor rounds to nearest: (sum + 4) / 8 for N = 4 with both sides, (sum +
      // 2) / 4 with one.
      return sides == 0 ? 128 : (sum + sides * N / 2) / (sides * N);
    }
    case 3:
      // The last sample would need p[2N, -1], one past the row, so the final neighbour counts
      // three times.
      return x == N - 1 && y == N - 1 ? (p(2 * N - 2, -1) + 3 * p(2 * N - 1, -1) + 2) >> 2
                                      : mean3(p(x + y, -1), p(x + y + 1, -1), p(x + y + 2, -1));
    case 4:
      if (x > y) return mean3(p(x - y - 2, -1), p(x - y - 1, -1), p(x - y, -1));
      if (x < y) return mean3(y - x == 1 ? p(-1, -1) : p(-1, y - x - 2), p(-1, y - x - 1), p(-1, y - x));
      return mean3(p(0, -1), p(-1, -1), p(-1, 0));
    case 5: {
      // z tells where the steep diagonal meets the border: even values fall between two samples
      // above, odd ones on a sample, -1 on the corner and lower ones on the left column. For x =
      // 1, y = 2, z and i are 0, giving the mean of the corner and p[0, -1].
      const int z = 2 * x - y, i = x - (y >> 1);
      if (z >= 0 && z % 2 == 0) return mean2(p(i - 1, -1), p(i, -1));
      if (z >= 0) return mean3(p(i - 2, -1), p(i - 1, -1), p(i, -1));
      if (z == -1) return mean3(p(-1, 0), p(-1, -1), p(0, -1));
      const int j = y - 2 * x;
      return mean3(p(-1, j - 1), p(-1, j - 2), j == 2 ? p(-1, -1) : p(-1, j - 3));
    }
    case 6: {
      // Mode 5 with rows and columns exchanged; left() makes row -1 the corner.
      const int z = 2 * y - x, i = y - (x >> 1);
      const auto left = [&](int row) { return row < 0 ? p(-1, -1) : p(-1, row); };
      if (z >= 0 && z % 2 == 0) return mean2(left(i - 1), left(i));
      if (z >= 0) return mean3(left(i - 2), left(i - 1), left(i));
      if (z == -1) return mean3(p(-1, 0), p(-1, -1), p(0, -1));
      const int j = x - 2 * y;
      return mean3(p(j - 1, -1), p(j - 2, -1), p(j - 3, -1));
    }
    case 7: {
      const int i = x + (y >> 1);
      return y % 2 == 0 ? mean2(p(i, -1), p(i + 1, -1)) : mean3(p(i, -1), p(i + 1, -1), p(i + 2, -1));
    }
    default: {
      const int z = x + 2 * y, i = y + (x >> 1);
      // The direction runs down past the left column, which has no samples below row N - 1, so the
      // last one is repeated. For N = 4 that holds from z = 6 on, while z = 5 still blends the
      // last two.
      if (z > 2 * N - 3) return p(-1, N - 1);
      if (z == 2 * N - 3) return (p(-1, N - 2) + 3 * p(-1, N - 1) + 2) >> 2;
      return z % 2 == 0 ? mean2(p(-1, i), p(-1, i + 1)) : mean3(p(-1, i), p(-1, i + 1), p(-1, i + 2));
    }
  }
}

// Neighbours that a mode can't do without, beside the substitutes the standard names.
unsigned needed(int mode) {
  if (mode == 0 || mode == 3 || mode == 7) return kTop;
  if (mode == 1 || mode == 8) return kLeft;
  // The top right is not demanded for any mode, because column N - 1 stands in for it.
  return mode == 2 ? 0 : kLeft | kTop | kTopLeft;
}

template <int N>
void check_blocks(const AvcIntraBlockFn (AvcKernels::*predictors)[9]) {
  for (const unsigned features : masks()) {
    AvcKernels table{};
    avc_fill_intra_pred(table, features);
    for (unsigned seed = 0; seed < 400; ++seed) {
      // Random availability is widened by what the mode needs, so no mode is called without
      // neighbours it has no substitute for.
      Random random(seed);
      const int mode = static_cast<int>(seed % 9);
      const unsigned avail = static_cast<unsigned>(random.in(0, 15)) | needed(mode);
      // Neighbours to the left lie in a column of their own or in the picture.
      const bool apart = random.in(0, 1);
      const int block_row = apart ? random.in(0, 1) : 1;
      // One row above, N columns to the left and 2N from the block on leave room for every
      // neighbour inside the buffer, including the top right.
      Target target(random, 3 * N, N + 1);
      uint8_t* dst = target.at() + target.stride + N;
      uint8_t column[N + 1], row[2 * N + 1];
      random.samples(column, sizeof column);
      random.samples(row, sizeof row);
      // Both arrays keep one sample in front, so that left[-step] and top[-1] can be read as the
      // corner.
      const uint8_t* left = apart ? column + 1 : dst - 1;
      const uint8_t* top = apart ? row + 1 : dst - target.stride;
      const int step = apart ? 1 : target.stride;

      Border<N> border;
      // In block row 0 the corner comes from the row above, otherwise from the left column. The
      // two differ only when the neighbours lie apart, as in the picture they are the same byte.
      border.above[0] = block_row == 0 ? top[-1] : left[-step];
      for (int x = 0; x < 2 * N; ++x)
        border.above[static_cast<size_t>(x + 1)] = top[x < N || avail & kTopRight ? x : N - 1];
      for (int y = 0; y < N; ++y) border.beside[static_cast<size_t>(y)] = left[y * step];
      if (N == 8) {
        // smoothed takes a Border<8> only, so the call must be dropped at compile time for N = 4.
        if constexpr (N == 8) border = smoothed(border, avail);
      }
      std::vector<uint8_t> expected = target.buffer;
      for (int y = 0; y < N; ++y) {
        for (int x = 0; x < N; ++x) {
          expected[static_cast<size_t>(dst - target.buffer.data() + y * target.stride + x)] =
              static_cast<uint8_t>(predicted<N>(border, mode, avail, x, y));
        }
      }
      (table.*predictors)[mode](dst, left, top, avail, target.stride, step, block_row);
      ASSERT_EQ(target.buffer, expected) << "mode " << mode << ", neighbours " << avail << ", features " << features;
    }
  }
}

// A whole macroblock of one component; the others' samples lie between its own.
struct Component {
  // step is the distance between samples of one component: 1 for luma, 2 for interleaved chroma.
  // top needs a valid sample before it for the corner.
  const uint8_t *left, *top;
  int size, step;

  int beside(int y) const { return left[y * step]; }
  int above(int x) const { return top[x * step]; }  // -1: the corner

  int plane(int x, int y) const {
    const int half = size / 2;
    int h = 0, v = 0;
    for (int i = 0; i < half; ++i) {
      h += (i + 1) * (above(half + i) - above(half - 2 - i));
      // The left column holds no corner, so its index -1 is read from the row above.
      v += (i + 1) * (beside(half + i) - (half - 2 - i < 0 ? above(-1) : beside(half - 2 - i)));
    }
    // b is the slope in 32nds of a sample. The ramp of 15 per column in the test gives h = 30 *
    // 204 = 6120 and b = (30600 + 32) >> 6 = 478, close to 15 * 32 = 480.
    const int b = size == 16 ? (5 * h + 32) >> 6 : (34 * h + 32) >> 6;
    const int c = size == 16 ? (5 * v + 32) >> 6 : (34 * v + 32) >> 6;
    const int value = 16 * (beside(size - 1) + above(size - 1)) + b * (x - half + 1) + c * (y - half + 1) + 16;
    return std::clamp(value >> 5, 0, 255);
  }
  // The mean of the samples above columns x0 to x0 + n - 1 and beside the rows from y0 on.
  int mean(int x0, int y0, int n, bool use_above, bool use_beside) const {
    int sum = 0, count = 0;
    for (int i = 0; i < n; ++i) {
      if (use_above) sum += above(x0 + i), ++count;
      if (use_beside) sum += beside(y0 + i), ++count;
    }
    // With no neighbours the result is mid grey, which also keeps the division from a count of 0.
    return count == 0 ? 128 : (sum + count / 2) / count;
  }
  int chroma_dc(int x, int y, unsigned avail) const {
    const int x0 = x & 4, y0 = y & 4;
    bool up = avail & kTop, side = avail & kLeft;
    // The upper right quarter prefers the row above and the lower left one the left column. The
    // other side is dropped only if the preferred one exists, so each can fall back on it; the
    // quarters on the diagonal use both.
    if (x0 > y0 && up) side = false;
    if (x0 < y0 && side) up = false;
    return mean(x0, y0, 4, up, side);
  }
};

}  // namespace

TEST(IntraPrediction, BlocksOf4x4) {
  check_blocks<4>(&AvcKernels::intra_luma_pred4x4);
}
TEST(IntraPrediction, BlocksOf8x8) {
  check_blocks<8>(&AvcKernels::intra_luma_pred8x8);
}

TEST(IntraPrediction, WholeMacroblocks) {
  // The order is the index into the predictor tables for whole macroblocks and differs from the
  // blocks' numbering, where 0 is vertical and 2 is the mean.
  enum { kDc, kHorizontal, kVertical, kPlane };
  for (const unsigned features : masks()) {
    AvcKernels table{};
    avc_fill_intra_pred(table, features);
    for (unsigned seed = 0; seed < 400; ++seed) {
      Random random(seed);
      const bool chroma = seed & 1;
      const int mode = static_cast<int>(seed / 2 % 4);
      // Only the mean has substitutes for missing neighbours, so it alone runs through the four
      // combinations of left and top.
      const unsigned avail = mode == kDc ? seed / 8 % 4 : 15;
      // Two samples precede top because interleaved chroma has a corner for each component.
      uint8_t left[16], row[18];
      random.samples(left, sizeof left);
      random.samples(row, sizeof row);
      if (seed % 3 == 0) {  // slopes steep enough to clip
        for (int i = 0; i < 18; ++i) row[i] = static_cast<uint8_t>(i * 15);
      }
      const uint8_t* top = row + 2;
      Target target(random, 16, chroma ? 8 : 16);
      std::vector<uint8_t> expected = target.buffer;
      for (int i = 0; i < (chroma ? 128 : 256); ++i) {
        // Both kinds have rows of 16 bytes. For chroma, i = 37 is the second component in row 2,
        // column 5 / 2 = 2.
        const int c = chroma ? i & 1 : 0, y = i / 16, x = i % 16 / (chroma ? 2 : 1);
        const Component s = {left + c, top + c, chroma ? 8 : 16, chroma ? 2 : 1};
        const int value = mode == kHorizontal ? s.beside(y)
                          : mode == kVertical ? s.above(x)
                          : mode == kPlane    ? s.plane(x, y)
                          : chroma            ? s.chroma_dc(x, y, avail)
                                              : s.mean(0, 0, 16, avail & kTop, avail & kLeft);
        expected[target.start + static_cast<size_t>(y * target.stride + i % 16)] = static_cast<uint8_t>(value);
      }
      const auto& predictors = chroma ? table.intra_chroma_pred8x8 : table.intra_luma_pred16x16;
      predictors[mode](target.at(), left, top, avail, target.stride);
      ASSERT_EQ(target.buffer, expected) << (chroma ? "chroma" : "luma") << " mode " << mode << ", neighbours " << avail
                                         << ", features " << features;
    }
  }
}
