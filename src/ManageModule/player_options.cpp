/*
 * Takes settings from the application, checks them against the player's status and hands them to
 * the source, splitter, decoder or renderer. What must be told again or applied later stays in
 * state_, or in key_ for the decryption key. Calls that empty queues first keep frames off the
 * screen, through a Still or by raising display_holds_, because the display thread and the reading
 * thread work on the same queues. Calls that change the look of the picture end in DrawAgain,
 * which wakes the display thread. Frame doubling and the hardware engine, which is engine 1,
 * exclude each other, and both sides check for that.
 */
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <thread>

#include "src/ManageModule/FrameDoubler.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"
#include "src/ManageModule/player_locks.h"

// Settings that depend on what the player does, or that it needs itself.

namespace {

constexpr uint32_t kFluentFrames = 15;  // a display buffer for streams whose frames arrive unevenly
// Goes to the live reserve with any video buffer value other than kFluentFrames.
constexpr uint32_t kUsualFrames = 6;
// Told by GetBufferValue instead of 0 waiting bytes, so that a caller can tell a stream that was
// played to its end from a buffer that is merely empty.
constexpr uint32_t kPlayedOut = 0xFFFFFFFF;

// The two sizes exclude each other, so 3 is refused, while 9 is kSize1 with kFilter8. As
// SetDisplayType refuses values above 16, kFilter16 has to come alone.
enum DisplayType : long { kSize1 = 1, kSize2 = 2, kUnsupported = 4, kFilter8 = 8, kFilter16 = 16 };

}  // namespace

uint32_t CMPManager::SetStreamMode(_MP_STREAM_PARA_ para) {
  if (state_.status != MP_STATUS_CLOSED) return MP_E_ORDER;
  if (para.open_mode > 1 || para.threads > kStageChannels) return MP_E_PARAMETER;
  state_.stream_para = para;
  return MP_OK;
}

uint32_t CMPManager::GetStreamMode(_MP_STREAM_PARA_* para) {
  if (!para) return MP_E_PARAMETER;
  *para = state_.stream_para;
  return MP_OK;
}

// The source buffer may be resized in any status once there is a renderer. The display buffers can
// be set only between opening and playing, or while the format is still being detected.
uint32_t CMPManager::SetBufferValue(_MP_BUFFER_ kind, uint32_t value, int channel) {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (kind == MP_BUFFER_SOURCE) {
    const uint32_t result = source_->SetBufferValue(kind, value, static_cast<uint32_t>(channel));
    if (result == MP_OK) state_.source_buffer = value;
    return result;
  }
  if (kind != MP_BUFFER_VIDEO && kind != MP_BUFFER_AUDIO) return MP_E_NOT_SUPPORTED;
  // A stream without a header is open too, though its format isn't known yet.
  if (state_.status != MP_STATUS_OPENED && !IsDetecting()) {
    std::printf("m_enCurStatus :[%d]\n", static_cast<int>(state_.status));
    return MP_E_ORDER;
  }
  if (kind == MP_BUFFER_VIDEO) {
    // SetDecodeEngine refuses the opposite order, so the large buffer and engine 1 never meet,
    // whichever is asked for first.
    if (value == kFluentFrames && state_.decode_engine == 1) return MP_E_NOT_SUPPORTED;
    if (IsLive() || (IsDetecting() && state_.stream_para.open_mode == 0)) {
      const bool fluent = value == kFluentFrames;
      // 15 gives 400 with 15 pictures, 1 gives kNone with 6, and any other value gives 50 with 6.
      // With kNone, VideoPlay shows a waiting picture of a live stream at once, whatever its time
      // says.
      state_.reserve.Set(value == 1 ? LiveReserve::kNone : fluent ? 400 : 50, fluent ? kFluentFrames : kUsualFrames);
    }
  }
  return renderer_->SetBufferValue(kind, value, static_cast<uint32_t>(channel));
}

