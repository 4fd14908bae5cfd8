#pragma once

#include <cstdint>

// Turns a YV12 picture of width x height into another buffer: 0 a quarter turn to the left, 1 a quarter turn to
// the right, 2 a half turn; others copy it.
void VEK_RotateImage(uint8_t* destination, const uint8_t* source, int width, int height, uint32_t mode);
