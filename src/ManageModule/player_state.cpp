#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"
#include "src/ManageModule/player_locks.h"

bool CMPManager::IsShowing() const {
  const MP_STATUS status = state_.status;
  return status != MP_STATUS_OPENED && status != MP_STATUS_CLOSED && status != MP_STATUS_STOP;
}

bool CMPManager::IsReverse() const {
  const MP_STATUS status = state_.status;
  return status == MP_STATUS_REVERSE || (status != MP_STATUS_PLAY && previous_status_ == MP_STATUS_REVERSE);
}

bool CMPManager::StandsStill() const {
  const MP_STATUS status = state_.status;
  return IsLive() && !IsReverse() && (status == MP_STATUS_PAUSE || status == MP_STATUS_STEP_FORWARD);
}

void CMPManager::SetStatus(MP_STATUS status) {
  const bool plays = status == MP_STATUS_PLAY || status == MP_STATUS_REVERSE;
  // The clock has run on while play stood still.
  if (plays && status != state_.status) RestartClock();
  state_.status = status;
  wakeup_.Notify();
  // Inside a callback another thread may be at work with them.
  if (status == MP_STATUS_STEP_BACK || InCallback()) return;
  if (status != MP_STATUS_STEP_FORWARD) return kept_.Release();
  kept_.Clear();  // the next step may go back again
  kept_.ClearAnalysis();
}

void CMPManager::RestartClock(ClockStart start) {
  if (state_.clock_start < start) state_.clock_start = start;
}

void CMPManager::MuteIfOn(bool mute) {
  if (state_.sound_on) renderer_->SetSoundMute(mute);
}

