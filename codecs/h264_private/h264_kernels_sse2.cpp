/*
 * Fills the function table with interpolation built on strips of eight 16-bit lanes, and with the
 * edge filters.
 */
#include "codecs/support/lanes.h"

#if ZELVO_LANES
#include "codecs/h264_private/h264_edge_filters_lanes.h"
#include "codecs/h264_private/h264_interpolation_lanes.h"

namespace {

struct Strip8 {
  static constexpr int kColumns = 8;
  using Lanes = lanes::Words8;
  using Unsigned = uint16_t __attribute__((vector_size(16)));
  using Bytes = __m128i;

  static Lanes load(const uint8_t* at) { return Lanes(lanes::load_wide<8>(at)); }
  // The pack clamps to 0 to 255 and leaves the eight bytes twice, in the low and in the high half.
  static __m128i bytes(Lanes samples) { return _mm_packus_epi16(__m128i(samples), __m128i(samples)); }
  static Bytes mean(Bytes a, Bytes b) { return _mm_avg_epu8(a, b); }
};

}  // namespace

void H264_fill_sse2(H264DEC_simd_funcs& table) {
  set_interpolation<Strip8>(table);
  set_edge_filters(table);
}
#endif
