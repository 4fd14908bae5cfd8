// The portable kernels against numbers worked by hand, and all other forms against the portable ones.
#include <gtest/gtest.h>

#include "codecs/svac/svac_upsample.h"
#include "codecs/svac/svac_weight.h"
#include "tests/svac/kernel_cases.h"

namespace svac_check {
namespace {

using Values = std::vector<int>;

// The narrowed processor has to be in force while the table is filled, so it is declared first. It
// ends with this function, and the table is returned by value.
SVACDEC_simd_funcs Portable() {
  const NarrowedCpu cpu(0);
  return SVACDEC_init_simd_funcs();
}

// Samples around a block at 0, 0.
struct Area {
  // The block's origin is sample 264, that is row 8, column 8. Coordinates from -8 to 23 are valid
  // both ways, which gives kernels a border to read and tests a border to check.
  static constexpr int kStride = 32;
  explicit Area(const std::function<int(int x, int y)>& sample) {
    for (int i = 0; i < kStride * kStride; ++i)
      samples[i] = static_cast<uint8_t>(sample(i % kStride - 8, i / kStride - 8));
  }
  explicit Area(int level = 0) : Area([=](int, int) { return level; }) {}
  uint8_t* at(int x = 0, int y = 0) { return samples + (y + 8) * kStride + x + 8; }
  // A step of 1 walks along a row, kStride down a column, and 2 along one component of interleaved
  // chroma.
  Values line(int count, int step = 1, int x = 0, int y = 0) {
    Values values;
    for (int i = 0; i < count; ++i) values.push_back(at(x, y)[i * step]);
    return values;
  }
  uint8_t samples[kStride * kStride];
};
constexpr int kStride = Area::kStride;

TEST(Kernels, EveryFormEqualsThePortableOne) {
  EXPECT_EQ(difference(intra_cases(), SVACDEC_init_simd_funcs, 100), "");
  EXPECT_EQ(difference(motion_cases(), SVACDEC_init_simd_funcs, 200), "");
  EXPECT_EQ(difference(transform_cases(), SVACDEC_init_simd_funcs, 3000), "");
  EXPECT_EQ(difference(edge_cases(), SVACDEC_init_simd_funcs, 2000), "");
}

// Random samples hardly ever make all twenty taps pull the same way.
TEST(Kernels, InterpolationSurvivesItsLargestSums) {
  for_each_table(SVACDEC_init_simd_funcs, [](const FeatureSet& set, const SVACDEC_simd_funcs& table) {
    for (int phase = 5; phase < 16; ++phase) {
      // Phases 5 to 15 without the multiples of 4 are the nine that have a fraction both across
      // and down.
      if (phase % 4 == 0) continue;
      for (const bool bright : {false, true}) {
        // The samples are 255 where column and row are both in the middle pair 0 and 1 or both
        // outside it, or the exact opposite if not bright. The sums then pass the range above or
        // below and must end at 255 or 0. The start value 77 exposes a sample that was never
        // written.
        Area source([&](int x, int y) { return ((x == 0 || x == 1) == (y == 0 || y == 1)) == bright ? 255 : 0; }),
            target(77);
        table.put_qpel_pixels_tab8[phase](target.at(), source.at(), kStride);
        EXPECT_EQ(*target.at(), bright ? 255 : 0) << set.name << ", phase " << phase;
      }
    }
  });
}

TEST(Kernels, InterpolateASingleSample) {
  const SVACDEC_simd_funcs table = Portable();
  Area source([](int x, int y) { return x == 0 && y == 0 ? 255 : 0; });
  // Indexed by the fraction across plus 4 times the fraction down. Phase 2 is 255 * 5 / 8 = 159,
  // and phase 10 is 255 * 25 / 64, rounded to 100.
  const Values expected = {255, 191, 159, 84, 191, 177, 120, 50, 159, 120, 100, 52, 84, 50, 52, 50};
  for (int phase = 0; phase < 16; ++phase) {
    Area put, averaged(100);
    table.put_qpel_pixels_tab8[phase](put.at(), source.at(), kStride);
    table.avg_qpel_pixels_tab16[phase](averaged.at(), source.at(), kStride);
    EXPECT_EQ(*put.at(), expected[phase]) << phase;
    EXPECT_EQ(*averaged.at(), (expected[phase] + 101) / 2) << phase;
  }
  Area chroma(255);
  // Only the low three bits of a vector count here, so -1 and 15 both mean 7/8. The lit sample is
  // the lower right neighbour and weighs 49 of 64: (255 * 49 + 32) / 64 = 195. The other component
  // stays 0.
  table.inter_pred_put_chroma4x4(source.at(-2, -1), chroma.at(), kStride, {-1, 15});
  EXPECT_EQ(chroma.line(2), (Values{195, 0}));
  table.inter_pred_avg_chroma8x8(source.at(), chroma.at(), kStride, {4, 4});
  EXPECT_EQ(*chroma.at(), (195 + 64 + 1) / 2);
}

TEST(Kernels, TransformsRoundDownAndClearTheirBlock) {
  // The first coefficient alone acts as (c + 128) >> 8 in the 8x8 transform: 383 gives 1, 384
  // gives 2 and -129 gives -1. In the 4x4 one it is (c + 32) >> 6. The area starts at 100, so an
  // addition of 155 is the clip at 255. The step reads index 1 along a row and index 8 down a
  // column.
  const struct {
    int size, index, coefficient, step;
    Values added;
  } cases[] = {
      {8, 0, 383, 1, {1}},
      {8, 0, 384, 1, {2}},
      {8, 0, -128, 1, {0}},
      {8, 0, -129, 1, {-1}},
      {8, 0, 1000000, 1, {155}},
      {8, 1, 256, 1, {2, 1, 1, 0, 0, -1, -1, -1}},
      {8, 8, 1000, kStride, {6, 5, 3, 1, -1, -3, -5, -6}},
      {4, 0, 31, 1, {0}},
      {4, 0, 32, 1, {1}},
      {4, 0, -33, 1, {-1}},
      {4, 1, 1000, 1, {20, 8, -8, -20}},
  };
  const SVACDEC_simd_funcs table = Portable();
  for (const auto& c : cases) {
    std::array<int32_t, 64> block = {};
    block[c.index] = c.coefficient;
    Area area(100);
    (c.size == 8 ? table.idct8x8_add_lum : table.idct4x4_add_lum)(area.at(), block.data(), kStride);
    Values added = area.line(static_cast<int>(c.added.size()), c.step);
    for (int& value : added) value -= 100;
    EXPECT_EQ(added, c.added) << c.coefficient;
    EXPECT_EQ(block, (std::array<int32_t, 64>{}));
  }
}

TEST(Kernels, PlanePredictionClipsItsSteepestSlopes) {
  uint8_t line[20];
  // Even bytes go from 0 to 255 at byte 10 and odd bytes from 255 to 0, so the two components
  // slope in opposite directions. Each pair of expected values below adds up to 255.
  for (int i = 0; i < 20; ++i) line[i] = (i >= 10) == (i % 2 == 0) ? 255 : 0;
  Area area;
  Portable().intra_pred_c[kSvacChromaPlane](area.at(), line, line, kStride);
  EXPECT_EQ(area.line(8, 2), (Values{1, 43, 86, 128, 170, 213, 255, 255}));
  EXPECT_EQ(area.line(8, 2, 1), (Values{254, 212, 169, 127, 85, 42, 0, 0}));
  EXPECT_EQ(area.line(8, 2, 0, 7), Values(8, 255));
}

TEST(Kernels, ThresholdsAreClampedAndScaledToTheBitDepth) {
  const auto all = [](SvacEdgeThresholds t) { return Values{t.alpha, t.beta, t.tc0[0], t.tc0[1], t.tc0[2]}; };
  EXPECT_EQ(all(svac_edge_thresholds(-100, 200, 8)), (Values{0, 20, 0, 0, 0}));
  // Ten bits scale by 4, so 88 stands for 22 at eight bits. Fifteen bits scale by 128: 255 becomes
  // 32640 and 20 becomes 2560.
  EXPECT_EQ(all(svac_edge_thresholds(29, 16, 10)), (Values{88, 8, 4, 8, 8}));
  EXPECT_EQ(all(svac_edge_thresholds(55, 55, 15)), (Values{32640, 2560, 896, 896, 896}));
}

TEST(Kernels, UpsamplingClips) {
  Area base([](int x, int) { return x == 1 || x == 2 ? 255 : 0; }), full;
  SVACDEC_svc_pred_luma(full.at(), kStride, base.at(), kStride);
  // Even columns fall on base samples and odd ones between them. Column 3 lies between the two
  // bright samples and would overshoot 255, and column 7 would drop below 0.
  EXPECT_EQ(full.line(8, 1, 0, 15), (Values{0, 128, 255, 255, 255, 128, 0, 0}));
}

TEST(Kernels, WeightsRoundAndClipBeforeTheMean) {
  const struct {
    decltype(SVACDEC_sig_weight_lpred_8x8)* one;
    decltype(SVACDEC_bi_weight_lpred_8x8)* two;
    int bytes, rows;
  } shapes[] = {{SVACDEC_sig_weight_lpred_16x16, SVACDEC_bi_weight_lpred_16x16, 16, 16},
                {SVACDEC_sig_weight_lpred_8x8, SVACDEC_bi_weight_lpred_8x8, 8, 8},
                {SVACDEC_sig_weight_cpred_8x8, SVACDEC_bi_weight_cpred_8x8, 16, 8},
                {SVACDEC_sig_weight_cpred_4x4, SVACDEC_bi_weight_cpred_4x4, 8, 4}};
  // The result is ((sample * scale + 16) >> 5) + offset, then clipped. For 255 with {255, -1800}
  // that is 65041 >> 5 = 2032, less 1800 = 232.
  const struct {
    int sample;
    SvacWeight weight;
    int weighted;
  } cases[] = {{1, {16, 0}, 1}, {1, {15, 0}, 0}, {9, {0, 300}, 255}, {255, {255, -1800}, 232}, {10, {32, -30}, 0}};
  for (const auto& shape : shapes) {
    const auto inside = [&](int x, int y) { return x >= 0 && x < shape.bytes && y >= 0 && y < shape.rows; };
    for (const auto& c : cases) {
      Area one(c.sample), two(c.sample), first([](int x, int y) { return x + 8 * y; });
      std::vector<uint8_t> parked(static_cast<size_t>(shape.bytes * shape.rows));
      SVACDEC_get_tmpblock(first.at(), parked.data(), kStride, shape.bytes, shape.rows);
      shape.one(one.at(), kStride, c.weight);
      shape.two(two.at(), kStride, parked.data(), {32, 100}, c.weight);
      EXPECT_TRUE(std::ranges::equal(one.samples,
                                     Area([&](int x, int y) { return inside(x, y) ? c.weighted : c.sample; }).samples));
      // The parked block is weighted with {32, 100}, which just adds 100 and stays at 235 or less.
      // The second operand is the value already clipped, so the offset of 300 enters the mean as
      // 255. Samples outside the shape must keep their old value.
      const Area mean([&](int x, int y) { return inside(x, y) ? (x + 8 * y + 100 + c.weighted + 1) / 2 : c.sample; });
      EXPECT_TRUE(std::ranges::equal(two.samples, mean.samples));
    }
  }
}

}  // namespace
}  // namespace svac_check
