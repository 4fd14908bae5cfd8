/*
 * Reads the references and motion vectors of one inter macroblock into the context's ref_cache and
 * mv_cache. Read picks a routine by the shape bits of mb_flags; the routine takes the reference
 * indices of the lists in use first and the vectors after them, because vector prediction compares
 * references that must already be in place. Each value is spread over all cells of its partition,
 * so that later partitions find it as a neighbour. Blocks count 0 to 15 in raster order, and
 * widths and heights are in units of four samples.
 */
#pragma once

#include "codecs/avc/avc_motion.h"

// Motion of inter macroblocks as mb_pred and sub_mb_pred code it: the order of the elements and the prediction, the
// same for both entropy coders. Coder has
//   int Index(int list, int cell): ref_idx, not checked; cell: the partition's first in ref_cache
//   AVCDEC_MV Difference<WIDTH, HEIGHT>(int list, int block): mvd of the partition whose first block it is
//   int SubType(): the quadrant's list and direct flags and, as its shape, 0 8x8, 1 8x4, 2 4x8, 3 4x4; -1: damaged
//   void Direct(unsigned quadrants): these quadrants are derived, not coded

inline unsigned avc_list_flag(int part, int list) {
  // The flags of list 0 come first, those of list 1 two bits higher, so partition 1 of list 1 is a
  // shift by 3.
  return kMbPart0List0 << (part + 2 * list);
}

template <class Coder>
class PartitionReader {
 public:
  PartitionReader(AVCDEC_CONTEXT* ctx, Coder& coder) : ctx_(ctx), coder_(coder) {}

  // 0: damaged.
  int32_t Read() {
    switch (ctx_->cur_mb->mb_flags & kMbShape) {
      case kMb16x16:
        return Read16x16();
      case kMb16x8:
        return ReadHalves<4, 2>();
      case kMb8x16:
        return ReadHalves<2, 4>();
      default:
        return Read8x8();
    }
  }

 private:
  int8_t* Ref(int list, int block) const { return ctx_->ref_cache[list] + Cell(block); }
  AVCDEC_MV* Mv(int list, int block) const { return ctx_->mv_cache[list] + Cell(block); }
  // Cache rows are eight cells wide: block 6, in row 1 and column 2, lies ten cells past
  // kCacheFirst.
  static constexpr int Cell(int block) { return kCacheFirst + 8 * (block >> 2) + (block & 3); }
  unsigned Avail(int block, int width) const { return kAvcBlockAvail.bits[width][block][ctx_->mb_avail]; }

  template <int WIDTH, int HEIGHT>
  bool ReadIndex(int list, int block) {
    int index = 0;
    // With a single reference, or with kMbRef0 set, no index is coded and 0 holds.
    if (ctx_->num_ref_idx[list] > 1 && !(ctx_->cur_mb->mb_flags & kMbRef0)) {
      index = coder_.Index(list, Cell(block));
      // The unsigned comparison turns away negative indices too.
      if (static_cast<unsigned>(index) >= static_cast<unsigned>(ctx_->num_ref_idx[list])) return false;
    }
    avc_fill<WIDTH, HEIGHT>(Ref(list, block), static_cast<int8_t>(index));
    return true;
  }

  template <int WIDTH, int HEIGHT>
  void ReadVector(int list, int block, AVCDEC_MV predicted) {
    const AVCDEC_MV mvd = coder_.template Difference<WIDTH, HEIGHT>(list, block);
    // The sum is cut to 16 bits, so 32767 + 1 wraps to -32768.
    avc_fill<WIDTH, HEIGHT>(Mv(list, block), AVCDEC_MV{static_cast<int16_t>(predicted.x + mvd.x),
                                                       static_cast<int16_t>(predicted.y + mvd.y)});
  }
  template <int WIDTH, int HEIGHT>
  void ReadVector(int list, int block) {
    ReadVector<WIDTH, HEIGHT>(list, block,
                              AVCDEC_pred_mv(Ref(list, block), Mv(list, block), Avail(block, WIDTH), WIDTH));
  }

  int32_t Read16x16() {
    const unsigned flags = ctx_->cur_mb->mb_flags;
    for (int list = 0; list < ctx_->num_lists; ++list)
      if ((flags & avc_list_flag(0, list)) && !ReadIndex<4, 4>(list, 0)) return 0;
    for (int list = 0; list < ctx_->num_lists; ++list) {
      if (flags & avc_list_flag(0, list)) {
        ReadVector<4, 4>(list, 0);
      } else {
        // Without this, an unused list would keep whatever vectors the cache held before.
        avc_fill<4, 4>(Mv(list, 0), AVCDEC_MV{0, 0});
      }
    }
    return 1;
  }

