#pragma once

#include <EGL/egl.h>

#include <mutex>

#include "render/Screen.h"

// An OpenGL ES context, current on a thread only while something is drawn: the next call may come on another one.
//
// Mesa's software renderer looks into the unfinished drawing of every other context when a picture is uploaded, and
// crashes on what another thread has half written. With it the contexts of the process take turns. It has one set of
// threads for all of them, so little is lost.
class Context {
 public:
  explicit Context(const Screen& screen);
  ~Context();
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;

  bool Works() const { return context_ != EGL_NO_CONTEXT; }
  EGLContext Get() const { return context_; }
  bool MakeCurrent() const { return eglMakeCurrent(screen_.Egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, context_); }

  // Around all work with the context, inside its owner's lock. Afterwards the caller's own is current again, also that
  // of a draw function which has led here.
  class Work {
   public:
    explicit Work(const Context& context) : context_(context), turn_(context.TakeTurn()) {}
    ~Work() {
      if (!before_ || !eglMakeCurrent(display_, draws_, reads_, before_)) context_.LetGo();
    }

   private:
    const Context& context_;
    const std::unique_lock<std::mutex> turn_;
    const EGLDisplay display_ = eglGetCurrentDisplay();  // the application may have one of its own
    const EGLContext before_ = eglGetCurrentContext();
    const EGLSurface draws_ = eglGetCurrentSurface(EGL_DRAW);
    const EGLSurface reads_ = eglGetCurrentSurface(EGL_READ);
  };

  // Within a Work: others draw while the application is called, which may take long or wait for them. It may draw, and
  // leave the context as it likes.
  template <typename Call>
  void CallOut(Call call) const {
    if (turns_) turns_->unlock();
    call();
    if (turns_) turns_->lock();
    TidyUp();
  }
  // For what is drawn from inside such a call.
  std::unique_lock<std::mutex> TakeTurn() const {
    return turns_ ? std::unique_lock(*turns_) : std::unique_lock<std::mutex>();
  }

 private:
  static void TidyUp();
  void LetGo() const { eglMakeCurrent(screen_.Egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT); }

  const Screen& screen_;
  EGLContext context_ = EGL_NO_CONTEXT;
  std::mutex* turns_;  // null where the driver needs none
};
