/*
 * Wraps SSE4 and AVX2 intrinsics in overloaded inline functions, so that a kernel written as a
 * template over its register type V works on one 128-bit register, one 256-bit register or a Two
 * of either. Macros generate these overloads for each instruction, and the helpers after them
 * build constants, clipping, loads and stores on top. Samples enter through load_samples as 16-bit
 * lanes and leave through store_samples, which clips them. Widest depends on __AVX2__, so the same
 * template yields different code from one file to another; the unnamed namespace keeps those
 * versions from clashing at link time.
 */
#pragma once

#include <immintrin.h>

#include "codecs/hevc/hevc_kernels_forms.h"
#include "codecs/support/lanes.h"

// One vocabulary for registers of 128 and 256 bits and for pairs of them, in which each family of kernels is written
// once. Lanes are 16 bits wide where a name doesn't say otherwise. Shuffles, interleaves and packs work within each 128
// bits. Only for files of SSE4 or AVX2.

namespace {

using Xmm = long long __attribute__((vector_size(16)));
#if defined(__AVX2__)
using Ymm = long long __attribute__((vector_size(32)));
using Widest = Ymm;
#define HEVC_IF_AVX2(...) __VA_ARGS__
#else
using Widest = Xmm;
// Drops its arguments, so the operation macros generate no overloads for Ymm, a type that doesn't
// exist in this case.
#define HEVC_IF_AVX2(...)
#endif

// Operations treat each half on its own, so interleaves and packs never carry a lane from first to
// second.
template <class V>
struct Two {
  V first, second;
};

// clang-format off
#define HEVC_LANE_OPERATION(name, instruction)                                            \
  HEVC_INLINE Xmm name(Xmm a, Xmm b) { return _mm_##instruction(a, b); }                  \
  HEVC_IF_AVX2(HEVC_INLINE Ymm name(Ymm a, Ymm b) { return _mm256_##instruction(a, b); }) \
  template <class V>                                                                      \
  HEVC_INLINE Two<V> name(Two<V> a, Two<V> b) { return {name(a.first, b.first), name(a.second, b.second)}; }
#define HEVC_LANE_SHIFT(name, instruction)                                                        \
  HEVC_INLINE Xmm name(Xmm a, int count) { return _mm_##instruction(a, count); }                  \
  HEVC_IF_AVX2(HEVC_INLINE Ymm name(Ymm a, int count) { return _mm256_##instruction(a, count); }) \
  template <class V>                                                                              \
  HEVC_INLINE Two<V> name(Two<V> a, int count) { return {name(a.first, count), name(a.second, count)}; }

// Comparisons give lanes of all ones or all zeros, ready for use as masks. The averages are
// unsigned and round up. dot_pairs8 saturates its sums to 16 bits, while dot_pairs wraps only if
// all four factors are -32768. pack_bytes takes signed words and clips them to 0 to 255: 300
// becomes 255 and -5 becomes 0.
HEVC_LANE_OPERATION(add, add_epi16)
HEVC_LANE_OPERATION(add8, add_epi8)
HEVC_LANE_OPERATION(add32, add_epi32)
HEVC_LANE_OPERATION(sub, sub_epi16)
HEVC_LANE_OPERATION(sub8, sub_epi8)
HEVC_LANE_OPERATION(sub32, sub_epi32)
HEVC_LANE_OPERATION(add_saturated, adds_epi16)
HEVC_LANE_OPERATION(add_saturated8, adds_epi8)
HEVC_LANE_OPERATION(add_saturated_unsigned8, adds_epu8)
HEVC_LANE_OPERATION(sub_saturated_unsigned8, subs_epu8)
HEVC_LANE_OPERATION(average, avg_epu16)
HEVC_LANE_OPERATION(average8, avg_epu8)
HEVC_LANE_OPERATION(smaller, min_epi16)
HEVC_LANE_OPERATION(smaller_unsigned8, min_epu8)
HEVC_LANE_OPERATION(larger, max_epi16)
HEVC_LANE_OPERATION(is_greater, cmpgt_epi16)
HEVC_LANE_OPERATION(is_greater8, cmpgt_epi8)
HEVC_LANE_OPERATION(multiply, mullo_epi16)
HEVC_LANE_OPERATION(multiply_q15, mulhrs_epi16)
HEVC_LANE_OPERATION(dot_pairs, madd_epi16)      // into 32 bits
HEVC_LANE_OPERATION(dot_pairs8, maddubs_epi16)  // unsigned by signed bytes, into 16 bits
HEVC_LANE_OPERATION(pack_words, packs_epi32)
HEVC_LANE_OPERATION(pack_bytes, packus_epi16)
HEVC_LANE_OPERATION(shuffle8, shuffle_epi8)
HEVC_LANE_OPERATION(zip_low8, unpacklo_epi8)
HEVC_LANE_OPERATION(zip_high8, unpackhi_epi8)
HEVC_LANE_OPERATION(zip_low, unpacklo_epi16)
HEVC_LANE_OPERATION(zip_high, unpackhi_epi16)
HEVC_LANE_OPERATION(zip_low32, unpacklo_epi32)
HEVC_LANE_OPERATION(zip_high32, unpackhi_epi32)
HEVC_LANE_OPERATION(zip_low64, unpacklo_epi64)
HEVC_LANE_OPERATION(zip_high64, unpackhi_epi64)
HEVC_LANE_SHIFT(shift_left, slli_epi16)
HEVC_LANE_SHIFT(shift_left32, slli_epi32)
HEVC_LANE_SHIFT(shift_right, srai_epi16)
HEVC_LANE_SHIFT(shift_right32, srai_epi32)
HEVC_LANE_SHIFT(shift_right_unsigned, srli_epi16)

HEVC_INLINE Xmm magnitude(Xmm a) { return _mm_abs_epi16(a); }
// Looks at the top bit of each byte, so it needs full comparison masks: a lane holding 1 would
// count as empty.
HEVC_INLINE bool any(Xmm mask) { return _mm_movemask_epi8(mask) != 0; }
// The bits of 0xAA pick lanes 1, 3, 5 and 7 from odd and the others from even.
HEVC_INLINE Xmm alternate(Xmm even, Xmm odd) { return _mm_blend_epi16(even, odd, 0xAA); }
#if defined(__AVX2__)
HEVC_INLINE Ymm magnitude(Ymm a) { return _mm256_abs_epi16(a); }
HEVC_INLINE bool any(Ymm mask) { return _mm256_movemask_epi8(mask) != 0; }
// The eight-bit pattern is applied to each 128 bits in turn.
HEVC_INLINE Ymm alternate(Ymm even, Ymm odd) { return _mm256_blend_epi16(even, odd, 0xAA); }
// The cast leaves the upper half undefined; the insertion then fills it.
HEVC_INLINE Ymm join(Xmm low, Xmm high) { return _mm256_inserti128_si256(_mm256_castsi128_si256(low), high, 1); }
HEVC_INLINE Xmm low_half(Ymm a) { return _mm256_castsi256_si128(a); }
HEVC_INLINE Xmm high_half(Ymm a) { return _mm256_extracti128_si256(a, 1); }
// After a pack: all of its first operand, then all of its second.
HEVC_INLINE Ymm straighten(Ymm packed) { return _mm256_permute4x64_epi64(packed, 0xD8); }
#endif
// A 128-bit pack is in order already, so shared code can call this at either width.
HEVC_INLINE Xmm straighten(Xmm packed) { return packed; }
// clang-format on

template <class V>
HEVC_INLINE Two<V> alternate(Two<V> even, Two<V> odd) {
  return {alternate(even.first, odd.first), alternate(even.second, odd.second)};
}

template <class V>
inline constexpr bool kIsTwo = false;
template <class V>
inline constexpr bool kIsTwo<Two<V>> = true;

// The same 128 bits in all of V.
template <class V>
HEVC_INLINE V repeat(Xmm value) {
  // Pairs must be singled out before sizes are compared: Two<Xmm> is 32 bytes long, just like Ymm.
  if constexpr (kIsTwo<V>) {
    const auto half = repeat<decltype(V::first)>(value);
    return {half, half};
  } else if constexpr (sizeof(V) == 16) {
    return value;
  } else {
    return _mm256_broadcastsi128_si256(value);
  }
}

template <class V>
HEVC_INLINE V splat32(int32_t value) {
  if constexpr (kIsTwo<V>) {
    const auto half = splat32<decltype(V::first)>(value);
    return {half, half};
  } else if constexpr (sizeof(V) == 16) {
    return _mm_set1_epi32(value);
  } else {
    return _mm256_set1_epi32(value);
  }
}

// low passes through uint16_t, or the sign bits of a negative value would spill into the high
// word: word_pair(-1, 4) is 0x0004FFFF. Splatted and given to dot_pairs, low multiplies the even
// lanes and high the odd ones.
[[gnu::always_inline]] constexpr int32_t word_pair(int low, int high) {
  return static_cast<int32_t>(static_cast<uint16_t>(low) | static_cast<uint32_t>(high) << 16);
}
template <class V>
HEVC_INLINE V splat(int value) {
  return splat32<V>(word_pair(value, value));
}
template <class V>
HEVC_INLINE V splat8(int value) {
  // The multiplication copies the byte into all four places: -2 becomes 0xFE and then 0xFEFEFEFE.
  // Without the cast to uint8_t the sign would disturb the upper bytes.
  return splat32<V>(static_cast<int32_t>(static_cast<uint8_t>(value) * 0x01010101u));
}

// (value + half) >> SHIFT, without overflow.
template <int SHIFT, class V>
HEVC_INLINE V round_off(V value) {
  // multiply_q15 computes (value * c + 16384) >> 15 with a 32-bit product. For SHIFT 6, c is 512,
  // and 32767 gives 512, where adding 32 in 16 bits would have wrapped. SHIFT must be at least 1,
  // as 1 << 15 would turn negative in a lane.
  return multiply_q15(value, splat<V>(1 << (15 - SHIFT)));
}

template <class V>
HEVC_INLINE V clamp(V value, V low, V high) {
  // Expects low <= high; otherwise high wins.
  return smaller(larger(value, low), high);
}
template <int DEPTH, class V>
HEVC_INLINE V clip_words(V value) {
  return clamp(value, splat<V>(0), splat<V>(kHevcWhite<DEPTH>));
}

// Exactly so many bytes, in the narrowest register that holds them.
template <int BYTES>
HEVC_INLINE auto load(const void* from) {
  if constexpr (BYTES == 2) {
    return Xmm(_mm_loadu_si16(from));
  } else if constexpr (BYTES <= 16) {
    return Xmm(lanes::load<BYTES>(from));
  } else {
    // Reads a full register, so BYTES above 16 has to be 32. Without AVX2 the macro leaves
    // Widest(), which is all zeros, so such sizes must not be requested there.
    return Widest(HEVC_IF_AVX2(_mm256_loadu_si256(static_cast<const __m256i*>(from))));
  }
}

template <int BYTES, class V>
HEVC_INLINE void store(void* to, V value) {
  if constexpr (BYTES == 2) {
    _mm_storeu_si16(to, value);
  } else if constexpr (BYTES <= 16) {
    lanes::store<BYTES>(to, value);
  } else {
    _mm256_storeu_si256(static_cast<__m256i*>(to), value);
  }
}

// The first BYTES of each 64 bits.
template <int BYTES>
HEVC_INLINE void store_halves(void* first, void* second, Xmm value) {
  store<BYTES>(first, value);
  // Brings the upper 64 bits down, where store takes its bytes from.
  store<BYTES>(second, zip_high64(value, value));
}

// COUNT samples as 16-bit lanes, and back with clipping.
template <int DEPTH, int COUNT>
HEVC_INLINE auto load_samples(const void* from) {
  if constexpr (DEPTH > 8) {
    return load<2 * COUNT>(from);
  } else if constexpr (COUNT <= 8) {
    // Widening doubles the size, so eight samples fill an Xmm and sixteen need a Ymm.
    return Xmm(_mm_cvtepu8_epi16(load<COUNT>(from)));
  } else {
    return Widest(_mm256_cvtepu8_epi16(load<COUNT>(from)));
  }
}

template <int DEPTH, int COUNT, class V>
HEVC_INLINE void store_samples(void* to, V words) {
  if constexpr (DEPTH > 8) {
    store<2 * COUNT>(to, clip_words<DEPTH>(words));
  } else if constexpr (COUNT <= 8) {
    // No clip_words at 8 bits: the pack itself saturates to 0 to 255. The second copy of the words
    // is only filler, as at most eight bytes are stored.
    store<COUNT>(to, pack_bytes(words, words));
  } else {
    // Packing the two halves as separate 128-bit registers keeps the samples in order, so no
    // straighten is needed.
    store<COUNT>(to, pack_bytes(low_half(words), high_half(words)));
  }
}

// Calls piece<BYTES>(offset) for the widest pieces that make up a row.
template <int ROW_BYTES, int OFFSET = 0, class Piece>
HEVC_INLINE void for_pieces(Piece piece) {
  if constexpr (OFFSET < ROW_BYTES) {
    constexpr int kLeft = ROW_BYTES - OFFSET;
    // Takes whole registers while they fit, then the largest power of two within the rest: with
    // Ymm, 48 bytes go as 32 and 16; 12 bytes go as 8 and 4.
    constexpr int kBytes = kLeft >= int{sizeof(Widest)} ? int{sizeof(Widest)} : 1 << (31 - __builtin_clz(kLeft));
    // BYTES is a template argument and the recursion ends at compile time, so a row becomes
    // straight code without a loop.
    piece.template operator()<kBytes>(OFFSET);
    for_pieces<ROW_BYTES, OFFSET + kBytes>(piece);
  }
}

}  // namespace
