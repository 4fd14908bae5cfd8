/*
 * Gathers watermark bytes while macroblocks are decoded and hands the finished record to a caller.
 * The two collectors fill separate buffers of the current frame and raise one flag on the handle;
 * the getter reads the frame of the context that watermark_ctx selects, intra buffer first.
 */
#include "codecs/avc/avc.h"
#include "codecs/avc/avc_decoder.h"
#include "codecs/avc/avc_syntax.h"
#include "codecs/support/watermark.h"

// The record lies in intra pictures: in their prediction modes, or in their chroma levels.

using namespace watermark;

void AVCDEC_get_watermark_intrapred(AVCDEC_CONTEXT* ctx) {
  ctx->handle->collected.store(true, std::memory_order_relaxed);
  if (ctx->mb_x == 0 || ctx->mb_y == 0) return;
  // Two bits for each of vertical, horizontal, DC and diagonal down right; other modes carry nothing.
  constexpr uint8_t mode_bits[9] = {1, 2, 0, 0, 3, 0, 0, 0, 0};
  uint32_t bits = 0;
  // Blocks go in coding order, not raster order: k = 6 gives x = 2, y = 1, and its mode lands in
  // bits 12 and 13.
  for (int k = 0; k < 16; ++k) {
    const int x = (k & 1) | (k >> 1 & 2);
    const int y = (k >> 1 & 1) | (k >> 2 & 2);
    bits |= uint32_t{mode_bits[ctx->ipred_cache[kCacheFirst + 8 * y + x]]} << (2 * k);
  }
  AVCDEC_FRAME& frame = *ctx->frame;
  // Bit 0 of each half is masked off, leaving 15 bits per syndrome; the one of blocks 8 to 15 goes
  // in from bit 4 up.
  collect(frame.wm_intra_buf, frame.wm_intra_size, &frame.wm_intra_count,
          static_cast<uint8_t>(syndrome(bits & 0xFFFE) | syndrome(bits >> 16 & 0xFFFE) << 4));
}

void AVCDEC_get_watermark_chromaAC(AVCDEC_CONTEXT* ctx) {
  ctx->handle->collected.store(true, std::memory_order_relaxed);
  AVCDEC_FRAME& frame = *ctx->frame;
  collect_chroma(frame.wm_chroma_buf, frame.wm_chroma_size, &frame.wm_chroma_count, ctx->coef_buf + 256);
}

int32_t AVC_GetDecoderWatermark(void* decoder, int32_t, uint8_t** record) {
  if (!decoder || !record) return static_cast<int32_t>(kCodecNullArgument);
  const auto* handle = static_cast<const AVCDEC_HANDLE*>(decoder);
  if (!handle->watermark_on.load()) return 0;
  const int32_t index = handle->watermark_ctx.load();
  if (index < 0 || index >= handle->thread_count) return static_cast<int32_t>(kCodecBadParameter);
  const AVCDEC_FRAME& frame = *handle->ctxs[index]->frame;
  *record = frame.wm_intra_buf;
  const int32_t intra = record_length(frame.wm_intra_buf, frame.wm_intra_count);
  if (intra >= 0) return intra;
  *record = frame.wm_chroma_buf;
  const int32_t chroma = record_length(frame.wm_chroma_buf, frame.wm_chroma_count);
  // If both lengths are negative, record stays on the chroma buffer and its plain count is
  // returned.
  return chroma >= 0 ? chroma : frame.wm_chroma_count;
}
