/*
 * Smooths block edges one sample position at a time. For each of the 16 positions along an edge,
 * the JM2.0 filter looks up the strength of its group of four and tests the samples across the
 * edge. It then either replaces them with weighted means or moves them by a clipped amount.
 */
#include "codecs/avc/avc_edge_filters.h"
#include "codecs/h264_private/h264_deblock_mb.h"

// The portable edge filters. Those of JM6.1e are the standard's.

namespace {

template <bool CHROMA>
void smooth_jm20(const Line& line) {
  // All eight are read before the first write, because every mean needs the old values. The
  // weights of each mean add up to 8, so no result leaves 0 to 255.
  const int p0 = line.p(0), p1 = line.p(1), p2 = line.p(2), p3 = line.p(3);
  const int q0 = line.q(0), q1 = line.q(1), q2 = line.q(2), q3 = line.q(3);
  line.set_p(0, (p2 + 2 * (p1 + p0 + q0) + q1 + 4) >> 3);
  line.set_q(0, (q2 + 2 * (q1 + q0 + p0) + p1 + 4) >> 3);
  line.set_p(1, (p3 + 2 * (p2 + p1 + p0) + q0 + 4) >> 3);
  line.set_q(1, (q3 + 2 * (q2 + q1 + q0) + p0 + 4) >> 3);
  if (CHROMA) return;
  line.set_p(2, (2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
  line.set_q(2, (2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
}

template <bool CHROMA, bool STRONG>
void filter_jm20(const Line& line, const H264EdgeParam& param, int clip) {
  if (!line.filtered(param)) return;
  const int p1 = line.p(1), p2 = line.p(2), q1 = line.q(1), q2 = line.q(2);
  const bool flat_p = std::abs(p2 - line.p(0)) < param.beta, flat_q = std::abs(q2 - line.q(0)) < param.beta;
  const int step = std::abs(line.p(0) - line.q(0));
  if (STRONG && flat_p && flat_q && step >= 2 && step < param.strong_below) return smooth_jm20<CHROMA>(line);
  // Each flat side raises the limit by one: a clip of 2 becomes 4 if both are flat.
  line.move_together(clip + flat_p + flat_q);
  if (CHROMA) return;
  // The second samples follow the first ones as they are now.
  if (flat_p) line.set_p(1, p1 + std::clamp((p2 + line.p(0) - 2 * p1) >> 1, -clip, clip));
  if (flat_q) line.set_q(1, q1 + std::clamp((q2 + line.q(0) - 2 * q1) >> 1, -clip, clip));
}

struct PortableJm20Edge {
  template <bool VERTICAL, bool CHROMA, bool STRONG>
  static void filter(uint8_t* pix, ptrdiff_t stride, const H264EdgeParam& param, const uint8_t* strength) {
    constexpr int kBytes = CHROMA ? 2 : 1;
    const ptrdiff_t across = VERTICAL ? kBytes : stride, along = VERTICAL ? stride : kBytes;
    // Chroma has Cb and Cr in alternate bytes. At a vertical chroma edge, i = 5 is the second byte
    // of the pair in row 2, with strength[1].
    for (int i = 0; i < 16; ++i) {
      const Line line = {pix + i / kBytes * along + i % kBytes, across};
      if (strength[i / 4]) filter_jm20<CHROMA, STRONG>(line, param, param.clip[strength[i / 4]]);
    }
  }
};

}  // namespace

void H264_fill_edge_filters(H264DEC_simd_funcs& table) {
  table.H264_DeblockMb_jm20 = H264_DeblockMb<H264Jm20Filters<PortableJm20Edge>>;
  table.H264_DeblockMb_jm61e = H264_DeblockMb<PortableFilters>;
}
