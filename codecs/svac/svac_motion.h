#pragma once

#include <bit>

#include "codecs/svac/svac_context.h"

// Which neighbour's vector a partition takes as it is, if that has the same reference.
enum SvacPrediction { kSvacMedian, kSvacFromLeft, kSvacFromAbove, kSvacFromCorner, kSvacSkipMedian };

// Scales the candidates to the distance of the reference, and takes the one that lies opposite the middle side of their
// triangle.
SvacVector SVACDEC_fw_mv_pred_median(const SvacSlice& slice, int ref, SVACDEC_MV_ENTRY left, SVACDEC_MV_ENTRY above,
                                     SVACDEC_MV_ENTRY corner);

// The predictor of a partition that begins at an 8x8 block and is one or two (wide) blocks wide. The macroblock's
// earlier partitions stand in its record.
[[gnu::always_inline]] inline SvacVector SVACDEC_fw_mv_pred(const SvacSlice& slice, const SvacPlace& place, int block,
                                                            bool wide, SvacPrediction prediction, int ref) {
  const SVACDEC_MV_ENTRY left = (block & 1 ? place.mb : place.left)->motion[block ^ 1];
  const SVACDEC_MV_ENTRY above = (block & 2 ? place.mb : place.above)->motion[block ^ 2];
  SVACDEC_MV_ENTRY corner;
  if (block & 2) {
    corner = wide ? place.left->motion[1] : place.mb->motion[block ^ 3];
  } else {
    corner = block == 0 && !wide ? place.above->motion[3] : place.above_right->motion[2];
    if (corner.ref == kSvacRefMissing) corner = block == 0 ? place.above_left->motion[3] : place.above->motion[2];
  }

  // In fields, even zeros are moved by the scaling.
  const auto word = [](SVACDEC_MV_ENTRY entry) { return std::bit_cast<uint32_t>(entry.mv); };
  const uint32_t any = word(left) | word(above) | word(corner);
  if (any == 0 && !slice.field_picture) return {};
  if (prediction == kSvacSkipMedian && left.ref == kSvacRefMissing && above.ref == kSvacRefMissing) return {};
  if ((left.ref >= 0) + (above.ref >= 0) + (corner.ref >= 0) == 1) return std::bit_cast<SvacVector>(any);
  if (prediction == kSvacFromLeft && left.ref == ref) return left.mv;
  if (prediction == kSvacFromAbove && above.ref == ref) return above.mv;
  if (prediction == kSvacFromCorner && corner.ref == ref) return corner.mv;
  return SVACDEC_fw_mv_pred_median(slice, ref, left, above, corner);
}

// Four macroblocks in turn fetch the rows of a cache line further right.
[[gnu::always_inline]] inline void svac_prefetch_ahead(const uint8_t* luma, const uint8_t* chroma, ptrdiff_t stride,
                                                       int mb_x) {
  constexpr int kAhead = 128;
  const ptrdiff_t turn = mb_x & 3;
  for (int i = 0; i < 4; ++i) __builtin_prefetch(luma + (4 * turn + i) * stride + kAhead);
  for (int i = 0; i < 2; ++i) __builtin_prefetch(chroma + (2 * turn + i) * stride + kAhead);
}

// Predicts the macroblock from the motion in its record. False when a reference is unusable.
bool SVACDEC_inter_npred(const SVACDEC_simd_funcs& kernels, const SvacPart& part, const SvacPlace& place);
