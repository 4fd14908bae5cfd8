/*
 * Sets up and tears down what a video channel needs to show pictures: its queues, and a display
 * for each of up to four windows. Queues are made on demand and then kept. A display is made in
 * InitDisplay and gets its settings from PrepareDisplay, since the window entry remembers what was
 * set while there was no display. Where both locks are needed, the render lock comes before the
 * main lock. Displays are initialised and released outside the main lock, because that can wait
 * for a picture being drawn.
 */
#include "src/WorkModule/Renderer/VideoDisplay.h"

#include <algorithm>
#include <new>
#include <utility>

#include "common/CallbackMark.h"

namespace {

constexpr _VIDEO_ENGINE_ kOpenGL = 3;

constexpr uint32_t kPrivateRecords = 30;
constexpr uint32_t kBackUpPictures = 3;

// Reverse play collects whole groups of pictures, as far as memory allows.
uint32_t ReversePictures(uint32_t picture_size) {
  constexpr uint32_t kCif = 352 * 288 * 3 / 2;
  constexpr uint32_t kMegapixel = 1280 * 960 * 3 / 2;
  // Sizes are bytes at one and a half per pixel. A picture of 704 x 576 has 608256, between the
  // limits of 152064 and 1843200, so 100 are kept; one of exactly 1280 x 960 already gets 25.
  if (picture_size <= kCif) return 400;
  return picture_size < kMegapixel ? 100 : 25;
}

}  // namespace

CVideoDisplay::CVideoDisplay(IRendererStage* stage, void* window, int port, DisplayFactory make_display)
    : stage_(stage), port_(port), make_display_(make_display) {
  windows_[0].handle = window;
}

CVideoDisplay::~CVideoDisplay() = default;

uint32_t CVideoDisplay::CreateQueue(VIDEO_DATA_TYPE kind, uint32_t frame_size) try {
  // A queue that exists is kept as it is, whatever frame size or buffer value is asked for now.
  if (queues_[kind]) return MP_OK;
  uint32_t count = buffer_value_;
  if (kind == kPrivate) count = kPrivateRecords;
  if (kind == kReverse) count = ReversePictures(frame_size);
  if (kind == kBackUp) count = kBackUpPictures;
  const auto queue = std::make_shared<CDataCtrl>(count, frame_size, kind == kReverse ? 1 : 0, decode_engine_, kind);
  // The queue is stored only once Init has succeeded, so after a failure the slot stays empty and
  // a later call can try again.
  if (queue->Init() != MP_OK) return MP_E_NO_MEMORY;
  queues_[kind] = queue;
  return MP_OK;
} catch (const std::bad_alloc&) {
  return MP_E_NO_MEMORY;
}

// Stops at the first queue that fails. Those made before it stay and are found again by the next
// call.
uint32_t CVideoDisplay::InitProcessList(uint32_t frame_size) {
  uint32_t result = CreateQueue(kMain, frame_size);
  if (result == MP_OK && reverse_.on) result = CreateQueue(kReverse, frame_size);
  if (result == MP_OK && motion_flow_ != 0) result = CreateQueue(kBackUp, frame_size);
  return result;
}

