/*
 * Reads the sample adaptive offsets of each CTB while it is parsed, and later applies them to the
 * picture a stripe of rows at a time. Filtering is in place although an edge offset compares
 * unchanged neighbours, so Stripe keeps what it is about to overwrite: ctx_.sao_lines carries the
 * last row of one stripe to the next, and the two buffers of ctx_.sao_source hold the CTB being
 * changed and the one after it. Stripes therefore have to come from top to bottom, one at a time,
 * and the row below a stripe must be ready when it is filtered.
 */
#include <algorithm>
#include <cstring>

#include "codecs/hevc/hevc_decoder.h"

// Sample adaptive offset: its syntax, and its application in place.

namespace {

void read_offsets(CabacReader& reader, HEVCDEC_SAO_PARAMS* sao, int c, int bit_depth) {
  // Entry 0 is left at 0; it serves the edge samples that fit no category.
  const std::span offsets = std::span(sao->offset_val[c]).subspan<1>();
  // The largest magnitude is 7 at 8 bits and 31 at 10.
  for (int16_t& offset : offsets) offset = static_cast<int16_t>(hevc_bypass_unary(reader, (1 << (bit_depth - 5)) - 1));
  if (sao->type_idx[c] == kHevcSaoBand) {
    // Signs follow after all four magnitudes, and an offset of 0 has none.
    for (int16_t& offset : offsets)
      if (offset) offset = static_cast<int16_t>(reader.Signed(offset));
    sao->band_position[c] = static_cast<uint8_t>(reader.Bypass(5));
  } else {
    // Edge offsets carry no signs: the first two raise a sample and the last two lower it.
    // Magnitudes 3, 1, 2, 4 become 3, 1, -2, -4.
    for (int16_t& offset : offsets.subspan<2>()) offset = static_cast<int16_t>(-offset);
    // Cr reads its own offsets but shares the class of Cb, which must have been read before.
    sao->eo_class[c] = c == 2 ? sao->eo_class[1] : static_cast<uint8_t>(reader.Bypass(2));
  }
}

// Some rows of one component, across a row of CTBs. Sizes and positions are in the component's samples.
class Stripe {
 public:
  // from and to are luma rows counted from the top of the CTB row, with to excluded.
  Stripe(HEVCDEC_CONTEXT* ctx, int c, int ctb_row, int from, int to)
      : ctx_(*ctx),
        c_(c),
        half_(c > 0),
        ctb_row_(ctb_row),
        row_(ctx->ctbs + ctb_row * ctx->sps.ctb_width),
        size_(1 << (ctx->sps.log2_ctb_size - half_)),
        from_(from >> half_),
        height_((to - from) >> half_),
        y_(ctb_row * size_ + from_),
        stride_(ctx->linesize[half_]),
        at_bottom_(y_ + height_ == ctx->sps.height >> half_) {}

  // Each CTB's source is copied before the one to its left is changed, and the last row before any is.
  void Filter() {
    uint8_t** lines = ctx_.sao_lines[c_];
    // Saved even if no CTB here changes, because the stripe below may need it.
    std::memcpy(lines[1], ctx_.Samples(c_, 0, y_ + height_ - 1), Bytes(ctx_.sps.width >> half_));
    const int columns = ctx_.sps.ctb_width;
    // One turn more than there are columns, so that the last CTB is applied too. A copy reaches
    // one sample into the CTB on its left, which is why that one has to wait until the copy is
    // made.
    for (int i = 0; i <= columns; ++i) {
      // A band offset looks at no neighbours and needs no copy, unless some blocks have to be put
      // back afterwards.
      if (i < columns && Changes(i) && (row_[i].sao.type_idx[c_] == kHevcSaoEdge || row_[i].unfiltered)) Copy(i);
      if (i > 0 && Changes(i - 1)) Apply(i - 1);
    }
    // The row saved above becomes the one that the next stripe finds above itself.
    std::swap(lines[0], lines[1]);
  }

 private:
  bool Changes(int column) const {
    // The four 16-bit offsets are read as one word. If all are 0, the CTB would come out unchanged
    // and is skipped.
    uint64_t offsets;
    std::memcpy(&offsets, &row_[column].sao.offset_val[c_][1], sizeof(offsets));
    return offsets != 0;
  }
  size_t Bytes(int samples) const { return static_cast<size_t>(samples << ctx_.sps.sample_shift); }
  int Width(int column) const { return std::min(size_, (ctx_.sps.width >> half_) - column * size_); }
  // Neighbouring columns differ in their lowest bit and so use different buffers. The row and the
  // sample skipped make room for the neighbours above and to the left.
  uint8_t* Source(int column) const { return ctx_.sao_source[column & 1].bytes + HevcSaoSource::kStride + Bytes(1); }

  // In pieces of 16 bytes, for which planes and lines have room at both ends.
  void Copy(int column) const {
    // One sample more on each side than the CTB is wide.
    const size_t bytes = Bytes(Width(column) + 2);
    const auto copy_row = [bytes](uint8_t* to, const uint8_t* from) {
      for (size_t at = 0; at < HevcSaoSource::kStride; at += 16) {
        std::memcpy(to + at, from + at, 16);
        if (at + 16 >= bytes) break;
      }
    };
    uint8_t* to = Source(column) - Bytes(1);
    const uint8_t* from = ctx_.Samples(c_, column * size_, y_) - Bytes(1);
    // In the picture this row may have been changed by the stripe above, so it comes from the
    // saved line.
    copy_row(to - HevcSaoSource::kStride, ctx_.sao_lines[c_][0] + Bytes(column * size_) - Bytes(1));
    const ptrdiff_t stride = stride_;
    // The row below is copied too, except at the bottom of the picture, where there is none.
    for (int rows = height_ + !at_bottom_; rows > 0; --rows, to += HevcSaoSource::kStride, from += stride)
      copy_row(to, from);
  }

