/*
 * Opens the process's one way to the graphics driver and does the X window work for it. Get()
 * tries an X connection with a matching EGL config first and falls back to a display without
 * surfaces, in which case connection_ stays null and the window methods must not be called.
 * Drawing code holds a DriverUse, a shared lock on the Driver; at exit StopDrawing takes the same
 * lock exclusively, so that pictures in progress can finish before the driver is torn down.
 */
#include "render/Screen.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <memory>

namespace {

// XCB hands out replies, events and errors from malloc, so they go back through free, not delete.
// unique_ptr skips the call for null.
struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
template <typename T>
std::unique_ptr<T, Free> Own(T* reply) {
  return std::unique_ptr<T, Free>(reply);
}

// The function belongs to an EGL extension, so it is looked up at run time. Without it, or when
// eglInitialize fails, the caller gets EGL_NO_DISPLAY.
EGLDisplay GetDisplay(EGLenum platform, void* native) {
  auto get = reinterpret_cast<PFNEGLGETPLATFORMDISPLAYEXTPROC>(eglGetProcAddress("eglGetPlatformDisplayEXT"));
  EGLDisplay display = get ? get(platform, native, nullptr) : EGL_NO_DISPLAY;
  return display != EGL_NO_DISPLAY && eglInitialize(display, nullptr, nullptr) ? display : EGL_NO_DISPLAY;
}

struct Driver {
  std::shared_timed_mutex use;
  std::atomic<bool> ended = false;
};
// Never deleted: threads may still take the lock while static objects are being destroyed.
Driver& GetDriver() {
  static Driver* const driver = new Driver;
  return *driver;
}

// Registered by both Get and HasDrawn, so it can run twice; the second run just waits for the lock
// again.
void StopDrawing() {
  // The application may end the process from inside a callback that draws.
  constexpr std::chrono::seconds kPatience{2};
  Driver& driver = GetDriver();
  // First: among many players there is always one that draws.
  driver.ended = true;
  // The lock only serves to wait for those who draw. It is released at once, so that a later
  // DriverUse gets in and reads ended instead of blocking.
  if (driver.use.try_lock_for(kPatience)) driver.use.unlock();
}

}  // namespace

// The lock comes first, by the order of the members. Were ended read before it, StopDrawing could
// set the flag and pass in between, and this thread would go on to draw with a driver that is
// being torn down.
DriverUse::DriverUse() : lock_(GetDriver().use), is_there_(!GetDriver().ended) {}

// Exit handlers run in reverse order of registration. Registered after the first drawing, this one
// runs before those the driver added during it, which the registration in Get is too early for.
// The static keeps it to one registration.
void DriverUse::HasDrawn() {
  [[maybe_unused]] static const int registered = std::atexit(StopDrawing);
}

Screen* Screen::Get() {
  // Never closed: players may draw until the process ends.
  static Screen* const screen = [] {
    // The initializer runs once, even when several threads arrive together. A failure is kept as
    // well: later calls get null without another try.
    auto opened = std::make_unique<Screen>();
    if (!opened->Open()) return static_cast<Screen*>(nullptr);
    std::atexit(StopDrawing);
    return opened.release();
  }();
  return screen;
}

bool Screen::Open() {
  if (OpenConnection()) return true;
  // xcb_connect returns an object even when it fails, and that has to be released too. The null
  // afterwards is what HasWindows goes by.
  if (connection_) xcb_disconnect(connection_);
  connection_ = nullptr;
  egl_ = GetDisplay(EGL_PLATFORM_SURFACELESS_MESA, nullptr);
  return egl_ != EGL_NO_DISPLAY && ChooseConfig(EGL_PBUFFER_BIT) && eglBindAPI(EGL_OPENGL_ES_API);
}

bool Screen::OpenConnection() {
  int number = 0;
  connection_ = xcb_connect(nullptr, &number);
  if (xcb_connection_has_error(connection_)) return false;
  xcb_screen_iterator_t screen = xcb_setup_roots_iterator(xcb_get_setup(connection_));
  // Steps to the screen that the display name asks for: ":0.1" gives number 1, so one step. With a
  // number too high it stops at the last screen, since stepping past it would leave no data to
  // read.
  for (; number > 0 && screen.rem > 1; --number) xcb_screen_next(&screen);
  root_ = screen.data->root;
  egl_ = GetDisplay(EGL_PLATFORM_XCB_EXT, connection_);
  EGLint visual = 0;
  if (egl_ == EGL_NO_DISPLAY || !ChooseConfig(EGL_WINDOW_BIT) || !eglBindAPI(EGL_OPENGL_ES_API) ||
      !eglGetConfigAttrib(egl_, config_, EGL_NATIVE_VISUAL_ID, &visual)) {
    return false;
  }
  // The window must have the visual of the EGL config, or no surface can be made for it. X also
  // wants the depth that goes with the visual, hence the search below.
  visual_ = static_cast<xcb_visualid_t>(visual);
  for (auto depth = xcb_screen_allowed_depths_iterator(screen.data); depth.rem; xcb_depth_next(&depth)) {
    for (auto found = xcb_depth_visuals_iterator(depth.data); found.rem; xcb_visualtype_next(&found)) {
      if (found.data->visual_id == visual_) depth_ = depth.data->depth;
    }
  }
  // A window whose visual differs from its parent's cannot inherit the colormap, so it needs one
  // made for this visual.
  colors_ = xcb_generate_id(connection_);
  xcb_create_colormap(connection_, XCB_COLORMAP_ALLOC_NONE, colors_, root_, visual_);
  // Still 0 when this screen does not offer the visual; Open then falls back to drawing off
  // screen.
  return depth_ != 0;
}