// Makes the display of a window, or gives it the window set last.
uint32_t CVideoDisplay::InitDisplay(uint32_t region) {
  if (region >= kWindows) return MP_E_PARAMETER;
  Window& window = windows_[region];
  uint32_t result = MP_OK;
  // Repeats until the display and handle that were initialised are still those of the window when
  // the main lock is taken again.
  for (bool changed = true; changed && result == MP_OK;) {
    std::shared_ptr<IDisplay> display;
    void* handle = nullptr;
    int engine = 0;
    {
      CMPLock lock(main_mutex_);
      // The engine matters only when a display has to be made; an existing one just gets its
      // window again.
      if (!window.display && video_engine_ != kOpenGL) return MP_E_NOT_SUPPORTED;
      if (!window.display) window.display = make_display_(port_);
      display = window.display;
      handle = window.handle;
      engine = static_cast<int>(video_engine_);
      if (display) {
        display->SetOpenGLLayer(opengl_layer_);
        display->SetDecodeEngine(decode_engine_);
      }
    }
    // Not under the main lock: it may wait for a picture that is being drawn.
    result = display ? display->InitDisplay(handle, engine) : MP_E_NO_MEMORY;
    CMPLock lock(main_mutex_);
    // Another thread may have set another window meanwhile.
    changed = display != window.display || handle != window.handle;
    // Still under the lock that confirmed the display, so no setting guarded by it can change
    // between the check and the handing over.
    if (result == MP_OK && !changed) PrepareDisplay(region, *display);
  }
  if (result != MP_OK) ReportNoMemory();
  return result;
}

// Gives a display all that was set before it was made.
void CVideoDisplay::PrepareDisplay(uint32_t region, IDisplay& display) {
  const Window& window = windows_[region];
  const WindowCallbacks& callback = window.callback;
  const int index = static_cast<int>(region);
  // Rules and lanes may have been sent only once, before this display existed, so they have to
  // come from the displays of the other windows.
  for (const Window& other : windows_) {
    if (other.display && other.display.get() != &display) display.CopyAlarms(*other.display);
  }
  display.SetRotateAngle(window.angle);
  if (callback.draw.function) {
    display.RegisterDrawCB(callback.draw.function, callback.draw.user, index, callback.draw.argument);
  }
  if (callback.ivs_draw.function) {
    display.RegisterIVSDrawCB(callback.ivs_draw.function, callback.ivs_draw.user, index, callback.ivs_draw.argument);
  }
  // An application that registered either of these callbacks gets the display's own IVS turned
  // off.
  if (callback.display_inner.function || callback.ivs_draw.function) {
    display.DisableIVS();
  } else {
    display.EnableIVS();
  }
  // Each bit is passed on as on or off. With the initial kinds of 3, 1 and 2 are on while 8 and 32
  // are off; the initial 15 turns on all four sub-kinds of 16, and 0 none of 32.
  for (const uint32_t kind : {1, 2, 8, 32}) display.RenderPrivateData(kind, (overlay_.kinds & kind) != 0);
  for (const uint32_t kind : {1, 2, 4, 8}) display.RenderPrivateDataEx(16, kind, (overlay_.sub_kinds16 & kind) != 0);
  for (const uint32_t kind : {1, 2, 4}) display.RenderPrivateDataEx(32, kind, (overlay_.sub_kinds32 & kind) != 0);
}

void CVideoDisplay::ReportNoMemory() {
  // Copied under the main lock and called after it is released, so the application's code doesn't
  // run under the lock taken here.
  const auto callback = Get(run_time_info_);
  if (!callback.function) return;
  const MP_RUNTIME_INFO info = {3, 1, 0, 0, 4};
  CallbackMark mark(CallbackKind::kOther, Player());
  callback.function(Player(), &info, callback.user, 0);
}

