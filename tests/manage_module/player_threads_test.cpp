/*
 * Eight threads and the display callbacks of a toy pipeline make random calls on four players, to
 * show that a call returns whatever else is going on. Two threads share each port, whose mutex
 * admits one call at a time to its player. The test measures the longest call and waits for
 * pictures to appear, then stops the threads before the callbacks and closes the ports last.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <mutex>
#include <random>
#include <thread>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "common/CallbackMark.h"
#include "src/ManageModule/MPManager.h"
#include "tests/manage_module/ToyPipeline.h"

namespace {

// A player whose calls come one at a time, as the ports see to it: a callback waits a little for its turn.
class Port {
 public:
  void CallSomething(std::mt19937& random) {
    std::unique_lock lock(mutex_, std::try_to_lock);
    // A callback must not block here for good: the call that holds the mutex may itself be waiting
    // for that callback to end, and neither would return.
    if (!lock && !InCallback()) lock.lock();
    if (!lock && !Toy::Until([&] { return lock.try_lock(); }, 100)) return;
    const uint32_t value = random() % 60;
    _MP_POS_INFO_ position;
    position.number = value;
    _MP_FRAME_INFO_ frame = {};
    switch (random() % 20) {
      case 0:
        player_.Close();
        break;
      case 1:
      case 2:
        if (player_.OpenFile("toy") == MP_OK) player_.SetVideoWindow(nullptr, 0, 0);
        break;
      case 3:
        player_.Stop();
        break;
      case 4:
        player_.Pause();
        break;
      case 5:
        player_.Resume();
        break;
      case 6:
        player_.FrameForward();
        break;
      case 7:
        player_.FrameBackward();
        break;
      case 8:
        player_.BackPlay();
        break;
      case 9:
        // % binds tighter than <<, so the speed is 1, 2, 4, 8 or 16: a value of 7 gives 1 << 2 =
        // 4.
        player_.SetPlaySpeed(1 << value % 5);
        break;
      case 10:
        player_.SetSkipType(MP_SKIP_AUDIO, value % 2, 1);
        break;
      case 11:
        player_.ResetBuffer(MP_BUFFER_VIDEO, 0);
        break;
      case 12:
        player_.SetSyncGroup(value % 2 ? 0 : UINT32_MAX);
        break;
      case 13:
        player_.GetCurrentFrameInfo(&frame, 0);
        break;
      case 14:
      case 15:
        player_.SetPlayPosition(MP_POS_TIME, position);
        break;
      // 16 to 19 land here, so a fifth of the calls start playback again after the ones that halt
      // it.
      default:
        player_.Play();
    }
  }
  void Open() { player_.Init(); }
  bool Is(const void* handle) const { return handle == &player_; }
  void Close() {
    std::lock_guard lock(mutex_);
    player_.Close();
  }

 private:
  // Recursive, so that a callback running on a thread that is already inside a call of this port
  // can take it again.
  std::recursive_mutex mutex_;
  CMPManager player_{nullptr, 0};
};

TEST(PlayerThreads, AnyCallFromAnywhereAtAnyTimeReturns) {
  // Declared before the ports, so the players are destroyed while the toy still exists.
  Toy toy({.frames = 60, .interval = 2, .waits_for_room = true, .has_sound = true});
  Port ports[4];
  std::atomic<uint32_t> seed = 1;
  std::atomic<bool> callbacks_call = true;
  toy.on_display = [&](const Shown& shown) {
    thread_local std::mt19937 random(seed++);
    if (!callbacks_call || random() % 10 != 0) return;
    for (Port& port : ports) {
      if (port.Is(shown.player)) port.CallSomething(random);
    }
  };
  std::vector<std::thread> threads;
  std::atomic<int64_t> longest = 0;
  for (Port& port : ports) port.Open();
  std::atomic<bool> enough = false;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] {
      std::mt19937 random(seed++);
      while (!enough) {
        const int64_t start = ZR_GetTickCount();
        ports[i % 4].CallSomething(random);
        longest = std::max<int64_t>(longest, ZR_GetTickCount() - start);
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 4));
      }
    });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  EXPECT_TRUE(Toy::Until([&] { return toy.ShownCount() > 100; }));
  enough = true;
  for (std::thread& thread : threads) thread.join();
  callbacks_call = false;
  for (Port& port : ports) port.Close();
  EXPECT_LT(longest, 30000);
}

}  // namespace
