/*
 * Copies decoded planes to the caller's, dropping the padding on the right and at the bottom.
 * Lines go out in portions while slices are decoded, with lines_out as the mark between them, or
 * as a whole frame on request.
 */
#include <algorithm>
#include <cstring>

#include "codecs/mpeg2/mpeg2_decoder.h"

using namespace mpeg2;

namespace {

void copy_lines(uint8_t* to, size_t width, const uint8_t* from, size_t stride, size_t first, size_t end) {
  // Without padding the lines are contiguous on both sides, so one copy will do.
  if (width == stride) {
    std::memcpy(to + first * width, from + first * stride, (end - first) * width);
    return;
  }
  for (size_t line = first; line < end; ++line) std::memcpy(to + line * width, from + line * stride, width);
}

void copy_display_lines(MP2DEC_CTX& ctx, const OutputPlanes& to, size_t first, size_t end) {
  const Planes& from = ctx.display_frame().planes;
  const auto width = static_cast<size_t>(ctx.width), stride = static_cast<size_t>(ctx.coded_width);
  copy_lines(to.y, width, from[0], stride, first, end);
  copy_lines(to.cb, width / 2, from[1], stride / 2, first / 2, end / 2);
  copy_lines(to.cr, width / 2, from[2], stride / 2, first / 2, end / 2);
}

}  // namespace

void MP2DEC_output_lines(MP2DEC_CTX& ctx, int end) {
  if (!ctx.out_frame) return;
  // Rows of macroblocks may reach below the visible height.
  end = std::min(end, ctx.height);
  if (end > ctx.lines_out) copy_display_lines(ctx, *ctx.out_frame, ctx.lines_out, end);
  ctx.lines_out = end;
}

void MP2DEC_get_display_frame(MP2DEC_CTX& ctx, const OutputPlanes& planes) {
  copy_display_lines(ctx, planes, 0, ctx.height);
}
