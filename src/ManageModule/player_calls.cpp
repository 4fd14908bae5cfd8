/*
 * Forwards the application's calls to the source, splitter, decoder or renderer, nearly always
 * through Ask, which answers for a stage that doesn't exist. Around that, some methods check
 * ranges or the player's state first, and several that change the picture have it drawn again
 * afterwards. Watermark callbacks go to two stages, while those for additional data and run time
 * information go to a stage chosen by an argument. The stage's own result goes back to the caller.
 */
#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/MPManager.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"

// What the player only hands on to one of its stages.

namespace {

// Exclusive, and 0 is refused too: kinds 1 to 63 pass.
constexpr uint32_t kKinds = 64;  // of analysis data
// Exclusive as well: 1 to 15 pass.
constexpr uint32_t kSubKinds = 16;
// Inclusive, unlike the two above: 32 passes and 33 is refused.
constexpr uint32_t kOverlayKinds = 32;

// Parameters come from the method and Arguments from the call. They are deduced apart, so the two
// lists may differ in type, as with an int channel for a method that takes uint32_t. The pattern
// fits non-const methods only, and an overloaded name would be ambiguous.
template <class Stage, class Result, class... Parameters, class... Arguments>
uint32_t Ask(const std::unique_ptr<Stage>& stage, Result (Stage::*operation)(Parameters...), Arguments... arguments) {
  // The cast makes each conversion explicit, so a channel of -1 reaches a uint32_t parameter as
  // 4294967295. Without a stage nothing is called, and whatever the caller's pointers lead to
  // stays as it was.
  return stage ? (*stage.*operation)(static_cast<Parameters>(arguments)...) : MP_E_NOT_READY;
}

}  // namespace

// The application can't name a channel here: this and the next two always mean the video channel.
uint32_t CMPManager::GetRefValue(uint8_t* data, uint32_t* size) {
  return Ask(source_, &CSource::GetRefValue, data, size, kChannelVideo);
}
uint32_t CMPManager::GetRefValueEx(uint8_t* data, uint32_t* size) {
  return Ask(source_, &CSource::GetRefValueEx, data, size, kChannelVideo);
}
uint32_t CMPManager::SetRefValue(const uint8_t* data, int length) {
  return Ask(source_, &CSource::SetRefValue, data, length, kChannelVideo);
}
uint32_t CMPManager::ResetSourceBufFlag(int channel) {
  // Noted even when there is no source. The next push then counts as one that was held back: if it
  // comes at 20000 ms, StreamOrigin takes pushes to a playing view for a recording until 25000 ms,
  // or longer if something extends that.
  state_.origin.WantsCall();
  return Ask(source_, &CSource::ResetSourceBufFlag, channel);
}
uint32_t CMPManager::ReturnVsubSurfaceFlag(uint32_t flag) {
  return Ask(decoder_, &CDecoder::ReturnVsubSurfaceFlag, flag);
}

uint32_t CMPManager::SetVideoEngine(_VIDEO_ENGINE_ engine) {
  return Ask(renderer_, &CRenderer::SetVideoEngine, engine);
}
uint32_t CMPManager::GetVideoEngine(_VIDEO_ENGINE_* engine) {
  return Ask(renderer_, &CRenderer::GetVideoEngine, engine);
}
uint32_t CMPManager::SetAudioEngine(_AUDIO_ENGINE_ engine) {
  return Ask(renderer_, &CRenderer::SetAudioEngine, engine);
}
uint32_t CMPManager::GetAudioEngine(_AUDIO_ENGINE_* engine) {
  return Ask(renderer_, &CRenderer::GetAudioEngine, engine);
}
uint32_t CMPManager::SetVolume(uint16_t volume) {
  return Ask(renderer_, &CRenderer::SetVolume, volume);
}
// Without a renderer *volume isn't written, so the caller has to look at the result before using
// it.
uint32_t CMPManager::GetVolume(uint16_t* volume) {
  return Ask(renderer_, &CRenderer::GetVolume, volume);
}
uint32_t CMPManager::AdjustWaveAudio(long adjustment) {
  return Ask(renderer_, &CRenderer::AdjustWaveAudio, adjustment);
}

