/*
 * Splits a program or transport stream into frames of video, sound and private data. InputData
 * feeds packets to the demultiplexer; their payloads are gathered in an assembly per stream, some
 * video through a frame finder, until FinishFrames or a frame end mark sends the assembly to
 * ProcessFrame. That fills out_ and passes on to the video, audio or private branch, which hands
 * out through Finish. finished_ makes the callers up the chain stop, and what is left of the input
 * is given again. Tracks hold the first time and number from which relative values count.
 */
#include "demux/front_end/IDMXMPEG2Splitter.h"

#include <algorithm>
#include <new>
#include <utility>

#include "common/StartCode.h"
#include "demux/payload/AdtsHeader.h"
#include "demux/payload/PrivateFrames.h"

namespace {

constexpr uint32_t kMainVideo = 0xE0;
constexpr uint32_t kPrivate1 = 0xBD;
constexpr uint32_t kPrivate2 = 0xBF;
// Time stamps are divided by this: 90000 becomes 2000 ms.
constexpr int kStampsPerMs = 45;
constexpr uint32_t kMostBeforeMap = 1000;  // packets of a stream that is joined within a group of pictures

bool IsPrivate(uint32_t stream_type) {
  return stream_type == kPrivate1 || stream_type == kPrivate2;
}

// Some senders begin units with a short start code, which decoders don't look for.
bool HasShortStartCode(uint32_t stream_type, std::span<const uint8_t> payload) {
  if (payload.size() < 4 || payload[0] != 0 || payload[1] != 0 || payload[2] != 1) return false;
  const uint32_t codec = CodecOfStreamType(stream_type);
  const uint32_t unit = payload[3] & 31;
  // The low five bits are the H.264 unit type: 0x67 gives 7, a parameter set. Types outside the
  // list stay as they are.
  return codec == kCodecHevc || (codec == kCodecH264 && (unit == 1 || (unit >= 5 && unit <= 9)));
}

// False leaves nothing.
bool Append(uint32_t stream_type, std::span<const uint8_t> bytes, zelvo::FrameBuffer* frame) {
  constexpr uint8_t kZero[] = {0};
  // The zero in front makes 0, 0, 1 a start code of four bytes. When either part finds no room the
  // whole frame is dropped, so that none with a gap goes out.
  if ((!HasShortStartCode(stream_type, bytes) || frame->Append(kZero)) && frame->Append(bytes)) return true;
  frame->Clear();
  return false;
}

}  // namespace

// Only stores the settings; the demultiplexer is made with the first data, in InitDemux.
uint32_t CIDMXMPEG2Splitter::CreateHandle(const IDMX_PARAM* param) {
  if (!param) return kIdmxBadData;
  system_format_ = param->system_format;
  is_recording_ = param->is_recording != 0;
  return SetOutputType(param->output_type);
}

uint32_t CIDMXMPEG2Splitter::SetOutputType(uint32_t type) {
  raw_mode_ = type == 1;
  return 0;
}

// Asks for the size first, then gives the demultiplexer a block of that size. It works in that
// block, so memory_ must outlive demux_.
uint32_t CIDMXMPEG2Splitter::InitDemux() {
  MPEG2_DEMUX_PARAM param = {};
  param.system = system_format_ == kFormatProgramStream ? kMpeg2ProgramStream : kMpeg2TransportStream;
  param.programs = kMpeg2Programs;
  param.streams = static_cast<uint32_t>(tracks_.size());
  MPEG2Demux_GetMemSize(&param);
  memory_.reset(new (std::nothrow) uint8_t[param.memory_size]);
  if (!memory_) return kIdmxNoMemory;
  param.memory = memory_.get();
  return MPEG2Demux_Create(&param, &demux_);
}

