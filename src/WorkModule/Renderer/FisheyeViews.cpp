/*
 * Shows a fisheye picture as several corrected views, each in its own window, through a render
 * library loaded at run time. FEC_Enable creates one library handle for each group of views,
 * FEC_GetPort opens a view, FEC_SetWnd gives it a window, and Show then feeds every picture to the
 * handles and draws. The mutex guards views, circle and handles, but is left while a view is
 * drawn, as OnDraw takes it and calls the application. Whoever draws holds a shared pointer, so
 * FEC_Disable can't destroy the handles under a drawing.
 */
#include "src/WorkModule/Renderer/FisheyeViews.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "ZR_CrossPlatformLib/ZR_Library.h"
#include "common/CallbackMark.h"

namespace {

// The low byte stays free for the place: FEC_GetParam reports the sum of both, such as 0x100 + 3 =
// 0x103.
constexpr uint32_t kPtz = 0x100, kRound = 0x200, kHalves = 0x300, kWide = 0x400;
constexpr uint32_t kWall = 1;

// Players that show fisheye views now.
std::atomic<int> players = 0;
constexpr int kMostPlayers = 4;

// A failed exchange loads the present count into now, so the limit is tested again and two threads
// can't both take the last place. Each place taken has to be given back with --players.
bool TakePlace() {
  int now = players;
  while (now < kMostPlayers) {
    if (players.compare_exchange_weak(now, now + 1)) return true;
  }
  return false;
}

// Correction 0x200 at place 2 is row 2, column 2, so effect 7. 0 means no correction; it comes
// from a correction of 0, a value out of range, or a round view on a wall.
int ConvertDisplayEffect(uint32_t place, uint32_t correction) {
  // By correction type, then by place.
  constexpr int kEffect[4][3] = {{3, 2, 1}, {0, 7, 5}, {8, 6, 4}, {8, 8, 8}};
  const uint32_t row = correction >> 8;
  return place >= 1 && place <= 3 && row >= 1 && row <= 4 ? kEffect[row - 1][place - 1] : 0;
}

// The handles by what their views show.
enum Group { kMovable, kTwoHalves, kPanorama, kUncorrected, kGroups };
// The effect indexes the table unchecked, so it has to be one that ConvertDisplayEffect gives, 0
// to 8.
Group GroupOf(int effect) {
  constexpr Group kGroup[] = {kUncorrected, kMovable,   kMovable,  kMovable, kTwoHalves,
                              kPanorama,    kTwoHalves, kPanorama, kPanorama};
  return kGroup[effect];
}

// Also false for the zeros of a circle not yet known, and for NaN.
bool IsCircle(float left, float right, float top, float bottom) {
  return left < right && top < bottom;
}

// Turns a point about the centre.
bool Roate(float step, float* x, float* y) {
  const float right = *x - 0.5f, down = *y - 0.5f;
  const float radius = std::hypot(right, down);
  // Next to the centre there is no useful angle, and beyond 0.4 the point is refused. Written so
  // that NaN is refused too; x and y then stay as they were. A quarter turn takes (0.75, 0.5) to
  // (0.5, 0.75).
  if (!(radius >= 0.0001f && radius <= 0.4f)) return false;
  const float angle = std::atan2(down, right) + step;
  *x = radius * std::cos(angle) + 0.5f;
  *y = radius * std::sin(angle) + 0.5f;
  return true;
}

}  // namespace

const FisheyeLibrary* FisheyeLibrary::Get() {
  static FisheyeLibrary library{};
  // Runs once in the process, even with several threads. A failure is remembered as well, so later
  // calls don't try again.
  static const bool loaded = library.Load();
  return loaded ? &library : nullptr;
}

bool FisheyeLibrary::Load() {
  void* library = nullptr;
  if (ZR_LoadLibrary(&library, kRenderLibrary) == 0) return false;
#define FIND(name) ZR_BindFunction(library, #name, name)
  // The first function not found ends the search, and the library then counts as missing, so a
  // caller needn't check single functions.
  return FIND(GR_CreateHandle) && FIND(GR_DestroyHandle) && FIND(GR_Init) && FIND(GR_SetConfig) &&
         FIND(GR_UpdateFrameData) && FIND(GR_AddSubPort) && FIND(GR_AddSubPortEx) && FIND(GR_DelSubPort) &&
         FIND(GR_Display) && FIND(GR_SetDisplayRect) && FIND(GR_SetCallBack) && FIND(GR_FEC_UpDatePTZPosition) &&
         FIND(GR_FEC_UpDateRangeParam) && FIND(GR_FEC_UpDateWideScanAngle) && FIND(GR_FEC_UpDateCircyeParam) &&
         FIND(GR_FEC_UpDatePTZandRangeParam) && FIND(GR_GetRangePoints) && FIND(GR_SetRangePoints) &&
         FIND(GR_GetCurrentPTZPort) && FIND(GR_SetCurrentPTZPort) && FIND(GR_SetPTZOutLineShowMode) &&
         FIND(GR_SetCurrentPTZColor);
#undef FIND
}

