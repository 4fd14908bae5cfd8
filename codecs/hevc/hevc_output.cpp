/*
 * Copies decoded rows into the caller's planes one band at a time, interleaving the chroma planes
 * if the record asks for nv12. Bands are given in luma rows and halved for chroma. The band that
 * ends at the picture's height also clears the rows below and fills in the record's size and order
 * count, so it has to come last.
 */
#include <algorithm>
#include <cstring>

#include "codecs/hevc/hevc_decoder.h"

namespace {

template <class Sample>
void HEVCDEC_yv12_to_nv12_cr(const uint8_t* cb, const uint8_t* cr, uint8_t* dst, size_t bytes) {
  for (size_t at = 0; at < bytes; at += sizeof(Sample)) {
    std::memcpy(dst + 2 * at, cb + at, sizeof(Sample));
    std::memcpy(dst + 2 * at + sizeof(Sample), cr + at, sizeof(Sample));
  }
}

// The caller's planes have the size of the creation. What a smaller picture leaves of them is cleared.
void copy_plane(const HEVCDEC_CONTEXT& ctx, int c, uint8_t* plane, int from, int to) {
  const int half = c > 0;
  const bool pairs = half && ctx.record->nv12;
  const int shift = ctx.sps.sample_shift;
  const auto source_bytes = static_cast<size_t>(std::min(ctx.sps.width, ctx.limits.width) >> half << shift);
  const size_t bytes = source_bytes << pairs;
  // Bytes in a row of the caller's plane. For a width of 1920 with one byte a sample, chroma takes
  // 1920 as pairs and 960 as separate planes.
  const auto row = static_cast<size_t>(ctx.limits.width << shift >> (half && !pairs));
  const int rows = ctx.limits.height >> half;
  // A picture taller than the caller's planes is cut here, so nothing is written past them.
  const int end = std::min(to >> half, rows);
  for (int y = from >> half; y < end; ++y) {
    uint8_t* dst = plane + static_cast<size_t>(y) * row;
    if (pairs) {
      const auto interleave = shift ? HEVCDEC_yv12_to_nv12_cr<uint16_t> : HEVCDEC_yv12_to_nv12_cr<uint8_t>;
      interleave(ctx.Samples(1, 0, y), ctx.Samples(2, 0, y), dst, source_bytes);
    } else {
      std::memcpy(dst, ctx.Samples(c, 0, y), bytes);
    }
    if (bytes < row) std::memset(dst + bytes, 0, row - bytes);
  }
  if (to == ctx.sps.height)
    std::memset(plane + static_cast<size_t>(end) * row, 0, static_cast<size_t>(rows - end) * row);
}

}  // namespace

void HEVCDEC_get_display_frame(const HEVCDEC_CONTEXT& ctx, int from, int to) {
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record = *ctx.record;
  copy_plane(ctx, 0, record.picture[0].y, from, to);
  copy_plane(ctx, 1, record.picture[0].cb, from, to);
  if (!record.nv12) copy_plane(ctx, 2, record.picture[0].cr, from, to);
  if (to < ctx.sps.height) return;
  record.width = static_cast<uint32_t>(ctx.limits.width << ctx.sps.sample_shift);
  record.height = static_cast<uint32_t>(ctx.limits.height);
  record.attribute = static_cast<uint32_t>(ctx.poc);
}
