/*
 * Checks quarter-sample luma prediction in stages. The portable kernels are first compared with a
 * direct calculation through luma_sample, then the kernels for each feature mask are compared with
 * the portable ones on extreme sums, and last the shared cases run over the current table. The
 * later tests take the portable result as right, so a failure in the first makes theirs hard to
 * read.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/avc_kernels/interpolation.h"
#include "tests/avc_kernels/motion_cases.h"

using namespace avc_check;

TEST(LumaMotion, PortableFormsFollowTheStandard) {
  AvcKernels table{};
  avc_fill_luma_mc(table, 0);
  Random random(1);
  for (const Shape& s : kShapes) {
    for (int16_t y = -9; y < 9; ++y) {
      for (int16_t x = -9; x < 9; ++x) {
        const Source source(random, 32, 32, 8, 8);
        // All four targets start with the same random bytes. The averaging kernel thus has a known
        // first operand, and a stray write shows when whole buffers are compared.
        Target put(random, s.width, s.height), avg = put, expected_put = put, expected_avg = put;
        const int16_t mv[2] = {x, y};
        table.luma_mc_put[s.shape](source.at(), put.at(), source.stride, put.stride, mv);
        table.luma_mc_avg[s.shape](source.at(), avg.at(), source.stride, avg.stride, mv);

        const auto full = [&](int column, int row) { return source.at()[row * source.stride + column]; };
        for (int row = 0; row < s.height; ++row) {
          for (int column = 0; column < s.width; ++column) {
            // Positions count quarter samples: column 2 with x = -9 gives -1, a quarter to the
            // left of column 0.
            const int sample = luma_sample(full, 4 * column + x, 4 * row + y);
            expected_put.at()[row * put.stride + column] = static_cast<uint8_t>(sample);
            uint8_t& mean = expected_avg.at()[row * put.stride + column];
            // The mean rounds up: 100 and 103 give 102.
            mean = static_cast<uint8_t>((mean + sample + 1) >> 1);
          }
        }
        ASSERT_EQ(put.buffer, expected_put.buffer) << s.name << " mv " << x << ',' << y;
        ASSERT_EQ(avg.buffer, expected_avg.buffer) << s.name << " mv " << x << ',' << y;
      }
    }
  }
}

// Rows on which the horizontal filter reaches its highest or lowest sum in some column, in every order. The centre's
// sums then leave 16 bits on both sides.
TEST(LumaMotion, CentreKeepsItsSumsAtTheLimits) {
  constexpr int kStride = 32;
  constexpr uint8_t kHighest[6] = {255, 0, 255, 255, 0, 255};
  AvcKernels portable{};
  avc_fill_luma_mc(portable, 0);
  const int16_t mv[2] = {2, 2};
  for (const unsigned features : masks()) {
    AvcKernels table{};
    avc_fill_luma_mc(table, features);
    for (int order = 0; order < 64; ++order) {
      for (int column = 0; column < 16; ++column) {
        uint8_t source[21 * kStride] = {};
        for (int y = 0; y < 21; ++y) {
          // A six-row window holds each of the six bits once, so the 64 orders give each row of
          // the block every mix of high and low sums.
          const bool lowest = order >> y % 6 & 1;
          // The block starts at source column 2 and the filter reaches two samples back, so the
          // six bytes at column 3 give block column 3 its extreme sum.
          for (int i = 0; i < 6; ++i) source[y * kStride + column + i] = lowest ? 255 - kHighest[i] : kHighest[i];
        }
        uint8_t expected[256], actual[256];
        portable.luma_mc_put[kAvc16x16](source + 2 * kStride + 2, expected, kStride, 16, mv);
        table.luma_mc_put[kAvc16x16](source + 2 * kStride + 2, actual, kStride, 16, mv);
        ASSERT_TRUE(std::equal(expected, expected + 256, actual)) << features << ' ' << order << ' ' << column;
      }
    }
  }
}

TEST(LumaMotion, EveryFormEqualsThePortableOne) {
  EXPECT_EQ(difference(luma_mc_cases(), current_table), "");
}
