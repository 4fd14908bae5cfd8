#include "FileOperator/CVekPSDemux.h"

CVekPSDemux::CVekPSDemux(const zelvo::InputFile& file, Header& header, int64_t first_time)
    : IFileDemux(file, header), first_time_(first_time), frames_(file, 0, ProgramFrames::kPackets) {
  frames_.MoveTo(0, first_time);
}

void CVekPSDemux::MoveTo(uint64_t position, uint64_t time) {
  frames_.MoveTo(position, first_time_ + static_cast<int64_t>(time));
  run_ = 0;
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
  if (run_ == 0) return kNone;
  run_ = run_ == frame.b_count ? 0 : run_ + 1;
  return frame.number + 1;
}

bool CVekPSDemux::Next(PACKET_INFO_EX* packet) {
  ProgramFrames::Frame frame;
  do {
    if (!frames_.Next(&frame)) return false;
    *packet = {};
  } while (!Load(frame.position, frame.end, packet));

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