uint32_t CVideoDisplay::ResetModual() {
  CMPLock render(render_mutex_);
  // Holds the displays beyond the main lock, so that they can be released below without it.
  std::array<std::shared_ptr<IDisplay>, kWindows> displays;
  {
    CMPLock lock(main_mutex_);
    // The queues are emptied but not freed, so CreateQueue finds them again.
    for (const VIDEO_DATA_TYPE kind : {kMain, kPrivate, kReverse}) {
      if (!queues_[kind]) continue;
      queues_[kind]->ClearBufferList();
      queues_[kind]->ClearHandNode();
    }
    for (uint32_t i = 0; i < kWindows; ++i) {
      displays[i] = windows_[i].display;
      // In the middle of a picture a display can't let its window go. It does when the picture is drawn.
      if (drawing_) windows_[i].display.reset();
      windows_[i].handle = nullptr;
      windows_[i].callback = {};
    }
    events_.clear();
    sought_.reset();
    watermarks_.clear();
    watermark_ = {};
    frame_rate_ = {};
    dimension_ = {};
    due_ = {};
    reverse_ = {};
    frame_interval_ = 0;
    last_width_ = last_height_ = 0;
    last_key_time_ = 0xFFFFFFFF;
    last_surface_ = last_sub_surface_ = nullptr;
    remake_hardware_display_ = true;
  }
  // Belongs to the render lock, which is still held here.
  told_interval_ = 0;
  fisheye_.Reset();
  for (const auto& display : displays) {
    if (!display) continue;
    // Callbacks go first, so a display that outlives this call because a picture is being drawn no
    // longer has them.
    display->RegisterDrawCB(nullptr, nullptr, 0, 0);
    display->RegisterIVSDrawCB(nullptr, nullptr, 0, 0);
    if (!drawing_) display->ReleaseDisplay();
  }
  return MP_OK;
}

uint32_t CVideoDisplay::SetBufferValue(_MP_BUFFER_ kind, uint32_t value) {
  if (kind != MP_BUFFER_VIDEO) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  // Only 1 and 15 are taken as they are; 10, for example, becomes 6 and still gives MP_OK. The
  // value counts for queues made later, not for existing ones.
  buffer_value_ = value == 1 || value == 15 ? value : 6;
  return MP_OK;
}

uint32_t CVideoDisplay::GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) {
  CMPLock lock(main_mutex_);
  if (!queues_[kMain]) return MP_E_ORDER;
  if (!value || (kind != MP_BUFFER_VIDEO && kind != MP_BUFFER_VIDEO_WAITING)) return MP_E_PARAMETER;
  // The first kind gives the element count of the main queue, the other the pictures waiting: 4 in
  // the main queue and 20 in the reverse queue give 24.
  if (kind == MP_BUFFER_VIDEO) {
    *value = queues_[kMain]->GetEleCount();
  } else {
    *value = queues_[kMain]->GetDataNodeCount() + (queues_[kReverse] ? queues_[kReverse]->GetDataNodeCount() : 0);
  }
  return MP_OK;
}

uint32_t CVideoDisplay::ClearBuffer(_MP_BUFFER_ kind) {
  // Needed because the first picture in the queue may change only under this lock, which guards
  // told_interval_ too.
  CMPLock render(render_mutex_);
  CMPLock lock(main_mutex_);
  if (!queues_[kMain]) return MP_E_ORDER;
  if (kind != MP_BUFFER_VIDEO) return MP_E_PARAMETER;
  for (const auto& queue : queues_) {
    if (queue) queue->ClearBufferList();
  }
  // Alarms and watermarks still waiting belong to pictures that have just been dropped.
  events_.clear();
  watermarks_.clear();
  if (decode_engine_ == kHardware) ClearHandNode();
  frame_interval_ = told_interval_ = 0;
  return MP_OK;
}

uint32_t CVideoDisplay::GetNodeCount(uint32_t* filled, uint32_t* free) {
  CMPLock lock(main_mutex_);
  if (!queues_[kMain]) return MP_E_NOT_READY;
  *filled = queues_[kMain]->GetDataNodeCount();
  *free = queues_[kMain]->GetSpareNodeCount();
  return MP_OK;
}

uint32_t CVideoDisplay::GetNodeCountEx(uint32_t* filled, uint32_t* free) {
  CMPLock lock(main_mutex_);
  if (!queues_[kSubStream]) return MP_E_NOT_READY;
  *filled = queues_[kSubStream]->GetDataNodeCount();
  *free = queues_[kSubStream]->GetSpareNodeCount();
  return MP_OK;
}

// The caller shares ownership, so the queue outlives the lock. Before the queue is made this gives
// a null pointer and still MP_OK.
uint32_t CVideoDisplay::GetBackUpList(std::shared_ptr<CDataCtrl>* list) {
  if (!list) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  *list = queues_[kBackUp];
  return MP_OK;
}

