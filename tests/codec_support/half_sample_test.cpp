/*
 * Runs the plain and the vector form of half-sample prediction on the same random blocks and
 * expects equal buffers. The comparison is compiled only where ZELVO_LANES is set.
 */
#include "codecs/support/half_sample.h"

#include <gtest/gtest.h>

#include "tests/support/kernel_check.h"

namespace {

using namespace half_sample;
using namespace kernel_check;

#if ZELVO_LANES
template <int WIDTH, Blend BLEND, int ROUNDING>
void CompareForms() {
  for (unsigned seed = 0; seed < 300; ++seed) {
    Random random(seed);
    // The two low bits of the seed choose the direction: seed 1 is half a sample across, 2 down, 3
    // both. Each combination gets 75 of the 300 seeds.
    const bool half_x = seed & 1, half_y = seed & 2;
    const int height = 4 << random.in(0, 2);
    // A half position averages with the next sample, so the source needs one more column or row.
    const Source source(random, WIDTH + half_x, height + half_y);
    // Both targets start with the same contents, which Blend::kAverage reads. Comparing the whole
    // buffer also shows writes outside the block.
    Target plain(random, WIDTH, height), vector = plain;
    predict_plain<WIDTH, BLEND, ROUNDING>(plain.at(), plain.stride, source.at(), source.stride, height, half_x, half_y);
    predict_lanes<WIDTH, BLEND, ROUNDING>(vector.at(), plain.stride, source.at(), source.stride, height, half_x,
                                          half_y);
    ASSERT_EQ(vector.buffer, plain.buffer) << WIDTH << " wide, rounding " << ROUNDING << ", seed " << seed;
  }
}

TEST(HalfSample, VectorFormsEqualThePlainOnes) {
  CompareForms<8, Blend::kPut, 0>();
  CompareForms<8, Blend::kPut, 1>();
  CompareForms<8, Blend::kAverage, 0>();
  CompareForms<16, Blend::kPut, 0>();
  CompareForms<16, Blend::kPut, 1>();
  CompareForms<16, Blend::kAverage, 0>();
}
#endif

}  // namespace
