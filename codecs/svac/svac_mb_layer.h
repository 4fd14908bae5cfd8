/*
 * Decodes a slice row by row: each macroblock is parsed, predicted and given its residual in one
 * go, and the deblocker runs once the row is done. decode_row sets place_, which the other methods
 * use to find the samples and the neighbours' data, and the quantiser carries over from one
 * macroblock to the next. Neighbours are recognised by stamps, so the two rows of macroblock data
 * in the context need no clearing. Reads must keep the order of the stream, and a failure anywhere
 * ends the slice.
 */
#pragma once

#include <cstring>

#include "codecs/svac/svac_deblock.h"
#include "codecs/svac/svac_intra.h"
#include "codecs/svac/svac_motion.h"
#include "codecs/svac/svac_regions.h"
#include "codecs/svac/svac_residual.h"
#include "codecs/svac/svac_upsample.h"

// The macroblocks of one slice, for either entropy coding. A row is reconstructed first and filtered afterwards, so
// that intra prediction finds its left neighbours unfiltered in the picture.
template <class Reader>
class SvacSliceDecoder {
 public:
  SvacSliceDecoder(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, const SVACDEC_BITSTREAM& bits)
      : ctx_(ctx),
        slice_(slice),
        part_(*slice.part),
        stride_(part_.view.stride),
        has_chroma_(slice.sequence->chroma_format != 0),
        deblocker_(ctx.simd_funcs, slice),
        reader_(slice, bits) {
    set_qp(slice.qp);
  }

  bool decode() {
    // If the last row had stamp 7, this makes 8 and the first row gets 9. That row looks for 8
    // above it and finds none, while the second, with 10, finds 9.
    ++ctx_.stamp;  // so that the row before is nobody's
    Progress progress = kGoOn;
    for (int y = slice_.first_y, x = slice_.first_x; y < part_.mb_height && progress == kGoOn; ++y, x = 0) {
      progress = decode_row(x, y);
    }
    // Running out of rows without an end flag is accepted only if the reader wasn't cut.
    return progress == kEnded || (progress == kGoOn && !reader_.was_cut());
  }

 private:
  enum Progress { kGoOn, kEnded, kFailed };

  Progress decode_row(int first_x, int y) {
    const uint64_t stamp = ++ctx_.stamp;
    // Two rows take turns, so an entry still holds the macroblock from two rows up until it is
    // decoded anew.
    SvacMacroblock* const row = ctx_.mb_rows[y & 1];
    const SvacMacroblock* const row_above = ctx_.mb_rows[~y & 1];
    const uint8_t* const regions = svac_region_row(ctx_, slice_, y);
    uint8_t* const done = part_.done + y * part_.mb_width;
    uint8_t* const luma = part_.view.luma + 16 * y * stride_;
    uint8_t* const chroma = part_.view.chroma + 8 * y * stride_;
    // The second field of an I picture is predicted from the first.
    const bool inter = slice_.type == kSvacP || slice_.second_field;
    const auto neighbour = [](const SvacMacroblock& mb, uint64_t wanted) {
      // An entry counts only with the stamp of the wanted row. Macroblocks of other slices or
      // regions, and those that failed, thus become kSvacNoMacroblock.
      return mb.stamp == wanted ? &mb : &kSvacNoMacroblock;
    };
    part_.view.reach(16 * y + 16);

    Progress progress = kGoOn;
    int x = first_x, decoded = 0;
    for (const int width = part_.mb_width; x < width && progress == kGoOn; ++x) {
      if (regions[x] != slice_.region) continue;
      place_ = {&row[x],
                neighbour(row[x - 1], stamp),
                neighbour(row_above[x], stamp - 1),
                neighbour(row_above[x + 1], stamp - 1),
                neighbour(row_above[x - 1], stamp - 1),
                x,
                y,
                luma + 16 * x,
                chroma + 16 * x};
      svac_prefetch_ahead(place_.luma, place_.chroma, stride_, x);
      // A slice that came twice must not make up for one that was lost.
      if (done[x] || !(inter ? decode_any_mb() : decode_mb_i(reader_.readMB_typeInfo())) || !reader_.good()) {
        progress = kFailed;
        continue;
      }
      // Set only after success, since from here on the macroblock serves as a neighbour.
      row[x].stamp = stamp;
      done[x] = 1;
      ++decoded;
      if (reader_.readSliceEndFlag()) progress = kEnded;
    }
    part_.decoded += decoded;
    if (decoded == 0) {
      // A skipped macroblock may have joined a run before the reader turned out bad. With nothing
      // decoded, the run must not last into the next row.
      still_count_ = 0;
      return progress;
    }

    // The run must be in the picture before its bottom lines are saved and its edges filtered.
    copy_still_mbs();
    // Keeps the bottom lines of luma and chroma as they are before the deblocker changes them in
    // the picture.
    std::copy(luma + 15 * stride_ + 16 * first_x, luma + 15 * stride_ + 16 * x, ctx_.luma_line + 16 * first_x);
    std::copy(chroma + 7 * stride_ + 16 * first_x, chroma + 7 * stride_ + 16 * x, ctx_.chroma_line + 16 * first_x);
    if (!slice_.pps->loop_filter_disabled) deblocker_.filter_row(row, row_above, stamp, y, first_x, x);
    return progress;
  }

