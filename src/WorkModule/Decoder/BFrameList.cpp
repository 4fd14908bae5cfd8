#include "src/WorkModule/Decoder/BFrameList.h"

#include <iterator>
#include <utility>

namespace {
constexpr size_t kNodes = 9;
}

CBFrameList::CBFrameList() : free_(kNodes) {}

bool CBFrameList::InputData(DecodedPicture& picture) {
  CMPLock lock(mutex_);
  const bool b_picture = picture.frame_type == kFrameB;
  if (free_.empty() || (b_picture && key_.count + p_.count == 0)) return false;

  const uint32_t time = picture.description.time_stamp;
  auto place = queued_.begin();
  if (!queued_.empty() && queued_.front().description.time_stamp <= time) {
    // Between equal times the later one goes first: it is the B picture that belongs before its anchor.
    for (++place; place != queued_.end() && place->description.time_stamp < time;) ++place;
  }
  std::swap(free_.front(), picture);
  DecodedPicture& taken = free_.front();
  queued_.splice(place, free_, free_.begin());
  if (!b_picture) {
    Anchors& anchors = taken.frame_type == kFrameI ? key_ : p_;
    if (anchors.count++ == 0) anchors.number = taken.description.frame_number;
  }
  return true;
}

DecodedPicture* CBFrameList::OutputData() {
  CMPLock lock(mutex_);
  if (queued_.empty() || key_.count + p_.count < 2) return nullptr;
  const uint32_t type = queued_.front().frame_type;
  bool by_key = type == kFrameI;
  if (type == kFrameB) by_key = p_.count == 0 || (p_.count == 1 && key_.number < p_.number);
  DecodedPicture* picture = TakeHead();
  last_number_ = picture->description.frame_number = (by_key ? key_ : p_).number++;
  return picture;
}

DecodedPicture* CBFrameList::OutputDataEx() {
  CMPLock lock(mutex_);
  if (queued_.empty()) return nullptr;
  DecodedPicture* picture = TakeHead();
  if (last_number_) picture->description.frame_number = *last_number_ + 1;
  last_number_ = picture->description.frame_number;
  return picture;
}

DecodedPicture* CBFrameList::TakeHead() {
  DecodedPicture* head = &queued_.front();
  if (head->frame_type != kFrameB) --(head->frame_type == kFrameI ? key_ : p_).count;
  free_.splice(free_.end(), queued_, queued_.begin());
  return head;
}

bool CBFrameList::IsEmpty() {
  CMPLock lock(mutex_);
  return queued_.empty();
}

bool CBFrameList::IsFull() {
  CMPLock lock(mutex_);
  return free_.empty();
}

bool CBFrameList::IsBehind(uint32_t time_stamp) {
  CMPLock lock(mutex_);
  return !queued_.empty() && static_cast<int32_t>(queued_.back().description.time_stamp - time_stamp) > 0;
}

void CBFrameList::ClearList() {
  CMPLock lock(mutex_);
  free_.splice(free_.end(), queued_);
  p_ = key_ = {};
  last_number_.reset();
}
