#pragma once

#include <GLES2/gl2.h>

#include "render/Screen.h"

// What a context draws on: the inside of the application's window, or a picture off screen. All but the
// constructor needs the context that it was made with.
class Target {
 public:
  // Null window: off screen.
  Target(const Screen& screen, xcb_window_t window) : screen_(screen), parent_(window) {}
  ~Target();
  Target(const Target&) = delete;
  Target& operator=(const Target&) = delete;

  xcb_window_t Window() const { return parent_; }
  Size GetSize() const { return size_; }

  // Makes the context current on this target, in the size of the window or, off screen, in wanted. False when the
  // window is gone.
  bool Begin(EGLContext context, Size wanted);
  // With the next picture.
  void ComeToTop() {
    if (child_ && screen_.Raise(parent_, child_)) is_seen_ = false;
  }
  // Shows it.
  bool Present(int sync_period);

 private:
  bool BeginWindow(EGLContext context);
  void CloseWindow();
  bool BeginPicture(EGLContext context, Size wanted);

  const Screen& screen_;
  const xcb_window_t parent_;
  xcb_window_t child_ = 0;
  bool is_seen_ = false;
  EGLSurface surface_ = EGL_NO_SURFACE;
  GLuint frame_buffer_ = 0;
  GLuint picture_ = 0;
  Size size_;
};
