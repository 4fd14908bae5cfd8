/*
 * Turns the packets of a program stream into frames, which queue in ready_ until Next hands them
 * out. Packets are first collected into a unit, which begins with whatever follows the end of the
 * last one. Where the payload carries a maker's description, the headers tell type, size and end
 * of the frame, and units of the same time are joined in pending_. Elsewhere the video is parsed:
 * an index lets video_ find the frames, while for packets the payloads of one stream and time
 * stamp are gathered.
 */
#include "FileOperator/ProgramFrames.h"

#include "common/ByteReader.h"
#include "demux/payload/VideoCodecInfo.h"

namespace {

constexpr uint8_t kPack = 0xBA;
constexpr uint8_t kMap = 0xBC;
constexpr uint32_t kMainVideo = 0xE0;
constexpr size_t kNumberedPack = 20;
constexpr size_t kLargestFrame = 2048000;

bool IsAudioPacket(uint32_t id) {
  return id >= 0xC0 && id <= 0xDF;
}

bool BeginsWith(std::span<const uint8_t> data, std::initializer_list<uint8_t> bytes) {
  return data.size() >= bytes.size() && std::equal(bytes.begin(), bytes.end(), data.begin());
}

}  // namespace

// Codecs whose pictures may be split over several packs.
bool ProgramFrames::IsSplit(uint32_t codec) const {
  return TraitsOfCodec(codec).has_units && (codec != kCodecSvac || use_ == kIndex);
}

// Whatever was begun at the old place is dropped, or it would be joined with data from the new
// one. Maps, frame numbers and the device time stay.
void ProgramFrames::MoveTo(uint64_t position) {
  packets_.MoveTo(position);
  clock_.Jump();
  ready_.clear();
  gathered_.clear();
  video_.Jump();
  in_unit_ = has_pending_ = false;
  record_.reset();
}

bool ProgramFrames::Next(Frame* frame) {
  while (ready_.empty()) {
    MpegPackets::Packet packet;
    if (packets_.Next(&packet)) {
      TakePacket(packet);
      continue;
    }
    // At the end of the file nothing more can close what is still open, so it is closed here. Only
    // when this yields no frame either is the file over.
    EndOther();
    if (MainVideo::Frame found; video_.Last(&found)) FinishFound(found);
    EndRecord();
    if (std::exchange(has_pending_, false)) Finish(pending_);
    if (ready_.empty()) return false;
  }
  *frame = ready_.front();
  ready_.pop_front();
  return true;
}

// Nothing else is in its unit.
void ProgramFrames::EndRecord() {
  if (!record_) return;
  // The waiting picture lies in front of the record and has to go out first, to keep the order of
  // the file.
  if (std::exchange(has_pending_, false)) Finish(pending_);
  Finish(*std::exchange(record_, {}));
  in_unit_ = false;
}

void ProgramFrames::TakePacket(const MpegPackets::Packet& packet) {
  const uint8_t id = packet.data.size() > 3 ? packet.data[3] : uint8_t{0};
  // A pack header or sound shows that no picture follows in the record's unit. A map or video
  // doesn't end it, since analysis data may belong to the picture behind them.
  if (id == kPack || IsAudioPacket(id)) EndRecord();
  if (!in_unit_) {
    in_unit_ = true;
    unit_ = {};
    unit_.position = packet.position;
    unit_.type = kP;
    has_head_ = id == kPack || id == kMap;
  }
  if (id == kPack) {
    unit_.type = kP;
    // Only a pack header of exactly 20 bytes carries a number, in its last four: 00 00 01 02 is
    // frame 258. After any other the last number stays in force.
    if (packet.data.size() == kNumberedPack) frame_number_ = zelvo::ByteReader(packet.data.subspan(16)).U32Be();
  } else if (id == kMap) {
    // A map in front makes the unit a key frame; a unit without one counts as P until its packets
    // say otherwise.
    unit_.type = kI;
    if (!first_map_) first_map_ = unit_.position;
  }
  if (!packet.payload) return;
  is_makers_ = packet.payload->maker != nullptr;
  const uint32_t codec = CodecOfStreamType(packet.payload->stream_type);
  if (IsAudioPacket(id) && codec) audio_codec_ = codec;
  if (codec == kCodecPrivateData) analysis_ = packet.position;
  is_makers_ ? TakeMakers(packet) : TakeOther(packet);
}

