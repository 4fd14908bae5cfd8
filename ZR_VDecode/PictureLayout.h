#pragma once

#include <cstdint>

#include "common/Codec.h"

// A finished picture is one block: luma, then Cr, then Cb, without gaps. Codecs want planes that begin on 16-byte
// boundaries and write whole macroblocks, so they get more room first and the picture is closed up behind them.

// Planes for a picture of that size, or the next multiples of 16, in a 64-byte aligned room.
_VEK_VIDEO_DECODER_PICTURE_PLANES PlanesInRoom(uint8_t* room, uint32_t width, uint32_t height);
// A library that writes no more than the picture can do so where packing would move the planes.
void JoinPlanes(_VEK_VIDEO_DECODER_PICTURE_PLANES& planes, uint32_t width, uint32_t height);

// What a codec has written, and which part of it is the picture. Crops and sizes are even.
struct CodedPicture {
  _VEK_VIDEO_DECODER_PICTURE_PLANES planes;
  uint32_t row;     // luma samples from one row to the next
  uint32_t rows;    // luma rows in the planes
  uint32_t fields;  // 2: the fields lie one below the other, and stay so
  uint32_t left;
  uint32_t top;
  uint32_t width;
  uint32_t height;
};

// Copies the picture to a block that begins where the room does, or before it.
void PackPicture(const CodedPicture& coded, uint8_t* picture);

// The payload of a watermark record of a stream.
struct WatermarkPayload {
  const uint8_t* data = nullptr;
  uint32_t length = 0;
};
WatermarkPayload ReadWatermark(const uint8_t* record, int32_t length);
