/*
 * Builds the list of prediction kernel cases: four kernels, two heights and four half-sample
 * positions make 32. Each case, when run, draws a random source and target and returns two
 * functions, one that calls the kernel from a given table and one that gives the target's buffer
 * for comparison.
 */
#pragma once

#include "codecs/mpeg2/mpeg2_kernels.h"
#include "tests/support/kernel_check.h"

namespace mpeg2_check {

using namespace kernel_check;

// The inverse DCTs of the table are checked in tests/idct/.
inline std::vector<CaseOf<MP2DEC_simd_funcs>> prediction_cases() {
  const struct {
    const char* name;
    Mpeg2Predict* MP2DEC_simd_funcs::*slot;
    int width;
  } kKernels[] = {{"copy", &MP2DEC_simd_funcs::mc_copy_w16, 16},
                  {"copy", &MP2DEC_simd_funcs::mc_copy_w8, 8},
                  {"add", &MP2DEC_simd_funcs::mc_add_w16, 16},
                  {"add", &MP2DEC_simd_funcs::mc_add_w8, 8}};
  constexpr const char* kPositions[] = {"whole", "half right", "half down", "half both ways"};
  std::vector<CaseOf<MP2DEC_simd_funcs>> cases;
  for (const auto& kernel : kKernels) {
    // Blocks are square or half as high: 16x16 and 16x8, or 8x8 and 8x4.
    for (const int height : {kernel.width, kernel.width / 2}) {
      // The low bit of half is the step to the right and the high bit the step down, in the order
      // of kPositions.
      for (int half = 0; half < 4; ++half) {
        const std::string size = " " + std::to_string(kernel.width) + "x" + std::to_string(height) + ", ";
        cases.push_back(
            {kernel.name + size + kPositions[half], [=](Random& random) -> CallOf<MP2DEC_simd_funcs> {
               auto target = std::make_shared<Target>(random, kernel.width + 1, height);
               // Averaging needs one more column or row, and only then is it there: a 16x16 block
               // has a source of 17x17 for half 3 and of 16x16 for half 0.
               auto source =
                   std::make_shared<Source>(random, kernel.width + half % 2, height + half / 2, 0, 0, target->stride);
               // Everything is captured by value, since the functions run after the loops have
               // ended; the shared pointers keep both buffers alive until then.
               return {[=](const MP2DEC_simd_funcs& table) {
                         (table.*kernel.slot)(source->at(), target->at(), target->stride, height, half % 2, half / 2);
                       },
                       [=] { return target->buffer; }};
             }});
      }
    }
  }
  return cases;
}

}  // namespace mpeg2_check
