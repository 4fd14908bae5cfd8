#include "demux/front_end/IDMXVekSplitter.h"

#include <new>

#include "common/ByteReader.h"
#include "common/MediaHeader.h"
#include "demux/payload/PayloadDecryption.h"
#include "demux/payload/PrivateFrames.h"
#include "demux/vek_demux/VekFormat.h"

namespace {

// The two others were never played from this format.
bool IsVideo(uint32_t codec) {
  return IsVideoCodec(codec) && codec != kCodecHevc && codec != kCodecSvac;
}

bool IsAudio(uint32_t codec) {
  switch (codec) {
    case kCodecG722_1011:
    case kCodecG722_1012:
    case kCodecG722_1013:
    case kCodecMpegAudio:
    case kCodecG711U:
    case kCodecG711A:
    case kCodecG7221:
      return true;
    default:
      return false;
  }
}

}  // namespace

// header must point to at least _VEK_MEDIAINFO_::kSize bytes, which InputData checks. The demuxer
// first tells how much memory it needs and is then created with it, so memory_ has to live as long
// as demux_ is used.
uint32_t CIDMXVekSplitter::InitVEKDemux(const uint8_t* header) {
  VEK_DEMUX_PARAM param{};
  param.header = header;
  VEKDemux_GetMemSize(&param);
  memory_.reset(new (std::nothrow) uint8_t[param.memory_size]);
  if (!memory_) return kIdmxNoMemory;
  param.memory = memory_.get();
  uint32_t result = VEKDemux_Create(&param, &demux_);
  if (result != 0) {
    DestroyHandle();
    return result;
  }
  // The older headers name no codec: their magic is one of a codec that is handled.
  _VEK_MEDIAINFO_ media;
  ReadMediaHeader({header, _VEK_MEDIAINFO_::kSize}, &media);
  without_video_ = media.Is("IMRZ") && !IsVideo(media.video_codec);
  started_ = without_video_;
  return 0;
}

uint32_t CIDMXVekSplitter::InputData(uint8_t* data, uint32_t length, uint32_t* remaining) {
  finished_ = false;
  *remaining = data ? length : 0;
  if (!data) return kIdmxBadData;
  if (length == 0) return kIdmxMoreData;
  if (!demux_) {
    if (length < _VEK_MEDIAINFO_::kSize) return kIdmxMoreData;
    uint32_t result = InitVEKDemux(data);
    if (result != 0) {
      // When memory is short the input stays whole and can be given again; after another failure
      // it is given up.
      if (result != kIdmxNoMemory) *remaining = 0;
      return result;
    }
  }
  for (;;) {
    // The unread part is the tail: of 1000 bytes with 300 remaining, the demuxer gets those from
    // 700 on. InitVEKDemux consumed nothing, so the first pass still begins with the media header.
    VEK_DEMUX_PROCESS_PARAM param{
        .data = data + length - *remaining, .length = *remaining, .remaining = 0, .output = nullptr};
    VEKDemux_Process(&param, demux_);
    // No progress means that the demuxer needs more than it was given. A payload without output is
    // progress, and the loop goes on.
    if (param.remaining == *remaining) return kIdmxMoreData;
    *remaining = param.remaining;
    if (!param.output || param.output->length == 0) continue;
    uint32_t result = ProcessPayload(*param.output);
    if (result != 0 || finished_) return result;
  }
}

uint32_t CIDMXVekSplitter::ProcessPayload(const _VEK_DEMUX_OUTPUT_& payload) {
  frame_.Clear();
  if (!frame_.Append({payload.data, payload.length})) return kIdmxNoMemory;
  out_ = {};
  out_.codec = payload.codec;
  out_.encryption = payload.device->encryption;
  if (IsVideo(payload.codec)) return ProcessVideo(payload);
  if (payload.kind == kIdmxVideo) return FinishUnknownVideo();
  if (IsAudio(payload.codec)) return ProcessAudio(payload);
  if (payload.codec == kCodecPrivateData) return ProcessPrivate(payload);
  return 0;
}

uint32_t CIDMXVekSplitter::ProcessVideo(const _VEK_DEMUX_OUTPUT_& payload) {
  bool private_profile = payload.codec == kCodecPrivateH264;
  // The right key may come later, when a file's index has long counted from its first frame.
  if (out_.encryption != 0) CountFrom(payload);
  // A locked picture still goes out, but empty and marked, and started_ stays as it was.
  if (IsLocked(out_.encryption)) {
    out_.encryption |= kIdmxNoKey;
    Finish(kIdmxVideo, {});
    return 0;
  }
  // In this format JPEG stays clear, whatever its block says.
  if (out_.encryption != 0 && payload.codec != kCodecMjpeg) {
    // The block header in front of the private profile's pictures is never enciphered.
    auto picture = frame_.Bytes().subspan(private_profile ? BLOCK_HEADER::kSize : 0);
    zelvo::DecryptVideo(payload.codec, picture, Key(), zelvo::EncryptionRounds(out_.encryption),
                        zelvo::StartCodes::kFourBytes);
  }

  VIDEO_CODEC_INFO codec;
  uint32_t result = ReadCodecInfo(payload.codec, frame_.Bytes(), &codec);
  if (result != 0) return result;
  if (!started_ && codec.frame_type != kFrameI) return 0;
  started_ = true;

  const MPEG2_ES_INFO& stream = *payload.stream;
  CountFrom(payload);
  _IDMX_VIDEO_INFO& video = out_.video;
  DescribeVideo(stream, &video);
  if (video.width == 0 || video.height == 0) {
    video.width = codec.width;
    video.height = codec.height;
  }
  video.frame_type = codec.frame_type;
  video.relative_frame_number = stream.frame_number - *first_frame_number_;
  video.relative_time = payload.time - *first_video_time_;
  video.frame_interval = FrameInterval(stream.frame_rate);
  video_time_ = payload.time;

  if (private_profile) {
    const zelvo::PictureGroup::Result result_of_group = GatherGroup(stream.extra_pictures);
    if (result_of_group == zelvo::PictureGroup::Result::kDamaged) return kIdmxRefused;
    if (result_of_group == zelvo::PictureGroup::Result::kNoMemory) return kIdmxNoMemory;
    if (result_of_group != zelvo::PictureGroup::Result::kComplete) return 0;
  }
  if (video.frame_type == kFrameI) clock_.SetToSecond(payload.device->time, video_time_);
  device_time_ = clock_.At(video_time_);
  Finish(kIdmxVideo, frame_.Bytes());
  return 0;
}

