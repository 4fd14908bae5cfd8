/*
 * Describes a decoded picture in the caller's record and copies its finished macroblock rows out
 * of the bordered planes. Lines are packed at the output width, as NV12 or with Cb and Cr in
 * planes of their own. A bottom field is written below the whole top field.
 */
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

void AVCDEC_describe_output(AVCDEC_CONTEXT* ctx) {
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record = ctx->frame->record;
  record->frame_info[0] = ctx->field_pic;
  record->width = static_cast<uint32_t>(ctx->frame->output_width);
  record->height = record->rows ? record->rows : static_cast<uint32_t>(ctx->height);
  record->attribute = static_cast<uint32_t>(ctx->frame->output_poc);
  // Memory management operation 5 drops all references, and picture order starts anew after it.
  constexpr uint8_t kForgetAll = 5;
  record->order_reset =
      std::count(ctx->frame->mmco_operations, ctx->frame->mmco_operations + ctx->frame->mmco_count, kForgetAll) > 0;
}

void AVCDEC_output_rows(AVCDEC_CONTEXT* ctx, int first_row, int end_row) {
  const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record = ctx->frame->record;
  const int width = ctx->frame->output_width;
  // Fields leave one below the other.
  const int lines = static_cast<int>(record->rows ? record->rows : static_cast<uint32_t>(ctx->height)) >> ctx->field_pic;
  const int field = ctx->structure == kAvcBottomField;
  const int first = 16 * first_row;
  // The last macroblock row may reach past the output. With 1080 lines, row 67 gives min(1088,
  // 1080) - 1072 = 8 lines.
  const int count = std::min(16 * end_row, lines) - first;
  if (count <= 0) return;

  const ptrdiff_t line = ctx->width + 2 * kAvcSideBorder;
  const ptrdiff_t step = ctx->line_stride;
  const uint8_t* luma = ctx->cur_pic->luma + (kAvcLumaBorder + field) * line + kAvcSideBorder + first * step;
  const uint8_t* chroma = ctx->cur_pic->chroma + (kAvcChromaBorder + field) * line + kAvcSideBorder + first / 2 * step;
  const ptrdiff_t at = field * ptrdiff_t{lines} + first;
  const _VEK_VIDEO_DECODER_PICTURE_PLANES& planes = record->picture[0];
  copy_lines(planes.y + at * width, {luma, step, count}, width);
  if (record->nv12) {
    copy_lines(planes.cb + at / 2 * width, {chroma, step, count / 2}, width);
  } else {
    // at / 2 chroma lines, each half the width in either plane.
    const ptrdiff_t offset = at / 2 * (width / 2);
    AVCDEC_simd_funcs.nv12toyv12_cr(chroma, planes.cb + offset, planes.cr + offset, width / 2, count / 2,
                                    static_cast<int>(step));
  }
}
