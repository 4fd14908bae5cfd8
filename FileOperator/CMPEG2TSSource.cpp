#include "FileOperator/CMPEG2TSSource.h"

#include "FileOperator/CVekTSDemux.h"
#include "FileOperator/LastPart.h"
#include "FileOperator/TransportFrames.h"

namespace {

using Frame = TransportFrames::Frame;

constexpr uint64_t kLeastFile = 1024;
// Files must stay below this, so that a position in them fits into 32 bits, as data_start needs.
constexpr uint64_t kLargestFile = uint64_t{1} << 32;

}  // namespace

uint32_t CMPEG2TSSource::GetFileInfo() {
  if (file_.Size() < kLeastFile || file_.Size() >= kLargestFile) return kFileError;
  TransportFrames frames(file_);
  Frame frame;
  do {
    if (!frames.Next(&frame)) return kFileError;
  } while (frame.type != kFrameI);
  first_key_ = frames.TablesPosition(frame);
  first_time_ = MsOf(frame.time);

  FILEANA_INFO& info = description_.Info();
  // The size told by the video itself goes first; that of the description serves where it is 0.
  info.width = frame.codec.width ? frame.codec.width : frames.Described().width;
  info.height = frame.codec.height ? frame.codec.height : frames.Described().height;
  info.data_start = static_cast<uint32_t>(first_key_);
  FILEANA_VIDEO_INFO& video = description_.Video();
  video.first_frame = video.last_frame = kNotNumbered;
  video.start_time = static_cast<uint64_t>(first_time_);
  // A short file is read on without a jump, which would lead back into what has been read.
  if (LastPart(file_) > frame.end) frames.MoveOn(LastPart(file_));
  int64_t end_time = first_time_;
  std::optional<int64_t> last_part;
  while (frames.Next(&frame)) {
    if (!last_part) last_part = MsOf(frame.time);
    end_time = EndTime(end_time, frame.ShownMs());
  }
  end_time += MissedRounds<TransportFrames>(file_, {first_key_, first_time_}, last_part.value_or(INT64_MAX), end_time);
  video.end_time = static_cast<uint64_t>(end_time);

  is_enciphered_ = frames.IsEnciphered();
  description_.TakeMediaHeader(header_, frames.HasAudio());
  return kFileOk;
}

std::unique_ptr<IFileDemux> CMPEG2TSSource::CreateDemux() {
  // Callers must be ready for null: enciphered streams get no demuxer.
  if (is_enciphered_) return nullptr;
  return std::make_unique<CVekTSDemux>(file_, header_, first_time_);
}

bool CMPEG2TSSource::SetFileIndex() {
  TransportFrames frames(file_);
  frames.MoveTo(first_key_, first_time_);
  uint64_t count = 0;
  int64_t before = 0;
  for (Frame frame; frames.Next(&frame);) {
    if (IsStopped()) return false;
    SetWalked(frame.position);
    if (keys_.GetNodeCount() == 0 && frame.type != kFrameI) continue;
    // What was cut out of open groups begins with B frames that lack their references.
    if (keys_.GetNodeCount() != 1 || frame.ShownMs() >= first_time_) ++count;
    if (before > frame.time) TellRevised();
    before = frame.time;
    if (frame.type != kFrameI) continue;
    // The first entry begins at the tables, not at the frame, so its length covers them as well.
    const uint64_t position = keys_.GetNodeCount() ? frame.position : first_key_;
    keys_.AddToList({.file_position = position,
                     .time_stamp = static_cast<uint64_t>(MsOf(frame.time) - first_time_),
                     .frame_number = count,
                     .length = static_cast<uint32_t>(frame.end - position),
                     .time = frame.device_time,
                     .analysis_position = frames.AnalysisPosition(),
                     .codec = frame.codec});
  }
  // A walk that is stopped within the loop never gets here, and the frames stay unnumbered.
  counted_ = count;
  return !IsStopped();
}

uint32_t CMPEG2TSSource::GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                                      FILEANA_KEYFRAME_NODE* found) {
  // Types 0 and 2 are refused; the others go to the common search.
  if (type == 0 || type == 2) return kFileNotSupported;
  return IFileOpSource::GetFilePosBy(type, time, frame, time_stamp, found);
}

uint32_t CMPEG2TSSource::GetFrameNum(uint64_t* first, uint64_t* last) const {
  *last = counted_;
  *first = *last == kNotNumbered ? kNotNumbered : 1;
  return kFileOk;
}
