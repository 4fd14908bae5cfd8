// Windows, what each of them shows, and the application's functions.
#include "src/WorkModule/Renderer/VideoDisplay.h"

namespace {

// Colour effects are given from 0 to this and kept as fractions of it.
constexpr float kLevels = 128.0f;

// The sides are right minus left and bottom minus top, so 0 to 16 passes and 0 to 15 doesn't.
bool IsRegion(const _MP_RECT_& rect) {
  constexpr int64_t kLeastSide = 16;
  return rect.left >= 0 && rect.top >= 0 && rect.right >= 0 && rect.bottom >= 0 &&
         int64_t{rect.right} - rect.left >= kLeastSide && int64_t{rect.bottom} - rect.top >= kLeastSide;
}

}  // namespace

uint32_t CVideoDisplay::SetVideoWindow(void* window, int region) {
  // A negative region turns into a huge index, so that one comparison refuses it as well.
  const auto index = static_cast<uint32_t>(region);
  if (index >= kWindows) return MP_E_PARAMETER;
  {
    CMPLock lock(main_mutex_);
    // On top it would cover a fisheye view that is shown there, too.
    if (window && windows_[index].display && windows_[index].handle == window && fisheye_.IsOn()) return MP_OK;
    windows_[index].handle = window;
    if (!window) windows_[index].need_display = 0;
    // The first picture from the hardware makes the display of the main window.
    if (decode_engine_ > kHardware || (decode_engine_ == kHardware && index == 0)) return MP_OK;
  }
  // Called once the lock has been given back, and for a null window, too.
  return InitDisplay(index);
}

// A region is given as the picture looks in the window, turned, and kept as it lies in the picture.
_MP_RECT_ CVideoDisplay::Turn(const _MP_RECT_& rect, uint32_t angle) const {
  const auto width = static_cast<int32_t>(last_width_);
  const auto height = static_cast<int32_t>(last_height_);
  // The sides as seen in the window. For angles 0 and 1 they change places in the picture.
  const int32_t w = rect.right - rect.left;
  const int32_t h = rect.bottom - rect.top;
  switch (angle) {
    // In a picture of 1920 x 1080, the region 100, 200, 300, 600 becomes 1320, 100, 1720, 300:
    // what was 200 wide and 400 high lies there 400 wide and 200 high.
    case 0:
      return {width - rect.bottom, rect.left, width - rect.bottom + h, rect.right};
    // Sideways the other way: the same region becomes 200, 780, 600, 980.
    case 1:
      return {rect.top, height - rect.right, rect.bottom, height - rect.right + w};
    // Upside down, the sides stay as they are: 1620, 480, 1820, 880.
    case 2:
      return {width - rect.right, height - rect.bottom, width - rect.right + w, height - rect.bottom + h};
    default:
      return rect;
  }
}

// Compares the sides with the picture as it looks in the window: turned sideways, 1920 x 1080
// admits a width of 1080 and a height of 1920. On failure the former part stays. The caller holds
// main_mutex_.
bool CVideoDisplay::SetPart(Window& window, const _MP_RECT_& rect) {
  const bool sideways = window.angle < 2;
  if (static_cast<uint32_t>(rect.right - rect.left) > (sideways ? last_height_ : last_width_) ||
      static_cast<uint32_t>(rect.bottom - rect.top) > (sideways ? last_width_ : last_height_)) {
    return false;
  }
  window.part = Turn(rect, window.angle);
  return true;
}

uint32_t CVideoDisplay::SetDisplayRegion(const _MP_RECT_* rect, int region) {
  const auto index = static_cast<uint32_t>(region);
  if (index >= kWindows || (rect && !IsRegion(*rect))) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  Window& window = windows_[index];
  // A region that still waits must not replace the one given now.
  window.next_part.reset();
  if (!rect) {
    window.part = {};
    return MP_OK;
  }
  // Before the first picture there are no sides to compare with or to turn by, so the region is
  // kept as it was given.
  if (last_width_ == 0) window.next_part = *rect;
  return SetPart(window, *rect) ? MP_OK : MP_E_PARAMETER;
}

uint32_t CVideoDisplay::SetDisplayRegionOnWnd(const _MP_RECT_* rect, int region) {
  return static_cast<uint32_t>(region) >= kWindows || (rect && !IsRegion(*rect)) ? MP_E_PARAMETER : MP_OK;
}

uint32_t CVideoDisplay::SetRotateAngle(uint32_t region, uint32_t angle) {
  // Turn has cases for 0 to 2 and leaves a region as it is for kNoAngle.
  if (region >= kWindows || (angle > 2 && angle != kNoAngle)) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  Window& window = windows_[region];
  // Kept even without a display, since SetPart goes by it.
  window.angle = angle;
  return window.display ? window.display->SetRotateAngle(angle) : MP_OK;
}

uint32_t CVideoDisplay::SR_Rotate(tagZELVOSRTransformParam* transform) {
  CMPLock lock(main_mutex_);
  return windows_[0].display ? windows_[0].display->SR_RotateEx(transform) : MP_E_ORDER;
}

