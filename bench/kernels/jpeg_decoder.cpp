/*
 * Registers jpeg_decoder, whose single family of cases is timed on packed_table's tables.
 */
#include "bench/kernels.h"
#include "tests/jpeg_decoder/kernel_cases.h"

using namespace jpeg_check;

static const KernelBench kBench("jpeg_decoder",
                                [](std::string_view wanted) { PrintKernels({cases()}, packed_table, wanted); });
