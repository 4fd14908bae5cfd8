/*
 * Computes the band and edge offsets on whole vectors, in vertical strips that for_strips cuts
 * from the widest vector down to 4 bytes. Each filter turns its samples into small indices, and
 * offset_by looks the offsets up, adds them and clips. Borders are put right afterwards by
 * hevc_sao_restore, as in the plain form. The unnamed namespace gives each including file its own
 * copies, built for the widths it has there.
 */
#pragma once

#include "codecs/hevc/hevc_kernels_lanes.h"
#include "codecs/hevc/hevc_sao_filter.h"

// Sample adaptive offset in vector form. Lanes are as wide as the samples. Offsets fit a byte at every depth, so one
// shuffle looks them up.

namespace {

// Bytes are moved to the signed range, where comparisons and the saturating sum exist.
template <int DEPTH, class V>
HEVC_INLINE V flip(V samples) {
  return DEPTH == 8 ? samples ^ splat8<V>(0x80) : samples;
}

template <int DEPTH, class V>
HEVC_INLINE V offset_by(V samples, Xmm offsets, V index) {
  const V found = shuffle8(repeat<V>(offsets), index);
  // Saturation does the clipping: 250 becomes 122, adding 7 stops at 127, and flipping back gives
  // 255.
  if constexpr (DEPTH == 8) return flip<8>(add_saturated8(flip<8>(samples), found));
  // The upper byte of each lane was looked up with a meaningless index. Shifting it out and back
  // leaves the offset from the lower byte with its sign.
  return clip_words<DEPTH>(add(samples, shift_right(shift_left(found, 8), 8)));
}

// Calls strip<BYTES>(x) for the widest strips that make up the block.
template <int BYTES = sizeof(Widest), class Strip>
HEVC_INLINE void for_strips(int row_bytes, Strip strip, int x = 0) {
  for (; x + BYTES <= row_bytes; x += BYTES) strip.template operator()<BYTES>(x);
  // The rest of a row is done with halved strips: with 32 as the widest, 56 bytes go as 32, 16 and
  // 8. Nothing smaller than 4 follows, so row_bytes has to be a multiple of 4.
  if constexpr (BYTES > 4) {
    if (x < row_bytes) for_strips<BYTES / 2>(row_bytes, strip, x);
  }
}

template <int DEPTH>
void sao_band_filter(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                     const int16_t* offset_val, int band_position, int width, int height) {
  // Entries 0 to 3 are the four offsets. Entry 4 must be 0, as it serves all the other bands.
  const Xmm offsets = _mm_packs_epi16(load<8>(offset_val + 1), Xmm{});
  for_strips(width * kHevcSampleBytes<DEPTH>, [&]<int BYTES>(int x) HEVC_INLINE_LAMBDA {
    for (ptrdiff_t y = 0; y < height; ++y) {
      auto samples = load<BYTES>(src + y * src_stride + x);
      using V = decltype(samples);
      // Bits above the low five don't matter, since the mask drops them and they can't affect
      // lower bits of a difference. The mask also handles the wrap: with position 30, band 1 gives
      // -29 & 31 = 3, the fourth offset.
      const V band = sub8(shift_right(samples, DEPTH - 5), splat8<V>(band_position)) & splat8<V>(31);
      // Bands outside the four have 4 to 31 here and all become 4.
      store<BYTES>(dst + y * dst_stride + x, offset_by<DEPTH>(samples, offsets, smaller_unsigned8(band, splat8<V>(4))));
    }
  });
}

template <int DEPTH>
void sao_edge_filter(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                     const int16_t* offset_val, int eo_class, int width, int height, unsigned closed) {
  const auto offset = [&](int shape) { return offset_val[kHevcSaoEdgeIdx[shape]]; };
  // Ordered by shape rather than by category, so one lookup does for both steps. Shape 2 is
  // neither a minimum, a maximum nor an edge and gets 0.
  const Xmm offsets = _mm_packs_epi16(_mm_setr_epi16(offset(0), offset(1), 0, offset(3), offset(4), 0, 0, 0), Xmm{});
  // Left in bytes, as the pointers here are to bytes.
  const ptrdiff_t step = hevc_sao_neighbour<DEPTH>(eo_class, src_stride);
  for_strips(width * kHevcSampleBytes<DEPTH>, [&]<int BYTES>(int x) HEVC_INLINE_LAMBDA {
    for (ptrdiff_t y = 0; y < height; ++y) {
      const uint8_t* from = src + y * src_stride + x;
      auto samples = load<BYTES>(from);
      using V = decltype(samples);
      const auto sign_against = [&](const uint8_t* at) HEVC_INLINE_LAMBDA {
        const V own = flip<DEPTH>(samples), other = flip<DEPTH>(load<BYTES>(at));
        // A true comparison is -1 in every byte, so the difference is 1 where the sample is
        // larger, -1 where it is smaller and 0 where they are equal.
        return DEPTH == 8 ? sub8(is_greater8(other, own), is_greater8(own, other))
                          : sub8(is_greater(other, own), is_greater(own, other));
      };
      const V shape = add8(add8(sign_against(from - step), sign_against(from + step)), splat8<V>(2));
      store<BYTES>(dst + y * dst_stride + x, offset_by<DEPTH>(samples, offsets, shape));
    }
  });
  // Most of what the restore does depends on closed, so the call is spared when no border is.
  if (closed) hevc_sao_restore<DEPTH>(dst, dst_stride, src, src_stride, eo_class, width, height, closed);
}

template <int DEPTH>
void fill_sao(HEVCDEC_dsp_table& table) {
  table.sao_band_filter = sao_band_filter<DEPTH>;
  table.sao_edge_filter = sao_edge_filter<DEPTH>;
}

}  // namespace
