#include <algorithm>

#include "codecs/hevc/hevc_decoder.h"

// Each row of a slice segment is a job that stays two CTUs behind the row above. Its counter is the number of CTUs
// decoded, and kHevcComplete once the row is filtered too, or given up.

namespace {

struct Segment {
  HEVCDEC_CONTEXT* ctx;
  HevcCtbCursor start;
};

bool decode_row(const Segment& segment, int job, HEVCDEC_LOCAL_CONTEXT& lc) {
  HEVCDEC_CONTEXT* ctx = segment.ctx;
  const auto row_above_reaches = [&](int32_t value) {
    if (job > 0) ctx->job_pool->AwaitProgress(job - 1, value);
    return !ctx->wavefront_error;
  };
  const size_t* offset = ctx->substream_offset + job;
  HEVCDEC_init_cabac_decoder(&lc.cabac, ctx->sh.rbsp.subspan(offset[0], offset[1] - offset[0]));

  const int width = ctx->sps.ctb_width;
  HevcCtbCursor at = segment.start;
  at.y += job;
  HevcCtuEnd end;
  for (;; ++at.x) {
    if (!row_above_reaches(std::min(at.x + 2, width))) return false;
    end = HEVCDEC_decode_ctu(lc, at);
    if (end != HevcCtuEnd::kMore || at.x == width - 1) break;
    ctx->job_pool->ReportProgress(job, at.x + 1);
  }
  const bool last = job == ctx->sh.num_entry_point_offsets;
  if (end != (last ? HevcCtuEnd::kEndOfSegment : HevcCtuEnd::kMore)) return false;

  if (at.x == width - 1) {
    ctx->job_pool->ReportProgress(job, width);
    if (!row_above_reaches(kHevcComplete)) return false;
    HEVCDEC_hls_filters(ctx, at.y);
  }
  if (last) {
    // A dependent segment may go on in this row, with these contexts.
    ctx->local = &lc;
    HEVCDEC_advance(ctx->pps, &at);
    ctx->next_ctb = at;
  }
  return true;
}

void HEVCDEC_decode_entry_wpp(void* argument, int job, int thread) {
  const Segment& segment = *static_cast<const Segment*>(argument);
  HEVCDEC_CONTEXT* ctx = segment.ctx;
  if (!decode_row(segment, job, *ctx->locals[thread])) ctx->wavefront_error = true;
  ctx->job_pool->ReportProgress(job, kHevcComplete);
}

}  // namespace

// Some encoders give a segment the entry points of those that follow it. One thread needs none, so a segment whose
// entry points can't be right is left to it.
bool HEVCDEC_find_substreams(HEVCDEC_CONTEXT* ctx) {
  const HEVCDEC_SLICE_HEADER& sh = ctx->sh;
  if (!ctx->job_pool || !ctx->pps.entropy_coding_sync_enabled_flag || sh.num_entry_point_offsets == 0) return false;
  if (ctx->next_ctb.x != 0 || ctx->next_ctb.y + sh.num_entry_point_offsets >= ctx->sps.ctb_height) return false;
  zelvo::BitReader bits = sh.entry_points;
  size_t* offset = ctx->substream_offset;
  *offset = sh.data_start;
  for (int i = 0; i < sh.num_entry_point_offsets; ++i, ++offset)
    offset[1] = HEVCDEC_skip_escaped(sh.rbsp, offset[0], uint64_t{bits.Read(sh.offset_len)} + 1);
  offset[1] = sh.rbsp.size();
  return offset[0] < offset[1];
}

bool HEVCDEC_decode_slice_wpp(HEVCDEC_CONTEXT* ctx) {
  Segment segment = {ctx, ctx->next_ctb};
  ctx->wavefront_error = false;
  ctx->job_pool->Execute(HEVCDEC_decode_entry_wpp, &segment, ctx->sh.num_entry_point_offsets + 1);
  return !ctx->wavefront_error;
}
