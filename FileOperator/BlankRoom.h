#pragma once

#include <cstdint>
#include <cstring>
#include <span>

// A power cut leaves some seconds of zeros in the midst of a recording. What is longer is room that was reserved, and
// the file's end: there may be gigabytes of it.
class BlankRoom {
 public:
  // data: what was read next. True once there were too many zeros in a row.
  bool Begins(std::span<const uint8_t> data) {
    constexpr uint64_t kLongestBlank = 64 << 20;
    const bool is_blank = !data.empty() && data[0] == 0 && std::memcmp(&data[0], &data[0] + 1, data.size() - 1) == 0;
    blank_ = is_blank ? blank_ + data.size() : 0;
    return blank_ > kLongestBlank;
  }

 private:
  uint64_t blank_ = 0;  // bytes, at the end of what was read
};
