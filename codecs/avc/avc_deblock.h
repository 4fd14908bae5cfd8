#pragma once

#include <cstring>

#include "codecs/avc/avc_types.h"

// The deblocking of one macroblock over the edge filters of one instruction set.
//
// Filters brings luma<VERTICAL>(pix, stride, param, strength) and chroma<VERTICAL>(pix, stride, param of Cb, param of
// Cr, strength) for strengths 0 to 3, one byte for each 4 luma samples, and strong_luma and strong_chroma without a
// strength for whole edges of strength 4. pix is the edge's first sample to the right or below.

namespace avc {

// Thresholds of Y, Cb and Cr for the left edge, the top edge and the inner edges of a macroblock. An edge between equal
// quantisers has those of the inner ones.
class MacroblockEdges {
 public:
  explicit MacroblockEdges(const AVCDEC_CONTEXT* ctx);
  MacroblockEdges(const MacroblockEdges&) = delete;
  MacroblockEdges& operator=(const MacroblockEdges&) = delete;

  const AvcEdgeParam* left;
  const AvcEdgeParam* top;
  const AvcEdgeParam* inner;

 private:
  AvcEdgeParam params_[3][3];
};

[[gnu::always_inline]] inline uint32_t edge_strengths(const uint8_t* strength, int edge) {
  uint32_t all;
  std::memcpy(&all, strength + 4 * edge, sizeof all);
  return all;
}
constexpr uint32_t kStrongEdge = 0x04040404;

template <class Filters, bool VERTICAL, class Param>
inline void deblock_direction(uint8_t* luma, uint8_t* chroma, int stride, const uint8_t* strength, const Param* outer,
                              const Param* inner) {
  const ptrdiff_t luma_step = VERTICAL ? 4 : 4 * ptrdiff_t{stride};
  const ptrdiff_t inner_chroma = VERTICAL ? 8 : 4 * ptrdiff_t{stride};
  for (int edge = 0; edge < 4; ++edge) {
    const uint32_t strengths = edge_strengths(strength, edge);
    if (strengths == 0) continue;
    const Param* param = edge == 0 ? outer : inner;
    uint8_t* const luma_at = luma + edge * luma_step;
    uint8_t* const chroma_at = chroma + (edge / 2) * inner_chroma;
    if (strengths == kStrongEdge) {
      Filters::template strong_luma<VERTICAL>(luma_at, stride, param[0]);
      Filters::template strong_chroma<VERTICAL>(chroma_at, stride, param[1], param[2]);
    } else {
      Filters::template luma<VERTICAL>(luma_at, stride, param[0], strength + 4 * edge);
      if (edge % 2 == 0) {
        Filters::template chroma<VERTICAL>(chroma_at, stride, param[1], param[2], strength + 4 * edge);
      }
    }
  }
}

template <class Filters>
void deblock_one_mb(AVCDEC_CONTEXT* ctx, uint8_t* luma, uint8_t* chroma, const uint8_t* strength) {
  uint64_t any[4];
  std::memcpy(any, strength, sizeof any);
  if ((any[0] | any[1] | any[2] | any[3]) == 0) return;

  const MacroblockEdges edges(ctx);
  deblock_direction<Filters, true>(luma, chroma, ctx->line_stride, strength, edges.left, edges.inner);
  deblock_direction<Filters, false>(luma, chroma, ctx->line_stride, strength + 16, edges.top, edges.inner);
}

}  // namespace avc

void avc_fill_deblock_lanes(AvcKernels& table, unsigned features);  // avc_deblock_lanes.cpp
void avc_fill_deblock_avx2(AvcKernels& table);