uint32_t CMPManager::SetVideoDisplayRegion(const _MP_RECT_* rect, int region, int channel) {
  // The result is kept first because the redraw has to come after the change. DrawAgain runs even
  // when the renderer refused, and doesn't alter what the caller gets.
  const uint32_t result = Ask(renderer_, &CRenderer::SetDisplayRegion, rect, region, channel);
  DrawAgain();
  return result;
}
uint32_t CMPManager::SetVideoDisplayRegionOnWnd(const _MP_RECT_* rect, int region, int channel) {
  const uint32_t result = Ask(renderer_, &CRenderer::SetDisplayRegionOnWnd, rect, region, channel);
  DrawAgain();
  return result;
}
uint32_t CMPManager::SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value, int region, int channel) {
  const uint32_t result = Ask(renderer_, &CRenderer::SetVideoEffect, effect, value, region, channel);
  DrawAgain();
  return result;
}
uint32_t CMPManager::GetVideoEffect(_MP_VIDEO_EFFECT_ effect, int* value, int region, int channel) {
  // The state is checked before the stage: a player that shows nothing answers MP_E_ORDER, even
  // when it has no renderer either. Setting an effect has no such condition.
  return IsShowing() ? Ask(renderer_, &CRenderer::GetVideoEffect, effect, value, region, channel) : MP_E_ORDER;
}
uint32_t CMPManager::SetRotateAngle(uint32_t region, uint32_t angle) {
  const uint32_t result = Ask(renderer_, &CRenderer::SetRotateAngle, region, angle);
  DrawAgain();
  return result;
}

uint32_t CMPManager::GetPictureData(_MP_PICDATA_INFO_* info, int region, int channel) {
  return Ask(renderer_, &CRenderer::GetPictureData, info, region, channel);
}
uint32_t CMPManager::GetPictureFile(_MP_PICFILE_INFO_* info, int region, int channel) {
  return Ask(renderer_, &CRenderer::GetPictureFile, info, region, channel);
}
uint32_t CMPManager::GetCropPictureData(_MP_PICTURE_ format, int quality, MP_CROP_PIC_INFO* info) {
  return Ask(renderer_, &CRenderer::GetCropPictureData, format, quality, info);
}

uint32_t CMPManager::RenderPrivateData(uint32_t kind, int on) {
  // Checked before the renderer is asked, so a bad kind gives MP_E_PARAMETER with or without one,
  // and causes no redraw.
  if (kind == 0 || kind >= kKinds) return MP_E_PARAMETER;
  const uint32_t result = Ask(renderer_, &CRenderer::RenderPrivateData, kind, on);
  DrawAgain();
  return result;
}
uint32_t CMPManager::RenderPrivateDataEx(uint32_t kind, uint32_t sub_kind, int on) {
  // Both numbers start at 1. Kind 63 with sub-kind 15 is the highest pair that passes; 63 with 16
  // is refused.
  if (kind == 0 || kind >= kKinds || sub_kind == 0 || sub_kind >= kSubKinds) return MP_E_PARAMETER;
  const uint32_t result = Ask(renderer_, &CRenderer::RenderPrivateDataEx, kind, sub_kind, on);
  DrawAgain();
  return result;
}
uint32_t CMPManager::SetOverlayPriInfoFlag(uint32_t kind, int on) {
  // The limit itself is a valid kind here, hence > and not >= as in the two methods above.
  if (kind == 0 || kind > kOverlayKinds) return MP_E_PARAMETER;
  const uint32_t result = Ask(renderer_, &CRenderer::SetOverlayPriInfoFlag, kind, on);
  DrawAgain();
  return result;
}

// Callbacks

