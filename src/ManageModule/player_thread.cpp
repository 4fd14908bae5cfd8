#include <algorithm>
#include <new>

#include "common/CallbackMark.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"
#include "src/ManageModule/player_locks.h"
#include "src/ToolModule/DataCtrl.h"

namespace {

constexpr int kUntilChange = 1000;     // ms; whoever changes something that counts wakes the thread
constexpr uint32_t kMostStarved = 20;  // passes in a row without memory, after which nothing more is expected

bool IsEnd(uint32_t result) {
  return result == MP_E_END_OF_DATA || result == MP_E_DATA_USED_UP;
}

bool IsPending(uint32_t result) {
  return result == MP_E_VIDEO_PENDING || result == MP_E_SOUND_PENDING || result == MP_E_PRIVATE_PENDING;
}

// Nobody can split or decode what was read, but what follows may be better.
bool IsFruitless(uint32_t result) {
  return result == MP_E_SPLIT || result == MP_E_ORDER || result == MP_E_PARAMETER || result == MP_E_NOT_SUPPORTED;
}

// What the next pass would only be told again.
bool IsRefusal(uint32_t result) {
  if (IsFruitless(result)) return false;
  switch (result) {
    case MP_OK:
    case MP_E_END_OF_DATA:
    case MP_E_DATA_USED_UP:
    case MP_E_NEED_MORE_DATA:
    case MP_E_DECODE:  // a frame was lost, or its sound; the next one may do better
    case MP_E_SOUND_OUTPUT:
    case MP_E_VIDEO_PENDING:
    case MP_E_SOUND_PENDING:
    case MP_E_PRIVATE_PENDING:
      return false;
    default:
      return true;
  }
}

}  // namespace

uint32_t CMPManager::ActivePushDataThread() {
  if (state_.channel_count < 1) return MP_OK;
  is_reading_ = true;
  read_thread_ = ZR_StartThread<&CMPManager::MReadDataThread>(this);
  if (read_thread_) return MP_OK;
  is_reading_ = false;
  return MP_E_NO_MEMORY;
}

void CMPManager::ExitReadDataThread() {
  if (!read_thread_) return;
  for (uint64_t seen = wakeup_.Changes(); is_reading_; seen = wakeup_.Changes()) {
    // It may have begun to wait for room on the screen after the last reset.
    decoder_->ResetDecode(kChannelVideo);
    decoder_->ResetDecode(kChannelSubVideo);
    wakeup_.Sleep(2, seen);
  }
  ZR_WaitForThreadEnd(read_thread_);
  ZR_DestroyThread(read_thread_);
  read_thread_ = nullptr;
}

void CMPManager::MReadDataThread() {
  starved_passes_ = 0;
  while (state_.status != MP_STATUS_STOP) {
    const uint64_t seen = wakeup_.Changes();
    try {
      ReadPass(seen);
    } catch (const std::bad_alloc&) {
      SurviveShortage(seen);
    }
  }
  is_reading_ = false;
  wakeup_.Notify();
}

// An exception that left a thread would end the application.
void CMPManager::SurviveShortage(uint64_t seen) {
  constexpr int kMs = 20;
  decoder_->Tell(kReasonNoMemory, kChannelVideo);
  wakeup_.Sleep(kMs, seen);
}

