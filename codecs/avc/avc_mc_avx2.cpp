/*
 * Supplies the strip types that the shared luma and chroma templates are built on, and enters the
 * resulting functions into the kernel table. A strip widens bytes to 16-bit lanes, filters them
 * there and packs them back with saturation. Strips of 16 serve the wide shapes and strips of 8
 * the narrow ones; the 4x4 entries keep what the table held before.
 */
#include "codecs/avc/avc_mc_avx2.h"

#include "codecs/support/lanes.h"

// Motion compensation for processors with AVX2: 16 columns at a time, and byte multiply-adds in place of widening.

#if ZELVO_LANES
#include <immintrin.h>

#include "codecs/avc/avc_mc_chroma_lanes.h"
#include "codecs/avc/avc_mc_luma_lanes.h"

namespace {

using Words16 = int16_t __attribute__((vector_size(32)));

inline __m256i join(__m128i low, __m128i high) {
  return _mm256_inserti128_si256(_mm256_castsi128_si256(low), high, 1);
}

// Taps for pairs of neighbouring samples.
inline __m256i taps(int first, int second) {
  // The first weight meets the lower byte of each pair. Masking keeps the sign bits of a negative
  // weight out of its partner: taps(-5, 1) is 0x01FB.
  return _mm256_set1_epi16(static_cast<int16_t>((second & 0xFF) << 8 | (first & 0xFF)));
}

// 16 columns; lanes 0 to 7 hold the even ones, lanes 8 to 15 the odd ones. A byte multiply-add sums pairs of
// neighbours, so that one load serves every other column.
struct LumaStrip16 {
  static constexpr int kColumns = 16;
  using Lanes = Words16;

  static Lanes load(const uint8_t* at) {
    const __m256i order = _mm256_setr_epi8(0, -1, 2, -1, 4, -1, 6, -1, 8, -1, 10, -1, 12, -1, 14, -1,  //
                                           1, -1, 3, -1, 5, -1, 7, -1, 9, -1, 11, -1, 13, -1, 15, -1);
    // The shuffle works within 128-bit halves, so both get the same 16 bytes; one half then picks
    // the even columns, the other the odd ones, with zero as the upper byte.
    return Lanes(_mm256_shuffle_epi8(_mm256_broadcastsi128_si256(lanes::load<16>(at)), order));
  }
  static Lanes horizontal(const uint8_t* at) {
    // Starting the upper half one byte later gives it the odd columns. Column 0 sums p[-2] -
    // 5p[-1], 20p[0] + 20p[1] and -5p[2] + p[3]. The total lies between -2550 and 10710, so it
    // fits a 16-bit lane. Bytes from at - 2 to at + 18 are read.
    const __m256i before = join(lanes::load<16>(at - 2), lanes::load<16>(at - 1));
    const __m256i middle = join(lanes::load<16>(at), lanes::load<16>(at + 1));
    const __m256i behind = join(lanes::load<16>(at + 2), lanes::load<16>(at + 3));
    return Lanes(_mm256_maddubs_epi16(before, taps(1, -5))) + Lanes(_mm256_maddubs_epi16(middle, taps(20, 20))) +
           Lanes(_mm256_maddubs_epi16(behind, taps(-5, 1)));
  }
  // (sums + 16) >> 5
  static Lanes round_half(Lanes sums) { return Lanes(_mm256_mulhrs_epi16(__m256i(sums), _mm256_set1_epi16(1 << 10))); }
  static __m128i bytes(Lanes samples) {
    // Packing clips to 0 to 255 within each half; interleaving the even and odd columns then
    // restores their order.
    const __m256i packed = _mm256_packus_epi16(__m256i(samples), __m256i(samples));
    return _mm_unpacklo_epi8(_mm256_castsi256_si128(packed), _mm256_extracti128_si256(packed, 1));
  }
  static Lanes add_saturated(Lanes x, Lanes y) { return Lanes(_mm256_adds_epi16(__m256i(x), __m256i(y))); }
};

struct LumaStrip8 {
  static constexpr int kColumns = 8;
  using Lanes = lanes::Words8;

