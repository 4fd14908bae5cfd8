/*
 * Holds the residual kernels against samples worked out beforehand, then against each other. The
 * examples run for each feature set, with flat weights and with scaling lists that amount to the
 * same, so one expected row serves both. NarrowedCpu has to exist before AVCDEC_init_simd_funcs is
 * called, because the function table is filled for the features visible at that moment. Two more
 * tests cover means that exceed 16 bits and the clearing of levels after use.
 */
#include <algorithm>

#include "tests/avc_kernels/residual_cases.h"

#include <gtest/gtest.h>

using namespace avc_check;

namespace {

enum Kind { k4x4, kQuadrant, k8x8, k16x16, kChroma };

// One or two levels over a grey block, and the first samples of a row or column of the result.
struct Example {
  const char* name;
  Kind kind;
  int qp;
  int grey;
  int16_t levels[2][2];  // place, level
  bool down;             // a column instead of a row
  std::vector<int> expected;
};

// Places count column by column, so 4 is the first horizontal frequency of a 4x4 block and 8 that
// of an 8x8 block. In "mean" one level at qp 24 is worth 10 * 2^4 = 160, and (160 + 32) >> 6 = 3
// lifts 100 to 103. "Cr rounds down" has -5 * 13 = -65, halved to -33 by a shift, and (-33 + 32)
// >> 6 = -1; halving towards zero would give -32 and leave 100 unchanged.
const Example kExamples[] = {
    {"mean", k4x4, 24, 100, {{0, 1}}, false, {103, 103, 103, 103}},
    {"horizontal wave", k4x4, 28, 100, {{4, 1}}, false, {105, 103, 98, 95}},
    {"vertical wave", k4x4, 28, 100, {{1, 1}}, true, {105, 103, 98, 95}},
    {"white stays white", k4x4, 28, 255, {{0, 78}}, false, {255, 255, 255, 255}},
    {"white quadrant", kQuadrant, 28, 255, {{0, 78}, {16, 78}}, false, {255, 255, 255, 255, 255, 255, 255, 255}},
    {"lowest quantiser", k8x8, 0, 100, {{0, 64}}, false, {105, 105, 105, 105, 105, 105, 105, 105}},
    {"highest quantiser", k8x8, 51, 250, {{0, 1}}, false, {255, 255, 255, 255, 255, 255, 255, 255}},
    {"8x8 horizontal wave", k8x8, 12, 128, {{8, 64}}, false, {157, 152, 142, 135, 121, 114, 104, 100}},
    {"8x8 vertical wave", k8x8, 28, 100, {{1, 1}}, true, {103, 102, 101, 101, 99, 99, 98, 97}},
    {"beyond 16 bits", k8x8, 28, 100, {{0, 156}, {1, 84}}, true, {255, 255, 255, 255, 255, 255, 215, 176}},
    {"Cb alone", kChroma, 30, 100, {{0, 1}}, false, {103, 100, 103, 100, 103, 100, 103, 100}},
    {"Cr rounds down", kChroma, 2, 100, {{64, -5}}, false, {100, 99, 100, 99, 100, 99, 100, 99}},
    {"chroma from black to white", kChroma, 36, 0, {{0, 64}}, false, {255, 0, 255, 0, 255, 0, 255, 0}},
};

// Sends an example to the kernel of its kind, in the flat or the scaled form. The kernels add to
// what dst already holds, so the caller fills in the grey first.
void add(const AvcKernels& table, const Example& e, bool scaled, uint8_t* dst, int stride, Levels& l) {
  int32_t scale4x4[16], scale8x8[64];
  // 16 is the flat weight, which makes the scaled kernels give the same samples as the flat ones.
  for (int k = 0; k < 16; ++k) scale4x4[k] = 16 * AVCDEC_DEQUANT4x4_SHIFT_TBL[e.qp % 6][k & 7];
  for (int k = 0; k < 64; ++k) scale8x8[k] = 16 * AVCDEC_DEQUANT8x8_SHIFT_TBL[e.qp % 6][k & 31];
  const int16_t* flat4x4 = AVCDEC_DEQUANT4x4_SHIFT_TBL[e.qp];
  const int32_t* scales[2] = {scale4x4, scale4x4};
  const int qps[2] = {e.qp, e.qp};
  switch (e.kind) {
    case k4x4:
      return scaled ? table.luma4x4_scal_dequant_idct4x4(dst, l.ac, stride, scale4x4, e.qp)
                    : table.luma4x4_dequant_idct4x4(dst, l.ac, flat4x4, stride);
    case kQuadrant:
      return scaled ? table.luma8x8_scal_dequant_idct4x4(dst, l.ac, stride, scale4x4, e.qp)
                    : table.luma8x8_dequant_idct4x4(dst, l.ac, flat4x4, stride);
    case k8x8:
      return scaled ? table.luma8x8_scal_dequant_idct8x8(dst, l.ac, stride, scale8x8, e.qp)
                    : table.luma8x8_dequant_idct8x8(dst, l.ac, AVCDEC_DEQUANT8x8_SHIFT_TBL[e.qp], stride);
    case k16x16:
      // The last argument is a cbp of 0: the means in dc alone make the picture.
      return scaled ? table.luma16x16_scal_dequant_idct4x4(dst, l.dc, l.ac, e.qp, scale4x4, stride, 0)
                    : table.luma16x16_dequant_idct4x4(dst, l.dc, l.ac, flat4x4, stride, 0);
    case kChroma:
      return scaled ? table.cr8x8_scal_dequant_idct4x4(dst, l.ac, stride, scales, qps)
                    : table.cr8x8_dequant_idct4x4(dst, l.ac, flat4x4, flat4x4, stride);
  }
}

}  // namespace

