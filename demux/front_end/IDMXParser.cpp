#include "demux/front_end/IDMXParser.h"

#include <algorithm>
#include <cstring>

#include "common/ByteReader.h"
#include "demux/payload/AdtsHeader.h"

namespace {

// The frame header lies behind segments that say how long they are.
void ReadJpegSize(std::span<const uint8_t> frame, VIDEO_CODEC_INFO* info) {
  constexpr uint32_t kBaseline = 0xFFC0;
  constexpr uint32_t kScan = 0xFFDA;
  zelvo::ByteReader in(frame);
  in.Skip(2);
  for (uint32_t marker = in.U16Be(); in.Ok() && marker != kScan; marker = in.U16Be()) {
    const uint32_t length = in.U16Be();
    if (marker == kBaseline) {
      in.Skip(1);
      info->height = in.U16Be();
      info->width = in.U16Be();
      return;
    }
    in.Skip(length < 2 ? frame.size() + 1 : length - 2);
  }
}

}  // namespace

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

void CIDMXParser::TellSoundStart(int64_t start, int64_t distance) {
  constexpr int64_t kSameClock = 3000;
  if (distance >= -kSameClock && distance <= kSameClock) sound_start_ = static_cast<int32_t>(start);
}

uint32_t CIDMXParser::FinishUnknownVideo() {
  constexpr uint8_t kFiller[4] = {};
  frame_.Clear();
  if (!frame_.Append(kFiller)) return kIdmxNoMemory;
  out_ = {};
  out_.kind = kIdmxVideo;
  out_.codec = kCodecUnknown;
  Finish(frame_.Bytes());
  return 0;
}

void CIDMXParser::Finish(std::span<uint8_t> data) {
  out_.data = data.empty() ? frame_.Bytes().data() : data.data();
  out_.length = static_cast<uint32_t>(data.size());
  out_.picture_count = out_.kind == kIdmxVideo ? out_.video.extra_pictures + 1u : 1;
  out_.time = device_time_;
  out_.sound_start = sound_start_;
  finished_ = true;
}

uint32_t CIDMXParser::OutputData(_IDMX_FRMAE_INFO* frame) {
  if (finished_) {
    *frame = out_;
    return 0;
  }
  frame->data = nullptr;
  frame->length = 0;
  return kIdmxUnreadable;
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

void CIDMXParser::DescribePicture(const VIDEO_CODEC_INFO& codec, uint32_t flags, int64_t now, VideoTrack* track) {
  _IDMX_VIDEO_INFO& video = out_.video;
  if (video.width == 0 || video.height == 0) {
    video.width = track->codec.width;
    video.height = track->codec.height;
  }
  video.frame_type = codec.frame_type;
  const bool is_smart = track->key_references.IsSmart(flags & kSmartStream, out_.codec, frame_.Bytes());
  video.video_flags = static_cast<uint16_t>(is_smart ? flags : flags & ~kSmartStream);
  video.relative_time = Since(track->first_time, now);
  video.absolute_time = static_cast<uint32_t>(now);
}

void CIDMXParser::DescribeAudio(const MPEG2_ES_INFO& stream, _IDMX_AUDIO_INFO* audio) {
  audio->channels = static_cast<uint16_t>(stream.channels);
  audio->bits_per_sample = static_cast<uint16_t>(stream.bits_per_sample);
  audio->sample_rate = stream.sample_rate;
  audio->bit_rate = stream.bit_rate;
}

// What a stream without descriptors is taken for; the decoders know better where it matters.
void CIDMXParser::GetCommonAParam(uint32_t codec, std::span<const uint8_t> frame, _IDMX_AUDIO_INFO* audio) {
  *audio = {0, 1, 16, 8000, 16000, 0, 0, 0};
  switch (codec) {
    case kCodecG711U:
    case kCodecG711A:
      audio->bit_rate = 64000;
      break;
    case kCodecMpegAudio:
      audio->sample_rate = 16000;
      audio->bit_rate = 32000;
      break;
    case kCodecG7221:
      audio->sample_rate = 16000;
      break;
    case kCodecAac: {
      const uint32_t rate = frame.size() > zelvo::kAdtsHeaderSize ? zelvo::AacSampleRate(frame[2] >> 2 & 15) : 0;
      if (rate == 0) break;
      audio->channels = static_cast<uint16_t>((frame[2] & 1) << 2 | frame[3] >> 6);
      audio->sample_rate = rate;
      audio->bit_rate = rate * 2;
      break;
    }
  }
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

uint32_t CIDMXParser::Since(const std::optional<int64_t>& first, int64_t now) {
  return static_cast<uint32_t>(now - first.value_or(now));
}

uint32_t CIDMXParser::ReadCodecInfo(uint32_t codec, std::span<const uint8_t> frame, VIDEO_CODEC_INFO* info) {
  *info = {};
  uint32_t result =
      _RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(codec, frame.data(), static_cast<uint32_t>(frame.size()), info);
  if (codec == kCodecMjpeg) ReadJpegSize(frame, info);
  return result == MP_E_NOT_SUPPORTED ? kIdmxUnreadable : result;
}