void ProgramFrames::TakeMakers(const MpegPackets::Packet& packet) {
  const _MPEG2_DEMUX_OUTPUT_& payload = *packet.payload;
  const std::span<const uint8_t> data(payload.data, payload.length);
  const MPEG2_MAKER_PART& maker = *payload.maker;
  is_smart_ = maker.program->maker.device.video_flags & kSmartStream;
  unit_.end = packet.End();
  unit_.time = clock_.Extend(payload.pts);
  if (IsVideoId(payload.stream_id)) {
    // Only B pictures come with neither priority nor alignment.
    constexpr uint8_t kPriorityAndAlignment = 0x0C;
    if (!(packet.data[6] & kPriorityAndAlignment)) unit_.type = kB;
    const bool is_main = payload.stream_id == kMainVideo;
    if (is_smart_ && use_ == kIndex && is_main && RefersToKey(payload)) unit_.type = kSmartP;
    unit_.width = unit_.shown_width = maker.stream->width;
    unit_.height = unit_.shown_height = maker.stream->height;
    constexpr uint32_t kClipped = 4;
    if (maker.stream->flags & kClipped) {
      const uint32_t width = maker.stream->extended[2], height = maker.stream->extended[3];
      // A clip counts only where it is set and smaller than the picture; otherwise the full size
      // is shown.
      if (width && width < unit_.width) unit_.shown_width = width;
      if (height && height < unit_.height) unit_.shown_height = height;
    }
    unit_.b_count = maker.stream->extra_pictures;
    // 25 frames a second give 45000 / 25 = 1800 ticks. The lower bound keeps a rate of zero from
    // dividing.
    unit_.interval = static_cast<uint32_t>(1000 * kTicksPerMs / std::max(maker.stream->frame_rate, 0.01f));
  } else if (IsAudioPacket(payload.stream_id)) {
    unit_.type = kAudio;
    audio_ = *maker.stream;
  } else {
    // Analysis data may stand between a pack or map and its picture.
    if (use_ == kIndex) return;
    record_ = unit_;
    record_->type = kPrivate;
    record_->device_time = time_;
    // Behind a pack or map a picture may still come, and the record has to wait for the next
    // packet. Without one it is finished at once.
    if (!has_head_ && maker.frame_end) EndRecord();
    return;
  }
  record_.reset();
  // Key frames set the device time anew, so that what adds up between them can't drift further.
  if (unit_.type == kI) {
    time_ = maker.program->maker.device.time;
    last_time_ = unit_.time;
  }
  if (!maker.frame_end) return;

  in_unit_ = false;
  unit_.number = frame_number_;
  // P pictures carry the time on by their distance from the last key or P picture: 1800 ticks are
  // 40 ms. B pictures take it as it stands and leave it alone, as they are shown out of order.
  if (unit_.type == kP || unit_.type == kSmartP) {
    MakeGlobalTime((unit_.time - last_time_) / kTicksPerMs, &time_);
    last_time_ = unit_.time;
  }
  unit_.device_time = time_;
  // Recorders may mark the end of each unit of a frame. Only the first one of a key frame comes behind a map.
  const bool may_belong = use_ == kIndex ? unit_.IsVideo() : unit_.type == pending_.type;
  if (has_pending_ && may_belong && unit_.time == pending_.time) {
    // The waiting picture keeps its position, number and type and just becomes longer. In an index
    // a key frame thus stays one when further units of its time look like P. Only the smart mark
    // is taken over.
    pending_.end = unit_.end;
    if (unit_.type == kSmartP) pending_.type = kSmartP;
    return;
  }
  if (std::exchange(has_pending_, false)) Finish(pending_);
  if (unit_.IsVideo() && IsSplit(CodecOfStreamType(payload.stream_type))) {
    pending_ = unit_;
    has_pending_ = true;
  } else {
    Finish(unit_);
  }
}

