#pragma once

#include <cstdint>

// What a session description says of its first two streams. The caller clears it.
struct RTP_TRACK_DESCRIPTION {
  uint32_t kind;  // 1 video, 0 audio
  uint32_t codec;
  uint32_t payload_type;
  uint32_t clock_rate;
  uint8_t config[1024];  // for the decoder; H.264's parameter sets each behind a start code
  uint32_t config_length;
  uint32_t sps_length;  // start code included, as in the next
  uint32_t pps_length;
  uint32_t reserved[3];
  uint32_t width;
  uint32_t height;
  uint32_t reserved2[2];
};

struct _RTP_SESSION_INFO_ {
  RTP_TRACK_DESCRIPTION track[2];
  uint32_t track_count;
};

void sdp_parse(const char* text, uint32_t length, _RTP_SESSION_INFO_* session);
