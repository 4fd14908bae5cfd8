/*
 * Cuts H.264 and HEVC frames into units at their start codes and translates frame types into the
 * classes of a record. GetNaluInfo walks from one FindUnit result to the next, and bytes before
 * the first unit belong to none.
 */
#include "src/WorkModule/Splitter/RecordUnits.h"

#include <span>

#include "common/MediaTypes.h"
#include "common/StartCode.h"

namespace {

using Bytes = std::span<const uint8_t>;

bool BeginsH264Unit(uint8_t header) {
  const uint32_t type = header & 31;
  // Slices, parameter sets, SEI and delimiters begin a unit; data partitions 2 to 4 don't. A
  // header of 0x67 gives type 7.
  return type == 1 || (type >= 5 && type <= 9);
}

// Offset of the next start code that a unit of the record begins with, or the size of the frame.
size_t FindUnit(uint32_t codec, Bytes frame, size_t from) {
  for (size_t at = zelvo::FindStartCode(frame, from); at + 3 < frame.size(); at = zelvo::FindStartCode(frame, at + 3)) {
    // In 00 00 00 01 67 the code is found at 1 and the unit begins at 0. HEVC units need this
    // fourth byte; a shorter code stays inside the unit.
    const bool four_bytes = at > from && frame[at - 1] == 0;
    if (codec == kCodecH264 ? BeginsH264Unit(frame[at + 3]) : four_bytes) return at - four_bytes;
  }
  return frame.size();
}

void Add(_H264_FRAME_INFO_* info, Bytes unit) {
  if (info->count < kMaxNalus) info->nalu[info->count++] = {unit.data(), static_cast<uint32_t>(unit.size())};
}

}  // namespace

uint32_t ConvertFrameType(uint32_t frame_type) {
  switch (frame_type) {
    case kFrameI:
    case kFrame1002:
      return 3;
    case kFrameP:
      return 1;
    case kFrameOneB:
    case kFrameTwoB:
    case kFrameB:
      return 0;
    case kFrame1006:
    case kFrame1007:
      return 4;
    case 0x2001:
    case 0x3001:
    case 0x4001:
    case 0x5001:
    case 0x6001:
      return 5;
    default:
      return 0xFFFFFFFF;
  }
}

uint32_t GetNaluInfo(uint32_t stream_type, _H264_FRAME_INFO_* info, const uint8_t* data, uint32_t length) {
  const Bytes frame(data, length);
  const uint32_t codec = CodecOfStreamType(stream_type);
  if (!IsVideoCodec(codec)) return MP_E_NOT_SUPPORTED;
  if (codec != kCodecH264 && codec != kCodecHevc) {
    Add(info, frame);
    return MP_OK;
  }
  for (size_t at = FindUnit(codec, frame, 0); at < frame.size();) {
    // Starts past the unit's own start code, which would otherwise be found again.
    const size_t next = FindUnit(codec, frame, at + 4);
    Add(info, frame.subspan(at, next - at));
    at = next;
  }
  return MP_OK;
}
