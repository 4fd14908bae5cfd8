/*
 * Registers the name avc before main runs, with a function that times seven families of kernels,
 * one after the other, on the tables of current_table.
 */
#include "bench/kernels.h"
#include "tests/avc_kernels/copy_cases.h"
#include "tests/avc_kernels/deblock_cases.h"
#include "tests/avc_kernels/motion_cases.h"
#include "tests/avc_kernels/residual_cases.h"
#include "tests/avc_kernels/weight_cases.h"

using namespace avc_check;

static const KernelBench kBench("avc", [](std::string_view wanted) {
  PrintKernels({luma_mc_cases(), chroma_mc_cases(), weight_cases(), residual_cases(), strength_cases(), deblock_cases(),
                copy_cases()},
               current_table, wanted);
});
