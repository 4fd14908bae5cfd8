/*
 * Carries the fisheye calls of the interface over to the player behind a handle and returns the
 * code that comes back through CallPlayer. Two functions do more: they read a view's parameters
 * from the player, have MovePtzPoint turn a drag into a new centre, and store that through the
 * caller's pointers. Nothing is kept here between calls.
 */
#include "src/InterfaceModule/LockHandle.h"
#include "src/InterfaceModule/PtzPoint.h"

namespace {

constexpr tagFECCorrectType kPtz = 0x100;

// One number holds two values: the low byte is the place, the rest the correction. A type of 0x102
// splits into correction 0x100 and place 2.
tagFECCorrectType CorrectionOf(const tagFECParam& param) {
  return param.type & ~0xFFu;
}
tagFECPlaceType PlaceOf(const tagFECParam& param) {
  return param.type & 0xFF;
}

// An empty result becomes a parameter error and leaves x and y as they were. The pointers are not
// checked here, so callers do that first.
unsigned Store(const std::optional<tagPTZParam>& moved, float* x, float* y) {
  if (!moved) return MP_E_PARAMETER;
  *x = moved->x;
  *y = moved->y;
  return MP_OK;
}

}  // namespace

unsigned MP_FEC_Enable(void* handle) {
  return CallPlayer(handle, &CMPManager::FEC_Enable);
}

unsigned MP_FEC_Disable(void* handle) {
  return CallPlayer(handle, &CMPManager::FEC_Disable);
}

unsigned MP_FEC_SetConfig(void* handle, uint32_t config) {
  return CallPlayer(handle, &CMPManager::FEC_SetConfig, config);
}

unsigned MP_FEC_GetCurrentPTZPort(void* handle, float x, float y, uint32_t* sub_port) {
  return CallPlayer(handle, &CMPManager::FEC_GetCurrentPTZPort, x, y, sub_port);
}

unsigned MP_FEC_SetCurrentPTZPort(void* handle, uint32_t sub_port) {
  return CallPlayer(handle, &CMPManager::FEC_SetCurrentPTZPort, sub_port);
}

unsigned MP_FEC_SetPTZOutLineShowMode(void* handle, tagFECShowMode mode) {
  return CallPlayer(handle, &CMPManager::FEC_SetPTZOutLineShowMode, mode);
}

unsigned MP_FEC_GetPort(void* handle, tagFECPlaceType place, tagFECCorrectType correction, int* sub_port) {
  return CallPlayer(handle, &CMPManager::FEC_GetPort, place, correction, sub_port);
}

unsigned MP_FEC_DelPort(void* handle, int sub_port) {
  return CallPlayer(handle, &CMPManager::FEC_DelPort, sub_port);
}

unsigned MP_FEC_SetParam(void* handle, int sub_port, tagFECParam* param) {
  return CallPlayer(handle, &CMPManager::FEC_SetParam, sub_port, param);
}

unsigned MP_FEC_GetParam(void* handle, int sub_port, tagFECParam* param) {
  return CallPlayer(handle, &CMPManager::FEC_GetParam, sub_port, param);
}

unsigned MP_FEC_SetWnd(void* handle, int sub_port, void* window) {
  return CallPlayer(handle, &CMPManager::FEC_SetWnd, sub_port, window);
}

unsigned MP_FEC_SetCallBack(void* handle, int sub_port, MP_FECDrawCB function, void* user) {
  return CallPlayer(handle, &CMPManager::FEC_SetCallBack, sub_port, function, user);
}

unsigned MP_FEC_Scan(void* handle, uint32_t sub_port, float step, float* x, float* y, tagFECPlaceType place) {
  return CallPlayer(handle, &CMPManager::FEC_Scan, sub_port, step, x, y, place);
}

// A null path is refused before the handle is used at all.
unsigned MP_GetFECCaptureData(void* handle, uint32_t sub_port, uint32_t format, char* path, int quality, int channel) {
  return path ? CallPlayer(handle, &CMPManager::GetFECCaptureData, sub_port, format, path, quality, channel)
              : MP_E_PARAMETER;
}

unsigned MP_FEC_PTZ2Window(void* handle, uint32_t sub_port, tagPTZParam point, tagPTZParam from, tagPTZParam to,
                           float* x, float* y) {
  tagFECParam param = {};
  // Any code but zero ends the call, so a failure to read the view is reported ahead of bad
  // arguments.
  if (const unsigned result = MP_FEC_GetParam(handle, static_cast<int>(sub_port), &param)) return result;
  // Only the end of the drag has to lie within the picture; where it began is not checked.
  if (!x || !y || !IsInPicture(to)) return MP_E_PARAMETER;
  // The vertical sense matters only for type 0x101: there a drag down by 0.2 lowers y by 0.1 here,
  // and raises it by 0.1 in MP_FEC_PTZ2WindowEx.
  return Store(MovePtzPoint(param.type, point, PtzDrag(from, to), VerticalDrag::kOpposite), x, y);
}

// The drag was made in the other view, which may hang elsewhere.
unsigned MP_FEC_PTZ2WindowEx(void* handle, uint32_t sub_port, uint32_t other, tagPTZParam point, tagPTZParam from,
                             tagPTZParam to, float* x, float* y) {
  tagFECParam param = {};
  tagFECParam other_param = {};
  if (const unsigned result = MP_FEC_GetParam(handle, static_cast<int>(sub_port), &param)) return result;
  if (const unsigned result = MP_FEC_GetParam(handle, static_cast<int>(other), &other_param)) return result;
  if (!x || !y) return MP_E_PARAMETER;
  PtzDrag drag(from, to);
  // Only a drag from a view of another correction onto a PTZ view is adapted, and only such a drag
  // may end outside the picture.
  if (CorrectionOf(param) == kPtz && CorrectionOf(other_param) != kPtz) {
    if (PlaceOf(other_param) == 3) drag.y = -drag.y;
    // Mirrored and stretched: 0.1 to the right becomes 0.14 to the left.
    if (PlaceOf(other_param) == 2) drag.x *= -1.4;
  } else if (!IsInPicture(to)) {
    return MP_E_PARAMETER;
  }
  return Store(MovePtzPoint(param.type, point, drag, VerticalDrag::kAlong), x, y);
}
