/*
 * Tests both inverse transforms against the cosine definition and known values, then the block
 * kernels built on them. ByIntegers and Packed give the two transforms one signature, so the same
 * loop can run either. The kernel tests check clipping, clearing and strides by hand, and leave
 * the comparison of vector and plain code to the cases from idct_cases.h.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "tests/idct/idct_cases.h"

namespace {

using namespace idct_check;
using Block = std::array<int16_t, 64>;

// Takes the block by value: the transform works in place, and callers go on using their own
// coefficients.
Block ByIntegers(Block block) {
  idct::idct_int32(block.data());
  return block;
}

Block Packed(Block block) {
  idct::packed_transform(block.data(), idct::kMpegRounders);
  return block;
}

double ByDefinition(const Block& block, int x, int y) {
  // The weight of frequency 0 is sqrt(1/8), so over both directions a lone first coefficient of 8
  // gives 1 in every sample.
  const auto basis = [](int frequency, int at) {
    return (frequency ? 0.5 : std::sqrt(0.125)) * std::cos((2 * at + 1) * frequency * std::numbers::pi / 16);
  };
  double sum = 0;
  // Zero coefficients are skipped to save the cosines; they add nothing to the sum.
  for (int i = 0; i < 64; ++i) sum += block[i] ? block[i] * basis(i % 8, x) * basis(i / 8, y) : 0;
  return sum;
}

TEST(Idct, BothTransformsAreAsCloseToTheDefinitionAsIeee1180Asks) {
  for (const auto transform : {ByIntegers, Packed}) {
    // Starts anew for each transform, so both are judged on the same blocks.
    Random random(1);
    constexpr int kBlocks = 1000;
    double squares = 0;
    for (int n = 0; n < kBlocks; ++n) {
      Block block = {};
      for (int i = 0; i < 12; ++i) block[random.in(0, 63)] = static_cast<int16_t>(random.in(-200, 200));
      const Block samples = transform(block);
      for (int i = 0; i < 64; ++i) {
        // Both sides are limited to -256..255 before they are compared, so overshoot beyond that
        // range is no error.
        const double error = std::clamp<double>(samples[i], -256, 255) -
                             std::clamp<double>(std::round(ByDefinition(block, i % 8, i / 8)), -256, 255);
        ASSERT_LE(std::abs(error), 1);
        squares += error * error;
      }
    }
    EXPECT_LE(squares / (64 * kBlocks), 0.02);
  }
}

TEST(Idct, AFlatBlockIsRoundedInEachTransformsOwnWay) {
  const struct {
    int16_t dc, integer, packed, packed_middle_rows;
  } kCases[] = {{0, 0, 0, 0}, {4, 1, 1, 0}, {100, 13, 13, 12}, {1000, 125, 125, 125}, {2047, 255, 256, 256}};
  for (const auto& c : kCases) {
    for (int i = 0; i < 64; ++i) {
      EXPECT_EQ(ByIntegers({c.dc})[i], c.integer) << c.dc;
      EXPECT_EQ(Packed({c.dc})[i], i / 8 == 3 || i / 8 == 4 ? c.packed_middle_rows : c.packed) << c.dc;
    }
  }
}

TEST(Idct, TheFirstHorizontalFrequencyIsHalfACosine) {
  // The first sample is 100 * sqrt(1/8) / 2 * cos(pi / 16) = 17.3, hence 17. The second half
  // mirrors the first with the sign turned.
  constexpr int kRow[] = {17, 15, 10, 3, -3, -10, -15, -17};
  for (const auto transform : {ByIntegers, Packed}) {
    for (int i = 0; i < 64; ++i) EXPECT_EQ(transform({0, 100})[i], kRow[i % 8]);
  }
}

TEST(Idct, KernelsClipAndClearTheirBlocksOnly) {
  const struct {
    idct::BlockKernel* idct::BlockKernels::*kernel;
    int value, before, after;
  } kCases[] = {{&idct::BlockKernels::store, 10, 77, 10},
                {&idct::BlockKernels::store, -10, 77, 0},
                {&idct::BlockKernels::store_above_grey, -10, 77, 118},
                {&idct::BlockKernels::store_above_grey, 200, 77, 255},
                {&idct::BlockKernels::add, 10, 77, 87},
                {&idct::BlockKernels::add, 10, 250, 255},
                {&idct::BlockKernels::add, -10, 3, 0}};
  for (const FeatureSet& set : feature_sets()) {
    for (const auto& c : kCases) {
      // A first coefficient of 8 times the value makes the whole block that value. The 5 in the
      // second block must survive, since the count is 1.
      std::array<int16_t, 128> blocks = {static_cast<int16_t>(8 * c.value)}, left = {};
      blocks[64] = left[64] = 5;
      std::vector<uint8_t> samples(8 * 16, static_cast<uint8_t>(c.before));
      uint8_t* target = samples.data();
      const uint32_t stride = 16;
      (idct::block_kernels(set.features).*c.kernel)(blocks.data(), &target, &stride, 1);
      // The stride is twice the block's width, so the right half of each row has to keep its old
      // samples.
      for (int i = 0; i < 8 * 16; ++i) ASSERT_EQ(samples[i], i % 16 < 8 ? c.after : c.before) << set.name;
      EXPECT_EQ(blocks, left) << set.name;
    }
  }
}

TEST(Idct, VectorKernelsEqualThePlainOnes) {
  // An empty string means that no case differed.
  EXPECT_EQ(difference(block_cases(), packed_table), "");
}

TEST(Idct, TheIntegerTransformKeepsItsRangeWhereItsSumsWrap) {
  Random random(2);
  for (int n = 0; n < 200; ++n) {
    Block block;
    // Only the two extremes of int16_t are used, to push the sums as far as they go.
    for (int16_t& value : block) value = random.in(0, 1) ? INT16_MAX : INT16_MIN;
    for (int16_t sample : ByIntegers(block)) ASSERT_TRUE(sample >= -256 && sample <= 255);
  }
}

}  // namespace
