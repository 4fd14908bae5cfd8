#include <algorithm>
#include <cmath>
#include <new>

#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/player_locks.h"

namespace {

constexpr int kUntilChange = 1000;     // ms; whoever changes something that counts wakes the thread
constexpr int kRefreshInterval = 500;  // ms; a window may lose its picture without telling
constexpr int kTolerance = 14;         // ms; a frame is on time within it
constexpr int64_t kLongestStep = 17000;
constexpr int64_t kStarved = 500;  // ms without a picture to show
constexpr int kStartLatency = 50;
constexpr int64_t kSoundAhead = 120;   // ms of sound that the device has in stock
constexpr int64_t kLateSound = 100;    // ms; later sound is cut
constexpr int64_t kEarlySound = 60;    // ms; earlier sound waits for the device to fall silent
constexpr int64_t kOtherClock = 3000;  // ms; sound so far from its time doesn't follow the pictures' clock

int64_t ToMs(double value) {
  return static_cast<int64_t>(std::clamp(value, -1e15, 1e15));
}

}  // namespace

// The clock of the display thread: at start it showed clock_offset.
struct CMPManager::DisplayClock {
  int64_t start = 0;
  bool reverse = false;
  int64_t sound_end = 0;      // until then the sound device has something to play; 0: nothing was played since start
  int64_t longest_sound = 0;  // of the frames played, in ms
  int64_t idle_since = 0;     // there is no picture to show; 0 while there are some
  bool held_back = false;     // there are pictures, but the application hasn't pushed their sound yet
};

bool CMPManager::MayShow() const {
  const MP_STATUS status = state_.status;
  return (status == MP_STATUS_PLAY || status == MP_STATUS_REVERSE) && display_holds_ == 0;
}

uint32_t CMPManager::CreateTimer() {
  if (state_.timer_type != 1 && state_.timer_type != 2) return MP_E_NOT_SUPPORTED;
  if (state_.by_time) {
    if (display_thread_) return MP_OK;
    display_run_ = true;
    display_thread_ = ZR_StartThread<&CMPManager::MDisplayByTimeThread>(this);
    return display_thread_ ? MP_OK : MP_E_NO_MEMORY;
  }
  std::lock_guard lock(timer_mutex_);
  if (display_timer_) return MP_OK;
  display_timer_ = ZR_CreateTimer(
      kTimerPeriodic, IsLive() ? 20u : uint32_t{state_.display_interval},
      [](void* player) { static_cast<CMPManager*>(player)->DisplayTimerThread(); }, this);
  return display_timer_ ? MP_OK : MP_E_NO_MEMORY;
}

void CMPManager::DestroyTimer() {
  ZR_TIMER timer;
  {
    std::lock_guard lock(timer_mutex_);
    timer = std::exchange(display_timer_, nullptr);
  }
  if (timer) ZR_DestroyTimer(timer);
  if (!display_thread_) return;
  display_run_ = false;
  wakeup_.Notify();
  ZR_WaitForThreadEnd(display_thread_);
  ZR_DestroyThread(display_thread_);
  display_thread_ = nullptr;
}

uint32_t CMPManager::SetTimePerFrame(uint32_t ms) {
  if (ms == state_.time_per_frame) return MP_OK;
  state_.time_per_frame = ms;
  UpdateDisplayInterval();
  return MP_OK;
}

void CMPManager::UpdateDisplayInterval() {
  const int speed = state_.speed;
  const uint32_t ms = state_.time_per_frame;
  const uint64_t interval =
      speed > 0 ? ms / static_cast<uint32_t>(speed) : uint64_t{ms} * static_cast<uint32_t>(-speed);
  // Never 0: the timer would not sleep.
  state_.display_interval = static_cast<uint32_t>(std::clamp<uint64_t>(interval, 1, UINT32_MAX));
  std::lock_guard lock(timer_mutex_);
  if (display_timer_ && !IsLive()) ZR_ChangeInterval(display_timer_, state_.display_interval);
}

void CMPManager::DisplayTimerThread() try {
  if (MayShow() && renderer_->GetOneFrameNeedDisplay() == 1) {
    DisplayOneFrame(kChannelVideo);
  } else if (!MayShow() || at_end_) {
    RefreshWhenDue();
  }
} catch (const std::bad_alloc&) {
  decoder_->Tell(kReasonNoMemory, kChannelVideo);
}

void CMPManager::MDisplayByTimeThread() {
  DisplayClock clock;
  for (uint64_t seen = wakeup_.Changes(); display_run_; seen = wakeup_.Changes()) {
    try {
      if (at_end_ && MayShow()) RefreshWhenDue();
      if (state_.status == MP_STATUS_STOP) {
        SetIdleInGroup();
        wakeup_.Sleep(kUntilChange, seen);
      } else if (!MayShow()) {
        RefreshPicture();
        SetIdleInGroup();
        wakeup_.Sleep(kRefreshInterval, seen);
      } else if (state_.group >= 0 && !IsLive()) {
        SyncDisplayBySysTime(clock, seen);
      } else {
        DisplayByTime(clock, seen);
      }
    } catch (const std::bad_alloc&) {
      SurviveShortage(seen);
    }
  }
}

