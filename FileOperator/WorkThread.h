#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>

#include "ZR_CrossPlatformLib/ZR_Thread.h"

// Runs one piece of work at a time. The work keeps alive what it works on, so that its callbacks may let go of that:
// whoever ends the thread waits for it, unless it is the thread itself.
class WorkThread {
 public:
  WorkThread() = default;
  ~WorkThread() { Join(); }
  WorkThread(const WorkThread&) = delete;
  WorkThread& operator=(const WorkThread&) = delete;

  bool Start(std::function<void()> work);
  void Join();

 private:
  struct Job {
    WorkThread* thread;
    std::function<void()> work;
  };
  static void* Run(void* job);

  std::mutex mutex_;
  ZR_THREAD thread_ = nullptr;
  std::atomic<std::thread::id> id_;
};
