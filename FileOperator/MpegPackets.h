#pragma once

#include <vector>

#include "FileOperator/ScanBuffer.h"
#include "demux/front_end/StampClock.h"
#include "demux/mpeg2_demux/FrameFinder.h"
#include "demux/mpeg2_demux/MPEG2Demux.h"

// The packets of an MPEG-2 program or transport stream, one after the other. What its tables tell stays known when
// the walk moves elsewhere.
class MpegPackets {
 public:
  // system: kMpeg2ProgramStream or kMpeg2TransportStream.
  // begin: where the tables are looked for, and reading begins.
  MpegPackets(const zelvo::InputFile& file, uint32_t system, uint64_t begin = 0);

  struct Packet {
    uint64_t position;                    // in the file
    std::span<const uint8_t> data;        // all of it
    const _MPEG2_DEMUX_OUTPUT_* payload;  // of an elementary stream, or null

    uint64_t End() const { return position + data.size(); }
    // Of a transport stream: the table that all others are found by.
    bool IsAssociation() const { return (data[1] & 0x1F) == 0 && data[2] == 0; }
  };
  // False at the end of the file. Damaged data are passed over.
  bool Next(Packet* packet);
  void MoveTo(uint64_t position) {
    buffer_.MoveTo(position);
    jumped_ = true;
  }

 private:
  bool FindPacket();

  static constexpr size_t kTransportPacket = 188;

  const uint32_t system_;
  ScanBuffer buffer_;
  std::vector<uint64_t> memory_;
  void* demux_ = nullptr;
  bool jumped_ = false;
};

constexpr int64_t kTicksPerMs = 45;

// Of what is shown before a recording's first key frame, where the clock turns between the two, it is negative.
constexpr int64_t MsOf(int64_t ticks) {
  return zelvo::FloorDivide(ticks, kTicksPerMs);
}

// For reading on from anywhere behind a key frame of that time.
inline zelvo::StampClock ClockFrom(int64_t key_ms) {
  return zelvo::StampClock(key_ms * kTicksPerMs);
}

// The frames of a file's main video. It goes on elsewhere where recordings of several devices were joined, each with
// pids of its own.
class MainVideo {
 public:
  using Frame = zelvo::FrameFinder::Frame;

  // Passes over the payloads of any other.
  void Take(const _MPEG2_DEMUX_OUTPUT_& payload, zelvo::FrameFinder::Place place);
  // As those of the finder.
  bool Next(Frame* frame) { return (left_ && left_->Last(frame)) || finder_.Next(frame); }
  bool Last(Frame* frame) { return finder_.Last(frame); }
  void Jump() { finder_.Jump(); }

 private:
  std::optional<uint32_t> stream_key_;
  uint32_t stream_id_ = 0;
  zelvo::FrameFinder finder_;
  std::optional<zelvo::FrameFinder> left_;  // behind, with the last frame from there
};

// The video that is followed in transport streams.
bool IsTransportVideo(uint32_t codec);
