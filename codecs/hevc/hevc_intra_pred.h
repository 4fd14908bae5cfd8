/*
 * Holds intra prediction as templates over depth, block size and a Form that brings the inner
 * loops, so that different instruction sets share one flow of control. hevc_fill_intra_with enters
 * the four block sizes into a table. hevc_intra_pred works on references in local buffers, taken
 * from the picture before the block is written, and leaves its edge corrections to the end. The
 * unnamed namespace gives each including source its own instances.
 */
#pragma once

#include <cstring>

#include "codecs/hevc/hevc_kernels_forms.h"
#include "codecs/hevc/hevc_kernels_tables.h"

// The course of intra prediction, the same for every form: references are gathered, substituted and smoothed, and one
// of three predictors fills the block.

namespace {

// The corner at [-1] and 2N references. Before them is room for projected ones, behind them for whole vectors.
template <int DEPTH, int N>
struct HevcReferences {
  // Projection writes down to index -N - 1, which is -17 for N = 16 and would not fit into 16
  // samples. Multiples of 16 also keep at() aligned.
  static constexpr int kBefore = N < 16 ? 16 : N + 16;
  alignas(16) HevcSample<DEPTH> room[kBefore + 2 * N + 16];
  HevcSample<DEPTH>* at() { return room + kBefore; }
};

// The standard's scan from the bottom of the left column to the end of the top row, in which a missing sample takes the
// value of the one before.
template <int DEPTH, int N>
void hevc_gather_references(const HevcSample<DEPTH>* block, ptrdiff_t stride, HevcNeighbours usable,
                            HevcSample<DEPTH>* __restrict top, HevcSample<DEPTH>* __restrict left) {
  // One bit stands for 4 samples, bit 0 being nearest the corner, so N / 2 bits cover the 2N
  // references of a side.
  constexpr int kGroups = N / 2;
  const unsigned left_groups = usable.left & ((1u << kGroups) - 1), top_groups = usable.top & ((1u << kGroups) - 1);
  // With no neighbour at all, every reference gets the middle value, 128 at 8 bits.
  HevcSample<DEPTH> last = 1 << (DEPTH - 1);
  if (left_groups) {
    // The scan's first usable sample also fills what lies before it. For N = 8 and left groups
    // 0b0011 the highest bit is 1, so row 7 supplies rows 8 to 15.
    last = block[(4 * (31 - __builtin_clz(left_groups)) + 3) * stride - 1];
  } else if (usable.corner) {
    last = block[-stride - 1];
  } else if (top_groups) {
    last = block[-stride + 4 * __builtin_ctz(top_groups)];
  }
  for (int group = kGroups - 1; group >= 0; --group) {
    if (left_groups >> group & 1) {
      for (int y = 4 * group + 3; y >= 4 * group; --y) left[y] = last = block[y * stride - 1];
    } else {
      for (int i = 0; i < 4; ++i) left[4 * group + i] = last;
    }
  }
  // Without a corner, last still holds left[0], the sample before it in the scan.
  if (usable.corner) last = block[-stride - 1];
  left[-1] = top[-1] = last;
  for (int group = 0; group < kGroups; ++group) {
    if (top_groups >> group & 1) {
      std::memcpy(top + 4 * group, block - stride + 4 * group, 4 * sizeof last);
      last = block[-stride + 4 * group + 3];
    } else {
      for (int i = 0; i < 4; ++i) top[4 * group + i] = last;
    }
  }
}

template <int N>
HEVC_INLINE bool hevc_smooths(int mode) {
  // The distance from mode 10 or 26 must exceed this: for N = 16, mode 11 is left alone and mode
  // 12 smoothed. Mode 0 counts as 10 away and so passes for sizes above 4.
  constexpr int kNearAxis = N == 8 ? 7 : N == 16 ? 1 : 0;
  const int from_axis = __builtin_abs(mode < 18 ? mode - 10 : mode - 26);
  return N > 4 && mode != 1 && from_axis > kNearAxis;
}

template <int DEPTH>
HEVC_INLINE bool hevc_is_ramp(const HevcSample<DEPTH>* side) {
  // Compares the middle with the mean of the ends. At 8 bits the limit is 8: ends 100 and 160 with
  // middle 128 give 260 - 256 = 4, a ramp. The indices fit N = 32 alone.
  return __builtin_abs(side[-1] + side[63] - 2 * side[31]) < 1 << (DEPTH - 5);
}

template <class Sample>
HEVC_INLINE void hevc_make_ramp(Sample* side) {
  // Both ends are read before the loop overwrites the side. At 10 bits the sum peaks at 64 * 1023
  // + 32 = 65504, which still fits 16 bits.
  const int first = side[-1], last = side[63];
  for (uint16_t i = 0; i < 64; ++i) {
    side[i] = static_cast<Sample>(static_cast<uint16_t>((63 - i) * first + (i + 1) * last + 32) >> 6);
  }
}

// Steep negative angles reach past the corner; the other side is projected there.
template <int N, class Sample>
HEVC_INLINE void hevc_project_references(Sample* main, const Sample* side, int mode) {
  const int last = N * intra_pred_angle[mode - 2] >> 5;
  // Down to -1 the corner suffices. Leaving here also keeps modes below 11 from indexing inv_angle
  // with a negative number.
  if (last >= -1) return;
  const int inverse = inv_angle[mode - 11];
  // Both factors are negative, so the index is not: with an inverse of -256, x = -1 gives (256 +
  // 128 >> 8) - 1 = 0, and side[0] lands next to the corner.
  for (int x = last; x < 0; ++x) main[x - 1] = side[((x * inverse + 128) >> 8) - 1];
}

// Form: gather, smooth, pred_planar, pred_dc and pred_angular for one depth and size.
template <int DEPTH, int N, class Form>
void hevc_intra_pred(uint8_t* dst, ptrdiff_t byte_stride, int mode, HevcNeighbours neighbours, unsigned flags) {
  using Sample = HevcSample<DEPTH>;
  Sample* block = hevc_samples<DEPTH>(dst);
  const ptrdiff_t stride = byte_stride >> (DEPTH > 8);
  HevcReferences<DEPTH, N> raw_top, raw_left, filtered_top, filtered_left;
  Sample* top = raw_top.at();
  Sample* left = raw_left.at();
  Form::gather(block, stride, neighbours, top, left);

  const bool luma = flags & kHevcIntraLuma;
  if (luma && hevc_smooths<N>(mode)) {
    if (N == 32 && (flags & kHevcIntraStrongSmoothing) && hevc_is_ramp<DEPTH>(top) && hevc_is_ramp<DEPTH>(left)) {
      hevc_make_ramp(top);
      hevc_make_ramp(left);
    } else {
      // Computed from the raw references, since smooth neither writes the corner nor works in
      // place.
      const auto corner = static_cast<Sample>((left[0] + 2 * top[-1] + top[0] + 2) >> 2);
      Form::smooth(filtered_top.at(), top);
      Form::smooth(filtered_left.at(), left);
      top = filtered_top.at();
      left = filtered_left.at();
      top[-1] = left[-1] = corner;
    }
  }

  const bool blends_edges = luma && N < 32;
  if (mode == 0) return Form::pred_planar(block, stride, top, left);
  if (mode == 1) {
    const int dc = Form::pred_dc(block, stride, top, left);
    if (!blends_edges) return;
    for (int x = 0; x < N; ++x) block[x] = static_cast<Sample>((top[x] + 3 * dc + 2) >> 2);
    for (int y = 1; y < N; ++y) block[y * stride] = static_cast<Sample>((left[y] + 3 * dc + 2) >> 2);
    // Comes last, because the loop over the top row has already written this sample.
    block[0] = static_cast<Sample>((left[0] + 2 * dc + top[0] + 2) >> 2);
    return;
  }

  const bool vertical = mode >= 18;
  Sample* main = vertical ? top : left;
  const Sample* side = vertical ? left : top;
  const int angle = intra_pred_angle[mode - 2];
  hevc_project_references<N>(main, side, mode);
  Form::pred_angular(block, stride, main, angle, vertical);
  if (angle == 0 && blends_edges) {
    const ptrdiff_t step = vertical ? stride : 1;
    // The gradient can leave the sample range, hence the clip: 250 + ((200 - 100) >> 1) is 300,
    // stored as 255 at 8 bits.
    for (int i = 0; i < N; ++i) block[i * step] = hevc_clip_sample<DEPTH>(main[0] + ((side[i] - side[-1]) >> 1));
  }
}

template <int DEPTH, template <int, int> class Form>
void hevc_fill_intra_with(HEVCDEC_pred_table& table) {
  table = {{hevc_intra_pred<DEPTH, 4, Form<DEPTH, 4>>, hevc_intra_pred<DEPTH, 8, Form<DEPTH, 8>>,
            hevc_intra_pred<DEPTH, 16, Form<DEPTH, 16>>, hevc_intra_pred<DEPTH, 32, Form<DEPTH, 32>>}};
}

}  // namespace
