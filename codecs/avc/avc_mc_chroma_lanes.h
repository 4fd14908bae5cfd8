#pragma once

#include "codecs/avc/avc_kernels.h"
#include "codecs/support/lanes.h"

// Chroma interpolation on lanes, over strips of interleaved bytes. A strip type brings kBytes, Lanes, Weights,
// weights(x), row and bytes. Included once by the file of each instruction set; everything here is local to that file.

#if ZELVO_LANES
namespace {

template <class S, int BYTES, int ROWS, bool AVG>
void chroma_mc(const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride, const int16_t* mv) {
  using lanes::load;
  src += (mv[1] >> 3) * static_cast<ptrdiff_t>(src_stride) + 2 * (mv[0] >> 3);
  const int x = mv[0] & 7;
  const int y = mv[1] & 7;

  const auto write = [](uint8_t* to, __m128i bytes) {
    lanes::store<S::kBytes>(to, AVG ? _mm_avg_epu8(bytes, load<S::kBytes>(to)) : bytes);
  };
  for (int strip = 0; strip < BYTES; strip += S::kBytes) {
    const uint8_t* from = src + strip;
    uint8_t* to = dst + strip;
    if (x == 0 && y == 0) {
      for (int r = 0; r < ROWS; ++r, from += src_stride, to += dst_stride) write(to, load<S::kBytes>(from));
      continue;
    }
    const typename S::Weights weights = S::weights(x);
    typename S::Lanes above = S::row(from, weights);
    for (int r = 0; r < ROWS; ++r, to += dst_stride) {
      from += src_stride;
      const typename S::Lanes below = S::row(from, weights);
      write(to, S::bytes((above * static_cast<int16_t>(8 - y) + below * static_cast<int16_t>(y) + 32) >> 6));
      above = below;
    }
  }
}

template <class S, int BYTES, int ROWS>
void set_chroma_mc(AvcKernels& table, AvcShape shape) {
  table.chroma_mc_put[shape] = chroma_mc<S, BYTES, ROWS, false>;
  table.chroma_mc_avg[shape] = chroma_mc<S, BYTES, ROWS, true>;
}

}  // namespace
#endif
