#pragma once

#include <cstdint>
#include <span>

#include "common/MediaTypes.h"

// The maker's descriptors 0x40 to 0x44: in program stream maps, in program map tables and in header extensions
// of RTP packets.

constexpr uint16_t kCompanyMark = 0x5A52;  // "ZR"

// Of the device that recorded the stream. The own format's group headers fill the time and the encryption
// type only.
struct RTP_DEVICE_INFO {
  uint32_t encryption;  // own format; elsewhere three bits that are passed through
  uint32_t video_flags;
  uint8_t device_id[16];
  _ZR_SYSTEMTIME time;
  uint32_t time_attribute;
  int32_t time_zone;  // minutes
};

// Of one stream: the first group of fields of a video stream, the second of an audio stream.
struct MPEG2_ES_INFO {
  uint32_t frame_number;
  uint32_t width;
  uint32_t height;
  uint32_t interlaced;
  uint32_t extra_pictures;  // B pictures that follow
  uint32_t reserved;
  float frame_rate;
  uint32_t flags;  // 4: extended holds
  uint32_t extended[4];

  uint32_t channels;
  uint32_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t bit_rate;
};
using RTP_TRACK_INFO = MPEG2_ES_INFO;

namespace zelvo {

// What the descriptors of one program or RTP session have told so far.
struct MakerInfo {
  bool present;  // a descriptor 0x40 or 0x41 of the maker was seen
  uint16_t company_mark;
  uint16_t stream_version;
  RTP_DEVICE_INFO device;
};

// Reads one descriptor, tag and length included. Descriptors of other tags and lengths change nothing; 0x42
// to 0x44 count only once the maker is known, and only with a stream to describe. RTP's streams have no
// number of their own, so video and audio are told apart by the caller: null for what it hasn't.
void ReadMakerDescriptor(std::span<const uint8_t> descriptor, MakerInfo* maker, MPEG2_ES_INFO* video,
                         MPEG2_ES_INFO* audio);

}  // namespace zelvo
