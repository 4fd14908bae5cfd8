/*
 * Delivers the typed video frames of a transport stream. Next asks the finder first, and reads
 * another video payload only when it has no frame ready. On the way ReadVideo notes where tables
 * and analysis data lie, whether there is sound, and what the maker's description tells.
 */
#include "FileOperator/TransportFrames.h"

void TransportFrames::MoveOn(uint64_t position) {
  packets_.MoveTo(position);
  video_.Jump();
  clock_.JumpAhead();
}

void TransportFrames::MoveTo(uint64_t position, int64_t ms) {
  // The clock is set first, because MoveOn then tells it of the jump.
  clock_ = ClockFrom(ms);
  MoveOn(position);
}

bool TransportFrames::Next(Frame* frame) {
  for (MainVideo::Frame found;;) {
    if (!video_.Next(&found)) {
      if (ReadVideo()) continue;
      // No payload will come to close the last frame, so the finder has to give it up as it is.
      if (!video_.Last(&found)) return false;
    }
    if (Type(found, frame)) return true;
  }
}

// One more payload.
bool TransportFrames::ReadVideo() {
  // A frame is found when the payload behind it arrives, which may already bring a newer device
  // time. The frame gets the one from before.
  time_before_ = device_time_;
  // Whoever reads on from a frame needs the tables in front of it: they tell when it was recorded.
  uint64_t begin = UINT64_MAX;
  for (MpegPackets::Packet packet; packets_.Next(&packet);) {
    if (!packet.payload) {
      if (packet.IsAssociation()) begin = std::min(begin, packet.position);
      tables_ = std::min(tables_, begin);
      continue;
    }
    const uint32_t codec = CodecOfStreamType(packet.payload->stream_type);
    if (!IsTransportVideo(codec)) {
      has_audio_ |= codec != kCodecNone && !IsVideoCodec(codec);
      if (codec == kCodecPrivateData) analysis_ = packet.position;
      continue;
    }
    if (const MPEG2_MAKER_PART* const maker = packet.payload->maker) {
      device_time_ = maker->program->maker.device.time;
      described_ = maker->program->video.width ? maker->program->video : *maker->stream;
      // MPEG-2 stays clear, whatever its packets say.
      is_enciphered_ |= maker->scrambling && codec != kCodecMpeg2;
    }
    // The frame begins at the earliest association table since the last video payload: with one at
    // 376 and the video at 752, at 376. Without a table it is the packet's own position.
    video_.Take(*packet.payload, {std::min(begin, packet.position), packet.End()});
    return true;
  }
  return false;
}

// False when it is no frame.
bool TransportFrames::Type(const MainVideo::Frame& found, Frame* frame) {
  const VIDEO_CODEC_INFO info = ReadVideoInfo(found.codec, found.data);
  if (info.frame_type != kFrameI && info.frame_type != kFrameP && info.frame_type != kFrameB) return false;
  // The interval is added to the result only, so the clock itself goes on from the true stamp.
  const int64_t time = clock_.Extend(found.pts) + (info.frame_type == kFrameB ? kFrameInterval : 0);
  *frame = {found.position, found.end, info.frame_type, time, info, time_before_};
  return true;
}
