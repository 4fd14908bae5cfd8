#include "demux/front_end/IDMXRTPSplitter.h"

#include <algorithm>
#include <new>
#include <utility>

#include "common/ByteReader.h"
#include "demux/payload/AdtsHeader.h"
#include "demux/payload/PrivateFrames.h"

namespace {

struct CodecEntry {
  uint32_t codec;
  uint32_t payload_type;
  uint32_t tag;
};
// The first of a tag is the one that it stands for.
constexpr CodecEntry kCodecs[] = {
    {kCodecH264, 96, kRtpH264},       {kCodecPrivateH264, 96, kRtpH264}, {kCodecMpeg2, 32, kRtpMpeg2},
    {kCodecMpeg4, 96, kRtpMpeg4},     {kCodecMjpeg, 26, kRtpJpeg},       {kCodecHevc, 96, kRtpH265},
    {kCodecSvac, 99, kRtpSvac},       {kCodecG7221, 98, kRtpG722},       {kCodecG722_1011, 98, kRtpG722},
    {kCodecG722_1012, 98, kRtpG722},  {kCodecG722_1013, 98, kRtpG722},   {kCodecMpegAudio, 14, kRtpMpegAudio},
    {kCodecAac, 104, kRtpAac},        {kCodecPcm7001, 11, kRtpPcm},      {kCodecPcm, 11, kRtpPcm},
    {kCodecG711U, 0, kRtpPcmu},       {kCodecG711A, 8, kRtpPcma},        {kCodecG726, 102, kRtpG726},
    {kCodecG726_7261, 102, kRtpG726}, {kCodecG726_7262, 102, kRtpG726},
};

constexpr uint32_t kMaxPayload = 131072;
constexpr size_t kParameterSets = 1024;  // a frame of nothing else is shorter

// Frames that are sent in pieces with a header each.
bool IsJoined(uint32_t kind) {
  return kind == kPrivatePicture || kind == kPrivateThermalExtended || kind == kPrivateThermalRaw;
}

}  // namespace

void CIDMXRTPSplitter::Assembly::Clear() {
  bytes.Clear();
  clear = 0;
  waits = false;
}

void CIDMXRTPSplitter::Assembly::Free() {
  bytes.Free();
  clear = 0;
}

uint32_t CIDMXRTPSplitter::CreateHandle(const IDMX_PARAM* param) {
  if (!param) return kIdmxNoMemory;
  video_tracks_ = std::max(param->video_tracks, 1u);
  audio_tracks_ = std::max(param->audio_tracks, 1u);
  private_tracks_ = std::max(param->private_tracks, 1u);
  std::copy(std::begin(param->ssrc), std::end(param->ssrc), ssrc_.begin());
  return 0;
}

uint32_t CIDMXRTPSplitter::SetSession(const IDMX_SESSION& session) {
  video_payload_type_ = session.video_payload_type;
  audio_payload_type_ = session.audio_payload_type;
  parameter_sets_.Clear();
  return parameter_sets_.Append(session.parameter_sets) ? 0 : uint32_t{kIdmxNoMemory};
}

uint32_t CIDMXRTPSplitter::TakeHeader(std::span<const uint8_t> data) {
  constexpr size_t kLength = 4;
  if (data.size() < kLength + _VEK_MEDIAINFO_::kSize) return kIdmxMoreData;
  _VEK_MEDIAINFO_ header;
  ReadMediaHeader(data.subspan(kLength), &header);
  if (!header.Is("IMRZ") || (header.video_codec == 0 && header.audio_codec == 0)) return kIdmxBadData;
  header_ = header;
  return 0;
}

