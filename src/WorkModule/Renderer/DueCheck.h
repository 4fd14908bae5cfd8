#pragma once

#include <cstdint>

#include "common/MediaTypes.h"

// Decides whether the next picture is due, by a clock that counts the ticks of the display thread and starts
// again where the stream's own time jumps.
class DueCheck {
 public:
  enum Answer : int { kNotYet = 0, kDue = 1, kLate = -1 };

  // interval: ms from tick to tick. speed: 1 to 16, -2 to -16 for a half to a sixteenth.
  int Check(const RENDER_PARA& next, bool reverse, long long* clock, uint32_t interval, int speed);
  // The next picture is due whatever its time, and starts the clock again.
  void SetRestart(bool restart) { restart_ = restart; }
  void Shown(const RENDER_PARA& frame) {
    last_time_ = frame.time_stamp;
    last_number_ = frame.frame_number;
  }

 private:
  uint32_t base_ = 0;
  uint32_t last_time_ = 0;
  uint32_t last_number_ = 0;
  bool restart_ = true;
};