uint32_t CMPManager::GetBufferValue(_MP_BUFFER_ kind, uint32_t* value, int channel) {
  if (!renderer_) return MP_E_NOT_READY;
  if (kind > MP_BUFFER_AUDIO_WAITING) return MP_E_NOT_SUPPORTED;
  // Relies on the order of the enumeration: kinds from MP_BUFFER_VIDEO up belong to the renderer,
  // those below it to the source.
  if (kind >= MP_BUFFER_VIDEO) return renderer_->GetBufferValue(kind, value, static_cast<uint32_t>(channel));
  if (state_.status == MP_STATUS_CLOSED || state_.status == MP_STATUS_STOP) return MP_E_ORDER;
  if (state_.is_file) return MP_E_NOT_SUPPORTED;
  if (const uint32_t result = source_->GetBufferValue(kind, value, static_cast<uint32_t>(channel))) return result;
  // Has to come before the value may turn into kPlayedOut, so that origin gets the real number.
  // InputData tells it about the pushing thread in the same way.
  if (kind == MP_BUFFER_SOURCE_WAITING && state_.status == MP_STATUS_PLAY) {
    state_.origin.Asked(*value, source_->GetArrival(), std::this_thread::get_id(), ZR_GetTickCount());
  }
  // An empty source isn't the end yet: frames may still be in the decoder or wait for display.
  // Both counts start at 0, so a queue that can't tell its count is taken as empty. Data pushed
  // after the end mark clears end_of_input, and the plain 0 is told again.
  if (kind == MP_BUFFER_SOURCE_WAITING && *value == 0 && state_.end_of_input && IsDecoderEmpty()) {
    uint32_t pictures = 0;
    uint32_t sound = 0;
    renderer_->GetBufferValue(MP_BUFFER_VIDEO_WAITING, &pictures, kChannelVideo);
    renderer_->GetBufferValue(MP_BUFFER_AUDIO_WAITING, &sound, kChannelAudio);
    if (pictures == 0 && sound == 0) *value = kPlayedOut;
  }
  return MP_OK;
}

uint32_t CMPManager::ResetBuffer(_MP_BUFFER_ kind, int channel) {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  const bool source = kind == MP_BUFFER_SOURCE;
  if (source && state_.status == MP_STATUS_CLOSED) return MP_E_ORDER;
  // The source buffer can be emptied for streams only, the video and audio buffers for files as
  // well.
  if (source ? uint32_t{state_.is_file} != 0 : kind != MP_BUFFER_VIDEO && kind != MP_BUFFER_AUDIO) {
    return MP_E_NOT_SUPPORTED;
  }
  if (!MayMove()) return MP_E_ORDER;
  // Inside a callback the locks may be out of reach. The call then gives up before any buffer has
  // been emptied. The hold of the doubler is declared later and so is released before these locks
  // are.
  const Still still(*this);
  if (!still.IsHeld()) return MP_E_ORDER;
  const auto hold = doubler_ ? doubler_->Forget() : FrameDoubler::Hold();
  decoder_->ResetDecode(kChannelVideo);
  decoder_->ResetDecode(kChannelSubVideo);
  if (!source) {
    // The decoder has forgotten where a stream turned round: what comes may lie in front of that, and so may its sound.
    if (!state_.is_file && !IsReverse()) splitter_->SetAimFrameTime(kFromAim, 0, INT32_MIN, kChannelVideo);
    return renderer_->ClearBuffer(kind, static_cast<uint32_t>(channel));
  }
  // What is pushed next may start between two key frames, and its pictures would refer to ones
  // that were just thrown away.
  decoder_->WaitForKeyFrame(kChannelVideo);
  decoder_->WaitForKeyFrame(kChannelSubVideo);
  source_->ClearBuffer(static_cast<uint32_t>(channel));
  // An end mark that came earlier belonged to the data that is gone.
  state_.end_of_input = false;
  splitter_->ResetSplit();
  decoder_->GetInterleaver().Clear();
  renderer_->ClearBuffer(MP_BUFFER_VIDEO, kChannelVideo);
  renderer_->ClearBuffer(MP_BUFFER_AUDIO, kChannelAudio);
  state_.reserve.Restart();
  // The next picture has no relation in time to the one on screen. With this set, FramesToNext
  // doesn't wait for the difference and VideoPlay doesn't count it as a step between pictures.
  // ShowFrame clears it.
  state_.moved = true;
  return IsReverse() ? AimBackwards() : uint32_t{MP_OK};
}

uint32_t CMPManager::GetPreBufSize(uint32_t* size) {
  if (!size) return MP_E_PARAMETER;
  *size = state_.source_buffer;
  return MP_OK;
}

uint32_t CMPManager::SetTimerType(_MP_TIMER_ type) {
  if (state_.status != MP_STATUS_CLOSED) return MP_E_ORDER;
  // Any type is kept here. CreateTimer is what answers MP_E_NOT_SUPPORTED when it is neither 1 nor
  // 2.
  state_.timer_type = type;
  return MP_OK;
}

uint32_t CMPManager::GetTimerType(_MP_TIMER_* type) {
  if (!type) return MP_E_PARAMETER;
  *type = state_.timer_type;
  return MP_OK;
}

