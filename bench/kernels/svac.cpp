/*
 * Registers svac, whose four families of cases are timed on the tables of SVACDEC_init_simd_funcs.
 */
#include "bench/kernels.h"
#include "tests/svac/kernel_cases.h"

using namespace svac_check;

static const KernelBench kBench("svac", [](std::string_view wanted) {
  PrintKernels({intra_cases(), motion_cases(), transform_cases(), edge_cases()}, SVACDEC_init_simd_funcs, wanted);
});
