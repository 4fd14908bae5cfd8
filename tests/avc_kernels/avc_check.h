#pragma once

#include "codecs/avc/avc_kernels.h"
#include "tests/support/kernel_check.h"

namespace avc_check {

using namespace kernel_check;
using Call = CallOf<AvcKernels>;
using Case = CaseOf<AvcKernels>;

// Some kernels call others through the table of the process, so that one is filled too.
inline AvcKernels current_table() {
  AVCDEC_init_simd_funcs();
  return AVCDEC_simd_funcs;
}

// The decoder's own masks that have a table of their own.
inline std::vector<unsigned> masks() {
  std::vector<unsigned> all;
  for_each_table(current_table, [&](const FeatureSet&, const AvcKernels&) { all.push_back(H264_cpu_id()); });
  return all;
}

}  // namespace avc_check
