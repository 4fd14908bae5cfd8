#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "demux/front_end/IDMXParser.h"
#include "demux/front_end/PictureGroup.h"
#include "demux/front_end/StampClock.h"
#include "demux/mpeg2_demux/FrameFinder.h"
#include "demux/mpeg2_demux/MPEG2Demux.h"
#include "demux/payload/PayloadDecryption.h"

// Frames of MPEG-2 program and transport streams: payloads of one stream and one time stamp. Nothing in most streams
// says where a frame ends, so it is the next one that finishes it. In a program stream payloads follow each other; the
// packets of a transport stream come mixed. The video of others than the maker's devices is cut by what it holds.
class CIDMXMPEG2Splitter : public CIDMXParser {
 public:
  uint32_t CreateHandle(const IDMX_PARAM* param) override;
  uint32_t InputData(uint8_t* data, uint32_t length, uint32_t* remaining) override;
  uint32_t SetOutputType(uint32_t type) override;
  uint32_t DestroyHandle() override;
  uint32_t ResetSplit() override;
  uint32_t ResetBaseTimeNum() override;
  uint32_t SetNextTime(uint32_t time) override;

 private:
  struct Identity {
    uint32_t stream_key;
    uint32_t stream_type;
    uint32_t stream_id;
    uint32_t pts;
    bool operator==(const Identity&) const = default;
  };
  struct Track : VideoTrack {
    uint32_t stream_id = 0;
    std::optional<uint32_t> first_number;
  };

  // What the last payload of a frame said.
  struct Origin {
    Identity identity = {};
    Track* track = nullptr;
    bool has_video = false;  // the program's map names one
    bool has_maker = false;
    uint32_t scrambling = 0;
    RTP_DEVICE_INFO device = {};
    MPEG2_ES_INFO stream = {};
  };
  struct Assembly {
    zelvo::FrameBuffer bytes;
    Origin origin;
    uint32_t pts = 0;       // of the first payload
    bool complete = false;  // unless more follows at once
    // Gathers in the place of bytes, for as long as its stream keeps its kind.
    std::optional<zelvo::FrameFinder> finder;

    bool IsOpen() const { return bytes.Size() != 0 || finder; }
  };
  // A payload that a finder has got, and whose packet is to be given again.
  struct Added {
    Assembly* assembly;
    Identity identity;
    uint32_t length;
    bool begins_frame;
  };

  // Private data in front of a recording's first picture, which tells from when times count.
  struct Early {
    std::vector<uint8_t> bytes;
    Origin origin;
    uint32_t pts;
  };

  uint32_t InitDemux();
  static Identity IdentityOf(const _MPEG2_DEMUX_OUTPUT_& payload) {
    return {payload.stream_key, payload.stream_type, payload.stream_id, payload.pts};
  }
  uint32_t ProcessEnd();
  uint32_t FinishFrames(const _MPEG2_DEMUX_OUTPUT_& next);
  void ForgetAdded();
  uint32_t AddToFinder(const _MPEG2_DEMUX_OUTPUT_& payload);
  uint32_t ProcessFound(Assembly* assembly, const zelvo::FrameFinder::Frame& frame);
  uint32_t ProcessRest(Assembly* assembly);
  bool WaitsForFirstPicture(const Assembly& sound) const;
  bool IsStarted() const;
  bool IsCounting();
  uint32_t KeepEarly(Assembly* assembly);
  uint32_t ProcessEarly();
  Assembly* FindFinished(const Identity& next);
  Assembly* FindLeftBehind(const _MPEG2_DEMUX_OUTPUT_& next);
  Assembly* FindAssembly(uint32_t stream_key);
  uint32_t ProcessPayload(const _MPEG2_DEMUX_OUTPUT_& payload);
  uint32_t ProcessFrame(Assembly* assembly);
  bool IsUnnamedVideo(std::span<const uint8_t> packet);
  uint32_t ProcessVideo(int64_t now);
  void CountFrom(int64_t now);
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

  std::array<Assembly, 20> assemblies_;  // the frames that are being gathered, one a stream
  std::optional<Added> added_;
  std::vector<Early> early_;
  bool is_recording_ = false;
  bool has_payload_ = false;
  bool jumped_ = false;  // what comes next isn't behind the last packet, or is that packet again
  Origin origin_;        // of the frame that is being handed out

  std::array<Track, 20> tracks_;
  uint32_t track_count_ = 0;
  zelvo::StampClock stamps_;  // all streams of a program share the clock
  std::optional<int64_t> first_audio_time_;
  int64_t last_video_time_ = 0;

  zelvo::PictureGroup group_;
  uint32_t group_pts_ = 0;  // the smallest, as are the times
  int64_t group_time_ = 0;
  uint32_t group_smart_time_ = 0;

  DECRYPT_PARAM watermark_ = {};
  int64_t watermark_time_ = 0;

  uint32_t unnamed_packets_ = 0;
  uint32_t without_map_ = 0;  // bytes at the start of the next data
  bool raw_mode_ = false;
  zelvo::FrameBuffer raw_;
};
