#pragma once

#include <chrono>
#include <thread>

// Only what hangs takes so long, also with sanitizers on a busy machine.
constexpr std::chrono::minutes kHangs(10);

// Whether the condition comes true in time.
template <typename Condition>
bool WaitFor(const Condition& condition, std::chrono::milliseconds most = kHangs) {
  const auto end = std::chrono::steady_clock::now() + most;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}
