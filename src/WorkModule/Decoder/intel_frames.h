#pragma once

#include <cstdint>
#include <span>

#include "common/IntelInfo.h"

// Readers of the analysis frames that consist of plain bytes. Each fills its section only when the whole frame is
// good, and answers 0 or an MP_E_ code.
uint32_t ReadMotion(std::span<const uint8_t> frame, _MOTION_DETECT_INFO* motion);
uint32_t ReadText(std::span<const uint8_t> frame, IntelText* text);
uint32_t ReadDevice(std::span<const uint8_t> frame, IntelDevice* device);
uint32_t ReadPictureInfo(std::span<const uint8_t> frame, IntelPictureInfo* info);
uint32_t ReadFisheye(std::span<const uint8_t> frame, IntelCircle* circle);
uint32_t ReadEagleEye(std::span<const uint8_t> frame, IntelEagleEye* eagle_eye);
