/*
 * Wraps one heap object per handle, holding a device table and an OpenAL player, in flat functions
 * that return result codes. Most calls go through With, which answers a null handle with
 * kSoundNoHandle, keeps a SoundUse for the length of the call and passes the player to a lambda.
 * AR_SetParam has to succeed before AR_Play can, and until AR_Play has run, AR_InputData drops its
 * samples and still returns kSoundOk.
 */
#include "AudioRender/AR_Render.h"

#include <new>

#include "AudioRender/OpenAlRender.h"
#include "AudioRender/SoundDevices.h"

namespace {

struct CAudioManager {
  _SOUNDCARDINFO_ devices[CInitAl::kMost] = {};
  COpenAlRender output;
};

template <typename Function>
uint32_t With(void* handle, Function function) {
  if (!handle) return kSoundNoHandle;
  // Stays locked until function has returned, so the devices can't be closed at exit in the middle
  // of a call.
  const SoundUse use;
  return use ? function(static_cast<CAudioManager*>(handle)->output) : uint32_t{kSoundFailed};
}

}  // namespace

uint32_t AR_GetVersion(char** version) {
  static char text[] = "Audio_1.0.2";
  // The caller's pointer must be non-null on entry; it is then replaced by the address of static
  // storage, which the caller must not free.
  if (!version || !*version) return kSoundParameter;
  *version = text;
  return kSoundOk;
}

uint32_t AR_CreateHandle(void** handle, void* window, uint32_t engine) {
  constexpr uint32_t kWithWindow = 1, kOpenAl = 2, kOpenAlToo = 4;
  // Engine 1 without a window is a parameter error. With a window it ends in kSoundFailed, as does
  // any other number but 2 and 4, because the handle stays null.
  if (!handle || (engine == kWithWindow && !window)) return kSoundParameter;
  *handle = engine == kOpenAl || engine == kOpenAlToo ? new (std::nothrow) CAudioManager : nullptr;
  return *handle ? kSoundOk : kSoundFailed;
}

uint32_t AR_DestroyHandle(void** handle) {
  if (!handle || !*handle) return kSoundNoHandle;
  delete static_cast<CAudioManager*>(*handle);
  *handle = nullptr;
  return kSoundOk;
}

// The caller gets a pointer into the handle's own table: it dies with the handle, and the next
// successful query overwrites what it points to.
uint32_t AR_QueryDevice(void* handle, _SOUNDCARDINFO_** devices, uint32_t* count) {
  if (!handle) return kSoundNoHandle;
  if (!devices || !count) return kSoundParameter;
  *devices = static_cast<CAudioManager*>(handle)->devices;
  const SoundUse use;
  if (!use) return kSoundFailed;
  return CInitAl::InitOpenAl(static_cast<CAudioManager*>(handle)->devices, count);
}

uint32_t AR_SetParam(void* handle, const WAVEFORMATEX_PCM* format, uint32_t device) {
  return With(handle, [&](COpenAlRender& output) { return output.Initialize(format, device); });
}
uint32_t AR_InputData(void* handle, const void* data, uint32_t length) {
  return With(handle, [&](COpenAlRender& output) { return output.InputData(data, length); });
}
uint32_t AR_EmptyBuffer(void* handle) {
  return With(handle, [](COpenAlRender& output) { return output.EmptyBuffer(); });
}
bool AR_IsHeard(void* handle) {
  const SoundUse use;
  return handle && use && static_cast<CAudioManager*>(handle)->output.IsHeard();
}
// 0 covers a null handle, a process that is ending and a silent player alike.
uint32_t AR_GetStock(void* handle) {
  const SoundUse use;
  return handle && use ? static_cast<CAudioManager*>(handle)->output.GetStock() : 0;
}
uint32_t AR_GetBufferDataSize(void* handle, uint32_t* size) {
  // The size is checked only for a real handle, so that a null handle is still reported as
  // kSoundNoHandle.
  if (handle && !size) return kSoundParameter;
  return With(handle, [](COpenAlRender& output) { return output.GetBufferDataSize(); });
}
uint32_t AR_Play(void* handle) {
  return With(handle, [](COpenAlRender& output) { return output.Play(); });
}
uint32_t AR_Stop(void* handle) {
  return With(handle, [](COpenAlRender& output) { return output.Stop(); });
}
uint32_t AR_SetVolume(void* handle, uint16_t volume) {
  return With(handle, [&](COpenAlRender& output) { return output.SetVolume(volume); });
}
uint32_t AR_GetVolume(void* handle, uint16_t* volume) {
  return With(handle, [&](COpenAlRender& output) { return output.GetVolume(volume); });
}
uint32_t AR_AdjustWaveAudio(void* handle, long) {
  return With(handle, [](COpenAlRender&) { return uint32_t{kSoundNotSupported}; });
}