// The two are tested apart because ProcessPrivate may have set the time without a frame number.
// Once set, they hold until ResetBaseTimeNum.
void CIDMXVekSplitter::CountFrom(const _VEK_DEMUX_OUTPUT_& payload) {
  if (!first_video_time_) first_video_time_ = payload.time;
  if (!first_frame_number_) first_frame_number_ = payload.stream->frame_number;
}

// A frame of several pictures is where its first one was.
zelvo::PictureGroup::Result CIDMXVekSplitter::GatherGroup(uint32_t extra_pictures) {
  _IDMX_VIDEO_INFO& video = out_.video;
  const zelvo::PictureGroup::Result result = group_.Add(&frame_, extra_pictures, &video);
  // The description and time of the first picture are kept for the whole group: a P picture at
  // 1000 with B pictures at 1040 and 1080 goes out as one frame of time 1000.
  if (result == zelvo::PictureGroup::Result::kHeld && group_.IsOpened()) {
    group_video_ = video;
    group_time_ = video_time_;
  }
  if (result == zelvo::PictureGroup::Result::kComplete && video.extra_pictures > 0) {
    group_video_.frame_type = video.frame_type;
    group_video_.extra_pictures = video.extra_pictures;
    video = group_video_;
    video_time_ = group_time_;
  }
  return result;
}

uint32_t CIDMXVekSplitter::ProcessAudio(const _VEK_DEMUX_OUTPUT_& payload) {
  // Enciphered video sets first_video_time_ before anything has started, so even sound that is
  // dropped on the next line can fix the zero point of the sound.
  if ((started_ || first_video_time_) && !first_audio_time_) first_audio_time_ = payload.time;
  if (!started_) return 0;
  if (IsLocked(out_.encryption)) {
    out_.encryption |= kIdmxNoKey;
    Finish(kIdmxAudio, {});
    return 0;
  }
  if (out_.encryption != 0) {
    zelvo::DecryptBytes(frame_.Bytes(), Key(), zelvo::EncryptionRounds(out_.encryption));
  }
  DescribeAudio(*payload.stream, &out_.audio);
  out_.audio.duration = kAudioDuration;
  out_.audio.relative_time = payload.time - *first_audio_time_;
  if (first_video_time_) {
    // The cast keeps the sign: sound at 1200 behind a picture at 1240 gives -40.
    TellSoundStart(*first_audio_time_ - *first_video_time_, static_cast<int32_t>(payload.time - video_time_));
  }
  Finish(kIdmxAudio, frame_.Bytes());
  return 0;
}

uint32_t CIDMXVekSplitter::ProcessPrivate(const _VEK_DEMUX_OUTPUT_& payload) {
  if (!started_) return 0;
  out_.encryption = 0;
  auto block = frame_.Bytes();
  std::span<uint8_t> data;
  zelvo::ByteReader in(block);
  if (in.U16Le() == kVekMotionStatistics) {
    out_.private_data.type = kPrivateMotionStatistics;
    data = block.subspan(BLOCK_HEADER::kSize);
  } else {
    auto type = zelvo::PrivateTypeOf(block);
    if (!type) return 0;
    constexpr uint32_t kFirstIntelligent = 3;
    if (*type < kFirstIntelligent || *type > kPrivateMotionStatistics) return kIdmxRefused;
    uint32_t result =
        zelvo::ReadPrivateFrame(zelvo::PrivateHeader::kMpeg2, *type, block, nullptr, false, &out_.private_data, &data);
    if (result != 0) return result;
  }
  if (!first_video_time_) first_video_time_ = payload.time;
  out_.private_data.relative_time = payload.time - *first_video_time_;
  Finish(kIdmxPrivate, data);
  return 0;
}

void CIDMXVekSplitter::Finish(IdmxKind kind, std::span<uint8_t> data) {
  out_.kind = kind;
  out_.maker_info = 1;
  // Sound and private frames carry the latest picture's stamp too; their own time is in
  // relative_time.
  out_.time_stamp = video_time_;
  CIDMXParser::Finish(data);
}

uint32_t CIDMXVekSplitter::ResetSplit() {
  group_.Drop();
  frame_.Clear();
  finished_ = false;
  started_ = without_video_;
  return 0;
}

uint32_t CIDMXVekSplitter::ResetBaseTimeNum() {
  first_video_time_.reset();
  first_frame_number_.reset();
  return 0;
}

// With demux_ null, InputData takes the next data for the beginning of a stream, media header
// first.
uint32_t CIDMXVekSplitter::DestroyHandle() {
  demux_ = nullptr;
  memory_.reset();
  frame_.Free();
  group_.Free();
  finished_ = false;
  return 0;
}
