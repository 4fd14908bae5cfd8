// What the renderer stage keeps nothing of: the operations that go straight to the channel's renderer.
#include "src/ManageModule/Renderer.h"

namespace {

// The FEC_ calls hand this to Forward as the fallback result, so a caller can tell it from the
// MP_E_ORDER that most other calls here use. GetFECCaptureData and ResetFishEyeHardFlag keep
// MP_E_ORDER.
constexpr uint32_t kNoFisheye = 0x501;

}  // namespace

// The second argument of Forward is the fallback result and the rest goes to the renderer's
// method. The fallback differs between the calls below and is part of what their callers see, so
// it should not be unified.
uint32_t CRenderer::ClearBuffer(_MP_BUFFER_ kind, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::ClearBuffer, kind);
}

uint32_t CRenderer::GetNodeCount(uint32_t* filled, uint32_t* free, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetNodeCount, filled, free);
}

uint32_t CRenderer::GetNodeCountEx(uint32_t* filled, uint32_t* free, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetNodeCountEx, filled, free);
}

// The result of Forward is dropped, so the caller does not learn whether a frame was thrown away.
void CRenderer::ThrowOneFrameData(uint32_t channel) {
  Forward(channel, MP_OK, &IRenderer::ThrowOneFrameData);
}

// Sound has one fixed channel, which is why no channel is asked for. As with ThrowOneFrameData,
// nothing is reported back.
void CRenderer::ThrowSound(uint32_t ms) {
  Forward(kChannelAudio, MP_OK, &IRenderer::ThrowSound, ms);
}

// The result is an amount and not a status, so the fallback is 0. An error code here would be read
// as a very large stock.
uint32_t CRenderer::GetSoundStock() {
  return Forward(kChannelAudio, 0, &IRenderer::GetSoundStock);
}

uint32_t CRenderer::PushRemainData(uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::PushRemainData);
}

// Falls back to MP_OK, so MP_OK alone does not prove that a renderer took the setting.
uint32_t CRenderer::NotifyUseBacSample(int on) {
  return Forward(kChannelVideo, MP_OK, &IRenderer::NotifyUseBacSample, on);
}

// The list comes back as a shared_ptr, so a queue handed out this way stays alive as long as the
// caller holds it, even if the renderer lets go of its own reference.
uint32_t CRenderer::GetBackUpList(std::shared_ptr<CDataCtrl>* list) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::GetBackUpList, list);
}

uint32_t CRenderer::GetDataList(std::shared_ptr<CDataCtrl>* list) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::GetDataList, list);
}

uint32_t CRenderer::SetMotionFlowType(uint32_t mode) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::SetMotionFlowType, mode);
}

uint32_t CRenderer::RenderData(int value, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::RenderData, value);
}

uint32_t CRenderer::Refresh(int region, uint32_t channel) {
  // The cast folds both bounds into one comparison: -1 becomes 4294967295 and is refused like any
  // value from kDisplayRegions upwards. The renderer therefore sees only 0 to kDisplayRegions - 1.
  if (static_cast<uint32_t>(region) >= kDisplayRegions) return MP_E_PARAMETER;
  return Forward(channel, MP_E_ORDER, &IRenderer::Refresh, region);
}

uint32_t CRenderer::DirectPlay(uint8_t* data, uint32_t length, RENDER_PARA* description, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::DirectPlay, data, length, description);
}

// The renderer's method of this name is called with three arguments here and with none in the
// overload below, so a lambda picks the form where a bare member pointer would not. It captures by
// value, but clock is a pointer, so what is written through it still reaches the caller.
uint32_t CRenderer::GetOneFrameNeedDisplay(uint32_t channel, long long* clock, uint32_t interval, int speed) {
  return Forward(channel, MP_E_ORDER,
                 [=](IRenderer& module) { return module.GetOneFrameNeedDisplay(clock, interval, speed); });
}

// Concerns the video channel only and falls back to MP_OK, where the form with a clock falls back
// to MP_E_ORDER.
uint32_t CRenderer::GetOneFrameNeedDisplay() {
  return Forward(kChannelVideo, MP_OK, [](IRenderer& module) { return module.GetOneFrameNeedDisplay(); });
}

