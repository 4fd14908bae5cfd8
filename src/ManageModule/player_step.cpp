#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/player_extent.h"
#include "src/ManageModule/player_locks.h"

namespace {
constexpr int kPatience = 3000;  // ms that a step waits for the reading thread to get on
constexpr int kFollowing = 500;  // ms, for analysis data
}  // namespace

void CMPManager::EnterStep(MP_STATUS step) {
  const MP_STATUS status = state_.status;
  if (status == MP_STATUS_PLAY || status == MP_STATUS_REVERSE) previous_status_ = status;
  if (state_.sound_on) SetSkipType(MP_SKIP_AUDIO, 1, 0);
  SetStatus(step);
}

uint32_t CMPManager::FrameForward() {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (state_.decode_type == kTypeNothing) return MP_E_NOT_SUPPORTED;
  if (!IsShowing() || !MayMove() || WorkMark::IsAt(this, WorkMark::kShowing)) return MP_E_ORDER;
  GoOnFromKept();
  const DisplayHold hold(*this);
  if (!hold.IsHeld()) return MP_E_ORDER;
  if (state_.is_file) {
    _MP_FRAME_INFO_ frame = {};
    if (const uint32_t result = renderer_->GetCurrentFrameInfo(&frame, kChannelVideo)) return result;
    if (IsReverse() ? IsFirstFrame(frame) : IsLastFrame(frame)) return MP_E_NOT_READY;
  }
  DecodeAt(1);
  const MP_STATUS before = state_.status;
  EnterStep(MP_STATUS_STEP_FORWARD);
  const uint32_t result = ShowNextFrame();
  if (result == MP_E_ORDER) LeaveStep(before);
  return result;
}

// There was nothing to step to: a recording may have fewer pictures than it tells. A stream goes on stepping when more
// of it has come.
void CMPManager::LeaveStep(MP_STATUS before) {
  if (before == MP_STATUS_STEP_FORWARD || before == MP_STATUS_STEP_BACK) return;
  decoder_->SetPlaySpeed(state_.speed, kChannelVideo);
  SetStatus(before);
  if (state_.sound_on && !IsReverse()) SetSkipType(MP_SKIP_AUDIO, 0, 0);
}

// The reading thread goes on during a step, and its frames are shown one by one.
uint32_t CMPManager::ShowNextFrame() {
  int64_t since = ZR_GetTickCount();
  for (uint32_t pushed = frames_pushed_;;) {
    const uint64_t seen = wakeup_.Changes();
    const int64_t now = ZR_GetTickCount();
    uint32_t spare = 0;
    const uint32_t waiting = WaitingFrames(kChannelVideo, &spare);
    // What belongs to a picture may follow it, up to the next one.
    const bool may_follow = decoder_->HasAnalysisData() && waiting == 1 && spare > 0 && is_reading_ && !HasReadAll();
    if (waiting > 0 && (!may_follow || now - since >= (state_.is_file ? kFollowing : 10))) {
      ShowFrame();
      return MP_OK;
    }
    if (!state_.is_file && now - since >= 10) return MP_E_NEED_MORE_DATA;
    if (at_end_ && IsDecoderEmpty()) return MP_E_ORDER;
    if (frames_pushed_ != pushed) {
      pushed = frames_pushed_;
      if (state_.is_file) since = now;
    }
    if (!is_reading_ || now - since >= kPatience) return MP_E_ORDER;
    wakeup_.Sleep(2, seen);
  }
}

