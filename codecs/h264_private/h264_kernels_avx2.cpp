/*
 * Describes a strip of sixteen 16-bit lanes and fills the function table with the interpolation
 * built on it, together with the shared edge filters.
 */
#include "codecs/support/lanes.h"

#if ZELVO_LANES
#include <immintrin.h>

#include "codecs/h264_private/h264_edge_filters_lanes.h"
#include "codecs/h264_private/h264_interpolation_lanes.h"

namespace {

struct Strip16 {
  static constexpr int kColumns = 16;
  using Lanes = int16_t __attribute__((vector_size(32)));
  using Unsigned = uint16_t __attribute__((vector_size(32)));
  using Bytes = __m256i;

  static Lanes load(const uint8_t* at) { return Lanes(_mm256_cvtepu8_epi16(lanes::load<16>(at))); }
  // Taking the two 128-bit halves apart before packing keeps the sixteen samples in order; the
  // pack clamps them to 0 to 255.
  static __m128i bytes(Lanes samples) {
    return _mm_packus_epi16(_mm256_castsi256_si128(__m256i(samples)), _mm256_extracti128_si256(__m256i(samples), 1));
  }
  static Bytes mean(Bytes a, Bytes b) { return _mm256_avg_epu8(a, b); }
};

}  // namespace

void H264_fill_avx2(H264DEC_simd_funcs& table) {
  set_interpolation<Strip16>(table);
  // No wider, but instructions of three operands spare them their copies.
  set_edge_filters(table);
}
#endif
