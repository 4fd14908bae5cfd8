#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "demux/IDemux.h"
#include "tests/writers/ByteString.h"

// Pushes bytes as the splitters do: what was not used up is given again in front of the next chunk.
class FrontEnd {
 public:
  struct Frame {
    _IDMX_FRMAE_INFO info;
    writers::ByteString data;

    // Where the bytes lay doesn't matter.
    friend bool operator==(const Frame& a, const Frame& b) {
      _IDMX_FRMAE_INFO x = a.info;
      x.data = b.info.data;
      return std::memcmp(&x, &b.info, sizeof x) == 0 && a.data == b.data;
    }
  };

  explicit FrontEnd(const IDMX_PARAM& param) : handle_(IDMX_CreateHandle(&param)) {}
  explicit FrontEnd(uint32_t system_format) : FrontEnd(IDMX_PARAM{system_format, 0, 0, 0, 0, 0, {}}) {}
  ~FrontEnd() { IDMX_DestroyHandle(handle_); }
  FrontEnd(const FrontEnd&) = delete;
  FrontEnd& operator=(const FrontEnd&) = delete;

  void* Handle() { return handle_; }

  void Push(std::span<const uint8_t> bytes, size_t chunk = SIZE_MAX) {
    while (!bytes.empty()) {
      auto part = bytes.first(std::min(chunk, bytes.size()));
      bytes = bytes.subspan(part.size());
      waiting_.insert(waiting_.end(), part.begin(), part.end());
      Drain();
    }
  }
  // Asks for the frames that no further data would finish.
  void End() {
    for (size_t before = SIZE_MAX; std::exchange(before, frames_.size()) != frames_.size();) {
      IDMX_INPUT input = {nullptr, kIdmxEndOfData, 0};
      if (IDMX_InputData(handle_, &input) == 0) Collect();
    }
  }

  const std::vector<Frame>& Frames() const { return frames_; }
  const std::vector<uint32_t>& Failures() const { return failures_; }

 private:
  void Drain() {
    size_t used = 0;
    while (used < waiting_.size()) {
      // A copy of its own size, so that the sanitizer sees every read past the end.
      std::vector<uint8_t> data(waiting_.begin() + static_cast<ptrdiff_t>(used), waiting_.end());
      IDMX_INPUT input{data.data(), static_cast<uint32_t>(data.size()), 0};
      const size_t frames = frames_.size();
      bool more = Take(input, &input.remaining);
      // What was done to the bytes stays done, as in the source's buffer.
      std::copy(data.begin(), data.end(), waiting_.begin() + static_cast<ptrdiff_t>(used));
      size_t left = std::min<size_t>(input.remaining, data.size());
      bool stuck = left == data.size() && frames == frames_.size();
      used = waiting_.size() - left;
      if (!more || (stuck && ++idle_ > 2)) break;
      if (!stuck) idle_ = 0;
    }
    idle_ = 0;
    waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<ptrdiff_t>(used));
  }
  // False when more data are needed.
  bool Take(IDMX_INPUT input, uint32_t* remaining = nullptr) {
    uint32_t result = IDMX_InputData(handle_, &input);
    if (remaining) *remaining = input.remaining;
    if (result == kIdmxMoreData) return false;
    if (result != 0) {
      failures_.push_back(result);
      return true;
    }
    Collect();
    return true;
  }
  void Collect() {
    Frame frame{};
    if (IDMX_OutputData(handle_, &frame.info) != 0) return;
    frame.data.assign(frame.info.data, frame.info.data + frame.info.length);
    frames_.push_back(frame);
  }

  void* handle_;
  std::vector<uint8_t> waiting_;
  std::vector<Frame> frames_;
  std::vector<uint32_t> failures_;
  int idle_ = 0;
};