uint32_t CMPManager::RegisterFileIndexCB(MP_FileIndexCB function, void* user) {
  // Accepted only while the player is closed, so it has to be registered before a file is opened.
  // The source must exist by then, or Ask answers MP_E_NOT_READY.
  if (state_.status != MP_STATUS_CLOSED) return MP_E_ORDER;
  return Ask(source_, &CSource::RegisterFileIndexCB, function, user);
}
// The two unnamed numbers are accepted but not handed on; the source gets just the threshold, the
// function and its user pointer.
uint32_t CMPManager::RegisterSourceBufCB(uint32_t threshold, MP_SourceBufCB function, void* user, int, int) {
  return Ask(source_, &CSource::RegisterSourceBufCB, threshold, function, user);
}
uint32_t CMPManager::RegisterDecodeCB(MP_DecodeCB function, void* user, int channel) {
  // Only a null function restarts the clock, and it does so before the decoder is told.
  if (!function) RestartClock();
  return Ask(decoder_, &CDecoder::RegisterDecodeCB, function, user, channel);
}
uint32_t CMPManager::RegisterDisplayCB(MP_DisplayCB function, void* user, int region, int channel) {
  return Ask(renderer_, &CRenderer::RegisterDisplayCB, function, user, region, channel);
}
uint32_t CMPManager::RegisterDisplayInnerCB(MP_DisplayInnerCB function, void* user, int region, int channel) {
  return Ask(renderer_, &CRenderer::RegisterDisplayInnerCB, function, user, region, channel);
}
uint32_t CMPManager::RegisterWatermarkCB(MP_WatermarkCB function, void* user, int channel) {
  // Some come with the pictures, others with data of their own.
  Ask(splitter_, &CSplitter::RegisterDecryptCallBack, function, user, channel);
  // The caller learns only the renderer's result. The splitter's is dropped, so a missing splitter
  // doesn't make this fail.
  return Ask(renderer_, &CRenderer::RegisterWatermarkCB, function, user, channel);
}
uint32_t CMPManager::RegisterEncryptTypeCB(uint32_t type, MP_EncryptTypeCB function, void* user, int channel) {
  // Types 0 and 1 pass. Being unsigned, type needs no check for negative values.
  if (type > 1) return MP_E_PARAMETER;
  return Ask(splitter_, &CSplitter::RegisterEncryptTypeCB, type, function, user, channel);
}
uint32_t CMPManager::RegisterDrawCB(MP_DrawCB function, void* user, int region, int channel) {
  return Ask(renderer_, &CRenderer::RegisterDrawCB, function, user, region, channel);
}
uint32_t CMPManager::RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, int region, int channel) {
  return Ask(renderer_, &CRenderer::RegisterIVSDrawCB, function, user, region, channel);
}
uint32_t CMPManager::RegisterVideoDimensionCB(MP_VideoDimensionCB function, void* user, int channel) {
  return Ask(renderer_, &CRenderer::RegisterVideoDimensionCB, function, user, channel);
}
uint32_t CMPManager::RegisterPreRecordCB(MP_PreRecordCB function, void* user, int channel) {
  // Needed because the renderer is used directly below, not through Ask, which would have checked
  // the pointer.
  if (!renderer_) return MP_E_NOT_READY;
  uint32_t start = 0;
  // Pre-recording starts from the last key frame of the video channel, whatever channel the
  // callback is for. As long as the renderer can't give its time stamp, the call comes too early
  // and the splitter isn't asked.
  if (renderer_->GetLastKeyTimeStamp(&start, kChannelVideo) != MP_OK) return MP_E_ORDER;
  return Ask(splitter_, &CSplitter::RegisterPreRecordCB, function, user, channel, start);
}
uint32_t CMPManager::RegisterAdditionDataCB(uint32_t type, MP_AdditionDataCB function, void* user, int channel) {
  // Only this type goes to the renderer. Its method also wants a region, which the caller can't
  // give, so it gets 0; any other type goes to the splitter, which has no regions.
  if (type == kPictureData) {
    return Ask(renderer_, &CRenderer::RegisterAdditionDataCB, type, function, user, 0, channel);
  }
  return Ask(splitter_, &CSplitter::RegisterAdditionDataCB, type, function, user, channel);
}
uint32_t CMPManager::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, int channel) {
  return Ask(decoder_, &CDecoder::RegisterRunTimeInfoCB, function, user, channel);
}
uint32_t CMPManager::RegisterRunTimeInfoCBEx(int stage, MP_RunTimeInfoCB function, void* user, int channel) {
  // The numbers follow the path of the data: 0 source, 1 splitter, 2 decoder, 3 renderer. A
  // negative stage or one from 4 up is a parameter error.
  switch (stage) {
    case 0:
      return Ask(source_, &CSource::RegisterRunTimeInfoCB, function, user, channel);
    case 1:
      return Ask(splitter_, &CSplitter::RegisterRunTimeInfoCB, function, user, channel);
    case 2:
      // Goes through the plain variant, so both ways of registering for the decoder stay the same.
      return RegisterRunTimeInfoCB(function, user, channel);
    case 3:
      return Ask(renderer_, &CRenderer::RegisterRunTimeInfoCB, function, user, channel);
    default:
      return MP_E_PARAMETER;
  }
}

// Fisheye views

