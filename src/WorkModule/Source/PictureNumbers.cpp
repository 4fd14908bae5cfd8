/*
 * Translates between picture numbers and times by way of one cached group, the pictures from one
 * key frame to the next. A question finds its key frame in the index and loads that group, with
 * times read from the file or, failing that, spread evenly. NumberAt, TimeOf and Whole share the
 * file and the group, so they hold the mutex throughout, reading included.
 */
#include "src/WorkModule/Source/PictureNumbers.h"

#include <algorithm>

#include "FileOperator/BlankRoom.h"
#include "FileOperator/GroupTimes.h"

PictureNumbers::PictureNumbers(std::shared_ptr<const KeyFrames> keys, const std::string& path, uint32_t system_format,
                               int64_t start, Extent known)
    : keys_(std::move(keys)), system_format_(system_format), start_(start), known_(known) {
  OpenRecording(path.c_str(), system_format, &file_);
}

// Changes the group only on success, so that Spread can start from what Load filled in.
bool PictureNumbers::Read(size_t key, Group* group) {
  constexpr uint64_t kLargest = 64 << 20;  // a number is worth no longer wait
  if (GroupLength(*keys_, key, file_.Size()) > kLargest) return false;
  const auto place = [&](size_t i) { return GroupTimes::Key{(*keys_)[i].position, start_ + (*keys_)[i].time_stamp}; };
  const bool is_last = key + 1 == keys_->size();
  const GroupTimes::Key next = place(is_last ? key : key + 1);
  const std::optional<GroupTimes> read =
      ReadGroupTimes(file_, system_format_, keys_->front().position, place(key), is_last ? nullptr : &next);
  if (!read) return false;
  // Those in front of the first key frame were never counted.
  if (key > 0) group->first += read->leading;
  group->pictures = static_cast<uint32_t>(read->shown.size());
  for (const int64_t time : read->shown) group->times.push_back(static_cast<uint32_t>(time - start_));
  return true;
}

// Where they can't be read, pictures are taken to come evenly.
void PictureNumbers::Spread(size_t key, Group* group) {
  constexpr uint32_t kUsualInterval = 40;
  const bool is_last = key + 1 == keys_->size();
  // Entries with frame 25 at 1000 ms and frame 50 at 2000 ms, counted from 0, give 25 pictures.
  // The end is kept above begin because NumberAt divides by the difference.
  const uint32_t behind = is_last ? known_.pictures : (*keys_)[key + 1].frame_number - keys_->front().frame_number;
  group->end = std::max(is_last ? known_.time : (*keys_)[key + 1].time_stamp, group->begin + 1);
  const uint32_t length = group->end - group->begin;
  group->pictures = behind > group->first ? behind - group->first : length / kUsualInterval + 1;
  // known_.time is when the last picture starts, so one interval is added: 25 pictures from 3000
  // to 3960 ms end at 3960 + 960 / 24 = 4000.
  if (is_last) group->end += length / std::max(group->pictures - 1, 1u);
}

void PictureNumbers::Load(size_t key) {
  // Needs mutex_ held. A fresh group_ has the key SIZE_MAX, which matches no entry.
  if (group_.key == key) return;
  const KeyFrame& begin = (*keys_)[key];
  Group group = {.key = key, .first = begin.frame_number - keys_->front().frame_number, .begin = begin.time_stamp};
  if (!Read(key, &group)) Spread(key, &group);
  group_ = std::move(group);
}

uint32_t PictureNumbers::NumberAt(uint32_t time) {
  constexpr uint32_t kRounding = 2;  // pictures that come in one frame are timed by its rate
  std::lock_guard lock(mutex_);
  Load(FindKeyFrame(*keys_, MP_POS_TIME, time));
  time = std::max(time + kRounding, group_.begin);
  // With 25 pictures spread over 1000 to 2000 ms, 1038 has become 1040, and 40 * 25 / 1000 gives
  // place 1. Without the rounding it would be 0.
  const uint64_t place =
      group_.times.empty()
          ? uint64_t{time - group_.begin} * group_.pictures / (group_.end - group_.begin)
          : static_cast<uint64_t>(std::ranges::upper_bound(group_.times, time) - group_.times.begin() - 1);
  return group_.first + static_cast<uint32_t>(std::min<uint64_t>(place, group_.pictures - 1));
}

uint32_t PictureNumbers::TimeOf(uint32_t number) {
  std::lock_guard lock(mutex_);
  const size_t key = FindKeyFrame(*keys_, MP_POS_FRAME, number + keys_->front().frame_number);
  Load(key);
  // It may be one of those that are shown before this key frame.
  if (number < group_.first && key > 0) Load(key - 1);
  // Even after the step back, number may lie below first, as Read can raise it by the leading
  // pictures. It is lifted to first so that the subtraction can't wrap.
  const uint64_t place = std::min(std::max(number, group_.first) - group_.first, group_.pictures - 1);
  if (!group_.times.empty()) return group_.times[place];
  return group_.begin + static_cast<uint32_t>(place * (group_.end - group_.begin) / group_.pictures);
}

PictureNumbers::Extent PictureNumbers::Whole() {
  std::lock_guard lock(mutex_);
  Load(keys_->size() - 1);
  return {group_.first + group_.pictures, group_.times.empty() ? known_.time : group_.times.back()};
}
