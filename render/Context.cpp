#include "render/Context.h"

#include <GLES2/gl2.h>
#include <GLES2/gl2ext.h>
#include <GLES3/gl3.h>

#include <cstring>

namespace {

std::mutex& Turns() {
  static std::mutex* const turns = new std::mutex;
  return *turns;
}

template <typename Function>
Function Find(const char* name) {
  return reinterpret_cast<Function>(eglGetProcAddress(name));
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

// All that would keep the next picture from being taken or drawn, or show through it. Drivers give a context of a later
// version than was asked for, and applications use what it has.
void Context::TidyUp() {
  static const auto bind_vertex_array = Find<PFNGLBINDVERTEXARRAYOESPROC>("glBindVertexArrayOES");
  static const auto set_divisor = Find<PFNGLVERTEXATTRIBDIVISORPROC>("glVertexAttribDivisor");
  static const auto bind_sampler = Find<PFNGLBINDSAMPLERPROC>("glBindSampler");
  if (bind_vertex_array) bind_vertex_array(0);
  if (set_divisor) set_divisor(0, 0);
  for (GLuint plane = 0; bind_sampler && plane < 3; ++plane) bind_sampler(plane, 0);
  for (const GLenum what : {GL_UNPACK_ROW_LENGTH, GL_UNPACK_SKIP_ROWS, GL_UNPACK_SKIP_PIXELS}) glPixelStorei(what, 0);
  for (const GLenum buffer : {GL_ARRAY_BUFFER, GL_PIXEL_UNPACK_BUFFER}) glBindBuffer(buffer, 0);
  glBindFramebuffer(GL_FRAMEBUFFER, 0);
  for (const GLenum test :
       {GL_BLEND, GL_SCISSOR_TEST, GL_CULL_FACE, GL_DEPTH_TEST, GL_STENCIL_TEST, GL_RASTERIZER_DISCARD})
    glDisable(test);
  glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
  glGetError();
}

Context::~Context() {
  const auto turn = TakeTurn();
  if (Works()) eglDestroyContext(screen_.Egl(), context_);
}
