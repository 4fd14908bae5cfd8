/*
 * Decodes the macroblocks of one slice in raster order. For each macroblock the loop sets up
 * neighbour data, parses the syntax, reconstructs the samples and, in reference pictures, keeps
 * the motion; a completed row releases the rows above it. Neighbour data travels through the
 * context: the left neighbour is what the macroblock before left in the right column of the
 * caches, the upper ones come from the records of the row above, swapped in when a row starts.
 * Set-up therefore has to precede parsing, which refills the same caches. List count and entropy
 * coder are template parameters, chosen once per slice.
 */
#include <cstring>
#include <utility>

#include "codecs/avc/avc_decoder.h"
#include "codecs/avc/avc_progress.h"
#include "codecs/avc/avc_syntax.h"

namespace {

constexpr auto kFatal = static_cast<int32_t>(kCodecFatal);
constexpr auto kDamaged = static_cast<int32_t>(kCodecDamagedData);

// How far readers may run past a slice before it counts as damaged.
constexpr int kBitsPastEnd = 64;

// On a little-endian machine cell n of a row lands in bits 8n to 8n + 7, which the shifts in
// SetCounts and SetMotion rely on. Going through memcpy leaves the address free of alignment
// demands.
uint64_t load_row(const void* row) {
  uint64_t cells;
  std::memcpy(&cells, row, 8);
  return cells;
}
void store_row(void* row, uint64_t cells) {
  std::memcpy(row, &cells, 8);
}

// Macroblocks of one slice. LISTS: reference lists it uses.
template <int LISTS, bool CABAC>
class SliceLoop {
 public:
  explicit SliceLoop(AVCDEC_CONTEXT* ctx) : ctx_(ctx), frame_(*ctx->frame) {}

  int32_t Run() {
    const int rows = ctx_->mb_height >> ctx_->field_pic;
    first_x_ = ctx_->mb_x;
    if constexpr (CABAC) ClearDifferences();  // becomes the row above
    // With 10 columns and a slice that starts at column 4, this is 10 in the first row (no upper
    // neighbours), 4 in the second and 0 from the third on.
    int above_from = ctx_->mb_width;          // first column whose upper neighbour belongs to the slice
    for (int y = ctx_->mb_y; y < rows; ++y) {
      const int x = StartRow(y);
      const int32_t result = DecodeRow(x, above_from);
      if (result != kCodecOk) return result == kEnd ? int32_t{kCodecOk} : result;
      // Must read first_x_ before the next line resets it: the start column matters for just one
      // further row.
      above_from = above_from == ctx_->mb_width ? first_x_ : 0;
      first_x_ = 0;
    }
    // A run of skipped macroblocks that leads out of the picture.
    return !CABAC && ctx_->skip_run > 0 ? kDamaged : int32_t{kCodecOk};
  }

 private:
  // Has to differ from kCodecOk, on which Run goes on to the next row.
  static constexpr int32_t kEnd = 0;

  int StartRow(int y) {
    ctx_->mb_y = y;
    const int line = ctx_->width + 2 * kAvcSideBorder;
    // The bottom field starts one frame line below the top field.
    const int second = ctx_->structure == kAvcBottomField ? line : 0;
    row_luma_ = 16 * y * ctx_->line_stride + kAvcLumaBorder * line + kAvcSideBorder + second;
    row_chroma_ = 8 * y * ctx_->line_stride + kAvcChromaBorder * line + kAvcSideBorder + second;
    // Rows of the two fields alternate in the motion arrays. With 10 columns, row 2 of a bottom
    // field starts at 2 * 20 + 10 = 50, which is row 5 of the frame.
    row_col_ = y * (ctx_->mb_width << ctx_->field_pic) + (second ? ctx_->mb_width : 0);
    // Mid-row the records and lines of the columns before belong to the slice before.
    if (first_x_ == 0) {
      std::swap(ctx_->row_records, ctx_->top_records);
      std::swap(ctx_->intra_top_luma, ctx_->intra_next_luma);
      std::swap(ctx_->intra_top_chroma, ctx_->intra_next_chroma);
    }
    if constexpr (CABAC) {
      // Swapped even when the slice starts mid-row, since differences are only used within a
      // slice: Run has cleared the row that now becomes the upper one.
      for (int list = 0; list < LISTS; ++list) std::swap(ctx_->mvd_row[list], ctx_->mvd_row_above[list]);
      ClearDifferences();
    }
    return first_x_;
  }

