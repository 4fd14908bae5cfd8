// Life of a player, opening, input, play control and position.

#include <new>

#include "common/CallbackMark.h"
#include "src/InterfaceModule/LockHandle.h"

namespace {

constexpr unsigned kVersion = 1u << 24;  // major, minor, revision and build, a byte each

CSafeHandleManager& Players() {
  return CSafeHandleManager::GetInstance();
}

}  // namespace

// The handle is nulled before anything can fail, so the caller finds either a usable handle or
// null. Mode 0 alone sets safe; other modes also skip DoDestroyHandle.
unsigned MP_CreateHandle(void** handle, _THREAD_STATUS_ mode, int port) {
  if (!handle) return MP_E_PARAMETER;
  *handle = nullptr;
  const bool safe = mode == 0;
  if (safe) Players().DoDestroyHandle();
  try {
    const auto node = std::make_shared<HANDLE_NODE>(safe, port);
    // Init comes before Add, so a player that could not start is never listed and goes away with
    // node. Whatever Init reports, the caller gets MP_E_HANDLE.
    if (node->player.Init() != MP_OK) return MP_E_HANDLE;
    Players().Add(node);
    *handle = node->player.GetPlayHandle();
    return MP_OK;
  } catch (const std::bad_alloc&) {
    // Lack of memory is MP_E_HANDLE here, unlike in CLockHandle::Call, which returns
    // MP_E_NO_MEMORY.
    return MP_E_HANDLE;
  }
}

// Two ways: a player with a lock is only handed to PrepareDestroyHandle, which is allowed inside a
// callback too. One without a lock is ended right here.
unsigned MP_DestroyHandle(void* handle) {
  const HandleNode node = Players().Find(handle);
  if (!node) return MP_E_HANDLE;
  if (node->mutex) {
    Players().PrepareDestroyHandle(handle);
    return MP_OK;
  }
  // Ending the player from its own callback could mean waiting for the very thread that makes this
  // call.
  if (InCallback()) return MP_E_ORDER;
  // Off the list first, so that new calls no longer find the player while it ends.
  Players().Remove(handle);
  node->End();
  return MP_OK;
}

unsigned MP_GetSdkVersion(void) {
  return kVersion;
}

// EndPlayer, as opening may have to end threads of what was open before. The path is not checked
// here; the player gets it even when it is null.
unsigned MP_OpenFile(void* handle, const char* path) {
  return EndPlayer(handle, &CMPManager::OpenFile, path);
}

unsigned MP_OpenStream(void* handle, const _MP_STREAM_DATA_* header) {
  // Null is refused before the handle is looked at, so a bad handle together with a null header
  // gives MP_E_PARAMETER. The other functions that test a pointer here do it in the same order.
  return header ? EndPlayer(handle, &CMPManager::OpenStream, header) : MP_E_PARAMETER;
}

unsigned MP_OpenStreamAdvanced(void* handle, int mode, _ZELVO_SESSION_INFO_* session) {
  return session ? EndPlayer(handle, &CMPManager::OpenStreamAdvanced, mode, session) : MP_E_PARAMETER;
}

// Neither argument is looked at, so a bad handle gets the same answer.
unsigned MP_OpenURL(void*, const char*) {
  return MP_E_NOT_SUPPORTED;
}

unsigned MP_InputData(void* handle, const _MP_STREAM_DATA_* data, int channel) {
  return data ? CallPlayer(handle, &CMPManager::InputData, data, channel) : MP_E_PARAMETER;
}

unsigned MP_SetStreamMode(void* handle, const _MP_STREAM_PARA_* para) {
  // The player takes the structure itself, not a pointer, so the null test has to come before the
  // dereference.
  return para ? CallPlayer(handle, &CMPManager::SetStreamMode, *para) : MP_E_PARAMETER;
}

unsigned MP_GetStreamMode(void* handle, _MP_STREAM_PARA_* para) {
  return para ? CallPlayer(handle, &CMPManager::GetStreamMode, para) : MP_E_PARAMETER;
}

unsigned MP_Close(void* handle) {
  return EndPlayer(handle, &CMPManager::Close);
}

// None of the pointers is tested here; they reach the player as they are.
unsigned MP_CompareMediaHeader(void* handle, uint8_t* header, uint32_t length, uint32_t* same) {
  return CallPlayer(handle, &CMPManager::CompareMediaHeader, header, length, same);
}

unsigned MP_Play(void* handle) {
  return CallPlayer(handle, &CMPManager::PlayControl, MP_CONTROL_PLAY);
}

// The same method as MP_Play, but through EndPlayer: the call is counted in the lock's ending
// while it waits and runs, because stopping ends threads that may be inside a callback.
unsigned MP_Stop(void* handle) {
  return EndPlayer(handle, &CMPManager::PlayControl, MP_CONTROL_STOP);
}

unsigned MP_Pause(void* handle, int pause) {
  // Held until the return, so the lock covers PlayControl as well.
  const CLockHandle player(handle);
  if (player.Refusal()) return player.Refusal();
  // Tested after the handle, the other way round than elsewhere: a pause of 2 gives MP_E_PARAMETER
  // only when the player could be entered.
  if (pause != 0 && pause != 1) return MP_E_PARAMETER;
  return player->PlayControl(pause ? MP_CONTROL_PAUSE : MP_CONTROL_RESUME);
}

