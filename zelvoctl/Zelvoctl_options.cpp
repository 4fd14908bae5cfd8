// How frames are decoded, shown, corrected and enhanced.

#include <type_traits>

#include "ZelvoPlayer.h"
#include "Zelvoctl.h"
#include "common/Stages.h"
#include "zelvoctl/PortCall.h"

namespace {

// The player's number of a choice, counted from 0.
template <size_t N>
int SetDecodeChoice(int port, const _MP_DECODE_TYPE_ (&types)[N], unsigned int choice) {
  PortCall call(port);
  if (!call) return 0;
  return choice < N ? call.Do(MP_SetDecodeType, types[choice], 0) : call.Result(MP_E_PARAMETER);
}

int SetDisplayRect(const PortCall& call, unsigned int region, const tagZRRect* rect) {
  _MP_RECT_ part{};
  if (rect) part = {rect->left, rect->top, rect->right, rect->bottom};
  return call.Do(MP_SetVideoDisplayRegion, rect ? &part : nullptr, static_cast<int>(region), 0);
}

}  // namespace

int Zelvo_ThrowBFrameNum(int port, unsigned int number) {
  return SetDecodeChoice(port, {kTypePictures, kTypeSkipOneB, kTypeSkipTwoB}, number);
}
int Zelvo_SetDecodeFrameType(int port, unsigned int type) {
  return SetDecodeChoice(
      port, {kTypeAll, kTypeKeyFrames, kTypeNothing, kTypeLayers1, kTypeLayers2, kTypeLayers3, kTypeAllAtAnySpeed},
      type);
}
int Zelvo_SkipErrorData(int port, int on) {
  return PortCall(port).Do(MP_SetSkipType, MP_SKIP_DAMAGED, on);
}
int Zelvo_CheckDiscontinuousFrameNum(int port, int on) {
  return SetDecodeChoice(port, {kTypeGoOnAfterFailure, kTypeKeyAfterFailure}, on != 0);
}

int Zelvo_SetDisplayType(int port, int type) {
  constexpr int kUnkept = 32;
  PortCall call(port);
  if (!call.Do(MP_SetDisplayType, type)) return 0;
  if (type < kUnkept) call.Record().display_type = type;
  return 1;
}

int Zelvo_GetDisplayType(int port) {
  long type = 0;
  return PortCall(port).Do(MP_GetDisplayType, &type) ? static_cast<int>(type) : 0;
}

int Zelvo_SetVideoWindow(int port, unsigned int region, void* window) {
  PortCall call(port);
  if (!call) return 0;
  if (region != 0 || !window) return call.Result(MP_E_PARAMETER);
  return call.Do(MP_SetVideoWindow, window, 0, 0) && SetDisplayRect(call, 0, nullptr);
}

int Zelvo_SetDisplayRegion(int port, unsigned int region, const tagZRRect* rect, void* window, int enable) {
  PortCall call(port);
  if (!call) return 0;
  if (region != 0) {
    const int number = static_cast<int>(region);
    if (!enable) return call.Do(MP_SetVideoWindow, nullptr, number, 0) && SetDisplayRect(call, region, nullptr);
    // The part first, or the window would begin with the whole picture.
    const int done = SetDisplayRect(call, region, rect);
    return (!window || call.Do(MP_SetVideoWindow, window, number, 0)) && done;
  }
  return SetDisplayRect(call, region, rect);
}

int Zelvo_SetRotateAngle(int port, unsigned int region, unsigned int angle) {
  return PortCall(port).Do(MP_SetRotateAngle, region, angle);
}

int Zelvo_SetImageSharpen(int port, unsigned int level) {
  return PortCall(port).Do(MP_SetVideoEffect, MP_EFFECT_SHARPEN, static_cast<int>(level), 0, 0);
}

int Zelvo_SetDisplayEngine(int port, unsigned int engine) {
  PortCall call(port);
  if (!call) return 0;
  if (engine >= 1 && engine <= 3) return call.Do(MP_SetVideoEngine, engine);
  if (engine >= 4 && engine <= 7) return call.Do(MP_SetAudioEngine, engine - 3);
  return call.Result(MP_E_PARAMETER);
}

