/*
 * Calms the luma of a decoded group in display order, each picture against the one before it. Each
 * field parity has its own map and its own copy of the last luma, and these two link one call to
 * the next. In a group with P or B pictures, the vectors of the last P picture decide which
 * macroblocks are filtered; the others are only marked in the map. After each filtered picture the
 * map's border is renewed from the entries beside it.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "codecs/h264_private/h264_decoder.h"

// The temporal filter over the luma that the caller gets. It calms still scenes, and the jump that an I picture brings.
// A map keeps how much each 4x4 block changed last time, with a border of one entry.

namespace {

constexpr int kLeastQp = 7;

// The limits grow with the quantiser: qp 20 gives n = 14 * 8 / 4 = 28 and limits of 224, 448 and
// 896. At 7, the least that gets here, n is 6 / 4 = 1.
H264NoiseLimits SetMaxNoise(int qp) {
  const int n = (qp - 6) * (qp < 15 ? 6 : qp < 20 ? 7 : 8) / 4;
  return {static_cast<uint16_t>(8 * n), static_cast<uint16_t>(16 * n), static_cast<uint16_t>(32 * n)};
}

ptrdiff_t map_stride_of(const H264DEC_INSTANCE& d) {
  return d.width / 4 + 2;
}

void H264_InitDeNoise(H264DEC_INSTANCE& d) {
  for (int parity = 0; parity < d.parities(); ++parity) {
    std::fill_n(d.ref_data[parity].noise_map, map_stride_of(d) * (d.height / 4 + 2), UINT16_MAX);
    std::fill_n(d.ref_data[parity].noise_picture, ptrdiff_t{d.width} * d.height, 0);
  }
}

// The side columns come last and cover rows + 2 lines, so that the corners take their values from
// the two rows just copied.
void BluredPastEdge(uint16_t* map, ptrdiff_t stride, int rows) {
  std::copy_n(map + stride, stride, map);
  std::copy_n(map + rows * stride, stride, map + (rows + 1) * stride);
  for (int y = 0; y < rows + 2; ++y, map += stride) {
    map[0] = map[1];
    map[stride - 1] = map[stride - 2];
  }
}

void DUzizTemporalDeNoise4x4(const H264DEC_INSTANCE& d, const H264DEC_REF_DATA& ref, uint8_t* current,
                             const uint8_t* previous, int mb_rows, bool intra_group) {
  const H264NoiseLimits limits = SetMaxNoise(d.qp);
  const ptrdiff_t map_stride = map_stride_of(d);
  for (int mb_y = 0, n = 0; mb_y < mb_rows; ++mb_y) {
    for (int mb_x = 0; mb_x < d.mb_width; ++mb_x, ++n) {
      uint16_t* const entry = ref.noise_map + (4 * mb_y + 1) * map_stride + 4 * mb_x + 1;
      const H264DEC_MV mv = ref.motion.mv[n];
      if (intra_group || (ref.motion.ref[n] == 0 && std::abs(mv.x) < 4 && std::abs(mv.y) < 4)) {
        const ptrdiff_t at = 16 * (ptrdiff_t{mb_y} * d.width + mb_x);
        d.kernels.H264_MacroBlockNoiseReducer(current + at, previous + at, d.width, entry, map_stride, limits);
      } else {
        // A moving macroblock keeps its samples, and all its 16 entries count as changed up to the
        // top limit.
        for (int y = 0; y < 4; ++y) std::fill_n(entry + y * map_stride, 4, limits.t3);
      }
    }
  }
  BluredPastEdge(ref.noise_map, map_stride, d.height / 4);
}

}  // namespace

void H264_FilterDUzizTemporalDeNoise(H264DEC_INSTANCE& d, std::span<const H264Planes> pictures, bool intra_group) {
  if (d.qp < kLeastQp) return;
  if (!std::exchange(d.noise_started, true)) H264_InitDeNoise(d);
  for (int parity = 0; parity < d.parities(); ++parity) {
    H264DEC_REF_DATA& ref = d.ref_data[parity];
    H264_ensure_motion(d, ref);
    const H264Half half = H264_half_of(d, d.display_height, parity);
    const uint8_t* previous = ref.noise_picture;
    for (size_t i = 0; i < pictures.size(); ++i) {
      uint8_t* const current = pictures[i].y + ptrdiff_t{half.first} * d.width;
      if (d.output_kinds[i] != kH264I || d.output_kinds[i + 1] != kH264I) {
        DUzizTemporalDeNoise4x4(d, ref, current, previous, half.rows / 16, intra_group);
      }
      previous = current;
    }
    std::copy_n(previous, ptrdiff_t{d.width} * half.rows, ref.noise_picture);
  }
}
