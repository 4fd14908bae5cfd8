#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>

// The one place that asks the processor what it can do.

enum CpuFeature : unsigned {
  kCpuMmx = 1 << 0,
  kCpuSse = 1 << 1,
  kCpuSse2 = 1 << 2,
  kCpuSse3 = 1 << 3,
  kCpuSsse3 = 1 << 4,
  kCpuSse41 = 1 << 5,
  kCpuSse42 = 1 << 6,
  kCpuAvx = 1 << 7,  // these two only where the system saves the wide registers
  kCpuAvx2 = 1 << 8,
};

unsigned CpuFeatures();

// EAX to EDX of a CPUID leaf; zeros for a leaf that the processor doesn't have. Never narrowed.
std::array<uint32_t, 4> CpuidLeaf(uint32_t leaf, uint32_t sub_leaf);

struct CpuFeatureBit {
  CpuFeature feature;
  unsigned bit;
};
// The features in a codec's own numbering.
unsigned CpuFeaturesAs(std::initializer_list<CpuFeatureBit> numbering);

// For tests and measurements: while it lives, the whole process sees no more than the features given. Decoders pick
// their kernels when they are created, and none should outlive it.
class NarrowedCpu {
 public:
  explicit NarrowedCpu(unsigned features);
  ~NarrowedCpu();
  NarrowedCpu(const NarrowedCpu&) = delete;
  NarrowedCpu& operator=(const NarrowedCpu&) = delete;

 private:
  unsigned before_;
};