uint32_t CIDMXRTPSplitter::InitDemux() {
  if (uint64_t{video_tracks_} + audio_tracks_ + private_tracks_ > kRtpMaxTracks) return kIdmxRefused;
  RTP_DEMUX_PARAM param = {};
  const auto add = [&](uint32_t count, uint32_t codec, std::optional<uint32_t> announced) {
    const auto entry = std::find_if(std::begin(kCodecs), std::end(kCodecs),
                                    [=](const CodecEntry& candidate) { return candidate.codec == codec; });
    for (uint32_t i = 0; i < count; ++i, ++param.track_count) {
      RTP_TRACK_PARAM& track = param.track[param.track_count];
      constexpr uint32_t kNoPayloadType = 0xFFFFFFFF;
      track = {0, kNoPayloadType, 0, ssrc_[param.track_count], announced};
      if (codec == kCodecPrivateData) track.payload_type = kRtpPrivate;
      if (entry == std::end(kCodecs)) continue;
      track.codec = entry->tag;
      track.payload_type = entry->payload_type;
    }
  };
  add(video_tracks_, header_->video_codec, video_payload_type_);
  add(audio_tracks_, header_->audio_codec, audio_payload_type_);
  add(private_tracks_, kCodecPrivateData, {});
  param.match_mode = video_tracks_ > 1 || audio_tracks_ > 1;
  param.callback = [](_RTP_DEMUX_OUTPUT_* payload, void* parser) {
    static_cast<CIDMXRTPSplitter*>(parser)->ProcessPayload(*payload);
  };
  param.user = this;
  RTPDemux_GetMemSize(&param);
  memory_.reset(new (std::nothrow) uint8_t[param.memory_size]);
  if (!memory_) return kIdmxNoMemory;
  param.memory = memory_.get();
  return RTPDemux_Create(&param, &demux_);
}

uint32_t CIDMXRTPSplitter::InputData(uint8_t* data, uint32_t length, uint32_t* remaining) {
  if (!data || !remaining) return kIdmxBadData;
  *remaining = length;
  if (length == 0) return kIdmxMoreData;
  finished_ = false;
  if (!demux_) {
    uint32_t result = header_ ? 0 : TakeHeader({data, length});
    if (result == 0) result = InitDemux();
    if (result == kIdmxMoreData || result == kIdmxNoMemory) return result;
    if (result != 0) {
      *remaining = 0;
      return result;
    }
  }

  constexpr uint32_t kLeast = 12;
  while (*remaining >= kLeast) {
    // One packet at a time: what is behind a finished frame has to wait.
    uint8_t* const at = data + length - *remaining;
    zelvo::ByteReader in(at, *remaining);
    const uint64_t packet = uint64_t{in.U32Le()} + sizeof(uint32_t);
    const auto size = static_cast<uint32_t>(std::min<uint64_t>(packet, *remaining));
    RTP_DEMUX_PROCESS_PARAM param = {at, size, 0, nullptr};
    if (IsRepeated({at, size})) {
      *remaining -= size;
      continue;
    }
    packet_result_ = 0;
    packet_waits_ = false;
    RTPDemux_Process(&param, demux_);
    if (packet_waits_) {
      if (packet_result_ != 0 || finished_) return packet_result_;
      continue;
    }
    if (param.remaining == size) return kIdmxMoreData;
    *remaining -= size - param.remaining;
    if (size >= last_packet_.size()) std::copy_n(at, last_packet_.size(), last_packet_.begin());
    if (packet_result_ != 0 || finished_) return packet_result_;
  }
  return kIdmxMoreData;
}

// Some networks deliver a packet twice.
bool CIDMXRTPSplitter::IsRepeated(std::span<const uint8_t> packet) const {
  return packet.size() > last_packet_.size() && std::ranges::equal(packet.first(last_packet_.size()), last_packet_);
}

void CIDMXRTPSplitter::ProcessPayload(const _RTP_DEMUX_OUTPUT_& payload) {
  if (packet_result_ != 0 || packet_waits_ || finished_) return;
  if (payload.is_private) {
    packet_result_ = ProcessPrivatePayload(payload);
  } else {
    packet_result_ = IsVideoCodec(CodecOf(payload.codec)) ? ProcessVideoPayload(payload) : ProcessAudioPayload(payload);
  }
}

uint32_t CIDMXRTPSplitter::Gather(Assembly* assembly, const _RTP_DEMUX_OUTPUT_& payload,
                                  std::span<const uint8_t> bytes) {
  if (!assembly->bytes.Append(bytes)) {
    assembly->Clear();
    return kIdmxNoMemory;
  }
  assembly->waits = false;
  assembly->codec = payload.codec;
  assembly->time_stamp = payload.time_stamp;
  assembly->encryption = payload.encryption;
  assembly->ssrc = payload.ssrc;
  assembly->has_maker = payload.maker != nullptr;
  if (payload.maker) assembly->device = *payload.maker->device;
  if (payload.maker && payload.maker->track) assembly->track = *payload.maker->track;
  return 0;
}

