/*
 * Times two families of mpeg4 cases, with MP4DEC_x86_simd_switch making the tables.
 */
#include "bench/kernels.h"
#include "tests/mpeg4/kernel_cases.h"

static const KernelBench kBench("mpeg4", [](std::string_view wanted) {
  PrintKernels({mpeg4_check::prediction_cases(), mpeg4_check::other_cases()}, MP4DEC_x86_simd_switch, wanted);
});