void CMPManager::ReadPass(uint64_t seen) {
  const uint32_t left = end_left_;
  const MP_STATUS status = state_.status;
  if (IsFlooded() && push_holds_ == 0) return LeaveBehind(seen);
  if (push_holds_ > 0 || state_.is_ahead || (status == MP_STATUS_PAUSE && !AwaitsFirstPicture())) {
    return wakeup_.Sleep(kUntilChange, seen);
  }
  if (status == MP_STATUS_STEP_BACK && previous_status_ != MP_STATUS_REVERSE && !IsLastFrameOnScreen()) {
    state_.last_result = MP_OK;
    return wakeup_.Sleep(kUntilChange, seen);
  }

  const int nap = state_.speed >= 8 ? 1 : 5;
  if (IsAheadOfFastPlay()) return wakeup_.Sleep(nap, seen);
  uint32_t result = state_.last_result;
  if (result == MP_E_VIDEO_PENDING) {
    wakeup_.Sleep(2 * nap, seen);
    result = PushPictures();
  } else if (result == MP_E_SOUND_PENDING) {
    wakeup_.Sleep(2 * nap, seen);
    result = PushSound();
  } else if (result == MP_E_PRIVATE_PENDING) {
    wakeup_.Sleep(nap, seen);
    result = PushPrivate();
  } else if (IsEnd(result)) {
    if (at_end_) {
      // A stream may go on, and a seek wakes the thread.
      state_.last_result = MP_OK;
      return wakeup_.Sleep(100, seen);
    }
    PushRest();
    JudgePlayEnd(state_.last_result, left);
    return wakeup_.Sleep(nap, seen);
  } else if (const std::optional<uint32_t> read = ReadAndPush()) {
    result = *read;
  } else {
    return;  // held back: that says nothing about the end
  }
  if (result == MP_E_NO_MEMORY && starved_passes_ <= 1) decoder_->Tell(kReasonNoMemory, kChannelVideo);
  if (result == MP_OK) ++frames_pushed_;
  Rest(result, seen);
  JudgePlayEnd(result, left);
}

// Of a stream nothing comes twice: key frames that wait behind fast play are pictures that normal play skips.
bool CMPManager::IsAheadOfFastPlay() {
  if (!IsFileLike() || state_.status != MP_STATUS_PLAY || WaitingFrames(kChannelVideo) == 0) return false;
  _MP_FRAME_INFO_ shown = {};
  return renderer_->GetCurrentFrameInfo(&shown, kChannelVideo) == MP_OK && IsThinnedOut(shown, state_.play_speed);
}

// Damaged data is passed over quickly, but data that can never be split or decoded doesn't keep a processor busy.
void CMPManager::Rest(uint32_t result, uint64_t seen) {
  fruitless_passes_ = IsFruitless(result) ? fruitless_passes_ + 1 : 0;
  const bool rests = result == MP_E_NEED_MORE_DATA || IsRefusal(result) || fruitless_passes_ % 64 == 63;
  const bool is_idle = state_.status == MP_STATUS_PAUSE && result == MP_E_NEED_MORE_DATA;
  if (rests) wakeup_.Sleep(is_idle ? UntilData() : state_.speed >= 8 ? 1 : 5, seen);
}

// Of a live stream whose view stands still: what waits makes room for what comes.
void CMPManager::LeaveBehind(uint64_t seen) {
  constexpr int64_t kOutdated = 2000;  // ms
  uint32_t result;
  {
    CMPLock source(source_lock_);
    if (!MayPush()) return;
    const WorkMark mark(this, WorkMark::kPushing);
    result = ReadFrame();
  }
  // Else a step would show one of these, and the next one a picture of now.
  int64_t arrival = INT64_MAX;
  renderer_->GetArrival(arrival, kChannelVideo);
  if (arrival < ZR_GetTickCount() - kOutdated) renderer_->ClearBuffer(MP_BUFFER_VIDEO, kChannelVideo);
  if (result == MP_E_NEED_MORE_DATA || IsEnd(result)) state_.is_flooded = false;
  if (IsPending(result)) state_.last_result = result;
  Rest(result, seen);
}

bool CMPManager::MayPush() const {
  return push_holds_ == 0 && state_.status != MP_STATUS_STOP && !state_.is_ahead;
}

bool CMPManager::IsLastFrameOnScreen() {
  _MP_FRAME_INFO_ frame = {};
  return renderer_->GetCurrentFrameInfo(&frame, kChannelVideo) == MP_OK && IsLastFrame(frame);
}

// The pushes below take the locks of what they push through, and look again whether they still may: a seek
// holds the locks while it works. Their result is settled under the locks, so that a seek can clear it: what waited
// before it is of the old place.