  void ClearDifferences() {
    // The extra cell is the one before the row, the left neighbour of column 0, so the buffer
    // needs room in front of the pointer.
    const size_t cells = 4 * static_cast<size_t>(ctx_->mvd_stride) + 1;
    for (int list = 0; list < LISTS; ++list) std::memset(ctx_->mvd_row[list] - 1, 0, cells * sizeof(AVCDEC_MV));
  }

  int32_t DecodeRow(int x, int above_from) {
    const int width = ctx_->mb_width;
    const int first = x;
    for (; x < width; ++x) {
      // In a row where above_from is 4, column 3 has just the top right neighbour, column 4 gains
      // the top one and column 5 the top left one as well.
      unsigned avail = 0;
      if (x > first) avail = kAvcLeft;
      if (x >= above_from) avail |= kAvcTop;
      if (x + 1 >= above_from && x + 1 < width) avail |= kAvcTopRight;
      if (x > above_from) avail |= kAvcTopLeft;
      ctx_->mb_avail = static_cast<uint8_t>(avail);
      const int32_t result = DecodeMacroblock(x);
      if (result != kCodecOk) return result;
      if (AtEnd()) {
        // A slice that ends mid-row leaves the row to the slice that completes it.
        if (x + 1 == width) FinishRow();
        return kEnd;
      }
    }
    FinishRow();
    return kCodecOk;
  }

  bool AtEnd() const {
    if constexpr (CABAC) return ctx_->end_of_slice;
    // Skipped macroblocks take no bits of their own, so a pending run keeps the slice going after
    // its last bit is read.
    return ctx_->skip_run < 1 && ctx_->bits.reader.Position() >= ctx_->bits.total_bits;
  }

  int32_t DecodeMacroblock(int x) {
    AVCDEC_MB_RECORD* mb = ctx_->row_records + x;
    ctx_->mb_x = x;
    ctx_->cur_mb = mb;
    mb->mb_slice = static_cast<uint32_t>(ctx_->slice_index);
    ctx_->luma_offset = row_luma_ + 16 * x;
    // Eight chroma columns of two interleaved bytes take 16 bytes, the same step as luma.
    ctx_->chroma_offset = row_chroma_ + 16 * x;

    const AVCDEC_MB_RECORD* top = ctx_->top_records + x;
    // Has to come before SetCounts and SetMotion, which overwrite the right column, and before
    // ClearList1, which wipes list 1 of the macroblock before.
    if (ctx_->later_slice) KeepLeftBorder();
    if constexpr (LISTS == 1)
      if (!started_) ClearList1();
    started_ = true;
    SetCounts(top);
    if constexpr (LISTS > 0) SetMotion(mb, top);

    if constexpr (CABAC) {
      if (AVCDEC_read_one_mb_cabad(ctx_) < 0) return kDamaged;
      // The terminal bin follows each macroblock and tells whether it was the last of the slice;
      // AtEnd reads the answer.
      ctx_->end_of_slice = static_cast<uint8_t>(AVCDEC_cabad_decode_terminal(&ctx_->cabac));
      if (ctx_->cabac.past_end > kBitsPastEnd / 8) return kDamaged;
    } else {
      if (!AVCDEC_read_one_mb_cavld(ctx_)) return kDamaged;
      if (ctx_->bits.reader.Position() > ctx_->bits.total_bits + kBitsPastEnd) return kDamaged;
    }
    AVCDEC_recon_one_macroblock(ctx_, ctx_->coef_buf);
    // Only reference pictures can supply co-located motion, so others skip the copy.
    if (ctx_->nal_ref_idc) KeepMotion(mb, row_col_ + x);
    // Reached only after parsing succeeded, so a damaged macroblock is not counted and next_mb
    // still points at it.
    ++frame_.mb_count;
    frame_.next_mb = ctx_->mb_y * ctx_->mb_width + x + 1;
    return kCodecOk;
  }

  // The right column still stands in the caches; the macroblock's own neighbours may be set to unavailable.
  void KeepLeftBorder() {
    AVCDEC_LEFT_BORDER& border = ctx_->left_border;
    for (int y = 0; y < 4; ++y) {
      const int cell = kCacheFirst + 8 * y + 3;
      for (int list = 0; list < 2; ++list) {
        border.ref[list][y] = ctx_->ref_cache[list][cell];
        border.mv[list][y] = ctx_->mv_cache[list][cell];
      }
      border.nz[y] = ctx_->nz_cache[cell];
    }
  }

  // P slices never touch list 1, but deblocking compares it with that of B slices in the same picture.
  void ClearList1() {
    std::memset(ctx_->ref_cache[1], -1, sizeof ctx_->ref_cache[1]);
    std::memset(ctx_->mv_cache[1], 0, sizeof ctx_->mv_cache[1]);
  }

