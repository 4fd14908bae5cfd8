#include <cstring>

#include "codecs/avc/avc_cabac_mb.h"
#include "codecs/avc/avc_mb_layer.h"
#include "codecs/avc/avc_scan.h"
#include "codecs/support/cabac.h"

namespace {

// Kinds of blocks, numbered as the contexts count them.
enum BlockCategory { kLumaDc, kLumaAc, kLuma4x4, kChromaDc, kChromaAc, kLuma8x8 };

constexpr int kCodedBlockFlag = 85;
// First contexts by category: [0] frame, [1] field.
constexpr uint16_t kSignificant[2][6] = {{105, 120, 134, 149, 152, 402}, {277, 292, 306, 321, 324, 436}};
constexpr uint16_t kLastSignificant[2][6] = {{166, 181, 195, 210, 213, 417}, {338, 353, 367, 382, 385, 451}};
constexpr uint16_t kAbsLevel[6] = {227, 237, 247, 257, 266, 426};
constexpr int kCoefficients[6] = {16, 15, 16, 4, 15, 64};

// Contexts of an 8x8 block by scan position.
constexpr uint8_t AVC_SIGNIFICANT_COF8x8_OFFSET[2][63] = {
    {0, 1, 2,  3,  4,  5,  5, 4, 4, 3, 3,  4,  4, 4, 5, 5,  4,  4,  4,  4, 3, 3,  6,  7, 7,  7,  8,  9,  10, 9,  8, 7,
     7, 6, 11, 12, 13, 11, 6, 7, 8, 9, 14, 10, 9, 8, 6, 11, 12, 13, 11, 6, 9, 14, 10, 9, 11, 12, 13, 11, 14, 10, 12},
    {0,  1,  1,  2,  2,  3,  3,  4,  5,  6,  7,  7,  7, 8,  4,  5,  6,  9,  10, 10, 8,
     11, 12, 11, 9,  9,  10, 10, 8,  11, 12, 11, 9,  9, 10, 10, 8,  11, 12, 11, 9,  9,
     10, 10, 8,  13, 13, 9,  9,  10, 10, 8,  13, 13, 9, 9,  10, 10, 14, 14, 14, 14, 14}};
constexpr uint8_t AVCDEC_COF8x8_FLAG_OFFSET[63] = {0, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2,
                                                   2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 4, 4,
                                                   4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 7, 7, 7, 7, 8, 8, 8};

// How far the levels of a block have come. 0 to 3: so many ones (3: or more) and nothing above; 4 to 7: one to four (or
// more) above one.
constexpr uint8_t AVCDEC_ABS_LEV1_CTX_TAB[8] = {1, 2, 3, 4, 0, 0, 0, 0};
constexpr uint8_t AVCDEC_ABS_LEVGT1_CTX_TAB[8] = {5, 5, 5, 5, 6, 7, 8, 9};
constexpr uint8_t AVCDEC_ABS_LEV_TRANS_TAB_0[8] = {1, 2, 3, 3, 4, 5, 6, 7};
constexpr uint8_t AVCDEC_ABS_LEV_TRANS_TAB_1[8] = {4, 4, 4, 4, 5, 6, 7, 7};

constexpr int kLongestPrefix = 15;

// Reads the levels of a block whose coded_block_flag is 1. scan: places of its scan positions. Answers how many levels
// there are, or 0 when one is too long to be true.
template <BlockCategory CAT>
[[gnu::always_inline]] inline int read_levels(CabacReader& reader, int field, const uint8_t* scan, int16_t* levels) {
  constexpr int kLast = kCoefficients[CAT] - 1;
  CabacState* const significant = reader.States() + kSignificant[field][CAT];
  CabacState* const last = reader.States() + kLastSignificant[field][CAT];
  uint8_t found[kLast + 1];  // scan positions
  int64_t count = 0;
  int64_t i = 0;
  if constexpr (CAT == kLuma8x8) {
    for (; i < kLast; ++i) {
      if (!reader.Decision(significant + AVC_SIGNIFICANT_COF8x8_OFFSET[field][i])) continue;
      found[count++] = static_cast<uint8_t>(i);
      if (reader.Decision(last + AVCDEC_COF8x8_FLAG_OFFSET[i])) break;
    }
  } else {
    // The processor can't foresee these bins. So each one chooses what comes next by arithmetic, and only the end of
    // the block is branched on: behind a 0 follows the next place, behind the 1 of a significant level whether it is
    // the last. What either would need is fetched ahead.
    constexpr int64_t kToLast = kLastSignificant[0][CAT] - kSignificant[0][CAT];
    static_assert(kToLast == kLastSignificant[1][CAT] - kSignificant[1][CAT]);
    CabacState* state = significant;
    uint64_t ranges = state->unlikely;
    uint64_t after_significant = 0;
    while (i < kLast) {
      const uint64_t ranges_after_0 = significant[i + 1].unlikely;
      const uint64_t ranges_after_1 = significant[i + kToLast].unlikely;
      found[count] = static_cast<uint8_t>(i);
      const uint64_t bin = reader.Decision(state, ranges);
      if (bin & after_significant) break;
      ranges = ranges_after_0 ^ ((ranges_after_0 ^ ranges_after_1) & -bin);
      count += static_cast<int64_t>(bin);
      i += static_cast<int64_t>(bin ^ 1);
      state = significant + i + (kToLast & -static_cast<int64_t>(bin));
      after_significant = bin;
    }
  }
  if (i == kLast) found[count++] = kLast;

  CabacState* const abs_level = reader.States() + kAbsLevel[CAT];
  int state = 0;
  for (int64_t k = count; k-- > 0;) {
    int32_t level = 1;
    if (!reader.Decision(abs_level + AVCDEC_ABS_LEV1_CTX_TAB[state])) {
      state = AVCDEC_ABS_LEV_TRANS_TAB_0[state];
    } else {
      CabacState* const above = abs_level + AVCDEC_ABS_LEVGT1_CTX_TAB[state];
      state = AVCDEC_ABS_LEV_TRANS_TAB_1[state];
      level = 2;
      while (level < kLongestPrefix && reader.Decision(above)) ++level;
      if (level == kLongestPrefix) {
        const int32_t rest = reader.Golomb(0);
        if (rest < 0) return 0;
        level += rest;
      }
    }
    levels[scan[found[k]]] = static_cast<int16_t>(reader.Signed(level));
  }
  return static_cast<int>(count);
}

// Blocks with a count in nz_cache. cells: the cell of the first block of a group of four; mask takes the mark of
// unavailable neighbours for levels in intra macroblocks and for none in others.
template <BlockCategory CAT>
[[gnu::always_inline]] inline bool read_group(CabacReader& reader, int field, uint8_t* cells, unsigned mask,
                                              int16_t* levels, int row_step) {
  const uint8_t* scan = AVCDEC_ZIGSCAN_TAB[field] + (CAT == kLuma4x4 ? 0 : 1);
  for (int block = 0; block < 4; ++block) {
    uint8_t* cell = cells + (block & 1) + 8 * (block >> 1);
    const unsigned context = ((cell[-1] & mask) != 0) + 2 * ((cell[-8] & mask) != 0);
    if (!reader.Decision(kCodedBlockFlag + 4 * CAT + context)) continue;
    const int count = read_levels<CAT>(reader, field, scan, levels + 16 * (block & 1) + row_step * (block >> 1));
    if (count == 0) return false;
    *cell = static_cast<uint8_t>(count);
  }
  return true;
}

template <BlockCategory CAT>
[[gnu::noinline]] bool read_luma(AVCDEC_CONTEXT* ctx, unsigned cbp, unsigned mask) {
  CabacReader reader(ctx->cabac);
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    if (!(cbp >> quadrant & 1)) continue;
    const int x = 2 * (quadrant & 1);
    const int y = 2 * (quadrant >> 1);
    if (!read_group<CAT>(reader, ctx->field_pic, ctx->nz_cache + kCacheFirst + 8 * y + x, mask,
                         ctx->coef_buf + 64 * y + 16 * x, 64))
      return false;
  }
  return true;
}

