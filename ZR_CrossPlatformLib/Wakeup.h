#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

// Where the threads of a player sleep: for a time, or until the player changes in a way that they may have to
// act on. A thread reads Changes() before it looks at the player's state, so that no change is slept through.
class Wakeup {
 public:
  uint64_t Changes() const { return changes_; }

  void Notify() {
    {
      std::lock_guard lock(mutex_);
      ++changes_;
    }
    changed_.notify_all();
  }

  void Sleep(int ms, uint64_t seen) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, std::chrono::milliseconds(ms), [&] { return changes_ != seen; });
  }

 private:
  std::atomic<uint64_t> changes_ = 0;
  std::mutex mutex_;
  std::condition_variable changed_;
};