// Stops at the first frame that is finished. remaining tells how many bytes at the end of the
// input weren't used; the caller gives them again in front of new data. Null data with
// kIdmxEndOfData as its length drains what is held.
uint32_t CIDMXMPEG2Splitter::InputData(uint8_t* data, uint32_t length, uint32_t* remaining) {
  const bool end = !data && length == kIdmxEndOfData;
  *remaining = 0;
  if (length == 0) return kIdmxMoreData;
  if (!data && !end) return kIdmxBadData;
  // In raw mode the frame of the last call points into raw_, so it is cleared only now.
  if (std::exchange(finished_, false)) raw_.Clear();
  if (end) return ProcessEnd();
  *remaining = length;
  if (!demux_) {
    if (const uint32_t result = InitDemux()) return result;
  }
  // What the last call has left was searched then, but for a map that wasn't whole.
  constexpr uint32_t kLongestMap = 1024;
  const uint32_t searched = std::min(std::exchange(without_map_, 0), length);
  // Goes back by the longest map, as one may have begun at the end of the searched bytes: with
  // 5000 searched, the search begins at 3976.
  const uint32_t from = searched - std::min(searched, kLongestMap);
  const bool has_map = has_payload_ || MPEG2Demux_ReadMaps(data + from, length - from, demux_);
  // Uses nothing, so the caller has to come back with more. From kMpeg2MostBeforeMap bytes on, a
  // recording is split even without a map.
  if (!has_map && is_recording_ && length < kMpeg2MostBeforeMap) return kIdmxMoreData;

  for (;;) {
    MPEG2_DEMUX_PROCESS_PARAM param = {data + length - *remaining, *remaining, 0, nullptr,
                                       std::exchange(jumped_, false)};
    MPEG2Demux_Process(&param, demux_);
    const _MPEG2_DEMUX_OUTPUT_* payload = param.output;
    has_payload_ |= payload != nullptr;
    // The packet that finishes a frame is given again when that one has been taken.
    if (payload) {
      const uint32_t result = FinishFrames(*payload);
      // The packet isn't counted as used, so the demultiplexer will see it a second time and must
      // be told that the input doesn't simply go on.
      jumped_ = result != 0 || finished_;
      if (jumped_) return result;
    }
    const uint32_t used = *remaining - param.remaining;
    if (used == 0) return kIdmxMoreData;
    // Only now, when the frames before it are out, does the packet join the raw bytes: it belongs
    // to the next frame.
    if (raw_mode_ && !raw_.Append({param.data, used})) {
      raw_.Clear();
      return kIdmxNoMemory;
    }
    *remaining = param.remaining;
    // The count goes on after a report, so the next one comes another 1000 packets later.
    if (!payload && IsUnnamedVideo({param.data, used}) && ++unnamed_packets_ % kMostBeforeMap == 0) {
      without_map_ = *remaining;
      return FinishUnknownVideo();
    }
    // AddToFinder has taken this payload already, and gathering it here too would double its
    // bytes. Clearing added_ makes the next payload count as new.
    if (!payload || std::exchange(added_, std::nullopt)) continue;
    const uint32_t result = ProcessPayload(*payload);
    if (result != 0 || finished_) return result;
  }
}

// Called until nothing is held any more.
uint32_t CIDMXMPEG2Splitter::ProcessEnd() {
  if (added_) ForgetAdded();
  // Video first: sound may be waiting for it.
  for (const bool video : {true, false}) {
    for (Assembly& assembly : assemblies_) {
      if (!assembly.IsOpen() || assembly.finder.has_value() != video) continue;
      const uint32_t result = ProcessRest(&assembly);
      if (result != 0 || finished_) return result;
    }
  }
  // The count is cleared with the report, so the call after it answers kIdmxNothingHeld.
  return std::exchange(unnamed_packets_, 0) > 0 && !MainVideo() ? FinishUnknownVideo() : uint32_t{kIdmxNothingHeld};
}