  // Each row of the cache holds a left neighbour for luma in cell 3 and one for chroma in cell 0; the macroblock before
  // left them in cells 7 and 2.
  void SetCounts(const AVCDEC_MB_RECORD* top) {
    uint8_t* cache = ctx_->nz_cache;
    const bool left = ctx_->mb_avail & kAvcLeft;
    for (int row = 1; row < 6; ++row) {
      const uint64_t before = load_row(cache + 8 * row);
      // Cell 7 moves to cell 3 and cell 2 to cell 0; the other cells become zero, which also
      // resets the counts of the current macroblock. The factor 0x1000001 puts the unavailable
      // mark into cells 0 and 3 alone.
      const uint64_t cells = left ? (before >> 56 << 24) | (before >> 16 & 0xFF) : kNzUnavailable * 0x1000001ull;
      store_row(cache + 8 * row, cells);
    }
    uint64_t above = kNzUnavailable * 0x0101010101010101ull;
    // The bottom counts hold luma in bytes 0 to 3, Cb in 4 and 5, Cr in 6 and 7.
    if (ctx_->mb_avail & kAvcTop) above = load_row(top->nz_bottom);
    // Luma to cells 4 to 7, Cb to 1 and 2, Cr to 1 and 2 of the row above the Cr blocks.
    store_row(cache, above << 32 | (above >> 32 & 0xFFFF) << 8);
    // Written after the loop above, which would otherwise zero these two cells.
    const auto above_cr = static_cast<uint16_t>(above >> 48);
    std::memcpy(cache + kCacheCr - 8, &above_cr, 2);
  }

  // Availability is tested first, so a record outside the row is not read. An intra neighbour
  // counts as one without motion.
  static bool Usable(unsigned available, const AVCDEC_MB_RECORD* mb) { return available && !(mb->mb_flags & kMbIntra); }

  // Fills the border of the motion caches from the left, top, top right and top left neighbours.
  // One that can't be used gets reference -1 and a zero vector.
  void SetMotion(const AVCDEC_MB_RECORD* mb, const AVCDEC_MB_RECORD* top) {
    const unsigned avail = ctx_->mb_avail;
    const bool a = Usable(avail & kAvcLeft, mb - 1);
    const bool b = Usable(avail & kAvcTop, top);
    const bool c = Usable(avail & kAvcTopRight, top + 1);
    const bool d = Usable(avail & kAvcTopLeft, top - 1);
    constexpr AVCDEC_MV kZero = {0, 0};
    for (int list = 0; list < LISTS; ++list) {
      int8_t* ref = ctx_->ref_cache[list];
      AVCDEC_MV* mv = ctx_->mv_cache[list];
      for (int row = 8; row < 40; row += 8) {
        // The left reference goes from cell 7 to cell 3, and the macroblock's own four cells start
        // as -1, meaning no reference.
        const uint64_t left = a ? load_row(ref + row) >> 56 << 24 : 0xFF000000ull;
        store_row(ref + row, 0xFFFFFFFF00000000ull | left);
        mv[row + 3] = a ? mv[row + 7] : kZero;
      }
      ref[3] = d ? top[-1].ref_bottom[list][3] : int8_t{-1};
      mv[3] = d ? top[-1].mv_bottom[list][3] : kZero;
      // Cell 8 directly follows cell 7, the last one above the macroblock, so it serves as the top
      // right neighbour although it opens the next row. The loop above zeroes it, hence the order.
      ref[8] = c ? top[1].ref_bottom[list][0] : int8_t{-1};
      mv[8] = c ? top[1].mv_bottom[list][0] : kZero;
      if (b) {
        std::memcpy(ref + 4, top->ref_bottom[list], 4);
        std::memcpy(mv + 4, top->mv_bottom[list], 16);
      } else {
        std::memset(ref + 4, -1, 4);
        std::memset(mv + 4, 0, 16);
      }
    }
    if constexpr (CABAC && LISTS == 2) {
      uint8_t* direct = ctx_->direct_cache;
      // The cache has four cells a row, one per 8x8 block: the macroblock owns 5, 6, 9 and 10, so
      // its right column becomes the left neighbour.
      direct[4] = a ? direct[6] : uint8_t{0};
      direct[8] = a ? direct[10] : uint8_t{0};
      direct[1] = b ? top->direct_bottom[0] : uint8_t{0};
      direct[2] = b ? top->direct_bottom[1] : uint8_t{0};
    }
  }