[[gnu::noinline]] bool read_luma8x8(AVCDEC_CONTEXT* ctx, unsigned cbp) {
  CabacReader reader(ctx->cabac);
  for (int quadrant = 0; quadrant < 4; ++quadrant) {
    if (!(cbp >> quadrant & 1)) continue;
    if (read_levels<kLuma8x8>(reader, ctx->field_pic, AVCDEC_ZIGSCAN8_TAB[ctx->field_pic],
                              ctx->coef_buf + 64 * quadrant) == 0)
      return false;
    uint8_t* cell = ctx->nz_cache + kCacheFirst + 16 * (quadrant >> 1) + 2 * (quadrant & 1);
    cell[0] = cell[1] = cell[8] = cell[9] = 1;
  }
  return true;
}

[[gnu::noinline]] bool read_chroma_ac(AVCDEC_CONTEXT* ctx, unsigned mask) {
  CabacReader reader(ctx->cabac);
  return read_group<kChromaAc>(reader, ctx->field_pic, ctx->nz_cache + kCacheCb, mask, ctx->coef_buf + 256, 32) &&
         read_group<kChromaAc>(reader, ctx->field_pic, ctx->nz_cache + kCacheCr, mask, ctx->coef_buf + 320, 32);
}

// DC blocks. Their coded_block_flag looks at the neighbours' flag bits instead of counts; a PCM neighbour counts as
// coded.
template <BlockCategory CAT>
[[gnu::noinline]] int read_dc(AVCDEC_CONTEXT* ctx, const AVCDEC_MB_RECORD* left, const AVCDEC_MB_RECORD* top,
                              unsigned flag, const uint8_t* scan, int16_t* levels) {
  CabacReader reader(ctx->cabac);
  const bool a = (left->cbp_flags & flag) || left->mb_flags == kMbPcm;
  const bool b = (top->cbp_flags & flag) || top->mb_flags == kMbPcm;
  if (!reader.Decision(kCodedBlockFlag + 4 * CAT + a + 2u * b)) return 0;
  const int count = read_levels<CAT>(reader, ctx->field_pic, scan, levels);
  ctx->cur_mb->cbp_flags |= static_cast<uint16_t>(flag);
  return count == 0 ? -1 : count;
}

}  // namespace

