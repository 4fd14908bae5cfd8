/*
 * Deblocks a band of luma rows in one CTB row, with the chroma that belongs to it.
 * HEVCDEC_deblocking_filter walks the CTBs, filter_edges picks the marked edges, and Edge turns
 * the marks of one edge into beta and tc tables and a filter call for each plane. The low 16 bits
 * of a mark word name segments of four luma lines, the high 16 bits those of strength 2. Q is the
 * side whose CTB owns the marks, P the one left of or above the edge.
 */
#include <bit>

#include "codecs/hevc/hevc_blocks.h"

// Turns the marks on a CTB's edges into calls of the filters.

namespace {

constexpr uint8_t betatable[] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  6,  7,
                                 8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 22, 24, 26, 28, 30, 32,
                                 34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64};
constexpr uint8_t tctable[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                               1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                               4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};

// A table with its ends repeated as far as QP and offsets can take an index.
class Clipped {
 public:
  explicit constexpr Clipped(std::span<const uint8_t> table) {
    // Index -24 reads entry 0 and 65 the last one, so lookups need no clamp of their own. An index
    // beyond these would leave the array.
    for (int q = kLeast; q <= kMost; ++q)
      values_[q - kLeast] = table[static_cast<size_t>(std::clamp(q, 0, static_cast<int>(table.size()) - 1))];
  }
  uint8_t operator[](int q) const { return values_[q - kLeast]; }

 private:
  static constexpr int kLeast = -12 - 12;
  static constexpr int kMost = 51 + 2 + 12;
  uint8_t values_[kMost - kLeast + 1] = {};
};
constexpr Clipped kBeta(betatable);
constexpr Clipped kTc(tctable);

// One edge of a CTB. It is walked in blocks of 8 luma samples: two segments of luma, one of chroma.
template <HevcEdgeDirection DIRECTION>
class Edge {
 public:
  // x, y: the CTB's corner.
  Edge(const HEVCDEC_CONTEXT& ctx, const HevcCtb& ctb, int x, int y, int index)
      : ctx_(ctx),
        q_(ctb),
        p_(index > 0 ? ctb : (&ctb)[kVertical ? -1 : -ctx.sps.ctb_width]),
        q_index_(index),
        p_index_((index - 1) & ((1 << (ctx.sps.log2_ctb_size - 3)) - 1)),
        x_(kVertical ? x + 8 * index : x),
        y_(kVertical ? y : y + 8 * index) {}

  void Filter(uint32_t marks) const {
    FilterLuma(marks);
    // Chroma is filtered only at strength 2 and on every second edge, 16 luma or 8 chroma samples
    // apart. 0x5555 keeps the bit of each block's first segment.
    if (marks >> 16 && q_index_ % 2 == 0) FilterChroma(marks >> 16 & 0x5555);
  }

 private:
  static constexpr bool kVertical = DIRECTION == kHevcVerticalEdge;

  static int Entry(int across, int along, int stride) {
    return kVertical ? along * stride + across : across * stride + along;
  }
  int Qp(int block) const {
    return (p_.qp_y[Entry(p_index_, block, HevcCtb::kQpStride)] + q_.qp_y[Entry(q_index_, block, HevcCtb::kQpStride)] +
            1) >>
           1;
  }
  uint8_t* Start(int c, int block) const {
    const int half = c > 0;
    return ctx_.Samples(c, (x_ + (kVertical ? 0 : 8 * block)) >> half, (y_ + (kVertical ? 8 * block : 0)) >> half);
  }

  // For each segment from a block on, the sides that stay as they are.
  struct Guards {
    uint8_t p[16];
    uint8_t q[16];
  };
  // True if either CTB has such a block anywhere. If none lies at this edge, the guards are all 0
  // and the result is the same as without them.
  bool Guarded() const { return p_.unfiltered | q_.unfiltered; }
  Guards GuardsFrom(int first, int segments_a_block) const {
    Guards guards = {};
    for (int i = 0; i < (8 - first) * segments_a_block; ++i) {
      const int block = first + i / segments_a_block;
      guards.p[i] = p_.unfiltered >> Entry(p_index_, block, 8) & 1;
      guards.q[i] = q_.unfiltered >> Entry(q_index_, block, 8) & 1;
    }
    return guards;
  }

