#pragma once

#include <array>
#include <memory>
#include <optional>

#include "demux/front_end/DeviceClock.h"
#include "demux/front_end/IDMXParser.h"
#include "demux/front_end/PictureGroup.h"
#include "demux/front_end/StampClock.h"
#include "demux/mpeg2_demux/MPEG2Demux.h"
#include "demux/payload/PayloadDecryption.h"

// Frames of MPEG-2 program and transport streams: payloads of one stream and one time stamp that follow each
// other. Nothing in most streams says where a frame ends, so it is the next one that finishes it.
class CIDMXMPEG2Splitter : public CIDMXParser {
 public:
  uint32_t CreateHandle(const IDMX_PARAM* param) override;
  uint32_t InputData(uint8_t* data, uint32_t length, uint32_t* remaining) override;
  uint32_t SetOutputType(uint32_t type) override;
  uint32_t DestroyHandle() override;
  uint32_t ResetSplit() override;
  uint32_t ResetBaseTimeNum() override;

 private:
  struct Identity {
    uint32_t stream_type;
    uint32_t stream_id;
    uint32_t pts;
    bool operator==(const Identity&) const = default;
  };
  struct Track {
    uint32_t stream_id = 0;
    bool started = false;
    std::optional<int64_t> first_time;  // ms, as all times here
    std::optional<uint32_t> first_number;
    VIDEO_CODEC_INFO codec = {};  // of the last key frame
    zelvo::DeviceClock clock;
  };

  uint32_t InitDemux();
  uint32_t ProcessPayload(const _MPEG2_DEMUX_OUTPUT_& payload);
  uint32_t ProcessFrame();
  uint32_t ProcessVideo(int64_t now);
  uint32_t GetVideoFrameInfo(int64_t now);
  uint32_t ProcessAudio(int64_t now);
  uint32_t ProcessPrivate(int64_t now);

  // Null when there are more streams than anyone sends.
  Track* FindTrack(uint32_t stream_id);
  // The video that sound and private data go with; null before it has shown up.
  Track* MainVideo();
  void Finish(std::span<uint8_t> data);

  uint32_t system_format_ = 0;
  std::unique_ptr<uint8_t[]> memory_;
  void* demux_ = nullptr;

  // The frame that is being gathered, and what its last payload said.
  zelvo::FrameBuffer assembly_;
  Identity identity_ = {};
  Track* track_ = nullptr;
  bool has_video_ = false;  // the program's map names one
  bool has_maker_ = false;
  uint32_t scrambling_ = 0;
  RTP_DEVICE_INFO device_ = {};
  MPEG2_ES_INFO stream_ = {};

  std::array<Track, 20> tracks_;
  uint32_t track_count_ = 0;
  zelvo::StampClock stamps_;  // all streams of a program share the clock
  std::optional<int64_t> first_audio_time_;
  int64_t last_video_time_ = 0;

  zelvo::PictureGroup group_;
  uint32_t group_pts_ = 0;  // the smallest

  DECRYPT_PARAM watermark_ = {};
  int64_t watermark_time_ = 0;

  bool raw_mode_ = false;
  zelvo::FrameBuffer raw_;
};