  // For the direct prediction of later pictures.
  void KeepMotion(const AVCDEC_MB_RECORD* mb, int at) {
    AVCDEC_PICTURE* picture = ctx_->cur_pic;
    AVCDEC_MV* mvs = picture->col_mv + 16 * at;
    AVCDEC_COL_REFS& refs = picture->col_ref[at];
    if (LISTS == 0 || (mb->mb_flags & kMbIntra)) {
      // Recorded as one partition without a reference, so a single vector is enough and the other
      // 15 stay as they were.
      picture->col_part[at] = kMb16x16;
      mvs[0] = {0, 0};
      refs = {{-1, -1, -1, -1}, {}};
      return;
    }
    const unsigned shape = mb->mb_flags & kMbShape;
    picture->col_part[at] = static_cast<uint8_t>(shape);
    const AVCDEC_SLICE_REFS& ids = ctx_->slice_ref_ids[ctx_->slice_index];
    if (shape == kMb16x16) {
      // List 1 supplies the motion only where list 0 has no reference.
      const int list = LISTS == 2 && ctx_->ref_cache[0][kCacheFirst] < 0;
      mvs[0] = ctx_->mv_cache[list][kCacheFirst];
      const int8_t index = ctx_->ref_cache[list][kCacheFirst];
      // Ids are shifted by one, so index -1 reads entry 0 and needs no test.
      const uint8_t id = ids.id[list][index + 1];
      refs = {{index, index, index, index}, {id, id, id, id}};
      return;
    }
    for (int y = 0; y < 4; ++y) std::memcpy(mvs + 4 * y, ctx_->mv_cache[0] + kCacheFirst + 8 * y, 16);
    for (int k = 0; k < 4; ++k) {
      const int x = k & 1;
      const int y = k >> 1;
      // The outermost 4x4 block of each 8x8 block: k = 3 gives kCacheFirst + 27, row 3 and column
      // 3. The reference is the same throughout an 8x8 block.
      const int corner = kCacheFirst + 24 * y + 3 * x;
      int list = 0;
      if (LISTS == 2 && ctx_->ref_cache[0][corner] < 0) {
        // Replaces just this block's four vectors by those of list 1; for k = 3 they are 10, 11,
        // 14 and 15.
        list = 1;
        for (int line = 2 * y; line < 2 * y + 2; ++line)
          std::memcpy(mvs + 4 * line + 2 * x, ctx_->mv_cache[1] + kCacheFirst + 8 * line + 2 * x, 8);
      }
      refs.index[k] = ctx_->ref_cache[list][corner];
      refs.id[k] = ids.id[list][refs.index[k] + 1];
    }
  }

  // A row is final once the row below it is deblocked.
  void FinishRow() {
    const int y = ctx_->mb_y;
    // After row 5 is decoded, rows 0 to 4 are final and finished_rows becomes 5. Progress is
    // published last, because a waiting thread may read the rows as soon as it sees it.
    if (y == 0) return;
    AVCDEC_line_mb_padding(ctx_, frame_.finished_rows, y);
    AVCDEC_output_rows(ctx_, frame_.finished_rows, y);
    frame_.finished_rows = y;
    const int field = ctx_->structure == kAvcBottomField;
    if (ctx_->ctx_threads > 1)
      AVCDEC_frameworker_process_broadcast(ctx_->cur_pic, y, field);
    else
      ctx_->cur_pic->progress[field].store(y, std::memory_order_relaxed);
  }

  AVCDEC_CONTEXT* const ctx_;
  AVCDEC_FRAME& frame_;
  // Column where the slice enters the current row; nonzero in its first row at most.
  int first_x_ = 0;
  bool started_ = false;
  int32_t row_luma_ = 0;
  int32_t row_chroma_ = 0;
  int32_t row_col_ = 0;
};

// Turns the run-time list count into a template argument, so that list loops and tests are settled
// at compile time.
template <bool CABAC>
int32_t decode_slice(AVCDEC_CONTEXT* ctx) {
  switch (ctx->num_lists) {
    case 0:
      return SliceLoop<0, CABAC>(ctx).Run();
    case 1:
      return SliceLoop<1, CABAC>(ctx).Run();
    default:
      return SliceLoop<2, CABAC>(ctx).Run();
  }
}

}  // namespace

int32_t AVCDEC_decode_slice_data(AVCDEC_CONTEXT* ctx) {
  // Once per slice; the loop itself doesn't clear the buffer between macroblocks.
  std::memset(ctx->coef_buf, 0, sizeof ctx->coef_buf);
  if (!ctx->cur_pps->entropy_coding_mode_flag) return decode_slice<false>(ctx);
  if (!AVCDEC_init_cabad_context(ctx)) return kFatal;
  ctx->end_of_slice = 0;
  return decode_slice<true>(ctx);
}
