#pragma once

#include <cstdint>
#include <span>

#include "common/RtpSession.h"

struct MULTIMEDIA_INFO;

// The 40 bytes that open a stream or file of the own format and describe every opened stream. Stored
// little-endian; read and written here only.
struct _VEK_MEDIAINFO_ {
  static constexpr uint32_t kSize = 40;

  uint8_t magic[4];  // "IMRZ"; older: "4HRZ", "4MRZ", "4MSZ", "2MSZ"
  uint16_t version;
  uint16_t reserved6;
  uint16_t system_format;
  uint16_t video_codec;
  uint16_t audio_codec;
  uint8_t audio_channels;
  uint8_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t audio_bit_rate;
  uint8_t reserved24;
  uint8_t session_text;  // 0x81: an SDP text is the first data
  uint8_t reserved26[14];

  bool Is(const char (&text)[5]) const;  // the magic
};
using _ZELVOSDK_VEK_MEDIAINFO_EX_ = _VEK_MEDIAINFO_;

// False when fewer than 40 bytes are there.
bool ReadMediaHeader(std::span<const uint8_t> data, _VEK_MEDIAINFO_* header);
void WriteMediaHeader(const _VEK_MEDIAINFO_& header, std::span<uint8_t, _VEK_MEDIAINFO_::kSize> out);

// The header of a stream whose format media inspection recognised. A format that pushed data can't have
// leaves 0.
void MakeMediaInfo(const MULTIMEDIA_INFO& found, _VEK_MEDIAINFO_* header);
// The header of an RTP session.
void SessionInfoConvert(const _RTP_SESSION_IF_& session, _VEK_MEDIAINFO_* header);