// Ends with the first frame that is to be handed out.
uint32_t CIDMXMPEG2Splitter::FinishFrames(const _MPEG2_DEMUX_OUTPUT_& next) {
  // All of this runs again for the same payload after a frame has gone out, so no step may repeat
  // its work: early data leaves its queue, and added_ shows that the finder has the payload.
  while (!early_.empty() && IsCounting()) {
    const uint32_t result = ProcessEarly();
    if (result != 0 || finished_) return result;
  }
  // Identity and length tell whether this is the payload of the last call, given again.
  if (added_ && (added_->identity != IdentityOf(next) || added_->length != next.length)) ForgetAdded();
  if (!added_) {
    const uint32_t result = AddToFinder(next);
    if (result != 0 || finished_) return result;
  }
  if (added_) {
    for (zelvo::FrameFinder::Frame frame; added_->assembly->finder->Next(&frame);) {
      // The finder ended a picture with this payload, so finished frames of other streams may go
      // out behind it.
      added_->begins_frame = true;
      const uint32_t result = ProcessFound(added_->assembly, frame);
      if (result != 0 || finished_) return result;
    }
    // What came in the midst of a picture stays behind it.
    if (!added_->begins_frame) return 0;
  }
  while (Assembly* finished = FindFinished(IdentityOf(next))) {
    const uint32_t result = ProcessFrame(finished);
    if (result != 0 || finished_) return result;
  }
  return 0;
}

// Its packet was not given again: reverse play stops where the next group begins.
void CIDMXMPEG2Splitter::ForgetAdded() {
  // The finder holds a payload whose successor won't follow, so it starts afresh, and the track
  // waits for a key frame again.
  added_->assembly->finder->Jump();
  added_->assembly->origin.track->started = false;
  added_.reset();
}

// Gives video that needs it to the assembly's frame finder and sets added_; payloads left alone
// here are gathered by ProcessPayload. What the assembly or an abandoned stream still holds goes
// out first, one frame a call, and a finder is removed only when nothing more comes of it.
uint32_t CIDMXMPEG2Splitter::AddToFinder(const _MPEG2_DEMUX_OUTPUT_& payload) try {
  const bool is_needed = zelvo::FrameFinder::LooksIntoVideo(payload);
  Assembly* const assembly = FindAssembly(payload.stream_key);
  if (!assembly) return 0;
  while (Assembly* const left = assembly->IsOpen() ? nullptr : FindLeftBehind(payload)) {
    const uint32_t result = ProcessRest(left);
    if (result != 0 || finished_) return result;
    left->finder.reset();
  }
  if (!is_needed && !assembly->finder) return 0;
  // Another stream type under the same key means other video, which must not run into the picture
  // being gathered.
  const bool goes_on = is_needed && assembly->finder && assembly->origin.identity.stream_type == payload.stream_type;
  if (!goes_on && assembly->IsOpen()) {
    const uint32_t result = ProcessRest(assembly);
    if (result != 0 || finished_) return result;
    assembly->finder.reset();
  }
  Track* const track = is_needed ? FindTrack(payload.stream_id) : nullptr;
  if (!track) return 0;
  if (!assembly->finder) assembly->finder.emplace();
  assembly->origin = {.identity = IdentityOf(payload), .track = track, .has_video = payload.has_video};
  // The finder is asked before Add, since the payload may itself begin a picture.
  added_ = {assembly, IdentityOf(payload), payload.length, !assembly->finder->IsInFrame()};
  return assembly->finder->Add(payload) ? 0 : uint32_t{kIdmxNoMemory};
} catch (const std::bad_alloc&) {
  return kIdmxNoMemory;
}

uint32_t CIDMXMPEG2Splitter::ProcessFound(Assembly* assembly, const zelvo::FrameFinder::Frame& frame) {
  assembly->pts = frame.pts;
  if (!Append(assembly->origin.identity.stream_type, frame.data, &assembly->bytes)) return kIdmxNoMemory;
  return ProcessFrame(assembly);
}

// Gives one frame a call: with a finder, whole ones first, then what is left at the end.
uint32_t CIDMXMPEG2Splitter::ProcessRest(Assembly* assembly) {
  if (!assembly->finder) return ProcessFrame(assembly);
  zelvo::FrameFinder::Frame frame;
  return assembly->finder->Next(&frame) || assembly->finder->Last(&frame) ? ProcessFound(assembly, frame) : 0;
}

bool CIDMXMPEG2Splitter::IsStarted() const {
  return std::any_of(tracks_.begin(), tracks_.end(), [](const Track& track) { return track.started; });
}

