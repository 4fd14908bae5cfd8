#pragma once

#include <cstdint>

namespace zelvo {

// A container's 32-bit clock without its wraps. Stamps go back and forth by a few frames.
class StampClock {
 public:
  StampClock() = default;
  // As behind a jump in a recording that began then.
  explicit StampClock(int64_t first) : first_(first), started_(true) {}

  int64_t Extend(uint32_t stamp) {
    if (!started_) now_ = first_ = stamp;
    if (started_ && !running_) {
      // Behind a jump the recording's beginning is the only thing to go by.
      constexpr int64_t kReordered = 60 * 90000;
      now_ = first_ - kReordered + static_cast<uint32_t>(stamp - (first_ - kReordered));
    }
    started_ = running_ = true;
    now_ += static_cast<int32_t>(stamp - static_cast<uint32_t>(now_));
    return now_;
  }
  // The next stamp may lie anywhere in the recording.
  void Jump() { running_ = false; }
  // Or anywhere behind the latest.
  void JumpAhead() {
    if (running_) first_ = now_;
    Jump();
  }
  // It lies within half a round of this time.
  void JumpNear(int64_t time) {
    now_ = time;
    running_ = started_;
  }

 private:
  int64_t now_ = 0;
  int64_t first_ = 0;
  bool started_ = false;
  bool running_ = false;
};

// Rounds down also before 0, so that time runs evenly through it.
constexpr int64_t FloorDivide(int64_t value, int64_t by) {
  return value / by - (value % by < 0 ? 1 : 0);
}

}  // namespace zelvo
