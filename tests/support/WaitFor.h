#pragma once

#include <atomic>
#include <chrono>
#include <thread>

// Whether the condition comes true in time.
template <typename Condition>
bool WaitFor(const Condition& condition, std::chrono::milliseconds most) {
  const auto end = std::chrono::steady_clock::now() + most;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

// Only what hangs takes so long, also with sanitizers on a busy machine. What waits after that hangs for the same
// reason, most likely, and fails sooner.
inline std::atomic<std::chrono::seconds> patience = std::chrono::seconds(600);

// Whether what is sure to come does.
template <typename Condition>
bool WaitFor(const Condition& condition) {
  if (WaitFor(condition, patience.load())) return true;
  patience = std::chrono::seconds(10);
  return false;
}
