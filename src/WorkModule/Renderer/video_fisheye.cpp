// Fisheye views.
#include "common/CallbackMark.h"
#include "src/WorkModule/Renderer/VideoDisplay.h"

uint32_t CVideoDisplay::FEC_Enable() {
  CMPLock lock(main_mutex_);
  const _VIDEO_ENGINE_ engine = video_engine_;
  const uint32_t layer = opengl_layer_;
  lock.Leave();
  return fisheye_.FEC_Enable(engine, layer);
}

uint32_t CVideoDisplay::FEC_GetCurrentPTZPort(float x, float y, uint32_t* port) {
  return fisheye_.FEC_GetCurrentPTZPort(x, y, port);
}

uint32_t CVideoDisplay::FEC_SetCurrentPTZPort(uint32_t port) {
  return fisheye_.FEC_SetCurrentPTZPort(port);
}

uint32_t CVideoDisplay::FEC_SetPTZOutLineShowMode(tagFECShowMode mode) {
  return fisheye_.FEC_SetPTZOutLineShowMode(mode);
}

uint32_t CVideoDisplay::FEC_Disable() {
  return fisheye_.FEC_Disable();
}

uint32_t CVideoDisplay::FEC_GetPort(tagFECPlaceType place, tagFECCorrectType correction, int* port) {
  return IsHardware() ? uint32_t{kFisheyeOnAlready} : fisheye_.FEC_GetPort(place, correction, port);
}

uint32_t CVideoDisplay::FEC_DelPort(int port) {
  return IsHardware() ? uint32_t{kFisheyeOnAlready} : fisheye_.FEC_DelPort(port);
}

uint32_t CVideoDisplay::FEC_SetParam(int port, tagFECParam* param) {
  return IsHardware() ? uint32_t{kFisheyeOnAlready} : fisheye_.FEC_SetParam(port, param);
}

uint32_t CVideoDisplay::FEC_GetParam(int port, tagFECParam* param) {
  return IsHardware() ? uint32_t{kFisheyeOnAlready} : fisheye_.FEC_GetParam(port, param);
}

uint32_t CVideoDisplay::FEC_SetWnd(int port, void* window) {
  return IsHardware() ? uint32_t{MP_E_ORDER} : fisheye_.FEC_SetWnd(port, window);
}

uint32_t CVideoDisplay::FEC_SetCallBack(int port, MP_FECDrawCB function, void* user) {
  return IsHardware() ? uint32_t{kFisheyeOnAlready} : fisheye_.FEC_SetCallBack(port, function, user);
}

uint32_t CVideoDisplay::FEC_Scan(int port, float step, float* x, float* y, tagFECPlaceType) {
  return IsHardware() ? uint32_t{kFisheyeOnAlready} : fisheye_.FEC_Scan(port, step, x, y);
}

uint32_t CVideoDisplay::GetFECCaptureData(uint32_t port, uint32_t format, char*, int) {
  {
    CMPLock lock(main_mutex_);
    if (!queues_[kMain]) return MP_E_ORDER;
  }
  return fisheye_.GetFECCaptureData(port, format);
}

uint32_t CVideoDisplay::ResetFishEyeHardFlag() {
  return fisheye_.ResetFishEyeHardFlag();
}

void CVideoDisplay::ShowFisheye(const DATA_NODE& node) {
  const CallbackMark mark(CallbackKind::kOther, Player());  // for the draw functions: a view knows no player
  const RENDER_PARA& frame = node.frame;
  if (frame.type == kRenderYv12) fisheye_.Show(node.data, frame.width, frame.height, frame.colours);
}