FisheyeViews::Handles::~Handles() {
  // Runs when the last holder lets go, which may be a drawing that outlasts FEC_Disable. Null
  // handles are left by an FEC_Enable that failed half way.
  for (void* each : handle) {
    if (each) library.GR_DestroyHandle(each);
  }
}

void* FisheyeViews::Handles::Of(const View& view) const {
  return handle[GroupOf(view.effect)];
}

void FisheyeViews::Handles::Draw(uint32_t port, const View& view) const {
  // Called without the mutex, so the view has to be the caller's own copy.
  library.GR_Display(Of(view), port, view.window, 0, 0);
}

uint32_t FisheyeViews::FEC_Enable(uint32_t engine, uint32_t layer) {
  constexpr int kConfigLayer = 0x420;
  const CMPLock lock(mutex_);
  if (library_) return kFisheyeOnAlready;
  const FisheyeLibrary* const library = load_();
  if (!library) return kFisheyeOff;
  const int mode = engine == 1 || engine == 2 ? 1 : engine == 3 ? 3 : 0;
  const auto handles = std::make_shared<Handles>(*library);
  // Taken before the costly handles are made. A failure below gives the place back, and the shared
  // pointer destroys the handles created so far.
  if (!TakePlace()) return kFisheyeTooManyPlayers;
  for (void*& handle : handles->handle) {
    handle = library->GR_CreateHandle();
    if (!handle || library->GR_Init(handle, 1, mode) == 0) {
      --players;
      return kFisheyeOff;
    }
    if (layer == 1) library->GR_SetConfig(handle, kConfigLayer, &layer);
  }
  // Set after the last step that can fail, so a failed call leaves the fisheye off.
  library_ = library;
  handles_ = handles;
  is_on_ = true;
  return MP_OK;
}

uint32_t FisheyeViews::FEC_Disable() {
  const CMPLock lock(mutex_);
  if (!library_) return kFisheyeOff;
  library_ = nullptr;
  // Lets go of this object's share only; a drawing under way keeps the handles until it is done.
  handles_.reset();
  is_on_ = false;
  --players;
  views_ = {};
  circle_ = {};
  marks_positions_ = false;
  return MP_OK;
}

void* FisheyeViews::HandleOf(const View& view) const {
  // Needs the mutex and the fisheye switched on, as handles_ is null otherwise.
  return handles_->Of(view);
}

// Call it with the mutex held, and use the view only as long. The number is checked before it
// serves as an index, and result is set in each case.
FisheyeViews::View* FisheyeViews::Find(int port, uint32_t* result) {
  *result = MP_OK;
  if (!library_) {
    *result = kFisheyeOff;
  } else if (!IsViewNumber(port)) {
    *result = kFisheyeViewNumber;
  } else if (!views_[static_cast<uint32_t>(port)].open) {
    *result = kFisheyeNotOpen;
  }
  return *result == MP_OK ? &views_[static_cast<uint32_t>(port)] : nullptr;
}

uint32_t FisheyeViews::FEC_GetPort(tagFECPlaceType place, tagFECCorrectType correction, int* port) {
  const CMPLock lock(mutex_);
  if (!port) return kFisheyeNullPointer;
  if (!library_) return kFisheyeOff;
  // The table of effects has no entry for this pair, so it would pass for an uncorrected view.
  if (place == kWall && correction == kRound) return kFisheyeNoSuchView;
  if (place > 3 || correction > kWide || (correction & 0xFF) != 0) return kFisheyeType;
  // Takes the lowest free number from 1 up; 0 is never given out. An open view met on the way has
  // to have the same place.
  uint32_t number = 1;
  for (; number < kViews && views_[number].open; ++number) {
    if (views_[number].place != place) return kFisheyeOtherPlace;
  }
  if (number == kViews) return kFisheyeNoFreeView;

  View view;
  view.open = true;
  view.place = place;
  view.correction = correction;
  view.effect = ConvertDisplayEffect(place, correction);
  // A corrected view begins at the middle of the picture.
  if (view.effect != 0) {
    view.x = view.y = 0.5f;
    view.zoom = 0.005f;
  }
  if (library_->GR_AddSubPort(HandleOf(view), number, view.effect) == 0) return kFisheyeViewNumber;
  // Stored only when the library has accepted the view, so a refusal leaves the number free.
  views_[number] = view;
  *port = static_cast<int>(number);
  return MP_OK;
}

