#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// Loads, stores and arithmetic for kernels that work on 4, 8 or 16 samples at a time. A load or store touches exactly
// the bytes it names and needs no alignment.
//
// Files of several instruction sets include this. All of it is inlined, so that the linker has no copy with wider
// instructions to pick for everybody.

#if defined(__SSE2__)
#define ZELVO_LANES 1
#include <emmintrin.h>

namespace lanes {

// Eight signed 16-bit lanes with the operators of the language.
using Words8 = int16_t __attribute__((vector_size(16)));

template <int BYTES>
[[gnu::always_inline]] inline __m128i load(const void* from) {
  static_assert(BYTES == 4 || BYTES == 8 || BYTES == 16);
  if constexpr (BYTES == 16) {
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
  } else if constexpr (BYTES == 8) {
    return _mm_loadl_epi64(static_cast<const __m128i*>(from));
  } else {
    int32_t word;
    std::memcpy(&word, from, 4);
    return _mm_cvtsi32_si128(word);
  }
}

template <int BYTES>
[[gnu::always_inline]] inline void store(void* to, __m128i value) {
  static_assert(BYTES == 4 || BYTES == 8 || BYTES == 16);
  if constexpr (BYTES == 16) {
    _mm_storeu_si128(static_cast<__m128i*>(to), value);
  } else if constexpr (BYTES == 8) {
    _mm_storel_epi64(static_cast<__m128i*>(to), value);
  } else {
    const int32_t word = _mm_cvtsi128_si32(value);
    std::memcpy(to, &word, 4);
  }
}

// The low (high) 8 bytes as unsigned 16-bit lanes.
[[gnu::always_inline]] inline __m128i widen(__m128i bytes) {
  return _mm_unpacklo_epi8(bytes, _mm_setzero_si128());
}
[[gnu::always_inline]] inline __m128i widen_high(__m128i bytes) {
  return _mm_unpackhi_epi8(bytes, _mm_setzero_si128());
}

// LANES samples as 16-bit lanes.
template <int LANES>
[[gnu::always_inline]] inline __m128i load_wide(const uint8_t* from) {
  static_assert(LANES == 4 || LANES == 8);
  return widen(load<LANES>(from));
}

// LANES 16-bit lanes clipped to samples.
template <int LANES>
[[gnu::always_inline]] inline void store_clipped(uint8_t* to, __m128i words) {
  static_assert(LANES == 4 || LANES == 8);
  store<LANES>(to, _mm_packus_epi16(words, words));
}

}  // namespace lanes
#endif

namespace lanes {

[[gnu::always_inline]] inline uint8_t clip255(int value) {
  return static_cast<uint8_t>(value < 0 ? 0 : value > 255 ? 255 : value);
}

}  // namespace lanes