// Sound in front of the first picture is dropped, and that picture is known to be whole only when the next one begins.
// The sound between them becomes one frame.
bool CIDMXMPEG2Splitter::WaitsForFirstPicture(const Assembly& sound) const {
  const uint32_t codec = CodecOfStreamType(sound.origin.identity.stream_type);
  const size_t most = codec == kCodecAac || codec == kCodecMpegAudio ? 8192 : 2048;  // half of what their decoders take
  // Beyond the limit sound is no longer held back, so that the joined frame doesn't outgrow its
  // decoder.
  if (KindOfCodec(codec) != CodecKind::kAudio || sound.bytes.Size() > most || IsStarted()) return false;
  return std::ranges::any_of(assemblies_,
                             [](const Assembly& video) { return video.finder && video.finder->IsInFrame(); });
}

// True once the main video has a first time, from which the relative times of private data count.
bool CIDMXMPEG2Splitter::IsCounting() {
  const Track* const video = MainVideo();
  return video && video->first_time;
}

// Private data in front of the first picture has no time to count from, so up to 16 frames wait
// here; a 17th pushes out the oldest. Data of no known kind is dropped.
uint32_t CIDMXMPEG2Splitter::KeepEarly(Assembly* assembly) try {
  constexpr size_t kMost = 16;
  const std::span<const uint8_t> bytes = assembly->bytes.Bytes();
  if (zelvo::PrivateTypeOf(bytes)) early_.push_back({{bytes.begin(), bytes.end()}, assembly->origin, assembly->pts});
  if (early_.size() > kMost) early_.erase(early_.begin());
  assembly->bytes.Clear();
  return 0;
} catch (const std::bad_alloc&) {
  assembly->bytes.Clear();
  return kIdmxNoMemory;
}

uint32_t CIDMXMPEG2Splitter::ProcessEarly() {
  Assembly assembly;
  assembly.origin = early_.front().origin;
  // The main video may not have been known when the data was kept.
  assembly.origin.track = MainVideo();
  assembly.pts = early_.front().pts;
  const bool has_room = assembly.bytes.Append(early_.front().bytes);
  // Removed before it is processed, so a failure can't bring the same data up again. ProcessFrame
  // won't keep it a second time, as FinishFrames calls this only while IsCounting holds.
  early_.erase(early_.begin());
  return has_room ? ProcessFrame(&assembly) : uint32_t{kIdmxNoMemory};
}

// A frame that the next payload isn't part of.
CIDMXMPEG2Splitter::Assembly* CIDMXMPEG2Splitter::FindFinished(const Identity& next) {
  for (Assembly& assembly : assemblies_) {
    const Identity& gathered = assembly.origin.identity;
    // Sound isn't held back while the finder has the payload: FinishFrames gets this far then only
    // where a picture begins.
    if (assembly.bytes.Size() == 0 || (!added_ && WaitsForFirstPicture(assembly))) continue;
    // A picture may have analysis data of several kinds, each of which tells its length.
    const bool has_all = IsPrivate(gathered.stream_type) && zelvo::PrivateTypeOf(assembly.bytes.Bytes());
    if (gathered == next && !has_all) continue;
    // In another stream only a frame marked complete goes out; the others may still go on behind
    // the next payload.
    if (gathered.stream_key == next.stream_key || assembly.complete) return &assembly;
  }
  return nullptr;
}

// What a stream holds that goes on elsewhere: recordings of several devices may be joined, each with pids of its own.
CIDMXMPEG2Splitter::Assembly* CIDMXMPEG2Splitter::FindLeftBehind(const _MPEG2_DEMUX_OUTPUT_& next) {
  const auto found = std::ranges::find_if(assemblies_, [&](const Assembly& assembly) {
    const Identity& gathered = assembly.origin.identity;
    return assembly.IsOpen() && gathered.stream_id == next.stream_id && gathered.stream_key != next.stream_key;
  });
  return IsPrivate(next.stream_type) || found == assemblies_.end() ? nullptr : &*found;
}

// Prefers the open assembly of the stream, else the first free one. Null when all are open for
// other streams; the payload is then dropped.
CIDMXMPEG2Splitter::Assembly* CIDMXMPEG2Splitter::FindAssembly(uint32_t stream_key) {
  Assembly* free = nullptr;
  for (Assembly& assembly : assemblies_) {
    if (assembly.IsOpen() && assembly.origin.identity.stream_key == stream_key) return &assembly;
    if (!assembly.IsOpen() && !free) free = &assembly;
  }
  return free;
}

