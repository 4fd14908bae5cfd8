#pragma once

#include <algorithm>

#include "src/ManageModule/MPManager.h"

// What a file holds, for turning ratio, time and frame number into each other.
struct CMPManager::Extent {
  int64_t frames = 1;
  int64_t time = -1;     // ms from the first frame to the last
  bool numbered = true;  // else frames are known by their time only

  // The middle of what frame number shows, so that rounding can't hit its neighbours.
  uint32_t TimeOf(int64_t number) const {
    return static_cast<uint32_t>((2 * number + 1) * time / (2 * std::max<int64_t>(frames - 1, 1)));
  }
  uint32_t NumberOf(const _MP_FRAME_INFO_& frame) const {
    if (numbered) return frame.frame_number;
    return static_cast<uint32_t>((int64_t{frame.time_stamp} * (frames - 1) + time / 2) / std::max<int64_t>(time, 1));
  }
};
