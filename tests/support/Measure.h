#pragma once

#include <gtest/gtest.h>
#include <time.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>
#include <limits>
#include <thread>

#include "common/Sanitizers.h"

// How many times as long as alone a busy thread takes on this machine, while the object lives: others want the
// processors too.
class Slowness {
 public:
  Slowness() : thread_([this] { Work(); }) {}
  ~Slowness() { Stop(); }
  double Stop() {
    ends_ = true;
    if (thread_.joinable()) thread_.join();
    return took_ / worked_;
  }

 private:
  static double Now(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
  }
  void Work() {
    constexpr double kMs = 10;
    do {
      const double start = Now(CLOCK_MONOTONIC);
      const double work_start = Now(CLOCK_THREAD_CPUTIME_ID);
      double work = 0;
      while (work < kMs) work = Now(CLOCK_THREAD_CPUTIME_ID) - work_start;
      worked_ += work;
      took_ += Now(CLOCK_MONOTONIC) - start;
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    } while (!ends_);
  }

  std::atomic<bool> ends_ = false;
  double worked_ = 0;
  double took_ = 0;
  std::thread thread_;
};

// Whether what is measured, in ms, keeps below a limit. A busy machine spoils a measurement now and then, but not all
// of them; where it is busy all the time, the limit grows as it slows down, and only gross faults can be told.
// A measurement that leaves its value alone has seen too little.
inline testing::AssertionResult KeepsBelow(double limit, const std::function<void(double& ms)>& measure) {
#if ZELVO_ADDRESS_SANITIZER || ZELVO_THREAD_SANITIZER
  limit *= 2;
#endif
  constexpr int kAttempts = 5;
  constexpr double kBusy = 2;
  double ms = 0;
  double slowness = 0;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    ms = std::numeric_limits<double>::infinity();
    Slowness machine;
    measure(ms);
    slowness = machine.Stop();
    // What is wrong beside the time has been said.
    if (ms < limit || testing::Test::HasFailure()) return testing::AssertionSuccess();
  }
  const bool is_busy = slowness > kBusy;
  if (ms < limit * slowness * (is_busy ? 4 : 1) || (is_busy && std::isinf(ms))) {
    std::printf("%g ms on a machine slowed %g times\n", ms, slowness);
    return testing::AssertionSuccess();
  }
  return testing::AssertionFailure() << ms << " ms, not below " << limit << ", on a machine slowed " << slowness
                                     << " times";
}
