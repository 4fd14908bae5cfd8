/*
 * Asks the processor once for its instruction sets and hands the answer out through a mask that
 * the whole process shares. NarrowedCpu swaps that mask and puts the old one back, while CpuidLeaf
 * goes past it. Builds without SSE2 report no features.
 */
#include "common/CpuFeatures.h"

#include <atomic>

#if defined(__SSE2__)
#include <cpuid.h>
#endif

namespace {

std::atomic<unsigned> g_allowed = ~0u;

unsigned AskProcessor() {
  unsigned features = 0;
#if defined(__SSE2__)
  __builtin_cpu_init();
  if (__builtin_cpu_supports("mmx")) features |= kCpuMmx;
  if (__builtin_cpu_supports("sse")) features |= kCpuSse;
  if (__builtin_cpu_supports("sse2")) features |= kCpuSse2;
  if (__builtin_cpu_supports("sse3")) features |= kCpuSse3;
  if (__builtin_cpu_supports("ssse3")) features |= kCpuSsse3;
  if (__builtin_cpu_supports("sse4.1")) features |= kCpuSse41;
  if (__builtin_cpu_supports("sse4.2")) features |= kCpuSse42;
  if (__builtin_cpu_supports("avx")) features |= kCpuAvx;
  if (__builtin_cpu_supports("avx2")) features |= kCpuAvx2;
#endif
  return features;
}

}  // namespace

unsigned CpuFeatures() {
  // The answer is kept, but the mask is applied on each call, so narrowing works at once.
  static const unsigned features = AskProcessor();
  return features & g_allowed;
}

std::array<uint32_t, 4> CpuidLeaf([[maybe_unused]] uint32_t leaf, [[maybe_unused]] uint32_t sub_leaf) {
  // The zeros are the answer when the call below refuses the leaf, as it then writes nothing.
  std::array<uint32_t, 4> registers{};
#if defined(__SSE2__)
  __get_cpuid_count(leaf, sub_leaf, &registers[0], &registers[1], &registers[2], &registers[3]);
#endif
  return registers;
}

unsigned CpuFeaturesAs(std::initializer_list<CpuFeatureBit> numbering) {
  const unsigned features = CpuFeatures();
  unsigned mask = 0;
  for (const auto& [feature, bit] : numbering) {
    if (features & feature) mask |= bit;
  }
  return mask;
}

// The new mask replaces the old one rather than cutting it down, so nested guards must end in
// reverse order.
NarrowedCpu::NarrowedCpu(unsigned features) : before_(g_allowed.exchange(features)) {}

NarrowedCpu::~NarrowedCpu() {
  g_allowed = before_;
}
