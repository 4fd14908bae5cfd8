#pragma once

#include "common/CallbackMark.h"
#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/MPManager.h"

// Keeps new frames from the screen. The one that is on its way there arrives first.
//
// Inside a callback this may fail: another thread may be waiting for that very callback.
class CMPManager::DisplayHold {
 public:
  explicit DisplayHold(CMPManager& player) : player_(player) {
    ++player_.display_holds_;
    is_held_ = player_.Take(player_.display_lock_, InCallback(), [] {});
    if (is_held_) player_.display_lock_.unlock();
  }
  ~DisplayHold() {
    --player_.display_holds_;
    player_.wakeup_.Notify();
  }
  DisplayHold(const DisplayHold&) = delete;
  DisplayHold& operator=(const DisplayHold&) = delete;

  bool IsHeld() const { return is_held_; }

 private:
  CMPManager& player_;
  bool is_held_;
};

// Keeps a player still while its position moves or its buffers are emptied: no frame is shown, and none pushed.
//
// The reading thread may be waiting in the decoder for room on the screen, which nobody makes now: the decoder is
// reset until the thread has let go of its locks.
class CMPManager::Still {
 public:
  explicit Still(CMPManager& player) : player_(player), display_(player) {
    ++player_.push_holds_;
    player_.decoder_->StopFlag(kChannelVideo, 1);
    const auto free = [&] {
      player_.decoder_->ResetDecode(kChannelVideo);
      player_.decoder_->ResetDecode(kChannelSubVideo);
    };
    if (display_.IsHeld()) {
      for (CMPMutex* const lock : {&player_.source_lock_, &player_.decode_lock_, &player_.sub_decode_lock_}) {
        if (!player_.Take(*lock, InCallback(), free)) break;
        ++taken_;
      }
    }
    player_.decoder_->StopFlag(kChannelVideo, 0);
    if (!IsHeld()) return;
    player_.state_.last_result = MP_OK;
    player_.state_.has_read_all = false;
  }
  ~Still() {
    if (taken_ > 2) player_.sub_decode_lock_.unlock();
    if (taken_ > 1) player_.decode_lock_.unlock();
    if (taken_ > 0) player_.source_lock_.unlock();
    player_.RestartClock();
    player_.RestartGroup(true);
    --player_.push_holds_;
  }
  Still(const Still&) = delete;
  Still& operator=(const Still&) = delete;

  bool IsHeld() const { return taken_ == 3; }

 private:
  CMPManager& player_;
  const DisplayHold display_;
  int taken_ = 0;
};

// Takes a lock, however long that lasts, or gives up after a while. free() is called again and again meanwhile.
template <class Free>
bool CMPManager::Take(CMPMutex& lock, bool gives_up, Free free) {
  constexpr int kPatience = 500;  // ms
  for (const int64_t start = ZR_GetTickCount(); !lock.try_lock();) {
    if (gives_up && ZR_GetTickCount() - start > kPatience) return false;
    free();
    wakeup_.Sleep(1, wakeup_.Changes());
  }
  return true;
}

// Marks a thread while it is at work inside the pipeline of a player. A callback that comes from there can't have
// that work done anew: what it uses would change under its feet.
class CMPManager::WorkMark {
 public:
  enum Work { kNone, kPushing, kShowing };

  WorkMark(const CMPManager* player, Work work) : before_(current_) { current_ = {player, work}; }
  ~WorkMark() { current_ = before_; }
  WorkMark(const WorkMark&) = delete;
  WorkMark& operator=(const WorkMark&) = delete;

  static bool IsAt(const CMPManager* player, Work work) { return current_.player == player && current_.work == work; }

 private:
  struct Place {
    const CMPManager* player;
    Work work;
  };
  static inline thread_local Place current_ = {nullptr, kNone};
  const Place before_;
};
