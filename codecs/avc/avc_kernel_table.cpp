/*
 * Holds the process-wide kernel table and fills it for the processor at hand, one family after
 * another. It also supplies the prefetch hints and the splitting of interleaved chroma, the latter
 * in a plain and an SSE2 form with equal results.
 */
#include <mutex>
#include <optional>

#include "codecs/avc/avc_kernels.h"
#include "codecs/support/lanes.h"
#include "common/CpuFeatures.h"

AvcKernels AVCDEC_simd_funcs;

namespace {

// Takes the place of a hint without SSE, so callers needn't test for null.
void prefetch_none(const uint8_t*, int) {}

template <int ROWS>
void prefetch_rows(const uint8_t* address, int stride) {
  for (int r = 0; r < ROWS; ++r) __builtin_prefetch(address + r * static_cast<ptrdiff_t>(stride));
}

void split_pairs_c(const uint8_t* src, uint8_t* cb, uint8_t* cr, int width, int height, int src_stride) {
  // The outputs are packed: their rows follow each other without padding.
  for (int y = 0; y < height; ++y, src += src_stride, cb += width, cr += width) {
    for (int x = 0; x < width; ++x) {
      cb[x] = src[2 * x];
      cr[x] = src[2 * x + 1];
    }
  }
}

#if ZELVO_LANES
void split_pairs(const uint8_t* src, uint8_t* cb, uint8_t* cr, int width, int height, int src_stride) {
  const __m128i low_bytes = _mm_set1_epi16(0xFF);
  for (int y = 0; y < height; ++y, src += src_stride, cb += width, cr += width) {
    int x = 0;
    for (; x + 16 <= width; x += 16) {
      const __m128i a = lanes::load<16>(src + 2 * x), b = lanes::load<16>(src + 2 * x + 16);
      // In each 16-bit lane the low byte is Cb and the high byte Cr: 10, 20 load as 0x140A, the
      // mask leaves 10 and the shift below 20. No lane exceeds 255, so packing never saturates.
      lanes::store<16>(cb + x, _mm_packus_epi16(_mm_and_si128(a, low_bytes), _mm_and_si128(b, low_bytes)));
      lanes::store<16>(cr + x, _mm_packus_epi16(_mm_srli_epi16(a, 8), _mm_srli_epi16(b, 8)));
    }
    // Takes what is left of a row: at a width of 40, the last 8 samples.
    for (; x < width; ++x) {
      cb[x] = src[2 * x];
      cr[x] = src[2 * x + 1];
    }
  }
}
#endif

}  // namespace

void avc_fill_output(AvcKernels& table, unsigned features) {
  const bool prefetch = features & kAvcSse;
  table.prefetch_luma = prefetch ? prefetch_rows<4> : prefetch_none;
  table.prefetch_chroma = prefetch ? prefetch_rows<2> : prefetch_none;
  table.nv12toyv12_cr = split_pairs_c;
#if ZELVO_LANES
  // Comes after the plain form is stored, so that one stays where SSE2 is missing.
  if (features & kAvcSse2) table.nv12toyv12_cr = split_pairs;
#endif
}

void avc_fill_kernels(AvcKernels& table, unsigned features) {
  avc_fill_luma_mc(table, features);
  avc_fill_chroma_mc(table, features);
  avc_fill_weighted(table, features);
  avc_fill_residual(table, features);
  avc_fill_intra_pred(table, features);
  avc_fill_intra_border(table, features);
  avc_fill_strength(table, features);
  avc_fill_deblock(table, features);
  avc_fill_border(table, features);
  avc_fill_output(table, features);
}

unsigned H264_cpu_id() {
  return CpuFeaturesAs({{kCpuMmx, kAvcMmx}, {kCpuSse, kAvcSse}, {kCpuSse2, kAvcSse2}, {kCpuAvx2, kAvcAvx2}});
}

void AVCDEC_init_simd_funcs() {
  static std::mutex mutex;
  static std::optional<unsigned> filled_for;
  const std::lock_guard lock(mutex);
  const unsigned features = H264_cpu_id();
  // An empty optional differs from any value, so the first call fills the table. Later calls with
  // the same features leave it alone, as other decoders may be reading it.
  if (filled_for != features) avc_fill_kernels(AVCDEC_simd_funcs, features);
  filled_for = features;
}
