/*
 * Decodes a slice segment CTB by CTB, starting where ctx->next_ctb stands and leaving it at the
 * CTB after the segment. For each CTB the neighbours' availability comes first, since the choice
 * of CABAC contexts, the SAO parameters and the quadtree all take it. Edges are settled after the
 * quadtree has marked them and before the filters are called for a finished row. CABAC states pass
 * from CTB to CTB in the local context, and from row to row through cabac_state_saved.
 */
#include <algorithm>
#include <cstring>

#include "codecs/hevc/hevc_decoder.h"

namespace {

bool starts_tile_row(const HEVCDEC_PPS& pps, const HevcCtbCursor& at) {
  return at.x == pps.columns.boundary[at.tile_column];
}

// With entropy coding sync each CTB row of a tile starts a substream, otherwise only the tile's
// first CTB does.
bool starts_substream(const HEVCDEC_PPS& pps, const HevcCtbCursor& at) {
  return starts_tile_row(pps, at) && (pps.entropy_coding_sync_enabled_flag || at.y == pps.rows.boundary[at.tile_row]);
}

// Fills in the CTB's record and answers its HevcAvailable. The CTBs before it in its tile are this picture's, since no
// segment may be left out.
unsigned HEVCDEC_decode_neighbour(HEVCDEC_LOCAL_CONTEXT& lc, const HevcCtbCursor& at) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const int width = ctx.sps.ctb_width;
  // settle_edges takes the record from lc.ctb later, so this function has to run first for each
  // CTB.
  HevcCtb* ctb = lc.ctb = &ctx.ctbs[at.y * width + at.x];
  std::memset(ctb->edges, 0, sizeof(ctb->edges));
  ctb->unfiltered = ctb->intra = 0;
  ctb->slice_idx = ctx.slice_idx;
  ctb->tile_id = at.tile_row * ctx.pps.columns.count + at.tile_column;
  ctb->beta_offset = static_cast<int8_t>(ctx.sh.beta_offset);
  ctb->tc_offset = static_cast<int8_t>(ctx.sh.tc_offset);
  ctb->filter_slice_edges = ctx.sh.slice_loop_filter_across_slices_enabled_flag;

  const bool left = !starts_tile_row(ctx.pps, at);
  const bool above = at.y > ctx.pps.rows.boundary[at.tile_row];
  const bool right = at.x + 1 < ctx.pps.columns.boundary[at.tile_column + 1];
  // The offset is looked up only after the tile tests have passed, which keeps the access inside
  // the tile and so inside the array.
  const auto same_slice = [&](int offset) { return ctb[offset].slice_idx == ctx.slice_idx; };
  unsigned available = 0;
  if (left && same_slice(-1)) available |= kHevcLeft;
  if (above && same_slice(-width)) available |= kHevcAbove;
  if (above && left && same_slice(-width - 1)) available |= kHevcAboveLeft;
  if (above && right && same_slice(-width + 1)) available |= kHevcAboveRight;
  return available;
}

void HEVCDEC_cabac_init(HEVCDEC_LOCAL_CONTEXT& lc, const HevcCtbCursor& at, unsigned available) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  // slice_addr is the address of the last independent segment, so a dependent segment that starts
  // in mid-substream carries on with the contexts and QP it finds.
  if (!starts_substream(ctx.pps, at) && at.y * ctx.sps.ctb_width + at.x != ctx.sh.slice_addr) return;
  lc.qp_y = lc.qp_y_prev = ctx.sh.slice_qp;
  // The CTB above right can be available here only at the start of a row with entropy coding sync.
  // The row then goes on from the states saved after the second CTB of the row above.
  if (available & kHevcAboveRight) {
    std::ranges::copy(ctx.cabac_state_saved, lc.cabac.states);
  } else {
    cabac_init_contexts(&lc.cabac, ctx.sh);
  }
}

// Pictures don't fit into the cache, and blocks cross too many rows for the processor to guess what comes next. Most of
// it comes from about the same place in the nearest references. Inlined, or the compiler drops it as without effect.
[[gnu::always_inline]] inline void prefetch_ahead(const HEVCDEC_CONTEXT& ctx, const HevcCtbCursor& at) {
  constexpr int kLine = 64;
  // Two lists for B slices, one for P and none for I.
  const int lists = kHevcI - ctx.sh.slice_type;
  for (int c = 0; c < 3; ++c) {
    const int half = c > 0;
    const int log2_size = ctx.sps.log2_ctb_size - half;
    const int bytes = 1 << (log2_size + ctx.sps.sample_shift);
    const ptrdiff_t stride = ctx.linesize[half];
    const int top = at.y << log2_size;
    const int rows = std::min(1 << log2_size, (ctx.sps.height >> half) - top);
    // CTBs narrower than a cache line share it, so only the one at its start fetches. With 16
    // bytes per CTB that is every fourth, and it fetches a single line per row.
    if (at.x * bytes % kLine != 0) continue;
    for (int x = at.x * bytes + 2 * kLine, end = x + bytes; x < end && x < stride; x += kLine) {
      // List -1 stands for the picture being decoded.
      for (int list = -1; list < lists; ++list) {
        const HEVCDEC_PICTURE& picture = list < 0 ? *ctx.current_picture : *ctx.ref_pic_list[list][0].picture;
        const uint8_t* line = picture.data[c] + top * stride + x;
        for (int y = 0; y < rows; ++y) __builtin_prefetch(line + y * stride, 0, 2);
      }
    }
  }
}