  void FilterLuma(uint32_t marks) const {
    uint8_t beta[8] = {};
    uint8_t tc[16] = {};
    // Bit 2i stands for block i with a marked segment. The loop runs before it tests, so at least
    // one must be set.
    uint32_t blocks = (marks | marks >> 1) & 0x5555;
    const int first = std::countr_zero(blocks) >> 1;
    int block;
    do {
      const int segment = std::countr_zero(blocks);
      block = segment >> 1;
      const uint32_t here = marks >> segment;
      const int qp = Qp(block);
      beta[block] = kBeta[qp + q_.beta_offset];
      // The strength of the block's first segment serves both: bit 16 of here becomes the value 2.
      // QPs of 36 and 37 average to 37; at strength 2 without offsets, beta is 36 and tc is
      // kTc[39], or 5.
      const uint8_t limit = kTc[qp + q_.tc_offset + static_cast<int>(here >> 15 & 2)];
      tc[segment] = static_cast<uint8_t>(limit * (here & 1));
      tc[segment + 1] = static_cast<uint8_t>(limit * (here >> 1 & 1));
    } while (blocks &= blocks - 1);

    const HEVCDEC_dsp_table& dsp = ctx_.kernels.dsp;
    // One call spans the first to the last marked block. With blocks 0 and 2 marked that is six
    // segments, and block 1 stays untouched because its tc is 0.
    const int segments = 2 * (block + 1 - first);
    if (Guarded()) [[unlikely]] {
      const Guards guards = GuardsFrom(first, 2);
      (kVertical ? dsp.hevc_v_loop_filter_luma_c : dsp.hevc_h_loop_filter_luma_c)(
          Start(0, first), ctx_.linesize[0], beta + first, tc + 2 * first, segments, guards.p, guards.q);
    } else {
      (kVertical ? dsp.hevc_v_loop_filter_luma : dsp.hevc_h_loop_filter_luma)(Start(0, first), ctx_.linesize[0],
                                                                              beta + first, tc + 2 * first, segments);
    }
  }

  // blocks: bit 2i for block i.
  void FilterChroma(uint32_t blocks) const {
    uint8_t tc[2][8] = {};
    const int first = std::countr_zero(blocks) >> 1;
    int block;
    do {
      block = std::countr_zero(blocks) >> 1;
      // Only strength 2 comes here, hence the fixed 2. The clamp at 0 keeps low QPs with negative
      // offsets within the range of Clipped. A QP of 37 without offsets maps to 34 and reads
      // kTc[36], or 4.
      for (int c = 0; c < 2; ++c)
        tc[c][block] = kTc[hevc_chroma_qp(std::max(Qp(block) + ctx_.pps.chroma_qp_offset[c], 0)) + 2 + q_.tc_offset];
    } while (blocks &= blocks - 1);

    const HEVCDEC_dsp_table& dsp = ctx_.kernels.dsp;
    const int segments = block + 1 - first;
    for (int c = 0; c < 2; ++c) {
      if (Guarded()) [[unlikely]] {
        const Guards guards = GuardsFrom(first, 1);
        (kVertical ? dsp.hevc_v_loop_filter_chroma_c : dsp.hevc_h_loop_filter_chroma_c)(
            Start(c + 1, first), ctx_.linesize[1], tc[c] + first, segments, guards.p, guards.q);
      } else {
        (kVertical ? dsp.hevc_v_loop_filter_chroma : dsp.hevc_h_loop_filter_chroma)(
            Start(c + 1, first), ctx_.linesize[1], tc[c] + first, segments);
      }
    }
  }

  const HEVCDEC_CONTEXT& ctx_;
  const HevcCtb& q_;
  // For edge 0 this is the CTB to the left or above, so edge 0 must be unmarked at the picture's
  // left and top.
  const HevcCtb& p_;
  const int q_index_;
  // Edge 0 wraps to the neighbour's last blocks: -1 & 7 is 7 in a CTB of 64.
  const int p_index_;
  const int x_;
  const int y_;
};

// The edges first to end of a CTB, as far as their marks are among those wanted.
template <HevcEdgeDirection DIRECTION>
void filter_edges(const HEVCDEC_CONTEXT& ctx, const HevcCtb& ctb, int x, int y, int first, int end, uint32_t wanted) {
  const uint32_t* edges = ctb.edges[DIRECTION];
  uint32_t marked = 0;
  for (int i = 0; i < 8; ++i) marked |= uint32_t{(edges[i] & wanted) != 0} << i;
  for (marked &= hevc_ones(end) - hevc_ones(first); marked; marked &= marked - 1) {
    const int index = std::countr_zero(marked);
    Edge<DIRECTION>(ctx, ctb, x, y, index).Filter(edges[index] & wanted);
  }
}

}  // namespace

// A CTB's horizontal edges wait for the vertical edge at its right.
void HEVCDEC_deblocking_filter(const HEVCDEC_CONTEXT& ctx, int ctb_row, int from, int to) {
  const int size = 1 << ctx.sps.log2_ctb_size;
  const HevcCtb* row = ctx.ctbs + ctb_row * ctx.sps.ctb_width;
  const int y = ctb_row * size;
  // A bit for every four rows, in both halves of the word: rows 0 to 48 give the low 12 bits of
  // each.
  const uint32_t rows = (hevc_ones(to >> 2) - hevc_ones(from >> 2)) * kHevcStrength2;
  for (int i = 0, x = 0; i <= ctx.sps.ctb_width; ++i, x += size) {
    if (i < ctx.sps.ctb_width)
      filter_edges<kHevcVerticalEdge>(ctx, row[i], x, y, 0, std::min(size, ctx.sps.width - x) >> 3, rows);
    // The edge at row to is left to a later call, because it reads rows whose vertical edges this
    // call hasn't filtered.
    if (i > 0) filter_edges<kHevcHorizontalEdge>(ctx, row[i - 1], x - size, y, from >> 3, to >> 3, ~0u);
  }
}
