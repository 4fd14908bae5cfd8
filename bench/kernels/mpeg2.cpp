/*
 * Times the prediction cases of mpeg2, with MP2DEC_x86_function_init making the tables.
 */
#include "bench/kernels.h"
#include "tests/mpeg2/prediction_cases.h"

static const KernelBench kBench("mpeg2", [](std::string_view wanted) {
  PrintKernels({mpeg2_check::prediction_cases()}, MP2DEC_x86_function_init, wanted);
});
