#pragma once

#include <cstdint>
#include <span>

#include "demux/payload/PayloadDecryption.h"

// Smart H.264 and HEVC streams have few key frames, and P frames of two kinds.
enum SmartFrame : uint32_t {
  kSmartNone = 0,
  kSmartOrdinary = 2,
  kSmartRefersToKey = 3,
};

namespace zelvo {

// By the header of the frame's first slice.
SmartFrame SmartFrameType(std::span<const uint8_t> frame, StartCodes start_codes);

}  // namespace zelvo
