/*
 * Analyses recordings by their groups. GetFileInfo reads to the first key group for the start and
 * the picture size, then lets a second reader look at the last part of the file for the end;
 * SetFileIndex walks from the first key group on and lists the key groups. Their numbers and times
 * count from first_frame_ and first_time_, so GetFileInfo must have run before.
 */
#include "FileOperator/CVekSource.h"

#include "FileOperator/CVekDefDemux.h"
#include "FileOperator/LastPart.h"

namespace {

constexpr uint64_t kLeastFile = 1024;

}  // namespace

uint32_t CVekSource::GetFileInfo() {
  if (file_.Size() < kLeastFile) return kFileError;
  FILEANA_INFO& info = description_.Info();
  FILEANA_VIDEO_INFO& video = description_.Video();
  bool has_audio = false;

  VekGroups groups(file_, header_, 0);
  VekGroups::Group group;
  // A group that is not video counts as sound. Without a key group the file is refused.
  do {
    if (!groups.Next(&group)) return kFileError;
    has_audio |= !group.is_video;
  } while (!group.IsKey());
  first_key_ = group.position;
  first_frame_ = group.header.number;
  first_time_ = VekMilliseconds(group.header.time);
  video.first_frame = first_frame_;
  video.start_time = first_time_;
  *video.absolute_start = VekUnpackTime(group.header.packed_time);
  info.width = groups.PictureSize().width;
  info.height = groups.PictureSize().height;
  info.data_start = static_cast<uint32_t>(first_key_);

  VekGroups last_groups(file_, header_, LastPart(file_));
  while (last_groups.Next(&group)) {
    if (!group.is_video) {
      has_audio = true;
      continue;
    }
    // The pictures behind the first; the maximum keeps a count of 0 from wrapping. Group 100 with
    // 3 pictures at 25 a second ends with frame 102, 80 ms after the group's time.
    const uint32_t more = std::max(group.pictures, 1u) - 1;
    const uint32_t rate = group.header.frame_rate ? group.header.frame_rate : 25;
    video.last_frame = group.header.number + more;
    video.end_time = EndTime(video.end_time, VekMilliseconds(group.header.time) + more * (1000 / rate));
    *video.absolute_end = VekUnpackTime(group.header.packed_time);
  }
  description_.TakeMediaHeader(header_, has_audio);
  return kFileOk;
}

std::unique_ptr<IFileDemux> CVekSource::CreateDemux() {
  return std::make_unique<CVekDefDemux>(file_, header_);
}

bool CVekSource::SetFileIndex() {
  VekGroups groups(file_, header_, first_key_);
  uint32_t frame = 0;
  // end starts at the first key group, so that this one does not pass for a group behind a gap.
  uint64_t analysis = 0, end = first_key_;
  for (VekGroups::Group group; groups.Next(&group);) {
    if (IsStopped()) return false;
    SetWalked(group.position);
    // What was passed over may hold some, too.
    if (group.has_analysis || group.position != end) analysis = group.position;
    // Where the next group begins if nothing lies between them.
    end = group.position + group.data.size();
    if (!group.is_video) continue;
    const uint32_t before = std::exchange(frame, group.header.number);
    // Numbers that fall are reported, also those of groups that are not key groups.
    if (before > frame) TellRevised();
    if (!group.IsKey()) continue;
    // Relative to the first key group: number 5000 is listed as 1000 if the first one is 4000.
    keys_.AddToList({.file_position = group.position,
                     .time_stamp = VekMilliseconds(group.header.time) - first_time_,
                     .frame_number = group.header.number - first_frame_,
                     .length = group.first_size,
                     .time = VekUnpackTime(group.header.packed_time),
                     .analysis_position = analysis});
  }
  return !IsStopped();
}
