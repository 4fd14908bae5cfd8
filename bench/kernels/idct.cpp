/*
 * Times the cases of block_cases on packed_table's tables, as idct.
 */
#include "bench/kernels.h"
#include "tests/idct/idct_cases.h"

using namespace idct_check;

static const KernelBench kBench("idct",
                                [](std::string_view wanted) { PrintKernels({block_cases()}, packed_table, wanted); });
