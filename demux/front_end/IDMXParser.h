#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "demux/IDemux.h"
#include "demux/front_end/FrameBuffer.h"
#include "demux/payload/MakerDescriptors.h"
#include "demux/payload/VideoCodecInfo.h"

// What the parsers of all formats share: the application's key, the frame in the making, the device's clock.
class CIDMXParser : public IDMXBaseInterface {
 public:
  ~CIDMXParser() override;
  uint32_t SetDecrptKey(const uint8_t* key, uint32_t bits, uint32_t type) override;

 protected:
  static constexpr uint32_t kKeyBytes = 16;
  static constexpr float kUsualRate = 25;

  // Null without a key.
  const uint8_t* Key() const { return key_ ? key_->data() : nullptr; }
  bool IsLocked(uint32_t encryption) const { return encryption != 0 && !key_; }

  // The calendar time starts anew with every key frame and runs with the stream's time in between.
  void SetDeviceTime(const _ZR_SYSTEMTIME& time);
  void AdvanceDeviceTime(int32_t ms);

  // What the stream's own description says of a video frame.
  static void DescribeVideo(const MPEG2_ES_INFO& stream, _IDMX_VIDEO_INFO* video);
  static uint32_t FrameInterval(float rate);
  // Reads the frame's headers; a frame type that can't be told is kIdmxUnreadable.
  static uint32_t ReadCodecInfo(uint32_t codec, std::span<const uint8_t> frame, VIDEO_CODEC_INFO* info);

  zelvo::FrameBuffer frame_;
  _IDMX_SYSTEMTIME device_time_{};

 private:
  std::optional<std::array<uint8_t, kKeyBytes>> key_;
};
