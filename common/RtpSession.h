#pragma once

#include <cstdint>

constexpr uint32_t kFirstDynamicPayload = 96;

// What a session text says of an RTP stream. The writer zeroes it first.
struct _RTP_SESSION_STREAM_ {
  uint32_t kind;  // 1 video, 0 audio
  uint32_t codec;
  uint32_t payload_type;
  uint32_t clock_rate;
  uint32_t ssrc;
  uint32_t camera_mark;
  uint32_t reserved;
  uint8_t config[1024];
  uint32_t config_length;
};

struct _RTP_SESSION_IF_ {
  _RTP_SESSION_STREAM_ stream[3];
  uint32_t stream_count;
};
static_assert(sizeof(_RTP_SESSION_IF_) == 3 * 1056 + 4);

// The last video (kind 1) or sound (kind 0) whose payload type is the sender's own choice, or null.
inline const _RTP_SESSION_STREAM_* FindDynamicStream(const _RTP_SESSION_IF_& session, uint32_t kind) {
  const _RTP_SESSION_STREAM_* found = nullptr;
  for (uint32_t i = 0; i < session.stream_count && i < 3; ++i) {
    const _RTP_SESSION_STREAM_& stream = session.stream[i];
    if (stream.kind == kind && stream.payload_type >= kFirstDynamicPayload) found = &stream;
  }
  return found;
}
