/*
 * Puts decoded pictures back into the order of display, holding back as few as it can. InputData
 * sorts a new picture into waiting_ by its order count and moves those that need wait no longer to
 * ready_, from where OutputData hands them out and returns their nodes to free_. How many must
 * wait follows from what the stream announces, from the reordering seen so far and from gaps after
 * the last picture released. Methods that hold the lock call others that take it, so mutex_ has to
 * be re-entrant.
 */
#include "src/WorkModule/Decoder/BFrameList.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>

namespace {

constexpr uint32_t kDeepest = 16;
constexpr int32_t kUsualStep = 2;  // of order counts from one picture to the next

// Counts wrap, as times do.
int32_t Distance(uint32_t from, uint32_t to) {
  // Right across the wrap: from 0xFFFFFFFE to 2 gives 4.
  return static_cast<int32_t>(to - from);
}

// A skipped picture has no count. It is one of those that lead the first key frame.
bool Overtakes(const PictureOrder& later, const PictureOrder& earlier) {
  return later.skipped || Distance(earlier.count, later.count) < 0;
}

void DealRising(RENDER_PARA& first, RENDER_PARA& second) {
  // The picture shown first gets the earlier time. If 80 arrives on the one going ahead and 40 on
  // the other, they trade; times already rising stay.
  if (IsEarlier(second.time_stamp, first.time_stamp)) {
    std::swap(first.time_stamp, second.time_stamp);
    std::swap(first.absolute_time_stamp, second.absolute_time_stamp);
    std::swap(first.container_time_stamp, second.container_time_stamp);
    std::swap(first.time, second.time);
  }
  if (IsEarlier(second.smart_time, first.smart_time)) std::swap(first.smart_time, second.smart_time);
  if (IsEarlier(second.frame_number, first.frame_number)) {
    std::swap(first.frame_number, second.frame_number);
    std::swap(first.container_frame_number, second.container_frame_number);
  }
}

}  // namespace

bool CBFrameList::InputData(DecodedPicture& picture, bool may_stay) {
  CMPLock lock(mutex_);
  // Has to run before run_ takes the new value, which Restarts compares.
  if (Restarts(picture)) Finish();
  if (std::exchange(run_, picture.run) != picture.run) last_time_.reset();
  if (picture.reordering != learnt_.announced) learnt_ = {picture.reordering};
  // Too late for its place: it is shown all the same, and the next of its kind is waited for.
  const bool late = last_count_ && !picture.order.skipped && Distance(*last_count_, picture.order.count) < 0;
  if (late) learnt_.depth = std::min(Depth() + 1, kDeepest);
  if (picture.order.skipped && picture.reordering.possible > 0) learnt_.depth = std::max(learnt_.depth, 1u);

  // With nothing to wait for, the caller keeps the picture and shows it itself. On true, picture
  // holds the contents of a recycled node instead.
  if (may_stay && waiting_.empty() && ready_.empty() && (picture.order.skipped || DepthFor(picture) == 0)) {
    Leave(picture);
    return false;
  }
  if (free_.empty()) free_.emplace_back();
  std::swap(free_.front(), picture);
  waiting_.splice(waiting_.end(), free_, free_.begin());
  Sort();
  // With a depth of 1, counts 0, 4, 2 arrive: 4 releases 0, then 2 goes ahead of 4 and is
  // released.
  while (!waiting_.empty() && (waiting_.front().order.skipped || waiting_.size() > DepthFor(waiting_.front()))) {
    // Waiting at this gap brought no reordering, so gaps of this kind stop adding delay as long as
    // the learnt depth is 0.
    if (learnt_.depth == 0) learnt_.misleading = std::max(learnt_.misleading, GapBefore(waiting_.front()));
    Leave(waiting_.front());
    ready_.splice(ready_.end(), waiting_, waiting_.begin());
  }
  return true;
}

