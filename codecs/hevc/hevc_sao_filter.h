#pragma once

#include "codecs/hevc/hevc_kernels_forms.h"

// What the forms of the edge offset share: each filters the whole block, then takes back what it should have left.

// The category for 2 + sign(sample - one neighbour) + sign(sample - the other).
inline constexpr uint8_t kHevcSaoEdgeIdx[5] = {1, 2, 0, 3, 4};

// From a sample to its later neighbour, in bytes; the earlier one lies opposite.
template <int DEPTH>
HEVC_INLINE ptrdiff_t hevc_sao_neighbour(int eo_class, ptrdiff_t stride) {
  constexpr int8_t kColumns[4] = {1, 0, 1, -1};
  return kColumns[eo_class] * kHevcSampleBytes<DEPTH> + (eo_class ? stride : 0);
}

template <int DEPTH>
void hevc_sao_restore(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int eo_class,
                      int width, int height, unsigned closed);
