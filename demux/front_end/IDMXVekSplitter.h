#pragma once

#include <memory>
#include <optional>

#include "demux/front_end/DeviceClock.h"
#include "demux/front_end/IDMXParser.h"
#include "demux/front_end/PictureGroup.h"
#include "demux/vek_demux/VekDemux.h"

// Frames of the own stream format. Every block is a frame, but the pictures of a group of the private H.264
// profile, a P picture and the B pictures behind it, travel as one.
class CIDMXVekSplitter : public CIDMXParser {
 public:
  uint32_t CreateHandle(const IDMX_PARAM*) override { return 0; }
  // The first data begin with the media header.
  uint32_t InputData(uint8_t* data, uint32_t length, uint32_t* remaining) override;
  uint32_t SetOutputType(uint32_t) override { return kIdmxRefused; }
  uint32_t DestroyHandle() override;
  uint32_t ResetSplit() override;
  uint32_t ResetBaseTimeNum() override;

 private:
  uint32_t InitVEKDemux(const uint8_t* header);
  uint32_t ProcessPayload(const _VEK_DEMUX_OUTPUT_& payload);
  uint32_t ProcessVideo(const _VEK_DEMUX_OUTPUT_& payload);
  void CountFrom(const _VEK_DEMUX_OUTPUT_& payload);
  uint32_t ProcessAudio(const _VEK_DEMUX_OUTPUT_& payload);
  uint32_t ProcessPrivate(const _VEK_DEMUX_OUTPUT_& payload);
  zelvo::PictureGroup::Result GatherGroup(uint32_t extra_pictures);
  void Finish(IdmxKind kind, std::span<uint8_t> data);

  std::unique_ptr<uint8_t[]> memory_;
  void* demux_ = nullptr;
  bool without_video_ = false;  // nothing here will ever start the stream
  bool started_ = false;

  zelvo::PictureGroup group_;
  _IDMX_VIDEO_INFO group_video_{};  // of its first picture
  uint32_t group_time_ = 0;
  zelvo::DeviceClock clock_;

  std::optional<uint32_t> first_video_time_;
  std::optional<uint32_t> first_frame_number_;
  std::optional<uint32_t> first_audio_time_;
  uint32_t video_time_ = 0;
};