uint32_t CMPManager::FrameBackward() {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (state_.decode_type == kTypeNothing || !state_.is_file) return MP_E_NOT_SUPPORTED;
  if (!source_->HasFileIndex() || !IsShowing() || !MayMove()) return MP_E_ORDER;

  // A step that is refused leaves the pictures on their way alone.
  const DisplayHold hold(*this);
  if (!hold.IsHeld()) return MP_E_ORDER;
  FrameSearch::Aim aim;
  if (const uint32_t result = FindFrameBack(&aim)) return result;
  if (!IsIndexReady()) return MP_E_END_OF_DATA;
  const Still still(*this);
  if (!still.IsHeld()) return MP_E_ORDER;
  const bool keeps = state_.decode_type == kTypeAll && !IsReverse();
  if (keeps && state_.status == MP_STATUS_STEP_BACK && !kept_.IsEmpty()) {
    ShowKept();
    MuteIfOn(true);
    EnterStep(MP_STATUS_STEP_BACK);
    return MP_OK;
  }
  _MP_POS_INFO_ position;
  position.number = aim.value;
  if (const uint32_t result = PrePosition(aim.type, position)) return result;
  const int speed = decoder_->GetPlaySpeed(kChannelVideo);
  decoder_->SetPlaySpeed(1, kChannelVideo);
  if (const uint32_t result = ProcessSetPosition(aim, aim, keeps ? 12 : 1)) {
    decoder_->SetPlaySpeed(speed, kChannelVideo);
    GoOnFromScreen(false);
    return result == MP_E_END_OF_DATA ? uint32_t{MP_E_NOT_READY} : result;
  }
  MuteIfOn(true);
  EnterStep(MP_STATUS_STEP_BACK);
  return PostPosition();
}

// The search for the picture on screen has decoded those in front of it, too.
void CMPManager::ShowKept() {
  ClearBuffer();
  FrameSearch search(*source_, *splitter_, *decoder_, *renderer_, {}, {.kept = &kept_}, [this] { ShowFrame(); });
  search.ShowLastKept();
  state_.is_ahead = true;
}

// The frame before the one on screen: in reverse play that is the one behind it.
uint32_t CMPManager::FindFrameBack(FrameSearch::Aim* aim) {
  _MP_FRAME_INFO_ frame = {};
  Extent extent;
  if (const uint32_t result = renderer_->GetCurrentFrameInfo(&frame, kChannelVideo)) return result;
  if (const uint32_t result = GetExtent(&extent)) return result;
  const bool key_frames = state_.decode_type == kTypeKeyFrames;
  const bool smart = source_->GetSmartH264orH265Flag(kChannelVideo) == 1;
  uint32_t number = extent.NumberOf(frame);
  // Its number may be that of a picture which was left out.
  const bool is_misnumbered = extent.IsNumbered() && IsThinnedOut(frame, frame.play_speed);

  if (!IsReverse()) {
    if (IsFirstFrame(frame)) return MP_E_NOT_READY;
    if (!extent.IsNumbered() || is_misnumbered) {
      *aim = {MP_POS_TIME, frame.time_stamp - 1};
      return MP_OK;
    }
    --number;
    uint32_t key = 0;
    if (smart && key_frames && source_->GetPreviousKeyFrameNum(number, &key, kChannelVideo) == MP_OK) number = key;
    *aim = {MP_POS_FRAME, number, true};
    return MP_OK;
  }

  if (key_frames) {
    MP_FRAME_POS key = {};
    if (source_->GetNextKeyFramePos(MP_POS_TIME, frame.time_stamp, &key, kChannelVideo) != MP_OK) return MP_E_NOT_READY;
    *aim = {MP_POS_TIME, key.time_stamp};
    if (extent.IsNumbered()) *aim = {MP_POS_FRAME, key.frame_number - IndexedFrame(0)};
    return MP_OK;
  }
  if (int64_t{number} >= extent.frames - 1) return MP_E_NOT_READY;
  // Decoding that leaves B pictures out shows one picture for up to three numbers.
  uint32_t step = 1;
  if (frame.b_picture_count == 2 && !frame.key_frame) {
    if (state_.decode_type == kTypeSkipOneB) step = 2;
    if (state_.decode_type == kTypeSkipTwoB) step = 3;
  }
  number += step;
  *aim = {.type = MP_POS_FRAME, .value = number, .or_none = true};
  if (!extent.IsNumbered()) *aim = {MP_POS_TIME, extent.TimeOf(number)};
  if (is_misnumbered) *aim = {MP_POS_TIME, frame.time_stamp + frame.time_per_frame};
  return MP_OK;
}
