#pragma once

#include <array>
#include <memory>
#include <optional>

#include "common/MediaHeader.h"
#include "demux/front_end/IDMXParser.h"
#include "demux/front_end/StampClock.h"
#include "demux/payload/PayloadDecryption.h"
#include "demux/rtp_demux/RTPDemux.h"

// Frames of an RTP session: payloads of one kind up to the one with the packet's marker. Parameter sets that were
// sent as a frame of their own go with the picture behind them.
class CIDMXRTPSplitter : public CIDMXParser {
 public:
  uint32_t CreateHandle(const IDMX_PARAM* param) override;
  uint32_t SetSession(const IDMX_SESSION& session) override;
  // The first data are the media header behind its length, as packets are.
  uint32_t InputData(uint8_t* data, uint32_t length, uint32_t* remaining) override;
  uint32_t SetOutputType(uint32_t) override { return kIdmxRefused; }
  uint32_t DestroyHandle() override;
  uint32_t ResetSplit() override;
  uint32_t ResetBaseTimeNum() override;

 private:
  // A frame in the making, and what its last payload said.
  struct Assembly {
    zelvo::FrameBuffer bytes;
    size_t clear = 0;    // bytes in front that are deciphered already
    bool waits = false;  // a whole frame of parameter sets, for the picture that they belong to
    uint32_t codec = 0;
    uint32_t time_stamp = 0;
    uint32_t encryption = 0;
    uint32_t ssrc = 0;
    bool has_maker = false;
    RTP_DEVICE_INFO device = {};
    RTP_TRACK_INFO track = {};

    void Clear();
    void Free();
  };
  struct Track : VideoTrack {
    // Of video and of what goes with it.
    int64_t TimeOf(uint32_t time_stamp) { return zelvo::FloorDivide(stamps.Extend(time_stamp), 90); }

    Assembly video;  // packets of several videos come mixed
    zelvo::StampClock stamps;
    uint32_t frames = 0;

    zelvo::StampClock audio_stamps;
    std::optional<int64_t> first_audio_time;
  };

  uint32_t TakeHeader(std::span<const uint8_t> data);
  uint32_t InitDemux();
  bool IsRepeated(std::span<const uint8_t> packet) const;
  void ProcessPayload(const _RTP_DEMUX_OUTPUT_& payload);
  uint32_t ProcessVideoPayload(const _RTP_DEMUX_OUTPUT_& payload);
  uint32_t ProcessAudioPayload(const _RTP_DEMUX_OUTPUT_& payload);
  uint32_t ProcessPrivatePayload(const _RTP_DEMUX_OUTPUT_& payload);
  uint32_t Gather(Assembly* assembly, const _RTP_DEMUX_OUTPUT_& payload, std::span<const uint8_t> bytes);
  void BeginFrame(Assembly* assembly, IdmxKind kind, uint32_t codec);
  uint32_t ProcessVideo(Track* track);
  uint32_t AddParameterSets(Assembly* video, VIDEO_CODEC_INFO* info);
  void DecryptVideo(Assembly* video);
  void GetVideoFrameInfo(Track* track, int64_t now, const VIDEO_CODEC_INFO& codec);
  _IDMX_AUDIO_INFO DescribeSound(uint32_t codec, const RTP_TRACK_INFO* track) const;
  uint32_t ProcessAudio();
  uint32_t ProcessPrivate();

  uint32_t CodecOf(uint32_t tag) const;
  Track& TrackOf(uint32_t ssrc);

  std::optional<_VEK_MEDIAINFO_> header_;
  uint32_t video_tracks_ = 1;
  uint32_t audio_tracks_ = 1;
  uint32_t private_tracks_ = 1;
  std::array<uint32_t, kIdmxMaxTracks> ssrc_ = {};
  std::optional<uint32_t> video_payload_type_;
  std::optional<uint32_t> audio_payload_type_;
  zelvo::FrameBuffer parameter_sets_;  // of the session, until the video brings its own
  std::unique_ptr<uint8_t[]> memory_;
  void* demux_ = nullptr;

  Assembly audio_;
  Assembly private_;
  std::array<uint8_t, 16> last_packet_ = {};  // its length and header, which has its number and its time
  // Of the packet that is being taken apart.
  uint32_t packet_result_ = 0;
  bool packet_waits_ = false;  // it begins another frame, and is given again

  // What a stream of no track's SSRC uses comes last.
  std::array<Track, kIdmxMaxTracks + 1> tracks_;

  DECRYPT_PARAM watermark_ = {};
  int64_t watermark_time_ = 0;
};
