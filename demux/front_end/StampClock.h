#pragma once

#include <cstdint>

namespace zelvo {

// A container's 32-bit clock without its wraps. Stamps go back and forth by a few frames.
class StampClock {
 public:
  int64_t Extend(uint32_t stamp) {
    if (!running_) {
      // Behind a jump the recording's beginning is the only thing to go by.
      constexpr uint32_t kReordered = 60 * 90000;
      uint32_t since_first = stamp - first_;
      if (!started_) {
        now_ = first_ = stamp;
      } else if (since_first > UINT32_MAX - kReordered) {
        now_ = int64_t{first_} - static_cast<uint32_t>(first_ - stamp);
      } else {
        now_ = int64_t{first_} + since_first;
      }
      started_ = running_ = true;
    } else {
      now_ += static_cast<int32_t>(stamp - static_cast<uint32_t>(now_));
    }
    return now_;
  }
  // The next stamp may lie anywhere in the recording.
  void Jump() { running_ = false; }
  // It lies within half a round of this time.
  void JumpNear(int64_t time) {
    now_ = time;
    running_ = started_;
  }
  void Restart() { started_ = running_ = false; }

 private:
  int64_t now_ = 0;
  uint32_t first_ = 0;
  bool started_ = false;
  bool running_ = false;
};

// Rounds down also before 0, so that time runs evenly through it.
constexpr int64_t FloorDivide(int64_t value, int64_t by) {
  return value / by - (value % by < 0 ? 1 : 0);
}

}  // namespace zelvo
