#include "render/Context.h"

#include <GLES2/gl2.h>

#include <cstring>

namespace {

std::mutex& Turns() {
  static std::mutex* const turns = new std::mutex;
  return *turns;
}

bool IsSoftwareRenderer() {
  const auto* name = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
  return name && std::strstr(name, "llvmpipe");
}

}  // namespace

// Only a context can tell which driver it has.
Context::Context(const Screen& screen) : screen_(screen), turns_(&Turns()) {
  const Work work(*this);
  const EGLint version[] = {EGL_CONTEXT_CLIENT_VERSION, 2, EGL_NONE};
  context_ = eglCreateContext(screen.Egl(), screen.Config(), EGL_NO_CONTEXT, version);
  if (Works() && MakeCurrent() && !IsSoftwareRenderer()) turns_ = nullptr;
}

Context::~Context() {
  const auto turn = TakeTurn();
  if (Works()) eglDestroyContext(screen_.Egl(), context_);
}