// The fallback is MP_E_PARAMETER here and in SetListDecodeEngine, not MP_E_ORDER as in the
// neighbouring calls. Code that compares results has to expect both.
uint32_t CRenderer::ClearHandNode(uint32_t channel) {
  return Forward(channel, MP_E_PARAMETER, &IRenderer::ClearHandNode);
}

// The interface spells its method ResetModual; the two names mean the same call.
uint32_t CRenderer::ResetModule(uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::ResetModual);
}

uint32_t CRenderer::SetListDecodeEngine(uint32_t engine, uint32_t channel) {
  return Forward(channel, MP_E_PARAMETER, &IRenderer::SetListDecodeEngine, engine);
}

uint32_t CRenderer::GetLastSurface(uint8_t** surface, uint8_t** sub_surface) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::GetLastSurface, surface, sub_surface);
}

uint32_t CRenderer::GetSubVSurface(uint8_t** sub_surface) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::GetSubVSurface, sub_surface);
}

uint32_t CRenderer::GetCurrentFrameInfo(_MP_FRAME_INFO_* info, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetCurrentFrameInfo, info);
}

uint32_t CRenderer::GetCurrentDataFrameInfo(_MP_FRAME_INFO_* info, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetCurrentDataFrameInfo, info);
}

uint32_t CRenderer::GetStreamAdditionalInfo(uint32_t type, uint8_t* buffer, uint32_t* size, uint32_t channel) {
  // The size is refused here when null, before any renderer is looked up, so this error takes
  // precedence over the MP_E_ORDER fallback. The buffer is passed on unexamined.
  if (!size) return MP_E_PARAMETER;
  return Forward(channel, MP_E_ORDER, &IRenderer::GetStreamAdditionalInfo, type, buffer, size);
}

uint32_t CRenderer::GetLastKeyTimeStamp(uint32_t* time_stamp, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetLastKeyTimeStamp, time_stamp);
}

// The result travels through a reference, here and in the next three getters. Forward has to hand
// on the caller's own variable, since a copy would lose the value. Check the returned status
// before using the variable.
uint32_t CRenderer::GetTimeStamp(uint32_t& time_stamp, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetTimeStamp, time_stamp);
}

uint32_t CRenderer::GetArrival(int64_t& time, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetArrival, time);
}

// Maps to GetCurrentPlaySpeed of the renderer, which has a different name from this method.
uint32_t CRenderer::GetCurrentFrameSpeed(float& speed, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetCurrentPlaySpeed, speed);
}

uint32_t CRenderer::GetSystemTime(_MP_SYSTEM_TIME_& time, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetSystemTime, time);
}

uint32_t CRenderer::GetPictureData(_MP_PICDATA_INFO_* info, int region, uint32_t channel) {
  // The same one-comparison range check as in Refresh: negative regions wrap to large numbers and
  // are refused before the renderer is asked.
  if (static_cast<uint32_t>(region) >= kDisplayRegions) return MP_E_PARAMETER;
  return Forward(channel, MP_E_ORDER, &IRenderer::GetPictureData, info, region);
}

uint32_t CRenderer::GetPictureFile(_MP_PICFILE_INFO_* info, int region, uint32_t channel) {
  if (static_cast<uint32_t>(region) >= kDisplayRegions) return MP_E_PARAMETER;
  return Forward(channel, MP_E_ORDER, &IRenderer::GetPictureFile, info, region);
}

// Takes neither a region nor a channel, unlike the two picture calls above: the video channel is
// fixed.
uint32_t CRenderer::GetCropPictureData(_MP_PICTURE_ format, int quality, MP_CROP_PIC_INFO* info) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::GetCropPictureData, format, quality, info);
}

uint32_t CRenderer::RenderPrivateData(uint32_t kind, int on) {
  // EnsureVideo has to come before Forward, which addresses the video channel. Nothing is taken
  // from it here, so the caller learns the outcome only from what Forward returns.
  EnsureVideo();
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::RenderPrivateData, kind, on);
}