uint32_t FisheyeViews::FEC_DelPort(int port) {
  const CMPLock lock(mutex_);
  uint32_t result;
  View* const view = Find(port, &result);
  if (!view) return result;
  // The others outline a movable view.
  for (void* handle : handles_->handle) {
    // The view is cleared after the loop, because its effect is what leads to its handle.
    if (view->IsPtz() || handle == HandleOf(*view)) library_->GR_DelSubPort(handle, static_cast<uint32_t>(port));
  }
  *view = {};
  return MP_OK;
}

uint32_t FisheyeViews::SetColour(int port, View* view, const uint8_t (&colour)[4]) {
  std::copy_n(colour, 4, view->colour.begin());
  for (void* handle : handles_->handle) {
    // The colour of a movable view is that of its outline on the others, so it goes to the handles
    // of all groups but its own. Another view's colour goes to its own handle alone.
    if (view->IsPtz() ? handle == handles_->handle[kMovable] : handle != HandleOf(*view)) continue;
    if (library_->GR_SetCurrentPTZColor(handle, static_cast<uint32_t>(port), colour) == 0) return kFisheyeFailed;
  }
  return MP_OK;
}

// The update bits say which fields of param count. The parts are applied one after the other, so
// an error in a later one leaves the earlier ones in force.
uint32_t FisheyeViews::UpdateView(int port, View* view, const tagFECParam& param) {
  void* const handle = HandleOf(*view);
  const auto number = static_cast<uint32_t>(port);
  const auto has = [&](uint32_t bit) { return (param.update & bit) != 0; };
  // Checked before anything is changed, so a wrong circle leaves the view as it was.
  if (has(FEC_UPDATE_CIRCLE) && !IsCircle(param.left, param.right, param.top, param.bottom)) return kFisheyeCircle;

  if (has(FEC_UPDATE_PTZ)) {
    if (view->correction != kPtz) return kFisheyeNotForThisView;
    // With both bits set, one call moves and zooms, and the zoom step at the end is passed over.
    const int moved = has(FEC_UPDATE_ZOOM)
                          ? library_->GR_FEC_UpDatePTZandRangeParam(handle, number, param.x, param.y, param.zoom)
                          : library_->GR_FEC_UpDatePTZPosition(handle, number, param.x, param.y);
    if (moved == 0) return kFisheyeFailed;
    view->x = param.x;
    view->y = param.y;
    if (has(FEC_UPDATE_ZOOM)) view->zoom = param.zoom;
  }
  if (has(FEC_UPDATE_CIRCLE)) {
    circle_ = {param.left, param.right, param.top, param.bottom, 0, 0};
    // There is one circle for the picture, not one for each view, so the handles of all groups
    // have to know it.
    for (void* each : handles_->handle) {
      if (library_->GR_FEC_UpDateCircyeParam(each, number, param.left, param.right, param.top, param.bottom) == 0) {
        return kFisheyeCircle;
      }
    }
    // From now on ProcessFishEyeInfo leaves the circle alone, until Reset.
    circle_chosen_ = true;
  }
  if (has(FEC_UPDATE_WIDE_SCAN)) {
    if ((view->correction != kRound && view->correction != kHalves) || view->place == kWall) {
      return kFisheyeNotForThisView;
    }
    if (library_->GR_FEC_UpDateWideScanAngle(handle, number, param.wide_scan_angle) == 0) return kFisheyeFailed;
    view->angle = param.wide_scan_angle;
  }
  if (has(FEC_UPDATE_ZOOM) && !has(FEC_UPDATE_PTZ)) {
    if (view->correction != kPtz) return kFisheyeNotForThisView;
    // The negated form refuses NaN as well.
    if (!(param.zoom >= 0 && param.zoom <= 1) || library_->GR_FEC_UpDateRangeParam(handle, number, param.zoom) == 0) {
      return kFisheyeZoom;
    }
    view->zoom = param.zoom;
  }
  return MP_OK;
}

