/*
 * Builds the inter-predicted samples of a block from one or two reference pictures.
 * HEVCDEC_predict_inter waits until the reference rows it needs are reported, gathers a Prediction
 * per list in use, and sends luma, then chroma, through predict_from_one or predict_from_two.
 * These let Displaced split the vector into whole and fractional parts, choose between reading the
 * picture and a padded copy, and pick the kernel. The edge and intermediate buffers belong to the
 * thread's local context and are reused from plane to plane, so one plane must be finished before
 * the next begins.
 */
#include <algorithm>

#include "codecs/hevc/hevc_decoder.h"

// Motion compensation: which kernels make the samples of a prediction block, and from where.

namespace {

// One list's share of a prediction.
struct Prediction {
  const HEVCDEC_PICTURE* picture;
  HevcMv mv;
  const HevcWeights* weights;
};

struct Source {
  const uint8_t* samples;
  ptrdiff_t stride;
};

// Where a vector points in the luma plane, or in both chroma planes.
template <bool CHROMA>
class Displaced {
 public:
  // block: in the plane's samples.
  [[gnu::always_inline]] Displaced(const HEVCDEC_CONTEXT& ctx, const HevcBlock& block, HevcMv mv)
      : mx(mv.x & kFractionMask),
        my(mv.y & kFractionMask),
        ctx_(ctx),
        block_{block.x + (mv.x >> kFractionBits), block.y + (mv.y >> kFractionBits), block.width, block.height} {
    // Negative if the block and its filter taps leave the plane: or-ing the two distances keeps
    // the sign bit of either. An 8-tap filter needs 3 samples before and 4 behind, hence the extra
    // 1 with a fraction. Start 100, length 8 and limit 112 give 112 - 100 - 8 - 3 - 1 = 0, which
    // is just inside; a start of 2 gives 2 - 3 = -1, outside.
    const auto inside = [](int start, int length, int limit, int fraction) {
      const int margin = fraction ? kBefore : 0;
      return (start - margin) | (limit - start - length - margin - (fraction != 0));
    };
    inside_ = (inside(block_.x, block.width, ctx.sps.width >> CHROMA, mx) |
               inside(block_.y, block.height, ctx.sps.height >> CHROMA, my)) >= 0;
  }

  bool Whole() const { return (mx | my) == 0; }

  // Yields the block's first sample in the reference. If the taps would leave the plane, the block
  // with its full margin is first built in room, and the result points past kBefore rows and
  // samples, so that a kernel can still read backwards. That result holds until room is used
  // again.
  [[gnu::always_inline]] Source In(const HEVCDEC_PICTURE& picture, int c, HevcEdgeBlock* room) const {
    if (inside_) [[likely]]
      return {ctx_.Samples(picture, c, block_.x, block_.y), ctx_.linesize[CHROMA]};
    ctx_.kernels.videodsp.emulated_edge_mc(room->bytes, kHevcEdgeStride, picture.data[c], ctx_.linesize[CHROMA],
                                           block_.width + kTaps - 1, block_.height + kTaps - 1, block_.x - kBefore,
                                           block_.y - kBefore, ctx_.sps.width >> CHROMA, ctx_.sps.height >> CHROMA);
    // The shift by sample_shift turns samples into bytes; the stride is in bytes already.
    return {room->bytes + kBefore * kHevcEdgeStride + (kBefore << ctx_.sps.sample_shift), kHevcEdgeStride};
  }

  template <class Kernel>
  Kernel Pick(const Kernel (&luma)[kHevcWidthCount][2][2], const Kernel (&chroma)[kHevcWidthCount][2][2]) const {
    // The tables go by width, then vertical fraction, then horizontal fraction.
    return (CHROMA ? chroma : luma)[hevc_pel_weight[static_cast<size_t>(block_.width)]][my != 0][mx != 0];
  }

  // Into an intermediate block.
  void Interpolate(HEVCDEC_LOCAL_CONTEXT& lc, const HEVCDEC_PICTURE& picture, int c, int16_t* values) const {
    // Uses the first edge block, so a Source that must outlive this call has to lie in the second.
    const Source source = In(picture, c, lc.edge_block_buffer);
    Pick(ctx_.kernels.dsp.put_hevc_qpel, ctx_.kernels.dsp.put_hevc_epel)(values, source.samples, source.stride,
                                                                         block_.width, block_.height, mx, my);
  }

  const int mx;
  const int my;

 private:
  // Vectors are in quarters of a luma sample, which are eighths of a sample in the half-size
  // chroma planes. The arithmetic shift rounds down and the mask keeps the rest positive: a luma
  // mv of -5 becomes -2 whole samples and 3 quarters.
  static constexpr int kFractionBits = CHROMA ? 3 : 2;
  static constexpr int kFractionMask = (1 << kFractionBits) - 1;
  static constexpr int kTaps = CHROMA ? 4 : 8;
  static constexpr int kBefore = kTaps / 2 - 1;

