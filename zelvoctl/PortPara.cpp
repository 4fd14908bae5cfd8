/*
 * Holds the records of all ports, with the rules for translating errors, stepping speeds and going
 * back to defaults. Setters keep the player's own error code, and it becomes a public number only
 * when GetErrorCode is asked. Callbacks are copied out under their own mutex, because the player's
 * threads read them without the port's.
 */
#include "zelvoctl/PortPara.h"

#include <algorithm>

#include "ZelvoPlayer.h"

constinit std::array<CPortPara, kPortCount> g_cPortPara;
// Without a destructor nothing is torn down at exit, while the player's threads may still read a
// record.
static_assert(std::is_trivially_destructible_v<CPortPara>);

namespace {

constexpr int kSpeeds[] = {-16, -8, -4, -2, 1, 2, 4, 8, 16};

// There is no -1 or 0 in the table: one step down from 1 is -2. An unknown speed, or a step past
// 16 or -16, gives 0.
int SpeedBeside(int speed, int step) {
  const int* place = std::find(std::begin(kSpeeds), std::end(kSpeeds), speed);
  if (place == std::end(kSpeeds)) return 0;
  place += step;
  return place < std::begin(kSpeeds) || place == std::end(kSpeeds) ? 0 : *place;
}

}  // namespace

int GetFastSpeed(int speed) {
  return SpeedBeside(speed, 1);
}
int GetSlowSpeed(int speed) {
  return SpeedBeside(speed, -1);
}

uint32_t CPortPara::GetErrorCode() const {
  const uint32_t code = last_error_;
  // Fisheye views have numbers of their own.
  if ((code >= 0x500 && code <= 0x509) || (code >= 0x510 && code <= 0x515) || code == 0x517) {
    // 0x503 gives the base plus 3, and 0x512 gives 2 + 10, the base plus 12.
    return ZELVO_FISHEYE_ERROR + (code & 0xF) + (code >= 0x510 ? 10 : 0);
  }
  switch (code) {
    case MP_OK:
    case MP_E_SOUND_OUTPUT:  // playing goes on without sound
      return ZELVO_NOERROR;
    case MP_E_HANDLE:
      return ZELVO_BAD_PORT;
    case MP_E_END_OF_DATA:
      return ZELVO_END_OF_DATA;
    case MP_E_NO_MEMORY:
      return ZELVO_MEMORY_ERROR;
    case MP_E_ORDER:
    case MP_E_NOT_READY:
      return ZELVO_ORDER_ERROR;
    case MP_E_NEED_MORE_DATA:
      return ZELVO_NEED_MORE_DATA;
    case MP_E_NO_ROOM:
    case MP_E_VIDEO_PENDING:
    case MP_E_SOUND_PENDING:
      return ZELVO_BUFFER_FULL;
    case MP_E_PARAMETER:
      return ZELVO_PARA_OVER;
    case 0x80000009:
      return 19;
    case MP_E_DECODE:
      return ZELVO_DECODE_ERROR;
    case MP_E_NO_PICTURE:
      return ZELVO_NO_PICTURE;
    case MP_E_NO_KEY_FRAME:
      return ZELVO_NO_KEY_FRAME;
    case MP_E_SMALL_BUFFER:
      return ZELVO_SMALL_BUFFER;
    default:
      return ZELVO_NOT_SUPPORTED;
  }
}

DecodeCallback CPortPara::GetDecode(const uint8_t* frame, uint32_t length) const {
  std::lock_guard lock(callbacks_mutex_);
  DecodeCallback decode = callbacks_.decode;
  // The size is tested for a negative value before the cast, which would make it huge.
  if (decode.function && decode.buffer && frame && decode.size >= 0 && length <= static_cast<uint32_t>(decode.size)) {
    std::copy_n(frame, length, decode.buffer);
  } else {
    decode.buffer = nullptr;
  }
  return decode;
}

void CPortPara::ResetParas() {
  {
    std::lock_guard lock(callbacks_mutex_);
    callbacks_ = {};
  }
  last_width = last_height = 0;
  jpeg_quality = kDefaultJpegQuality;
  decode_streams = 3;
  no_display = false;
  window = nullptr;
  display_type = 1;
}

void CPortPara::Reset() {
  // ResetParas leaves the last error, the open mode and the display buffers alone, so they are
  // reset here.
  ResetParas();
  last_error_ = MP_OK;
  open_mode = kNothingOpen;
  display_buffers = 6;
}
