/*
 * Fills the context's reference and vector caches for a whole direct macroblock or for the direct
 * quadrants of one split in 8x8. The spatial way predicts one reference and vector a list from
 * neighbouring cache cells, then zeroes vectors where the co-located block rests. The temporal way
 * derives both vectors from the co-located one by a distance scale. For a whole macroblock the
 * returned shape says how finely the motion is split.
 */
#include "codecs/avc/avc_motion.h"
#include "codecs/avc/avc_progress.h"

// Motion of B pictures that isn't coded but derived: from the neighbours (spatial) or from the macroblock at the same
// place in the first picture of list 1 (temporal).

namespace {

constexpr AVCDEC_MV kStill = {0, 0};
constexpr int kAllQuadrants = 15;
// Block in the outer corner of each quadrant: its motion stands for the quadrant's.
constexpr uint8_t kCorner[4] = {0, 3, 12, 15};

// The macroblock at the same place in the first picture of list 1.
struct Colocated {
  const AVCDEC_COL_REFS* ref;
  const AVCDEC_MV* mv;
  unsigned shape;

  // A 16x16 macroblock is read through entry 0 alone. Other shapes use the raster number of the
  // block, 4 * y + x.
  AVCDEC_MV Mv(int block) const { return mv[shape == kMb16x16 ? 0 : block]; }

  explicit Colocated(const AVCDEC_CONTEXT* ctx) {
    const AVCDEC_REF_ENTRY& entry = ctx->ref_lists[1][0];
    AVCDEC_Check_REFIDX_Available(ctx, &entry);
    // The two fields take alternate macroblock rows, hence the doubled row step. With mb_width 45,
    // macroblock (3, 2) of a frame is 3 + 90 = 93, and of a bottom field 3 + 180 + 45 = 228.
    const int at = ctx->mb_x + ctx->mb_y * (ctx->mb_width << ctx->field_pic) +
                   (entry.parity == kAvcBottomField ? ctx->mb_width : 0);
    ref = entry.col_ref + at;
    mv = entry.col_mv + 16 * at;
    shape = entry.col_part[at];
  }
};

struct SpatialMotion {
  int8_t ref[2];
  AVCDEC_MV mv[2];

  explicit SpatialMotion(AVCDEC_CONTEXT* ctx) {
    // The neighbour above right is four cells on from the one above, -8 + 4; without it the one
    // above left, -8 - 1, stands in.
    const int c_cell = kCacheFirst + (ctx->mb_avail & kAvcTopRight ? -4 : -9);
    for (int list = 0; list < 2; ++list) {
      const int8_t* cache = ctx->ref_cache[list];
      // The lowest index that isn't -1: as an unsigned number, -1 is the highest.
      const auto a = static_cast<uint8_t>(cache[kCacheFirst - 1]);
      const auto b = static_cast<uint8_t>(cache[kCacheFirst - 8]);
      const auto c = static_cast<uint8_t>(cache[c_cell]);
      ref[list] = static_cast<int8_t>(std::min({a, b, c}));
      mv[list] = kStill;
    }
    // Without a reference in either list both get index 0 with still vectors. CanRest is then
    // false, so the co-located macroblock isn't looked at.
    if (ref[0] < 0 && ref[1] < 0) {
      ref[0] = ref[1] = 0;
      return;
    }
    for (int list = 0; list < 2; ++list) {
      if (ref[list] < 0) continue;
      // AVCDEC_pred_mv is handed a pointer to this cell and no index, so the index has to be
      // stored first.
      ctx->ref_cache[list][kCacheFirst] = ref[list];
      mv[list] =
          AVCDEC_pred_mv(ctx->ref_cache[list] + kCacheFirst, ctx->mv_cache[list] + kCacheFirst, ctx->mb_avail, 4);
    }
  }