uint32_t CMPManager::SetDisplayMode(int mode) {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  // by_time decides whether CreateTimer starts the display thread or a periodic timer, so it must
  // not change while one of them is at work.
  if (IsShowing()) return MP_E_ORDER;
  if (mode != 0 && mode != 1) return MP_E_NOT_READY;
  state_.by_time = mode == 1;
  // The renderer counts the other way round: mode 1, by time, arrives there as 0.
  return renderer_->SetDisplayMode(1 - mode, kChannelAudio);
}

uint32_t CMPManager::SetDecodeType(_MP_DECODE_TYPE_ type, int channel) {
  if (!renderer_) return MP_E_NOT_READY;
  const uint32_t result = decoder_->SetDecodeType(type, static_cast<uint32_t>(channel));
  // The switches leave it open which frames are decoded.
  if (result != MP_OK || channel != static_cast<int>(kChannelVideo) ||
      (type >= kTypeKeyAfterFailure && type <= kTypeNoWatermarks)) {
    return result;
  }
  const uint32_t before = state_.decode_type.Exchange(type);
  // Needed only on the step from key frames to a type that decodes more. Going to kTypeNothing is
  // no such step.
  if (before == kTypeKeyFrames && type != kTypeKeyFrames && type != kTypeNothing) LeaveKeyFrames();
  return MP_OK;
}

uint32_t CMPManager::SetDecodeEngine(uint32_t engine, int internal) {
  if (!renderer_) return MP_E_NOT_READY;
  // An internal call may go back to engine 0 in any status, which lets SwitchDecodeEngine do so
  // during play. Engine 1 can be chosen only before play.
  if (state_.status != MP_STATUS_OPENED && !(internal && engine == 0)) return MP_E_ORDER;
  if (engine > 1) return MP_E_PARAMETER;
  if (engine == 1) {
    if (state_.reserve.Pictures() == kFluentFrames) return MP_E_NOT_SUPPORTED;
    // Surfaces can't be interpolated.
    DisableDoubleFrame();
  }
  uint32_t result = decoder_->SetDecodeEngine(engine);
  if (result == MP_OK) result = renderer_->SetDecodeEngine(engine);
  if (result != MP_OK && engine == 1) {
    // The renderer may have refused what the decoder had already accepted. Both must use the same
    // engine, so the decoder goes back, and state_ keeps its old value.
    decoder_->SetDecodeEngine(0);
    return result;
  }
  state_.decode_engine = engine;
  return result;
}

uint32_t CMPManager::GetDecodeEngine(uint32_t* engine) {
  if (!engine) return MP_E_PARAMETER;
  *engine = state_.decode_engine;
  return MP_OK;
}

// Comes from the reading thread, inside the decoder: waiting for a frame that is being shown could take as long as
// the application's callback.
uint32_t CMPManager::SwitchDecodeEngine(uint32_t engine) {
  if (engine == state_.decode_engine) return MP_OK;
  // MayShow is false from here on, so no further frame is started. Unlike DisplayHold, this
  // doesn't wait for display_lock_.
  ++display_holds_;
  decoder_->StopFlag(kChannelVideo, 1);
  for (uint32_t channel = 0; channel < kStageChannels; ++channel) decoder_->ResetDecode(channel);
  for (uint32_t channel = 0; channel < kStageChannels; ++channel) {
    // Frames that still wait were made by the old engine, so they have to go before the lists and
    // the stages change over.
    renderer_->ClearHandNode(channel);
    renderer_->ClearBuffer(MP_BUFFER_VIDEO, channel);
    renderer_->ClearBuffer(MP_BUFFER_AUDIO, channel);
    renderer_->ResetFishEyeHardFlag();
    renderer_->SetListDecodeEngine(engine, channel);
  }
  const uint32_t result = SetDecodeEngine(engine, 1);
  decoder_->StopFlag(kChannelVideo, 0);
  --display_holds_;
  // The display thread may have gone to sleep for up to 500 ms while the display was held.
  wakeup_.Notify();
  return result;
}

uint32_t CMPManager::SetSkipType(_MP_SKIP_TYPE_ type, int on, int remember) {
  if (!renderer_) return MP_E_NOT_READY;
  if (type != MP_SKIP_AUDIO) return splitter_->SetSkipType(type, on);
  if (remember && IsDetecting()) {
    // Whether the stream has sound isn't known yet; play will find out.
    state_.sound_on = !on;
    return MP_OK;
  }
  const uint32_t result = SwitchSound(!on);
  // sound_on is the wish of the application. A call without remember switches the sound but leaves
  // that wish as it was.
  if (remember && result == MP_OK) state_.sound_on = !on;
  return result;
}