uint32_t CIDMXRTPSplitter::ProcessVideoPayload(const _RTP_DEMUX_OUTPUT_& payload) {
  if (payload.length > kMaxPayload) return kIdmxBadData;
  std::span<const uint8_t> bytes(payload.data, payload.length);
  if (payload.codec == kRtpMpeg2) {
    constexpr size_t kVideoHeader = 4;
    if (bytes.size() < kVideoHeader) return kIdmxBadData;
    bytes = bytes.subspan(kVideoHeader);
  }
  Track& track = TrackOf(payload.ssrc);
  if (track.video.bytes.Size() != 0 && payload.time_stamp != track.video.time_stamp && !track.video.waits) {
    // The packet with the marker was lost. What begins here may be the next key frame.
    packet_waits_ = true;
    return ProcessVideo(&track);
  }
  const bool units = payload.codec == kRtpH264 || payload.codec == kRtpH265 || payload.codec == kRtpSvac;
  constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
  uint32_t result = units && payload.start ? Gather(&track.video, payload, kStartCode) : 0;
  if (result == 0) result = Gather(&track.video, payload, {payload.unit_header.bytes, payload.unit_header.length});
  if (result == 0) result = Gather(&track.video, payload, bytes);
  return result != 0 || !payload.marker ? result : ProcessVideo(&track);
}

uint32_t CIDMXRTPSplitter::ProcessAudioPayload(const _RTP_DEMUX_OUTPUT_& payload) {
  if (payload.length > kMaxPayload) return kIdmxBadData;
  // Most senders mark no packets of sound: the next one tells that the frame is whole.
  if (audio_.bytes.Size() != 0 && payload.time_stamp != audio_.time_stamp) {
    packet_waits_ = true;
    return ProcessAudio();
  }
  if (payload.codec == kRtpAac) {
    const _IDMX_AUDIO_INFO audio = DescribeSound(kCodecAac, payload.maker ? payload.maker->track : nullptr);
    uint8_t* const header = audio_.bytes.Extend(zelvo::kAdtsHeaderSize);
    if (!header) return kIdmxNoMemory;
    zelvo::WriteAdtsHeader(header, zelvo::AdtsVersion::kMpeg2, zelvo::AacSampleRateIndex(audio.sample_rate),
                           audio.channels, payload.length);
  }
  const uint32_t result = Gather(&audio_, payload, {payload.data, payload.length});
  return result != 0 || !payload.marker ? result : ProcessAudio();
}

uint32_t CIDMXRTPSplitter::ProcessPrivatePayload(const _RTP_DEMUX_OUTPUT_& payload) {
  std::span<const uint8_t> bytes(payload.data, payload.length);
  if (private_.bytes.Size() != 0 && IsJoined(payload.codec)) {
    constexpr size_t kHeader = 8;
    if (bytes.size() < kHeader) return kIdmxBadData;
    bytes = bytes.subspan(kHeader);
  }
  const uint32_t result = Gather(&private_, payload, bytes);
  return result != 0 || !payload.marker ? result : ProcessPrivate();
}

void CIDMXRTPSplitter::BeginFrame(Assembly* assembly, IdmxKind kind, uint32_t codec) {
  frame_.Swap(assembly->bytes);
  assembly->Clear();
  out_ = {};
  out_.kind = kind;
  out_.codec = codec;
  out_.time_stamp = assembly->time_stamp;
  out_.maker_info = assembly->has_maker;
  out_.encryption = assembly->encryption;
}

void CIDMXRTPSplitter::DecryptVideo(Assembly* video) {
  const uint32_t codec = CodecOf(video->codec);
  // MPEG-4 frames are sent with two bytes more when they are encrypted.
  if (codec == kCodecMpeg4) video->bytes.Erase(video->clear, 2);
  zelvo::DecryptVideo(codec, video->bytes.Bytes().subspan(video->clear), Key(),
                      zelvo::EncryptionRounds(video->encryption));
  video->clear = video->bytes.Size();
}

// Decoding may begin at any key frame, so each gets them. Those in the stream are newer than those of its description.
uint32_t CIDMXRTPSplitter::AddParameterSets(Assembly* video, VIDEO_CODEC_INFO* info) {
  if (info->width != 0) parameter_sets_.Clear();
  if (info->frame_type != kFrameI || parameter_sets_.Size() == 0) return 0;
  if (!video->bytes.Append(parameter_sets_.Bytes())) return kIdmxNoMemory;
  const std::span<uint8_t> frame = video->bytes.Bytes();
  std::ranges::rotate(frame, frame.end() - std::ssize(parameter_sets_.Bytes()));
  return ReadCodecInfo(CodecOf(video->codec), frame, info);
}