  [[gnu::always_inline]] bool decode_any_mb() {
    if (reader_.readMbSkipFlag()) return decode_skipped_mb();
    // An intra macroblock predicts from the samples to its left, so copies still pending have to
    // be made first.
    copy_still_mbs();
    const uint32_t type = reader_.readMB_typeInfo();
    // Types 0 to 3 follow the order of the enum from kSvacInter16x16 on. From 4 on they are intra
    // types, so 4 becomes 0, which means 4x4 blocks.
    return type < 4 ? decode_mb_p(static_cast<SvacMbKind>(kSvacInter16x16 + type)) : decode_mb_i(type - 4);
  }

  // Clears what a macroblock may leave unset in the reused entry. The callers set motion, and
  // take_pattern sets both quantisers.
  SvacMacroblock& begin_mb(SvacMbKind kind) {
    SvacMacroblock& mb = *place_.mb;
    mb.kind = kind;
    mb.cbp = mb.cipred_mode = 0;
    std::memset(mb.mvd, 0, sizeof mb.mvd);
    return mb;
  }

  // --- Quantisers and residuals

  void set_qp(int qp) {
    // Each extra bit shifts the scale by 7, and the chroma table is indexed without that shift.
    // With two extra bits for both, qp 10 gives index -4, which skips the table, and qp_chroma_ =
    // -4 + 14 = 10.
    const int index = qp - 7 * static_cast<int>(slice_.sequence->extra_luma_bits);
    qp_ = qp;
    qp_chroma_ =
        (index < 0 ? index : SVACDEC_CHROMA_QP[index]) + 7 * static_cast<int>(slice_.sequence->extra_chroma_bits);
  }

  [[gnu::always_inline]] bool take_pattern(int cbp) {
    // Without coded blocks the stream has no difference, and the quantiser of the macroblock
    // before stays in force.
    if (cbp != 0 && !slice_.fixed_qp) {
      const int64_t qp = qp_ + reader_.readDquant();
      if (qp < 0 || qp > kSvacMaxQp) return false;
      set_qp(static_cast<int>(qp));
    }
    SvacMacroblock& mb = *place_.mb;
    mb.cbp = static_cast<uint8_t>(cbp);
    mb.qp = static_cast<uint8_t>(qp_);
    mb.qp_chroma = static_cast<uint8_t>(qp_chroma_);
    // Negative if luma has more extra bits than chroma: with one and none, qp 3 gives -4.
    return qp_chroma_ >= 0;
  }

  template <SvacBlockKind KIND>
  bool read_coefficients(int qp) {
    SvacRunLevels list;
    if (!reader_.template block<KIND>(list)) return false;
    // All blocks share this buffer. The transform that follows leaves it zero again for the next
    // one.
    svac_dequantise<KIND>(list, qp, slice_.field_picture, ctx_.coefficients);
    return true;
  }

  template <SvacBlockKind KIND>
  bool decode_rsd_blk_lum(int x, int y) {
    if (!read_coefficients<KIND>(qp_)) return false;
    const SVACDEC_simd_funcs& kernels = ctx_.simd_funcs;
    (KIND == kSvacIntraBlock4x4 ? kernels.idct4x4_add_lum : kernels.idct8x8_add_lum)(place_.luma + y * stride_ + x,
                                                                                     ctx_.coefficients, stride_);
    return true;
  }

  bool decode_rsd_chroma(int cbp) {
    if (cbp < 16 || !has_chroma_) return true;
    for (int c = 0; c < 2; ++c) {
      // Bit 4 is Cb and bit 5 is Cr. A component that isn't coded keeps its zero residual.
      if (!(cbp & 16 << c)) continue;
      if (!read_coefficients<kSvacChromaBlock>(qp_chroma_)) {
        // Cb may have been transformed before Cr failed. Its residual would otherwise be added to
        // a later macroblock.
        std::ranges::fill(ctx_.chroma_residual, int16_t{0});
        return false;
      }
      ctx_.simd_funcs.idct8x8_cr(ctx_.chroma_residual + 64 * c, ctx_.coefficients, 8);
    }
    // The prediction is read from the picture itself, so it must be there before this call.
    ctx_.simd_funcs.rec_cr_nv12(ctx_.chroma_residual, place_.chroma, place_.chroma, stride_, stride_);
    return true;
  }