// Sound plays forwards at normal speed only, and returns with it.
uint32_t CMPManager::SwitchSound(bool on) {
  if (!on) {
    state_.sound_comes = false;
    renderer_->CloseSound(kChannelAudio);
    renderer_->ClearBuffer(MP_BUFFER_AUDIO, kChannelAudio);
    return splitter_->SetSkipType(MP_SKIP_AUDIO, 1);
  }
  _MP_MEDIA_INFO_ info = {};
  if (const uint32_t result = source_->GetMediaInfo(&info)) return result;
  if (info.audio_count == 0) return MP_E_NOT_READY;
  // Not a failure: the sound stays closed for now, while SetSkipType can still note that it is
  // wanted.
  if (state_.speed != 1 || state_.status == MP_STATUS_REVERSE) return MP_OK;
  const uint32_t result = renderer_->OpenSound(kChannelAudio);
  const uint32_t split = splitter_->SetSkipType(MP_SKIP_AUDIO, 0);
  state_.sound_comes = result == MP_OK && split == MP_OK;
  return result ? result : split;
}

// The player owns the key's bytes: those of the application may be gone when a stream opens again.
uint32_t CMPManager::SetDecryptKey(_MP_DECRYPT_KEY_ key, int channel) {
  if (!splitter_) return MP_E_NOT_READY;
  // The splitter decides first. If it refuses the key, the one kept from before stays as it is.
  if (const uint32_t result = splitter_->SetDecryptKey(key, static_cast<uint32_t>(channel))) return result;
  if (key.type == 0 || !key.key) {
    ForgetKey();
    return MP_OK;
  }
  // They may be the very bytes that GetDecryptKey handed out.
  const size_t length = std::min<size_t>(key.length / 8, sizeof(key_bytes_));
  // The length is divided by eight to get bytes, so 128 asks for 16, and no more is copied than
  // key_bytes_ holds. memmove allows source and target to be the same. The rest is erased, or the
  // tail of a longer key would stay behind a shorter one.
  std::memmove(key_bytes_, key.key, length);
  explicit_bzero(key_bytes_ + length, sizeof(key_bytes_) - length);
  key_ = {key.type, key.length, key_bytes_};
  return MP_OK;
}

uint32_t CMPManager::GetDecryptKey(_MP_DECRYPT_KEY_* key, int) {
  // The pointer in it leads to the player's own bytes, which the next SetDecryptKey overwrites and
  // ForgetKey erases.
  if (key) *key = key_;
  return MP_OK;
}

void CMPManager::ForgetKey() {
  key_ = {};
  explicit_bzero(key_bytes_, sizeof(key_bytes_));
}

uint32_t CMPManager::SetPreRecordFlag(int on) {
  if (!renderer_) return MP_E_NOT_READY;
  if (state_.stream_mode != 0 && state_.stream_mode != 1) return MP_E_ORDER;
  if (on != 0 && on != 1) return MP_E_PARAMETER;
  _MP_MEDIA_INFO_ info = {};
  if (const uint32_t result = source_->GetMediaInfo(&info)) return result;
  return splitter_->SetPreRecordFlag(on, &info);
}

// A picture that stands still shows the change at once, in play the next one does.
void CMPManager::DrawAgain() {
  // With 0 as the last time, RefreshWhenDue finds the picture overdue on its next call. At the end
  // of play no next picture would come to show the change.
  if (!MayShow() || at_end_) last_refresh_ = 0;
  wakeup_.Notify();
}

uint32_t CMPManager::SetVideoWindow(void* window, int region, int channel) {
  if (!renderer_) return MP_E_NOT_READY;
  const uint32_t view = static_cast<uint32_t>(region);
  const uint32_t to = static_cast<uint32_t>(channel);
  // Region 0 counts as needed even without a window, any other region only while it has one.
  renderer_->SetNeedDisplay(view, view == 0 || window, to);
  decoder_->SetVideoDecodeWindow(window, kChannelVideo);
  const uint32_t result = renderer_->SetVideoWindow(window, view, to);
  DrawAgain();
  return result;
}

