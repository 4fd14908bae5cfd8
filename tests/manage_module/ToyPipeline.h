#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "src/ToolModule/DataCtrl.h"
#include "tests/manage_module/FakeModules.h"
#include "tests/support/WaitFor.h"

// Work modules for a recording whose frames are their own numbers, four bytes each. They hold each other to the
// rules that real ones live by: a frame decodes only behind the one before it, or at a key frame; a full queue is
// not written; and a picture that was shown is gone.

struct Recording {
  uint32_t frames = 100;
  uint32_t group = 10;     // a key frame every so many
  uint32_t interval = 40;  // ms
  bool has_index = true;
  bool smart = false;    // its key frames may depend on an earlier one, which the index tells
  bool numbered = true;  // else the container gives no frame numbers
  uint32_t format = kFormatProgramStream;
  bool waits_for_room = false;  // the decoder, inside the call that pushes
  uint32_t queue = 6;
  bool has_sound = false;  // a sound frame behind each picture
  bool decodes = true;
  uint32_t gap = 0;  // numbers, and their time, for which there is no picture

  // The gap lies behind the first twenty pictures.
  uint32_t NumberOf(uint32_t frame) const { return frame < 20 ? frame : frame + gap; }
  uint32_t FrameAt(uint32_t number) const { return number < 20 ? number : number < 20 + gap ? 19 : number - gap; }
};

struct Shown {
  uint32_t number;
  uint32_t time_stamp;
  int64_t at;  // ms
  const void* player = nullptr;
};

// What the modules of one player share.
class Toy {
 public:
  explicit Toy(Recording recording);
  ~Toy();

  const Recording is;

  // Pictures that reached the screen, refreshes left out.
  std::vector<Shown> TakeShown();
  size_t ShownCount();
  std::vector<uint32_t> TakeShownNumbers();
  static bool Until(const std::function<bool()>& condition) { return WaitFor(condition); }
  static bool Until(const std::function<bool()>& condition, int64_t ms) {
    return WaitFor(condition, std::chrono::milliseconds(ms));
  }
  // While a thread is named here, only its own pictures reach the screen.
  std::atomic<std::thread::id> only_from = std::thread::id();

  // Sound, with the time at which it is heard.
  std::vector<Shown> TakeHeard();
  void Hear(const Shown& heard);

  std::function<void(const Shown&)> on_display;
  std::atomic<int> broken_references = 0;
  std::atomic<int> refreshes = 0;

  void Show(const Shown& shown);

 private:
  std::mutex mutex_;
  std::vector<Shown> shown_;
  std::vector<Shown> heard_;
};
