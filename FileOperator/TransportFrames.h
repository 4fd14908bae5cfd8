#pragma once

#include "FileOperator/MpegPackets.h"
#include "ZelvoFile.h"
#include "common/MediaTypes.h"
#include "demux/payload/VideoCodecInfo.h"

// The video frames of a transport stream.
class TransportFrames {
 public:
  struct Frame {
    uint64_t position;
    uint64_t end;
    uint32_t type;  // MEDIA_FRAME_TYPE
    int64_t time;   // 45 kHz
    VIDEO_CODEC_INFO codec;
    MEDIA_SYSTEM_TIME device_time;

    int64_t ShownMs() const { return MsOf(time - (type == kFrameB ? kFrameInterval : 0)); }
  };

  // begin: where the tables are looked for.
  explicit TransportFrames(const zelvo::InputFile& file, uint64_t begin = 0)
      : packets_(file, kMpeg2TransportStream, begin) {}

  // False at the end of the file.
  bool Next(Frame* frame);
  // To a place behind all that was read.
  void MoveOn(uint64_t position);
  // To a key frame of that time.
  void MoveTo(uint64_t position, int64_t ms);

  bool HasAudio() const { return has_audio_; }
  // As the maker's descriptors tell it: not every codec does.
  const MPEG2_ES_INFO& Described() const { return described_; }
  // Of the last that were read.
  uint64_t AnalysisPosition() const { return analysis_; }
  // What looks like a frame may be none then.
  bool IsEnciphered() const { return is_enciphered_; }
  // Of the first tables when they lie in front of the frame, or that frame's own.
  uint64_t TablesPosition(const Frame& frame) const { return std::min(tables_, frame.position); }

 private:
  static constexpr int64_t kFrameInterval = 1800;  // 45 kHz

  bool ReadVideo();
  bool Type(const MainVideo::Frame& found, Frame* frame);

  MpegPackets packets_;
  MainVideo video_;
  zelvo::StampClock clock_;
  MEDIA_SYSTEM_TIME device_time_ = {};
  // At the payload before the latest: the tables in front of that one are the next frame's.
  MEDIA_SYSTEM_TIME time_before_ = {};
  uint64_t tables_ = UINT64_MAX;
  MPEG2_ES_INFO described_ = {};
  bool has_audio_ = false;
  uint64_t analysis_ = 0;
  bool is_enciphered_ = false;
};