unsigned MP_SetPlaySpeed(void* handle, int speed) {
  return CallPlayer(handle, &CMPManager::SetPlaySpeed, speed);
}

unsigned MP_GetPlaySpeed(void* handle, int* speed) {
  return speed ? CallPlayer(handle, &CMPManager::GetPlaySpeed, speed) : MP_E_PARAMETER;
}

unsigned MP_FrameForward(void* handle) {
  return CallPlayer(handle, &CMPManager::FrameForward);
}

unsigned MP_FrameBackward(void* handle) {
  return CallPlayer(handle, &CMPManager::FrameBackward);
}

unsigned MP_BackPlay(void* handle) {
  return CallPlayer(handle, &CMPManager::BackPlay);
}

unsigned MP_RefreshPlay(void* handle, int region) {
  return CallPlayer(handle, &CMPManager::Refresh, region);
}

unsigned MP_SetDisplayMode(void* handle, int mode) {
  return CallPlayer(handle, &CMPManager::SetDisplayMode, mode);
}

unsigned MP_SyncToAudio(void* handle, int on) {
  return CallPlayer(handle, &CMPManager::SyncToAudio, on);
}

unsigned MP_SetSyncGroup(void* handle, uint32_t group) {
  return CallPlayer(handle, &CMPManager::SetSyncGroup, group);
}

unsigned MP_SetSyncStartTime(void* handle, _MP_SYSTEM_TIME_* time) {
  return CallPlayer(handle, &CMPManager::SetSyncStartTime, time);
}

unsigned MP_SetPlayPosition(void* handle, _MP_POS_TYPE_ type, _MP_POS_INFO_ position) {
  return CallPlayer(handle, &CMPManager::SetPlayPosition, type, position);
}

unsigned MP_GetPlayPosition(void* handle, _MP_POS_TYPE_ type, _MP_POS_INFO_* position) {
  return position ? CallPlayer(handle, &CMPManager::GetPlayPosition, type, position) : MP_E_PARAMETER;
}

unsigned MP_GetMediaInfo(void* handle, _MP_MEDIA_INFO_* info) {
  return info ? CallPlayer(handle, &CMPManager::GetMediaInfo, info) : MP_E_PARAMETER;
}

unsigned MP_GetCurrentFrameInfo(void* handle, _MP_FRAME_INFO_* info, int channel) {
  return info ? CallPlayer(handle, &CMPManager::GetCurrentFrameInfo, info, channel) : MP_E_PARAMETER;
}

// Unlike in MP_GetPlayPosition, a null position is not caught here but passed on to the player,
// and the same goes for MP_GetNextKeyFramePos.
unsigned MP_GetKeyFramePos(void* handle, _MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, int channel) {
  return CallPlayer(handle, &CMPManager::GetKeyFramePos, type, value, position, channel);
}

unsigned MP_GetNextKeyFramePos(void* handle, _MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, int channel) {
  return CallPlayer(handle, &CMPManager::GetNextKeyFramePos, type, value, position, channel);
}

unsigned MP_GetStreamAdditionalInfo(void* handle, uint32_t type, uint8_t* buffer, uint32_t* size, int channel) {
  return CallPlayer(handle, &CMPManager::GetStreamAdditionalInfo, type, buffer, size, channel);
}

unsigned MP_GetSystemTime(void* handle, _MP_SYSTEM_TIME_* time) {
  if (!time) return MP_E_PARAMETER;
  // The time is taken from the current frame of channel 0. It goes through a local copy, so the
  // caller's structure stays untouched when the player reports an error.
  _MP_FRAME_INFO_ frame = {};
  const uint32_t result = CallPlayer(handle, &CMPManager::GetCurrentFrameInfo, &frame, 0);
  if (result == MP_OK) *time = frame.system_time;
  return result;
}

unsigned MP_CalculateFiletimeByGolbeTime(void* handle, _MP_SYSTEM_TIME_* start, _MP_SYSTEM_TIME_* time) {
  const CLockHandle player(handle);
  // Returns the calculated value, not an error code. A refused call gives 0, so the caller cannot
  // learn the reason.
  return player.Refusal() ? 0 : player->CalculateFiletimeByGolbeTime(start, time);
}

// The index callback calls these, while a call that holds the player's lock may be waiting for it. They need none.

unsigned MP_GetRefValue(void* handle, uint8_t* data, uint32_t* size) {
  // Only size has to be there; data is passed on even when it is null.
  if (!size) return MP_E_PARAMETER;
  // Find alone, without CLockHandle: the call neither waits for the lock nor can be refused with
  // MP_E_ORDER by it.
  const HandleNode node = Players().Find(handle);
  return node ? node->player.GetRefValue(data, size) : MP_E_HANDLE;
}

unsigned MP_GetRefValueEx(void* handle, uint8_t* data, uint32_t* size) {
  if (!size) return MP_E_PARAMETER;
  const HandleNode node = Players().Find(handle);
  return node ? node->player.GetRefValueEx(data, size) : MP_E_HANDLE;
}

unsigned MP_SetRefValue(void* handle, uint8_t* data, int length) {
  // Null data or a length of 0 is refused before the handle is looked up.
  if (!data || length == 0) return MP_E_PARAMETER;
  const HandleNode node = Players().Find(handle);
  return node ? node->player.SetRefValue(data, length) : MP_E_HANDLE;
}
