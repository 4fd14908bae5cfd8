#pragma once

#include <cstdint>
#include <optional>

#include "demux/payload/MakerDescriptors.h"

// Takes RTP packets apart, each behind a little-endian 32-bit length, and hands out what they carry: units of
// H.264, HEVC and SVAC without start codes, pieces of them, whole sound frames, private data. Payloads lie in
// the caller's data, which stay as they are and may be given again. Allocates nothing: the caller gives the memory
// and frees it at the end.

constexpr uint32_t kRtpMaxTracks = 20;

constexpr uint32_t RtpCodecTag(const char (&name)[5]) {
  uint32_t tag = 0;
  for (int i = 0; i < 4; ++i) tag = tag << 8 | static_cast<uint8_t>(name[i]);
  return tag;
}
enum RtpCodec : uint32_t {
  kRtpH264 = RtpCodecTag("H264"),
  kRtpH265 = RtpCodecTag("H265"),
  kRtpMpeg4 = RtpCodecTag("MP4V"),
  kRtpMpeg2 = RtpCodecTag("MP2V"),
  kRtpJpeg = RtpCodecTag("JPEG"),
  kRtpSvac = RtpCodecTag("SVAC"),
  kRtpAac = RtpCodecTag("AAC\0"),
  kRtpMpegAudio = RtpCodecTag("MPA "),
  kRtpG722 = RtpCodecTag("G722"),
  kRtpG726 = RtpCodecTag("G726"),
  kRtpPcmu = RtpCodecTag("PCMU"),
  kRtpPcma = RtpCodecTag("PCMA"),
  kRtpPcm = RtpCodecTag("RPCM"),
};
// The maker's own payload type: everything is in the header extension, whose profile tells the kind.
constexpr uint32_t kRtpPrivate = 112;

struct RTP_TRACK_PARAM {
  uint32_t codec;  // RtpCodec; 0 for private data
  uint32_t payload_type;
  uint32_t reserved;
  uint32_t ssrc;  // 0: not known, the payload type decides alone
  // A second payload type, which goes before the first of any track.
  std::optional<uint32_t> announced_type = {};
};

struct RTP_MAKER_PART {
  const RTP_DEVICE_INFO* device;
  const RTP_TRACK_INFO* track;
};

// Of a unit that is split over packets: its first piece comes without it.
struct RTP_UNIT_HEADER {
  uint8_t bytes[2];
  uint8_t length;
};

struct _RTP_DEMUX_OUTPUT_ {
  uint32_t track;
  uint32_t codec;  // of private data the profile
  uint32_t time_stamp;
  RTP_UNIT_HEADER unit_header;  // belongs in front of the data
  uint8_t* data;
  uint32_t length;
  bool is_private;
  bool start;  // of a unit
  bool end;
  bool marker;  // the last payload of a frame
  uint32_t encryption;
  uint32_t ssrc;
  const RTP_MAKER_PART* maker;  // null before the maker's descriptors have come
};

struct RTP_DEMUX_PARAM {
  RTP_TRACK_PARAM track[kRtpMaxTracks];
  uint32_t track_count;
  uint32_t match_mode;                                       // 0: by payload type, 1: by SSRC too
  void (*callback)(_RTP_DEMUX_OUTPUT_* output, void* user);  // or null
  void* user;
  void* memory;
  uint32_t memory_size;
};

struct RTP_DEMUX_PROCESS_PARAM {
  uint8_t* data;
  uint32_t length;
  uint32_t remaining;          // out: to be given again in front of the next data
  _RTP_DEMUX_OUTPUT_* output;  // out: the packet's last payload, or null
};

uint32_t RTPDemux_GetSDKVerision();
uint32_t RTPDemux_GetMemSize(RTP_DEMUX_PARAM* param);
uint32_t RTPDemux_Create(const RTP_DEMUX_PARAM* param, void** handle);
// Without a callback a call ends behind each packet, and only the callback sees all payloads of a packet that has
// several. 1: a packet was damaged or incomplete, or one before it is missing.
uint32_t RTPDemux_Process(RTP_DEMUX_PROCESS_PARAM* param, void* handle);
