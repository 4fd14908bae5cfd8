#pragma once

#include <cstdint>

#include "common/MediaTypes.h"

namespace zelvo {

// The calendar time of the recording device. Streams tell it with their key frames; in between it runs with the
// stream's own time.
class DeviceClock {
 public:
  void Set(const _ZR_SYSTEMTIME& time, int64_t stream_ms) {
    time_ = time;
    stream_ms_ = stream_ms;
  }
  // For devices that tell whole seconds only: the clock runs on while it is less than a second off.
  void SetToSecond(const _ZR_SYSTEMTIME& time, int64_t stream_ms) {
    if (!IsWithin(time, stream_ms) && !IsWithin(time, stream_ms + 1000)) Set(time, stream_ms);
  }
  _ZR_SYSTEMTIME At(int64_t stream_ms) const {
    _ZR_SYSTEMTIME time = time_;
    MakeGlobalTime(stream_ms - stream_ms_, &time);
    time.day_of_week = 0;
    return time;
  }

 private:
  bool IsWithin(const _ZR_SYSTEMTIME& second, int64_t stream_ms) const {
    const _ZR_SYSTEMTIME now = At(stream_ms);
    return now.second == second.second && now.minute == second.minute && now.hour == second.hour &&
           now.day == second.day && now.month == second.month && now.year == second.year;
  }

  _ZR_SYSTEMTIME time_ = {};
  int64_t stream_ms_ = 0;
};

}  // namespace zelvo
