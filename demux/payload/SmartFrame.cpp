#include "demux/payload/SmartFrame.h"

#include "common/StartCode.h"

namespace zelvo {

namespace {

SmartFrame OfUnit(uint8_t first, uint8_t second) {
  constexpr uint8_t kHevcTrailing = 0x02;
  switch (first) {
    case 0x01:
    case 0x21:
      return kSmartOrdinary;
    case 0x41:
      return kSmartRefersToKey;
    case kHevcTrailing:
      if (second == 0x03) return kSmartOrdinary;
      return second == 0x02 ? kSmartRefersToKey : kSmartNone;
    default:
      return kSmartNone;
  }
}

}  // namespace

SmartFrame SmartFrameType(std::span<const uint8_t> frame, StartCodes start_codes) {
  for (size_t at = FindStartCode(frame); at + 5 < frame.size(); at = FindStartCode(frame, at + 3)) {
    if (start_codes == StartCodes::kFourBytes && (at == 0 || frame[at - 1] != 0)) continue;
    const SmartFrame type = OfUnit(frame[at + 3], frame[at + 4]);
    if (type != kSmartNone) return type;
  }
  return kSmartNone;
}

}  // namespace zelvo
