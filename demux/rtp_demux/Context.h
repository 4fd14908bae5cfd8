#pragma once

#include <cstdint>
#include <span>

#include "demux/rtp_demux/RTPDemux.h"

namespace zelvo::rtp {

using Bytes = std::span<uint8_t>;

// Whether a packet, or the payload in it, is built as it should be.
enum class Parsed { kGood, kDamaged };

constexpr uint32_t kJpegSize = 65536;
constexpr uint32_t kQuantisers = 2 * 64;

struct Track {
  uint32_t codec;
  uint32_t payload_type;
  std::optional<uint32_t> announced_type;
  uint32_t reserved;
  uint32_t ssrc;
  uint16_t last_sequence;
  RTP_TRACK_INFO info;
  uint8_t quantisers[kQuantisers];  // as a JPEG sender gave them last
  bool has_quantisers;
};

// A payload that is ready. The last one of a packet waits, as only it carries the packet's marker.
struct Context {
  std::span<Track> tracks;
  bool by_ssrc;
  void (*callback)(_RTP_DEMUX_OUTPUT_*, void*);
  void* user;
  bool lost;
  MakerInfo maker;
  RTP_MAKER_PART maker_part;
  uint8_t* jpeg;  // null without a JPEG track

  // Of the current packet.
  bool marker;
  uint32_t encryption;
  uint32_t time_stamp;
  uint32_t ssrc;
  _RTP_DEMUX_OUTPUT_ output;
  bool has_output;
};

struct Unit {
  bool start = true;
  bool end = true;
  RTP_UNIT_HEADER header = {};
};

void vek_rtp_output_payload(Context& context, Track& track, Bytes data, Unit unit = {});
// Hands the waiting payload out.
void vek_rtp_flush_output(Context& context, bool last);
Track* FindTrack(Context& context, bool video);

// Whole frames behind a list of their lengths.
bool HoldsAacFrames(std::span<const uint8_t> payload);
Parsed vek_rtp_process_payload(Context& context, Track& track, Bytes payload);
Parsed vek_rtp_process_payload_jpeg(Context& context, Track& track, Bytes payload);

}  // namespace zelvo::rtp
