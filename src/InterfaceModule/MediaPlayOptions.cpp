// Buffers, engines, decoding, display, sound, snapshots, enhancement and the render library.

#include "src/InterfaceModule/LockHandle.h"

// The value is not checked here: it reaches the player's method as it came, and that method's
// answer is the result. The plain setters below work the same way.
unsigned MP_SetVideoEngine(void* handle, _VIDEO_ENGINE_ engine) {
  return CallPlayer(handle, &CMPManager::SetVideoEngine, engine);
}

// Null is refused before the handle is used, so it gives MP_E_PARAMETER whatever the handle is.
// The getters below that test their pointer keep this order.
unsigned MP_GetVideoEngine(void* handle, _VIDEO_ENGINE_* engine) {
  return engine ? CallPlayer(handle, &CMPManager::GetVideoEngine, engine) : MP_E_PARAMETER;
}

unsigned MP_SetAudioEngine(void* handle, _AUDIO_ENGINE_ engine) {
  return CallPlayer(handle, &CMPManager::SetAudioEngine, engine);
}

unsigned MP_GetAudioEngine(void* handle, _AUDIO_ENGINE_* engine) {
  return engine ? CallPlayer(handle, &CMPManager::GetAudioEngine, engine) : MP_E_PARAMETER;
}

unsigned MP_SetTimerType(void* handle, _MP_TIMER_ type) {
  return CallPlayer(handle, &CMPManager::SetTimerType, type);
}

unsigned MP_GetTimerType(void* handle, _MP_TIMER_* type) {
  return type ? CallPlayer(handle, &CMPManager::GetTimerType, type) : MP_E_PARAMETER;
}

// The player's method takes one argument more than callers can give; from here it is 0.
unsigned MP_SetDecodeEngine(void* handle, uint32_t engine) {
  return CallPlayer(handle, &CMPManager::SetDecodeEngine, engine, 0);
}

// The pointer goes on untested, so the answer to null is left to the player's side.
unsigned MP_GetDecodeEngine(void* handle, uint32_t* engine) {
  return CallPlayer(handle, &CMPManager::GetDecodeEngine, engine);
}

// The kind selects which value is meant, and value is read in the light of it; MP_GetBufferValue
// takes the same kind and channel to read it back.
unsigned MP_SetBufferValue(void* handle, _MP_BUFFER_ kind, uint32_t value, int channel) {
  return CallPlayer(handle, &CMPManager::SetBufferValue, kind, value, channel);
}

unsigned MP_GetBufferValue(void* handle, _MP_BUFFER_ kind, uint32_t* value, int channel) {
  return value ? CallPlayer(handle, &CMPManager::GetBufferValue, kind, value, channel) : MP_E_PARAMETER;
}

unsigned MP_ResetBuffer(void* handle, _MP_BUFFER_ kind, int channel) {
  return CallPlayer(handle, &CMPManager::ResetBuffer, kind, channel);
}

unsigned MP_ResetSourceBufFlag(void* handle, int channel) {
  return CallPlayer(handle, &CMPManager::ResetSourceBufFlag, channel);
}

unsigned MP_GetPreBufSize(void* handle, uint32_t* size) {
  return CallPlayer(handle, &CMPManager::GetPreBufSize, size);
}

// The parameter type limits the range to 0 to 65535. A larger integer is cut down at the call,
// before any code here sees it: 65536 arrives as 0.
unsigned MP_SetVolume(void* handle, uint16_t volume) {
  return CallPlayer(handle, &CMPManager::SetVolume, volume);
}

unsigned MP_GetVolume(void* handle, uint16_t* volume) {
  return volume ? CallPlayer(handle, &CMPManager::GetVolume, volume) : MP_E_PARAMETER;
}

// A signed amount, unlike the volume above. The width of long differs between platforms, 32 bits
// on Windows and 64 on 64-bit Linux, so values should fit in 32 bits.
unsigned MP_AdjustWaveAudio(void* handle, long adjustment) {
  return CallPlayer(handle, &CMPManager::AdjustWaveAudio, adjustment);
}

// The last argument is fixed at 1 for calls that come this way; the caller chooses only the type
// and whether it is on.
unsigned MP_SetSkipType(void* handle, _MP_SKIP_TYPE_ type, int on) {
  return CallPlayer(handle, &CMPManager::SetSkipType, type, on, 1);
}

unsigned MP_SetDecodeType(void* handle, _MP_DECODE_TYPE_ type, int channel) {
  return CallPlayer(handle, &CMPManager::SetDecodeType, type, channel);
}

// The player's method is given the key itself and not a pointer, so null has to be caught before
// the dereference.
unsigned MP_SetDecryptKey(void* handle, const _MP_DECRYPT_KEY_* key, int channel) {
  return key ? CallPlayer(handle, &CMPManager::SetDecryptKey, *key, channel) : MP_E_PARAMETER;
}

// Here the pointer itself is passed on, as the key is to be filled in for the caller.
unsigned MP_GetDecryptKey(void* handle, _MP_DECRYPT_KEY_* key, int channel) {
  return key ? CallPlayer(handle, &CMPManager::GetDecryptKey, key, channel) : MP_E_PARAMETER;
}

unsigned MP_SetVideoWindow(void* handle, void* window, int region, int channel) {
  return CallPlayer(handle, &CMPManager::SetVideoWindow, window, region, channel);
}

// The rectangle is passed as a pointer and not dereferenced here, so null reaches the player's
// side, which has to tell what it means.
unsigned MP_SetVideoDisplayRegion(void* handle, const _MP_RECT_* rect, int region, int channel) {
  return CallPlayer(handle, &CMPManager::SetVideoDisplayRegion, rect, region, channel);
}