uint32_t CVideoDisplay::SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value, int region) {
  const auto index = static_cast<uint32_t>(region);
  if (index >= kWindows) return MP_E_PARAMETER;
  constexpr int kMostSharpen = 6;
  // Values from 0 to 128 become 0 to 1, so 96 gives 0.75. Anything else sets the effect back to
  // neutral.
  const float level = value >= 0 && value <= kLevels ? static_cast<float>(value) / kLevels : Look::kNeutral;
  CMPLock lock(main_mutex_);
  Window& window = windows_[index];
  switch (effect) {
    case MP_EFFECT_BRIGHTNESS:
      window.look.brightness = level;
      return MP_OK;
    case MP_EFFECT_SATURATION:
      window.look.saturation = level;
      return MP_OK;
    case MP_EFFECT_CONTRAST:
      window.look.contrast = level;
      return MP_OK;
    case MP_EFFECT_HUE:
      window.look.hue = level;
      return MP_OK;
    case MP_EFFECT_SHARPEN:
      // Adjust takes 0 for no sharpening, which is also what a value outside of 0 to 6 gives.
      window.look.sharpen = value >= 0 && value <= kMostSharpen ? static_cast<uint32_t>(value) : 0;
      return MP_OK;
    // These two go straight to the display and fail without one. What is kept in the look can be
    // set beforehand.
    case MP_EFFECT_PICTURE_SIZE:
    case MP_EFFECT_DISPLAY_FILTER_8:
      return window.display ? window.display->SetVideoEffect(effect, value) : MP_E_ORDER;
    case MP_EFFECT_DISPLAY_FILTER:
      // Adjust asks only whether this is zero.
      window.look.full_range = static_cast<uint32_t>(value);
      return MP_OK;
    case MP_EFFECT_DISPLAY_FILTER_16:
      // Set for the whole object: neither the value nor, once checked, the region matters.
      opengl_layer_ = 1;
      return MP_OK;
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

uint32_t CVideoDisplay::GetVideoEffect(_MP_VIDEO_EFFECT_ effect, int* value, int region) {
  const auto index = static_cast<uint32_t>(region);
  if (index >= kWindows) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  // A missing display gives MP_E_PARAMETER here, where the setter may answer MP_E_ORDER.
  return windows_[index].display ? windows_[index].display->GetVideoEffect(effect, value) : MP_E_PARAMETER;
}

uint32_t CVideoDisplay::RegisterDisplayCB(MP_DisplayCB function, void* user, int region) {
  if (static_cast<uint32_t>(region) >= kWindows) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  // The function and its user pointer change under one lock, so that whoever holds it finds a
  // matching pair.
  windows_[static_cast<uint32_t>(region)].callback.display = {function, user};
  return MP_OK;
}

uint32_t CVideoDisplay::RegisterDisplayInnerCB(MP_DisplayInnerCB function, void* user, int region) {
  if (static_cast<uint32_t>(region) >= kWindows) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  Window& window = windows_[static_cast<uint32_t>(region)];
  window.callback.display_inner = {function, user};
  // Whoever gets the analysis data with the picture draws it himself.
  if (window.display && function) window.display->DisableIVS();
  if (window.display && !function) window.display->EnableIVS();
  return MP_OK;
}

uint32_t CVideoDisplay::RegisterDrawCB(MP_DrawCB function, void* user, int region, int channel) {
  if (static_cast<uint32_t>(region) >= kWindows) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  Window& window = windows_[static_cast<uint32_t>(region)];
  // Kept in the window whether or not it has a display. One that exists is told at once.
  window.callback.draw = {function, user, channel};
  if (window.display) window.display->RegisterDrawCB(function, user, region, channel);
  return MP_OK;
}

uint32_t CVideoDisplay::RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, int region, int channel) {
  if (static_cast<uint32_t>(region) >= kWindows) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  Window& window = windows_[static_cast<uint32_t>(region)];
  window.callback.ivs_draw = {function, user, channel};
  if (window.display) window.display->RegisterIVSDrawCB(function, user, region, channel);
  return MP_OK;
}

// This callback and those below belong to the whole object and not to a window, so there is no
// region to check.
uint32_t CVideoDisplay::RegisterWatermarkCB(MP_WatermarkCB function, void* user) {
  CMPLock lock(main_mutex_);
  watermark_ = {function, user};
  return MP_OK;
}

uint32_t CVideoDisplay::RegisterInnerFrameRateCB(InnerFrameRateCB function, void* user, int channel) {
  CMPLock lock(main_mutex_);
  frame_rate_ = {function, user, channel};
  return MP_OK;
}

uint32_t CVideoDisplay::RegisterVideoDimensionCB(MP_VideoDimensionCB function, void* user, int channel) {
  CMPLock lock(main_mutex_);
  dimension_ = {function, user, channel};
  return MP_OK;
}

uint32_t CVideoDisplay::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) {
  CMPLock lock(main_mutex_);
  run_time_info_ = {function, user};
  return MP_OK;
}
