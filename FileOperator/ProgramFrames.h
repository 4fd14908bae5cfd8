#pragma once

#include <deque>

#include "FileOperator/MpegPackets.h"
#include "ZelvoFile.h"
#include "common/MediaTypes.h"
#include "demux/payload/SmartFrame.h"
#include "demux/payload/VideoCodecInfo.h"

// The frames of a program stream. In the recorders' own streams the packet headers tell where frames begin and what
// they are; in others the video itself has to be looked at.
class ProgramFrames {
 public:
  // An index joins what belongs to one frame, and looks for pictures that need no more than a key frame. Packets are
  // everything that recorders mark as such, private data, too.
  enum Use { kIndex, kPackets };
  // begin: where the maps are looked for.
  explicit ProgramFrames(const zelvo::InputFile& file, uint64_t begin = 0, Use use = kIndex)
      : use_(use), packets_(file, kMpeg2ProgramStream, begin) {}

  enum Type { kB, kP, kSmartP, kI, kAudio, kPrivate };
  struct Frame {
    uint64_t position = 0;  // of its first packet, the pack header and the map included
    uint64_t end = 0;
    Type type = kPrivate;
    int64_t time = 0;  // 45 kHz
    uint32_t number = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t shown_width = 0;  // what a clip of the picture leaves
    uint32_t shown_height = 0;
    uint32_t b_count = 0;      // pictures that follow in the same numbers
    uint32_t interval = 1800;  // 45 kHz
    MEDIA_SYSTEM_TIME device_time = {};
    VIDEO_CODEC_INFO codec = {};  // where the video was looked at

    bool IsVideo() const { return type <= kI; }
  };
  // False at the end of the file.
  bool Next(Frame* frame);
  void MoveTo(uint64_t position);
  // To a place behind all that was read.
  void MoveOn(uint64_t position) {
    clock_.JumpAhead();
    MoveTo(position);
  }
  // To a key frame of that time.
  void MoveTo(uint64_t position, int64_t ms) {
    clock_ = ClockFrom(ms);
    MoveTo(position);
  }

  bool IsMakers() const { return is_makers_; }
  bool IsSmart() const { return is_smart_; }
  // From where a frame can be read by somebody who knows no map yet.
  uint64_t MapPosition(const Frame& frame) const {
    return is_makers_ ? frame.position : std::min(frame.position, first_map_.value_or(UINT64_MAX));
  }
  // Of the last that were read.
  uint64_t AnalysisPosition() const { return analysis_; }
  uint32_t AudioCodec() const { return audio_codec_; }
  const MPEG2_ES_INFO& Audio() const { return audio_; }

 private:
  void TakePacket(const MpegPackets::Packet& packet);
  void TakeMakers(const MpegPackets::Packet& packet);
  bool RefersToKey(const _MPEG2_DEMUX_OUTPUT_& payload);
  void TakeOther(const MpegPackets::Packet& packet);
  void EndOther();
  void FinishVideo(Frame frame, uint32_t codec, std::span<const uint8_t> data);
  void FinishFound(const MainVideo::Frame& found);
  void Finish(const Frame& frame) { ready_.push_back(frame); }
  void EndRecord();

  bool IsSplit(uint32_t codec) const;

  const Use use_;
  MpegPackets packets_;
  zelvo::StampClock clock_;
  std::deque<Frame> ready_;
  bool is_makers_ = false;
  bool is_smart_ = false;
  zelvo::KeyReferences references_;
  std::optional<uint64_t> first_map_;
  uint64_t analysis_ = 0;
  uint32_t audio_codec_ = 0;
  MPEG2_ES_INFO audio_ = {};

  bool in_unit_ = false;
  Frame unit_;                   // what the packets since the end of the last unit tell
  bool has_head_ = false;        // it begins with a pack or map
  std::optional<Frame> record_;  // the unit, when so far it has nothing but analysis data
  uint32_t frame_number_ = 0;    // of the last pack header
  uint32_t counted_ = 0;         // frames of streams without numbers
  MEDIA_SYSTEM_TIME time_ = {};  // of the device, carried on from key frame to key frame
  int64_t last_time_ = 0;
  bool has_pending_ = false;
  Frame pending_;  // a picture whose further parts may come

  MainVideo video_;  // of an index; packets are cut where the file's are
  std::vector<uint8_t> gathered_;
  uint32_t gathered_id_ = 0;
  uint32_t gathered_codec_ = 0;
  uint32_t gathered_pts_ = 0;
  uint64_t other_end_ = 0;
};
