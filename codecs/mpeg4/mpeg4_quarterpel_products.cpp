/*
 * Builds, at compile time, tables with the products of each 8-bit sample and four filter weights,
 * one lane for each of four outputs. A filter can then add up rows instead of multiplying. The FIR
 * names give the weights without their signs.
 */
#include "codecs/mpeg4/mpeg4_quarterpel.h"

namespace {

constexpr MP4DEC_PRODUCTS products(std::array<int, 4> weights) {
  MP4DEC_PRODUCTS table = {};
  for (int sample = 0; sample < 256; ++sample) {
    // The largest product, 255 * 23 = 5865, fits well into 16 bits.
    for (int lane = 0; lane < 4; ++lane) table[sample][lane] = static_cast<int16_t>(sample * weights[lane]);
  }
  return table;
}

}  // namespace

constexpr MP4DEC_PRODUCTS MP4DEC_Expand_mmx = products({1, 1, 1, 1});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_1_0_0_0 = products({-1, 0, 0, 0});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_3_1_0_0 = products({3, -1, 0, 0});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_6_3_1_0 = products({-6, 3, -1, 0});
// Near the ends of a line mirroring brings a sample in twice, so weights add up: sample 0 enters
// output 0 with 20 - 6 = 14 and output 1 with -6 + 3 = -3.
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_14_3_2_1 = products({14, -3, 2, -1});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_20_6_3_1 = products({20, -6, 3, -1});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_20_20_6_3 = products({20, 20, -6, 3});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_23_19_6_3 = products({23, 19, -6, 3});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_7_20_20_6 = products({-7, 20, 20, -6});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_6_20_20_6 = products({-6, 20, 20, -6});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_6_20_20_7 = products({-6, 20, 20, -7});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_3_6_20_20 = products({3, -6, 20, 20});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_3_6_19_23 = products({3, -6, 19, 23});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_1_3_6_20 = products({-1, 3, -6, 20});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_1_2_3_14 = products({-1, 2, -3, 14});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_0_1_3_6 = products({0, -1, 3, -6});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_0_0_1_3 = products({0, 0, -1, 3});
constexpr MP4DEC_PRODUCTS MP4DEC_FIR_0_0_0_1 = products({0, 0, 0, -1});
