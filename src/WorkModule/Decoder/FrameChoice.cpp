/*
 * Judges coded frames by the first bytes of their units, without decoding them. The smart frame
 * type comes from the first unit that matches a known header, and units that match none are passed
 * over. DoSkipping uses the reference bits of the same kind of header to cut slices out of the
 * caller's buffer.
 */
#include "src/WorkModule/Decoder/FrameChoice.h"

#include <cstring>
#include <span>

#include "common/ByteReader.h"
#include "common/StartCode.h"

uint32_t ChecSmartFrameType(const uint8_t* data, uint32_t length, uint32_t* type) {
  constexpr size_t kNeeded = 4;
  for (const zelvo::Unit unit : zelvo::Units({data, length}, kNeeded)) {
    if (unit[0] == 0x41 || (unit[0] == 0x02 && unit[1] == 0x02)) {
      *type = kSmartReferenceP;
      return MP_OK;
    }
    if (unit[0] == 0x21 || unit[0] == 0x01 || (unit[0] == 0x02 && unit[1] == 0x03)) {
      *type = kSmartPlainP;
      return MP_OK;
    }
  }
  return MP_E_PARAMETER;
}

uint32_t ChangeSmartFrameType(const uint8_t* data, uint32_t length, VIDEO_DEC_PARA* record) {
  RENDER_PARA& frame = record->frame;
  if ((frame.video_flags & kSmartStream) == 0) {
    frame.smart_frame_type = frame.type;
  } else if (frame.type == kFrameI) {
    frame.smart_frame_type = kSmartKey;
  } else if (frame.type == kFrameP) {
    return ChecSmartFrameType(data, length, &frame.smart_frame_type);
  }
  return MP_OK;
}

bool DoSkipping(uint8_t* data, uint32_t* length, uint32_t level) {
  const std::span<const uint8_t> frame(data, *length);
  size_t kept = 0;
  bool slice_kept = false;
  size_t at = zelvo::FindStartCode(frame);
  if (at + 3 >= frame.size()) return false;
  while (at + 3 < frame.size()) {
    const size_t next = zelvo::FindStartCode(frame, at + 3);
    const uint8_t header = frame[at + 3];
    // The mask ignores bit 2, so unit types 1 and 5 both match: 0x41 and 0x65 give 1, a parameter
    // set's 0x67 gives 3 and is kept.
    const bool slice = (header & 0x1B) == 1;
    // At level 1 a slice with header 0x41 (reference value 2) stays and one with 0x21 (value 1)
    // goes.
    if (!slice || (header >> 5 & 3u) > level) {
      // Source and target may overlap, hence memmove. kept never passes at, so no unread unit is
      // overwritten.
      std::memmove(data + kept, data + at, next - at);
      kept += next - at;
      slice_kept = slice_kept || slice;
    }
    at = next;
  }
  *length = slice_kept ? static_cast<uint32_t>(kept) : 0;
  return true;
}

bool HasBlockHeader(const uint8_t* data, uint32_t length) {
  if (length <= kBlockHeaderSize) return false;
  zelvo::ByteReader reader(data, length);
  const uint16_t type = reader.U16Le();
  return type >= 0x1003 && type <= 0x1005 && reader.U16Le() == 7;
}
