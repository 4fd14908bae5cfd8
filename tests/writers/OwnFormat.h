#pragma once

#include <vector>

#include "tests/writers/ByteString.h"

namespace writers {

struct OwnBlock {
  uint16_t type;  // 0x1001 audio; 0x1003, 0x1004, 0x1005 video I, P, B; 0x2001 and others private
  ByteString data;
  uint32_t encryption = 0;
  bool interlaced = false;
  bool has_header = false;  // as the pictures of the private H.264 profile do
};

struct OwnGroup {
  uint32_t number;
  uint32_t time;  // 1/64 s
  uint32_t type;  // 0x1001 opens a key frame's group
  std::vector<OwnBlock> blocks;
  uint32_t width = 176;
  uint32_t height = 144;
  uint32_t frame_rate = 25;
  uint32_t device_time = 0;
};

struct DeviceTime {
  uint32_t year, month, day, hour, minute, second;
};
uint32_t PackTime(const DeviceTime& time);

struct MediaHeader {
  uint16_t system_format;
  uint16_t video_codec;
  uint16_t audio_codec = 0;
  uint8_t channels = 1;
  uint8_t bits = 16;
  uint32_t sample_rate = 8000;
  uint32_t bit_rate = 64000;
};
ByteString WriteMediaHeader(const MediaHeader& header);
ByteString WriteOwnGroup(const OwnGroup& group);

// One recording: a media header, then video and sound in groups of one block with a steady clock.
class OwnFormatWriter {
 public:
  explicit OwnFormatWriter(const MediaHeader& header) : bytes_(WriteMediaHeader(header)) {}

  void Video(const ByteString& frame, char type);
  void Audio(const ByteString& frame);
  void Group(const OwnGroup& group) { bytes_.Add(WriteOwnGroup(group)); }

  uint32_t VideoTime() const { return frames_ * 64 / 25; }  // 1/64 s, of the next frame
  const ByteString& Bytes() const { return bytes_; }

 private:
  ByteString bytes_;
  uint32_t frames_ = 0;
};

}  // namespace writers