bool Screen::ChooseConfig(EGLint surface) {
  const EGLint wanted[] = {EGL_SURFACE_TYPE,
                           surface,
                           EGL_RENDERABLE_TYPE,
                           EGL_OPENGL_ES2_BIT,
                           EGL_RED_SIZE,
                           8,
                           EGL_GREEN_SIZE,
                           8,
                           EGL_BLUE_SIZE,
                           8,
                           EGL_NONE};
  EGLConfig configs[64];
  EGLint count = 0;
  if (!eglChooseConfig(egl_, wanted, configs, 64, &count) || count == 0) return false;
  // Stays the choice when each config has alpha. The loop runs backwards, so the earliest without
  // alpha wins: with alpha sizes 8, 0, 8, 0 it picks index 3, then index 1.
  config_ = configs[0];
  // A window with an alpha channel would let the desktop shine through.
  for (EGLint i = count; i-- > 0;) {
    EGLint alpha = 0;
    if (eglGetConfigAttrib(egl_, configs[i], EGL_ALPHA_SIZE, &alpha) && alpha == 0) config_ = configs[i];
  }
  return true;
}

xcb_window_t Screen::MakeWindow(Size size) const {
  const xcb_window_t window = xcb_generate_id(connection_);
  // A window manager leaves it alone.
  const uint32_t border_override_colors[] = {0, 1, colors_};
  // X reads the values in the order of the mask bits: border pixel, override redirect, colormap.
  // The border pixel is given although the border is 0 wide, because the default copies the
  // parent's and fails when the depths differ.
  xcb_create_window(connection_, depth_, window, root_, 0, 0, static_cast<uint16_t>(size.width),
                    static_cast<uint16_t>(size.height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, visual_,
                    XCB_CW_BORDER_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_COLORMAP, border_override_colors);
  return window;
}

// Waits for the server's answer; no error means that the window was moved.
bool Screen::MoveInto(xcb_window_t parent, xcb_window_t child) const {
  return !Own(xcb_request_check(connection_, xcb_reparent_window_checked(connection_, child, parent, 0, 0)));
}

void Screen::Show(xcb_window_t child) const {
  xcb_map_window(connection_, child);
}

void Screen::Resize(xcb_window_t child, Size size) const {
  const uint32_t values[] = {size.width, size.height};
  xcb_configure_window(connection_, child, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, values);
}

// Walks from the topmost window down to child and notes the first of ours it meets, so child ends
// up right above that one and below foreign windows higher up. Without one of ours above, the
// order stays as it is.
bool Screen::Raise(xcb_window_t parent, xcb_window_t child) const {
  const auto tree = Own(xcb_query_tree_reply(connection_, xcb_query_tree(connection_, parent), nullptr));
  if (!tree) return false;
  const xcb_setup_t* const setup = xcb_get_setup(connection_);
  const xcb_window_t* const windows = xcb_query_tree_children(tree.get());  // the lowest first
  uint32_t above[] = {0, XCB_STACK_MODE_ABOVE};
  bool is_covered = false;
  for (int i = xcb_query_tree_children_length(tree.get()); i-- > 0 && windows[i] != child;) {
    // The server gives each client its own range of ids. With base 0x2a00000 and mask 0x1fffff,
    // 0x2a00007 is ours and 0x2c00007 is not.
    if ((windows[i] & ~setup->resource_id_mask) != setup->resource_id_base) continue;
    if (!above[0]) above[0] = windows[i];
    const auto cookie = xcb_get_window_attributes(connection_, windows[i]);
    const auto other = Own(xcb_get_window_attributes_reply(connection_, cookie, nullptr));
    is_covered |= other && other->map_state != XCB_MAP_STATE_UNMAPPED;
  }
  // Hidden so that its old picture does not come up; the caller shows it again with the next one.
  if (is_covered) xcb_unmap_window(connection_, child);
  if (above[0])
    xcb_configure_window(connection_, child, XCB_CONFIG_WINDOW_SIBLING | XCB_CONFIG_WINDOW_STACK_MODE, above);
  xcb_flush(connection_);
  return is_covered;
}

void Screen::Destroy(xcb_window_t child) const {
  xcb_destroy_window(connection_, child);
  xcb_flush(connection_);
}

// Also serves as the test whether a window still exists. On failure size is left as it was.
bool Screen::GetSize(xcb_window_t window, Size& size) const {
  auto geometry = Own(xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, window), nullptr));
  if (!geometry) return false;
  size = {geometry->width, geometry->height};
  return true;
}

// Errors of requests sent without a check arrive in this queue too, and it would grow if nobody
// read it.
void Screen::DropEvents() const {
  while (Own(xcb_poll_for_event(connection_))) continue;
}
