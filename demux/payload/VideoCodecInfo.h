#pragma once

#include <cstdint>
#include <span>

// What the headers of one video frame tell without decoding it.
struct VIDEO_CODEC_INFO {
  uint16_t width;
  uint16_t height;
  uint16_t frame_type;  // kFrameI, kFrameP or kFrameB
  uint8_t interlaced;
  uint8_t doubtful;  // an I picture of which nothing says that later ones don't refer past it
  uint8_t reference_frames;
  uint8_t frame_number_bits;  // H.264
  uint8_t partial;            // H.264: it begins in the midst of its picture
  uint8_t reserved;
  float frame_rate;  // 0 when the frame doesn't say
};
static_assert(sizeof(VIDEO_CODEC_INFO) == 16);

// How H.264 tells pictures apart, in its slice headers.
struct H264_COUNTING {
  uint32_t number_bits;
  uint32_t order_type;
  uint32_t order_bits;     // type 0
  bool order_has_changes;  // type 1
  bool may_have_fields;
};
// By a sequence parameter set from its header byte on. False when it is damaged.
bool ReadH264Counting(std::span<const uint8_t> unit, H264_COUNTING* counting);

// The length of frame_num, by a sequence parameter set of H.264 from its header byte on. 0 for video without fields.
uint32_t H264FieldNumberBits(std::span<const uint8_t> unit);

namespace _RAW_DATA_DEMUX_NAMESPACE_ {

// Writes the fields that it finds into a record that the caller cleared. 0x80000008 for data that doesn't
// begin as the codec asks, 0x80000004 for a codec or a frame type that it can't tell.
uint32_t GetVideoCodecInfo(uint32_t codec, const uint8_t* data, uint32_t length, VIDEO_CODEC_INFO* info);

}  // namespace _RAW_DATA_DEMUX_NAMESPACE_

// The same where it makes no difference why something can't be told: the frame type is then 0.
VIDEO_CODEC_INFO ReadVideoInfo(uint32_t codec, std::span<const uint8_t> frame);
