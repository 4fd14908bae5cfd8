/*
 * Shows decoded YV12 pictures in a window through the rendering library and lets overlays and the
 * application draw on them. DisplayFrameEx takes a picture through halving, turning, the choice of
 * a region and reduction, then uploads it and calls SR_Display. While that call runs, shown_ names
 * the picture, and the library's callback ends up in DisplayCallBack, which draws the overlays and
 * calls the application. InitDisplay has to make the renderer first. The display mutex is held for
 * a whole picture, the settings mutex just long enough to read or change the renderer and the
 * callbacks.
 */
#include "src/WorkModule/Renderer/OpenGLDisplay.h"

#include <algorithm>
#include <new>

#include "common/CallbackMark.h"
#include "common/PictureInfo.h"
#include "image/postproc.h"
#include "image/rotate.h"

namespace {

constexpr int kPixelFormatYv12 = 1;
constexpr int kRenderEngine = 4;
constexpr int kConfigLayer = 0x420;
constexpr uint32_t kLeastRegion = 16;  // pixels
constexpr uint32_t kMostListed = 8;    // rules and events that applications expect

}  // namespace

// Passes the overlay's lines on to the renderer. It holds a reference to the display and lives no
// longer than one DrawOverlays.
class COpenGLDisplay::Canvas final : public OverlayCanvas {
 public:
  explicit Canvas(const COpenGLDisplay& display) : display_(display) {}
  void Line(int from_x, int from_y, int to_x, int to_y, const tagSRColor& color) override {
    const tagSRPointF from{static_cast<float>(from_x), static_cast<float>(from_y)};
    const tagSRPointF to{static_cast<float>(to_x), static_cast<float>(to_y)};
    const tagSRPointF* const ends[] = {&from, &to};
    display_.library_->SR_DrawLines(display_.renderer_, ends, 2, 0, &color, 2);
  }

 private:
  const COpenGLDisplay& display_;
};

// A null window is accepted and changes nothing. With a renderer already there, just the window
// changes. If no renderer can be made, window_ stays set and DisplayFrameEx goes on refusing
// pictures.
uint32_t COpenGLDisplay::InitDisplay(void* window, int) {
  if (!window) return MP_OK;
  std::lock_guard display_lock(display_mutex_);
  window_ = window;
  if (renderer_) {
    // Another player may have shown something there meanwhile.
    library_->SR_SetConfig(renderer_, kConfigOnTop, window);
    return MP_OK;
  }
  const GlyrendLibrary* library = GlyrendLibrary::Get();
  void* renderer = library ? library->SR_CreateHandle() : nullptr;
  if (!renderer) return MP_E_NO_PICTURE;
  library->SR_Init(renderer, kPixelFormatYv12, kRenderEngine, 1);
  // The library takes a pointer to the value, so the atomic is copied first.
  uint32_t layer = layer_;
  library->SR_SetConfig(renderer, kConfigLayer, &layer);
  library->SR_AddSubPort(renderer, window, 0, 0);
  library->SR_SetCallBack(renderer, 0, 0, OpenGLDisplayCallBack, this);
  library->SR_SetVerticalSyncPeriod(renderer, 0, 0);
  // The renderer becomes visible once it is set up completely: SetVideoEffect and the Register
  // functions look at it under this mutex alone. The order is display mutex first, then this one.
  std::lock_guard lock(settings_mutex_);
  library_ = library;
  renderer_ = renderer;
  return MP_OK;
}

// May be called repeatedly. window_ and library_ stay, so a picture that comes afterwards gets as
// far as the check of renderer_ and returns MP_E_ORDER. Overlays stay off until EnableIVS or
// RegisterIVSDrawCB with null, even after a new InitDisplay.
uint32_t COpenGLDisplay::ReleaseDisplay() {
  std::lock_guard display_lock(display_mutex_);
  void* renderer = nullptr;
  {
    std::lock_guard lock(settings_mutex_);
    // Setters that get the mutex after this find null and leave the handle alone that is destroyed
    // below.
    std::swap(renderer, renderer_);
  }
  if (renderer) {
    library_->SR_DelSubPort(renderer, 0);
    library_->SR_DestroyHandle(renderer);
  }
  rotated_.Release();
  halved_.Release();
  reduced_.Release();
  return DisableIVS();
}

// Shows the node's own data; a null node is left for DisplayFrameEx to refuse.
uint32_t COpenGLDisplay::DisplayFrame(DATA_NODE* node, const _MP_RECT_* part) {
  return DisplayFrameEx(node, node ? node->data : nullptr, part);
}

