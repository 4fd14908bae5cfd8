#include "src/ManageModule/MPManager.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/SyncGroups.h"

namespace {
constexpr uint32_t kNoGroup = 0xFFFFFFFF;
constexpr uint16_t kNoYear = 2100;
}  // namespace

// The display thread looks at the group on every pass, so joining and leaving change no thread.
uint32_t CMPManager::SetSyncGroup(uint32_t group) {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (!TraitsOfContainer(SystemFormat()).has_calendar) return MP_E_NOT_SUPPORTED;
  if (group == kNoGroup) return QuitSyncGroup();
  if (state_.status == MP_STATUS_CLOSED) return MP_E_ORDER;
  if (group >= SyncGroups::kGroups) return MP_E_PARAMETER;
  if (state_.group == static_cast<int>(group)) return MP_OK;
  LeaveGroup();
  if (!SyncGroups::Instance().Join(group, this)) return MP_E_NOT_SUPPORTED;
  state_.group = static_cast<int>(group);
  wakeup_.Notify();
  return MP_OK;
}

uint32_t CMPManager::QuitSyncGroup() {
  if (state_.group < 0) return MP_E_ORDER;
  if (state_.status == MP_STATUS_CLOSED || state_.status == MP_STATUS_STOP) return MP_OK;
  LeaveGroup();
  return MP_OK;
}

void CMPManager::LeaveGroup() {
  const int group = state_.group;
  if (group < 0) return;
  state_.group_first = true;
  RestartClock();
  state_.group = -1;
  SyncGroups::Instance().Leave(static_cast<uint32_t>(group), this);
  wakeup_.Notify();
}

uint32_t CMPManager::SyncToAudio(int on) {
  if (!renderer_) return MP_E_NOT_READY;
  state_.audio_clock = on != 0;
  return renderer_->SyncToAudio(on);
}

uint32_t CMPManager::SetSyncStartTime(_MP_SYSTEM_TIME_*) {
  return MP_E_NOT_SUPPORTED;
}

uint32_t CMPManager::CalculateFiletimeByGolbeTime(const _MP_SYSTEM_TIME_* start, const _MP_SYSTEM_TIME_* time) {
  return start && time ? MillisecondsBetween(*start, *time) : 0;
}

// Play, pause, stop, another speed or another position of one member starts the group's clock again.
void CMPManager::RestartGroup(bool has_moved) {
  const int group = state_.group;
  if (group >= 0) SyncGroups::Instance().RequestRestart(static_cast<uint32_t>(group), this, has_moved);
}

// A pass of the display thread of a group member.
void CMPManager::SyncDisplayBySysTime(DisplayClock& clock, uint64_t seen) {
  const int group = state_.group;
  if (group < 0) return;
  if (at_end_) {
    SetIdleInGroup();
    return wakeup_.Sleep(100, seen);
  }
  _MP_SYSTEM_TIME_ time = {};
  uint32_t stamp = 0;
  const bool waits =
      renderer_->GetSystemTime(time, kChannelVideo) == MP_OK && renderer_->GetTimeStamp(stamp, kChannelVideo) == MP_OK;
  // Sound alone has no use for the group, and recordings that don't say when they were made keep their own time.
  if (!waits || time.year == kNoYear || DayInYear(time.year, time.month, time.day) == 0) {
    return DisplayByTime(clock, seen);
  }
  const SyncGroups::Next next = {time, state_.play_speed, state_.status == MP_STATUS_REVERSE,
                                 WaitingFrames(kChannelVideo) > 1};
  const FrameDue due = SyncGroups::Instance().Judge(static_cast<uint32_t>(group), this, next, ZR_GetTickCount());
  switch (due) {
    case FrameDue::kDrop:
      return ThrowOneFrame(kChannelVideo);
    case FrameDue::kNow:
    case FrameDue::kRebase:
      if (!state_.sound_on || IsLive() || state_.speed != 1) ThrowOneFrame(kChannelAudio);
      PlayGroupSound(clock, stamp, true);
      DisplayOneFrame(kChannelVideo);
      return wakeup_.Sleep(4, seen);
    case FrameDue::kWait:
    case FrameDue::kFar:
      // The first frame after a start or a seek is shown while it waits for its time.
      if (state_.group_first || state_.moved) DisplayOneFrame(kChannelVideo);
      PlayGroupSound(clock, stamp, false);
      return wakeup_.Sleep(due == FrameDue::kFar ? 100 : 4, seen);
  }
}

void CMPManager::SetIdleInGroup() {
  const int group = state_.group;
  const MP_STATUS status = state_.status;
  const bool is_over = at_end_ || status == MP_STATUS_STOP;
  const bool is_seeking = !is_over && (status == MP_STATUS_PLAY || status == MP_STATUS_REVERSE);
  if (group < 0 || is_seeking) return;  // the others wait for what a seek brings
  SyncGroups::Instance().SetIdle(static_cast<uint32_t>(group), this,
                                 is_over ? SyncGroups::Rest::kOver : SyncGroups::Rest::kPaused);
}
