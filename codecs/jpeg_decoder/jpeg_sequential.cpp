/*
 * Decodes a sequential scan MCU by MCU. The constructor lays out a slot for each block of an MCU;
 * then each call of Decode reads these blocks, multiplies the levels by their quantisers on the
 * way, and puts the result into the planes. JPGDEC_walk_mcus drives this and is given Restart to
 * reset the DC predictors. If the context asks for it, the parities of the levels in 4:2:0
 * pictures without restart intervals also yield a watermark byte per MCU.
 */
#include <algorithm>

#include "codecs/jpeg_decoder/jpeg_context.h"
#include "codecs/support/watermark.h"

namespace {

constexpr int kMostBlocks = 12;  // three components of 2x2

// A block's place in every MCU of a scan.
struct Slot {
  int k;  // of its component in the scan
  int c;
  uint32_t column, row;
  const JPGDEC_HUFF_TBL* dc;
  const JPGDEC_HUFF_TBL* ac;
  const uint16_t* quant;
};

// With MARKED, a bit of parities is set for each zigzag position whose level is odd.
template <bool MARKED>
[[gnu::always_inline]] inline bool decode_block(JPGDEC_BITSTREAM& bs, const Slot& slot, uint32_t& dc_pred,
                                                int16_t* block, uint64_t& parities) {
  const uint16_t* const quant = slot.quant;
  const JPGDEC_HUFF_TBL& ac = *slot.ac;
  int32_t difference;
  if (!JPGDEC_decode_dc(bs, *slot.dc, &difference)) return false;
  dc_pred += static_cast<uint32_t>(difference * quant[0]);
  block[0] = static_cast<int16_t>(dc_pred);
  for (size_t position = 0;;) {
    // The code is in the window already, and its symbol needn't wait for the bits behind it.
    const JpegSymbol symbol = JPGDEC_decode_huff(bs.Window(), ac);
    bs.Fill();
    // Taken before Skip, so the code still leads this window, and the shift by its length further
    // down brings the value's bits to the front.
    const uint64_t window = bs.Window();
    bs.Skip(symbol.total);
    position += symbol.run + 1u;
    if (symbol.size == 0) {
      if (symbol.run == 0) return symbol.length != 0;
      // A run of 16 zeros needs a coefficient behind it. From position 40 it leads to 56, which is
      // fine, but from 47 to 63, where none would fit.
      if (position >= 63) return false;
      continue;
    }
    if (position > 63) return false;
    const int32_t level = JPGDEC_extend(window << symbol.length, symbol.size);
    const size_t at = JPGDEC_ZIGZAG_TBL[position];
    block[at] = static_cast<int16_t>(level * quant[at]);
    if (MARKED) parities |= static_cast<uint64_t>(level & 1) << position;
    // A block that is filled to its end has no end-of-block code.
    if (position == 63) return true;
  }
}

class SequentialScan {
 public:
  SequentialScan(JPGDEC_CTX* ctx, const JpegScan& scan)
      : ctx_(ctx),
        scan_(scan),
        collects_(ctx->wm_enable && ctx->frame.sampling.code == kJpegSampling420 && ctx->restart_interval == 0) {
    for (int k = 0; k < scan.count; ++k) {
      const int c = scan.scan_comp[k];
      const JpegPlane& plane = ctx->planes[c];
      for (uint32_t b = 0; b < scan.scan_h[k] * scan.scan_v[k]; ++b) {
        slots_[count_++] = {k,
                            c,
                            b % scan.scan_h[k],
                            b / scan.scan_h[k],
                            scan.scan_dc_tbl[k],
                            scan.scan_ac_tbl[k],
                            ctx->quant_tbl[ctx->frame.comp_qt[c]]};
      }
      // Counts the MCUs that fit wholly into the plane, and keeps the smallest count of all
      // components. A plane 100 wide, with two blocks abreast and no shift, gives 100 / 16 = 6;
      // what lies further right goes through JPGDEC_put_block.
      whole_columns_ = std::min(whole_columns_, plane.width / (8 * scan.scan_h[k] >> plane.h_shift));
      whole_rows_ = std::min(whole_rows_, plane.height / (8 * scan.scan_v[k] >> plane.v_shift));
    }
    Restart();
  }

  void Restart() { std::ranges::fill(dc_pred_, kJpegMidGrey); }

  bool Decode(JPGDEC_BITSTREAM& bs, uint32_t x, uint32_t y) {
    uint64_t parities[kMostBlocks] = {};
    // Once the record is closed, the parities stay 0, but CollectWatermark still runs for every
    // MCU.
    if (!(IsRecordOpen() ? DecodeBlocks<true>(bs, parities) : DecodeBlocks<false>(bs, parities))) return false;
    if (collects_) CollectWatermark(parities);
    Put(x, y);
    return true;
  }

