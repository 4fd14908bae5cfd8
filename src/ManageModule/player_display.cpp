#include <algorithm>
#include <new>

#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/DisplayClock.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/player_locks.h"

namespace {

constexpr int kUntilChange = 1000;     // ms; whoever changes something that counts wakes the thread
constexpr int kRefreshInterval = 500;  // ms; a window may lose its picture without telling

}  // namespace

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
  const bool waits = MayShow() && renderer_->GetOneFrameNeedDisplay() == 1;
  if (!waits && !ShowFirstPicture()) RefreshWhenDue();
  ++ticks_;
  if (!waits || ticks_ < FramesToNext()) return;
  ticks_ = 0;
  DisplayOneFrame(kChannelVideo);
} catch (const std::bad_alloc&) {
  decoder_->Tell(kReasonNoMemory, kChannelVideo);
}

// From the picture on screen to the one that waits. There is none of some: chunks may be empty, and reverse and fast
// play leave pictures out. The timer has a tick for each all the same.
uint32_t CMPManager::FramesToNext() {
  _MP_FRAME_INFO_ shown = {};
  uint32_t next = 0;
  if (IsLive() || state_.moved || renderer_->GetCurrentFrameInfo(&shown, kChannelVideo) != MP_OK ||
      renderer_->GetTimeStamp(next, kChannelVideo) != MP_OK) {
    return 1;
  }
  const bool keys_only = state_.decode_type == kTypeKeyFrames || IsThinnedOut(shown, state_.play_speed);
  const uint32_t longest = keys_only ? 17000 : 1000;  // ms; beyond that the recording has a gap
  const uint32_t ms = IsReverse() ? shown.time_stamp - next : next - shown.time_stamp;
  const uint32_t frame = std::max<uint32_t>(state_.time_per_frame, 1);
  return ms > longest ? 1 : (ms + 2 * frame / 5) / frame;  // stamps are uneven, the pictures are not to be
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
        const bool is_awaited = ShowFirstPicture();
        if (!is_awaited) RefreshPicture();
        SetIdleInGroup();
        const int until_picture = state_.last_result == MP_E_NEED_MORE_DATA ? UntilData() : 5;
        wakeup_.Sleep(is_awaited ? until_picture : kRefreshInterval, seen);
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
  const ClockStart start = state_.clock_start.Exchange(ClockStart::kNone);
  if (start != ClockStart::kNone && IsLive() && state_.moved) clock = DisplayClock();  // another source may follow
  if (start != ClockStart::kNone) clock.Restart(start == ClockStart::kWaitingPicture);
  _MP_FRAME_INFO_ frame = {};
  if (start == ClockStart::kPictureOnScreen && renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) == MP_OK) {
    clock.GoOnFrom(frame.time_stamp, ZR_GetTickCount());
  }
  DisplayClock::Picture next = {};
  const uint32_t waiting = renderer_->GetTimeStamp(next.time, kChannelVideo);
  if (waiting != MP_OK) {
    clock.Idle(ZR_GetTickCount(), !state_.is_file && !DisplayMode().live && state_.last_result == MP_E_NEED_MORE_DATA);
    const uint32_t decode_type = state_.decode_type;
    // The first picture of all may still be in its decoder.
    const bool sound_only =
        (waiting != MP_E_NO_ROOM && IsDecoderEmpty()) || decode_type == kTypeNothing || decode_type == kTypeNoPictures;
    if (with_sound) AudioPlay(clock, sound_only);
    RefreshWhenDue();
    // At the end only a seek, or more of a stream, brings pictures.
    return wakeup_.Sleep(at_end_ ? 50 : state_.play_speed < 2.0f ? 5 : 1, seen);
  }
  VideoPlay(clock, next, with_sound, seen);
  if (with_sound) AudioPlay(clock, false);
}

DisplayClock::Mode CMPManager::DisplayMode() {
  const bool live = IsLive() && state_.status != MP_STATUS_REVERSE;
  return {.live = live,
          .reverse = state_.status == MP_STATUS_REVERSE,
          .speed = state_.play_speed,
          .reserve = live ? state_.reserve.Ms(ReorderDelay()) : 0,
          .on_demand = live && state_.origin.IsRecording()};
}

void CMPManager::VideoPlay(DisplayClock& clock, DisplayClock::Picture next, bool with_sound, uint64_t seen) {
  DisplayClock::Mode mode = DisplayMode();
  _MP_FRAME_INFO_ frame = {};
  const bool is_first = renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) != MP_OK;
  // Key frames alone wait behind fast play of a stream.
  const bool has_own_speed = IsThinnedOut(frame, frame.play_speed) && mode.speed <= 1.0 && !mode.reverse;
  if (has_own_speed) mode.speed = frame.play_speed;
  next.waiting = WaitingFrames(kChannelVideo);
  const bool is_dry = state_.end_of_input || state_.last_result == MP_E_NEED_MORE_DATA;
  next.is_last = mode.live && is_dry && IsDecoderEmpty();
  const int64_t now = ZR_GetTickCount();
  next.arrived = now;  // unless it tells: the queue may have been emptied since
  renderer_->GetArrival(next.arrived, kChannelVideo);
  next.newest = state_.last_input;
  // A recording with a picture a second looks like a recorder's fast play, but there never were closer ones.
  const uint32_t step = next.time - frame.time_stamp;
  if (!is_first && !state_.moved && step > 0) state_.least_step = std::min(state_.least_step, step);
  _MP_FRAME_INFO_ coming = {};
  renderer_->GetCurrentDataFrameInfo(&coming, kChannelVideo);
  next.by_keys = frame.key_frame == 1 && coming.key_frame == 1 && step / 4 > state_.least_step;
  const DisplayClock::Turn turn = clock.JudgePicture(next, mode, now);
  state_.last_look = now;
  if (has_own_speed) clock.Restart();
  if (IsLive() && state_.reserve.Ms() == LiveReserve::kNone) {
    DisplayOneFrame(kChannelVideo);
    return wakeup_.Sleep(1, seen);
  }
  if (turn.wait > 0) {
    // Sound needs its turn every few milliseconds.
    const int64_t longest = with_sound ? 5 : turn.wait > 1000 ? 100 : 50;
    return wakeup_.Sleep(static_cast<int>(std::min(turn.wait, longest)), seen);
  }
  if (turn.left_out > 0) return VideoLate(turn, seen);
  DisplayOneFrame(kChannelVideo);
}