  const HEVCDEC_CONTEXT& ctx_;
  const HevcBlock block_;
  bool inside_;
};

template <bool CHROMA>
void predict_from_one(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, const Prediction& from) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const HEVCDEC_dsp_table& dsp = ctx.kernels.dsp;
  const Displaced<CHROMA> at(ctx, block, from.mv);
  const ptrdiff_t stride = ctx.linesize[CHROMA];
  // Runs over plane 0 for luma, and over planes 1 and 2 for chroma.
  for (int c = CHROMA; c <= 2 * CHROMA; ++c) {
    uint8_t* dst = ctx.Samples(c, block.x, block.y);
    // Explicit weights are applied to the intermediate values, before rounding to samples; without
    // them the kernel writes to the picture directly.
    if (from.weights->differs[CHROMA]) {
      at.Interpolate(lc, *from.picture, c, lc.pred[0].values);
      dsp.weighted_pred[hevc_pel_weight[static_cast<size_t>(block.width)]](
          ctx.sh.log2_weight_denom[CHROMA], from.weights->weight[c], from.weights->offset[c], dst, stride,
          lc.pred[0].values, block.width, block.height);
    } else {
      const Source source = at.In(*from.picture, c, lc.edge_block_buffer);
      at.Pick(dsp.put_hevc_qpel_uni, dsp.put_hevc_epel_uni)(dst, stride, source.samples, source.stride, block.width,
                                                            block.height, at.mx, at.my);
    }
  }
}

template <bool CHROMA>
void predict_from_two(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, const Prediction (&from)[2]) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const HEVCDEC_dsp_table& dsp = ctx.kernels.dsp;
  const Displaced<CHROMA> at[2] = {{ctx, block, from[0].mv}, {ctx, block, from[1].mv}};
  const ptrdiff_t stride = ctx.linesize[CHROMA];
  const int width_index = hevc_pel_weight[static_cast<size_t>(block.width)];
  const HevcWeights& w0 = *from[0].weights;
  const HevcWeights& w1 = *from[1].weights;
  for (int c = CHROMA; c <= 2 * CHROMA; ++c) {
    uint8_t* dst = ctx.Samples(c, block.x, block.y);
    // One list with weights is enough to send both through the weighted kernel, as it combines the
    // two in a single step.
    if (w0.differs[CHROMA] || w1.differs[CHROMA]) {
      for (int i = 0; i < 2; ++i) at[i].Interpolate(lc, *from[i].picture, c, lc.pred[i].values);
      dsp.weighted_pred_avg[width_index](ctx.sh.log2_weight_denom[CHROMA], w0.weight[c], w1.weight[c], w0.offset[c],
                                         w1.offset[c], dst, stride, lc.pred[0].values, lc.pred[1].values, block.width,
                                         block.height);
      continue;
    }
    // Kept in the second edge block, because Interpolate below may overwrite the first while this
    // source is still to be read.
    const Source second = at[1].In(*from[1].picture, c, &lc.edge_block_buffer[1]);
    if (at[0].Whole() && at[1].Whole()) {
      const Source first = at[0].In(*from[0].picture, c, &lc.edge_block_buffer[0]);
      dsp.put_pixels_avg[width_index](dst, stride, first.samples, first.stride, second.samples, second.stride,
                                      block.width, block.height);
    } else {
      at[0].Interpolate(lc, *from[0].picture, c, lc.pred[0].values);
      at[1].Pick(dsp.put_hevc_qpel_bi, dsp.put_hevc_epel_bi)(dst, stride, second.samples, second.stride, block.width,
                                                             block.height, at[1].mx, at[1].my, lc.pred[0].values);
    }
  }
}

// The average of a prediction with itself.
bool twice_the_same(const Prediction (&from)[2]) {
  // Equal weights would not be enough: explicit ones can differ between the lists even for the
  // same picture, so both planes of both lists must be without them.
  const auto plain = [](const Prediction& one) { return !one.weights->differs[0] && !one.weights->differs[1]; };
  return from[0].picture == from[1].picture && from[0].mv == from[1].mv && plain(from[0]) && plain(from[1]);
}

}  // namespace

void HEVCDEC_predict_inter(HEVCDEC_LOCAL_CONTEXT& lc, const HevcBlock& block, const HevcMotion& motion) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  Prediction from[2] = {};
  int count = 0;
  for (int list = 0; list < 2; ++list) {
    if (!motion.Uses(list)) continue;
    HEVCDEC_PICTURE* picture = ctx.ref_pic_list[list][motion.ref_idx[list]].picture;
    // The luma rows that must be ready: down to the block's displaced bottom, and 4 more for the
    // filter. With y 64, height 16 and a vertical vector of 10 that is 64 + 16 + 2 + 4 = 86. A
    // vector far above the picture still reads its repeated top row, so the wait is for 2 rows at
    // least.
    const int rows = block.y + block.height + (motion.mv[list].y >> 2) + 4;
    // On failure the block stays unwritten and the caller learns of it through lc.failed.
    if (!HEVCDEC_thread_await_progress(picture, std::max(rows, 2))) {
      lc.failed = true;
      return;
    }
    // Filled without gaps, so from[0] is valid even if the block uses list 1 alone.
    from[count++] = {picture, motion.mv[list], &ctx.sh.weights[list][motion.ref_idx[list]]};
  }
  const HevcBlock chroma = {block.x >> 1, block.y >> 1, block.width >> 1, block.height >> 1};
  if (count == 1 || twice_the_same(from)) {
    predict_from_one<false>(lc, block, from[0]);
    predict_from_one<true>(lc, chroma, from[0]);
  } else {
    predict_from_two<false>(lc, block, from);
    predict_from_two<true>(lc, chroma, from);
  }
}