std::optional<uint32_t> CMPManager::ReadAndPush() {
  CMPLock source(source_lock_);
  if (!MayPush()) return std::nullopt;
  const WorkMark mark(this, WorkMark::kPushing);
  Interleaver& held = decoder_->GetInterleaver();
  const MP_STATUS status = state_.status;
  // The pictures of a live stream wait for nothing.
  held.Switch(state_.sound_comes && !IsReverse() && !IsLive());
  const bool is_due = held.HasDueFrame();
  uint32_t result = is_due ? uint32_t{MP_OK} : ReadFrame();
  const bool is_dry = result == MP_E_NEED_MORE_DATA || result == MP_E_SPLIT;
  const bool lets_go = is_due || IsEnd(result) || (is_dry && held.WaitsInVain());
  if (lets_go && !held.IsEmpty()) result = decoder_->PushHeldFrame();
  // The sound decoder may hold a frame, and when no picture waits this pass already judges the end.
  if (IsEnd(result) && status == MP_STATUS_PLAY && decoder_->PushRemainData(kChannelAudio) == MP_E_SOUND_PENDING) {
    result = MP_E_SOUND_PENDING;
  }
  // No picture follows the last analysis data to send it on its way.
  if (IsEnd(result)) decoder_->SendOut(kChannelPrivate);
  state_.has_read_all = IsEnd(result);
  state_.last_result = result;
  return result;
}

// What can't be read for lack of memory comes to an end, which is left again when memory returns.
uint32_t CMPManager::ReadSource() {
  const uint32_t result =
      state_.is_file && IsReverse() ? source_->BackPlayReadData(kChannelVideo) : source_->OutputData(kChannelVideo);
  starved_passes_ = result == MP_E_NO_MEMORY ? std::min(starved_passes_ + 1, kMostStarved) : 0;
  return starved_passes_ == kMostStarved && (state_.is_file || state_.end_of_input) ? uint32_t{MP_E_END_OF_DATA}
                                                                                    : result;
}

uint32_t CMPManager::ReadFrame() {
  uint32_t result = ReadSource();
  if (!state_.is_file && result == MP_OK) splitter_->InputDataToList();
  const bool is_dry = IsEnd(result) || result == MP_E_NEED_MORE_DATA;
  bool is_wanted_again = false;
  if (IsLive()) {
    const int64_t arrival = source_->GetArrival();
    decoder_->SetArrival(arrival);
    const bool is_old = arrival < state_.shown_from && !is_dry && !IsReverse();
    is_wanted_again = decoder_->Postpone(IsFlooded() || is_old);
  }
  state_.sound_start = splitter_->SoundStart();
  decoder_->GetInterleaver().SetSoundStart(state_.sound_start);

  // While the splitter is at the second video stream, its frames go to channel 3.
  const auto output = [this](uint32_t (CSplitter::*push)()) {
    uint32_t index = 0;
    splitter_->GetChanIndex(&index);
    if (index != 1) return (*splitter_.*push)();
    CMPLock sub_decode(sub_decode_lock_);
    return (*splitter_.*push)();
  };
  // Of a frame that can't be taken apart the splitter still tells the application.
  if (result == MP_OK || result == MP_E_DECODE || result == MP_E_SOUND_OUTPUT || result == MP_E_SPLIT) {
    result = output(&CSplitter::OutputFrameData);
  }
  if (IsEnd(result)) {
    const uint32_t last = output(&CSplitter::OutPutLastFrame);
    if (last == MP_E_NO_MEMORY && starved_passes_ == 0) decoder_->Tell(kReasonNoMemory, kChannelVideo);
    if (IsPending(last)) result = last;
  }
  // The next picture may be a long time coming.
  if (is_wanted_again) decoder_->PushDecoder(kChannelVideo);
  return result;
}

uint32_t CMPManager::PushPictures() {
  CMPLock decode(decode_lock_);
  if (!MayPush() || state_.last_result != MP_E_VIDEO_PENDING) return MP_OK;
  const WorkMark mark(this, WorkMark::kPushing);
  const uint32_t video = decoder_->PushDecoder(kChannelVideo);
  CMPLock sub_decode(sub_decode_lock_);
  const uint32_t sub_video = decoder_->PushDecoder(kChannelSubVideo);
  uint32_t result = video ? video : sub_video;
  if (video == MP_OK && (sub_video == MP_OK || sub_video == MP_E_NOT_READY)) {
    decoder_->SendOut(kChannelPrivate);
    result = MP_OK;
  }
  state_.last_result = result;
  return result;
}

