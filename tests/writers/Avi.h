#pragma once

#include "tests/writers/ByteString.h"

namespace writers {

// An AVI file of 25 frames a second whose index names the same frame of H.264 again and again.
ByteString WriteSharedChunk(uint16_t width, uint16_t height, const ByteString& frame, uint32_t count);

}  // namespace writers