void CMPManager::VideoLate(const DisplayClock::Turn& turn, uint64_t seen) {
  // Whoever holds the display meanwhile gets a picture in the place of those that are dropped.
  CMPLock lock(display_lock_);
  if (!MayShow()) return;
  for (uint32_t i = 0; i < turn.left_out; ++i) {
    ThrowOneFrame(kChannelVideo);
    // Gives the decoder time to fill the queue.
    if (!IsLive()) wakeup_.Sleep(std::max(1, static_cast<int>(i)), seen);
  }
  if (turn.show) ShowFrame();
}

// Gives the sound device what is due, and then some more: it plays without a gap what it gets in time, so only the
// first frame has to come at its very moment.
//
// alone: no picture starts the clock.
void CMPManager::AudioPlay(DisplayClock& clock, bool alone) {
  const DisplayClock::Mode mode = DisplayMode();
  uint32_t stamp;
  while (MayShow() && display_run_ && renderer_->GetTimeStamp(stamp, kChannelAudio) == MP_OK) {
    if (mode.reverse) return ThrowOneFrame(kChannelAudio);
    // A seek has ended since the pass began.
    if (state_.clock_start != ClockStart::kNone) return;
    const int64_t stock = renderer_->GetSoundStock();
    const int64_t now = ZR_GetTickCount();
    int64_t arrived = now;
    renderer_->GetArrival(arrived, kChannelAudio);
    const DisplayClock::Sound sound = {.time = stamp + static_cast<uint32_t>(state_.sound_start),
                                       .arrived = arrived,
                                       .stock = stock,
                                       .is_alone = alone,
                                       .is_in_way = state_.last_result == MP_E_SOUND_PENDING};
    const DisplayClock::SoundTurn turn = clock.JudgeSound(sound, mode, now);
    if (turn.act == DisplayClock::SoundTurn::kWait) return;
    if (turn.act == DisplayClock::SoundTurn::kCut) {
      CMPLock lock(display_lock_);
      if (MayShow()) renderer_->ThrowSound(turn.ms);
      continue;
    }
    DisplayOneFrame(kChannelAudio);
    clock.Played(stock, renderer_->GetSoundStock(), ZR_GetTickCount());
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
    state_.clock_start = ClockStart::kNone;
    clock.Follow(time_stamp, now);
  }
  // While the group holds a picture back, its sound waits, too.
  if (state_.clock_start == ClockStart::kNone && !clock.IsHeldBack(time_stamp, DisplayMode(), now))
    AudioPlay(clock, false);
}

// Nothing is shown, and nothing dropped, once the player holds the display: a seek has begun to fill the queue.
uint32_t CMPManager::DisplayOneFrame(uint32_t channel) {
  CMPLock lock(display_lock_);
  if (!MayShow()) return MP_OK;
  if (channel != kChannelVideo) return renderer_->RenderData(0, channel);
  _MP_FRAME_INFO_ frame = {};
  renderer_->GetCurrentFrameInfo(&frame, kChannelVideo);
  const uint32_t result = ShowFrame();
  if (IsLive() && frame.time_per_frame <= 100) SteerLatency();
  return result;
}

// In a pause. False when there is none to wait for.
bool CMPManager::ShowFirstPicture() {
  if (!AwaitsFirstPicture()) return false;
  CMPLock lock(display_lock_);
  if (display_holds_ == 0 && AwaitsFirstPicture() && WaitingFrames(kChannelVideo) > 0) ShowFrame();
  return true;
}

uint32_t CMPManager::ShowFrame() {
  CMPLock lock(display_lock_);
  const WorkMark mark(this, WorkMark::kShowing);
  const uint32_t result = renderer_->RenderData(0, kChannelVideo);
  last_refresh_ = ZR_GetTickCount();
  state_.moved = state_.group_first = false;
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

// B pictures leave the decoder in bursts, when the next anchor has come. A recording is read ahead; a live stream has
// to be shown so much later.
int CMPManager::ReorderDelay() {
  uint32_t ms = 0;
  decoder_->GetReorderDelay(&ms, kChannelVideo);
  return static_cast<int>(ms);
}

// Keeps a live stream as close to its source as its jitter allows.
void CMPManager::SteerLatency() {
  uint32_t spare = 0;
  const uint32_t waiting = WaitingFrames(kChannelVideo, &spare);
  state_.reserve.Shown(waiting, spare);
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
  const WorkMark mark(this, WorkMark::kShowing);
  last_refresh_ = ZR_GetTickCount();
  for (int region = 0; region < static_cast<int>(kDisplayRegions); ++region) Refresh(region);
}

void CMPManager::RefreshWhenDue() {
  if (ZR_GetTickCount() - last_refresh_ >= kRefreshInterval) RefreshPicture();
}

uint32_t CMPManager::Refresh(int region) {
  if (!renderer_) return MP_E_NOT_READY;
  return IsShowing() ? renderer_->Refresh(region, kChannelVideo) : MP_E_ORDER;
}