uint32_t CIDMXRTPSplitter::ProcessVideo(Track* track) {
  Assembly& assembly = track->video;
  const uint32_t codec = CodecOf(assembly.codec);
  const bool locked = IsLocked(assembly.encryption);
  VIDEO_CODEC_INFO info = {};
  uint32_t result = 0;
  if (!locked) {
    if (assembly.encryption != 0) DecryptVideo(&assembly);
    result = ReadCodecInfo(codec, assembly.bytes.Bytes(), &info);
    const bool has_none = codec == kCodecHevc ? result == 0 && info.frame_type == 0 : result == kIdmxUnreadable;
    const bool waits = codec == kCodecH264 || codec == kCodecHevc || codec == kCodecMpeg4;
    if (has_none && waits && assembly.bytes.Size() < kParameterSets) {
      assembly.waits = true;
      return 0;
    }
    if (result == 0) result = AddParameterSets(&assembly, &info);
  }

  BeginFrame(&assembly, kIdmxVideo, codec);
  out_.video.stream_id = assembly.ssrc;
  if (result == kIdmxUnreadable) Finish({});
  if (result != 0) return result;
  if (locked) {
    out_.encryption |= kIdmxNoKey;
  } else {
    const int64_t now = track->TimeOf(assembly.time_stamp);
    if (TakeWatermarkSample(codec, frame_.Bytes(), assembly.time_stamp, &watermark_)) {
      watermark_time_ = now;
    } else if (codec == kCodecMjpeg) {
      return kIdmxBadData;  // its first piece was lost
    }
    GetVideoFrameInfo(track, now, info);
  }
  Finish(frame_.Bytes());
  return 0;
}

// Says nothing of the frames in front of a track's first key frame.
void CIDMXRTPSplitter::GetVideoFrameInfo(Track* track, int64_t now, const VIDEO_CODEC_INFO& codec) {
  constexpr size_t kSkipped = 20;
  const std::span<const uint8_t> frame = frame_.Bytes();
  const Assembly& assembly = track->video;
  const uint32_t flags = assembly.has_maker ? assembly.device.video_flags : 0;
  if (codec.frame_type == kFrameI) track->started = true;
  if (flags & kSmartStream && frame.size() > kSkipped &&
      zelvo::SmartFrameType(frame.subspan(kSkipped), zelvo::StartCodes::kAny) == kSmartRefersToKey) {
    track->started = true;
  }
  if (!track->started) return;
  if (!track->first_time) track->first_time = now;
  if (codec.frame_type == kFrameI && codec.width != 0 && codec.height != 0) track->codec = codec;

  _IDMX_VIDEO_INFO& video = out_.video;
  if (assembly.has_maker) {
    constexpr uint32_t kNotNumbered = 0xFFFFFFFF;
    DescribeVideo(assembly.track, &video);
    video.frame_number = kNotNumbered;
    video.time_attribute = assembly.device.time_attribute;
    if (flags == kWithSmartTime) {
      video.smart_time = TakeSmartTime(now - *track->first_time, FrameInterval(assembly.track.frame_rate));
    }
    if (codec.frame_type == kFrameI) track->clock.Set(assembly.device.time, now);
    device_time_ = track->clock.At(now);
  } else {
    video.frame_rate = UsableRate(track->codec.frame_rate);
    video.interlaced = track->codec.interlaced;
  }
  video.relative_frame_number = track->frames++;
  DescribePicture(codec, flags, now, track);
}

_IDMX_AUDIO_INFO CIDMXRTPSplitter::DescribeSound(uint32_t codec, const RTP_TRACK_INFO* track) const {
  _IDMX_AUDIO_INFO audio = {};
  if (track && track->sample_rate != 0) {
    DescribeAudio(*track, &audio);
  } else if (header_->sample_rate != 0) {
    audio.channels = header_->audio_channels;
    audio.bits_per_sample = header_->bits_per_sample;
    audio.sample_rate = header_->sample_rate;
    audio.bit_rate = header_->audio_bit_rate;
  } else if (codec != kCodecAac) {
    GetCommonAParam(codec, {}, &audio);
  }
  return audio;
}