// data may be another picture than the node's own, but size, colours, length and record are taken
// from the node.
uint32_t COpenGLDisplay::DisplayFrameEx(DATA_NODE* node, const uint8_t* data, const _MP_RECT_* part) {
  std::lock_guard display_lock(display_mutex_);
  if (!node || !part) return MP_E_PARAMETER;
  const RENDER_PARA& frame = node->frame;
  Picture picture{data, frame.width, frame.height};
  if (!picture.width || !picture.height) return MP_OK;
  if (!window_ || !library_ || !library_->SR_GetWindowSize(window_, &view_.window_width, &view_.window_height)) {
    // The alarms go on all the same.
    if (node->extra) UpdatePrivateData(node->extra, node->extra_length, frame.time_stamp);
    return MP_E_PARAMETER;
  }
  // YV12 takes one and a half bytes a pixel: 3110400 for 1920 by 1080. The product is in 64 bits
  // so that large sizes don't wrap.
  if (!data || node->data_length < uint64_t{frame.width} * frame.height * 3 / 2) return MP_E_PARAMETER;

  // Halving comes first, which leaves a quarter of the pixels to turn.
  if (picture_size_ >= 2 && !Halve(picture)) return MP_E_NO_MEMORY;
  // Read once, so that picture, region and overlays agree on the angle even if SetRotateAngle is
  // called meanwhile.
  view_.angle = angle_;
  if (view_.angle != kNotRotated && !Rotate(picture, view_.angle)) return MP_E_NO_MEMORY;
  // The size after halving and turning but before reduction. ChooseRegion and the overlays count
  // in these pixels.
  view_.width = picture.width;
  view_.height = picture.height;
  if (!renderer_) return MP_E_ORDER;

  view_.region = ChooseRegion(*part, frame);
  tagSRRectF shown;
  if (!Reduce(picture, &shown)) return MP_E_NO_MEMORY;
  Colours colours = frame.colours;
  library_->SR_SetConfig(renderer_, kConfigColours, &colours);
  // A picture that the library refuses is skipped, and the caller still gets MP_OK.
  if (!library_->SR_UpdateFrameData(renderer_, picture.data, picture.width, picture.height, nullptr) ||
      !library_->SR_SetDisplayRect(renderer_, 0, &shown, nullptr)) {
    return MP_OK;
  }
  // DisplayCallBack does nothing without it, so drawing is confined to the call below.
  shown_ = node;
  library_->SR_Display(renderer_, 0, window_);
  shown_ = nullptr;
  return MP_OK;
}

// A picture that can't be halved is shown as it is.
bool COpenGLDisplay::Halve(Picture& picture) {
  const uint32_t width = picture.width / 2, height = picture.height / 2;
  // False means no memory; a failed halving returns true with picture unchanged.
  if (!halved_.Reserve(uint64_t{width} * height * 3 / 2)) return false;
  if (image_.IMAGE_QuaterYV12(picture.data, halved_.Data(), static_cast<int>(picture.width),
                              static_cast<int>(picture.height)) == MP_OK) {
    picture = {halved_.Data(), width, height};
  }
  return true;
}

// The window takes one sample for each of its pixels. That makes the average of two by two, and leaves colours, which
// are half as many, whole; what goes beyond is averaged before. shown: where the region then lies in the picture.
bool COpenGLDisplay::Reduce(Picture& picture, tagSRRectF* shown) {
  const OverlayView::Region& region = view_.region;
  const auto block = [](uint32_t region_side, uint32_t window_side, uint32_t side) {
    // Two samples per window pixel are enough. A region 3840 wide in a window of 640 needs 1280,
    // so three columns become one; a region of 1280 stays as it is. Blocks are at most half the
    // side, and the inner clamp keeps that limit from falling below 1 for a side of one pixel.
    const uint32_t enough = 2 * std::max(window_side, 1u);
    return std::clamp((region_side + enough - 1) / enough, 1u, std::clamp(side / 2, 1u, kMostReduced));
  };
  const uint32_t columns = block(region.width, view_.window_width, picture.width);
  const uint32_t rows = block(region.height, view_.window_height, picture.height);
  if (columns > 1 || rows > 1) {
    if (!reduced_.Reserve(uint64_t{picture.width / columns} * (picture.height / rows) * 3 / 2)) return false;
    const PictureSize size =
        POSTPROC_ReduceYV12(picture.data, reduced_.Data(), {picture.width, picture.height}, columns, rows);
    picture = {reduced_.Data(), size.width, size.height};
  }
  const auto share = [](uint32_t at, uint32_t samples) { return static_cast<float>(at) / static_cast<float>(samples); };
  // The region is still in pixels before reduction, so the samples are multiplied back: 1280
  // samples of three columns stand for 3840, and a region at x 960 starts at 0.25.
  const uint32_t width = picture.width * columns, height = picture.height * rows;
  *shown = {share(region.y, height), share(region.y + region.height, height), share(region.x, width),
            share(region.x + region.width, width)};
  return true;
}

