/*
 * Implements two kinds of timer behind one handle: a stopwatch that is read on demand, and a
 * periodic timer that calls back from a thread of its own. The exported functions turn the handle
 * into the common base class and dispatch virtually. A periodic timer's thread and its remover
 * share the running state under a mutex, and whichever of them finishes last deletes the object.
 */
#include "ZR_CrossPlatformLib/ZR_Timer.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <exception>
#include <memory>
#include <mutex>
#include <new>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// The defaults of Restart and Walked report failure, so a periodic timer answers 1 to stopwatch
// calls without knowing of them.
class CMyTimer {
 public:
  virtual ~CMyTimer() = default;
  virtual bool Restart() { return false; }
  virtual bool Walked(uint32_t*) const { return false; }
  virtual void ChangeInterval(uint32_t) {}
  virtual void Remove() { delete this; }
};

class Stopwatch : public CMyTimer {
 public:
  bool Restart() override {
    start_ = Clock::now();
    return true;
  }
  // The count wraps after 2^32 ms, about 49.7 days.
  bool Walked(uint32_t* ms) const override {
    if (!ms) return false;
    *ms = static_cast<uint32_t>(std::chrono::duration_cast<milliseconds>(Clock::now() - start_).count());
    return true;
  }

 private:
  Clock::time_point start_{};
};

class PeriodicTimer : public CMyTimer {
 public:
  PeriodicTimer(uint32_t interval, ZR_TIMER_CALLBACK callback, void* user)
      : interval_(interval), callback_(callback), user_(user) {}

  bool Start() try {
    thread_ = std::thread([this] { Run(); });
    return true;
  } catch (const std::exception&) {
    std::puts("*******************pthread_create fail ");
    return false;
  }

  void ChangeInterval(uint32_t interval) override { interval_ = interval; }

  void Remove() override {
    // A thread can't join itself, so removal takes two ways: from the callback it only marks the
    // timer and leaves deletion to Run, from elsewhere it waits for Run to end and deletes here.
    bool from_callback;
    {
      std::lock_guard lock(mutex_);
      from_callback = std::this_thread::get_id() == runner_;
      running_ = false;
      delete_at_end_ = from_callback;
    }
    if (from_callback) {
      thread_.detach();
      return;
    }
    stop_.notify_all();
    thread_.join();
    delete this;
  }

 private:
  void Run() {
    auto due = Clock::now();
    std::unique_lock lock(mutex_);
    runner_ = std::this_thread::get_id();
    while (running_) {
      // The callback runs unlocked, so that another thread's Remove can clear running_ meanwhile
      // and go on to wait in join.
      lock.unlock();
      if (callback_) callback_(user_);
      lock.lock();
      // From one due time to the next, so that late wake-ups don't add up.
      due += std::clamp(milliseconds(interval_), milliseconds(1), kLongestPeriod);
      // A callback that overran its period drops the missed ones instead of catching up in a
      // burst. At 40 ms, one that takes 30 ms is followed by a wait of 10; one that takes 100 ms
      // is followed by the next at once, and the period after that counts from 100.
      if (due < Clock::now()) {
        due = Clock::now();
      } else {
        stop_.wait_until(lock, due, [this] { return !running_; });
      }
    }
    lock.unlock();
    if (delete_at_end_) delete this;
  }

  // A longer interval would leave a picture standing after the speed has changed.
  static constexpr milliseconds kLongestPeriod{16000};

  // Atomic because ChangeInterval writes it without the mutex. It wakes nobody: a wait in progress
  // keeps its due time.
  std::atomic<uint32_t> interval_;
  const ZR_TIMER_CALLBACK callback_;
  void* const user_;
  std::mutex mutex_;
  std::condition_variable stop_;
  bool running_ = true;
  bool delete_at_end_ = false;
  // Set by Run itself. Until then it equals no running thread's id, so an early Remove takes the
  // joining way.
  std::thread::id runner_;
  std::thread thread_;
};

CMyTimer* Timer(ZR_TIMER timer) {
  return static_cast<CMyTimer*>(timer);
}

}  // namespace

ZR_TIMER ZR_CreateTimer(TIMER_PRECISION precision, uint32_t interval, ZR_TIMER_CALLBACK callback, void* user) {
  if (precision == kTimerStopwatch) return static_cast<CMyTimer*>(new (std::nothrow) Stopwatch);
  std::unique_ptr<PeriodicTimer> timer(new (std::nothrow) PeriodicTimer(interval, callback, user));
  if (!timer || !timer->Start()) return nullptr;
  // The handle must hold the base class pointer, since Timer casts the void pointer back to
  // exactly that type.
  return static_cast<CMyTimer*>(timer.release());
}

int ZR_StartTimer(ZR_TIMER timer) {
  return timer && Timer(timer)->Restart() ? 0 : 1;
}
int ZR_ResetTimer(ZR_TIMER timer) {
  return ZR_StartTimer(timer);
}
int ZR_GetTimerWalked(ZR_TIMER timer, uint32_t* ms) {
  return timer && Timer(timer)->Walked(ms) ? 0 : 1;
}

int ZR_ChangeInterval(ZR_TIMER timer, uint32_t interval) {
  if (!timer) return 1;
  Timer(timer)->ChangeInterval(interval);
  return 0;
}

int ZR_DestroyTimer(ZR_TIMER timer) {
  if (!timer) return 1;
  Timer(timer)->Remove();
  return 0;
}

int64_t ZR_GetTickCount() {
  return std::chrono::duration_cast<milliseconds>(Clock::now().time_since_epoch()).count();
}