  // Two partitions: the neighbour that the shape suggests predicts alone when it has the same reference.
  template <int WIDTH, int HEIGHT>
  int32_t ReadHalves() {
    const unsigned flags = ctx_->cur_mb->mb_flags;
    constexpr int kSecond = WIDTH == 4 ? 8 : 2;
    for (int list = 0; list < ctx_->num_lists; ++list)
      for (int part = 0; part < 2; ++part)
        if ((flags & avc_list_flag(part, list)) && !ReadIndex<WIDTH, HEIGHT>(list, part * kSecond)) return 0;
    for (int list = 0; list < ctx_->num_lists; ++list) {
      for (int part = 0; part < 2; ++part) {
        const int block = part * kSecond;
        if (!(flags & avc_list_flag(part, list))) {
          avc_fill<WIDTH, HEIGHT>(Mv(list, block), AVCDEC_MV{0, 0});
          continue;
        }
        const int8_t* ref = Ref(list, block);
        // Offsets in cache cells. The upper half looks above, the lower and the left half look
        // left. The right half starts at column 2, so -6 leads to column 4 of the row above, its
        // upper right; if that is not available, -9 takes the upper left.
        const int neighbour = WIDTH == 4                           ? (part == 0 ? -8 : -1)
                              : part == 0                          ? -1
                              : Avail(block, WIDTH) & kAvcTopRight ? WIDTH - 8
                                                                   : -9;
        if (ref[neighbour] == ref[0]) {
          ReadVector<WIDTH, HEIGHT>(list, block, Mv(list, block)[neighbour]);
        } else {
          ReadVector<WIDTH, HEIGHT>(list, block);
        }
      }
    }
    return 1;
  }

  int32_t Read8x8() {
    int type[4];
    unsigned direct = 0;
    bool fine = false;
    for (int q = 0; q < 4; ++q) {
      type[q] = coder_.SubType();
      if (type[q] < 0) return 0;
      direct |= unsigned{(type[q] & kMbDirect) != 0} << q;
      fine |= (type[q] & 3) != 0;
    }
    if (ctx_->num_lists == 2) coder_.Direct(direct);
    if (direct != 0) {
      // Derived before the coded quadrants are read, since these may predict from them.
      AVCDEC_direct_mv_8x8(ctx_, direct);
      // Without 8x8 inference a direct quadrant can have a separate vector for each 4x4 block.
      fine |= !ctx_->cur_sps->direct_8x8_inference_flag;
    }
    // kMbSub8x8 makes AVCDEC_recon_one_macroblock compensate in 4x4 blocks. Four whole quadrants
    // leave the shape as it was.
    if (fine) ctx_->cur_mb->mb_flags = static_cast<uint16_t>((ctx_->cur_mb->mb_flags & ~kMbShape) | kMbSub8x8);

    for (int list = 0; list < ctx_->num_lists; ++list)
      for (int q = 0; q < 4; ++q)
        if ((type[q] & avc_list_flag(0, list)) && !ReadIndex<2, 2>(list, First(q))) return 0;
    for (int list = 0; list < ctx_->num_lists; ++list) {
      for (int q = 0; q < 4; ++q) {
        const int block = First(q);
        if (type[q] & avc_list_flag(0, list)) {
          ReadQuadrant(list, block, type[q] & 3);
        } else if (!(type[q] & kMbDirect)) {
          // Direct quadrants are passed over here, as zeros would wipe out their derived vectors.
          avc_fill<2, 2>(Mv(list, block), AVCDEC_MV{0, 0});
        }
      }
    }
    return 1;
  }
  static constexpr int First(int quadrant) { return 8 * (quadrant >> 1) + 2 * (quadrant & 1); }

  // Each vector is in the cache before the next one is predicted. A step of 4 goes down one row of
  // blocks, so the last 4x4 block of the quadrant at block 10 is 10 + 1 + 4 = 15.
  void ReadQuadrant(int list, int block, int shape) {
    switch (shape) {
      case 0:
        ReadVector<2, 2>(list, block);
        break;
      case 1:
        for (int i = 0; i < 2; ++i) ReadVector<2, 1>(list, block + 4 * i);
        break;
      case 2:
        for (int i = 0; i < 2; ++i) ReadVector<1, 2>(list, block + i);
        break;
      default:
        for (int i = 0; i < 4; ++i) ReadVector<1, 1>(list, block + (i & 1) + 4 * (i >> 1));
        break;
    }
  }

  AVCDEC_CONTEXT* ctx_;
  Coder& coder_;
};
