#pragma once

#include <vector>

#include "FileOperator/ScanBuffer.h"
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

constexpr uint64_t kTicksPerMs = 45;

// The frames of a file's main video.
class MainVideo : public zelvo::FrameFinder {
 public:
  // Passes over the payloads of any other.
  void Take(const _MPEG2_DEMUX_OUTPUT_& payload, Place place);

 private:
  std::optional<uint32_t> stream_key_;
  uint32_t stream_id_ = 0;
};

// Clocks of 45 kHz in 32 bits start over after 26 hours; these go on. Small steps back stay such.
class UnwrappedClock {
 public:
  // Counts from the first time that it is given, or from an earliest one.
  UnwrappedClock() = default;
  explicit UnwrappedClock(uint64_t earliest) : earliest_(earliest), started_(true), jumps_(true) {}

  // The next time lies anywhere behind the earliest.
  void Jump() { jumps_ = started_; }
  // Or behind the latest.
  void JumpAhead() {
    if (!jumps_) earliest_ = now_ - kMostReordered * kTicksPerMs;
    Jump();
  }
  uint64_t Take(uint32_t ticks) {
    if (!started_) now_ = earliest_ = ticks;
    started_ = true;
    if (jumps_) now_ = earliest_ + (ticks - static_cast<uint32_t>(earliest_));
    jumps_ = false;
    now_ += static_cast<uint64_t>(int64_t{static_cast<int32_t>(ticks - static_cast<uint32_t>(now_))});
    return now_;
  }

 private:
  uint64_t earliest_ = 0;
  uint64_t now_ = 0;
  bool started_ = false;
  bool jumps_ = false;
};

// For reading on from anywhere behind a key frame of that time. What is in front of it is little earlier.
inline UnwrappedClock ClockFrom(uint64_t key_ms) {
  constexpr uint64_t kMinute = 60000;
  return UnwrappedClock((key_ms - kMinute) * kTicksPerMs);
}

// The video that is followed in transport streams.
bool IsTransportVideo(uint32_t codec);
