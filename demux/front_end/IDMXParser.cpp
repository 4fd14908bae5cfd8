#include "demux/front_end/IDMXParser.h"

#include <algorithm>
#include <cstring>

CIDMXParser::~CIDMXParser() { SetDecrptKey(nullptr, 0, 0); }

uint32_t CIDMXParser::SetDecrptKey(const uint8_t* key, uint32_t bits, uint32_t type) {
  if (type == 0) {
    if (key_) explicit_bzero(key_->data(), kKeyBytes);
    key_.reset();
    return 0;
  }
  if (type != 1 || bits != kKeyBytes * 8) return kIdmxRefused;
  if (!key) return kIdmxBadData;
  std::copy_n(key, kKeyBytes, key_.emplace().begin());
  return 0;
}

void CIDMXParser::SetDeviceTime(const _ZR_SYSTEMTIME& time) {
  device_time_ = time;
  device_time_.day_of_week = 0;
}

void CIDMXParser::AdvanceDeviceTime(int32_t ms) {
  MakeGlobalTime(ms, &device_time_);
  device_time_.day_of_week = 0;
}

void CIDMXParser::DescribeVideo(const MPEG2_ES_INFO& stream, _IDMX_VIDEO_INFO* video) {
  video->width = static_cast<uint16_t>(stream.width);
  video->height = static_cast<uint16_t>(stream.height);
  video->frame_rate = stream.frame_rate < 0.0625f ? kUsualRate : stream.frame_rate;
  video->frame_number = stream.frame_number;
  video->interlaced = static_cast<uint16_t>(stream.interlaced);
  video->stream_flags = static_cast<uint16_t>(stream.flags);
  std::copy(std::begin(stream.extended), std::end(stream.extended), video->extended);
}

uint32_t CIDMXParser::FrameInterval(float rate) {
  // Streams without a rate say 0, or the longest interval that a descriptor can hold: 93 seconds.
  constexpr float kNoRate = 0.05f;
  return rate < kNoRate ? 40 : static_cast<uint32_t>(1000 / rate);
}

uint32_t CIDMXParser::ReadCodecInfo(uint32_t codec, std::span<const uint8_t> frame, VIDEO_CODEC_INFO* info) {
  *info = {};
  uint32_t result = _RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(codec, frame.data(),
                                                                  static_cast<uint32_t>(frame.size()), info);
  return result == MP_E_NOT_SUPPORTED ? kIdmxUnreadable : result;
}
