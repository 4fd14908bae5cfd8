/*
 * Checks chroma motion compensation twice: the portable kernels against values computed from a
 * formula, then the other forms against the portable ones on random cases. The first test gives
 * the second its footing, since a mistake shared by the forms wouldn't show as a difference.
 */
#include <gtest/gtest.h>

#include "tests/avc_kernels/motion_cases.h"

using namespace avc_check;

// A plane whose Cb and Cr are both planes of constant slope: every position of such a plane is known without
// interpolating, and mixing the components or their neighbours would show.
TEST(ChromaMotion, FindsThePositionOnASlope) {
  constexpr int kStride = 64, kRows = 32;
  uint8_t plane[kRows * kStride];
  for (int y = 0; y < kRows; ++y) {
    for (int x = 0; x < kStride / 2; ++x) {
      plane[y * kStride + 2 * x] = static_cast<uint8_t>(4 * x + 2 * y);
      plane[y * kStride + 2 * x + 1] = static_cast<uint8_t>(250 - 2 * x - 4 * y);
    }
  }
  AvcKernels table{};
  avc_fill_chroma_mc(table, 0);
  for (const Shape& s : kShapes) {
    for (int16_t mv_y = -17; mv_y < 17; ++mv_y) {
      for (int16_t mv_x = -17; mv_x < 17; ++mv_x) {
        const int16_t mv[2] = {mv_x, mv_y};
        // avg starts from zeros, so the average with a prediction p is (p + 1) >> 1.
        uint8_t put[8][16], avg[8][16] = {};
        table.chroma_mc_put[s.shape](plane + 8 * kStride + 16, put[0], kStride, 16, mv);
        table.chroma_mc_avg[s.shape](plane + 8 * kStride + 16, avg[0], kStride, 16, mv);
        for (int y = 0; y < s.height / 2; ++y) {
          for (int x = 0; x < s.width / 2; ++x) {
            // The block starts at row 8, pair 8. For the vector (1, 0) its first sample lies at
            // 65, 64, so Cb is (260 + 128 + 4) >> 3 = 49, which is 48.5 rounded up.
            const int across = 8 * (8 + x) + mv_x, down = 8 * (8 + y) + mv_y;  // eighths
            const int cb = (4 * across + 2 * down + 4) >> 3, cr = (8 * 250 - 2 * across - 4 * down + 4) >> 3;
            ASSERT_EQ(put[y][2 * x], cb) << s.name << ' ' << mv_x << ',' << mv_y;
            ASSERT_EQ(put[y][2 * x + 1], cr) << s.name << ' ' << mv_x << ',' << mv_y;
            ASSERT_EQ(avg[y][2 * x], (cb + 1) >> 1);
            ASSERT_EQ(avg[y][2 * x + 1], (cr + 1) >> 1);
          }
        }
      }
    }
  }
}

TEST(ChromaMotion, EveryFormEqualsThePortableOne) {
  EXPECT_EQ(difference(chroma_mc_cases(), current_table), "");
}