bool ProgramFrames::RefersToKey(const _MPEG2_DEMUX_OUTPUT_& payload) {
  const std::span<const uint8_t> data(payload.data, payload.length);
  if (!BeginsWith(data, {0, 0, 0, 1})) return false;
  // What would bear it out is enciphered: the mark has to do.
  if (payload.maker->scrambling) return zelvo::SmartFrameType(data, zelvo::StartCodes::kFourBytes) == kSmartRefersToKey;
  return references_.RefersToKey(CodecOfStreamType(payload.stream_type), data);
}

void ProgramFrames::TakeOther(const MpegPackets::Packet& packet) {
  const _MPEG2_DEMUX_OUTPUT_& payload = *packet.payload;
  // A new time stamp or stream begins a new frame, so the gathered one is finished before anything
  // of this packet is stored.
  if (!gathered_.empty() && (payload.pts != gathered_pts_ || payload.stream_id != gathered_id_)) EndOther();
  if (use_ == kIndex && IsVideoId(payload.stream_id)) {
    // Each packet is a unit of its own here. Its position includes a pack or map in front, and the
    // finder hands it on as the beginning of the frame.
    in_unit_ = false;
    video_.Take(payload, {unit_.position, packet.End()});
    for (MainVideo::Frame found; video_.Next(&found);) FinishFound(found);
    return;
  }
  if (gathered_.empty()) {
    pending_ = unit_;
    gathered_id_ = payload.stream_id;
    gathered_pts_ = payload.pts;
    gathered_codec_ = CodecOfStreamType(payload.stream_type);
  }
  in_unit_ = false;
  other_end_ = packet.End();
  // Data beyond the limit are dropped, while the end of the frame still moves on: with 2047000
  // bytes gathered, a payload of 3000 adds 1000. The difference can't become negative, as nothing
  // else adds to gathered_.
  const size_t length = std::min<size_t>(payload.length, kLargestFrame - gathered_.size());
  gathered_.insert(gathered_.end(), payload.data, payload.data + length);
}

void ProgramFrames::EndOther() {
  if (gathered_.empty()) return;
  pending_.end = other_end_;
  pending_.time = clock_.Extend(gathered_pts_);
  pending_.type = IsAudioPacket(gathered_id_) ? kAudio : kPrivate;
  // Only video has to be parsed for its type and size; sound and private data are complete as they
  // are.
  IsVideoId(gathered_id_) ? FinishVideo(pending_, gathered_codec_, gathered_) : Finish(pending_);
  gathered_.clear();
}

void ProgramFrames::FinishFound(const MainVideo::Frame& found) {
  FinishVideo({.position = found.position, .end = found.end, .time = clock_.Extend(found.pts)}, found.codec,
              found.data);
}

// Data in which no I, P or B picture is recognised keep the type they came with, which is
// kPrivate, and get no number. In an index the pictures P, P, I, P are numbered 0, 0, 1, 2.
void ProgramFrames::FinishVideo(Frame frame, uint32_t codec, std::span<const uint8_t> data) {
  const VIDEO_CODEC_INFO info = ReadVideoInfo(codec, data);
  if (info.frame_type == kFrameI) frame.type = kI;
  if (info.frame_type == kFrameP) frame.type = kP;
  if (info.frame_type == kFrameB) frame.type = kB;
  // An index counts from the first key frame.
  if (frame.IsVideo() && (use_ == kPackets || counted_ > 0 || frame.type == kI)) frame.number = ++counted_;
  frame.codec = info;
  frame.width = frame.shown_width = info.width;
  frame.height = frame.shown_height = info.height;
  Finish(frame);
}