TEST(Residual, LevelsBecomeTheSamplesOfTheStandard) {
  for (const FeatureSet& set : feature_sets()) {
    const NarrowedCpu cpu(set.features);
    AVCDEC_init_simd_funcs();
    for (const Example& e : kExamples) {
      for (const bool scaled : {false, true}) {
        Levels levels;
        for (const auto& level : e.levels) {
          // An unused second pair is {0, 0}. Storing it would wipe out a level at place 0, as in
          // "mean".
          if (level[1]) levels.ac[level[0]] = level[1];
        }
        uint8_t samples[256];
        std::fill_n(samples, 256, static_cast<uint8_t>(e.grey));
        add(AVCDEC_simd_funcs, e, scaled, samples, 16, levels);
        std::vector<int> actual;
        // The stride is 16, so steps of 16 go down the first column.
        for (size_t i = 0; i < e.expected.size(); ++i) actual.push_back(samples[e.down ? 16 * i : i]);
        EXPECT_EQ(actual, e.expected) << e.name << (scaled ? ", scaled" : "") << ", features " << set.name;
      }
    }
  }
}

// The mean level of a whole macroblock goes far beyond 16 bits in a damaged stream.
TEST(Residual, Intra16x16MeansSaturate) {
  const Example highest = {"", k16x16, 51, 100, {}, false, {}};
  for (const FeatureSet& set : feature_sets()) {
    const NarrowedCpu cpu(set.features);
    AVCDEC_init_simd_funcs();
    for (const bool scaled : {false, true}) {
      Levels levels;
      // Equal levels add up in the first block and cancel in the rest: 16 * 10 = 160 there, times
      // 14 * 2^8 and divided by 4 is 143360, far above 32767.
      std::fill_n(levels.dc, 16, int16_t{10});
      uint8_t samples[256];
      std::fill_n(samples, 256, uint8_t{100});
      add(AVCDEC_simd_funcs, highest, scaled, samples, 16, levels);
      // The first four columns of the first four rows are the block that turns white; the others
      // must keep their grey.
      for (int i = 0; i < 256; ++i) ASSERT_EQ(samples[i], i % 16 < 4 && i < 64 ? 255 : 100) << i;
    }
  }
}

TEST(Residual, EveryFormEqualsThePortableOne) {
  EXPECT_EQ(difference(residual_cases(), current_table), "");
}

TEST(Residual, LevelsAreZeroAfterwards) {
  // No features selects the portable kernels. EveryFormEqualsThePortableOne compares the same
  // flags, which extends the result to the other forms.
  const NarrowedCpu cpu(0);
  AVCDEC_init_simd_funcs();
  Random random(1);
  for (const Case& kernel : residual_cases()) {
    const Call call = kernel.prepare(random);
    call.run(AVCDEC_simd_funcs);
    const std::vector<uint8_t> written = call.written();
    // The last 384 bytes are the flags that residual_call appends, 0 for a cleared level.
    EXPECT_EQ(std::count(written.end() - 384, written.end(), 0), 384) << kernel.name;
  }
}
