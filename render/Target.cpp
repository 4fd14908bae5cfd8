/*
 * Gives a context something to draw on, either a child window inside the application's window or a
 * texture behind a framebuffer. Begin picks the way by parent_, creates what is not there yet and
 * follows changes of size; the caller then draws and calls Present. size_ holds the size last set
 * up, and is_seen_ tells whether the child has been mapped since it was made or last hidden by
 * ComeToTop.
 */
#include "render/Target.h"

#include <utility>

Target::~Target() {
  // Before CloseWindow, which may leave no context current; GL calls would then have no effect.
  if (picture_) glDeleteTextures(1, &picture_);
  if (frame_buffer_) glDeleteFramebuffers(1, &frame_buffer_);
  CloseWindow();
}

void Target::CloseWindow() {
  if (surface_ != EGL_NO_SURFACE) {
    // A surface that is still current would only be marked for deletion, so it is released first.
    eglMakeCurrent(screen_.Egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroySurface(screen_.Egl(), surface_);
  }
  if (child_) screen_.Destroy(child_);
  surface_ = EGL_NO_SURFACE;
  child_ = 0;
  is_seen_ = false;
}

bool Target::Begin(EGLContext context, Size wanted) {
  const bool begun = parent_ ? BeginWindow(context) : BeginPicture(context, wanted);
  if (begun) glViewport(0, 0, static_cast<GLsizei>(size_.width), static_cast<GLsizei>(size_.height));
  return begun;
}

bool Target::BeginWindow(EGLContext context) {
  Size size;
  if (!screen_.GetSize(parent_, size)) return false;
  // Ours went with the application's window, and another one has got its id.
  if (Size own; child_ && !screen_.GetSize(child_, own)) CloseWindow();
  if (!child_) {
    child_ = screen_.MakeWindow(size);
    // Before it could go with the application's window: some drivers crash on a window that is gone.
    surface_ = eglCreateWindowSurface(screen_.Egl(), screen_.Config(), child_, nullptr);
    if (!screen_.MoveInto(parent_, child_)) return false;
  } else if (size != size_) {
    screen_.Resize(child_, size);
  }
  size_ = size;
  return surface_ != EGL_NO_SURFACE && eglMakeCurrent(screen_.Egl(), surface_, surface_, context);
}

bool Target::BeginPicture(EGLContext context, Size wanted) {
  if (!eglMakeCurrent(screen_.Egl(), EGL_NO_SURFACE, EGL_NO_SURFACE, context)) return false;
  if (!frame_buffer_) {
    glGenFramebuffers(1, &frame_buffer_);
    glGenTextures(1, &picture_);
  }
  glBindFramebuffer(GL_FRAMEBUFFER, frame_buffer_);
  // Storage is made anew only when the size changes. A wanted size of 0 by 0 at first equals
  // size_, so nothing gets attached and the check below returns false.
  if (wanted != size_) {
    glBindTexture(GL_TEXTURE_2D, picture_);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, static_cast<GLsizei>(wanted.width), static_cast<GLsizei>(wanted.height), 0,
                 GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, picture_, 0);
    size_ = wanted;
  }
  return glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
}

bool Target::Present(int sync_period) {
  DriverUse::HasDrawn();
  if (!parent_) {
    // Off screen there is no swap to push the work out, so this waits until the picture is
    // complete.
    glFinish();
    return true;
  }
  // What the application had there stays until the first picture.
  if (!std::exchange(is_seen_, true)) screen_.Show(child_);
  eglSwapInterval(screen_.Egl(), sync_period);
  const bool shown = eglSwapBuffers(screen_.Egl(), surface_);
  screen_.DropEvents();
  return shown;
}