uint32_t CMPManager::FEC_Enable() {
  // Switching the fisheye mode on or off asks for no redraw here; of the FEC calls only
  // FEC_SetParam and FEC_SetWnd do.
  return Ask(renderer_, &CRenderer::FEC_Enable);
}
uint32_t CMPManager::FEC_Disable() {
  return Ask(renderer_, &CRenderer::FEC_Disable);
}
uint32_t CMPManager::FEC_SetConfig(uint32_t config) {
  return Ask(renderer_, &CRenderer::FEC_SetConfig, config);
}
uint32_t CMPManager::FEC_GetCurrentPTZPort(float x, float y, uint32_t* sub_port) {
  return Ask(renderer_, &CRenderer::FEC_GetCurrentPTZPort, x, y, sub_port);
}
uint32_t CMPManager::FEC_SetCurrentPTZPort(uint32_t sub_port) {
  return Ask(renderer_, &CRenderer::FEC_SetCurrentPTZPort, sub_port);
}
uint32_t CMPManager::FEC_SetPTZOutLineShowMode(tagFECShowMode mode) {
  return Ask(renderer_, &CRenderer::FEC_SetPTZOutLineShowMode, mode);
}
// The number of the new view comes back through sub_port, and the other FEC calls take it to name
// that view.
uint32_t CMPManager::FEC_GetPort(tagFECPlaceType place, tagFECCorrectType correction, int* sub_port) {
  return Ask(renderer_, &CRenderer::FEC_GetPort, place, correction, sub_port);
}
uint32_t CMPManager::FEC_DelPort(int sub_port) {
  return Ask(renderer_, &CRenderer::FEC_DelPort, sub_port);
}
uint32_t CMPManager::FEC_SetParam(int sub_port, tagFECParam* param) {
  const uint32_t result = Ask(renderer_, &CRenderer::FEC_SetParam, sub_port, param);
  // New parameters change what the view shows, so it is drawn again, after the renderer has them.
  DrawAgain();
  return result;
}
uint32_t CMPManager::FEC_GetParam(int sub_port, tagFECParam* param) {
  return Ask(renderer_, &CRenderer::FEC_GetParam, sub_port, param);
}
uint32_t CMPManager::FEC_SetWnd(int sub_port, void* window) {
  const uint32_t result = Ask(renderer_, &CRenderer::FEC_SetWnd, sub_port, window);
  // Drawn again so that the picture also gets to the window just given, without waiting for
  // another frame.
  DrawAgain();
  return result;
}
uint32_t CMPManager::FEC_SetCallBack(int sub_port, MP_FECDrawCB function, void* user) {
  return Ask(renderer_, &CRenderer::FEC_SetCallBack, sub_port, function, user);
}
uint32_t CMPManager::FEC_Scan(uint32_t sub_port, float step, float* x, float* y, tagFECPlaceType place) {
  return Ask(renderer_, &CRenderer::FEC_Scan, sub_port, step, x, y, place);
}
uint32_t CMPManager::GetFECCaptureData(uint32_t sub_port, uint32_t format, char* path, int quality, int channel) {
  return Ask(renderer_, &CRenderer::GetFECCaptureData, sub_port, format, path, quality, channel);
}

// Image enhancement, render library

uint32_t CMPManager::VIE_SetModuConfig(int modules, int on) {
  // The image enhancement calls are passed on unchecked and without a redraw, so their ranges are
  // the renderer's matter.
  return Ask(renderer_, &CRenderer::VIE_SetModuConfig, modules, on);
}
uint32_t CMPManager::VIE_SetRegion(int region, _MP_RECT_* rect) {
  return Ask(renderer_, &CRenderer::VIE_SetRegion, region, rect);
}
uint32_t CMPManager::VIE_GetModuConfig(int* modules) {
  return Ask(renderer_, &CRenderer::VIE_GetModuConfig, modules);
}
uint32_t CMPManager::VIE_SetParaConfig(_ZELVO_VIE_DYNPARAM_* param) {
  return Ask(renderer_, &CRenderer::VIE_SetParaConfig, param);
}
uint32_t CMPManager::VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_* param) {
  return Ask(renderer_, &CRenderer::VIE_GetParaConfig, param);
}
uint32_t CMPManager::SR_SetConfig(int, void*) {
  // Refused without asking a stage, with the same answer that CSplitter::SR_SetConfig gives.
  return MP_E_NOT_SUPPORTED;
}
uint32_t CMPManager::SR_Rotate(tagZELVOSRTransformParam*) {
  // SR_SetConfig never succeeds, so a call that would build on it is always out of order. The same
  // goes for SR_Capture, which writes nothing to its buffer.
  return MP_E_ORDER;
}
uint32_t CMPManager::SR_Capture(uint32_t, char*) {
  return MP_E_ORDER;
}
