#include "demux/front_end/IDMXParser.h"

#include <algorithm>
#include <cstring>

CIDMXParser::~CIDMXParser() {
  SetDecrptKey(nullptr, 0, 0);
}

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

void CIDMXParser::DescribeVideo(const MPEG2_ES_INFO& stream, _IDMX_VIDEO_INFO* video) {
  video->width = static_cast<uint16_t>(stream.width);
  video->height = static_cast<uint16_t>(stream.height);
  video->frame_rate = UsableRate(stream.frame_rate);
  video->frame_number = stream.frame_number;
  video->interlaced = static_cast<uint16_t>(stream.interlaced);
  video->stream_flags = static_cast<uint16_t>(stream.flags);
  std::copy(std::begin(stream.extended), std::end(stream.extended), video->extended);
}

void CIDMXParser::DescribeAudio(const MPEG2_ES_INFO& stream, _IDMX_AUDIO_INFO* audio) {
  audio->channels = static_cast<uint16_t>(stream.channels);
  audio->bits_per_sample = static_cast<uint16_t>(stream.bits_per_sample);
  audio->sample_rate = stream.sample_rate;
  audio->bit_rate = stream.bit_rate;
}

float CIDMXParser::UsableRate(float rate) {
  constexpr float kSlowest = 0.0625f;
  return rate < kSlowest ? kUsualRate : rate;
}

uint32_t CIDMXParser::TakeSmartTime(int64_t relative_time, uint32_t frame_interval) {
  constexpr int64_t kMinute = 60000;
  const uint32_t time = smart_time_.value_or(static_cast<uint32_t>(relative_time - kMinute));
  smart_time_ = time + frame_interval;
  return time;
}

uint32_t CIDMXParser::FrameInterval(float rate) {
  // Streams without a rate say 0, or the longest interval that a descriptor can hold: 93 seconds.
  constexpr float kNoRate = 0.05f;
  return rate < kNoRate ? 40 : static_cast<uint32_t>(1000 / rate);
}

uint32_t CIDMXParser::ReadCodecInfo(uint32_t codec, std::span<const uint8_t> frame, VIDEO_CODEC_INFO* info) {
  *info = {};
  uint32_t result =
      _RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(codec, frame.data(), static_cast<uint32_t>(frame.size()), info);
  return result == MP_E_NOT_SUPPORTED ? kIdmxUnreadable : result;
}
