// Play control and position.

#include "ZelvoPlayer.h"
#include "Zelvoctl.h"
#include "common/CallbackMark.h"
#include "zelvoctl/Sound.h"
#include "zelvoctl/SystemTime.h"

namespace {

int ChangeSpeed(int port, int (*next)(int)) {
  PortCall call(port);
  int speed = 0;
  if (!call.Do(MP_GetPlaySpeed, &speed)) return 0;
  int changed = next(speed);
  return changed ? call.Do(MP_SetPlaySpeed, changed) : call.Result(MP_E_ORDER);
}

int SetPosition(int port, _MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  return PortCall(port, Reach::kDecoder).Do(MP_SetPlayPosition, type, position);
}

// -1 when there is none.
int GetPosition(int port, _MP_POS_TYPE_ type) {
  _MP_POS_INFO_ position{};
  return PortCall(port).Do(MP_GetPlayPosition, type, &position) ? static_cast<int>(position.number) : -1;
}

using KeyFrameSearch = decltype(&MP_GetKeyFramePos);

int FindKeyFrame(int port, KeyFrameSearch search, unsigned int value, unsigned int type, FRAME_POS* position) {
  PortCall call(port);
  if (!call) return 0;
  if (!position || (type != ZELVO_BY_FRAME && type != ZELVO_BY_TIME)) return call.Result(MP_E_PARAMETER);
  MP_FRAME_POS found{};
  if (!call.Do(search, type == ZELVO_BY_FRAME ? MP_POS_FRAME : MP_POS_TIME, value, &found, 0)) return 0;
  *position = {static_cast<uint32_t>(found.file_position), static_cast<uint32_t>(found.file_position >> 32),
               found.frame_number, found.time_stamp};
  return 1;
}

}  // namespace

int Zelvo_Play(int port, void* window) {
  PortCall call(port);
  if (!call) return 0;
  CPortPara& record = call.Record();
  if (record.open_mode == kNothingOpen) return call.Result(MP_E_ORDER);
  if (window) record.window = window;
  if (!call.Do(MP_SetVideoWindow, record.no_display ? nullptr : window, 0, 0)) return 0;
  SetSoundHeard(call, !record.no_display);
  if (!call.Do(MP_Play)) return 0;
  bool sound = g_bPlaySound[static_cast<size_t>(port)];
  return call.Do(MP_SetSkipType, MP_SKIP_AUDIO, sound ? 0 : 1);
}

int Zelvo_Stop(int port) {
  // From inside a callback the player only takes note, and no thread is waited for.
  PortCall call(port, InCallback() ? Reach::kPlayer : Reach::kThreads);
  if (!call) return 0;
  EndSound(call);
  return call.Do(MP_Stop);
}

int Zelvo_Pause(int port, unsigned int pause) {
  PortCall call(port);
  if (!call) return 0;
  return pause > 1 ? call.Result(MP_E_PARAMETER) : call.Do(MP_Pause, static_cast<int>(pause));
}

int Zelvo_Fast(int port) {
  return ChangeSpeed(port, GetFastSpeed);
}
int Zelvo_Slow(int port) {
  return ChangeSpeed(port, GetSlowSpeed);
}
int Zelvo_SpeedNormal(int port) {
  return PortCall(port).Do(MP_SetPlaySpeed, 1);
}
int Zelvo_OneByOne(int port) {
  return PortCall(port).Do(MP_FrameForward);
}
int Zelvo_OneByOneBack(int port) {
  return PortCall(port, Reach::kDecoder).Do(MP_FrameBackward);
}
int Zelvo_ReversePlay(int port) {
  return PortCall(port, Reach::kDecoder).Do(MP_BackPlay);
}
int Zelvo_RefreshPlay(int port) {
  return Zelvo_RefreshPlayEx(port, 0);
}

int Zelvo_RefreshPlayEx(int port, unsigned int region) {
  return PortCall(port).Do(MP_RefreshPlay, static_cast<int>(region));
}

int Zelvo_SetDisplayMode(int port, int mode) {
  return PortCall(port).Do(MP_SetDisplayMode, mode);
}
int Zelvo_SyncToAudio(int port, int on) {
  return PortCall(port).Do(MP_SyncToAudio, on);
}

int Zelvo_SetTimerType(int port, unsigned int type) {
  PortCall call(port);
  if (!call) return 0;
  return type == 1 || type == 2 ? call.Do(MP_SetTimerType, type) : call.Result(MP_E_PARAMETER);
}

int Zelvo_GetTimerType(int port, unsigned int* type) {
  PortCall call(port);
  _MP_TIMER_ found = 0;
  if (!call.Do(MP_GetTimerType, &found)) return 0;
  if (!type) return call.Result(MP_E_PARAMETER);
  if (found == 1 || found == 2) *type = found;
  return 1;
}

int Zelvo_SetSycGroup(int port, unsigned int group) {
  return PortCall(port).Do(MP_SetSyncGroup, group);
}

int Zelvo_SetSycStartTime(int port, const ZELVO_SYSTEM_TIME* time) {
  PortCall call(port);
  if (!call) return 0;
  if (!time) return call.Result(MP_E_PARAMETER);
  _MP_SYSTEM_TIME_ start = ToPlayerTime(*time);
  return call.Do(MP_SetSyncStartTime, &start);
}

int Zelvo_SetPlayPos(int port, float position) {
  return SetPosition(port, MP_POS_RATIO, {.ratio = position});
}
int Zelvo_SetPlayedTimeEx(int port, unsigned int time) {
  return SetPosition(port, MP_POS_TIME, {.number = time});
}
int Zelvo_SetCurrentFrameNum(int port, unsigned int frame) {
  return SetPosition(port, MP_POS_FRAME, {.number = frame});
}

float Zelvo_GetPlayPos(int port) {
  _MP_POS_INFO_ position{};
  return PortCall(port).Do(MP_GetPlayPosition, MP_POS_RATIO, &position) ? position.ratio : 0.0f;
}

int Zelvo_GetPlayedTimeEx(int port) {
  return GetPosition(port, MP_POS_TIME);
}

int Zelvo_GetPlayedTime(int port) {
  int ms = GetPosition(port, MP_POS_TIME);
  return ms == -1 ? -1 : static_cast<int>(static_cast<uint32_t>(ms) / 1000);
}

int Zelvo_GetCurrentFrameNum(int port) {
  return GetPosition(port, MP_POS_FRAME);
}

int Zelvo_GetPlayedFrames(int port) {
  int frame = Zelvo_GetCurrentFrameNum(port);
  return frame == -1 ? -1 : frame + 1;
}

int Zelvo_GetKeyFramePos(int port, unsigned int value, unsigned int type, FRAME_POS* position) {
  return FindKeyFrame(port, MP_GetKeyFramePos, value, type, position);
}

int Zelvo_GetNextKeyFramePos(int port, unsigned int value, unsigned int type, FRAME_POS* position) {
  return FindKeyFrame(port, MP_GetNextKeyFramePos, value, type, position);
}

int Zelvo_GetRefValue(int port, unsigned char* buffer, unsigned int* size) {
  return PortCall(port).Do(MP_GetRefValue, buffer, size);
}

int Zelvo_SetRefValue(int port, unsigned char* buffer, unsigned int size) {
  return PortCall(port).Do(MP_SetRefValue, buffer, static_cast<int>(size));
}
