#include "render/Context.h"

#include <GLES2/gl2.h>
#include <GLES2/gl2ext.h>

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

// All that would keep the next picture from being taken or drawn, or show through it.
void Context::TidyUp() {
  static const auto bind_vertex_array =
      reinterpret_cast<PFNGLBINDVERTEXARRAYOESPROC>(eglGetProcAddress("glBindVertexArrayOES"));
  if (bind_vertex_array) bind_vertex_array(0);
  glBindBuffer(GL_ARRAY_BUFFER, 0);
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  for (const GLenum test : {GL_BLEND, GL_SCISSOR_TEST, GL_CULL_FACE, GL_DEPTH_TEST, GL_STENCIL_TEST}) glDisable(test);
  glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
  glGetError();
}

Context::~Context() {
  const auto turn = TakeTurn();
  if (Works()) eglDestroyContext(screen_.Egl(), context_);
}