uint32_t FisheyeViews::FEC_SetParam(int port, const tagFECParam* param) {
  CMPLock lock(mutex_);
  if (!param) return kFisheyeNullPointer;
  uint32_t result;
  View* const view = Find(port, &result);
  if (!view) return result;
  if (param->update & FEC_UPDATE_COLOUR) result = SetColour(port, view, param->colour);
  if (result == MP_OK) result = UpdateView(port, view, *param);
  if (result != MP_OK || !view->window) return result;
  // View and handles are copied under the lock, which is then left: drawing may call OnDraw and
  // through it the application, and either may want the mutex on another thread.
  const View drawn = *view;
  const std::shared_ptr<const Handles> handles = handles_;
  lock.Leave();
  handles->Draw(static_cast<uint32_t>(port), drawn);
  return MP_OK;
}

uint32_t FisheyeViews::FEC_GetParam(int port, tagFECParam* param) {
  const CMPLock lock(mutex_);
  if (!library_) return kFisheyeOff;
  if (!param) return kFisheyeNullPointer;
  uint32_t result;
  const View* const view = Find(port, &result);
  if (!view) return result;
  // The bits name just what this kind of view accepts, as UpdateView refuses a position or a scan
  // angle for the wrong kind.
  uint32_t update = view->correction == kPtz ? FEC_UPDATE_ZOOM | FEC_UPDATE_PTZ : 0;
  // What is given here may be handed back, and no circle is known at first.
  if (IsCircle(circle_.left, circle_.right, circle_.top, circle_.bottom)) update |= FEC_UPDATE_CIRCLE;
  if ((view->correction == kRound || view->correction == kHalves) && view->place != kWall) {
    update |= FEC_UPDATE_WIDE_SCAN;
  }
  // The fourth byte tells whether a colour is reported as set.
  if (view->colour[3] == 0xFF) update |= FEC_UPDATE_COLOUR;
  *param = {update,
            view->correction + view->place,
            view->x,
            view->y,
            circle_.left,
            circle_.right,
            circle_.top,
            circle_.bottom,
            view->zoom,
            view->angle,
            {}};
  std::copy(view->colour.begin(), view->colour.end(), param->colour);
  return MP_OK;
}

uint32_t FisheyeViews::FEC_SetWnd(int port, void* window) {
  const CMPLock lock(mutex_);
  uint32_t result;
  View* const view = Find(port, &result);
  if (!view) return result;
  const auto number = static_cast<uint32_t>(port);
  // Without a window the view stays open and keeps its settings, but Show and FEC_SetParam no
  // longer draw it.
  if (!window) {
    constexpr uint32_t kBlack[] = {0, 0, 0, 255};
    library_->GR_SetDisplayRect(HandleOf(*view), number, kBlack, 0);
  }
  view->window = window;
  library_->GR_AddSubPortEx(HandleOf(*view), window, number, view->effect);
  return MP_OK;
}

uint32_t FisheyeViews::FEC_SetCallBack(int port, MP_FECDrawCB function, void* user) {
  const CMPLock lock(mutex_);
  if (!IsViewNumber(port)) return kFisheyeViewNumber;
  uint32_t result;
  View* const view = Find(port, &result);
  if (!view) return result;
  view->callback = function;
  view->user = user;
  // The library gets OnDraw, and the application's function stays in the view. So a changed
  // function counts from the next drawing, and this object has to live as long as the handles may
  // draw.
  library_->GR_SetCallBack(HandleOf(*view), static_cast<uint32_t>(port), 1, OnDraw, this);
  return MP_OK;
}

uint32_t FisheyeViews::FEC_Scan(int port, float step, float* x, float* y) {
  const CMPLock lock(mutex_);
  if (!x || !y) return kFisheyeNullPointer;
  if (!IsViewNumber(port)) return kFisheyeViewNumber;
  uint32_t result;
  View* const view = Find(port, &result);
  if (!view) return result;
  *x = view->x;
  *y = view->y;
  // The turn starts from the view's position, which isn't changed here: the caller has to set the
  // new one with FEC_SetParam to get further. A point that Roate refuses gives
  // kFisheyeNullPointer.
  if (view->place != kWall) return Roate(step, x, y) ? uint32_t{MP_OK} : kFisheyeNullPointer;

  // To and fro.
  constexpr float kFarLeft = 0.2f, kFarRight = 0.8f;
  // Positions lie around 0 to 1, so a value above 50 means that no scan has begun; it then starts
  // where the view is.
  if (view->scan > 50) view->scan = view->x;
  // The direction changes after a limit is passed, so a scan may overshoot by up to a step. From
  // 0.5 with a step of 0.25 it goes to 0.75 and 1.0, turns, and comes back to 0.75.
  view->scan += view->scan_back ? -step : step;
  if (view->scan > kFarRight) view->scan_back = true;
  if (view->scan < kFarLeft) view->scan_back = false;
  *x = view->scan;
  return MP_OK;
}