  // --- Intra macroblocks

  // Where a 4x4 block lies, in 4x4 blocks, by its number in decoding order.
  static int column_of(int number) { return (number >> 1 & 2) | (number & 1); }
  // The bits of the number alternate between column and row: block 6, binary 110, lies in column 2
  // and row 1.
  static int row_of(int number) { return (number >> 2 & 2) | (number >> 1 & 1); }

  void read_luma_modes(bool small_blocks, bool from_base) {
    SvacModeGrid grid(place_, small_blocks);
    for (int number = 0; number < 16; number += small_blocks ? 1 : 4) {
      const int x = column_of(number), y = row_of(number);
      int mode = grid.predicted(x, y);
      if (!from_base && !reader_.readPredModeFlag()) {
        const int other = reader_.readIntraPredMode();
        // The coded number leaves out the predicted mode, which has the flag for itself. With 2
        // predicted, 1 stays 1, while 2 means 3 and 3 means 4.
        mode = other + (other >= mode);
      }
      grid.set(x, y, mode);
      if (small_blocks) continue;
      // An 8x8 block fills all four of its cells, so that later blocks find its mode whichever
      // cell they look at.
      grid.set(x + 1, y, mode);
      grid.set(x, y + 1, mode);
      grid.set(x + 1, y + 1, mode);
    }
    grid.save(*place_.mb);
  }

  // coded has a bit for each block. Without modes, the prediction stands already.
  template <int N>
  bool reconstruct_intra_luma(const int8_t* modes, int coded) {
    constexpr SvacBlockKind kKind = N == 8 ? kSvacIntraBlock : kSvacIntraBlock4x4;
    for (int number = 0; number < 16; number += N * N / 16, coded >>= 1) {
      const int x = 4 * column_of(number), y = 4 * row_of(number);
      if (modes) svac_predict_luma<N>(ctx_, place_, stride_, x, y, modes[y + x / 4]);
      // The residual goes in before the next block is predicted, because that block may build on
      // these samples.
      if (coded & 1 && !decode_rsd_blk_lum<kKind>(x, y)) return false;
    }
    return true;
  }

  [[gnu::noinline]] bool decode_mb_i(uint32_t type) {
    const bool small_blocks = type == 0;
    SvacMacroblock& mb = begin_mb(small_blocks ? kSvacIntra4x4 : kSvacIntra8x8);
    std::ranges::fill(mb.motion, SVACDEC_MV_ENTRY{{}, kSvacRefIntra});
    const bool from_base = slice_.layer == 1 && reader_.readSvcFlag();
    read_luma_modes(small_blocks, from_base);
    if (has_chroma_ && !from_base) {
      const uint32_t mode = reader_.readCIPredMode(place_);
      if (mode > kSvacChromaPlane) return false;
      mb.cipred_mode = static_cast<uint8_t>(mode);
    }
    SvacIntraModes modes;
    // mb keeps the modes as coded, while modes receives those that the prediction uses.
    if (!SVACDEC_modify_mb_i(place_, modes)) return false;

    const int cbp = reader_.intra_pattern(place_, type);
    int sub_blocks = 0;
    for (int block = 0; block < 4 && small_blocks; ++block) {
      // Four bits for each 8x8 block, in decoding order: block 2 fills bits 8 to 11, which
      // reconstruct_intra_luma reaches at numbers 8 to 11.
      if (cbp >> block & 1) sub_blocks |= reader_.sub_block_pattern(place_) << 4 * block;
    }
    if (!take_pattern(cbp)) return false;

    if (from_base && !svac_predict_from_base(ctx_, slice_, place_.x, place_.y)) return false;
    // Null tells reconstruct_intra_luma to add residuals only, as the base layer has given the
    // prediction.
    const int8_t* luma_modes = from_base ? nullptr : modes.luma;
    if (!(small_blocks ? reconstruct_intra_luma<4>(luma_modes, sub_blocks)
                       : reconstruct_intra_luma<8>(luma_modes, cbp)))
      return false;
    if (has_chroma_ && !from_base) svac_predict_chroma(ctx_, place_, stride_, modes.chroma);
    return decode_rsd_chroma(cbp);
  }

  // --- Inter macroblocks

  // Skipped macroblocks without motion are copied in runs, whole cache lines at a time.
  void copy_still_mbs() {
    if (still_count_ == 0) return;
    svac_copy_mbs(part_.view, part_.references[0].view, still_first_, place_.y, still_count_);
    still_count_ = 0;
  }

