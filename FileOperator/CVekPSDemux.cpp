/*
 * Cuts a program stream into packets, one for each frame, with the bytes loaded from the file.
 * GetPiece builds on Next and joins analysis data to their picture, for which it reads one packet
 * ahead and keeps it in next_. A plain Next after GetPiece would therefore miss a packet unless
 * MoveTo comes between them, which clears what is held.
 */
#include "FileOperator/CVekPSDemux.h"

#include <algorithm>

CVekPSDemux::CVekPSDemux(const zelvo::InputFile& file, Header& header, int64_t first_time)
    : IFileDemux(file, header), first_time_(first_time), frames_(file, 0, ProgramFrames::kPackets) {
  frames_.MoveTo(0, first_time);
}

void CVekPSDemux::MoveTo(uint64_t position, uint64_t time) {
  frames_.MoveTo(position, first_time_ + static_cast<int64_t>(time));
  run_ = 0;
  // From the start of the file nothing is too old. Elsewhere private data older than the target
  // are dropped until the first picture ends the check.
  begin_ = position ? first_time_ + static_cast<int64_t>(time) : INT64_MIN;
  latest_ = INT64_MIN;
  ahead_.clear();
  next_.reset();
}

// Recorders number the packs of B pictures like the picture that these follow.
uint32_t CVekPSDemux::FrameNumber(const ProgramFrames::Frame& frame) {
  constexpr uint32_t kNone = 0xFFFFFFFF;
  if (!frame.IsVideo()) {
    run_ = 0;
    return kNone;
  }
  if (!frames_.IsMakers()) return frame.number;
  if (frame.type != ProgramFrames::kB) {
    run_ = frame.type == ProgramFrames::kP && frame.b_count ? 1 : 0;
    return frame.number;
  }
  // With b_count 2, run_ goes 1, 2, 0, and a third B picture gets no number. Sound or private data
  // in between end the run as well.
  if (run_ == 0) return kNone;
  run_ = run_ == frame.b_count ? 0 : run_ + 1;
  return frame.number + 1;
}

bool CVekPSDemux::Next(PACKET_INFO_EX* packet) {
  ProgramFrames::Frame frame;
  // What stands behind the picture before a key frame has that one's place in the index.
  const auto is_others = [&] {
    return frame.type == ProgramFrames::kPrivate && frames_.IsMakers() && MsOf(frame.time) < begin_;
  };
  do {
    if (!frames_.Next(&frame)) return false;
    *packet = {};
  } while (is_others() || !Load(frame.position, frame.end, packet));
  if (frame.IsVideo()) begin_ = INT64_MIN;

  // Indexed by the frame's type, so the order must follow that of ProgramFrames. P and smart P
  // both become kPacketP.
  constexpr uint32_t kTypes[] = {kPacketB, kPacketP, kPacketP, kPacketI, kPacketAudio, kPacketOther};
  packet->type = kTypes[frame.type];
  packet->frame_number = FrameNumber(frame);
  packet->frame_rate = frame.type == ProgramFrames::kPrivate ? -1.0f : 25.0f;
  constexpr uint32_t kTicksPerSecond = 1000 * kTicksPerMs;
  if (frame.IsVideo() && frame.interval) packet->frame_rate = static_cast<float>(kTicksPerSecond / frame.interval);
  packet->width = static_cast<uint16_t>(frame.shown_width);
  packet->height = static_cast<uint16_t>(frame.shown_height);
  SetTime(MsOf(frame.time), frame.device_time, packet);
  return true;
}

bool CVekPSDemux::GetPiece(PACKET_INFO_EX* piece) {
  constexpr size_t kMost = 32 << 20;  // bytes in a row that belong to no picture may be many
  const auto read = [&] {
    PACKET_INFO_EX packet;
    next_ = Next(&packet) ? std::optional(packet) : std::nullopt;
    return next_.has_value();
  };
  const auto time = [&] { return static_cast<int64_t>(uint64_t{next_->time_stamp_high} << 32 | next_->time_stamp); };
  const auto add = [&](std::vector<uint8_t>& bytes) { bytes.insert(bytes.end(), bytes_.begin(), bytes_.end()); };

  while ((next_ || read()) && next_->type == kPacketOther) {
    // Data that pile up beyond 32 MiB without a picture are dropped.
    if (ahead_.size() > kMost) ahead_.clear();
    add(ahead_);
    next_.reset();
  }
  if (!next_) return false;
  *piece = *next_;
  piece_.clear();
  if (piece->type != kPacketAudio) {
    // Data up to half a frame behind the picture are still its own: at 40 ms a frame, a picture at
    // 1000 ms takes them up to 1020. The maximum keeps a B picture, whose time goes back, from
    // lowering the limit.
    latest_ = std::max(latest_, time() + MsPerFrame(piece->frame_rate) / 2);
    // Sound leaves ahead_ alone, so the data wait for the next picture.
    piece_.swap(ahead_);
  }
  // bytes_ still holds the packet of next_, even if an earlier call read it. That is why the piece
  // has a buffer of its own.
  add(piece_);
  while (read() && next_->type == kPacketOther && time() <= latest_ && piece_.size() < kMost) add(piece_);
  piece->data = piece_.data();
  piece->length = static_cast<uint32_t>(piece_.size());
  return true;
}
