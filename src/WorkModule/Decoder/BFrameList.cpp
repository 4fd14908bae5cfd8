#include "src/WorkModule/Decoder/BFrameList.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {
constexpr size_t kNodes = 9;
}  // namespace

CBFrameList::CBFrameList() : free_(kNodes) {}

bool CBFrameList::InputData(DecodedPicture& picture) {
  CMPLock lock(mutex_);
  const bool b_picture = picture.frame_type == kFrameB;
  if (free_.empty() || (b_picture && key_.count + p_.count == 0)) return false;

  const uint32_t time = picture.description.time_stamp;
  if (b_picture) {
    const uint32_t delay = queued_.back().description.time_stamp - time;
    if (delay > delay_ && delay <= kMostReordered) delay_ = delay;
  }
  auto place = queued_.begin();
  if (!queued_.empty() && !IsEarlier(time, queued_.front().description.time_stamp)) {
    // Between equal times the later one goes first: it is the B picture that belongs before its anchor.
    for (++place; place != queued_.end() && IsEarlier(place->description.time_stamp, time);) ++place;
  }
  std::swap(free_.front(), picture);
  DecodedPicture& taken = free_.front();
  queued_.splice(place, free_, free_.begin());
  if (!b_picture) {
    Anchors& anchors = AnchorsOf(taken);
    if (anchors.count++ == 0) anchors.number = taken.description.frame_number;
  }
  return true;
}

DecodedPicture* CBFrameList::OutputData() {
  CMPLock lock(mutex_);
  return key_.count + p_.count >= 2 || free_.empty() ? OutputDataEx() : nullptr;
}

// An anchor comes before its B pictures in the stream, so its number is that of the first of them.
DecodedPicture* CBFrameList::OutputDataEx() {
  CMPLock lock(mutex_);
  if (queued_.empty()) return nullptr;
  DecodedPicture* head = &queued_.front();
  const auto anchor = std::ranges::find_if(queued_, [](const auto& picture) { return picture.frame_type != kFrameB; });
  if (anchor != queued_.end()) head->description.frame_number = AnchorsOf(*anchor).number++;
  if (anchor == queued_.begin()) --AnchorsOf(*head).count;
  free_.splice(free_.end(), queued_, queued_.begin());
  return head;
}

bool CBFrameList::IsEmpty() {
  CMPLock lock(mutex_);
  return queued_.empty();
}

bool CBFrameList::IsBehind(uint32_t time_stamp) {
  CMPLock lock(mutex_);
  return !queued_.empty() && IsEarlier(time_stamp, queued_.back().description.time_stamp);
}

void CBFrameList::ClearList() {
  CMPLock lock(mutex_);
  free_.splice(free_.end(), queued_);
  p_ = key_ = {};
  delay_ = 0;
}