uint32_t CIDMXMPEG2Splitter::ProcessPayload(const _MPEG2_DEMUX_OUTPUT_& payload) {
  // Private data has no track of its own: it counts from the first picture of the main video.
  Track* const track = IsPrivate(payload.stream_type) ? MainVideo() : FindTrack(payload.stream_id);
  Assembly* const assembly = FindAssembly(payload.stream_key);
  if (!assembly || (!track && !IsPrivate(payload.stream_type))) return 0;
  // The time of a frame is that of its first payload.
  if (!assembly->IsOpen()) assembly->pts = payload.pts;
  if (!Append(payload.stream_type, {payload.data, payload.length}, &assembly->bytes)) return kIdmxNoMemory;
  assembly->complete = payload.completes_frame;
  Origin& origin = assembly->origin;
  origin.identity = IdentityOf(payload);
  origin.track = track;
  origin.has_video = payload.has_video;
  origin.has_maker = payload.maker != nullptr;
  origin.scrambling = 0;
  if (!origin.has_maker) return 0;
  origin.scrambling = payload.maker->scrambling;
  origin.device = payload.maker->program->maker.device;
  origin.stream = *payload.maker->stream;

  // The recorders mark where a frame ends. Of some codecs they mark the end of each unit.
  const bool by_unit = TraitsOfCodec(CodecOfStreamType(payload.stream_type)).has_units;
  // Ending at the mark hands the frame out without waiting for the next payload. With codecs made
  // of units it would cut a picture into pieces, so those wait for FindFinished.
  const bool ends = payload.maker->frame_end && !by_unit && system_format_ == kFormatProgramStream;
  return ends ? ProcessFrame(assembly) : 0;
}

uint32_t CIDMXMPEG2Splitter::ProcessFrame(Assembly* assembly) {
  const bool is_early = is_recording_ && !raw_mode_ && !IsCounting();
  if (is_early && IsPrivate(assembly->origin.identity.stream_type)) return KeepEarly(assembly);
  // The buffers change places, so nothing is copied. What the assembly gets are the bytes of the
  // last frame, hence the Clear.
  frame_.Swap(assembly->bytes);
  assembly->bytes.Clear();
  origin_ = assembly->origin;
  origin_.identity.pts = assembly->pts;
  const Identity& identity = origin_.identity;
  out_ = {};
  out_.codec = CodecOfStreamType(identity.stream_type);
  out_.time_stamp = identity.pts;
  out_.maker_info = origin_.has_maker;
  out_.encryption = origin_.scrambling;
  const bool timed = identity.pts != kMpeg2NoTime;
  // A frame without a time stamp is dated like the last picture.
  const int64_t now = timed ? zelvo::FloorDivide(stamps_.Extend(identity.pts), kStampsPerMs) : last_video_time_;
  if (out_.codec == kCodecNone) {
    // Beside video that plays, it isn't missed.
    return IsVideoId(identity.stream_id) && !origin_.has_video && !raw_mode_ ? FinishUnknownVideo() : 0;
  }
  if (IsVideoCodec(out_.codec)) return ProcessVideo(now);
  return out_.codec == kCodecPrivateData ? ProcessPrivate(now) : ProcessAudio(now);
}

// Video of a program stream that no map has named so far.
bool CIDMXMPEG2Splitter::IsUnnamedVideo(std::span<const uint8_t> packet) {
  // A packet begins with 0, 0, 1 and its stream id, so packet[3] is the id. Once a video track
  // exists, packets no longer count as unnamed.
  return system_format_ == kFormatProgramStream && !raw_mode_ && packet.size() > 3 &&
         zelvo::FindStartCode(packet.first(4)) == 0 && IsVideoId(packet[3]) && !MainVideo();
}

