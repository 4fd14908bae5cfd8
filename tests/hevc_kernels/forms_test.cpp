#include <gtest/gtest.h>

#include "codecs/hevc/hevc_cpu.h"
#include "tests/hevc_kernels/block_cases.h"
#include "tests/hevc_kernels/filter_cases.h"
#include "tests/hevc_kernels/inter_cases.h"

// Every vector form against the portable one. That one's judges are whole streams, and the tests beside this for what
// no stream holds.

using namespace hevc_check;

namespace {

void expect_same(Cases (*cases)(int depth), unsigned calls) {
  for (const int depth : {8, 10}) {
    EXPECT_EQ(kernel_check::difference(cases(depth), table_of(depth), calls), "") << depth << " bits";
  }
}

TEST(HevcForms, Interpolation) {
  expect_same(interpolation_cases, 40);
}
TEST(HevcForms, Weighting) {
  expect_same(weight_cases, 40);
}
TEST(HevcForms, Residuals) {
  expect_same(residual_cases, 200);
}
TEST(HevcForms, Intra) {
  expect_same(intra_cases, 600);
}
TEST(HevcForms, Deblocking) {
  expect_same(deblock_cases, 400);
}
TEST(HevcForms, SampleAdaptiveOffset) {
  expect_same(sao_cases, 150);
}

// The two numberings happen to agree, and the other comes from the compiler's own detection.
TEST(HevcForms, TheMaskTellsWhatTheProcessorHas) {
  for (const kernel_check::FeatureSet& set : kernel_check::feature_sets()) {
    const NarrowedCpu cpu(set.features);
    EXPECT_EQ(HEVCDEC_get_cpu_feature(), set.features) << set.name;
  }
  uint32_t mask = 0;
  EXPECT_EQ(HEVCDEC_getcpuidfield(0x00100960), HEVCDEC_CheckSSELevel(&mask) & 0xFFF);
  EXPECT_EQ(HEVCDEC_getcpuidfield(hevc_cpuid_field(0xFF, 0, 1, 0, 32)), 0u);
}

TEST(HevcForms, TheMaskAndTheDepthChoose) {
  const auto same = [](const HevcKernels& a, const HevcKernels& b) { return std::memcmp(&a, &b, sizeof a) == 0; };
  constexpr unsigned kSse4 = kHevcSse41 | kHevcSse42;
  EXPECT_TRUE(same(hevc_kernels_for(9, ~0u), hevc_kernels_for(9, 0)));
  EXPECT_TRUE(same(hevc_kernels_for(7, 0), hevc_kernels_for(8, 0)));
  for (const int depth : {8, 10}) {
    EXPECT_TRUE(same(hevc_kernels_for(depth, ~(kHevcSse42 | kHevcAvx2)), hevc_kernels_for(depth, 0)));
    if (!(HEVCDEC_get_cpu_feature() & kHevcAvx2)) continue;
    // Else the comparisons above would pass with nothing to compare.
    EXPECT_FALSE(same(hevc_kernels_for(depth, kSse4), hevc_kernels_for(depth, 0)));
    EXPECT_FALSE(same(hevc_kernels_for(depth, kSse4 | kHevcAvx2), hevc_kernels_for(depth, kSse4)));
  }
}

}  // namespace
