#include <algorithm>

#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"
#include "src/ManageModule/player_locks.h"

// Reverse play: the source delivers one group of pictures after another, from the last to the first. The decoder
// drops what lies behind the start, and the renderer turns each group round.

namespace {
// Pictures that are shown before the one on screen may come behind it in the file, even in the next group; the
// decoder drops the others.
constexpr uint32_t kMostOvertaken = 17;
// In a stream what comes first may have a negative time.
constexpr auto kFirstTime = static_cast<uint32_t>(INT32_MIN);
constexpr uint32_t kLastTime = INT32_MAX;
}  // namespace

uint32_t CMPManager::BackPlay() {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (state_.decode_engine == 1) return MP_E_NOT_SUPPORTED;
  if (!IsShowing()) return MP_E_ORDER;
  const MP_STATUS status = state_.status;
  if (status == MP_STATUS_REVERSE) return SetPlaySpeed(1);
  if (previous_status_ == MP_STATUS_REVERSE && (status == MP_STATUS_PAUSE || status == MP_STATUS_STEP_FORWARD)) {
    RestartGroup();
    if (const uint32_t result = SetPlaySpeed(1)) return result;
    SetStatus(MP_STATUS_REVERSE);  // a live stream has but one speed
    return MP_OK;
  }
  return DoBackPlay();
}

uint32_t CMPManager::DoBackPlay() {
  if (!MayMove()) return MP_E_ORDER;
  if (state_.is_file) {
    _MP_FRAME_INFO_ frame = {};
    if (const uint32_t result = renderer_->GetCurrentFrameInfo(&frame, kChannelVideo)) return result;
    if (!IsIndexReady()) return MP_E_NOT_READY;
    if (source_->IsClockSetBack()) return MP_E_NOT_SUPPORTED;
  }
  if (const uint32_t result = DisableDoubleFrame()) return result;
  const Still still(*this);
  if (!still.IsHeld()) return MP_E_ORDER;
  if (renderer_->NotifyUseBacSample(1) == 0) return MP_E_NOT_READY;
  if (const uint32_t result = AimBackwards()) {
    renderer_->NotifyUseBacSample(0);
    return result;
  }
  LeaveEnd();
  SetTimerPlaySpeed(1);
  decoder_->SetPlaySpeed(1, kChannelVideo);
  SetSkipType(MP_SKIP_AUDIO, 1, 0);
  MuteIfOn(true);
  SetStatus(MP_STATUS_REVERSE);
  return MP_OK;
}

// Play goes backwards from the picture on screen, which doesn't come again in a file. What comes of a stream, and how
// far back, is up to the application.
uint32_t CMPManager::AimBackwards() {
  if (!state_.is_file) {
    const std::optional<uint32_t> turn = TurnOfStream();
    ClearBuffer();
    SetAimFrameTime(kUpToAim, 0, turn.value_or(kLastTime));
    return MP_OK;
  }

  _MP_FRAME_INFO_ frame = {};
  const uint32_t result = renderer_->GetCurrentFrameInfo(&frame, kChannelVideo);
  if (result != MP_OK) return result;
  ClearBuffer();
  if (SetAimFrameTime(kUpToAim, 0, std::max(frame.time_stamp, 1u) - 1) != MP_OK) return MP_E_NOT_READY;
  state_.is_ahead = false;
  const bool by_splitter = IsReadBySplitter();
  const uint32_t start =
      by_splitter ? IndexedFrame(frame.frame_number) + kMostOvertaken : TimeBehind(frame, kMostOvertaken);
  if (!by_splitter) splitter_->SetNextTime(start);
  return source_->SetBackPlayStartFrame(by_splitter ? MP_POS_FRAME : MP_POS_TIME, frame.time_stamp > 0 ? start : 0,
                                        kChannelVideo);
}

// Where a stream turns round: at the picture on screen, whose group the application pushes next or has pushed already.
// None when it pushes another place.
std::optional<uint32_t> CMPManager::TurnOfStream() {
  _MP_FRAME_INFO_ frame = {};
  if (state_.moved || at_end_ || renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) != MP_OK) return std::nullopt;
  return frame.time_stamp;
}

uint32_t CMPManager::BackPlayToPlay() {
  if (!MayMove()) return MP_E_ORDER;
  const Still still(*this);
  if (!still.IsHeld()) return MP_E_ORDER;
  _MP_FRAME_INFO_ frame = {};
  renderer_->GetCurrentFrameInfo(&frame, kChannelVideo);
  const std::optional<uint32_t> turn = TurnOfStream();

  renderer_->NotifyUseBacSample(0);
  previous_status_ = MP_STATUS_PLAY;
  SetStatus(MP_STATUS_PLAY);
  decoder_->SetPlaySpeed(1, kChannelVideo);  // first: what was left out comes with the search below
  SetPlaySpeed(1);
  LeaveEnd();
  if (state_.is_file) {
    GoOnFromScreen(true);
    return MP_OK;
  }
  ClearBuffer();
  SetAimFrameTime(kFromAim, 0, turn.value_or(kFirstTime));  // refused while nothing was pushed
  return MP_OK;
}

// More of a stream comes behind its end: that is due at once, and shown from its beginning, whatever its times.
void CMPManager::GoOnBehindEnd() {
  RestartClock();
  const bool reverse = IsReverse();
  decoder_->SetAimFrameTime(reverse ? kUpToAim : kFromAim, 0, reverse ? kLastTime : kFirstTime, kChannelVideo);
}

uint32_t CMPManager::SetAimFrameTime(uint32_t kind, uint32_t start, uint32_t span) {
  if (const uint32_t result = splitter_->SetAimFrameTime(kind, start, span, kChannelVideo)) return result;
  return decoder_->SetAimFrameTime(kind, start, span, kChannelVideo);
}