// Angles 0 and 1 are quarter turns and swap the sides, 2 is a half turn and keeps them. Turning
// only moves samples, so the size in bytes is the same.
bool COpenGLDisplay::Rotate(Picture& picture, uint32_t angle) {
  if (!rotated_.Reserve(uint64_t{picture.width} * picture.height * 3 / 2)) return false;
  VEK_RotateImage(rotated_.Data(), picture.data, static_cast<int>(picture.width), static_cast<int>(picture.height),
                  angle);
  picture.data = rotated_.Data();
  if (angle != 2) std::swap(picture.width, picture.height);
  return true;
}

// part is in pixels of the decoded picture, before it was halved and turned.
OverlayView::Region COpenGLDisplay::ChooseRegion(const _MP_RECT_& part, const RENDER_PARA& frame) const {
  // view_ has the turned size. For a quarter turn, width and height are swapped back to get the
  // picture as it was before turning.
  const bool sideways = view_.angle < 2;
  const uint64_t width = sideways ? view_.height : view_.width;
  const uint64_t height = sideways ? view_.width : view_.height;
  const OverlayView::Region whole{0, 0, view_.width, view_.height};
  if (part.left < 0 || part.top < 0 || part.right <= part.left || part.bottom <= part.top) return whole;
  // From decoded to halved pixels: 400 of 1920 becomes 200 of 960. Limited to 32 bits so that a
  // huge value fails the check below instead of wrapping into range.
  auto scale = [](int64_t value, uint64_t to, uint32_t from) {
    return static_cast<uint32_t>(std::min<uint64_t>(static_cast<uint64_t>(value) * to / from, UINT32_MAX));
  };
  OverlayView::Region region{scale(part.left, width, frame.width), scale(part.top, height, frame.height),
                             scale(int64_t{part.right} - part.left, width, frame.width),
                             scale(int64_t{part.bottom} - part.top, height, frame.height)};
  // Checked after scaling: 30 pixels of a halved picture are 15, below the least, and the whole
  // picture is shown. TurnRegion relies on the fit, or its subtractions would wrap.
  const bool fits = region.width >= kLeastRegion && region.height >= kLeastRegion &&
                    uint64_t{region.x} + region.width <= width && uint64_t{region.y} + region.height <= height;
  if (!fits) return whole;
  TurnRegion(region);
  return region;
}

void COpenGLDisplay::TurnRegion(OverlayView::Region& region) const {
  // A copy, as region is overwritten from these values. For angle 0, a region at 100, 50 of 200 by
  // 100 in a picture of 960 by 540 moves to 50, 660 and becomes 100 by 200.
  const auto [x, y, width, height] = region;
  switch (view_.angle) {
    case 0:
      region = {y, view_.height - x - width, height, width};
      break;
    case 1:
      region = {view_.width - height - y, x, height, width};
      break;
    case 2:
      region = {view_.width - width - x, view_.height - height - y, width, height};
      break;
    default:
      break;
  }
}

void COpenGLDisplay::OpenGLDisplayCallBack(void* user, uint32_t, uint32_t, void* context, uint32_t, uint32_t) {
  if (user) static_cast<COpenGLDisplay*>(user)->DisplayCallBack(context);
}

// Null if the picture brought no record or one that is too short. Not const, because CallIVSDraw
// limits counts in it.
_INTEL_INFO* COpenGLDisplay::ShownRecord() const {
  return shown_ && shown_->extra && shown_->extra_length >= sizeof(_INTEL_INFO)
             ? reinterpret_cast<_INTEL_INFO*>(shown_->extra)
             : nullptr;
}

void COpenGLDisplay::DisplayCallBack(void* context) {
  if (!shown_) return;
  // Own overlays come before the application's callbacks, so what the application draws lies on
  // top. With a context they are left out.
  if (!context) DrawOverlays();

  Callbacks callbacks;
  {
    std::lock_guard lock(settings_mutex_);
    // Copied, then called without the mutex: a callback may register another one, which takes the
    // same mutex and would block forever.
    callbacks = callbacks_;
  }
  CallbackMark mark(CallbackKind::kOther);
  if (callbacks.draw) callbacks.draw(callbacks.draw_user, context, callbacks.draw_user, callbacks.draw_region, 0);
  if (callbacks.ivs_draw) CallIVSDraw(callbacks, context);
}

void COpenGLDisplay::DrawOverlays() {
  Canvas canvas(*this);
  const _INTEL_INFO* record = ShownRecord();
  if (draws_ivs_ && draws_analysis_) {
    // Called without a record too, since remembered rules and lanes are drawn on pictures that
    // bring none.
    overlay_.Draw(record, shown_->frame.time_stamp, view_, canvas);
  } else if (record) {
    overlay_.Update(*record, shown_->frame.time_stamp);  // rules may come but once
  }
  if (draws_ivs_ && draws_motion_ && record && record->sections & ZELVO_HAS_MOTION) {
    overlay_.DrawMotion(record->motion, view_, canvas);
  }
}

