/*
 * Checks the kernels in three ways: against each other on random input, against values worked out
 * by hand, and at the upper limit of a sample. The first uses the cases of the header. The other
 * two run their body once for each table that for_each_table supplies, and name its feature set
 * when a check fails.
 */
#include <gtest/gtest.h>

#include "tests/h264_private/kernel_cases.h"

namespace {

using namespace h264_check;

TEST(Kernels, EqualTheirPortableForms) {
  EXPECT_EQ(difference(prediction_cases(), current_table, 40), "");
  EXPECT_EQ(difference(filter_cases(), current_table, 1000), "");
}

TEST(Kernels, InterpolationRoundsAsWorkedOutByHand) {
  constexpr auto kTwoTaps = &Table::H264_luma_prediction_2tap, kBicubic = &Table::H264_luma_prediction_bicubic;
  using Samples = std::function<int(int x, int y)>;
  // Maps positions -1, 0, 1, 2 to the four taps in order and repeats them every four samples; the
  // other coordinate doesn't matter.
  const auto across = [](std::array<int, 4> taps) -> Samples { return [=](int x, int) { return taps[(x + 1) & 3]; }; };
  const auto down = [](std::array<int, 4> taps) -> Samples { return [=](int, int y) { return taps[(y + 1) & 3]; }; };
  // Two taps round up at each stage: the lone 1 at (1, 0) gives (0 + 1 + 1) / 2 = 1 and then (1 +
  // 0 + 1) / 2 = 1, where one average of four, (1 + 2) / 4, would give 0. Quarter 1 acts like 0
  // and quarter 3 like 2. The bicubic filter gets the same samples across and down but rounds them
  // differently, to 0 and 1.
  const struct {
    H264Interpolation Table::*filter;
    int16_t mv[2];
    Samples samples;
    int first;
  } cases[] = {
      {kTwoTaps, {2, 0}, across({0, 10, 11, 0}), 11},
      {kTwoTaps, {1, 0}, across({0, 10, 90, 0}), 10},
      {kTwoTaps, {0, 3}, down({0, 10, 90, 0}), 50},
      {kTwoTaps, {2, 2}, [](int x, int y) { return x == 1 && y == 0; }, 1},
      {kBicubic, {2, 0}, across({1, 1, 0, 0}), 0},
      {kBicubic, {0, 2}, down({1, 1, 0, 0}), 1},
      {kBicubic, {1, 0}, across({1, 0, 2, 0}), 0},
      {kBicubic, {0, 1}, down({1, 0, 2, 0}), 1},
      {kBicubic, {2, 0}, across({255, 0, 0, 255}), 0},
      {kBicubic, {2, 0}, across({0, 255, 255, 0}), 255},
      // The largest sum there is, beyond 15 bits.
      {kBicubic, {2, 2}, [](int x, int y) { return (x & 2) == (y & 2) ? 255 : 0; }, 255},
  };
  for_each_table(current_table, [&](const FeatureSet& set, const Table& table) {
    for (const auto& c : cases) {
      // One sample in front and two behind make 19, so the block's origin is at 19 + 1 = 20.
      uint8_t source[19 * 19], block[16 * 16];
      for (int i = 0; i < 19 * 19; ++i) source[i] = static_cast<uint8_t>(c.samples(i % 19 - 1, i / 19 - 1));
      (table.*c.filter).put(source + 20, block, 19, 16, c.mv);
      EXPECT_EQ(block[0], c.first) << set.name << ", case " << &c - cases;
    }
  });
}

TEST(Kernels, WhiteStaysWhiteUnderALargeResidual) {
  for_each_table(current_table, [&](const FeatureSet& set, const Table& table) {
    for (const AvcResidualFn add : {table.H264_luma_idct, table.H264_luma_idct_inter8x8, table.H264_luma_idct8x8}) {
      // 1250 * 16 is 20000, still within int16_t. The residual is far above 0, so a sum that
      // wrapped instead of being clamped would darken the white block.
      int16_t levels[256] = {1250};
      const std::vector<int16_t> scales(32, add == table.H264_luma_idct8x8 ? 4 * 16 : 16);
      std::vector<uint8_t> block(64, 255);
      add(block.data(), levels, scales.data(), 8);
      EXPECT_EQ(block, std::vector<uint8_t>(64, 255)) << set.name;
    }
  });
}

}  // namespace