// One pass: shows or drops what is due, or sleeps.
void CMPManager::DisplayByTime(DisplayClock& clock, uint64_t seen) {
  const bool with_sound = state_.sound_on && state_.audio_clock;
  // Before the time is read: a seek that ends in between must not start the clock with a picture of the old place.
  bool rebase = state_.rebase;
  if (rebase) state_.rebase = false;
  uint32_t video = 0;
  const uint32_t waiting = renderer_->GetTimeStamp(video, kChannelVideo);
  const int64_t now = ZR_GetTickCount();
  if (rebase && (waiting != MP_OK || state_.latency == -1)) state_.rebase = true;
  if (waiting != MP_OK) {
    if (clock.idle_since == 0) clock.idle_since = now;
    if (IsFileLike() && state_.last_result == MP_E_NEED_MORE_DATA && !decoder_->GetInterleaver().IsEmpty()) {
      clock.held_back = true;
    }
    const float speed = state_.play_speed;
    if (IsLive() && speed > 1.0f && speed < 2.0f) {
      // It has caught up.
      state_.play_speed = 1.0f;
      state_.latency = kStartLatency;
      state_.rebase = true;
    }
    const uint32_t decode_type = state_.decode_type;
    // The first picture of all may still be in its decoder.
    const bool sound_only = (waiting != MP_E_NO_ROOM && IsDecoderEmpty()) || decode_type == 1 || decode_type == 3;
    if (with_sound) AudioPlay(clock, sound_only);
    // At the end only a seek, or more of a stream, brings pictures.
    return wakeup_.Sleep(at_end_ ? 50 : speed < 2.0f ? 5 : 1, seen);
  }
  // A recording goes on where its data stopped coming. To catch up would leave pictures out.
  const int64_t idle_since = std::exchange(clock.idle_since, 0);
  const bool is_starved = idle_since > 0 && now - idle_since > kStarved && clock.sound_end <= now;
  const bool came_late = std::exchange(clock.held_back, false) &&
                         now - clock.start - static_cast<int32_t>(video - state_.clock_offset) > kTolerance;
  if ((is_starved && !IsLive()) || came_late) rebase = true;
  if (state_.latency == -1) {
    DisplayOneFrame(kChannelVideo);
    if (with_sound) AudioPlay(clock, true);
    return wakeup_.Sleep(1, seen);
  }

  const bool reverse = state_.status == MP_STATUS_REVERSE;
  if (rebase || reverse != clock.reverse) {
    clock.reverse = reverse;
    if (!IsLive()) state_.latency = 0;
    state_.clock_offset = state_.last_shown = video;
    clock.start = now;
    clock.sound_end = 0;
    if (state_.latency == 0) DisplayOneFrame(kChannelVideo);
  } else {
    int64_t distance = static_cast<int32_t>(video - state_.clock_offset);
    int64_t step = static_cast<int32_t>(video - state_.last_shown);
    if (reverse) {
      distance = -distance;
      step = -step;
    }
    if (distance < 0 || step < 0 || step > kLongestStep) {
      state_.latency = kStartLatency;
      state_.rebase = true;
      return wakeup_.Sleep(1, seen);
    }
    VideoPlay(distance, now - clock.start, video, with_sound, seen);
  }
  if (with_sound) AudioPlay(clock, false);
}

// distance: from the clock's offset to the frame.
void CMPManager::VideoPlay(int64_t distance, int64_t elapsed, uint32_t time_stamp, bool with_sound, uint64_t seen) {
  _MP_FRAME_INFO_ frame = {};
  renderer_->GetCurrentFrameInfo(&frame, kChannelVideo);
  double speed = state_.play_speed;
  // Key frames alone wait behind fast play of a stream.
  if (IsThinnedOut(frame, frame.play_speed) && speed <= 1.0 && state_.status != MP_STATUS_REVERSE) {
    speed = frame.play_speed;
    state_.rebase = true;
  }
  const int64_t early = ToMs(static_cast<double>(distance + Latency()) / speed) - elapsed;
  if (early > 0) {
    // Sound needs its turn every few milliseconds.
    const int64_t longest = with_sound ? 5 : early > 1000 ? 100 : 50;
    wakeup_.Sleep(static_cast<int>(std::min(early, longest)), seen);
  } else if (early >= -kTolerance) {
    DisplayOneFrame(kChannelVideo);
    state_.last_shown = time_stamp;
  } else {
    VideoLate(time_stamp, seen);
  }
}

