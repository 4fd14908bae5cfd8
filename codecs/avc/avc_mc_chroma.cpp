/*
 * Interpolates chroma blocks bilinearly at eighth-sample positions and fills the kernel table with
 * the put and averaging forms. The plain C form goes in for each of the five shapes first; vector
 * forms then replace entries as the feature bits allow, so the fills must run from narrowest to
 * widest.
 */
#include "codecs/avc/avc_kernels.h"
#include "codecs/avc/avc_mc_avx2.h"
#include "codecs/avc/avc_mc_chroma_lanes.h"

namespace {

// Cb and Cr lie in turn, so the next sample of a component is two bytes on.
template <int BYTES, int ROWS, bool AVG>
void chroma_mc_c(const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride, const int16_t* mv) {
  // Shift and mask agree for negative vectors too: -3 gives whole step -1 and fraction 5, and -8 +
  // 5 = -3.
  src += (mv[1] >> 3) * static_cast<ptrdiff_t>(src_stride) + 2 * (mv[0] >> 3);
  const int x = mv[0] & 7;
  const int y = mv[1] & 7;
  // The weights add up to 64, so the result needs no clipping. For x = 2 and y = 4 they are 24, 8,
  // 24 and 8.
  const int a = (8 - x) * (8 - y), b = x * (8 - y), c = (8 - x) * y, d = x * y;

  for (int r = 0; r < ROWS; ++r, src += src_stride, dst += dst_stride) {
    // The row below and the next pair are read even when their weight is zero, so the source must
    // be readable there.
    const uint8_t* below = src + src_stride;
    for (int i = 0; i < BYTES; ++i) {
      const int sample = (a * src[i] + b * src[i + 2] + c * below[i] + d * below[i + 2] + 32) >> 6;
      dst[i] = static_cast<uint8_t>(AVG ? (dst[i] + sample + 1) >> 1 : sample);
    }
  }
}

template <int BYTES, int ROWS>
void set_chroma_mc_c(AvcKernels& table, AvcShape shape) {
  table.chroma_mc_put[shape] = chroma_mc_c<BYTES, ROWS, false>;
  table.chroma_mc_avg[shape] = chroma_mc_c<BYTES, ROWS, true>;
}

#if ZELVO_LANES
template <int BYTES>
struct Sse2Strip {
  static constexpr int kBytes = BYTES;
  using Lanes = lanes::Words8;
  using Weights = int16_t;

  static Weights weights(int x) { return static_cast<int16_t>(x); }
  // Weights whole 16-bit lanes, so each component's next sample comes from a second load two bytes
  // on.
  static Lanes row(const uint8_t* at, Weights x) {
    return Lanes(lanes::load_wide<BYTES>(at)) * static_cast<int16_t>(8 - x) +
           Lanes(lanes::load_wide<BYTES>(at + 2)) * x;
  }
  static __m128i bytes(Lanes samples) { return _mm_packus_epi16(__m128i(samples), __m128i(samples)); }
};
#endif

}  // namespace

void avc_fill_chroma_mc(AvcKernels& table, unsigned features) {
  set_chroma_mc_c<16, 8>(table, kAvc16x16);
  set_chroma_mc_c<16, 4>(table, kAvc16x8);
  set_chroma_mc_c<8, 8>(table, kAvc8x16);
  set_chroma_mc_c<8, 4>(table, kAvc8x8);
  set_chroma_mc_c<4, 2>(table, kAvc4x4);
#if ZELVO_LANES
  // These strips are 4 bytes wide but still work in 128-bit registers.
  if (features & kAvcMmx) {
    set_chroma_mc<Sse2Strip<4>, 16, 8>(table, kAvc16x16);
    set_chroma_mc<Sse2Strip<4>, 16, 4>(table, kAvc16x8);
    set_chroma_mc<Sse2Strip<4>, 8, 8>(table, kAvc8x16);
    set_chroma_mc<Sse2Strip<4>, 8, 4>(table, kAvc8x8);
    set_chroma_mc<Sse2Strip<4>, 4, 2>(table, kAvc4x4);
  }
  // The 4x4 shape is left out: its rows have 4 bytes, fewer than a strip writes.
  if (features & kAvcSse2) {
    set_chroma_mc<Sse2Strip<8>, 16, 8>(table, kAvc16x16);
    set_chroma_mc<Sse2Strip<8>, 16, 4>(table, kAvc16x8);
    set_chroma_mc<Sse2Strip<8>, 8, 8>(table, kAvc8x16);
    set_chroma_mc<Sse2Strip<8>, 8, 4>(table, kAvc8x8);
  }
  if (features & kAvcAvx2) avc_fill_chroma_mc_avx2(table);
#else
  static_cast<void>(features);
#endif
}
