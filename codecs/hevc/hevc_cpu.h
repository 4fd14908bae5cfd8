#pragma once

#include <cstdint>

// The steps of HEVCDEC_get_cpu_feature.

// registers: EAX to EDX, or null. A leaf that the processor doesn't have reads as zeros.
void HEVCDEC_check_cpuid(uint32_t* registers, uint32_t leaf);
void HEVCDEC_check_cpuidex(uint32_t* registers, uint32_t leaf, uint32_t sub_leaf);

// Names some bits of a CPUID answer. reg: 0 EAX to 3 EDX.
constexpr uint32_t hevc_cpuid_field(uint32_t leaf, uint32_t sub_leaf, uint32_t reg, uint32_t lowest_bit,
                                    uint32_t width = 1) {
  return (leaf & 0xF0000000) | (leaf & 0xFF) << 20 | sub_leaf << 12 | reg << 10 | (width - 1) << 5 | lowest_bit;
}
uint32_t HEVCDEC_getcpuidfield_buf(const uint32_t* registers, uint32_t field);
uint32_t HEVCDEC_getcpuidfield(uint32_t field);

// Both add their features to the mask. The first returns ECX of leaf 1.
uint32_t HEVCDEC_CheckSSELevel(uint32_t* mask);
void HEVCDEC_CheckAvxLevel(uint32_t* mask);
