#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "common/InputFile.h"

// A power cut leaves some seconds of zeros in the midst of a recording. What is longer is room that was reserved, and
// the file's end: there may be gigabytes of it.
constexpr uint64_t kLongestBlank = 64 << 20;

inline bool IsBlank(std::span<const uint8_t> data) {
  return !data.empty() && data[0] == 0 && std::memcmp(&data[0], &data[0] + 1, data.size() - 1) == 0;
}

// Finds it in what is read from the beginning on.
class BlankRoom {
 public:
  // data: what was read next. True once there were too many zeros in a row.
  bool Begins(std::span<const uint8_t> data) {
    blank_ = IsBlank(data) ? blank_ + data.size() : 0;
    return blank_ > kLongestBlank;
  }

 private:
  uint64_t blank_ = 0;  // bytes, at the end of what was read
};

// As InputFile::Open, but the size is that of the recording in front of such room. Files that splitters read have none.
bool OpenRecording(const char* path, uint32_t system_format, zelvo::InputFile* file);
