#pragma once

#include <EGL/egl.h>

#include "render/Screen.h"

// An OpenGL ES context, current on a thread only while something is drawn: the next call may come on another one.
class Context {
 public:
  explicit Context(const Screen& screen) : screen_(screen) {
    const EGLint version[] = {EGL_CONTEXT_CLIENT_VERSION, 2, EGL_NONE};
    context_ = eglCreateContext(screen.Egl(), screen.Config(), EGL_NO_CONTEXT, version);
  }
  ~Context() {
    if (Works()) eglDestroyContext(screen_.Egl(), context_);
  }
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;

  bool Works() const { return context_ != EGL_NO_CONTEXT; }
  EGLContext Get() const { return context_; }
  bool MakeCurrent() const { return eglMakeCurrent(screen_.Egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, context_); }
  void LetGo() const { eglMakeCurrent(screen_.Egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT); }

 private:
  const Screen& screen_;
  EGLContext context_ = EGL_NO_CONTEXT;
};