uint32_t CMPManager::PushSound() {
  CMPLock decode(decode_lock_);
  if (!MayPush() || state_.last_result != MP_E_SOUND_PENDING) return MP_OK;
  const WorkMark mark(this, WorkMark::kPushing);
  const bool wanted = state_.speed == 1 && state_.status == MP_STATUS_PLAY;
  const uint32_t result = wanted ? decoder_->PushDecoder(kChannelAudio) : uint32_t{MP_OK};
  state_.last_result = result;
  return result;
}

// The renderer had no room for analysis data. The next read finds the end of the data again.
uint32_t CMPManager::PushPrivate() {
  CMPLock decode(decode_lock_);
  if (!MayPush() || state_.last_result != MP_E_PRIVATE_PENDING) return MP_OK;
  const WorkMark mark(this, WorkMark::kPushing);
  decoder_->SendOut(kChannelPrivate);
  state_.last_result = MP_OK;
  return MP_OK;
}

// The source has no more: what the decoders hold comes next, then what the renderers gather. A file without
// pictures has no decoder on their channel.
void CMPManager::PushRest() {
  CMPLock decode(decode_lock_);
  if (!MayPush() || !IsEnd(state_.last_result)) return;
  const WorkMark mark(this, WorkMark::kPushing);
  uint32_t result = decoder_->PushRemainData(kChannelVideo);
  if (result == MP_OK || result == MP_E_ORDER) {
    CMPLock sub_decode(sub_decode_lock_);
    result = decoder_->PushRemainData(kChannelSubVideo);
  }
  if (result == MP_OK || result == MP_E_ORDER) {
    result = renderer_->PushRemainData(IsReverse() ? kChannelVideo : kChannelAudio);
  }
  state_.last_result = result;
}

// left: as it was before the read that gave the result. A seek since then has made that void.
void CMPManager::JudgePlayEnd(uint32_t result, uint32_t left) {
  const bool end = IsPlayEnd(result);
  if (end) {
    // The last picture may still be on its way to the screen; then the next pass judges.
    const std::unique_lock display(display_lock_, std::try_to_lock);
    if (!display) return;
  }
  MP_PlayEndCB function = nullptr;
  void* user;
  {
    std::lock_guard lock(end_mutex_);
    if (left != end_left_) return;
    if (end && !at_end_) function = play_end_;
    user = play_end_user_;
    at_end_ = end;
  }
  if (!function) return;
  CallbackMark mark(CallbackKind::kOther, GetPlayHandle());
  function(GetPlayHandle(), user, 0);
}

bool CMPManager::IsPlayEnd(uint32_t result) {
  if (!IsEnd(result)) return false;
  // In the order in which pictures pass, or one that moves on meanwhile would be missed.
  std::shared_ptr<CDataCtrl> to_double;
  if (renderer_->GetBackUpList(&to_double) == MP_OK && to_double && to_double->GetDataNode()) return false;
  uint32_t pictures = 0;
  renderer_->GetBufferValue(MP_BUFFER_VIDEO_WAITING, &pictures, kChannelVideo);
  if (pictures > 0 || !IsDecoderEmpty()) return false;
  if (!state_.sound_on) {
    renderer_->ClearBuffer(MP_BUFFER_AUDIO, kChannelAudio);
    return true;
  }
  // What the sound device has already taken plays on.
  uint32_t sound = 0;
  renderer_->GetBufferValue(MP_BUFFER_AUDIO_WAITING, &sound, kChannelAudio);
  return sound == 0;
}

bool CMPManager::HasReadAll() {
  return state_.has_read_all && IsDecoderEmpty();
}

bool CMPManager::IsDecoderEmpty() {
  if (!decoder_->GetInterleaver().IsEmpty()) return false;
  int empty = 1;
  return decoder_->GetDataInDecode(&empty, kChannelVideo) != MP_OK || empty != 0;
}

// The position has moved: the end is reported again when play comes back to it.
void CMPManager::LeaveEnd() {
  std::lock_guard lock(end_mutex_);
  ++end_left_;
  at_end_ = false;
}

uint32_t CMPManager::RegisterPlayEndCB(MP_PlayEndCB function, void* user) {
  std::lock_guard lock(end_mutex_);
  play_end_ = function;
  play_end_user_ = user;
  return MP_OK;
}
