/*
 * Registers hevc with a function that prints its kernels twice, under a heading for 8 and one for
 * 10 bits, since cases and tables depend on the depth.
 */
#include "bench/kernels.h"
#include "tests/hevc_kernels/block_cases.h"
#include "tests/hevc_kernels/filter_cases.h"
#include "tests/hevc_kernels/inter_cases.h"

using namespace hevc_check;

static const KernelBench kBench("hevc", [](std::string_view wanted) {
  for (const int depth : {8, 10}) {
    std::printf("%d bits\n", depth);
    PrintKernels({interpolation_cases(depth), weight_cases(depth), residual_cases(depth), intra_cases(depth),
                  deblock_cases(depth), sao_cases(depth)},
                 table_of(depth), wanted);
  }
});
