#pragma once

#include <mutex>
#include <thread>
#include <utility>

#include "common/PatientLock.h"

// A call of one player from a callback of another. It may wait for a callback of the player it calls, and that one
// must not be waiting in such a call itself: so a player has a part in the visits of one thread at a time.
class Visit {
 public:
  Visit() = default;
  ~Visit() {
    if (!has_begun_) return;
    const std::lock_guard lock(mutex_);
    Visit** link = &first_;
    while (*link != this) link = &(*link)->next_;
    *link = next_;
  }
  Visit(const Visit&) = delete;
  Visit& operator=(const Visit&) = delete;

  // Any other call passes. False: the call is refused.
  bool Begin(const void* player) {
    from_ = zelvo::callback_player;
    to_ = player;
    return !from_ || from_ == to_ || TryPatiently([this] { return TryBegin(); });
  }

 private:
  bool Involves(const void* player) const { return player == from_ || player == to_; }
  bool TryBegin() {
    const std::lock_guard lock(mutex_);
    thread_ = std::this_thread::get_id();
    for (const Visit* other = first_; other; other = other->next_) {
      if (other->thread_ != thread_ && (other->Involves(from_) || other->Involves(to_))) return false;
    }
    next_ = std::exchange(first_, this);
    return has_begun_ = true;
  }

  static inline constinit std::mutex mutex_;  // a leaf
  static inline Visit* first_ = nullptr;      // of all that have begun
  Visit* next_ = nullptr;
  const void* from_ = nullptr;
  const void* to_ = nullptr;
  std::thread::id thread_;
  bool has_begun_ = false;
};
