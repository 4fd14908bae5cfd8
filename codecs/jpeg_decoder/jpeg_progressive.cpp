/*
 * Decodes the scans of a progressive JPEG into one coefficient store per component, and hands a
 * component's blocks to JPGDEC_put_block when its bits are in. JPGDEC_clear_stores comes before an
 * image's first scan, then JPGDEC_decode_progressive takes one scan at a time, and
 * JPGDEC_write_stores comes last. Coefficients are stored already multiplied by their quantiser,
 * so a refinement adds or subtracts a shifted quantiser step. The stores also remember how far
 * each block is filled and which bits each position has had.
 */
#include <algorithm>

#include "codecs/jpeg_decoder/jpeg_context.h"

namespace {

// A block of a store, which is cleared when an image first needs it.
class Block {
 public:
  Block(const JpegStore& store, uint32_t column, uint32_t row)
      : coef_(store.coef_buf + 64 * (size_t{row} * store.coef_blocks_per_row + column)),
        state_(store.coef_state[size_t{row} * store.coef_blocks_per_row + column]) {}

  // Behind this zigzag position all is zero, whatever the memory holds.
  int Last() const { return state_ - 1; }
  // Any position up to the last may be read.
  int16_t& At(int position) {
    // State 0 means that the memory still holds something old, so the first access clears all 64,
    // not only the position asked for. Afterwards the state is one more than the highest position
    // touched: At(5) makes it 6, and Last() answers 5.
    if (state_ == 0) std::fill_n(coef_, 64, int16_t{0});
    state_ = std::max(state_, static_cast<uint8_t>(position + 1));
    return coef_[JPGDEC_ZIGZAG_TBL[position]];
  }

 private:
  int16_t* coef_;
  uint8_t& state_;
};

int16_t wrapped(uint32_t value) {
  return static_cast<int16_t>(value);
}

// Doesn't wrap to 0, by which refinements tell that a coefficient hasn't begun.
int16_t saturated(int64_t value) {
  return static_cast<int16_t>(std::clamp<int64_t>(value, INT16_MIN, INT16_MAX));
}

// A few bytes make a pass over the whole image. Encoders need ten or so.
bool begin_pass(JPGDEC_CTX* ctx) {
  // Clearing the stores counts as a pass too, and so does a scan that is refused afterwards.
  constexpr unsigned kMost = 64;
  return ++ctx->passes <= kMost;
}

// Each scan of a band gives it lower bits than it had. What comes again is damage.
bool take_bits(JpegStore& store, const JpegScan& scan) {
  // For each zigzag position, coef_al holds the lowest bit received so far. Where it is 2, a scan
  // with al 1 may follow, but not one with al 2 or 3. The whole band is checked before any of it
  // changes.
  const auto band = std::span(store.coef_al).subspan(scan.ss, scan.se - scan.ss + 1);
  if (std::ranges::any_of(band, [&](int had) { return scan.al >= had; })) return false;
  std::ranges::fill(band, static_cast<uint8_t>(scan.al));
  return true;
}

void put_block(const JPGDEC_CTX* ctx, int c, uint32_t column, uint32_t row) {
  // At(0) is the start of the block, and clears one that no scan has touched.
  JPGDEC_put_block(ctx, c, column, row, &Block(ctx->stores[c], column, row).At(0));
}

bool decode_dc_scan(JPGDEC_CTX* ctx, const JpegScan& scan, JPGDEC_BITSTREAM& bs) {
  uint32_t dc_pred[kJpegPlanes];
  const auto restart = [&] { std::ranges::fill(dc_pred, kJpegMidGrey); };
  const auto decode = [&](uint32_t x, uint32_t y) {
    for (int k = 0; k < scan.count; ++k) {
      const int c = scan.scan_comp[k];
      // With quantiser 8, a first scan with al 1 has step 16, so a difference of 3 adds 48. The
      // refinement with al 0 then adds 8 or nothing, to negative values too.
      const uint32_t step = uint32_t{ctx->quant_tbl[ctx->frame.comp_qt[c]][0]} << scan.al;
      const uint32_t h = scan.scan_h[k], v = scan.scan_v[k];
      for (uint32_t b = 0; b < h * v; ++b) {
        int16_t& dc = Block(ctx->stores[c], x * h + b % h, y * v + b / h).At(0);
        if (scan.ah == 0) {
          int32_t difference;
          if (!JPGDEC_decode_dc(bs, *scan.scan_dc_tbl[k], &difference)) return false;
          dc_pred[k] += step * static_cast<uint32_t>(difference);
          dc = wrapped(dc_pred[k]);
        } else {
          dc = wrapped(static_cast<uint32_t>(dc) + step * bs.Read(1));
        }
      }
    }
    return true;
  };
  restart();
  for (int k = 0; k < scan.count; ++k) {
    if (!take_bits(ctx->stores[scan.scan_comp[k]], scan)) return false;
  }
  return JPGDEC_walk_mcus(ctx, scan, bs, decode, restart);
}

class AcScan {
 public:
  AcScan(const JPGDEC_CTX* ctx, const JpegScan& scan, JPGDEC_BITSTREAM& bs)
      : scan_(scan), bs_(bs), quant_(ctx->quant_tbl[ctx->frame.comp_qt[scan.scan_comp[0]]]) {}