  static Lanes load(const uint8_t* at) { return Lanes(_mm_cvtepu8_epi16(lanes::load<8>(at))); }
  static Lanes horizontal(const uint8_t* at) {
    // Columns -2 to 5 and 3 to 10, then pairs from two columns before to three behind each sample.
    const __m128i row = _mm_unpacklo_epi64(lanes::load<8>(at - 2), lanes::load<8>(at + 3));
    // Bytes 0 to 7 are columns -2 to 5 and bytes 8 to 15 are columns 3 to 10, so columns 3 to 5
    // occur twice. After byte 7 (column 5) the sequence thus jumps to byte 11 (column 6). The two
    // loads touch only the 13 bytes that the filter needs.
    const __m128i before = _mm_shuffle_epi8(row, _mm_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 11));
    const __m128i middle = _mm_shuffle_epi8(row, _mm_setr_epi8(2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 11, 11, 12, 12, 13));
    const __m128i behind =
        _mm_shuffle_epi8(row, _mm_setr_epi8(4, 5, 5, 6, 6, 7, 7, 11, 11, 12, 12, 13, 13, 14, 14, 15));
    const auto sum = [](__m128i pairs, __m256i weights) {
      return Lanes(_mm_maddubs_epi16(pairs, _mm256_castsi256_si128(weights)));
    };
    return sum(before, taps(1, -5)) + sum(middle, taps(20, 20)) + sum(behind, taps(-5, 1));
  }
  // The multiply yields (sum * 1024 + 16384) >> 15, the same as (sum + 16) >> 5: 47 gives 1 and 48
  // gives 2.
  static Lanes round_half(Lanes sums) { return Lanes(_mm_mulhrs_epi16(__m128i(sums), _mm_set1_epi16(1 << 10))); }
  static __m128i bytes(Lanes samples) { return _mm_packus_epi16(__m128i(samples), __m128i(samples)); }
  static Lanes add_saturated(Lanes x, Lanes y) { return Lanes(_mm_adds_epi16(__m128i(x), __m128i(y))); }
};

// 16 interleaved bytes in order.
struct ChromaStrip16 {
  static constexpr int kBytes = 16;
  using Lanes = Words16;
  using Weights = __m256i;

  // The weights add up to 8, so a lane holds at most 2040, and still fits 16 bits after the
  // vertical weights multiply it by up to 8.
  static Weights weights(int x) { return taps(8 - x, x); }
  static Lanes row(const uint8_t* at, Weights weights) {
    // Each byte beside the next one of its component.
    const __m256i pairs = _mm256_setr_epi8(0, 2, 1, 3, 2, 4, 3, 5, 4, 6, 5, 7, 6, 8, 7, 9,  //
                                           6, 8, 7, 9, 8, 10, 9, 11, 10, 12, 11, 13, 12, 14, 13, 15);
    // The upper half is loaded two bytes on, so its pattern starts at 6 to reach byte 8. Results
    // stay in byte order, and bytes() needs no interleaving as luma does. The reads end at byte
    // 17.
    const __m256i bytes = join(lanes::load<16>(at), lanes::load<16>(at + 2));
    return Lanes(_mm256_maddubs_epi16(_mm256_shuffle_epi8(bytes, pairs), weights));
  }
  static __m128i bytes(Lanes samples) {
    return _mm_packus_epi16(_mm256_castsi256_si128(__m256i(samples)), _mm256_extracti128_si256(__m256i(samples), 1));
  }
};

struct ChromaStrip8 {
  static constexpr int kBytes = 8;
  using Lanes = lanes::Words8;
  using Weights = __m128i;

  static Weights weights(int x) { return _mm256_castsi256_si128(taps(8 - x, x)); }
  static Lanes row(const uint8_t* at, Weights weights) {
    return Lanes(_mm_maddubs_epi16(_mm_unpacklo_epi8(lanes::load<8>(at), lanes::load<8>(at + 2)), weights));
  }
  static __m128i bytes(Lanes samples) { return _mm_packus_epi16(__m128i(samples), __m128i(samples)); }
};

}  // namespace

void avc_fill_luma_mc_avx2(AvcKernels& table) {
  set_luma_mc<LumaStrip16, 16, 16>(table, kAvc16x16);
  set_luma_mc<LumaStrip16, 16, 8>(table, kAvc16x8);
  set_luma_mc<LumaStrip8, 8, 16>(table, kAvc8x16);
  set_luma_mc<LumaStrip8, 8, 8>(table, kAvc8x8);
}

// Sizes are in bytes and rows: a 16x16 block has 8 by 8 chroma samples per component, which makes
// 16 interleaved bytes by 8 rows.
void avc_fill_chroma_mc_avx2(AvcKernels& table) {
  set_chroma_mc<ChromaStrip16, 16, 8>(table, kAvc16x16);
  set_chroma_mc<ChromaStrip16, 16, 4>(table, kAvc16x8);
  set_chroma_mc<ChromaStrip8, 8, 8>(table, kAvc8x16);
  set_chroma_mc<ChromaStrip8, 8, 4>(table, kAvc8x8);
}
#endif