unsigned MP_SetVideoDisplayRegionOnWnd(void* handle, const _MP_RECT_* rect, int region, int channel) {
  return CallPlayer(handle, &CMPManager::SetVideoDisplayRegionOnWnd, rect, region, channel);
}

unsigned MP_SetVideoEffect(void* handle, _MP_VIDEO_EFFECT_ effect, int value, int region, int channel) {
  return CallPlayer(handle, &CMPManager::SetVideoEffect, effect, value, region, channel);
}

unsigned MP_GetVideoEffect(void* handle, _MP_VIDEO_EFFECT_ effect, int* value, int region, int channel) {
  return value ? CallPlayer(handle, &CMPManager::GetVideoEffect, effect, value, region, channel) : MP_E_PARAMETER;
}

unsigned MP_SetDisplayType(void* handle, long flags) {
  return CallPlayer(handle, &CMPManager::SetDisplayType, flags);
}

unsigned MP_GetDisplayType(void* handle, long* flags) {
  return CallPlayer(handle, &CMPManager::GetDisplayType, flags);
}

// Region comes before angle. Both are of the same type, so the compiler won't notice when a caller
// swaps them.
unsigned MP_SetRotateAngle(void* handle, uint32_t region, uint32_t angle) {
  return CallPlayer(handle, &CMPManager::SetRotateAngle, region, angle);
}

unsigned MP_RenderPrivateData(void* handle, int kind, int on) {
  return CallPlayer(handle, &CMPManager::RenderPrivateData, kind, on);
}

// The finer kind stands between the two arguments that MP_RenderPrivateData has. All three are
// int, so a call changed from one to the other needs its order checked.
unsigned MP_RenderPrivateDataEx(void* handle, int kind, int sub_kind, int on) {
  return CallPlayer(handle, &CMPManager::RenderPrivateDataEx, kind, sub_kind, on);
}

unsigned MP_SetOverlayPriInfoFlag(void* handle, int kind, int on) {
  return CallPlayer(handle, &CMPManager::SetOverlayPriInfoFlag, kind, on);
}

unsigned MP_SetPreRecordFlag(void* handle, int on) {
  return CallPlayer(handle, &CMPManager::SetPreRecordFlag, on);
}

// The method behind this has another name: a search for the exported one doesn't lead to
// AdjustFrameRate.
unsigned MP_MotionFlow(void* handle, uint32_t mode) {
  return CallPlayer(handle, &CMPManager::AdjustFrameRate, mode);
}

unsigned MP_GetCropPictureData(void* handle, _MP_PICTURE_ format, int quality, MP_CROP_PIC_INFO* info) {
  return CallPlayer(handle, &CMPManager::GetCropPictureData, format, quality, info);
}

unsigned MP_VIE_SetModuConfig(void* handle, int modules, int on) {
  return CallPlayer(handle, &CMPManager::VIE_SetModuConfig, modules, on);
}

unsigned MP_VIE_SetRegion(void* handle, int region, _MP_RECT_* rect) {
  return CallPlayer(handle, &CMPManager::VIE_SetRegion, region, rect);
}

unsigned MP_VIE_GetModuConfig(void* handle, int* modules) {
  return CallPlayer(handle, &CMPManager::VIE_GetModuConfig, modules);
}

unsigned MP_VIE_SetParaConfig(void* handle, _ZELVO_VIE_DYNPARAM_* param) {
  return CallPlayer(handle, &CMPManager::VIE_SetParaConfig, param);
}

unsigned MP_VIE_GetParaConfig(void* handle, _ZELVO_VIE_DYNPARAM_* param) {
  return CallPlayer(handle, &CMPManager::VIE_GetParaConfig, param);
}

// The type of value is lost in the void pointer. It has to match what SR_SetConfig expects for
// that kind, and the compiler can't check this.
unsigned MP_SR_SetConfig(void* handle, int kind, void* value) {
  return CallPlayer(handle, &CMPManager::SR_SetConfig, kind, value);
}

unsigned MP_SR_Rotate(void* handle, tagZELVOSRTransformParam* param) {
  return CallPlayer(handle, &CMPManager::SR_Rotate, param);
}

unsigned MP_SR_Capture(void* handle, uint32_t sub_port, char* path) {
  return CallPlayer(handle, &CMPManager::SR_Capture, sub_port, path);
}

unsigned MP_GetPictureData(void* handle, _MP_PICTURE_ format, int depth_or_quality, uint8_t* buffer, uint32_t* size,
                           int region, int channel) {
  // Only size is tested here; a null buffer goes on to the player inside info.
  if (!size) return MP_E_PARAMETER;
  // The structure lives on this stack frame, so its address holds only until the call returns.
  // Buffer and size are still the caller's own pointers, and what is written through them reaches
  // the caller. The cast is needed because braces refuse to narrow an int; a negative number turns
  // into a very large one, -1 into 4294967295.
  _MP_PICDATA_INFO_ info = {format, static_cast<uint32_t>(depth_or_quality), buffer, size};
  return CallPlayer(handle, &CMPManager::GetPictureData, &info, region, channel);
}

unsigned MP_GetPictureFile(void* handle, _MP_PICTURE_ format, int depth_or_quality, const char* path, int region,
                           int channel) {
  // Only the pointer to the path is stored, not the text, so the caller's string must stay valid
  // during the call.
  _MP_PICFILE_INFO_ info = {format, static_cast<uint32_t>(depth_or_quality), path};
  return CallPlayer(handle, &CMPManager::GetPictureFile, &info, region, channel);
}
