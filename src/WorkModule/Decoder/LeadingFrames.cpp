/*
 * Gathers the key frame of each group and the unbroken run of leading frames behind it. EndGroup
 * then swaps: it returns what the group decoded before left waiting, and keeps this group's frames
 * for the next call.
 */
#include "src/WorkModule/Decoder/LeadingFrames.h"

#include <algorithm>
#include <new>
#include <utility>

void LeadingFrames::Follow(std::span<const uint8_t> data, const VIDEO_DEC_PARA& record, bool starts, bool may_lead) {
  constexpr size_t kMostLeading = 32;
  const uint32_t time = record.frame.time_stamp;
  if (starts) {
    gathered_.clear();
    any_leads_ = false;
    first_time_ = last_time_ = time;
  }
  if (IsEarlier(last_time_, time)) last_time_ = time;
  const bool leads = may_lead || IsEarlier(time, first_time_);
  gathering_ = starts || (gathering_ && leads && gathered_.size() <= kMostLeading);
  if (!gathering_) return;
  any_leads_ |= leads;
  try {
    gathered_.push_back({{data.begin(), data.end()}, record});
  } catch (const std::bad_alloc&) {
    gathering_ = any_leads_ = false;
  }
}

std::vector<LeadingFrames::Frame> LeadingFrames::EndGroup() {
  gathering_ = false;
  if (!any_leads_) gathered_.clear();
  std::vector<Frame> frames = std::exchange(waiting_, std::exchange(gathered_, {}));
  // The application that pushes a stream may leave groups out.
  const auto adjoins = [this](const Frame& frame) {
    // The difference is unsigned, so an earlier stamp wraps to a huge gap and fails. For a group
    // from 1000 to 1960, a frame at 2000 adjoins (40 <= 960), one at 3000 doesn't (1040).
    const uint32_t gap = frame.record.frame.time_stamp - last_time_;
    return gap > 0 && gap <= std::max(last_time_ - first_time_, 2 * frame.record.frame_interval);
  };
  if (std::ranges::none_of(frames, adjoins)) frames.clear();
  return frames;
}