uint32_t CRenderer::RenderPrivateDataEx(uint32_t kind, uint32_t sub_kind, int on) {
  EnsureVideo();
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::RenderPrivateDataEx, kind, sub_kind, on);
}

uint32_t CRenderer::SetOverlayPriInfoFlag(uint32_t kind, int on) {
  EnsureVideo();
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::SetOverlayPriInfoFlag, kind, on);
}

// Of the FEC_ calls this is the only one that runs EnsureVideo first. The others go directly to
// Forward and give kNoFisheye as their fallback, so enabling comes first in the order of use.
uint32_t CRenderer::FEC_Enable() {
  EnsureVideo();
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_Enable);
}

uint32_t CRenderer::FEC_Disable() {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_Disable);
}

uint32_t CRenderer::FEC_SetConfig(uint32_t config) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_SetConfig, config);
}

uint32_t CRenderer::FEC_GetCurrentPTZPort(float x, float y, uint32_t* sub_port) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_GetCurrentPTZPort, x, y, sub_port);
}

uint32_t CRenderer::FEC_SetCurrentPTZPort(uint32_t sub_port) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_SetCurrentPTZPort, sub_port);
}

uint32_t CRenderer::FEC_SetPTZOutLineShowMode(tagFECShowMode mode) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_SetPTZOutLineShowMode, mode);
}

uint32_t CRenderer::FEC_GetPort(tagFECPlaceType place, tagFECCorrectType correction, int* sub_port) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_GetPort, place, correction, sub_port);
}

uint32_t CRenderer::FEC_DelPort(int sub_port) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_DelPort, sub_port);
}

uint32_t CRenderer::FEC_SetParam(int sub_port, tagFECParam* param) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_SetParam, sub_port, param);
}

uint32_t CRenderer::FEC_GetParam(int sub_port, tagFECParam* param) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_GetParam, sub_port, param);
}

uint32_t CRenderer::FEC_SetWnd(int sub_port, void* window) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_SetWnd, sub_port, window);
}

// The function and the user pointer are passed on as they are; nothing is kept in this class by
// this call.
uint32_t CRenderer::FEC_SetCallBack(int sub_port, MP_FECDrawCB function, void* user) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_SetCallBack, sub_port, function, user);
}

uint32_t CRenderer::FEC_Scan(int sub_port, float step, float* x, float* y, tagFECPlaceType place) {
  return Forward(kChannelVideo, kNoFisheye, &IRenderer::FEC_Scan, sub_port, step, x, y, place);
}

// Unlike the FEC_ calls it lets the caller choose the channel, and its fallback is MP_E_ORDER, not
// kNoFisheye.
uint32_t CRenderer::GetFECCaptureData(uint32_t sub_port, uint32_t format, char* path, int quality, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::GetFECCaptureData, sub_port, format, path, quality);
}

uint32_t CRenderer::ResetFishEyeHardFlag() {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::ResetFishEyeHardFlag);
}

uint32_t CRenderer::VIE_SetModuConfig(int modules, int on) {
  // Switching modules runs EnsureVideo first; the other VIE_ calls below do not, and give
  // MP_E_ORDER as their fallback.
  EnsureVideo();
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::VIE_SetModuConfig, modules, on);
}

uint32_t CRenderer::VIE_SetRegion(int region, _MP_RECT_* rect) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::VIE_SetRegion, region, rect);
}

uint32_t CRenderer::VIE_GetModuConfig(int* modules) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::VIE_GetModuConfig, modules);
}

uint32_t CRenderer::VIE_SetParaConfig(_ZELVO_VIE_DYNPARAM_* param) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::VIE_SetParaConfig, param);
}

uint32_t CRenderer::VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_* param) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::VIE_GetParaConfig, param);
}

uint32_t CRenderer::SR_Rotate(tagZELVOSRTransformParam* param) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::SR_Rotate, param);
}

uint32_t CRenderer::SR_Capture(uint32_t sub_port, char* path) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::SR_Capture, sub_port, path);
}