int Zelvo_RenderPrivateData(int port, unsigned int kind, int on) {
  PortCall call(port);
  if (!call) return 0;
  if (kind < 1 || kind > 3) return call.Result(MP_E_NOT_SUPPORTED);
  return call.Do(MP_RenderPrivateData, static_cast<int>(kind), on);
}

int Zelvo_FEC_Enable(int port) {
  return PortCall(port).Do(MP_FEC_Enable);
}
int Zelvo_FEC_Disable(int port) {
  return PortCall(port).Do(MP_FEC_Disable);
}

int Zelvo_FEC_GetPort(int port, unsigned int* sub_port, tagFECPlaceType place, tagFECCorrectType correction) {
  return PortCall(port).Do(MP_FEC_GetPort, place, correction, reinterpret_cast<int*>(sub_port));
}

int Zelvo_FEC_DelPort(int port, unsigned int sub_port) {
  return PortCall(port).Do(MP_FEC_DelPort, static_cast<int>(sub_port));
}

int Zelvo_FEC_SetParam(int port, unsigned int sub_port, tagFECParam* param) {
  return PortCall(port).Do(MP_FEC_SetParam, static_cast<int>(sub_port), param);
}

int Zelvo_FEC_GetParam(int port, unsigned int sub_port, tagFECParam* param) {
  return PortCall(port).Do(MP_FEC_GetParam, static_cast<int>(sub_port), param);
}

int Zelvo_FEC_SetWnd(int port, unsigned int sub_port, void* window) {
  return PortCall(port).Do(MP_FEC_SetWnd, static_cast<int>(sub_port), window);
}

int Zelvo_FEC_SetCallBack(int port, unsigned int sub_port, ZelvoFECDrawCB function, void* user) {
  static_assert(std::is_same_v<ZelvoFECDrawCB, MP_FECDrawCB>);
  return PortCall(port).Do(MP_FEC_SetCallBack, static_cast<int>(sub_port), function, user);
}

int Zelvo_FEC_GetCurrentPTZPort(int port, float x, float y, unsigned int* sub_port) {
  return PortCall(port).Do(MP_FEC_GetCurrentPTZPort, x, y, sub_port);
}

int Zelvo_FEC_SetCurrentPTZPort(int port, unsigned int sub_port) {
  return PortCall(port).Do(MP_FEC_SetCurrentPTZPort, sub_port);
}

int Zelvo_FEC_SetPTZOutLineShowMode(int port, tagFECShowMode mode) {
  return PortCall(port).Do(MP_FEC_SetPTZOutLineShowMode, mode);
}

int Zelvo_FEC_PTZ2Window(int port, unsigned int sub_port, tagPTZParam point, tagPTZParam from, tagPTZParam to, float* x,
                         float* y) {
  return PortCall(port).Do(MP_FEC_PTZ2Window, sub_port, point, from, to, x, y);
}

int Zelvo_FEC_PTZ2WindowEx(int port, unsigned int sub_port, unsigned int other, tagPTZParam point, tagPTZParam from,
                           tagPTZParam to, float* x, float* y) {
  return PortCall(port).Do(MP_FEC_PTZ2WindowEx, sub_port, other, point, from, to, x, y);
}

int Zelvo_FEC_Scan(int port, unsigned int sub_port, float step, float* x, float* y, tagFECPlaceType place) {
  return PortCall(port).Do(MP_FEC_Scan, sub_port, step, x, y, place);
}

int Zelvo_VIE_SetModuConfig(int port, int modules, int on) {
  return PortCall(port).Do(MP_VIE_SetModuConfig, modules, on);
}

int Zelvo_VIE_GetModuConfig(int port, int* modules) {
  return PortCall(port).Do(MP_VIE_GetModuConfig, modules);
}

int Zelvo_VIE_SetRegion(int port, int region, tagZRRect* rect) {
  _MP_RECT_ part{};
  if (rect) part = {rect->left, rect->top, rect->right, rect->bottom};
  return PortCall(port).Do(MP_VIE_SetRegion, region, rect ? &part : nullptr);
}

int Zelvo_VIE_SetParaConfig(int port, _ZELVO_VIE_DYNPARAM_* param) {
  return PortCall(port).Do(MP_VIE_SetParaConfig, param);
}

int Zelvo_VIE_GetParaConfig(int port, _ZELVO_VIE_DYNPARAM_* param) {
  return PortCall(port).Do(MP_VIE_GetParaConfig, param);
}
