/*
 * Fixed-point arithmetic on 16 and 32 bits: each operation computes in a wider type and then
 * clamps or narrows, without any state.
 */
#pragma once

#include <algorithm>
#include <cstdint>

// The basic operators of ITU-T's fixed-point code: they saturate where others wrap.
namespace g722 {

constexpr int16_t saturate(int64_t value) {
  return static_cast<int16_t>(std::clamp<int64_t>(value, INT16_MIN, INT16_MAX));
}
constexpr int32_t L_saturate(int64_t value) {
  return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

constexpr int16_t add(int a, int b) {
  return saturate(a + b);
}
constexpr int16_t negate(int value) {
  return saturate(-value);
}
// Product of two fractions in 2^15. Only -32768 times itself exceeds the range and gives 32767.
constexpr int16_t mult(int a, int b) {
  return saturate((a * b) >> 15);
}
constexpr int32_t L_add(int32_t a, int32_t b) {
  return L_saturate(int64_t{a} + b);
}
// The doubled product is limited before it is added, so two limits can apply in turn.
constexpr int32_t L_mac(int32_t sum, int a, int b) {
  return L_add(sum, L_saturate(int64_t{2} * a * b));
}
constexpr int32_t L_shl(int32_t value, int bits) {
  return L_saturate(int64_t{value} << bits);
}
// Adds half a unit first: 0x17FFF gives 1 and 0x18000 gives 2.
constexpr int16_t round(int32_t value) {
  return static_cast<int16_t>(L_add(value, 0x8000) >> 16);
}
// By up to 15 bits either way.
constexpr int16_t shr(int value, int bits) {
  return bits < 0 ? saturate(int64_t{value} << -bits) : static_cast<int16_t>(value >> bits);
}

}  // namespace g722
