#pragma once

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <xcb/xcb.h>

#include <cstdint>
#include <shared_mutex>

struct Size {
  uint32_t width = 0;
  uint32_t height = 0;
  bool operator==(const Size&) const = default;
};

// The window id that the application gave as its window handle.
inline xcb_window_t ToWindow(void* window) {
  return static_cast<xcb_window_t>(reinterpret_cast<uintptr_t>(window));
}

// Held while the graphics driver is used. False once the process ends: players draw until the very last, but the driver
// is torn down before.
class DriverUse {
 public:
  DriverUse();
  explicit operator bool() const { return is_there_; }
  // Once something was drawn. What the driver made for that goes first when the process ends.
  static void HasDrawn();

 private:
  std::shared_lock<std::shared_timed_mutex> lock_;
  bool is_there_;
};

// The process's one connection to the X server and to the graphics driver; a connection for each player would run
// out of X clients. XCB rather than Xlib, whose error handler ends the process when the application has destroyed a
// window. Without a server it draws off screen.
class Screen {
 public:
  // Null when there is no OpenGL ES.
  static Screen* Get();

  EGLDisplay Egl() const { return egl_; }
  EGLConfig Config() const { return config_; }
  bool HasWindows() const { return connection_ != nullptr; }

  // A window of ours, not seen yet.
  xcb_window_t MakeWindow(Size size) const;
  // False when the application's window is gone.
  bool MoveInto(xcb_window_t parent, xcb_window_t child) const;
  void Show(xcb_window_t child) const;
  void Resize(xcb_window_t child, Size size) const;
  // Above our other windows there; what the application has put on top stays there. Where they covered it, it has to be
  // shown again: its picture is an old one.
  bool Raise(xcb_window_t parent, xcb_window_t child) const;
  void Destroy(xcb_window_t child) const;
  bool GetSize(xcb_window_t window, Size& size) const;
  // Throws away what the server had to say, errors of windows that are gone above all.
  void DropEvents() const;

 private:
  bool Open();
  bool OpenConnection();
  bool ChooseConfig(EGLint surface);

  xcb_connection_t* connection_ = nullptr;
  xcb_window_t root_ = 0;
  xcb_colormap_t colors_ = 0;
  xcb_visualid_t visual_ = 0;
  uint8_t depth_ = 0;
  EGLDisplay egl_ = EGL_NO_DISPLAY;
  EGLConfig config_ = nullptr;
};
