#pragma once

#include <cstdint>

#include "common/MediaTypes.h"

// Which frames of a stream can be left out, told from their bytes.

// In a smart stream only some P frames are references.
enum SmartFrameType : uint32_t { kSmartKey = 1, kSmartPlainP = 2, kSmartReferenceP = 3 };

// 0 and the type of a P frame, or MP_E_PARAMETER for a frame that doesn't tell.
uint32_t ChecSmartFrameType(const uint8_t* data, uint32_t length, uint32_t* type);
// Fills in record.frame.smart_frame_type.
uint32_t ChangeSmartFrameType(const uint8_t* data, uint32_t length, VIDEO_DEC_PARA* record);

// Removes the slices of a layered H.264 frame that nothing above level refers to, in place. False: the frame can't be
// cut. *length becomes that of what is left, 0 when no slice is.
bool DoSkipping(uint8_t* data, uint32_t* length, uint32_t level);

// Some codecs' frames from AVI files begin with a block header, which may look like a start code.
constexpr uint32_t kBlockHeaderSize = 20;
bool HasBlockHeader(const uint8_t* data, uint32_t length);