  void Restart() { end_of_band_run_ = 0; }
  bool Decode(Block block) { return scan_.ah == 0 ? decode_block_first(block) : decode_block_refinement(block); }

 private:
  int64_t Step(int position) const { return int64_t{quant_[JPGDEC_ZIGZAG_TBL[position]]} << scan_.al; }

  // Takes the code, but not the value behind it.
  JpegSymbol ReadSymbol() {
    bs_.Fill();
    const JpegSymbol symbol = JPGDEC_decode_huff(bs_.Window(), *scan_.scan_ac_tbl[0]);
    bs_.Skip(symbol.length);
    return symbol;
  }
  static bool EndsBand(JpegSymbol symbol) { return symbol.size == 0 && symbol.run < 15; }
  // The present block belongs to the run, so only those after it are counted: 3 bits that read 5
  // give 7 + 5 = 12 more blocks.
  void ReadEndOfBandRun(unsigned bits) { end_of_band_run_ = (1u << bits) - 1 + (bits > 0 ? bs_.Read(bits) : 0); }

  bool decode_block_first(Block block) {
    if (end_of_band_run_ > 0) {
      --end_of_band_run_;
      return true;
    }
    for (int k = scan_.ss; k <= scan_.se; ++k) {
      const JpegSymbol symbol = ReadSymbol();
      if (symbol.length == 0) return false;
      if (EndsBand(symbol)) {
        ReadEndOfBandRun(symbol.run);
        break;
      }
      // The loop's own increment passes one position more, so run 15 without a value passes 16
      // zeros. These may not reach the end of the band, as a coefficient has to follow.
      k += symbol.run;
      if (k > scan_.se || (k == scan_.se && symbol.size == 0)) return false;
      if (symbol.size == 0) continue;
      block.At(k) = saturated(JPGDEC_extend(bs_.Window(), symbol.size) * Step(k));
      bs_.Skip(symbol.size);
    }
    return true;
  }

  // Passes so many zeros from position k on, and gives each other coefficient on the way its next bit. Answers the
  // position of the next zero, which may lie behind the band.
  int PassZeros(Block& block, int k, int zeros) {
    // Behind Last() there are only zeros, so the rest of the run is added without looking. With
    // coefficients at 1 and 5 and 3 zeros to pass from 1 on, the loop ends with k at 6 and zeros
    // at 0, and the answer is 6.
    for (const int limit = std::min(block.Last(), scan_.se); k <= limit; ++k) {
      int16_t& coefficient = block.At(k);
      if (coefficient == 0) {
        if (zeros-- == 0) return k;
      } else if (bs_.Read(1)) {
        coefficient = saturated(coefficient + (coefficient > 0 ? Step(k) : -Step(k)));
      }
    }
    return k + zeros;
  }