// The order matters: decryption comes before the watermark and the codec are read, and the track
// must have started before a picture reaches the group or the clock. A result of 0 without Finish
// means that the frame was dropped or is held.
uint32_t CIDMXMPEG2Splitter::ProcessVideo(int64_t now) {
  out_.kind = kIdmxVideo;
  out_.video.stream_id = origin_.identity.stream_id;
  // The right key may come later, when a file's index has long counted from its first frame.
  if (out_.encryption != 0) CountFrom(now);
  if (IsLocked(out_.encryption)) {
    out_.encryption |= kIdmxNoKey;
    // Goes out without data, so that the caller learns of the missing key.
    Finish({});
    return 0;
  }
  if (out_.encryption != 0) {
    zelvo::DecryptVideo(out_.codec, frame_.Bytes(), Key(), zelvo::EncryptionRounds(out_.encryption));
  }
  if (origin_.has_maker && TakeWatermarkSample(out_.codec, frame_.Bytes(), origin_.identity.pts, &watermark_)) {
    watermark_time_ = now;
  }
  const uint32_t result = GetVideoFrameInfo(now);
  if (result == kIdmxUnreadable) Finish({});
  if (result != 0 || !origin_.track->started) return result;

  _IDMX_VIDEO_INFO& video = out_.video;
  if (out_.codec == kCodecPrivateH264) {
    // Pictures of a group are held until the last one has arrived, and then go out as one frame.
    switch (group_.Add(&frame_, origin_.stream.extra_pictures, &video)) {
      case zelvo::PictureGroup::Result::kComplete:
        if (video.extra_pictures == 0) break;
        // The frame is due when the first of its pictures is.
        out_.time_stamp = std::min(group_pts_, origin_.identity.pts);
        // Pictures may arrive out of order: with times of 160, 80 and 120 the group gets 80.
        now = std::min(group_time_, now);
        video.relative_time = Since(origin_.track->first_time, now);
        video.absolute_time = static_cast<uint32_t>(now);
        video.smart_time = group_smart_time_;
        break;
      case zelvo::PictureGroup::Result::kHeld:
        group_pts_ = group_.IsOpened() ? origin_.identity.pts : std::min(group_pts_, origin_.identity.pts);
        group_time_ = group_.IsOpened() ? now : std::min(group_time_, now);
        // The group goes out with the smart time of the picture that opened it.
        if (group_.IsOpened()) group_smart_time_ = video.smart_time;
        return 0;
      case zelvo::PictureGroup::Result::kDropped:
        return 0;
      case zelvo::PictureGroup::Result::kDamaged:
        return kIdmxRefused;
      case zelvo::PictureGroup::Result::kNoMemory:
        return kIdmxNoMemory;
    }
  }
  if (origin_.has_maker) {
    if (video.frame_type == kFrameI) origin_.track->clock.Set(origin_.device.time, now);
    device_time_ = origin_.track->clock.At(now);
  }
  // Frames without a time stamp, and private data close behind this picture, are dated by it.
  last_video_time_ = now;
  Finish(frame_.Bytes());
  return 0;
}

// Sets each value once; later calls change nothing until ResetBaseTimeNum. GetVideoFrameInfo needs
// this done before it subtracts them.
void CIDMXMPEG2Splitter::CountFrom(int64_t now) {
  Track& track = *origin_.track;
  if (!track.first_time) track.first_time = now;
  if (!track.first_number && origin_.has_maker) track.first_number = origin_.stream.frame_number;
}

