/*
 * Steers the delay of live pictures in a loop: Arrived raises the lag when stamps run ahead of the
 * clock, Shown corrects it by how many pictures wait and moves ms_ towards it in small steps.
 */
#include "src/ManageModule/LiveReserve.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

void LiveReserve::Set(int ms, uint32_t pictures) {
  ms_ = first_ms_ = ms;
  pictures_ = pictures;
}

void LiveReserve::Fix(int ms) {
  if (ms_ == kNone) return;
  measured_.is_steady = false;
  ms_ = ms;
}

void LiveReserve::Arrived(uint32_t stamp, uint32_t stamps_per_ms, int64_t now) {
  constexpr uint32_t kJump = 500;
  if (ms_ < kLeast) return;
  // Unsigned, so a wrap does no harm: at 90 stamps per ms, 4294966396 to 2700 is 3600 stamps or 40
  // ms. A step back becomes huge and counts as a jump.
  const uint32_t step = (stamp - std::exchange(measured_.last_stamp, stamp)) / stamps_per_ms;
  if (!std::exchange(measured_.has_stamp, true)) {
    measured_.last_arrival = now;
    return;
  }
  if (step != 0) {
    const int64_t passed = now - std::exchange(measured_.last_arrival, now);
    if (step >= kJump) {
      measured_.is_steady = false;
      return;
    }
    // Stamps 40 ms apart that arrive 10 ms apart ask for 30 ms.
    measured_.lag = static_cast<int>(std::max<int64_t>(measured_.lag, step - passed));
  }
  measured_.is_steady = true;
}

void LiveReserve::Shown(uint32_t waiting, uint32_t spare) {
  constexpr int kMostLag = 2000;
  const uint32_t shown = measured_.shown = measured_.shown + 1;
  if (!measured_.is_steady || ms_ == kNone) return;
  int lag = measured_.lag;
  // Of 6 pictures, 3 or fewer waiting add 20 ms; 5 or more take 10 off.
  if (waiting + 3 <= pictures_) lag = std::min(lag + 20, kMostLag);
  if ((waiting + 1 >= pictures_ || spare < 2) && lag >= 10) lag -= 10;
  measured_.lag = lag;
  const int ms = ms_;
  // Every 30th picture may move the delay: 100 against a lag of 130 becomes 110.
  if (shown % 30 != 0 || std::abs(ms - lag) <= 14) return;
  if (ms > lag && ms >= 60) ms_ = ms - 5;
  if (ms < lag) ms_ = ms + 10;
}

int LiveReserve::Ms(int reorder_delay) const {
  const int ms = ms_;
  if (ms == kNone) return 0;
  return reorder_delay > 0 ? std::max(ms, kLeast + reorder_delay) : ms;
}
