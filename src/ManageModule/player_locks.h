#pragma once

#include "common/CallbackMark.h"
#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/MPManager.h"

// Keeps new frames from the screen. The one that is on its way there arrives first.
class CMPManager::DisplayHold {
 public:
  explicit DisplayHold(CMPManager& player) : player_(player) {
    ++player_.display_holds_;
    CMPLock lock(player_.display_lock_);
  }
  ~DisplayHold() {
    --player_.display_holds_;
    player_.wakeup_.Notify();
  }
  DisplayHold(const DisplayHold&) = delete;
  DisplayHold& operator=(const DisplayHold&) = delete;

 private:
  CMPManager& player_;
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
    const int64_t start = ZR_GetTickCount();
    for (CMPMutex* const lock : {&player_.source_lock_, &player_.decode_lock_, &player_.sub_decode_lock_}) {
      if (!Take(*lock, start)) break;
      ++taken_;
    }
    player_.decoder_->StopFlag(kChannelVideo, 0);
    if (IsHeld()) player_.state_.last_result = MP_OK;
  }
  ~Still() {
    if (taken_ > 2) player_.sub_decode_lock_.unlock();
    if (taken_ > 1) player_.decode_lock_.unlock();
    if (taken_ > 0) player_.source_lock_.unlock();
    player_.state_.rebase = true;
    --player_.push_holds_;
  }
  Still(const Still&) = delete;
  Still& operator=(const Still&) = delete;

  // Always, but inside a callback that the reading thread may be waiting for.
  bool IsHeld() const { return taken_ == 3; }

 private:
  static constexpr int kPatience = 1000;  // ms

  bool Take(CMPMutex& lock, int64_t start) {
    while (!lock.try_lock()) {
      if (InCallback() && ZR_GetTickCount() - start > kPatience) return false;
      player_.decoder_->ResetDecode(kChannelVideo);
      player_.decoder_->ResetDecode(kChannelSubVideo);
      player_.wakeup_.Sleep(1, player_.wakeup_.Changes());
    }
    return true;
  }

  CMPManager& player_;
  const DisplayHold display_;
  int taken_ = 0;
};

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
