#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <iostream>
#include <limits>
#include <sstream>
#include <thread>
#include <utility>

#include "common/Sanitizers.h"

// What others do to this machine while the object lives: they want the processors too, and the host of a virtual
// machine may take them away without a word.
class Disturbance {
 public:
  using Ms = std::chrono::duration<double, std::milli>;

  Disturbance() : thread_([this] { Watch(); }) {}
  ~Disturbance() { Stop(); }
  void Stop() {
    ends_ = true;
    if (thread_.joinable()) thread_.join();
  }
  // How many times as long as alone a busy thread takes.
  double Slowness() const { return took_ / worked_; }
  // How long a thread was kept from going on, at most.
  double LongestStall() const { return stall_.count(); }

 private:
  void Watch() {
    using Clock = std::chrono::steady_clock;
    constexpr Ms kTurn(10), kInterrupted(0.2);
    do {
      const Clock::time_point start = Clock::now();
      Clock::time_point last = start;
      for (Ms work(0); work < kTurn;) {
        const Clock::time_point now = Clock::now();
        const Ms step = now - std::exchange(last, now);
        if (step < kInterrupted) {
          work += step;
        } else {
          stall_ = std::max(stall_, step);
        }
      }
      worked_ += kTurn;
      took_ += last - start;
      std::this_thread::sleep_for(kTurn);
      stall_ = std::max(stall_, Ms(Clock::now() - last) - kTurn);
    } while (!ends_);
  }

  std::atomic<bool> ends_ = false;
  Ms worked_{0};
  Ms took_{0};
  Ms stall_{0};
  std::thread thread_;
};

// Whether what is measured, in ms, keeps below a limit. A busy machine spoils a measurement now and then, but not all
// of them. Where all were spoilt, the best one has to keep below what the calmest moment allows: the limit grows with
// the time that the machine stood still, and less with its slowness, since most of what is measured is waiting. A
// measurement that leaves its value alone has seen too little.
inline testing::AssertionResult KeepsBelow(double limit, const std::function<void(double& ms)>& measure) {
#if ZELVO_ADDRESS_SANITIZER || ZELVO_THREAD_SANITIZER
  limit *= 2;
#endif
  constexpr int kAttempts = 5;
  constexpr double kBusy = 2, kLongStall = 100;
  constexpr double kShortStall = 10;  // any machine has those
  constexpr double kStallCosts = 4;   // what comes behind it is late as well
  double best = std::numeric_limits<double>::infinity(), allowed = best;
  bool is_busy = true;
  std::ostringstream seen;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    double ms = std::numeric_limits<double>::infinity();
    Disturbance machine;
    measure(ms);
    machine.Stop();
    // What is wrong beside the time has been said.
    if (ms < limit || testing::Test::HasFailure()) return testing::AssertionSuccess();
    const double slowness = machine.Slowness(), stall = machine.LongestStall();
    const double late = stall > kShortStall ? kStallCosts * stall : 0;
    best = std::min(best, ms);
    allowed = std::min(allowed, limit * std::sqrt(slowness) + late);
    is_busy &= slowness > kBusy || stall > kLongStall;
    seen << ms << " ms, not below " << limit << ", on a machine slowed " << slowness << " times that stood still for "
         << stall << " ms\n";
  }
  const bool is_excused = best < allowed || (is_busy && std::isinf(best));
  if (!is_excused) return testing::AssertionFailure() << seen.str();
  std::cout << seen.str();
  return testing::AssertionSuccess();
}
