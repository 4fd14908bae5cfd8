#include <algorithm>
#include <cstring>

#include "codecs/avc/avc_decoder.h"

namespace {

struct Lines {
  const uint8_t* first;
  ptrdiff_t step;
  int count;
};

void copy_lines(uint8_t* to, const Lines& lines, int width) {
  for (int y = 0; y < lines.count; ++y)
    std::memcpy(to + y * ptrdiff_t{width}, lines.first + y * lines.step, static_cast<size_t>(width));
}

}  // namespace

void AVCDEC_get_display_frame(AVCDEC_CONTEXT* ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record) {
  const int width = ctx->frame->output_width;
  record->frame_info[0] = ctx->field_pic;
  record->width = static_cast<uint32_t>(width);
  record->height = static_cast<uint32_t>(ctx->height);
  record->attribute = static_cast<uint32_t>(ctx->frame->output_poc);
  constexpr uint8_t kForgetAll = 5;
  record->order_reset =
      std::count(ctx->frame->mmco_operations, ctx->frame->mmco_operations + ctx->frame->mmco_count, kForgetAll) > 0;

  const ptrdiff_t line = ctx->width + 2 * kAvcSideBorder;
  const uint8_t* luma = ctx->cur_pic->luma + kAvcLumaBorder * line + kAvcSideBorder;
  const uint8_t* chroma = ctx->cur_pic->chroma + kAvcChromaBorder * line + kAvcSideBorder;
  // Fields leave one below the other.
  const int fields = 1 + ctx->field_pic;
  const int luma_lines = ctx->height / fields;
  const int chroma_lines = luma_lines / 2;
  const _VEK_VIDEO_DECODER_PICTURE_PLANES& planes = record->picture[0];
  for (int field = 0; field < fields; ++field) {
    copy_lines(planes.y + field * ptrdiff_t{luma_lines} * width, {luma + field * line, fields * line, luma_lines},
               width);
    const uint8_t* pairs = chroma + field * line;
    if (record->nv12) {
      copy_lines(planes.cb + field * ptrdiff_t{chroma_lines} * width, {pairs, fields * line, chroma_lines}, width);
    } else {
      const ptrdiff_t offset = field * ptrdiff_t{chroma_lines} * (width / 2);
      AVCDEC_simd_funcs.nv12toyv12_cr(pairs, planes.cb + offset, planes.cr + offset, width / 2, chroma_lines,
                                      static_cast<int>(fields * line));
    }
  }
}