void COpenGLDisplay::CallIVSDraw(const Callbacks& callbacks, void* context) {
  _MP_FRAME_INFO_ info = DescribePicture(shown_->frame);
  info.data_length = shown_->data_length;
  if (_INTEL_INFO* record = ShownRecord()) {
    // The limit is written into the node's record itself: 12 rules become 8. info points to that
    // record and is gone when the callback returns.
    if (record->sections & ZELVO_HAS_RULES) record->rules.count = std::min(ZelvoRuleCount(&record->rules), kMostListed);
    if (record->sections & ZELVO_HAS_EVENT_LIST) {
      record->event_list.count = static_cast<uint8_t>(std::min<uint32_t>(record->event_list.count, kMostListed));
    }
    info.sync_kind = 2;
    info.sync_length = shown_->extra_length;
    info.sync_data = record;
  }
  callbacks.ivs_draw(callbacks.ivs_draw_user, context, &info, callbacks.ivs_draw_user, 0, 0);
}

uint32_t COpenGLDisplay::SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value) {
  // Taken even without a renderer, as InitDisplay reads it when it makes one. The return value is
  // MP_E_ORDER then all the same.
  if (effect == MP_EFFECT_DISPLAY_FILTER_16) layer_ = 1;
  std::lock_guard lock(settings_mutex_);
  if (!renderer_) return MP_E_ORDER;
  if (effect == MP_EFFECT_PICTURE_SIZE) picture_size_ = value;
  if (effect == MP_EFFECT_DISPLAY_FILTER_8) library_->SR_SetVerticalSyncPeriod(renderer_, 0, value);
  return MP_OK;
}

void COpenGLDisplay::TellCallback(bool is_set) {
  if (renderer_) library_->SR_SetCallBack(renderer_, 0, is_set, OpenGLDisplayCallBack, this);
}

// Function, user and region change under one lock, so DisplayCallBack copies a matching set.
uint32_t COpenGLDisplay::RegisterDrawCB(MP_DrawCB function, void* user, int region, int) {
  std::lock_guard lock(settings_mutex_);
  TellCallback(function != nullptr);
  callbacks_.draw = function;
  callbacks_.draw_user = user;
  callbacks_.draw_region = region;
  return MP_OK;
}

uint32_t COpenGLDisplay::RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, int, int) {
  std::lock_guard lock(settings_mutex_);
  TellCallback(function != nullptr);
  callbacks_.ivs_draw = function;
  callbacks_.ivs_draw_user = user;
  // An application that draws the results itself replaces the built-in overlays; null brings them
  // back.
  draws_ivs_ = !function;
  return MP_OK;
}

// Takes effect with the next picture. An angle that isn't supported leaves the old one.
uint32_t COpenGLDisplay::SetRotateAngle(uint32_t angle) {
  if (angle > 2 && angle != kNotRotated) return MP_E_NOT_SUPPORTED;
  angle_ = angle;
  return MP_OK;
}

// Bit 1 stands for rules, targets and the like, bit 2 for motion; other bits are ignored. With
// kinds 3 and on 0, both go off.
uint32_t COpenGLDisplay::RenderPrivateData(uint32_t kinds, int on) {
  if (kinds & 1) draws_analysis_ = on != 0;
  if (kinds & 2) draws_motion_ = on != 0;
  return MP_OK;
}

// A switch above those of RenderPrivateData, which keep their values while it is off.
uint32_t COpenGLDisplay::EnableIVS() {
  draws_ivs_ = true;
  return MP_OK;
}
uint32_t COpenGLDisplay::DisableIVS() {
  draws_ivs_ = false;
  return MP_OK;
}

// Remembers the record's rules, lanes and alarms without drawing. It takes no display mutex, as
// the overlay has its own.
uint32_t COpenGLDisplay::UpdatePrivateData(const uint8_t* data, uint32_t length, uint32_t time_stamp) {
  if (!data || length < sizeof(_INTEL_INFO)) return MP_E_ORDER;
  overlay_.Update(*reinterpret_cast<const _INTEL_INFO*>(data), time_stamp);
  return MP_OK;
}

// Read when InitDisplay makes a renderer; one that already exists keeps its layer.
uint32_t COpenGLDisplay::SetOpenGLLayer(uint32_t value) {
  layer_ = value;
  return MP_OK;
}

// Every display is one of this class.
void COpenGLDisplay::CopyAlarms(IDisplay& from) {
  overlay_.CopyAlarms(static_cast<COpenGLDisplay&>(from).overlay_);
}

std::unique_ptr<IDisplay> CreateDisplay(int) {
  return std::unique_ptr<IDisplay>(new (std::nothrow) COpenGLDisplay);
}
