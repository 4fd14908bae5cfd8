#pragma once

#include <cstdint>
#include <cstdlib>
#include <optional>

#include "common/MediaTypes.h"

// Time stamps count from the first frame, and have no values before it. When a clock is set back that far, as where
// two recordings were joined, they go on from the last picture instead of wrapping.
class ForwardStamps {
 public:
  uint32_t OfPicture(uint32_t stamp, uint32_t interval) {
    if (latest_ && IsBeforeStart(stamp + shift_)) {
      shift_before_ = shift_;
      shift_ = *latest_ + interval - stamp;
    } else if (latest_ && IsEarlier(0, *latest_) && IsEarlier(stamp + shift_, 0)) {
      return 0;  // a B picture that is stamped before the first key frame, and shown behind it
    }
    latest_ = stamp + shift_;
    return *latest_;
  }
  // Sound and data may be a little ahead of their pictures or behind them, on the other side of the jump.
  uint32_t OfOther(uint32_t stamp) const {
    if (!latest_) return stamp;
    const auto distance = [&](uint32_t shift) {
      return std::abs(int64_t{static_cast<int32_t>(stamp + shift - *latest_)});
    };
    stamp += distance(shift_) <= distance(shift_before_) ? shift_ : shift_before_;
    return IsBeforeStart(stamp) ? *latest_ : stamp;
  }

  // The next frame may lie anywhere in a file.
  void Jump() { shift_ = shift_before_ = 0; }
  // The next stamp is right, whatever it is.
  void Restart() { *this = {}; }

 private:
  bool IsBeforeStart(uint32_t stamp) const {
    return IsEarlier(stamp, 0) && !IsEarlier(*latest_, 0) && IsEarlier(stamp + kMostReordered, *latest_);
  }

  std::optional<uint32_t> latest_;
  uint32_t shift_ = 0;
  uint32_t shift_before_ = 0;
};
