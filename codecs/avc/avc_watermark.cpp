#include <algorithm>
#include <bit>
#include <cstring>

#include "codecs/avc/avc.h"
#include "codecs/avc/avc_decoder.h"
#include "codecs/avc/avc_syntax.h"

// An encoder that marks its streams hides a record in the parities of intra pictures: four bits in every 15 values, as
// the syndrome of a Hamming code, so that at most one value has to change.

namespace {

// XOR of the places (1 to 15) whose bits are set.
uint8_t syndrome(uint32_t bits) {
  uint8_t h = 0;
  for (int j = 0; j < 4; ++j) {
    constexpr uint32_t places[4] = {0xAAAA, 0xCCCC, 0xF0F0, 0xFF00};
    h |= static_cast<uint8_t>((std::popcount(bits & places[j]) & 1) << j);
  }
  return h;
}

// A full buffer keeps its last byte for whatever still comes.
void collect(uint8_t* buffer, int32_t size, int32_t* count, uint8_t value) {
  const int32_t at = std::min(*count, size - 1);
  buffer[at] = value;
  *count = at + 1;
}

// The record at the start of a buffer: its length; 0 when it is not whole, -1 when there is none.
int32_t record_length(const uint8_t* buffer, int32_t count) {
  constexpr int32_t kHead = 6;
  if (count < 4 || (std::memcmp(buffer, "ZWMI", 4) != 0 && std::memcmp(buffer, "UWMI", 4) != 0)) return -1;
  if (count < kHead) return 0;
  const int32_t length = kHead + (buffer[4] | buffer[5] << 8);
  return length <= count ? length : 0;
}

}  // namespace

void AVCDEC_get_watermark_intrapred(AVCDEC_CONTEXT* ctx) {
  ctx->handle->collected.store(true, std::memory_order_relaxed);
  if (ctx->mb_x == 0 || ctx->mb_y == 0) return;
  // Two bits for each of vertical, horizontal, DC and diagonal down right; other modes carry nothing.
  constexpr uint8_t mode_bits[9] = {1, 2, 0, 0, 3, 0, 0, 0, 0};
  uint32_t bits = 0;
  for (int k = 0; k < 16; ++k) {
    const int x = (k & 1) | (k >> 1 & 2);
    const int y = (k >> 1 & 1) | (k >> 2 & 2);
    bits |= uint32_t{mode_bits[ctx->ipred_cache[kCacheFirst + 8 * y + x]]} << (2 * k);
  }
  AVCDEC_FRAME& frame = *ctx->frame;
  collect(frame.wm_intra_buf, frame.wm_intra_size, &frame.wm_intra_count,
          static_cast<uint8_t>(syndrome(bits & 0xFFFE) | syndrome(bits >> 16 & 0xFFFE) << 4));
}

void AVCDEC_get_watermark_chromaAC(AVCDEC_CONTEXT* ctx) {
  ctx->handle->collected.store(true, std::memory_order_relaxed);
  AVCDEC_FRAME& frame = *ctx->frame;
  const int16_t* levels = ctx->coef_buf + 256;
  for (int pair = 0; pair < 4; ++pair) {
    uint8_t value = 0;
    for (int block = 0; block < 2; ++block, levels += 16) {
      uint32_t parities = 0;
      for (int i = 1; i < 16; ++i) parities |= static_cast<uint32_t>(levels[i] & 1) << i;
      value |= static_cast<uint8_t>(syndrome(parities) << (4 * block));
    }
    collect(frame.wm_chroma_buf, frame.wm_chroma_size, &frame.wm_chroma_count, value);
  }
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
  return chroma >= 0 ? chroma : frame.wm_chroma_count;
}