  unsigned Closed(int column) const {
    static constexpr struct {
      int x;
      int y;
      HevcSaoClosed flag;
    } kAround[] = {{-1, 0, kHevcSaoLeft},      {1, 0, kHevcSaoRight},       {0, -1, kHevcSaoAbove},
                   {0, 1, kHevcSaoBelow},      {-1, -1, kHevcSaoAboveLeft}, {1, -1, kHevcSaoAboveRight},
                   {1, 1, kHevcSaoBelowRight}, {-1, 1, kHevcSaoBelowLeft}};
    const int columns = ctx_.sps.ctb_width;
    // The rows above and below may be the CTB's own.
    const int ctb_rows[3] = {from_ == 0 ? -1 : 0, 0, from_ + height_ == size_ || at_bottom_ ? 1 : 0};
    // A neighbour that can't be used still has bytes in the copy. The filter runs over them, and
    // these flags tell it which samples to take back.
    unsigned closed = 0;
    for (const auto& step : kAround) {
      const int x = column + step.x;
      // Stays 0 when the stripe begins or ends inside the CTB, so such a neighbour is looked for
      // in the same CTB row.
      const int down = ctb_rows[step.y + 1];
      // Has to be known before row_ is indexed with the neighbour's place below.
      const bool inside = x >= 0 && x < columns && ctb_row_ + down >= 0 && ctb_row_ + down < ctx_.sps.ctb_height;
      if (!inside || !hevc_filters_across(ctx_.pps, row_[column], row_[down * columns + x])) closed |= step.flag;
    }
    return closed;
  }

  void Apply(int column) const {
    const HEVCDEC_dsp_table& dsp = ctx_.kernels.dsp;
    const HEVCDEC_SAO_PARAMS& sao = row_[column].sao;
    uint8_t* dst = ctx_.Samples(c_, column * size_, y_);
    if (sao.type_idx[c_] == kHevcSaoBand) {
      // Source and destination are the same, which works because each sample is changed by its own
      // value alone.
      dsp.sao_band_filter(dst, stride_, dst, stride_, sao.offset_val[c_], sao.band_position[c_], Width(column),
                          height_);
    } else {
      dsp.sao_edge_filter(dst, stride_, Source(column), HevcSaoSource::kStride, sao.offset_val[c_], sao.eo_class[c_],
                          Width(column), height_, Closed(column));
    }
    // After the filter, as it undoes the result for single blocks.
    if (row_[column].unfiltered) Restore(column, dst);
  }

  void Restore(int column, uint8_t* dst) const {
    const int block = 8 >> half_;
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < size_; x += block) {
        // The map has eight bits to a row, one for each 8 x 8 luma samples. In chroma a block is 4
        // samples wide, so row 5, column 8 looks at bit 5 / 4 * 8 + 8 / 4 = 10.
        if (!(row_[column].unfiltered >> ((from_ + y) / block * 8 + x / block) & 1)) continue;
        std::memcpy(dst + y * stride_ + Bytes(x), Source(column) + y * HevcSaoSource::kStride + Bytes(x), Bytes(block));
      }
    }
  }

  // Members are initialised in this order and the later ones are computed from the earlier, so the
  // order has to stay.
  HEVCDEC_CONTEXT& ctx_;
  const int c_;
  const int half_;
  const int ctb_row_;
  const HevcCtb* const row_;
  const int size_;
  const int from_;
  const int height_;
  const int y_;
  const ptrdiff_t stride_;
  const bool at_bottom_;
};

}  // namespace

// The offsets of a component that has none are 0.
void HEVCDEC_sao_param(HEVCDEC_LOCAL_CONTEXT& lc, unsigned available) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const bool* enabled = ctx.sh.slice_sample_adaptive_offset_flag;
  // Cleared before anything is read, so an early return leaves all components without offsets.
  HEVCDEC_SAO_PARAMS& sao = lc.ctb->sao = {};
  if (!enabled[0] && !enabled[1]) return;
  CabacReader reader(lc.cabac);
  // Left is asked before above. The second value is the distance back in the array of CTBs.
  for (const auto& [side, offset] : {std::pair(kHevcLeft, 1), std::pair(kHevcAbove, ctx.sps.ctb_width)}) {
    if ((available & side) && reader.Decision(kHevcSaoMergeFlag)) {
      // A merge takes over all three components, and nothing more is read for this CTB.
      sao = lc.ctb[-offset].sao;
      return;
    }
  }
  for (int c = 0; c < 3; ++c) {
    // Cr has no type of its own in the stream, so Cb has to be handled first.
    if (c == 2) {
      sao.type_idx[2] = sao.type_idx[1];
    } else if (enabled[c] && reader.Decision(kHevcSaoTypeIdx)) {
      sao.type_idx[c] = reader.Bypass() ? kHevcSaoEdge : kHevcSaoBand;
    }
    if (sao.type_idx[c] != kHevcSaoOff) read_offsets(reader, &sao, c, ctx.sps.bit_depth);
  }
}

// The components run one after another because they share the copies in sao_source.
void HEVCDEC_sao_filter(HEVCDEC_CONTEXT* ctx, int ctb_row, int from, int to) {
  for (int c = 0; c < 3; ++c) Stripe(ctx, c, ctb_row, from, to).Filter();
}