  // Whether it matters that the co-located block stands still.
  bool CanRest(const AVCDEC_CONTEXT* ctx) const {
    // Where the vectors of index 0 are still already, zeroing changes nothing and the co-located
    // data needn't be read.
    return !ctx->ref_lists[1][0].long_term && ((ref[0] == 0 && mv[0] != kStill) || (ref[1] == 0 && mv[1] != kStill));
  }
  AVCDEC_MV At(int list, bool rests) const { return rests && ref[list] == 0 ? kStill : mv[list]; }
};

// Up to a quarter sample each way counts as still: (-1, 1) rests, (2, 0) doesn't.
bool rests(int index, AVCDEC_MV mv) {
  return index == 0 && mv.x >= -1 && mv.x <= 1 && mv.y >= -1 && mv.y <= 1;
}

void fill_quadrant(AVCDEC_CONTEXT* ctx, int quadrant, const int8_t* ref, const AVCDEC_MV* mv) {
  const int cell = kCacheFirst + 16 * (quadrant >> 1) + 2 * (quadrant & 1);
  for (int list = 0; list < 2; ++list) {
    avc_fill<2, 2>(ctx->ref_cache[list] + cell, ref[list]);
    avc_fill<2, 2>(ctx->mv_cache[list] + cell, mv[list]);
  }
}

// Derives the quadrants. fine: each of their blocks has co-located motion of its own.
void spatial_quadrants(AVCDEC_CONTEXT* ctx, const SpatialMotion& motion, const Colocated& col, unsigned quadrants,
                       bool fine) {
  for (int q = 0; q < 4; ++q) {
    if (!(quadrants >> q & 1)) continue;
    const bool resting = rests(col.ref->index[q], col.Mv(kCorner[q]));
    const AVCDEC_MV mv[2] = {motion.At(0, resting), motion.At(1, resting)};
    fill_quadrant(ctx, q, motion.ref, mv);
    if (!fine) continue;
    // The quadrant shares its references, so the fill above stands for them and just the vectors
    // are redone. Block 1 of quadrant 3 is x 3, y 2: entry 11, cell kCacheFirst + 19.
    for (int i = 0; i < 4; ++i) {
      const int x = 2 * (q & 1) + (i & 1);
      const int y = 2 * (q >> 1) + (i >> 1);
      const bool block_rests = rests(col.ref->index[q], col.Mv(4 * y + x));
      for (int list = 0; list < 2; ++list) ctx->mv_cache[list][kCacheFirst + 8 * y + x] = motion.At(list, block_rests);
    }
  }
}

unsigned spatial_direct(AVCDEC_CONTEXT* ctx) {
  const SpatialMotion motion(ctx);
  for (int list = 0; list < 2; ++list) avc_fill<4, 4>(ctx->ref_cache[list] + kCacheFirst, motion.ref[list]);
  bool resting = false;
  if (motion.CanRest(ctx)) {
    const Colocated col(ctx);
    if (col.shape == kMbSub8x8 && !ctx->cur_sps->direct_8x8_inference_flag) {
      spatial_quadrants(ctx, motion, col, kAllQuadrants, true);
      return kMbSub8x8;
    }
    unsigned still = 0;
    for (int q = 0; q < 4; ++q) still |= unsigned{rests(col.ref->index[q], col.Mv(kCorner[q]))} << q;
    if (still != 0 && still != kAllQuadrants) {
      spatial_quadrants(ctx, motion, col, kAllQuadrants, false);
      // Bits 0 and 1 are the upper quadrants, 0 and 2 the left ones. So 3 or 12 splits into an
      // upper and a lower half, 5 or 10 into a left and a right one; 6 or 7 needs quadrants.
      return still == 3 || still == 12 ? kMb16x8 : still == 5 || still == 10 ? kMb8x16 : kMb8x8;
    }
    resting = still != 0;
  }
  for (int list = 0; list < 2; ++list) avc_fill<4, 4>(ctx->mv_cache[list] + kCacheFirst, motion.At(list, resting));
  return kMb16x16;
}

struct TemporalMotion {
  int8_t ref[2];
  AVCDEC_MV mv[2];

