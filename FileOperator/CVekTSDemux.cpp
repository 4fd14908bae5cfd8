/*
 * Puts the frames of a transport stream together from its packets. Next gathers packets in frame_
 * until another frame begins; only then is the end known, and Finish loads that stretch of the
 * file and fills in the packet, with LookAt reading type, size and rate from the video. Type,
 * size, rate and clock carry over from frame to frame. GetPiece adds the tables from the start of
 * the file to the first piece after a MoveTo that lacks them.
 */
#include "FileOperator/CVekTSDemux.h"

#include <algorithm>

#include "demux/payload/VideoCodecInfo.h"

namespace {

using Packet = MpegPackets::Packet;

constexpr size_t kLargestFrame = 2048000;
constexpr uint8_t kUnitStart = 0x40;

bool IsSound(uint32_t stream_type) {
  constexpr uint32_t kTypes[] = {0x03, 0x04, 0x90, 0x91, 0x92, 0x96, 0x99, 0x9C};
  return std::ranges::find(kTypes, stream_type) != std::end(kTypes);
}

// What is told for the whole program goes first, if it has a rate or flags; otherwise that of the
// stream.
const MPEG2_ES_INFO& DescriptionOf(const MPEG2_MAKER_PART& maker) {
  const MPEG2_ES_INFO& of_program = maker.program->video;
  return of_program.frame_rate > 0 || of_program.flags ? of_program : *maker.stream;
}

}  // namespace

CVekTSDemux::CVekTSDemux(const zelvo::InputFile& file, Header& header, int64_t first_time)
    : IFileDemux(file, header),
      first_time_(first_time),
      packets_(file, kMpeg2TransportStream),
      clock_(ClockFrom(first_time)) {
  // Reads through the same packets_ as the frames do, so the rewind must follow.
  LearnTables();
  packets_.MoveTo(0);
}

void CVekTSDemux::LearnTables() {
  constexpr size_t kMost = 6000;
  constexpr uint8_t kHasPayload = 0x10;
  // Ends at the first packet with a payload of a stream. The size is checked before a packet is
  // added: with 188 bytes each, 32 packets make 6016 and end it.
  for (Packet packet; tables_.size() < kMost && packets_.Next(&packet) && !packet.payload;) {
    // Nothing is kept before the first association table.
    if ((tables_.empty() && !packet.IsAssociation()) || !(packet.data[3] & kHasPayload)) continue;
    tables_.insert(tables_.end(), packet.data.begin(), packet.data.end());
  }
}

void CVekTSDemux::MoveTo(uint64_t position, uint64_t time) {
  packets_.MoveTo(position);
  clock_ = ClockFrom(first_time_ + static_cast<int64_t>(time));
  frame_ = {};
  tables_copied_ = false;
}

bool CVekTSDemux::Next(PACKET_INFO_EX* packet) {
  for (Packet part; packets_.Next(&part);) {
    end_ = part.End();
    if (!part.payload) {
      // Matters only before the first frame, which then begins at its tables. An open frame
      // already has a lower position.
      if (part.IsAssociation()) frame_.position = std::min(frame_.position, part.position);
      continue;
    }
    const _MPEG2_DEMUX_OUTPUT_& payload = *part.payload;
    const uint32_t codec = CodecOfStreamType(payload.stream_type);
    const bool has_begun = frame_.codec != kCodecNone;
    const bool is_followed = IsTransportVideo(codec) || IsSound(payload.stream_type);
    // A unit with the pts of the open frame continues it instead of beginning another.
    const bool begins = part.data[1] & kUnitStart && is_followed && !(has_begun && payload.pts == frame_.pts);
    // Analysis data may stand in front of their picture.
    const int64_t near = kTicksPerMs * MsPerFrame(static_cast<float>(frame_rate_)) / 2;
    // The signed 32-bit difference survives a wrap of the clock: 0x10 after 0xFFFFFFF0 is 32
    // ahead, not far behind.
    const bool is_ahead = !is_followed && !IsVideoCodec(codec) && static_cast<int32_t>(payload.pts - frame_.pts) > near;
    // The next frame will begin here, and the open one end.
    if (is_ahead && has_begun) ahead_ = std::min(ahead_, part.position);
    if (payload.maker) device_time_ = payload.maker->program->maker.device.time;
    Frame ended;
    uint64_t position = UINT64_MAX;
    if (begins) {
      position = std::min(has_begun ? ahead_ : frame_.position, part.position);
      ended = std::exchange(frame_, {.position = position, .codec = codec, .pts = payload.pts});
      if (payload.maker) frame_.described = DescriptionOf(*payload.maker);
    }
    // More of the open frame has come, so the data lay within it and begin nothing.
    if (codec == frame_.codec) ahead_ = UINT64_MAX;
    if (codec == frame_.codec && IsTransportVideo(codec)) {
      // The limit bounds only the copy that LookAt examines; the packet is loaded from the file in
      // full.
      const size_t room = kLargestFrame - frame_.video.size();
      frame_.video.insert(frame_.video.end(), payload.data, payload.data + std::min<size_t>(payload.length, room));
    }
    // Comes last, because the return leaves the loop: the current part must be in the new frame by
    // then. A frame that Finish refuses is skipped.
    if (ended.codec != kCodecNone && Finish(ended, position, packet)) return true;
  }
  // The last frame has no successor and reaches to the end of the last packet read. Emptying
  // frame_ keeps it from being handed out twice.
  const Frame last = std::exchange(frame_, {});
  return last.codec != kCodecNone && Finish(last, end_, packet);
}

