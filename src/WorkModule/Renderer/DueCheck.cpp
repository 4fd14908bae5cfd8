#include "src/WorkModule/Renderer/DueCheck.h"

#include <cstdlib>

namespace {

// Whether a stream's time jumped between two pictures. Pictures recorded at a low rate, one in 1, 2, 4, 8 or 16
// seconds, are that far apart without a jump.
bool IsJump(uint32_t gap) {
  constexpr uint32_t kLongestGap = 700;
  constexpr struct {
    int64_t gap;
    int64_t tolerance;
  } kLowRates[] = {{1000, 300}, {2000, 500}, {4000, 500}, {8000, 500}, {16000, 800}};
  if (gap <= kLongestGap) return false;
  for (const auto& rate : kLowRates) {
    if (std::abs(gap - rate.gap) < rate.tolerance) return false;
  }
  return true;
}

// In whole numbers: a player may run for months. Only the low 32 bits count, as in time stamps.
uint32_t PlayedTime(long long clock, uint32_t interval, int speed) {
  const bool slow = speed == -2 || speed == -4 || speed == -8 || speed == -16;
  const uint64_t ms = static_cast<uint64_t>(clock) * interval;
  return static_cast<uint32_t>(slow ? static_cast<int64_t>(ms) / -speed
                                    : static_cast<int64_t>(ms * static_cast<uint64_t>(int64_t{speed})));
}

}  // namespace

int DueCheck::Check(const RENDER_PARA& next, bool reverse, long long* clock, uint32_t interval, int speed) {
  const uint32_t time = next.time_stamp;
  const bool follows = next.frame_number == (reverse ? last_number_ - 1 : last_number_ + 1) &&
                       (reverse ? time <= last_time_ : time >= last_time_);
  if (restart_ || !follows || IsJump(reverse ? last_time_ - time : time - last_time_)) {
    restart_ = false;
    *clock = 0;
    base_ = time;
    return kDue;
  }
  const uint32_t distance = reverse ? base_ - time : time - base_;
  const auto early = static_cast<int32_t>(distance - PlayedTime(*clock, interval, speed));
  const auto tolerance = static_cast<int32_t>(interval / 2);
  if (early > tolerance) return kNotYet;
  return early < -tolerance ? kLate : kDue;
}