// Leaves the track as it is, and says nothing of the frame, while the track waits for its first key frame.
uint32_t CIDMXMPEG2Splitter::GetVideoFrameInfo(int64_t now) {
  const std::span<const uint8_t> frame = frame_.Bytes();
  VIDEO_CODEC_INFO codec;
  if (const uint32_t result = ReadCodecInfo(out_.codec, frame, &codec)) return result;
  const uint32_t flags = origin_.has_maker ? origin_.device.video_flags : 0;
  Track& track = *origin_.track;
  // Decoding can't begin without a key frame, but in a smart stream a frame that refers to the key
  // frame will do as well.
  track.started = track.started || codec.frame_type == kFrameI ||
                  (flags & kSmartStream && zelvo::SmartFrameType(frame, zelvo::StartCodes::kAny) == kSmartRefersToKey);
  if (!track.started) return 0;
  CountFrom(now);
  // Pictures in between are described with the values of the latest key frame that told its size.
  if (codec.frame_type == kFrameI && codec.width != 0 && codec.height != 0) track.codec = codec;

  _IDMX_VIDEO_INFO& video = out_.video;
  if (origin_.has_maker) {
    DescribeVideo(origin_.stream, &video);
    // With a first number of 100, frame 130 becomes 30.
    video.relative_frame_number = origin_.stream.frame_number - *track.first_number;
    video.frame_interval = FrameInterval(origin_.stream.frame_rate);
  } else {
    constexpr float kMaxRate = 480;
    // A rate above 480 frames a second isn't believed, and the usual one takes its place.
    video.frame_rate = track.codec.frame_rate > kMaxRate ? kUsualRate : UsableRate(track.codec.frame_rate);
    video.interlaced = track.codec.interlaced;
    video.frame_interval = FrameInterval(video.frame_rate);
  }
  constexpr size_t kBlockFlags = 8;
  constexpr uint8_t kFields = 0x20;
  if (out_.codec == kCodecPrivateH264 && frame.size() > kBlockFlags && frame[kBlockFlags] & kFields)
    video.interlaced = 1;
  DescribePicture(codec, flags, now, &track);
  if (flags & kWithSmartTime) video.smart_time = TakeSmartTime(now - *track.first_time, video.frame_interval);
  video.time_attribute = origin_.has_maker ? origin_.device.time_attribute : 0;
  return 0;
}

uint32_t CIDMXMPEG2Splitter::ProcessAudio(int64_t now) {
  // Sound waits for the first picture, where there is one to come.
  const bool started = IsStarted();
  const Track* const video = MainVideo();
  const bool counts = started || !origin_.has_video || (video && video->first_time);
  // This can be set even when the sound is dropped below: after a seek the first picture's time
  // still stands, though no track has started again.
  if (counts && !first_audio_time_) first_audio_time_ = now;
  if (origin_.has_video && !started) return 0;
  out_.kind = kIdmxAudio;
  if (IsLocked(out_.encryption)) {
    out_.encryption |= kIdmxNoKey;
    Finish({});
    return 0;
  }
  const std::span<uint8_t> frame = frame_.Bytes();
  // The ADTS header of AAC isn't encrypted, so it is left out. The minimum keeps a frame shorter
  // than that header in range.
  const size_t clear = out_.codec == kCodecAac ? std::min<size_t>(zelvo::kAdtsHeaderSize, frame.size()) : 0;
  if (out_.encryption != 0) {
    zelvo::DecryptBytes(frame.subspan(clear), Key(), zelvo::EncryptionRounds(out_.encryption));
  }
  _IDMX_AUDIO_INFO& audio = out_.audio;
  // The frame is decrypted by now, so its parameters can be read from it when the recorder tells
  // no sample rate.
  if (origin_.has_maker && origin_.stream.sample_rate != 0) {
    DescribeAudio(origin_.stream, &audio);
  } else {
    GetCommonAParam(out_.codec, frame, &audio);
  }
  audio.duration = kAudioDuration;
  audio.relative_time = Since(first_audio_time_, now);
  if (video && video->first_time) {
    // The time now less relative_time is that of the first sound: 5040 against a first picture at
    // 5000 gives 40 ms.
    TellSoundStart(now - audio.relative_time - *video->first_time, now - last_video_time_);
  }
  Finish(frame);
  return 0;
}

