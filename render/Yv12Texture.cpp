#include "render/Yv12Texture.h"

#include <utility>

// ITU-R BT.601, video range.
const char kYv12Shader[] = R"(
#ifdef GL_FRAGMENT_PRECISION_HIGH
precision highp float;
#else
precision mediump float;
#endif
uniform sampler2D luma, v, u;
#ifndef TAPS
#define TAPS 1
#endif
#define CHROMA_TAPS ((TAPS + 1) / 2)
uniform vec2 pixel;  // of the window, in texture coordinates
vec3 picture_color(vec2 at) {
#if TAPS > 1
  float y = 0.0, b = 0.0, r = 0.0;
  for (int i = 0; i < TAPS; ++i)
    for (int k = 0; k < TAPS; ++k) y += texture2D(luma, at + ((vec2(i, k) + 0.5) / float(TAPS) - 0.5) * pixel).r;
  for (int i = 0; i < CHROMA_TAPS; ++i)
    for (int k = 0; k < CHROMA_TAPS; ++k) {
      vec2 place = at + ((vec2(i, k) + 0.5) / float(CHROMA_TAPS) - 0.5) * pixel;
      b += texture2D(u, place).r;
      r += texture2D(v, place).r;
    }
  y = 1.164384 * (y / float(TAPS * TAPS) - 0.0627451);
  b = b / float(CHROMA_TAPS * CHROMA_TAPS) - 0.5019608;
  r = r / float(CHROMA_TAPS * CHROMA_TAPS) - 0.5019608;
#else
  float y = 1.164384 * (texture2D(luma, at).r - 0.0627451);
  float b = texture2D(u, at).r - 0.5019608;
  float r = texture2D(v, at).r - 0.5019608;
#endif
  return vec3(y + 1.596027 * r, y - 0.391762 * b - 0.812968 * r, y + 2.017232 * b);
}
)";

GLuint MakeProgram(const char* vertex_shader, const char* fragment_shader) {
  const GLuint program = glCreateProgram();
  for (auto [kind, text] : {std::pair{GL_VERTEX_SHADER, vertex_shader}, {GL_FRAGMENT_SHADER, fragment_shader}}) {
    const GLuint shader = glCreateShader(static_cast<GLenum>(kind));
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    glAttachShader(program, shader);
    glDeleteShader(shader);
  }
  glBindAttribLocation(program, 0, "corner");
  glLinkProgram(program);
  GLint linked = 0;
  glGetProgramiv(program, GL_LINK_STATUS, &linked);
  if (linked) return program;
  glDeleteProgram(program);
  return 0;
}

void Yv12Texture::Release() {
  if (planes_[0]) glDeleteTextures(3, planes_);
  *this = {};
}

void Yv12Texture::Upload(const uint8_t* picture, Size size) {
  const bool known = planes_[0] && size == size_;
  if (!planes_[0]) glGenTextures(3, planes_);
  size_ = size;
  glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
  for (int plane = 0; plane < 3; ++plane) {
    const auto width = static_cast<GLsizei>(plane ? size.width / 2 : size.width);
    const auto height = static_cast<GLsizei>(plane ? size.height / 2 : size.height);
    glBindTexture(GL_TEXTURE_2D, planes_[plane]);
    if (known) {
      glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_LUMINANCE, GL_UNSIGNED_BYTE, picture);
    } else {
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
      glTexImage2D(GL_TEXTURE_2D, 0, GL_LUMINANCE, width, height, 0, GL_LUMINANCE, GL_UNSIGNED_BYTE, picture);
    }
    picture += static_cast<size_t>(width) * static_cast<size_t>(height);
  }
}

void Yv12Texture::Use(GLuint program) const {
  constexpr const char* kNames[] = {"luma", "v", "u"};
  for (int plane = 0; plane < 3; ++plane) {
    glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(plane));
    glBindTexture(GL_TEXTURE_2D, planes_[plane]);
    glUniform1i(glGetUniformLocation(program, kNames[plane]), plane);
  }
  glActiveTexture(GL_TEXTURE0);
}
