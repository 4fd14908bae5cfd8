#pragma once

#include "codecs/avc/avc_deblock.h"
#include "codecs/h264_private/h264_kernels.h"

// The edges of a macroblock in the standard's order, with any set of edge filters.
template <class Filters>
[[gnu::flatten]] void H264_DeblockMb(uint8_t* luma, uint8_t* chroma, int stride, const H264_MB_STRENGTH& strength,
                                     const H264EdgeParam* params) {
  const auto* const segments = reinterpret_cast<const uint8_t*>(strength.edge);
  avc::deblock_direction<Filters, true>(luma, chroma, stride, segments, params, params);
  avc::deblock_direction<Filters, false>(luma, chroma, stride, segments + 16, params, params);
}

// JM2.0 treats luma and chroma, and weak and strong edges, with one filter: Edge::filter<VERTICAL, CHROMA, STRONG>.
template <class Edge>
struct H264Jm20Filters {
  static constexpr uint8_t kStrongest[4] = {3, 3, 3, 3};

  template <bool VERTICAL>
  static void luma(uint8_t* pix, int stride, const H264EdgeParam& param, const uint8_t* strength) {
    Edge::template filter<VERTICAL, false, false>(pix, stride, param, strength);
  }
  template <bool VERTICAL>
  static void strong_luma(uint8_t* pix, int stride, const H264EdgeParam& param) {
    Edge::template filter<VERTICAL, false, true>(pix, stride, param, kStrongest);
  }
  template <bool VERTICAL>
  static void chroma(uint8_t* pix, int stride, const H264EdgeParam& param, const H264EdgeParam&,
                     const uint8_t* strength) {
    Edge::template filter<VERTICAL, true, false>(pix, stride, param, strength);
  }
  template <bool VERTICAL>
  static void strong_chroma(uint8_t* pix, int stride, const H264EdgeParam& param, const H264EdgeParam&) {
    Edge::template filter<VERTICAL, true, true>(pix, stride, param, kStrongest);
  }
};
