/*
 * Runs the luma weighting kernels on flat blocks, first with one source and then with two, and
 * compares the first pixel of the output with fixed results. Each feature mask from masks() fills
 * a fresh table, and all samples and shapes run on it. The last test compares whole cases instead
 * and expects an empty report of differences.
 */
#include "tests/avc_kernels/weight_cases.h"

#include <gtest/gtest.h>

using namespace avc_check;

namespace {

struct Sample {
  int list0, list1;
  int weight0, weight1;
  int offset;
  int shift;
  int expected;
};

}  // namespace

TEST(Weighting, OneListRoundsDownClipsAndAddsTheOffsetLast) {
  // In the second row 4 * -1 = -4, the rounding term 1 makes it -3, the shift takes it down to -2
  // and the offset 10 gives 8; cutting towards zero would give 9. In the fifth, -32640 - 128 =
  // -32768 just fits 16 bits and clips to 0.
  constexpr Sample kSamples[] = {
      {37, 0, 128, 0, 0, 7, 37},      // the default weight changes nothing
      {4, 0, -1, 0, 10, 1, 8},        // halves towards minus infinity
      {37, 0, 0, 0, 5, 3, 5},         //
      {100, 0, 2, 0, 0, 0, 200},      // no denominator
      {255, 0, -128, 0, -128, 0, 0},  // the limits of 16 bits
      {255, 0, 127, 0, 127, 0, 255},  //
  };
  for (const unsigned features : masks()) {
    AvcKernels table{};
    avc_fill_weighted(table, features);
    for (const Sample& s : kSamples) {
      uint8_t from[256], to[256];
      std::fill_n(from, 256, static_cast<uint8_t>(s.list0));
      for (const Shape& shape : kShapes) {
        table.luma_weighted_mc_pred[shape.shape](to, from, 16, s.weight0, s.offset, s.shift);
        EXPECT_EQ(to[0], s.expected) << shape.name << ' ' << s.list0 << ' ' << s.weight0;
      }
    }
  }
}

TEST(Weighting, TwoListsKeepTheFullSum) {
  // One shift covers both products: (320 + 416 + 32) >> 6 = 12. In the fourth row 32640 - 0 + 128
  // = 32768, one more than a signed 16-bit sum can hold.
  constexpr Sample kSamples[] = {
      {10, 13, 32, 32, 0, 6, 12},       // equal shares: the rounded mean
      {255, 0, -64, 128, 0, 6, 0},      //
      {0, 255, -64, 128, 0, 6, 255},    //
      {255, 0, 128, -1, 0, 8, 128},     // 32768 before the shift
      {255, 255, 127, 127, 0, 8, 253},  //
      {200, 200, 128, 128, 0, 8, 200},  //
      {255, 255, 127, 127, -128, 8, 125}, {100, 120, 1, 1, -1, 1, 109},
  };
  for (const unsigned features : masks()) {
    AvcKernels table{};
    avc_fill_weighted(table, features);
    for (const Sample& s : kSamples) {
      uint8_t from0[256], from1[256], to[256];
      std::fill_n(from0, 256, static_cast<uint8_t>(s.list0));
      std::fill_n(from1, 256, static_cast<uint8_t>(s.list1));
      for (const Shape& shape : kShapes) {
        table.luma_bi_weighted_mc_pred[shape.shape](to, from0, from1, 16, s.weight0, s.weight1, s.offset, s.shift);
        EXPECT_EQ(to[0], s.expected) << shape.name << ' ' << s.list0 << ',' << s.list1;
      }
    }
  }
}

TEST(Weighting, EveryFormEqualsThePortableOne) {
  EXPECT_EQ(difference(weight_cases(), current_table), "");
}