void CMPManager::VideoLate(uint32_t time_stamp, uint64_t seen) {
  const uint32_t waiting = WaitingFrames(kChannelVideo);
  if (IsLive()) {
    if (waiting < 2 || state_.decode_engine == 1) {
      DisplayOneFrame(kChannelVideo);
      state_.last_shown = time_stamp;
    } else {
      for (uint32_t i = 2; i <= std::min(waiting, 4u); ++i) ThrowOneFrame(kChannelVideo);
    }
    return;
  }
  struct Drop {
    float speed;
    uint32_t waiting;
    int nap;  // gives the decoder time to fill the queue
  };
  constexpr Drop kDrops[] = {{1, 2, 1}, {2, 3, 1}, {4, 5, 2}, {8, 7, 3}, {16, 9, 4}};
  // Whoever holds the display meanwhile gets a picture in the place of those that are dropped.
  CMPLock lock(display_lock_);
  if (!MayShow()) return;
  for (const Drop& drop : kDrops) {
    if (state_.play_speed < drop.speed || waiting < drop.waiting) break;
    ThrowOneFrame(kChannelVideo);
    wakeup_.Sleep(drop.nap, seen);
  }
  ShowFrame();
  state_.last_shown = time_stamp;
}

// Gives the sound device what is due, and then some more: it plays without a gap what it gets in time, so only the
// first frame has to come at its very moment.
//
// alone: no picture starts the clock.
void CMPManager::AudioPlay(DisplayClock& clock, bool alone) {
  uint32_t stamp;
  for (bool rebase = state_.rebase; MayShow() && display_run_ && renderer_->GetTimeStamp(stamp, kChannelAudio) == MP_OK;
       rebase = state_.rebase) {
    if (state_.status == MP_STATUS_REVERSE) return ThrowOneFrame(kChannelAudio);
    const int64_t now = ZR_GetTickCount();
    // Sound that has no room keeps the pictures behind it from being read.
    const bool blocked = state_.last_result == MP_E_SOUND_PENDING;
    const uint32_t time = stamp + static_cast<uint32_t>(state_.sound_start);
    if (state_.rebase) {
      if (!rebase || (!alone && !blocked)) return;
      state_.rebase = false;
      state_.clock_offset = state_.last_shown = time;
      clock.start = now;
      clock.sound_end = 0;
    }
    const int64_t distance = static_cast<int32_t>(time - state_.clock_offset);
    const int64_t due = clock.start + ToMs(static_cast<double>(distance + Latency()) / state_.play_speed);
    // Time stamps don't tell what the device has left: they have gaps, and it has a clock of its own.
    const int64_t stock = renderer_->GetSoundStock();
    const int64_t late = now + stock - due;
    // Live sound that is sent in long frames is always late by one of them. It plays as long as it doesn't pile up.
    const bool is_fresh = IsLive() && stock <= std::max(kLateSound, clock.longest_sound);
    // All that follows is as late as the first frame.
    if (late > (clock.sound_end == 0 ? kTolerance : kLateSound) && late < kOtherClock && !is_fresh) {
      CMPLock lock(display_lock_);
      if (MayShow()) renderer_->ThrowSound(static_cast<uint32_t>(late));
      continue;
    }
    const int64_t early = due - now;
    const bool follows_on = stock > 0 && -late <= kEarlySound;
    if (early > (follows_on ? kSoundAhead : 0) && !(blocked && (follows_on || early > kOtherClock))) return;

    DisplayOneFrame(kChannelAudio);
    const int64_t new_stock = renderer_->GetSoundStock();
    clock.longest_sound = std::max(clock.longest_sound, new_stock - stock);
    clock.sound_end = now + new_stock;
    uint32_t next = 0;
    if (renderer_->GetTimeStamp(next, kChannelAudio) == MP_OK && next == stamp) return;  // the device has enough
  }
}

// The group's clock decides over the pictures. The player's own starts again with each of them, and decides over the
// sound that goes with it.
//
// time_stamp: of the next picture.
void CMPManager::PlayGroupSound(DisplayClock& clock, uint32_t time_stamp, bool is_due) {
  if (!state_.sound_on || !state_.audio_clock) return;
  const int64_t now = ZR_GetTickCount();
  if (is_due) {
    state_.rebase = false;
    state_.clock_offset = state_.last_shown = time_stamp;
    clock.start = now;
  }
  // While the group holds a picture back, its sound waits, too.
  const int64_t due = clock.start + static_cast<int32_t>(time_stamp - state_.clock_offset);
  if (!state_.rebase && now - due <= kLateSound) AudioPlay(clock, false);
}

