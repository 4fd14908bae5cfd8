#pragma once

#include <cstdint>

// What a packer of records asks of each frame that pre-recording keeps.

constexpr uint32_t kMaxNalus = 8;

struct _H264_NALU_ {
  const uint8_t* data;  // from the start code on
  uint32_t length;
};

struct _H264_FRAME_INFO_ {
  uint32_t reserved;
  uint32_t count;
  _H264_NALU_ nalu[kMaxNalus];
};

// How a record classes a MEDIA_FRAME_TYPE; 0xFFFFFFFF for anything else.
uint32_t ConvertFrameType(uint32_t frame_type);

// Adds the units of a frame to those that info holds already, as far as there is room. Streams that have no
// units count as one.
uint32_t GetNaluInfo(uint32_t stream_type, _H264_FRAME_INFO_* info, const uint8_t* data, uint32_t length);