// Streams that were cut and joined begin anew without saying so.
bool CBFrameList::Restarts(const DecodedPicture& picture) const {
  if (picture.run != run_ || picture.order.restarts) return true;
  if (picture.frame_type != kFrameI || picture.order.skipped) return false;
  const auto is_taken = [&](const DecodedPicture& other) { return other.order.count == picture.order.count; };
  // A key frame at or behind the last count, or with a count already waiting, can't belong to the
  // same sequence.
  return (last_count_ && Distance(*last_count_, picture.order.count) <= 0) || std::ranges::any_of(waiting_, is_taken);
}

// Moves the newest picture to its place.
void CBFrameList::Sort() {
  const auto newest = std::prev(waiting_.end());
  uint32_t overtaken = 0;
  while (newest != waiting_.begin() && Overtakes(newest->order, std::prev(newest)->order)) {
    const auto other = std::prev(newest);
    Delayed(std::abs(int64_t{Distance(newest->description.time_stamp, other->description.time_stamp)}));
    DealRising(newest->description, other->description);
    waiting_.splice(other, waiting_, newest);
    ++overtaken;
  }
  // A picture that passed three others shows that three must wait.
  learnt_.depth = std::max(learnt_.depth, std::min(overtaken, kDeepest));
}

void CBFrameList::Delayed(int64_t ms) {
  // Larger differences are ignored as not coming from reordering.
  if (ms > delay_ && ms <= kMostReordered) delay_ = static_cast<uint32_t>(ms);
}

// How many pictures wait in any case.
uint32_t CBFrameList::Depth() const {
  const Reordering& announced = learnt_.announced;
  return std::max(learnt_.depth, announced.is_stated || live_ ? announced.stated : announced.possible);
}

// A step of 2 is a gap too where counts rise by 1: only the time tells.
CBFrameList::Gap CBFrameList::GapBefore(const DecodedPicture& next) const {
  if (!last_time_ || next.order.skipped) return Gap::kNone;
  const int32_t step = last_count_ ? Distance(*last_count_, next.order.count) : kUsualStep;
  if (step > kUsualStep) return Gap::kInCounts;
  const int64_t ms = Distance(*last_time_, next.description.time_stamp);
  // More than one and a half intervals: at 40 ms, 80 is a leap and 60 is not.
  const bool leaps = 2 * ms > 3 * int64_t{next.frame_interval};
  return leaps && step == kUsualStep && !learnt_.announced.is_stated ? Gap::kInTime : Gap::kNone;
}

uint32_t CBFrameList::DepthFor(const DecodedPicture& next) const {
  const uint32_t depth = Depth();
  const uint32_t possible = learnt_.announced.possible;
  const Gap gap = GapBefore(next);
  // If 4 follows 0 at depth 0 with 2 possible, it waits for up to two more pictures, as 2 may
  // still come.
  if (depth >= possible || gap <= (learnt_.depth == 0 ? learnt_.misleading : Gap::kNone)) return depth;
  return gap == Gap::kInCounts ? possible : depth + 1;
}

void CBFrameList::Leave(const DecodedPicture& next) {
  if (next.order.skipped) return;
  last_count_ = next.order.count;
  last_time_ = next.description.time_stamp;
}

DecodedPicture* CBFrameList::Next() {
  CMPLock lock(mutex_);
  return ready_.empty() ? nullptr : &ready_.front();
}

DecodedPicture* CBFrameList::OutputData() {
  CMPLock lock(mutex_);
  DecodedPicture* const next = Next();
  // The node stays valid after the splice, but being first in free_ it is overwritten by the next
  // picture that InputData stores.
  if (next) free_.splice(free_.begin(), ready_, ready_.begin());
  return next;
}

void CBFrameList::Finish() {
  CMPLock lock(mutex_);
  // Keeps the time of the last picture for the next gap, while the count is forgotten because
  // counting starts anew.
  if (!waiting_.empty()) Leave(waiting_.back());
  ready_.splice(ready_.end(), waiting_);
  last_count_.reset();
}

bool CBFrameList::IsEmpty() {
  CMPLock lock(mutex_);
  return waiting_.empty() && ready_.empty();
}

void CBFrameList::ClearList() {
  CMPLock lock(mutex_);
  // Finish moves the waiting pictures to ready_, so one splice then frees them all. What was
  // learnt about the depth stays.
  Finish();
  free_.splice(free_.begin(), ready_);
  delay_ = 0;
}
