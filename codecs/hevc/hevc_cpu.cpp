/*
 * Collects the processor's vector features in one mask, then drops those that CpuFeaturesAs
 * doesn't grant. The SSE bits come from a single answer to leaf 1, while MMX and AVX2 each ask
 * CPUID again. The steps only set bits, so the mask has to start at 0.
 */
#include "codecs/hevc/hevc_cpu.h"

#include <algorithm>

#include "codecs/hevc/hevc_kernels.h"
#include "common/CpuFeatures.h"

namespace {

enum Register : uint32_t { kEax, kEbx, kEcx, kEdx };

struct FeatureField {
  HevcFeature feature;
  uint32_t field;
};
constexpr FeatureField kSseFields[] = {
    {kHevcSse, hevc_cpuid_field(1, 0, kEdx, 25)},   {kHevcSse2, hevc_cpuid_field(1, 0, kEdx, 26)},
    {kHevcSse3, hevc_cpuid_field(1, 0, kEcx, 0)},   {kHevcSsse3, hevc_cpuid_field(1, 0, kEcx, 9)},
    {kHevcSse41, hevc_cpuid_field(1, 0, kEcx, 19)}, {kHevcSse42, hevc_cpuid_field(1, 0, kEcx, 20)}};
constexpr uint32_t kMmxField = hevc_cpuid_field(1, 0, kEdx, 23);
constexpr uint32_t kAvx2Field = hevc_cpuid_field(7, 0, kEbx, 5);

}  // namespace

void HEVCDEC_check_cpuid(uint32_t* registers, uint32_t leaf) {
  HEVCDEC_check_cpuidex(registers, leaf, 0);
}

void HEVCDEC_check_cpuidex(uint32_t* registers, uint32_t leaf, uint32_t sub_leaf) {
  if (registers) std::ranges::copy(CpuidLeaf(leaf, sub_leaf), registers);
}

uint32_t HEVCDEC_getcpuidfield_buf(const uint32_t* registers, uint32_t field) {
  // Shifts bind tighter than &, so the register is shifted first and then cut to the field's
  // width. kAvx2Field picks register 1 (EBX), shifts by 5 and keeps one bit, since 0xFFFFFFFF >>
  // 31 is 1.
  return registers[field >> 10 & 3] >> (field & 31) & 0xFFFFFFFFu >> (31 - (field >> 5 & 31));
}

uint32_t HEVCDEC_getcpuidfield(uint32_t field) {
  uint32_t registers[4];
  // A field holds only the top four and the low eight bits of a leaf, which is enough for one such
  // as 0x80000001.
  HEVCDEC_check_cpuidex(registers, (field & 0xF0000000) | (field >> 20 & 0xFF), field >> 12 & 0xFF);
  return HEVCDEC_getcpuidfield_buf(registers, field);
}

uint32_t HEVCDEC_CheckSSELevel(uint32_t* mask) {
  uint32_t registers[4];
  HEVCDEC_check_cpuid(registers, 1);
  for (const auto& [feature, field] : kSseFields) {
    if (HEVCDEC_getcpuidfield_buf(registers, field)) *mask |= feature;
  }
  return registers[kEcx];
}

void HEVCDEC_CheckAvxLevel(uint32_t* mask) {
  if (!(CpuFeatures() & kCpuAvx)) return;  // that also asks whether the system saves the wide registers
  *mask |= kHevcAvx;
  // Reached only with AVX present. A processor without leaf 7 reads as zeros, so the highest leaf
  // needn't be checked first.
  if (HEVCDEC_getcpuidfield(kAvx2Field)) *mask |= kHevcAvx2;
}

HEVCDEC_cpu_feature_mask HEVCDEC_get_cpu_feature() {
  uint32_t mask = 0;
  if (HEVCDEC_getcpuidfield(kMmxField)) mask |= kHevcMmx;
  HEVCDEC_CheckSSELevel(&mask);
  HEVCDEC_CheckAvxLevel(&mask);
  // Tests may have narrowed the processor.
  return mask & CpuFeaturesAs({{kCpuMmx, kHevcMmx},
                               {kCpuSse, kHevcSse},
                               {kCpuSse2, kHevcSse2},
                               {kCpuSse3, kHevcSse3},
                               {kCpuSsse3, kHevcSsse3},
                               {kCpuSse41, kHevcSse41},
                               {kCpuSse42, kHevcSse42},
                               {kCpuAvx, kHevcAvx},
                               {kCpuAvx2, kHevcAvx2}});
}