int32_t AVCDEC_cabad_residual(AVCDEC_CONTEXT* ctx) {
  const unsigned flags = ctx->cur_mb->mb_flags;
  // An unavailable neighbour counts as coded beside an intra macroblock.
  static constexpr AVCDEC_MB_RECORD kWithout = avc_neighbour(0, 0);
  static constexpr AVCDEC_MB_RECORD kWith = avc_neighbour(0, kCbpLumaDc | kCbpCbDc | kCbpCrDc);
  const AVCDEC_MB_RECORD* none = flags & kMbIntra ? &kWith : &kWithout;
  const AVCDEC_MB_RECORD* left = ctx->mb_avail & kAvcLeft ? ctx->cur_mb - 1 : none;
  const AVCDEC_MB_RECORD* top = ctx->mb_avail & kAvcTop ? ctx->top_records + ctx->mb_x : none;
  const unsigned cbp = ctx->cur_mb->cbp_flags;
  const unsigned mask = flags & kMbIntra ? 0xFF : 0xFF & ~kNzUnavailable;
  if (flags & kMbIntra16x16) {
    std::memset(ctx->dc_buf, 0, sizeof ctx->dc_buf);
    if (read_dc<kLumaDc>(ctx, left, top, kCbpLumaDc, AVCDEC_ZIGSCAN_TAB[ctx->field_pic], ctx->dc_buf) < 0) return 0;
    if ((cbp & kCbpLuma) && !read_luma<kLumaAc>(ctx, cbp, mask)) return 0;
  } else if (flags & kMbTransform8x8) {
    if (!read_luma8x8(ctx, cbp)) return 0;
  } else if (cbp & kCbpLuma) {
    if (!read_luma<kLuma4x4>(ctx, cbp, mask)) return 0;
  }
  if (cbp & kCbpChroma) {
    static constexpr uint8_t kDcPlaces[4] = {0, 16, 32, 48};
    if (read_dc<kChromaDc>(ctx, left, top, kCbpCbDc, kDcPlaces, ctx->coef_buf + 256) < 0) return 0;
    if (read_dc<kChromaDc>(ctx, left, top, kCbpCrDc, kDcPlaces, ctx->coef_buf + 320) < 0) return 0;
    if ((cbp & kCbpChroma) == 0x20 && !read_chroma_ac(ctx, mask)) return 0;
  }
  return 1;
}