  [[gnu::always_inline]] bool decode_skipped_mb() {
    const SvacVector mv = SVACDEC_fw_mv_pred(slice_, place_, 0, true, kSvacSkipMedian, 0);
    std::ranges::fill(begin_mb(kSvacSkipped).motion, SVACDEC_MV_ENTRY{mv, 0});
    if (!take_pattern(0)) return false;
    // Only a zero vector into a reference that is ready can wait for a joint copy; the others are
    // predicted at once.
    if (mv != SvacVector{} || !part_.references[0].ready) return SVACDEC_inter_npred(ctx_.simd_funcs, part_, place_);
    // A run with first 3 and count 3 goes on at column 6. At column 8 it is copied and a new one
    // starts.
    if (still_first_ + still_count_ != place_.x) {
      copy_still_mbs();
      still_first_ = place_.x;
    }
    ++still_count_;
    return true;
  }

  // Partitions are one or two 8x8 blocks wide and high.
  template <bool WIDE, bool HIGH>
  bool read_motion() {
    // Bit 0 of a block's number is its column and bit 1 its row. For 16x8 this is 1, so partitions
    // start at blocks 0 and 2, and the second one covers 2 and 3.
    constexpr int kInside = WIDE | HIGH << 1;  // the bits of a block's number that stay within a partition
    SvacMacroblock& mb = *place_.mb;
    const auto for_blocks_of = [](int first, auto action) {
      for (int block = 0; block < 4; ++block) {
        if ((block & ~kInside) == first) action(block);
      }
    };
    // The stream has the references of all partitions before the first vector, hence two loops.
    for (int first = 0; first < 4; ++first) {
      if (first & kInside) continue;
      const int ref = slice_.one_reference ? 0 : reader_.readMbReference(place_, first);
      if (ref >= part_.reference_count) return false;
      for_blocks_of(first, [&](int block) { mb.motion[block].ref = ref; });
    }
    for (int first = 0; first < 4; ++first) {
      if (first & kInside) continue;
      SvacPrediction prediction = kSvacMedian;
      if (WIDE && !HIGH) prediction = first == 0 ? kSvacFromAbove : kSvacFromLeft;
      if (HIGH && !WIDE) prediction = first == 0 ? kSvacFromLeft : kSvacFromCorner;
      const int ref = mb.motion[first].ref;
      const SvacVector predicted = SVACDEC_fw_mv_pred(slice_, place_, first, WIDE, prediction, ref);
      const int64_t dx = reader_.readMVD(place_, first, 0), dy = reader_.readMVD(place_, first, 1);
      // The sum is taken in 64 bits and wraps when narrowed to 16.
      const SVACDEC_MV_ENTRY motion = {{static_cast<int16_t>(predicted.x + dx), static_cast<int16_t>(predicted.y + dy)},
                                       ref};
      for_blocks_of(first, [&](int block) {
        // Stored before the next partition, whose vector is predicted with this macroblock's own
        // motion at hand.
        mb.motion[block] = motion;
        mb.mvd[0][block] = static_cast<uint8_t>(std::min<int64_t>(std::abs(dx), 16));
        mb.mvd[1][block] = static_cast<uint8_t>(std::min<int64_t>(std::abs(dy), 16));
      });
    }
    return true;
  }

  [[gnu::noinline]] bool decode_mb_p(SvacMbKind kind) {
    begin_mb(kind);
    const bool moved = kind == kSvacInter16x16  ? read_motion<true, true>()
                       : kind == kSvacInter16x8 ? read_motion<true, false>()
                       : kind == kSvacInter8x16 ? read_motion<false, true>()
                                                : read_motion<false, false>();
    // The order counts: the prediction writes the samples to which the residual is then added.
    return moved && SVACDEC_inter_npred(ctx_.simd_funcs, part_, place_) && decode_rsd_inter();
  }

  [[gnu::always_inline]] bool decode_rsd_inter() {
    const int cbp = reader_.inter_pattern(place_);
    if (!take_pattern(cbp)) return false;
    // Clears the lowest set bit each time round: a pattern of 10 visits blocks 1 and 3, at (8, 0)
    // and (8, 8).
    for (unsigned coded = cbp & 15; coded != 0; coded &= coded - 1) {
      const int block = std::countr_zero(coded);
      if (!decode_rsd_blk_lum<kSvacInterBlock>(8 * (block & 1), 8 * (block >> 1))) return false;
    }
    return decode_rsd_chroma(cbp);
  }

  SVACDEC_CONTEXT& ctx_;
  const SvacSlice slice_;
  // Has to be declared before stride_, which is initialised from it.
  SvacPart& part_;
  const ptrdiff_t stride_;
  const bool has_chroma_;
  SvacPlace place_ = {};
  int qp_ = 0;
  int qp_chroma_ = 0;
  int still_first_ = 0;
  int still_count_ = 0;
  SvacDeblocker deblocker_;
  Reader reader_;
};