uint32_t CIDMXMPEG2Splitter::ProcessPrivate(int64_t now) {
  const std::span<uint8_t> frame = frame_.Bytes();
  const auto type = zelvo::PrivateTypeOf(frame);
  // Behind a seek it may belong to the key frame that comes next.
  const bool is_counted = origin_.track && (origin_.track->started || (is_recording_ && origin_.track->first_time));
  if (!is_counted || !type) return 0;
  // Packets of this stream have no time stamp of their own.
  constexpr int64_t kSameFrame = 34;
  // After a picture at 1000, a time of 1033 becomes 1000 and 1034 stays. The equal time lets the
  // watermark of that picture match below.
  if (origin_.identity.stream_id == kPrivate2 && now < last_video_time_ + kSameFrame) now = last_video_time_;

  std::span<uint8_t> data;
  const uint32_t result = zelvo::ReadPrivateFrame(zelvo::PrivateHeader::kMpeg2, *type, frame, &watermark_,
                                                  watermark_time_ == now, &out_.private_data, &data);
  // This was only a part of the data; nothing goes out until the rest has come.
  if (result == kIdmxMoreData) return 0;
  if (result != 0) return result;
  out_.kind = kIdmxPrivate;
  out_.private_data.relative_time = Since(origin_.track->first_time, now);
  Finish(data);
  return 0;
}

// Takes a new track for an id that it doesn't know. Null when all are in use; sound or video of
// that id is then ignored.
CIDMXMPEG2Splitter::Track* CIDMXMPEG2Splitter::FindTrack(uint32_t stream_id) {
  const auto end = tracks_.begin() + track_count_;
  const auto found =
      std::find_if(tracks_.begin(), end, [=](const Track& track) { return track.stream_id == stream_id; });
  if (found != end) return &*found;
  if (track_count_ == tracks_.size()) return nullptr;
  Track& track = tracks_[track_count_++];
  track.stream_id = stream_id;
  return &track;
}

// Runs backwards, so without a stream 0xE0 the video found first wins: of 0xE2 and then 0xE1 it is
// 0xE2.
CIDMXMPEG2Splitter::Track* CIDMXMPEG2Splitter::MainVideo() {
  Track* found = nullptr;
  for (uint32_t i = track_count_; i-- > 0;) {
    if (tracks_[i].stream_id == kMainVideo) return &tracks_[i];
    if (IsVideoId(tracks_[i].stream_id)) found = &tracks_[i];
  }
  return found;
}

// In raw mode the caller gets the gathered packets, whatever data the branch has passed.
void CIDMXMPEG2Splitter::Finish(std::span<uint8_t> data) {
  CIDMXParser::Finish(raw_mode_ ? raw_.Bytes() : data);
  if (raw_mode_) out_.picture_count = 1;
}

// Drops what is gathered but keeps the first times and numbers of the tracks, so relative values
// still count from the same start after a seek.
uint32_t CIDMXMPEG2Splitter::ResetSplit() {
  for (Assembly& assembly : assemblies_) {
    assembly.bytes.Clear();
    if (assembly.finder) assembly.finder->Jump();
  }
  added_.reset();
  early_.clear();
  // The demultiplexer is told of the break with the next input.
  jumped_ = true;
  without_map_ = 0;
  raw_.Clear();
  group_.Drop();
  finished_ = false;
  for (Track& track : tracks_) track.started = false;
  // What is pushed next of a stream may lie before its first picture: it can have been opened midway.
  if (is_recording_) stamps_.Jump();
  return 0;
}

// The next picture that counts becomes the new start of relative times and numbers.
uint32_t CIDMXMPEG2Splitter::ResetBaseTimeNum() {
  for (Track& track : tracks_) {
    track.first_time.reset();
    track.first_number.reset();
  }
  RestartSmartTime();
  return 0;
}

uint32_t CIDMXMPEG2Splitter::SetNextTime(uint32_t time) {
  const Track* const video = MainVideo();
  // The time is in ms from the first picture: with that at 2000, 500 gives 2500 * 45 = 112500
  // stamps. Before the first picture there is nothing to count from, and the call has no effect.
  if (video && video->first_time) stamps_.JumpNear((*video->first_time + time) * kStampsPerMs);
  return 0;
}

uint32_t CIDMXMPEG2Splitter::DestroyHandle() {
  // Makes InputData search for maps again.
  has_payload_ = false;
  // The demultiplexer lies in memory_, which is freed next; the null makes InputData build a new
  // one.
  demux_ = nullptr;
  memory_.reset();
  frame_.Free();
  for (Assembly& assembly : assemblies_) {
    assembly.bytes.Free();
    assembly.finder.reset();
  }
  added_.reset();
  early_.clear();
  group_.Free();
  raw_.Free();
  finished_ = false;
  return 0;
}
