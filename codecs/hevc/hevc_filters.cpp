#include <algorithm>

#include "codecs/hevc/hevc_decoder.h"

// The filters follow the decoding by a few rows of samples, and the copy to the caller follows them, while those rows
// are in the cache. Whole rows make the order of CTBs, which tiles and wavefronts change, of no account.

void HEVCDEC_hls_filters(HEVCDEC_CONTEXT* ctx, int ctb_row) {
  const int size = 1 << ctx->sps.log2_ctb_size;
  const int top = ctb_row * size;
  const int height = std::min(size, ctx->sps.height - top);
  const bool last = ctb_row == ctx->sps.ctb_height - 1;
  const auto run = [&](auto filter, int lag) {
    const int end = last ? height : size - lag;
    if (ctb_row > 0) filter(ctb_row - 1, size - lag, size);
    if (end > 0) filter(ctb_row, 0, end);
  };
  run([&](int row, int from, int to) { HEVCDEC_deblocking_filter(*ctx, row, from, to); }, kHevcFilterLag / 2);
  if (ctx->sps.sao_enabled_flag)
    run([&](int row, int from, int to) { HEVCDEC_sao_filter(ctx, row, from, to); }, kHevcFilterLag);

  const int final_rows = last ? ctx->sps.height : top + size - kHevcFilterLag;
  HEVCDEC_thread_report_progress(ctx->current_picture, last ? kHevcComplete : final_rows);
  HEVCDEC_get_display_frame(*ctx, std::max(top - kHevcFilterLag, 0), final_rows);
}