uint32_t CMPManager::PlayControl(MP_PLAY_CONTROL control) {
  switch (control) {
    case MP_CONTROL_PLAY:
      return Play();
    case MP_CONTROL_PAUSE:
      return Pause();
    case MP_CONTROL_STOP:
      return Stop();
    case MP_CONTROL_RESUME:
      return Resume();
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

uint32_t CMPManager::Play() {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (stop_unfinished_) return MP_E_ORDER;
  if (!state_.is_file && !state_.header_known) return MP_OK;  // starts by itself once the format is found
  RestartGroup();
  switch (state_.status) {
    case MP_STATUS_CLOSED:
      return state_.channel_count == 0 ? MP_E_NOT_READY : Start();
    case MP_STATUS_OPENED:
    case MP_STATUS_STOP:
      return Start();
    case MP_STATUS_PLAY:
      SetPlaySpeed(1);
      return MP_OK;
    case MP_STATUS_PAUSE:
    case MP_STATUS_STEP_FORWARD:
    case MP_STATUS_STEP_BACK:
      if (previous_status_ == MP_STATUS_REVERSE) return BackPlayToPlay();
      GoOn();
      SetPlaySpeed(1);
      MuteIfOn(false);
      SetStatus(MP_STATUS_PLAY);
      return MP_OK;
    case MP_STATUS_REVERSE:
      return BackPlayToPlay();
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

uint32_t CMPManager::Start() {
  const MP_STATUS before = state_.status;
  if (!state_.by_time && !IsLive()) renderer_->SetInnerFrameRateCB(state_.channel_count);
  decoder_->StopFlag(kChannelVideo, 0);
  decoder_->StopFlag(kChannelSubVideo, 0);
  state_.last_result = MP_OK;
  state_.clock_start = ClockStart::kNextPicture;
  state_.waited_in_vain = state_.has_read_all = false;
  state_.is_flooded = false;
  LeaveEnd();
  SetStatus(MP_STATUS_PLAY);
  uint32_t result = CreateTimer();
  if (result == MP_OK) {
    SetPlaySpeed(1);
    // A live stream has but one speed; its sound follows the application's choice all the same.
    if (IsLive()) SetSkipType(MP_SKIP_AUDIO, !state_.sound_on, 0);
    result = ActivePushDataThread();
  }
  if (result != MP_OK) {
    SetStatus(before);
    DestroyTimer();
  }
  return result;
}

// A live view goes on with the newest pictures: those before serve only as references. Where none came, as of a
// recording, it goes on where it stopped.
void CMPManager::GoOn() {
  constexpr int64_t kNew = 1000;   // ms
  constexpr int64_t kRetry = 200;  // ms; so long some that was refused may still find room
  state_.is_flooded = false;
  if (state_.last_result == MP_E_NEED_MORE_DATA) state_.last_result = MP_OK;  // that was before the pause
  if (!IsLive()) return;
  if (state_.origin.IsRecording() || state_.last_input - state_.last_look < kRetry) {
    RestartClock(ClockStart::kWaitingPicture);
  } else {
    state_.shown_from = state_.last_input - kNew;
  }
}

uint32_t CMPManager::Pause() {
  FinishStop();
  const MP_STATUS status = state_.status;
  if (status != MP_STATUS_PLAY && status != MP_STATUS_REVERSE) return MP_E_ORDER;
  RestartGroup();
  previous_status_ = status;
  MuteIfOn(true);
  SetStatus(MP_STATUS_PAUSE);
  // A step or a snapshot may follow at once. But not all can be decoded, and then one pause waits in vain, not each.
  constexpr int kPatience = 1000;  // ms
  const int64_t start = ZR_GetTickCount();
  while (state_.is_file && !state_.waited_in_vain && !InCallback() && AwaitsFirstPicture()) {
    state_.waited_in_vain = ZR_GetTickCount() - start >= kPatience;
    wakeup_.Sleep(2, wakeup_.Changes());
  }
  // What is on its way to the screen arrives first, unless its callback waits for whoever pauses.
  if (Take(display_lock_, true, [] {})) display_lock_.unlock();
  return MP_OK;
}

// A player that was paused before anything was on screen shows its first picture all the same.
bool CMPManager::AwaitsFirstPicture() {
  const uint32_t decode_type = state_.decode_type;
  if (state_.status != MP_STATUS_PAUSE || at_end_) return false;
  if (decode_type == kTypeNothing || decode_type == kTypeNoPictures) return false;
  _MP_FRAME_INFO_ frame = {};
  _MP_MEDIA_INFO_ info = {};
  if (renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) == MP_OK) return false;
  if (source_->GetMediaInfo(&info) != MP_OK || !info.video[0]) return false;
  // Sound makes way for it only once there is one.
  return IsLive() || state_.last_result != MP_E_SOUND_PENDING || !IsDecoderEmpty();
}

// How many ms the threads of a paused player sleep while it waits for a stream, whose first data wakes them.
int CMPManager::UntilData() const {
  constexpr int kWhileItComes = 100, kElse = 1000;
  return state_.end_of_input || ZR_GetTickCount() - state_.last_input < kElse ? kWhileItComes : kElse;
}

uint32_t CMPManager::Resume() {
  FinishStop();
  if (state_.status != MP_STATUS_PAUSE) return MP_E_ORDER;
  GoOnFromKept();
  RestartGroup();
  const MP_STATUS previous = previous_status_;
  if (state_.speed == 1 && previous == MP_STATUS_PLAY) MuteIfOn(false);
  GoOn();
  if (previous == MP_STATUS_PLAY || previous == MP_STATUS_REVERSE) SetStatus(previous);
  return MP_OK;
}

uint32_t CMPManager::Stop() {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  const MP_STATUS status = state_.status;
  if (status == MP_STATUS_CLOSED || status == MP_STATUS_STOP) return MP_E_ORDER;
  // The threads that would have to end may be waiting for this very callback. Whoever sees the new status must also see
  // that they still run.
  const bool in_callback = InCallback();
  if (in_callback) stop_unfinished_ = true;
  SetStatus(MP_STATUS_STOP);
  if (in_callback) {
    SetIdleInGroup();
    decoder_->StopFlag(kChannelVideo, 1);
    decoder_->StopFlag(kChannelSubVideo, 1);
  } else {
    EndPlay();
  }
  return status == MP_STATUS_OPENED ? MP_E_ORDER : MP_OK;
}

void CMPManager::FinishStop() {
  if (!stop_unfinished_ || InCallback()) return;
  stop_unfinished_ = false;
  // The call that the callback came from may have gone on to a status of its own.
  SetStatus(MP_STATUS_STOP);
  EndPlay();
}

void CMPManager::EndPlay() {
  decoder_->StopFlag(kChannelVideo, 1);
  decoder_->StopFlag(kChannelSubVideo, 1);
  DestroyTimer();
  SetIdleInGroup();
  state_.group_first = true;
  state_.time_per_frame = state_.display_interval = 40;
  MuteIfOn(true);
  if (state_.decode_engine == 1) renderer_->FEC_Disable();
  decoder_->ResetDecode(kChannelVideo);
  decoder_->ResetDecode(kChannelSubVideo);
  ExitReadDataThread();
  ClearBuffer();
  for (uint32_t channel = 0; channel < kStageChannels; ++channel) renderer_->ClearHandNode(channel);
  if (IsReadBySplitter()) {
    for (uint32_t channel = 0; channel < kStageChannels; ++channel) splitter_->ResetModule(channel);
  }
  _MP_POS_INFO_ start = {};
  start.number = 0;
  source_->SetPosition(MP_POS_FRAME, start);
  renderer_->NotifyUseBacSample(0);
  previous_status_ = MP_STATUS_CLOSED;
  state_.is_ahead = false;
  LeaveEnd();
  DisableDoubleFrame();
}

uint32_t CMPManager::SetPlaySpeed(int speed) {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (!IsShowing()) return MP_E_ORDER;
  if (IsLive()) return MP_OK;
  GoOnFromKept();
  const uint32_t result = SetTimerPlaySpeed(speed);
  DecodeAt(state_.speed);
  const MP_STATUS status = state_.status;
  const bool leaves_reverse_pause = status != MP_STATUS_PLAY && previous_status_ == MP_STATUS_REVERSE;
  if (speed != 1) {
    SetSkipType(MP_SKIP_AUDIO, 1, 0);
    MuteIfOn(true);
    if (state_.sound_on) renderer_->ClearBuffer(MP_BUFFER_AUDIO, kChannelAudio);
    if (status != MP_STATUS_PLAY && status != MP_STATUS_REVERSE) {
      SetStatus(leaves_reverse_pause ? MP_STATUS_REVERSE : MP_STATUS_PLAY);
    }
  } else {
    if (status == MP_STATUS_REVERSE) return MP_OK;
    SetStatus(leaves_reverse_pause ? MP_STATUS_REVERSE : MP_STATUS_PLAY);
    if (leaves_reverse_pause) return MP_OK;
    SetSkipType(MP_SKIP_AUDIO, !state_.sound_on, 1);
    MuteIfOn(false);
  }
  if (state_.by_time) renderer_->SetDisplayFlag(1);
  RestartGroup();
  return result;
}

uint32_t CMPManager::GetPlaySpeed(int* speed) {
  if (!speed) return MP_E_PARAMETER;
  *speed = state_.speed;
  return MP_OK;
}

uint32_t CMPManager::SetTimerPlaySpeed(int speed) {
  if (speed < -16 || speed > 16 || speed == 0 || speed == -1) return MP_E_PARAMETER;
  const int steps = speed < 0 ? -speed : speed;
  if ((steps & (steps - 1)) != 0) return MP_E_PARAMETER;
  if (speed == state_.speed) return MP_OK;
  state_.speed = speed;
  state_.play_speed = speed > 0 ? static_cast<float>(speed) : 1.0f / static_cast<float>(steps);
  RestartClock();
  RestartGroup();
  UpdateDisplayInterval();
  return MP_OK;
}