 private:
  template <bool MARKED>
  [[gnu::noinline]] bool DecodeBlocks(JPGDEC_BITSTREAM& reader, uint64_t* parities) {
    // A local copy can stay in registers while the blocks are written. The caller's reader moves
    // on only if all blocks could be decoded.
    JPGDEC_BITSTREAM bs = reader;
    for (int b = 0; b < count_; ++b) {
      if (!decode_block<MARKED>(bs, slots_[b], dc_pred_[slots_[b].k], blocks_[b], parities[b])) return false;
    }
    reader = bs;
    return true;
  }

  // Nobody reads the bytes behind a record's end, or those of a record that can't be.
  bool IsRecordOpen() const {
    return collects_ && (ctx_->wm_len < watermark::kHead || ctx_->wm_len < JPGDEC_announced_watermark(ctx_));
  }

  // Each pair of the first four blocks holds four bits in its first 15 AC levels: eight of the one, seven of the other.
  void CollectWatermark(const uint64_t* parities) {
    // Positions 1 to 8 of the first block become bits 1 to 8, and positions 1 to 7 of the second
    // become bits 9 to 15.
    const auto nibble = [](const uint64_t* pair) {
      return watermark::syndrome(static_cast<uint32_t>((pair[0] & 0x1FE) | (pair[1] & 0xFE) << 8));
    };
    // Asked before the byte is added: filling the last place is no overflow yet, but one byte more
    // is.
    ctx_->wm_overflow |= ctx_->wm_len == kJpegWatermarkBytes;
    watermark::collect(ctx_->wm_buf, kJpegWatermarkBytes, &ctx_->wm_len,
                       static_cast<uint8_t>(nibble(parities) | nibble(parities + 2) << 4));
  }

  void Put(uint32_t x, uint32_t y) {
    const bool inside = x < whole_columns_ && y < whole_rows_;
    const auto column = [&](const Slot& slot) { return x * scan_.scan_h[slot.k] + slot.column; };
    const auto row = [&](const Slot& slot) { return y * scan_.scan_v[slot.k] + slot.row; };
    const auto plane = [&](const Slot& slot) -> const JpegPlane& { return ctx_->planes[slot.c]; };
    const auto is_whole = [&](const Slot& slot) { return (plane(slot).h_shift | plane(slot).v_shift) == 0; };
    const auto place = [&](const Slot& slot) {
      return plane(slot).samples + 8 * (size_t{row(slot)} * plane(slot).width + column(slot));
    };
    for (int b = 0; b < count_; ++b) {
      const Slot& slot = slots_[b];
      // The pair kernel writes straight into the planes, so both blocks must lie inside and go in
      // without reduction. They may belong to different components.
      if (inside && b + 1 < count_ && is_whole(slot) && is_whole(slots_[b + 1])) {
        const Slot& next = slots_[b + 1];
        ctx_->kernels.idct8x8_pair(place(slot), plane(slot).width, place(next), plane(next).width,
                                   &blocks_[0][0] + 64 * b);
        ++b;
      } else {
        JPGDEC_put_block(ctx_, slot.c, column(slot), row(slot), blocks_[b]);
      }
    }
  }

  // decode_block writes only the positions that are coded, so a block has to be all zero again
  // before the next MCU.
  alignas(64) int16_t blocks_[kMostBlocks][64] = {};
  JPGDEC_CTX* const ctx_;
  const JpegScan& scan_;
  const bool collects_;
  Slot slots_[kMostBlocks];
  int count_ = 0;
  uint32_t dc_pred_[kJpegPlanes];
  uint32_t whole_columns_ = UINT32_MAX;  // of MCUs that lie inside the picture
  uint32_t whole_rows_ = UINT32_MAX;
};

}  // namespace

bool JPGDEC_decode_sequential(JPGDEC_CTX* ctx, const JpegScan& scan, JPGDEC_BITSTREAM& bs) {
  SequentialScan decoder(ctx, scan);
  if (!JPGDEC_walk_mcus(
          ctx, scan, bs, [&](uint32_t x, uint32_t y) { return decoder.Decode(bs, x, y); },
          [&] { decoder.Restart(); })) {
    return false;
  }
  // A scan of one component has single blocks as MCUs, so here the two counts are those of its
  // blocks.
  if (scan.count == 1) JPGDEC_fill_beyond(ctx, scan.scan_comp[0], scan.mcus_per_row, scan.mcu_rows);
  return true;
}
