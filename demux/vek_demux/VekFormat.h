#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "common/MediaTypes.h"

// The maker's own stream format: behind the 40-byte media header come groups, each a group header and up to
// six blocks, each a block header and its data. Everything is little-endian.

struct GROUP_HEADER {
  static constexpr uint32_t kSize = 48;
  static constexpr uint32_t kSync = 1;
  static constexpr uint32_t kKeyFrame = 0x1001;  // as type
  static constexpr uint32_t kMaxBlocks = 6;

  uint32_t sync;
  uint32_t number;  // this and the next two counts are stored plus 0x1000
  uint32_t time;    // 1/64 s
  uint32_t kind;    // 0x1000 or 0x1001
  uint32_t block_count;
  uint32_t resolution;
  uint32_t type;
  uint32_t frame_rate;
  uint32_t packed_time;
};

struct BLOCK_HEADER {
  static constexpr uint32_t kSize = 20;
  static constexpr uint32_t kInterlaced = 0x20;  // in flags; the encryption type lies above the low byte

  uint16_t type;
  uint32_t flags;
  uint32_t length;  // of the data behind the header
};

enum VekBlockType : uint16_t {
  kVekAudio = 0x1001,
  kVekAudio2 = 0x1002,
  kVekVideoI = 0x1003,
  kVekVideoP = 0x1004,
  kVekVideoB = 0x1005,
  kVekPrivate = 0x2001,
  kVekMotionStatistics = 0x2002,
  kVekPrivate3001 = 0x3001,  // to 0x3003
};

// The older file headers in place of the media header.
struct QUINTAVEL_MEDIA_FILE_HEADER {
  static constexpr uint32_t kSize = 40;
  static constexpr uint32_t kHeaderSized = 0x20020302;  // version whose pictures all have the header's size
  static constexpr uint32_t kFieldMarked = 0x20040309;  // version whose full-height pictures are marked
  static constexpr uint32_t kPal = 0x1001;              // video standard

  uint32_t version;
  uint16_t video_standard;
  uint16_t channels;
  uint16_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t resolution;
  uint32_t audio_format;
};

struct VekSize {
  uint32_t width;
  uint32_t height;
};

// False when the data are shorter than the record; the values are the file's own.
bool ReadGroupHeader(std::span<const uint8_t> data, GROUP_HEADER* header);
bool ReadBlockHeader(std::span<const uint8_t> data, BLOCK_HEADER* header);
bool ReadFileHeader(std::span<const uint8_t> data, QUINTAVEL_MEDIA_FILE_HEADER* header);

// Offset of the next group's sync word, or the size of the data.
size_t VekFindSync(std::span<const uint8_t> data, size_t from = 0);

// The size behind a resolution code, which depends on the video standard, or the size that the code itself is.
VekSize vek_parse_video_resolution(uint32_t code, uint32_t video_standard);
_ZR_SYSTEMTIME VekUnpackTime(uint32_t packed);

// A group's time in milliseconds; in 32 bits the product would wrap after 18 hours.
constexpr uint32_t VekMilliseconds(uint64_t time) {
  return static_cast<uint32_t>(time * 1000 / 64);
}
