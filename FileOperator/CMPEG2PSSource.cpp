#include "FileOperator/CMPEG2PSSource.h"

#include "FileOperator/CVekPSDemux.h"
#include "FileOperator/LastPart.h"

namespace {

using Frame = ProgramFrames::Frame;

constexpr uint64_t kLeastFile = 1024;

// What is shown last. A run of B pictures shares the number of the picture that they follow.
class LastFrame {
 public:
  // A P picture with B pictures to follow is shown behind them, so it is not entered until its run
  // is complete. With b_count 2, the first B picture only moves run_ from 1 to 2; the second
  // enters its number + 2 and its time + one interval. A run that the file breaks off leaves the
  // last number as it was.
  void Take(const Frame& frame) {
    if (frame.type == ProgramFrames::kB) {
      // Mostly it is shown before the picture that it follows, but in H.264 and H.265 it may be the last.
      if (!in_run_) end_time = EndTime(end_time, MsOf(frame.time));
      if (!in_run_ || run_++ != frame.b_count) return;
      Set(frame, frame.number + frame.b_count, frame.time + frame.interval);
      in_run_ = false;
      return;
    }
    in_run_ = (frame.type == ProgramFrames::kP || frame.type == ProgramFrames::kSmartP) && frame.b_count;
    run_ = 1;
    if (!in_run_) Set(frame, frame.number, frame.time);
  }
  uint32_t number = 0;
  int64_t end_time = 0;  // ms
  MEDIA_SYSTEM_TIME device_time = {};

 private:
  void Set(const Frame& frame, uint32_t its_number, int64_t its_time) {
    number = its_number;
    end_time = EndTime(end_time, MsOf(its_time));
    device_time = frame.device_time;
  }
  bool in_run_ = false;
  uint32_t run_ = 0;
};

}  // namespace

uint32_t CMPEG2PSSource::GetFileInfo() {
  if (file_.Size() < kLeastFile) return kFileError;
  ProgramFrames frames(file_);
  Frame frame;
  bool has_audio = false;
  do {
    if (!frames.Next(&frame)) return kFileError;
    has_audio |= frame.type == ProgramFrames::kAudio;
  } while (frame.type != ProgramFrames::kI);
  first_key_ = frames.MapPosition(frame);
  first_time_ = MsOf(frame.time);
  first_frame_ = frame.number;
  numbered_ = frames.IsMakers();

  FILEANA_INFO& info = description_.Info();
  info.width = frame.width;
  info.height = frame.height;
  info.data_start = static_cast<uint32_t>(first_key_);
  FILEANA_VIDEO_INFO& video = description_.Video();
  video.start_time = static_cast<uint64_t>(first_time_);
  *video.absolute_start = frame.device_time;

  // Asked before the jump and again at the end, so that either part of the file can set the flag.
  const bool begins_smart = frames.IsSmart();
  LastFrame last;
  last.Take(frame);
  // Only forward: in a short file the last part begins before the end of the first key frame, and
  // the walk simply goes on without reading frames twice.
  if (LastPart(file_) > frame.end) frames.MoveOn(LastPart(file_));
  std::optional<int64_t> last_part;
  while (frames.Next(&frame)) {
    if (!last_part) last_part = MsOf(frame.time);
    has_audio |= frame.type == ProgramFrames::kAudio;
    if (frame.IsVideo()) last.Take(frame);
  }
  video.first_frame = numbered_ ? first_frame_ : kNotNumbered;
  video.last_frame = numbered_ ? last.number : kNotNumbered;
  const int64_t missed =
      MissedRounds<ProgramFrames>(file_, {first_key_, first_time_}, last_part.value_or(INT64_MAX), last.end_time);
  video.end_time = static_cast<uint64_t>(last.end_time + missed);
  *video.absolute_end = last.device_time;
  constexpr uint32_t kSmartCoded = 4;
  video.flags = begins_smart || frames.IsSmart() ? kSmartCoded : 0;

  description_.TakeMediaHeader(header_, has_audio);
  // Stands behind TakeMediaHeader so that what the stream itself tells has the last word.
  if (has_audio && frames.AudioCodec()) description_.Audio().codec = frames.AudioCodec();
  if (has_audio && numbered_ && frames.Audio().sample_rate) {  // as the recorder tells it
    FILEANA_AUDIO_INFO& audio = description_.Audio();
    audio.channels = frames.Audio().channels;
    audio.sample_rate = frames.Audio().sample_rate;
    audio.bit_rate = frames.Audio().bit_rate;
  }
  return kFileOk;
}