uint32_t FisheyeViews::FEC_GetCurrentPTZPort(float x, float y, uint32_t* port) {
  const CMPLock lock(mutex_);
  if (!library_) return kFisheyeOff;
  if (!port) return kFisheyeNullPointer;
  if (!(x >= 0 && x <= 1 && y >= 0 && y <= 1)) return MP_E_PARAMETER;
  bool asked = false;
  for (const View& view : views_) {
    // Only shown views that aren't movable carry outlines, so only they can tell which one lies at
    // the point. If there is none, the answer is kFisheyeNotOpen.
    if (!view.open || !view.window || view.IsPtz()) continue;
    if (library_->GR_GetCurrentPTZPort(HandleOf(view), x, y, port) == 0) return kFisheyeFailed;
    asked = true;
  }
  return asked ? uint32_t{MP_OK} : kFisheyeNotOpen;
}

uint32_t FisheyeViews::FEC_SetCurrentPTZPort(uint32_t port) {
  const CMPLock lock(mutex_);
  if (port == 0 || port >= kViews) return kFisheyeViewNumber;
  uint32_t result;
  const View* const chosen = Find(static_cast<int>(port), &result);
  if (!chosen) return result;
  // Only a movable view can be the current one; the views that outline it are told below.
  if (chosen->correction != kPtz) return kFisheyeViewNumber;
  for (const View& view : views_) {
    if (!view.open || !view.window || view.IsPtz()) continue;
    if (library_->GR_SetCurrentPTZPort(HandleOf(view), port) == 0) return kFisheyeFailed;
  }
  return MP_OK;
}

uint32_t FisheyeViews::FEC_SetPTZOutLineShowMode(tagFECShowMode mode) {
  const CMPLock lock(mutex_);
  if (mode > 2) return MP_E_PARAMETER;
  if (!library_) return kFisheyeOff;
  // Movable views carry no outlines, so their handle is left out.
  for (const Group group : {kUncorrected, kPanorama, kTwoHalves}) {
    if (library_->GR_SetPTZOutLineShowMode(handles_->handle[group], mode) == 0) return kFisheyeFailed;
  }
  // Mode 1 makes Outline send positions and mode 2 the ranges seen. Mode 0 keeps the earlier
  // choice.
  if (mode != 0) marks_positions_ = mode == 1;
  return MP_OK;
}

uint32_t FisheyeViews::GetFECCaptureData(uint32_t port, uint32_t format) {
  const CMPLock lock(mutex_);
  if (port == 0 || port >= kViews) return library_ ? kFisheyeViewNumber : kFisheyeOff;
  uint32_t result;
  const View* const view = Find(static_cast<int>(port), &result);
  if (!view) return result;
  if (view->window && format > 1) return MP_E_PARAMETER;
  // The library that draws takes no snapshots of its views.
  return MP_E_ORDER;
}

uint32_t FisheyeViews::ResetFishEyeHardFlag() {
  constexpr int kHardwareFlag = 1024;
  const CMPLock lock(mutex_);
  if (!library_) return MP_OK;
  for (void* handle : handles_->handle) {
    uint32_t off = 0;
    library_->GR_SetConfig(handle, kHardwareFlag, &off);
  }
  return MP_OK;
}

// While a view is drawn.
void FisheyeViews::OnDraw(void* user, uint32_t port, uint32_t reserved, void* context, uint32_t width,
                          uint32_t height) {
  auto& self = *static_cast<FisheyeViews*>(user);
  MP_FECDrawCB callback;
  void* callback_user;
  {
    // Function and user are copied together, so that they match even if FEC_SetCallBack comes in
    // between. The application is then called without the lock.
    const CMPLock lock(self.mutex_);
    callback = self.views_[port].callback;
    callback_user = self.views_[port].user;
  }
  if (!callback) return;
  const CallbackMark mark(CallbackKind::kOther);
  callback(callback_user, port, reserved, context, width, height);
}