uint32_t CVideoDisplay::GetDataList(std::shared_ptr<CDataCtrl>* list) {
  if (!list) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  *list = queues_[kMain];
  return MP_OK;
}

uint32_t CVideoDisplay::SetVideoEngine(_VIDEO_ENGINE_ engine) {
  CMPLock lock(main_mutex_);
  // The engine is fixed as soon as one window has a display, since InitDisplay has passed it on by
  // then.
  for (const Window& window : windows_) {
    if (window.display) return MP_E_ORDER;
  }
  video_engine_ = engine;
  return MP_OK;
}

uint32_t CVideoDisplay::SetDecodeEngine(uint32_t engine) {
  // Declared before the lock and so destroyed after it is released: letting go of a display may
  // wait for a picture being drawn.
  std::array<std::shared_ptr<IDisplay>, kWindows> replaced;
  CMPLock lock(main_mutex_);
  const bool back_to_software = decode_engine_ == kHardware && engine == kSoftware;
  for (uint32_t i = 0; i < kWindows; ++i) {
    if (back_to_software) {
      // The next picture makes a new one.
      replaced[i] = std::move(windows_[i].display);
    } else if (windows_[i].display) {
      windows_[i].display->SetDecodeEngine(engine);
    }
  }
  // Used for queues and displays made from now on. Queues that exist are told by
  // SetListDecodeEngine.
  decode_engine_ = engine;
  return MP_OK;
}

uint32_t CVideoDisplay::SetListDecodeEngine(uint32_t engine) {
  CMPLock render(render_mutex_);
  CMPLock lock(main_mutex_);
  for (const VIDEO_DATA_TYPE kind : {kMain, kSubStream}) {
    if (queues_[kind]) queues_[kind]->SetDecodeEngine(engine);
  }
  return MP_OK;
}

uint32_t CVideoDisplay::SetStreamMode(int mode) {
  if (mode > 1) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  stream_mode_ = mode;
  return MP_OK;
}

uint32_t CVideoDisplay::SetDisplayFlag(int on) {
  CMPLock lock(main_mutex_);
  due_.SetRestart(on != 0);
  return MP_OK;
}

uint32_t CVideoDisplay::SetNeedDisplay(int region, int on) {
  // The cast lets one comparison refuse negative regions too: -1 becomes 4294967295.
  if (static_cast<uint32_t>(region) >= kWindows) return MP_E_PARAMETER;
  CMPLock lock(main_mutex_);
  windows_[static_cast<uint32_t>(region)].need_display = on;
  return MP_OK;
}

int CVideoDisplay::GetNeedDisplay() {
  // Asked before the main lock is taken, as the fisheye views have a lock of their own.
  if (fisheye_.IsOn()) return 1;
  CMPLock lock(main_mutex_);
  // Whoever is told of pictures needs no window.
  if (watermark_.function || dimension_.function) return 1;
  return std::ranges::any_of(windows_, [](const Window& window) {
    const WindowCallbacks& callback = window.callback;
    return window.need_display == 1 || callback.display.function || callback.display_inner.function ||
           callback.addition_data.function;
  });
}

uint32_t CVideoDisplay::DisableDisplayWindow(uint32_t region) {
  if (region >= kWindows) return MP_E_PARAMETER;
  std::shared_ptr<IDisplay> display;  // lets its window go behind the lock or, while it draws, behind the picture
  CMPLock lock(main_mutex_);
  // Handle and callbacks stay in the window entry, so a display made later gets them from
  // InitDisplay and PrepareDisplay.
  display.swap(windows_[region].display);
  if (!display) return MP_OK;
  display->RegisterDrawCB(nullptr, nullptr, 0, 0);
  display->RegisterIVSDrawCB(nullptr, nullptr, 0, 0);
  return MP_OK;
}
