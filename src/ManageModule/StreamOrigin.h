#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <thread>

#include "common/Shared.h"

// Tells by how a live stream is pushed whether a recording comes or what a camera sends. A recording waits for room: it
// is pushed again where it was refused, also in part or with what follows, or held back until less is left. A camera
// doesn't wait: newer data follows what was refused.
//
// It is told the time, in ms. The application's calls come one at a time; any thread may ask for the answer.
class StreamOrigin {
 public:
  struct Push {
    std::span<const uint8_t> data;
    std::thread::id by;
    bool is_refused;
    bool is_playing;            // else the answer stays: a view that stands still refuses a camera, too
    bool is_backwards = false;  // then it stays, too, and a recording remains one for a while behind it
  };
  void Pushed(const Push& push, int64_t now);
  // How much waits in the buffer, in bytes, and when that came which is being read.
  void Asked(uint32_t waiting, int64_t came, std::thread::id by, int64_t now);
  // The application wants to be called when little is left.
  void WantsCall() { wants_call_ = true; }

  bool IsRecording() const { return is_recording_; }

 private:
  Shared<bool> is_recording_ = false;
  size_t refused_ = 0;   // tells the last piece, when that had no room
  bool is_due_ = false;  // what comes next was held back
  bool wants_call_ = false;
  int64_t recording_until_ = 0;
  int64_t stands_since_ = 0;      // when data first came for a view that stands still; 0: it plays
  int64_t catches_up_until_ = 0;  // behind that
  int64_t pushed_ = 0;            // last
  std::thread::id pushed_by_;
  uint32_t waiting_ = 0;  // when that thread asked last; 0: it has pushed since
};
