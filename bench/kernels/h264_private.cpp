/*
 * Registers h264_private, whose prediction and filter kernels are timed on current_table's tables.
 */
#include "bench/kernels.h"
#include "tests/h264_private/kernel_cases.h"

using namespace h264_check;

static const KernelBench kBench("h264_private", [](std::string_view wanted) {
  PrintKernels({prediction_cases(), filter_cases()}, current_table, wanted);
});
