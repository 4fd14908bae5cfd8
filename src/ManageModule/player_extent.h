#pragma once

#include <algorithm>

#include "src/ManageModule/MPManager.h"
#include "src/ManageModule/Source.h"

// What a file holds, for turning ratio, time and frame number into each other.
struct CMPManager::Extent {
  int64_t frames = 1;
  int64_t time = -1;          // ms from the first frame to the last
  CSource* source = nullptr;  // of frames that are known by their time only

  bool IsNumbered() const { return !source; }
  // Applications are told the length in whole seconds, to the nearest.
  int64_t LongestTold() const { return std::max(time, (time + 500) / 1000 * 1000); }
  // Before there is an index, frames are taken to come evenly.
  uint32_t TimeOf(int64_t number) const {
    constexpr uint32_t kRounding = 2;  // up to which a picture's time may be off
    uint32_t found = 0;
    if (source->GetTimeOf(static_cast<uint32_t>(number), &found) == MP_OK) return found + kRounding;
    return static_cast<uint32_t>((2 * number + 1) * time / (2 * std::max<int64_t>(frames - 1, 1)));
  }
  uint32_t NumberOf(const _MP_FRAME_INFO_& frame) const {
    uint32_t found = 0;
    if (IsNumbered()) return frame.frame_number;
    if (source->GetNumberAt(frame.time_stamp, &found) == MP_OK) return found;
    return static_cast<uint32_t>((int64_t{frame.time_stamp} * (frames - 1) + time / 2) / std::max<int64_t>(time, 1));
  }
  bool IsFirst(const _MP_FRAME_INFO_& frame) const {
    return IsNumbered() ? frame.frame_number == 0 : frame.time_stamp == 0;
  }
  bool IsLast(const _MP_FRAME_INFO_& frame) const {
    constexpr int64_t kRounding = 2;
    return IsNumbered() ? frame.frame_number >= frames - 1 : frame.time_stamp + kRounding >= time;
  }
};