std::unique_ptr<IFileDemux> CMPEG2PSSource::CreateDemux() {
  return std::make_unique<CVekPSDemux>(file_, header_, first_time_);
}

// A key frame waits in key until the next frame arrives, because in a recorder's file its length
// is known only then. add_key closes it.
bool CMPEG2PSSource::SetFileIndex() {
  ProgramFrames frames(file_);
  frames.MoveTo(first_key_, first_time_);
  Frame key;
  bool has_key = false;
  uint64_t last_i_position = 0;
  uint32_t last_i_length = 0;
  uint32_t not_shown = 0;  // what was cut out of open groups begins with B frames that lack their references
  // A recorder's key frame reaches to the next frame. Those of others may share their packets.
  auto add_key = [&](uint64_t end) {
    // Does nothing when no key frame waits, so it can be called for each frame.
    if (!std::exchange(has_key, false)) return;
    if (!numbered_) end = key.end;
    if (!numbered_ && keys_.GetNodeCount() == 0) key.position = first_key_;
    CKeyFrameList::Entry entry{.file_position = key.position,
                               .time_stamp = static_cast<uint64_t>(MsOf(key.time) - first_time_),
                               .frame_number = key.number - (numbered_ ? first_frame_ : not_shown),
                               .length = static_cast<uint32_t>(end - key.position),
                               .time = key.device_time,
                               .analysis_position = frames.AnalysisPosition(),
                               .codec = key.codec};
    if (key.type == ProgramFrames::kI) {
      last_i_position = key.position;
      last_i_length = entry.length;
    } else if (last_i_length) {
      entry.reference = last_i_length << 8 | 1;
      entry.reference_distance = static_cast<uint32_t>(key.position - last_i_position);
    }
    keys_.AddToList(entry);
  };

  uint32_t number = 0;
  uint64_t end = 0;
  for (Frame frame; frames.Next(&frame);) {
    end = frame.end;
    if (IsStopped()) return false;
    SetWalked(frame.position);
    if (frame.IsVideo()) {
      const uint32_t before = std::exchange(number, frame.number);
      // A number that falls is reported.
      if (before > number) TellRevised();
    }
    add_key(frame.position);
    // Must follow add_key: the count is 1 from the frame behind the first key frame until the
    // second one is entered, which is the first group.
    if (!numbered_ && keys_.GetNodeCount() == 1 && frame.IsVideo() && MsOf(frame.time) < first_time_) ++not_shown;
    if (frame.type != ProgramFrames::kSmartP && frame.type != ProgramFrames::kI) continue;
    key = frame;
    has_key = true;
  }
  // The last key frame may have no frame behind it; then the end of the last frame read closes it.
  add_key(end);
  counted_ = number - not_shown;
  return !IsStopped();
}

// For streams without numbers both values are kNotNumbered until the walk has set counted_; after
// 500 shown frames they are 1 and 500.
uint32_t CMPEG2PSSource::GetFrameNum(uint64_t* first, uint64_t* last) const {
  *first = numbered_ ? description_.Info().video[0]->first_frame : counted_ == kNotNumbered ? kNotNumbered : 1;
  *last = numbered_ ? description_.Info().video[0]->last_frame : counted_.load();
  return kFileOk;
}
