/*
 * Rates the edges of a slice's macroblocks and has the kernels smooth those that need it.
 * filter_row() picks macroblocks by stamp, finds which neighbours belong to the slice and passes
 * over skipped ones that merely continue them. filter_mb() then does the vertical edges before the
 * horizontal ones, with strengths from the kinds, motion and coded blocks on both sides and
 * thresholds kept by mean quantiser.
 */
#include "codecs/svac/svac_deblock.h"

namespace {

// Of the two halves of an edge.
struct Strengths {
  int first = 0, second = 0;
  explicit operator bool() const { return first | second; }
};

// Between two blocks of inter macroblocks. Vectors of fields count like those of frames.
[[gnu::always_inline]] inline int strength(const SvacMacroblock& p, int p_block, const SvacMacroblock& q, int q_block) {
  const SVACDEC_MV_ENTRY a = p.motion[p_block], b = q.motion[q_block];
  // The unsigned cast tests both ends at once: -3 to 3 map to 0 to 6 and count as near, 4 gives 7,
  // and -4 wraps round to a huge number.
  const auto far = [](int difference) -> int { return static_cast<unsigned>(difference + 3) > 6; };
  const int moved = (a.ref != b.ref) | far(a.mv.x - b.mv.x) | far(a.mv.y - b.mv.y);
  return std::max(2 * ((p.cbp >> p_block | q.cbp >> q_block) & 1), moved);
}

// ACROSS leads from a block to the one beyond the edge: 1 for vertical edges, 2 for horizontal ones.
template <int ACROSS>
[[gnu::always_inline]] inline Strengths outer_edge(const SvacMacroblock* neighbour, const SvacMacroblock& mb) {
  // Blocks count 0 to 3 row by row. For a vertical edge ACROSS is 1 and kAlong 2, so the
  // neighbour's blocks 1 and 3 meet blocks 0 and 2 here.
  constexpr int kAlong = 3 - ACROSS;
  if (!neighbour) return {};
  if (neighbour->intra() || mb.intra()) return {3, 3};
  return {strength(*neighbour, ACROSS, mb, 0), strength(*neighbour, 3, mb, kAlong)};
}

template <int ACROSS>
[[gnu::always_inline]] inline Strengths inner_edge(const SvacMacroblock& mb) {
  constexpr int kAlong = 3 - ACROSS;
  if (mb.intra()) return {2, 2};
  if (mb.kind == kSvacSkipped) return {};
  return {strength(mb, 0, mb, ACROSS), strength(mb, kAlong, mb, 3)};
}

// Most macroblocks of a camera's picture: skipped, like the neighbour.
[[gnu::always_inline]] inline bool continues(const SvacMacroblock* neighbour, const SvacMacroblock& skipped) {
  return !neighbour || (neighbour->kind == kSvacSkipped && neighbour->motion[3].mv == skipped.motion[0].mv);
}

}  // namespace

// Seven index steps come off per extra bit: with two extra bits, a quantiser of 40 and no slice
// offset look up entry 26.
SvacDeblocker::Thresholds::Thresholds(const SvacSlice& slice, uint32_t extra_bits)
    : extra_bits_(static_cast<int>(extra_bits)),
      alpha_offset_(slice.alpha_offset - 7 * extra_bits_),
      beta_offset_(slice.beta_offset - 7 * extra_bits_) {}

inline const SvacEdgeThresholds& SvacDeblocker::Thresholds::between(int qp, int other_qp) {
  const int mean = (qp + other_qp + 1) >> 1;
  if (!known_[mean]) [[unlikely]] {
    known_[mean] = true;
    kept_[mean] = svac_edge_thresholds(mean + alpha_offset_, mean + beta_offset_, 8 + extra_bits_);
  }
  return kept_[mean];
}

// The kernels and the view are kept by reference, so both must outlive this object.
SvacDeblocker::SvacDeblocker(const SVACDEC_simd_funcs& kernels, const SvacSlice& slice)
    : kernels_(kernels),
      view_(slice.part->view),
      luma_(slice, slice.sequence->extra_luma_bits),
      chroma_(slice, slice.sequence->extra_chroma_bits) {}

void SvacDeblocker::filter_mb(const SvacMacroblock& mb, const SvacMacroblock* left, const SvacMacroblock* above,
                              uint8_t* luma, uint8_t* chroma) {
  const ptrdiff_t stride = view_.stride;
  const auto direction = [&](const SvacMacroblock* neighbour, Strengths outer, Strengths inner, ptrdiff_t across,
                             SVACDEC_simd_funcs::Edge luma_edge, SVACDEC_simd_funcs::Edge chroma_edge) {
    // A missing neighbour comes with strengths of 0, so it is not dereferenced here.
    if (outer) {
      luma_edge(luma, stride, luma_.between(mb.qp, neighbour->qp), outer.first, outer.second);
      chroma_edge(chroma, stride, chroma_.between(mb.qp_chroma, neighbour->qp_chroma), outer.first, outer.second);
    }
    if (!inner) return;
    const SvacEdgeThresholds& limits = luma_.between(mb.qp, mb.qp);
    // Luma's inner edges lie at 8, or at 4, 8 and 12 with 4x4 intra blocks; chroma has just its
    // outer edges filtered.
    const int step = mb.kind == kSvacIntra4x4 ? 4 : 8;
    for (int at = step; at < 16; at += step) luma_edge(luma + at * across, stride, limits, inner.first, inner.second);
  };
  direction(left, outer_edge<1>(left, mb), inner_edge<1>(mb), 1, kernels_.filter_lv, kernels_.filter_cv);
  direction(above, outer_edge<2>(above, mb), inner_edge<2>(mb), stride, kernels_.filter_lh, kernels_.filter_ch);
}

void SvacDeblocker::filter_row(const SvacMacroblock* row, const SvacMacroblock* row_above, uint64_t stamp, int mb_y,
                               int first_x, int end_x) {
  uint8_t *luma = view_.luma + 16 * mb_y * view_.stride, *chroma = view_.chroma + 8 * mb_y * view_.stride;
  for (int x = first_x; x < end_x; ++x) {
    const SvacMacroblock& mb = row[x];
    if (mb.stamp != stamp) continue;
    const SvacMacroblock* left = row[x - 1].stamp == stamp ? &row[x - 1] : nullptr;
    // Stamps go up by one per row of a slice, so the macroblock above must hold the one before.
    // With another value it isn't part of this slice, and the edge is left alone.
    const SvacMacroblock* above = row_above[x].stamp == stamp - 1 ? &row_above[x] : nullptr;
    if (mb.kind == kSvacSkipped && continues(left, mb) && continues(above, mb)) continue;
    filter_mb(mb, left, above, luma + 16 * x, chroma + 16 * x);
  }
}
