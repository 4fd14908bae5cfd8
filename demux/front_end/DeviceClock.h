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
  _ZR_SYSTEMTIME At(int64_t stream_ms) const {
    _ZR_SYSTEMTIME time = time_;
    MakeGlobalTime(stream_ms - stream_ms_, &time);
    time.day_of_week = 0;
    return time;
  }

 private:
  _ZR_SYSTEMTIME time_ = {};
  int64_t stream_ms_ = 0;
};

}  // namespace zelvo
