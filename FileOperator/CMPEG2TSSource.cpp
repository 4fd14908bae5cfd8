#include "FileOperator/CMPEG2TSSource.h"

#include <algorithm>

#include "FileOperator/CVekTSDemux.h"
#include "common/MediaTypes.h"
#include "demux/payload/VideoCodecInfo.h"

namespace {

constexpr uint64_t kLeastFile = 1024;
constexpr uint64_t kLargestFile = uint64_t{1} << 32;
constexpr uint64_t kLastPart = 8 << 20;    // where the last frames are looked for
constexpr uint64_t kFrameInterval = 1800;  // ticks

struct Frame {
  uint64_t position;
  uint64_t end;
  uint32_t type;  // MEDIA_FRAME_TYPE
  uint64_t time;  // ticks
  VIDEO_CODEC_INFO codec;
  MEDIA_SYSTEM_TIME device_time;

  uint64_t ShownMs() const { return (time - (type == kFrameB ? kFrameInterval : 0)) / kTicksPerMs; }
};

// The video frames of a transport stream.
class Frames {
 public:
  explicit Frames(const zelvo::InputFile& file) : packets_(file, kMpeg2TransportStream) {}

  void MoveTo(uint64_t position) {
    packets_.MoveTo(position);
    video_.Jump();
    clock_.Jump();
  }
  bool HasAudio() const { return has_audio_; }
  // Of the first tables when they lie in front of the frame, or that frame's own.
  uint64_t TablesPosition(const Frame& frame) const { return std::min(tables_, frame.position); }

  // False at the end of the file.
  bool Next(Frame* frame) {
    for (MainVideo::Frame found;;) {
      if (!video_.Next(&found)) {
        if (ReadVideo()) continue;
        if (!video_.Last(&found)) return false;
      }
      if (Type(found, frame)) return true;
    }
  }

 private:
  // One more payload.
  bool ReadVideo() {
    time_before_ = device_time_;
    for (MpegPackets::Packet packet; packets_.Next(&packet);) {
      if (!packet.payload) {
        const bool is_association = (packet.data[1] & 0x1F) == 0 && packet.data[2] == 0;
        if (is_association) tables_ = std::min(tables_, packet.position);
        continue;
      }
      const uint32_t codec = CodecOfStreamType(packet.payload->stream_type);
      if (!IsTransportVideo(codec)) {
        has_audio_ |= codec != kCodecNone && !IsVideoCodec(codec);
        continue;
      }
      if (packet.payload->maker) device_time_ = packet.payload->maker->program->maker.device.time;
      video_.Take(*packet.payload, {packet.position, packet.End()});
      return true;
    }
    return false;
  }

  // False when it is no frame.
  bool Type(const MainVideo::Frame& found, Frame* frame) {
    VIDEO_CODEC_INFO info = {};
    _RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(found.codec, found.data.data(),
                                                  static_cast<uint32_t>(found.data.size()), &info);
    if (info.frame_type != kFrameI && info.frame_type != kFrameP && info.frame_type != kFrameB) return false;
    const uint64_t time = clock_.Take(found.pts) + (info.frame_type == kFrameB ? kFrameInterval : 0);
    *frame = {found.position, found.end, info.frame_type, time, info, time_before_};
    return true;
  }

  MpegPackets packets_;
  MainVideo video_;
  UnwrappedClock clock_;
  MEDIA_SYSTEM_TIME device_time_ = {};
  // At the payload before the latest: the tables in front of that one are the next frame's.
  MEDIA_SYSTEM_TIME time_before_ = {};
  uint64_t tables_ = UINT64_MAX;
  bool has_audio_ = false;
};

}  // namespace

uint32_t CMPEG2TSSource::GetFileInfo() {
  if (file_.Size() < kLeastFile || file_.Size() >= kLargestFile) return kFileError;
  Frames frames(file_);
  Frame frame;
  do {
    if (!frames.Next(&frame)) return kFileError;
  } while (frame.type != kFrameI);
  first_key_ = frames.TablesPosition(frame);
  first_time_ = frame.time / kTicksPerMs;

  FILEANA_INFO& info = description_.Info();
  info.width = frame.codec.width;
  info.height = frame.codec.height;
  info.data_start = static_cast<uint32_t>(first_key_);
  FILEANA_VIDEO_INFO& video = description_.Video();
  video.first_frame = video.last_frame = kNotNumbered;
  video.start_time = video.end_time = first_time_;
  if (file_.Size() > kLastPart) frames.MoveTo(file_.Size() - kLastPart);
  while (frames.Next(&frame)) video.end_time = EndTime(video.end_time, frame.ShownMs());

  description_.TakeMediaHeader(header_, frames.HasAudio());
  return kFileOk;
}

std::unique_ptr<IFileDemux> CMPEG2TSSource::CreateDemux() {
  return std::make_unique<CVekTSDemux>(file_, header_, first_time_);
}

bool CMPEG2TSSource::SetFileIndex() {
  Frames frames(file_);
  frames.MoveTo(first_key_);
  uint64_t count = 0, before = 0;
  for (Frame frame; frames.Next(&frame);) {
    if (IsStopped()) return false;
    SetWalked(frame.position);
    if (keys_.GetNodeCount() == 0 && frame.type != kFrameI) continue;
    // What was cut out of open groups begins with B frames that lack their references.
    if (keys_.GetNodeCount() != 1 || frame.ShownMs() >= first_time_) ++count;
    if (before > frame.time) TellRevised();
    before = frame.time;
    if (frame.type != kFrameI) continue;
    const uint64_t position = keys_.GetNodeCount() ? frame.position : first_key_;
    keys_.AddToList({.file_position = position,
                     .time_stamp = frame.time / kTicksPerMs - first_time_,
                     .frame_number = count,
                     .length = static_cast<uint32_t>(frame.end - position),
                     .time = frame.device_time,
                     .codec = frame.codec});
  }
  counted_ = count;
  return !IsStopped();
}

uint32_t CMPEG2TSSource::GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                                      FILEANA_KEYFRAME_NODE* found) {
  if (type == 0 || type == 2) return kFileNotSupported;
  return IFileOpSource::GetFilePosBy(type, time, frame, time_stamp, found);
}

uint32_t CMPEG2TSSource::GetFrameNum(uint64_t* first, uint64_t* last) const {
  *last = counted_;
  *first = *last == kNotNumbered ? kNotNumbered : 1;
  return kFileOk;
}