bool CVekTSDemux::Finish(const Frame& frame, uint64_t end, PACKET_INFO_EX* packet) {
  constexpr uint32_t kNone = 0xFFFFFFFF;
  const bool is_video = IsTransportVideo(frame.codec);
  if (is_video && !LookAt(frame)) return false;
  *packet = {};
  if (!Load(frame.position, end, packet)) return false;
  packet->type = is_video ? type_ : uint32_t{kPacketAudio};
  packet->frame_number = is_video ? counted_ : kNone;
  packet->frame_rate = !is_video ? 25.0f : is_known_ ? static_cast<float>(frame_rate_) : -1.0f;
  packet->width = static_cast<uint16_t>(is_known_ ? width_ : kNone);
  packet->height = static_cast<uint16_t>(is_known_ ? height_ : kNone);
  SetTime(MsOf(clock_.Extend(frame.pts)), device_time_, packet);
  // After SetTime, whose date it replaces.
  if (!is_known_) {
    packet->year = packet->month = packet->day = packet->hour = packet->minute = packet->second = kNone;
  }
  return true;
}

bool CVekTSDemux::LookAt(const Frame& frame) {
  ++counted_;
  VIDEO_CODEC_INFO info = {};
  if (_RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(frame.codec, frame.video.data(),
                                                    static_cast<uint32_t>(frame.video.size()), &info) != 0) {
    return false;
  }
  // A frame of another type keeps the type of the one before it.
  if (info.frame_type == kFrameP) type_ = kPacketP;
  if (info.frame_type == kFrameB) type_ = kPacketB;
  if (info.frame_type == kFrameI) type_ = kPacketI;
  is_known_ |= info.frame_type == kFrameI;
  constexpr uint32_t kClipped = 4;
  const MPEG2_ES_INFO& described = frame.described;
  // A clipped size goes first, then that of the video; the described one serves only while none is
  // known.
  if (described.flags & kClipped) {
    width_ = described.extended[2];
    height_ = described.extended[3];
  } else if (info.width && info.height) {
    width_ = info.width;
    height_ = info.height;
  } else if (width_ == 0) {
    width_ = described.width;
    height_ = described.height;
  }
  const bool tells_its_rate = frame.codec == kCodecH264 || frame.codec == kCodecMpeg4;
  const float rate = tells_its_rate || described.frame_rate == 0 ? info.frame_rate : described.frame_rate;
  // Cut to a whole number, 29.97 to 29. A rate near 0 leaves the former one.
  if (rate > 0.00001f) frame_rate_ = static_cast<uint32_t>(rate);
  return true;
}

bool CVekTSDemux::GetPiece(PACKET_INFO_EX* piece) {
  if (!Next(piece)) return false;
  // The 13 bits of the packet identifier; 0 is the association table, so the piece already has its
  // tables.
  const bool has_tables = (bytes_[1] & 0x1F) == 0 && bytes_[2] == 0;
  if (std::exchange(tables_copied_, true) || has_tables) return true;
  bytes_.insert(bytes_.begin(), tables_.begin(), tables_.end());
  // The insertion may have moved the buffer, so pointer and length are set again.
  piece->data = bytes_.data();
  piece->length = static_cast<uint32_t>(bytes_.size());
  return true;
}