uint32_t CIDMXRTPSplitter::ProcessAudio() {
  const uint32_t codec = CodecOf(audio_.codec);
  BeginFrame(&audio_, kIdmxAudio, codec);
  const bool started = std::any_of(tracks_.begin(), tracks_.end(), [](const Track& track) { return track.started; });
  if (header_->video_codec != 0 && !started) return 0;

  _IDMX_AUDIO_INFO& audio = out_.audio;
  audio = DescribeSound(codec, audio_.has_maker ? &audio_.track : nullptr);
  if (codec == kCodecAac && (audio.sample_rate == 0 || audio.channels == 0)) return kIdmxBadData;

  const std::span<uint8_t> frame = frame_.Bytes();
  const size_t header = codec == kCodecAac ? zelvo::kAdtsHeaderSize : 0;
  if (IsLocked(out_.encryption)) {
    out_.encryption |= kIdmxNoKey;
  } else if (out_.encryption != 0) {
    const uint32_t rounds = zelvo::EncryptionRounds(out_.encryption);
    const std::span<uint8_t> data = frame.subspan(header);
    const size_t enciphered = rounds == kAesMaxRounds ? data.size() : std::min<size_t>(data.size(), kAesBlock);
    zelvo::DecryptBytes(data.first(enciphered), Key(), rounds);
  }

  uint32_t clock = 8000;
  if (codec == kCodecMpegAudio) clock = 90000;
  if (codec == kCodecPcm || codec == kCodecPcm7001 || codec == kCodecAac) clock = audio.sample_rate;
  Track& track = TrackOf(audio_.ssrc);
  const int64_t now = zelvo::FloorDivide(track.audio_stamps.Extend(audio_.time_stamp) * 1000, clock);
  if (!track.first_audio_time) track.first_audio_time = now;
  audio.duration = kAudioDuration;
  audio.relative_time = Since(track.first_audio_time, now);
  Finish(frame);
  return 0;
}

uint32_t CIDMXRTPSplitter::ProcessPrivate() {
  const uint32_t kind = private_.codec;
  BeginFrame(&private_, kIdmxPrivate, kCodecPrivateData);
  out_.encryption = 0;
  // Data of a session with several videos may have a stream of their own.
  Track* track = &TrackOf(private_.ssrc);
  if (!track->first_time) {
    track =
        std::find_if(tracks_.begin(), tracks_.end(), [](const Track& other) { return other.first_time.has_value(); });
    if (track == tracks_.end()) return 0;
  }
  const int64_t now = track->TimeOf(private_.time_stamp);
  std::span<uint8_t> data;
  const uint32_t result = zelvo::ReadPrivateFrame(zelvo::PrivateHeader::kRtp, kind, frame_.Bytes(), &watermark_,
                                                  watermark_time_ == now, &out_.private_data, &data);
  if (result == kIdmxMoreData) return 0;
  if (result != 0) return result;
  out_.private_data.relative_time = Since(track->first_time, now);
  Finish(data);
  return 0;
}

uint32_t CIDMXRTPSplitter::CodecOf(uint32_t tag) const {
  if (tag == kRtpG726 && header_->audio_codec == kCodecG726_7262) return kCodecG726_7262;
  const auto entry = std::find_if(std::begin(kCodecs), std::end(kCodecs),
                                  [=](const CodecEntry& candidate) { return candidate.tag == tag; });
  return entry == std::end(kCodecs) ? uint32_t{kCodecNone} : entry->codec;
}

CIDMXRTPSplitter::Track& CIDMXRTPSplitter::TrackOf(uint32_t ssrc) {
  if (video_tracks_ < 2 && audio_tracks_ < 2) return tracks_[0];
  const uint32_t count = video_tracks_ + audio_tracks_ + private_tracks_;
  const auto end = ssrc_.begin() + count;
  return tracks_[static_cast<size_t>(std::find(ssrc_.begin(), end, ssrc) - ssrc_.begin())];
}

uint32_t CIDMXRTPSplitter::ResetSplit() {
  for (Track& track : tracks_) track.video.Clear();
  audio_.Clear();
  last_packet_ = {};
  finished_ = false;
  return 0;
}

uint32_t CIDMXRTPSplitter::ResetBaseTimeNum() {
  for (Track& track : tracks_) {
    track.first_time.reset();
    track.frames = 0;
  }
  RestartSmartTime();
  return 0;
}

uint32_t CIDMXRTPSplitter::DestroyHandle() {
  demux_ = nullptr;
  memory_.reset();
  frame_.Free();
  for (Track& track : tracks_) track.video.Free();
  audio_.Free();
  private_.Free();
  parameter_sets_.Free();
  finished_ = false;
  return 0;
}