// The movable views, on one that isn't.
void FisheyeViews::Outline(const View& on) {
  // Needs the mutex. Show calls this after drawing the view, so what is set here is seen when the
  // view is drawn next.
  void* const handle = HandleOf(on);
  for (uint32_t port = 1; port < kViews; ++port) {
    const View& movable = views_[port];
    if (!movable.open || !movable.IsPtz()) continue;
    if (marks_positions_) {
      library_->GR_FEC_UpDatePTZPosition(handle, port, movable.x, movable.y);
    } else if (movable.range[0] != 0) {
      library_->GR_SetRangePoints(handle, port, movable.range[0], movable.range[1]);
    }
  }
}

void FisheyeViews::Show(const uint8_t* picture, uint32_t width, uint32_t height, Colours colours) {
  std::shared_ptr<const Handles> handles;
  {
    const CMPLock lock(mutex_);
    const bool has_view = std::any_of(views_.begin(), views_.end(), [](const View& view) { return view.open; });
    // With no view open, the pointer stays null and the picture isn't even passed to the library.
    if (has_view) handles = handles_;
  }
  if (!handles) return;
  // Each handle gets the picture once, and its views are then drawn from it.
  for (void* handle : handles->handle) {
    handles->library.GR_SetConfig(handle, kConfigColours, &colours);
    handles->library.GR_UpdateFrameData(handle, picture, width, height);
  }
  for (uint32_t port = 1; port < kViews; ++port) {
    View view;
    {
      const CMPLock lock(mutex_);
      // Copied afresh for every view, so a window changed during the last drawing counts at once.
      view = views_[port];
    }
    if (!view.open || !view.window) continue;
    handles->Draw(port, view);

    const CMPLock lock(mutex_);
    // The fisheye was switched off, and perhaps on again, while the lock was left. The views then
    // no longer belong to these handles.
    if (handles_ != handles) return;
    View& drawn = views_[port];
    // The view may have been closed during its drawing.
    if (!drawn.open) continue;
    if (drawn.IsPtz()) {
      handles->library.GR_GetRangePoints(handles->Of(drawn), port, &drawn.range[0], &drawn.range[1]);
    } else {
      Outline(drawn);
    }
  }
}

uint32_t FisheyeViews::ProcessFishEyeInfo(const IntelCircle& data) {
  const CMPLock lock(mutex_);
  // A circle chosen by the application goes before one that comes with the stream. A width of 0
  // means that no circle is given, and would be divided by below.
  if (circle_chosen_ || data.width == 0) return MP_OK;
  if (!library_) return kFisheyeOff;
  if (!IsCircle(data.left, data.right, data.top, data.bottom)) return kFisheyeCircle;
  circle_ = data;
  const bool has_panorama = std::any_of(views_.begin(), views_.end(), [](const View& view) {
    // These effects are the two halves and the panoramas, except 8, the wide correction.
    return view.open && view.window && view.effect >= 4 && view.effect <= 7;
  });
  const float across = (data.left + data.right) / 2, down = (data.top + data.bottom) / 2;
  const float above = std::min(down, 1 - down);
  // A panorama goes round the whole circle, so only as much of it counts as the picture holds.
  if (has_panorama && above < (data.bottom - data.top) / 2) {
    // The values are fractions of the picture, so a radius has to be converted from height to
    // width. At 2000 x 1000 with the centre at 0.5, above is 0.5 or 500 lines, and half_width is
    // 1000 * 0.5 / 2000 = 0.25, also 500 pixels.
    const float half_width = static_cast<float>(data.height) * above / static_cast<float>(data.width);
    circle_.left = across - half_width;
    circle_.right = across + half_width;
    // The circle now touches the nearer edge and keeps its centre: 0.4 down gives 0 to 0.8, and
    // 0.6 gives 0.2 to 1.
    circle_.top = down <= 0.5f ? 0 : 2 * down - 1;
    circle_.bottom = down <= 0.5f ? 2 * down : 1;
  }
  uint32_t result = MP_OK;
  // Every number is told, open or not, on every handle. A failure is remembered, but the rest
  // still get the circle.
  for (uint32_t port = 1; port < kViews; ++port) {
    for (void* handle : handles_->handle) {
      if (library_->GR_FEC_UpDateCircyeParam(handle, port, circle_.left, circle_.right, circle_.top, circle_.bottom) ==
          0) {
        result = kFisheyeCircle;
      }
    }
  }
  return result;
}

void FisheyeViews::Reset() {
  const CMPLock lock(mutex_);
  marks_positions_ = false;
  // Lets circles from the stream count again. The present circle and the views stay.
  circle_chosen_ = false;
}
