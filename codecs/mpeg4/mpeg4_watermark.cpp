#include <cstring>

#include "codecs/mpeg4/mpeg4_decoder.h"
#include "codecs/support/watermark.h"
#include "common/ByteReader.h"

// An encoder that marks its streams hides a record in the parities of the chroma DC levels of an I-VOP.

namespace {

constexpr uint32_t kHead = watermark::kHead;

// Also when the head has shown that there is no record.
bool finished(const MP4DEC_WATERMARK& wm) {
  return wm.byte_pos >= kHead && wm.byte_pos >= wm.length;
}

}  // namespace

void MP4DEC_restart_watermark(MP4DEC_WATERMARK& wm) {
  if (finished(wm)) return;
  wm.length = wm.byte_pos = wm.bit_pos = wm.pending = 0;
  wm.broken = false;
}

void MP4DEC_gather_watermark(MP4DEC_WATERMARK& wm, int cb_level, int cr_level) {
  if (!wm.enable || finished(wm) || wm.broken || wm.byte_pos >= wm.capacity) return;
  wm.pending |= static_cast<uint8_t>(((cb_level & 1) | (cr_level & 1) << 1) << wm.bit_pos);
  wm.bit_pos += 2;
  if (wm.bit_pos < 8) return;
  wm.buf[wm.byte_pos++] = wm.pending;
  wm.bit_pos = wm.pending = 0;
  if (wm.byte_pos == kHead && std::memcmp(wm.buf, "ZWMI", 4) == 0) {
    wm.length = kHead + zelvo::ByteReader(std::span<const uint8_t>(wm.buf + 4, 2)).U16Le();
  }
}

int32_t MP4DEC_SetDetectWatermark(void* decoder, uint32_t on) {
  if (!decoder) return static_cast<int32_t>(kCodecNullArgument);
  static_cast<MP4DEC_DECODER*>(decoder)->wm.enable = on;
  return kCodecOk;
}

int32_t MP4DEC_GetWatermark(void* decoder, const uint8_t** payload) {
  if (!decoder || !payload) return static_cast<int32_t>(kCodecNullArgument);
  MP4DEC_WATERMARK& wm = static_cast<MP4DEC_DECODER*>(decoder)->wm;
  if (!wm.enable && finished(wm)) wm.length = 0;
  *payload = wm.buf + kHead;
  return wm.length != 0 && finished(wm) ? static_cast<int32_t>(wm.length - kHead) : 0;
}