uint32_t CMPManager::SetDisplayType(long flags) {
  if (!renderer_) return MP_E_NOT_READY;
  if (!(flags & kFilter16) && !IsShowing()) return MP_E_ORDER;
  if (flags < 1 || flags > kFilter16 || (flags & (kSize1 | kSize2)) == (kSize1 | kSize2)) return MP_E_PARAMETER;
  if (flags & kUnsupported) return MP_E_NOT_SUPPORTED;
  uint32_t result = MP_OK;
  const auto set = [&](_MP_VIDEO_EFFECT_ effect, int value) {
    // The codes of several calls are merged bit by bit: anything but MP_OK means that at least one
    // failed, not which one.
    result |= renderer_->SetVideoEffect(effect, value, 0, kChannelVideo);
  };
  const auto keep = [this](long flag, bool on) {
    state_.display_type = on ? state_.display_type | flag : state_.display_type & ~flag;
  };
  if (const long size = flags & (kSize1 | kSize2)) {
    set(MP_EFFECT_PICTURE_SIZE, static_cast<int>(size));
    // Both bits go first, as only one size may be in force. After a failure neither is noted.
    keep(kSize1 | kSize2, false);
    if (result == MP_OK) keep(size, true);
  }
  set(MP_EFFECT_DISPLAY_FILTER, 0);
  for (const long filter : {kFilter8, kFilter16}) {
    const bool on = flags & filter;
    set(filter == kFilter8 ? MP_EFFECT_DISPLAY_FILTER_8 : MP_EFFECT_DISPLAY_FILTER_16, on);
    // result also carries earlier failures, so one at the picture size keeps kFilter8 from being
    // noted, too. Switching kFilter16 off is noted in any case.
    if (result == MP_OK || (filter == kFilter16 && !on)) keep(filter, on);
  }
  DrawAgain();
  return result;
}

uint32_t CMPManager::GetDisplayType(long* flags) {
  if (!IsShowing()) return MP_E_ORDER;
  if (!flags) return MP_E_PARAMETER;
  *flags = state_.display_type;
  return MP_OK;
}

uint32_t CMPManager::GetCurrentFrameInfo(_MP_FRAME_INFO_* info, int channel) {
  if (!IsShowing()) return MP_E_ORDER;
  if (!info) return MP_E_PARAMETER;
  const uint32_t result = renderer_->GetCurrentFrameInfo(info, static_cast<uint32_t>(channel));
  if (result == MP_OK || !state_.is_file) return result;
  // Before the first picture, a file at least tells how large it will be.
  uint32_t width = 0;
  uint32_t height = 0;
  const uint32_t known = source_->GetVideoResolution(&width, &height, static_cast<uint32_t>(channel));
  if (width == 0 || height == 0) {
    width = 352;
    height = 288;
  }
  // One field of an interlaced picture.
  if (width == 704 && (height == 240 || height == 288)) height *= 2;
  // Only the size is filled in. A height of 288 at a width of 704 is told as 576. The result is
  // that of the source's query, so an error can come together with the size assumed above.
  info->width = width;
  info->height = height;
  return known;
}

uint32_t CMPManager::GetStreamAdditionalInfo(uint32_t type, uint8_t* buffer, uint32_t* size, int channel) {
  if (!IsShowing()) return MP_E_ORDER;
  return renderer_->GetStreamAdditionalInfo(type, buffer, size, static_cast<uint32_t>(channel));
}

uint32_t CMPManager::AdjustFrameRate(uint32_t mode) {
  if (!renderer_) return MP_E_NOT_READY;
  FinishStop();
  if (state_.status == MP_STATUS_REVERSE) return MP_E_NOT_SUPPORTED;
  if (state_.status == MP_STATUS_CLOSED) return MP_E_ORDER;
  if (mode > 2) return MP_E_PARAMETER;
  if (state_.decode_engine == 1) return MP_E_NOT_SUPPORTED;
  if (mode == 0) return DisableDoubleFrame();
  // Modes 1 and 2 do the same, and asking again while doubling runs changes nothing.
  if (doubler_) return MP_OK;
  doubler_ = std::make_unique<FrameDoubler>(
      *renderer_, [this] { return state_.status == MP_STATUS_PLAY && state_.play_speed == 1.0f; },
      [this] { decoder_->WakeVideo(); });
  uint32_t result = renderer_->SetMotionFlowType(1);
  if (result == MP_OK && !doubler_->Start()) result = MP_E_NO_MEMORY;
  // Takes back whichever step had succeeded, so a doubler that didn't start is not left in place.
  if (result != MP_OK) DisableDoubleFrame();
  return result;
}

// The renderer takes over what the doubler leaves behind.
uint32_t CMPManager::DisableDoubleFrame() {
  // Callers needn't check whether doubling is on: without a doubler this does nothing and
  // succeeds.
  if (!doubler_) return MP_OK;
  doubler_.reset();
  const uint32_t result = renderer_->SetMotionFlowType(0);
  decoder_->WakeVideo();
  return result;
}