// Blocks have marked all four of their edges. Now the CTB takes over those of its neighbours and drops what is not
// to be filtered.
void settle_edges(const HEVCDEC_LOCAL_CONTEXT& lc, const HevcCtbCursor& at) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  HevcCtb* ctb = lc.ctb;
  // Edges lie 8 samples apart. A 64 x 64 CTB has its own at 0 to 7, and index 8 is the border it
  // shares with the next CTB.
  const int far_edge = 1 << (ctx.sps.log2_ctb_size - 3);
  const HevcCtb* before[2] = {at.x > 0 ? ctb - 1 : nullptr, at.y > 0 ? ctb - ctx.sps.ctb_width : nullptr};
  for (const int direction : {kHevcVerticalEdge, kHevcHorizontalEdge}) {
    uint32_t* edges = ctb->edges[direction];
    const HevcCtb* other = before[direction];
    const bool open = other && hevc_filters_across(ctx.pps, *ctb, *other);
    // Either side's blocks may have marked the shared border, so both marks are joined. At the
    // picture's rim, or where filtering must not cross, it is cleared.
    edges[0] = open ? edges[0] | other->edges[direction][far_edge] : 0;
    // The far edge keeps its marks, because the next CTB decides on it by the flag of its own
    // slice.
    if (ctx.sh.disable_deblocking_filter_flag) std::fill_n(edges, far_edge, 0);
  }
}

}  // namespace

// Goes row by row through a tile, then to the tile at its right, then to the next row of tiles.
// After the picture's last CTB, tile_row is one past the last row of tiles, so the cursor must not
// be decoded from.
void HEVCDEC_advance(const HEVCDEC_PPS& pps, HevcCtbCursor* at) {
  if (++at->x < pps.columns.boundary[at->tile_column + 1]) return;
  if (++at->y == pps.rows.boundary[at->tile_row + 1]) {
    if (++at->tile_column == pps.columns.count) {
      at->tile_column = 0;
      ++at->tile_row;
    }
    at->y = pps.rows.boundary[at->tile_row];
  }
  at->x = pps.columns.boundary[at->tile_column];
}

HevcCtuEnd HEVCDEC_decode_ctu(HEVCDEC_LOCAL_CONTEXT& lc, const HevcCtbCursor& at) {
  HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const int log2_size = ctx.sps.log2_ctb_size;
  lc.failed = false;
  prefetch_ahead(ctx, at);
  const unsigned available = HEVCDEC_decode_neighbour(lc, at);
  HEVCDEC_cabac_init(lc, at, available);
  HEVCDEC_sao_param(lc, available);
  HEVCDEC_coding_quadtree(lc, at.x << log2_size, at.y << log2_size, log2_size, 0, available);
  settle_edges(lc, at);
  // Saved after the second CTB of a row, before the terminating bin is read, for the start of the
  // row below.
  if (ctx.pps.entropy_coding_sync_enabled_flag && at.x == 1) std::ranges::copy(lc.cabac.states, ctx.cabac_state_saved);

  CabacReader reader(lc.cabac);
  const bool end_of_slice_segment = reader.Terminal();
  const bool cut = reader.NextByte() > 0;
  // reset_flag is polled once per CTB, so a reset takes effect within a picture.
  if (lc.failed || cut || ctx.handle->reset_flag.load(std::memory_order_relaxed)) return HevcCtuEnd::kFailed;
  // The picture's last CTB ends the segment even if the bitstream says there is more.
  const bool last = at.x == ctx.sps.ctb_width - 1 && at.y == ctx.sps.ctb_height - 1;
  return end_of_slice_segment || last ? HevcCtuEnd::kEndOfSegment : HevcCtuEnd::kMore;
}

bool HEVCDEC_decode_one_slice(HEVCDEC_CONTEXT* ctx) {
  HEVCDEC_LOCAL_CONTEXT& lc = *ctx->local;
  HevcCtbCursor& at = ctx->next_ctb;
  HEVCDEC_init_cabac_decoder(&lc.cabac, ctx->sh.rbsp.subspan(ctx->sh.data_start));
  for (;;) {
    const HevcCtuEnd end = HEVCDEC_decode_ctu(lc, at);
    if (end == HevcCtuEnd::kFailed) return false;
    // With tiles too, a row is whole when its last CTB is.
    if (at.x == ctx->sps.ctb_width - 1) HEVCDEC_hls_filters(ctx, at.y);
    // The cursor moves on before the return below, so the next call starts at the next CTB. The
    // return comes before the substream test, since the cursor may by then be past the picture.
    HEVCDEC_advance(ctx->pps, &at);
    if (end == HevcCtuEnd::kEndOfSegment) return true;
    if (starts_substream(ctx->pps, at)) {
      CabacReader reader(lc.cabac);
      reader.Terminal();  // end_of_subset_one_bit
      hevc_restart(reader, reader.NextByte());
    }
  }
}
