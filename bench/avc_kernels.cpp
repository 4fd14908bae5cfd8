// Prints the time of each kernel of the H.264 decoder in nanoseconds: the portable form, then the forms for more and
// more features of the processor. An argument keeps to the kernels whose name contains it.
#include <chrono>
#include <cstdio>
#include <cstring>

#include "tests/avc_kernels/copy_cases.h"
#include "tests/avc_kernels/deblock_cases.h"
#include "tests/avc_kernels/motion_cases.h"
#include "tests/avc_kernels/residual_cases.h"
#include "tests/avc_kernels/weight_cases.h"

using namespace kernel_check;

namespace {

double nanoseconds(const Call& call) {
  using Clock = std::chrono::steady_clock;
  double best = 1e9;
  for (int round = 0; round < 20; ++round) {
    constexpr int kCalls = 2000;
    const auto start = Clock::now();
    for (int i = 0; i < kCalls; ++i) call.run(AVCDEC_simd_funcs);
    best = std::min(best, std::chrono::duration<double, std::nano>(Clock::now() - start).count() / kCalls);
  }
  return best;
}

void print(const std::vector<Case>& cases, const char* wanted) {
  for (const Case& kernel : cases) {
    if (!std::strstr(kernel.name.c_str(), wanted)) continue;
    std::printf("%-44s", kernel.name.c_str());
    for (unsigned features : feature_sets()) {
      avc_use_features(features);
      Random random(1);
      std::printf("%9.1f", nanoseconds(kernel.prepare(random)));
    }
    std::printf("\n");
  }
}

}  // namespace

int main(int argc, char** argv) {
  const char* wanted = argc > 1 ? argv[1] : "";
  std::printf("%-44s", "features");
  for (unsigned features : feature_sets()) std::printf("%9u", features);
  std::printf("\n");
  for (const auto& cases : {luma_mc_cases(), chroma_mc_cases(), weight_cases(), residual_cases(), strength_cases(),
                            deblock_cases(), copy_cases()})
    print(cases, wanted);
}
