#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "demux/IDemux.h"
#include "demux/front_end/DeviceClock.h"
#include "demux/front_end/FrameBuffer.h"
#include "demux/payload/MakerDescriptors.h"
#include "demux/payload/SmartFrame.h"
#include "demux/payload/VideoCodecInfo.h"

// What the parsers of all formats share: the application's key, and the frame in the making.
class CIDMXParser : public IDMXBaseInterface {
 public:
  ~CIDMXParser() override;
  uint32_t SetDecrptKey(const uint8_t* key, uint32_t bits, uint32_t type) override;
  uint32_t OutputData(_IDMX_FRMAE_INFO* frame) override;

 protected:
  static constexpr uint32_t kKeyBytes = 16;
  static constexpr float kUsualRate = 25;
  static constexpr uint32_t kAudioDuration = 40;

  struct VideoTrack {
    bool started = false;
    std::optional<int64_t> first_time;  // ms, as all times here
    VIDEO_CODEC_INFO codec = {};        // of the last key frame
    zelvo::DeviceClock clock;
    zelvo::KeyReferences key_references;
  };

  // Null without a key.
  const uint8_t* Key() const { return key_ ? key_->data() : nullptr; }
  bool IsLocked(uint32_t encryption) const { return encryption != 0 && !key_; }

  // What the stream's own description says of a frame.
  static void DescribeVideo(const MPEG2_ES_INFO& stream, _IDMX_VIDEO_INFO* video);
  // The rest of out_.video, which the picture in frame_ and its time tell. flags: the stream's VideoFlags.
  void DescribePicture(const VIDEO_CODEC_INFO& codec, uint32_t flags, int64_t now, VideoTrack* track);
  static void DescribeAudio(const MPEG2_ES_INFO& stream, _IDMX_AUDIO_INFO* audio);
  static void GetCommonAParam(uint32_t codec, std::span<const uint8_t> frame, _IDMX_AUDIO_INFO* audio);
  // Streams that name no rate, or one that none has, play at the usual one.
  static float UsableRate(float rate);
  static uint32_t FrameInterval(float rate);
  // ms behind the first frame's time; what lies before it wraps, so that the frames keep their order and distances:
  // in reverse play, and when a clock is set back.
  static uint32_t Since(const std::optional<int64_t>& first, int64_t now);
  // Reads the frame's headers; a frame type that can't be told is kIdmxUnreadable.
  static uint32_t ReadCodecInfo(uint32_t codec, std::span<const uint8_t> frame, VIDEO_CODEC_INFO* info);

  // The running time that some streams want beside their stamps: it begins a minute before the first frame's
  // time, given in relative ms, and grows by each frame's interval.
  uint32_t TakeSmartTime(int64_t relative_time, uint32_t frame_interval);
  void RestartSmartTime() { smart_time_.reset(); }

  // For a frame of sound: sound and pictures count their times from first frames that may lie start ms apart. That
  // holds only where they share a clock, which shows in a small distance from the picture read last.
  void TellSoundStart(int64_t start, int64_t distance);

  // The frame that out_ describes is ready; data are in frame_.
  void Finish(std::span<uint8_t> data);
  // A frame that no decoder takes stands in for it, so that the application is told why it sees nothing.
  uint32_t FinishUnknownVideo();

  zelvo::FrameBuffer frame_;
  _IDMX_FRMAE_INFO out_ = {};
  bool finished_ = false;
  _IDMX_SYSTEMTIME device_time_ = {};  // of the last video frame

 private:
  std::optional<uint32_t> smart_time_;
  int32_t sound_start_ = 0;
  std::optional<std::array<uint8_t, kKeyBytes>> key_;
};