  bool decode_block_refinement(Block block) {
    constexpr int kAll = 64;
    if (end_of_band_run_ > 0) {
      --end_of_band_run_;
      // Even inside a run, each coefficient that has begun takes a bit. A band has at most 63
      // positions, so 64 zeros never run out.
      PassZeros(block, scan_.ss, kAll);
      return true;
    }
    for (int k = scan_.ss;; ++k) {
      const JpegSymbol symbol = ReadSymbol();
      if (symbol.length == 0) return false;
      if (EndsBand(symbol)) {
        ReadEndOfBandRun(symbol.run);
        PassZeros(block, k, kAll);
        return true;
      }
      // The sign stands in the stream before the bits of the coefficients that the run passes, so
      // it is read first.
      const bool positive = symbol.size != 0 && bs_.Read(1);
      k = PassZeros(block, k, symbol.run);
      if (k > scan_.se) return false;
      if (symbol.size == 0) continue;
      block.At(k) = saturated(positive ? Step(k) : -Step(k));
      if (k == scan_.se) return true;
    }
  }

  const JpegScan& scan_;
  JPGDEC_BITSTREAM& bs_;
  const uint16_t* const quant_;
  uint32_t end_of_band_run_ = 0;
};

// The scan that gives a component its last bits writes it, while the blocks are at hand.
bool decode_ac_scan(JPGDEC_CTX* ctx, const JpegScan& scan, JPGDEC_BITSTREAM& bs) {
  const int c = scan.scan_comp[0];
  JpegStore& store = ctx->stores[c];
  const bool has_dc = store.coef_al[0] != kJpegNoBits;
  if (!has_dc || !take_bits(store, scan)) return false;
  // take_bits has entered this scan already, so the question is whether all 64 positions will have
  // their bit 0 after it. If a DC scan comes last instead, JPGDEC_write_stores does the writing.
  const bool is_complete = std::ranges::all_of(store.coef_al, [](int lowest) { return lowest == 0; });
  const bool writes = is_complete && !store.written;
  store.written |= writes;
  AcScan decoder(ctx, scan, bs);
  const auto decode = [&](uint32_t x, uint32_t y) {
    if (!decoder.Decode(Block(store, x, y))) return false;
    if (writes) put_block(ctx, c, x, y);
    return true;
  };
  return JPGDEC_walk_mcus(ctx, scan, bs, decode, [&] { decoder.Restart(); });
}

}  // namespace

bool JPGDEC_clear_stores(JPGDEC_CTX* ctx) {
  if (!begin_pass(ctx)) return false;
  for (JpegStore& store : ctx->stores) {
    // Resetting the states is enough, as each block clears its coefficients at the first access.
    std::fill_n(store.coef_state, size_t{store.rows} * store.coef_blocks_per_row, uint8_t{0});
    std::ranges::fill(store.coef_al, kJpegNoBits);
    store.written = false;
  }
  return true;
}

bool JPGDEC_decode_progressive(JPGDEC_CTX* ctx, const JpegScan& scan, JPGDEC_BITSTREAM& bs) {
  // These limits keep the band within 64 positions before take_bits cuts it out of coef_al.
  if (!begin_pass(ctx) || scan.ss > scan.se || scan.se > 63 || scan.al > 13) return false;
  if (scan.ss == 0) return scan.se == 0 && decode_dc_scan(ctx, scan, bs);
  return scan.count == 1 && decode_ac_scan(ctx, scan, bs);
}

void JPGDEC_write_stores(JPGDEC_CTX* ctx) {
  const JpegFrameHeader& frame = ctx->frame;
  for (int c = 0; c < frame.sampling.Planes(); ++c) {
    const uint32_t columns = JpegCount(frame.width, frame.sampling.BlockWidth(c));
    const uint32_t rows = JpegCount(frame.height, frame.sampling.BlockHeight(c));
    // A component that still lacks bits is written with those it has.
    for (uint32_t y = 0; y < rows && !ctx->stores[c].written; ++y) {
      for (uint32_t x = 0; x < columns; ++x) put_block(ctx, c, x, y);
    }
    JPGDEC_fill_beyond(ctx, c, columns, rows);
  }
}