  TemporalMotion(const AVCDEC_CONTEXT* ctx, uint8_t col_id, AVCDEC_MV col) {
    ref[0] = static_cast<int8_t>(ctx->col_l0_map[col_id]);
    ref[1] = 0;
    const int scale = ctx->dist_scale[ref[0]];
    if (scale == kNoScale || ctx->ref_lists[0][ref[0]].long_term) {
      mv[0] = col;
      mv[1] = kStill;
      return;
    }
    // With a scale of 128 a co-located 10 gives (1280 + 128) >> 8 = 5 for list 0 and 5 - 10 = -5
    // for list 1.
    mv[0] = {static_cast<int16_t>((scale * col.x + 128) >> 8), static_cast<int16_t>((scale * col.y + 128) >> 8)};
    mv[1] = {static_cast<int16_t>(mv[0].x - col.x), static_cast<int16_t>(mv[0].y - col.y)};
  }
};

void temporal_quadrants(AVCDEC_CONTEXT* ctx, const Colocated& col, unsigned quadrants, bool fine) {
  for (int q = 0; q < 4; ++q) {
    if (!(quadrants >> q & 1)) continue;
    const TemporalMotion motion(ctx, col.ref->id[q], col.Mv(kCorner[q]));
    fill_quadrant(ctx, q, motion.ref, motion.mv);
    if (!fine) continue;
    for (int i = 0; i < 4; ++i) {
      const int x = 2 * (q & 1) + (i & 1);
      const int y = 2 * (q >> 1) + (i >> 1);
      const TemporalMotion block(ctx, col.ref->id[q], col.Mv(4 * y + x));
      for (int list = 0; list < 2; ++list) ctx->mv_cache[list][kCacheFirst + 8 * y + x] = block.mv[list];
    }
  }
}

unsigned temporal_direct(AVCDEC_CONTEXT* ctx) {
  const Colocated col(ctx);
  if (col.shape == kMb16x16) {
    const TemporalMotion motion(ctx, col.ref->id[0], col.Mv(0));
    for (int list = 0; list < 2; ++list) {
      avc_fill<4, 4>(ctx->ref_cache[list] + kCacheFirst, motion.ref[list]);
      avc_fill<4, 4>(ctx->mv_cache[list] + kCacheFirst, motion.mv[list]);
    }
    return kMb16x16;
  }
  const bool fine = col.shape == kMbSub8x8 && !ctx->cur_sps->direct_8x8_inference_flag;
  temporal_quadrants(ctx, col, kAllQuadrants, fine);
  // Without fine there is one vector a quadrant, so kMbSub8x8 is lowered to kMb8x8; this needs its
  // value to lie above kMb8x8.
  return fine ? col.shape : std::min<unsigned>(col.shape, kMb8x8);
}

}  // namespace

unsigned AVCDEC_direct_mv(AVCDEC_CONTEXT* ctx) {
  const unsigned shape = ctx->direct_spatial ? spatial_direct(ctx) : temporal_direct(ctx);
  AVCDEC_save_border_mv(ctx);
  return shape;
}

void AVCDEC_direct_mv_8x8(AVCDEC_CONTEXT* ctx, unsigned direct) {
  // The co-located shape isn't asked here: for 16x16 Mv falls back to entry 0, for other shapes
  // the entries of the single blocks are read.
  const bool fine = !ctx->cur_sps->direct_8x8_inference_flag;
  if (!ctx->direct_spatial) {
    temporal_quadrants(ctx, Colocated(ctx), direct, fine);
    return;
  }
  // The prediction leaves an index behind in the first block, which may not be a direct one.
  const int8_t first[2] = {ctx->ref_cache[0][kCacheFirst], ctx->ref_cache[1][kCacheFirst]};
  const SpatialMotion motion(ctx);
  // Restored before any quadrant is filled, so that a direct quadrant 0 still ends up with the
  // derived index.
  for (int list = 0; list < 2; ++list) ctx->ref_cache[list][kCacheFirst] = first[list];
  if (motion.CanRest(ctx)) {
    spatial_quadrants(ctx, motion, Colocated(ctx), direct, fine);
  } else {
    for (int q = 0; q < 4; ++q)
      if (direct >> q & 1) fill_quadrant(ctx, q, motion.ref, motion.mv);
  }
}