// Nothing is shown, and nothing dropped, once the player holds the display: a seek has begun to fill the queue.
uint32_t CMPManager::DisplayOneFrame(uint32_t channel) {
  CMPLock lock(display_lock_);
  if (!MayShow()) return MP_OK;
  if (channel != kChannelVideo) return renderer_->RenderData(0, channel);
  _MP_FRAME_INFO_ frame = {};
  renderer_->GetCurrentFrameInfo(&frame, kChannelVideo);
  const uint32_t result = ShowFrame();
  if (IsLive() && state_.latency >= 0 && frame.time_per_frame <= 100) SteerLatency(frame);
  return result;
}

uint32_t CMPManager::ShowFrame() {
  CMPLock lock(display_lock_);
  const WorkMark mark(this, WorkMark::kShowing);
  const uint32_t result = renderer_->RenderData(0, kChannelVideo);
  state_.moved = false;
  if (result == MP_OK) ReturnShownSurface();
  decoder_->WakeVideo();
  return result;
}

void CMPManager::ThrowOneFrame(uint32_t channel) {
  CMPLock lock(display_lock_);
  // A surface goes back to its decoder only by way of the screen.
  if (MayShow() && channel == kChannelVideo && state_.decode_engine == 1) {
    ShowFrame();
    return;
  }
  if (MayShow()) renderer_->ThrowOneFrameData(channel);
  if (channel == kChannelVideo) decoder_->WakeVideo();
}

int CMPManager::ReorderDelay() {
  uint32_t ms = 0;
  if (IsLive()) decoder_->GetReorderDelay(&ms, kChannelVideo);
  return static_cast<int>(ms);
}

// B pictures leave the decoder in bursts, when the next anchor has come. A recording is read ahead; a live stream has
// to be shown so much later.
int CMPManager::Latency() {
  const int latency = state_.latency;
  if (latency < 0) return 0;
  const int delay = ReorderDelay();
  return delay > 0 ? std::max(latency, kStartLatency + delay) : latency;
}

// Keeps a live stream as close to its source as its jitter allows.
void CMPManager::SteerLatency(const _MP_FRAME_INFO_& frame) {
  uint32_t spare = 0;
  const uint32_t waiting = WaitingFrames(kChannelVideo, &spare);
  const uint32_t frames = state_.latency_frames;
  const uint32_t shown = state_.pacing.shown = state_.pacing.shown + 1;
  if (state_.pacing.steady) {
    int lag = state_.pacing.lag;
    if (waiting + 3 <= frames && state_.play_speed == 1.0f) lag = std::min(lag + 20, 2000);
    if ((waiting + 1 >= frames || spare < 2) && lag >= 10) lag -= 10;
    state_.pacing.lag = lag;
    const int latency = state_.latency;
    if (shown % 30 == 0 && std::abs(latency - lag) > 14) {
      if (latency > lag && latency >= 60) state_.latency = latency - 5;
      if (latency < lag) state_.latency = latency + 10;
    }
  }
  if (shown % 10 != 0) return;
  // By the container's clock: the frames' own times count from the first key frame, wherever the data began.
  const int stamps_per_ms = state_.pacing.stamps_per_ms;
  if (stamps_per_ms == 0) return;
  const int behind = static_cast<int32_t>(state_.pacing.arrived - frame.container_time_stamp) / stamps_per_ms;
  if (behind <= 0) return;
  if (behind > 6000) {
    if (waiting + spare > 0 && spare * 5 <= (waiting + spare) * 2) state_.play_speed = 1.1f;
    return;
  }
  // An anchor's time stamp arrives early, by the B pictures that follow it.
  const int drift = behind - ReorderDelay() - Latency();
  if (std::abs(drift) < 150) return;
  state_.clock_offset = state_.clock_offset + (drift < 1 ? -5 : 5);
}

uint32_t CMPManager::WaitingFrames(uint32_t channel, uint32_t* spare) {
  uint32_t waiting = 0;
  uint32_t unused = 0;
  return renderer_->GetNodeCount(&waiting, spare ? spare : &unused, channel) == MP_OK ? waiting : 0;
}

// A surface of the hardware decoder is lent, also to the screen.
void CMPManager::ReturnShownSurface() {
  if (state_.decode_engine != 1) return;
  uint8_t* surface = nullptr;
  uint8_t* sub_surface = nullptr;
  if (renderer_->GetLastSurface(&surface, &sub_surface) == MP_OK) decoder_->ReturnSurface(surface, sub_surface);
}

void CMPManager::RefreshPicture() {
  last_refresh_ = ZR_GetTickCount();
  if (IsShowing()) renderer_->Refresh(0, kChannelVideo);
}

void CMPManager::RefreshWhenDue() {
  if (ZR_GetTickCount() - last_refresh_ >= kRefreshInterval) RefreshPicture();
}

uint32_t CMPManager::Refresh(int region) {
  if (!renderer_) return MP_E_NOT_READY;
  return IsShowing() ? renderer_->Refresh(region, kChannelVideo) : MP_E_ORDER;
}
