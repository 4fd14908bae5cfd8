#pragma once

#include <atomic>
#include <chrono>
#include <thread>

#include "common/CallbackMark.h"

// Tries again for a short time, but not while the player is being ended.
template <class Attempt>
bool TryPatiently(Attempt attempt, const std::atomic<int>& ending = 0) {
  using namespace std::chrono_literals;
  constexpr int kPatience = 100;  // ms
  for (int waited = 0; !attempt(); ++waited) {
    if (ending != 0 || waited == kPatience) return false;
    std::this_thread::sleep_for(1ms);
  }
  return true;
}

// Enters the mutex that a player's calls hold. Its owner may be waiting for a callback of that very player: so a
// thread that is inside a callback waits a short time only, and not at all while the player is being ended. False:
// not entered, and the call is refused.
template <class Mutex>
bool EnterPatiently(Mutex& mutex, const std::atomic<int>& ending = 0) {
  if (InCallback()) return TryPatiently([&] { return mutex.try_lock(); }, ending);
  mutex.lock();
  return true;
}
