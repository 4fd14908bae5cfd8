/*
 * Keeps a YV12 picture in three one-channel textures and lets a shader turn it into RGB. Upload
 * fills the textures, and Use binds them and sets the uniforms that kYv12Shader declares, with
 * gains that SetColours derives from the matrix and range. The program must be current before Use,
 * since glUniform writes to the current one. There is no destructor: the owner calls Release while
 * the context is current.
 */
#include "render/Yv12Texture.h"

#include <utility>

// Has no main; the shader text that follows calls picture_color. 0.5019608 is 128 / 255, the
// chroma value that means no colour.
const char kYv12Shader[] = R"(
#ifdef GL_FRAGMENT_PRECISION_HIGH
precision highp float;
#else
precision mediump float;
#endif
uniform sampler2D luma, v, u;
uniform float black, luma_gain;
uniform vec4 chroma_gain;  // of red by v, of green by u and v, of blue by u
vec3 picture_color(vec2 at) {
  float y = luma_gain * (texture2D(luma, at).r - black);
  float b = texture2D(u, at).r - 0.5019608;
  float r = texture2D(v, at).r - 0.5019608;
  return vec3(y + chroma_gain.x * r, y - chroma_gain.y * b - chroma_gain.z * r, y + chroma_gain.w * b);
}
)";

namespace {

// The shares of red and blue in luma.
struct Weights {
  float red;
  float blue;
};
// Values without a case of their own count as BT.601.
Weights WeightsOf(uint8_t matrix) {
  switch (matrix) {
    case 1:
      return {0.2126f, 0.0722f};  // BT.709
    case 9:
    case 10:
      return {0.2627f, 0.0593f};  // BT.2020
    default:
      return {0.299f, 0.114f};  // BT.601
  }
}

void SetColours(GLuint program, const Colours& colours) {
  const auto [red, blue] = WeightsOf(colours.matrix);
  const float green = 1 - red - blue;
  // Limited range puts luma at 16 to 235 and chroma at 16 to 240, so 219 and 224 steps are
  // stretched to the full 255. For BT.601 in limited range chroma is 2.277, v 1.596 and u 2.017,
  // and green loses 0.392 of u and 0.813 of v.
  const float chroma = colours.full_range ? 2 : 2 * 255.f / 224;
  const float u = chroma * (1 - blue), v = chroma * (1 - red);
  glUniform1f(glGetUniformLocation(program, "black"), colours.full_range ? 0 : 16.f / 255);
  glUniform1f(glGetUniformLocation(program, "luma_gain"), colours.full_range ? 1 : 255.f / 219);
  glUniform4f(glGetUniformLocation(program, "chroma_gain"), v, u * blue / green, v * red / green, u);
}

}  // namespace

GLuint MakeProgram(const char* vertex_shader, const char* fragment_shader) {
  const GLuint program = glCreateProgram();
  for (auto [kind, text] : {std::pair{GL_VERTEX_SHADER, vertex_shader}, {GL_FRAGMENT_SHADER, fragment_shader}}) {
    const GLuint shader = glCreateShader(static_cast<GLenum>(kind));
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    glAttachShader(program, shader);
    // Only marks the shader, which lives on until the program it is attached to is deleted. A
    // shader that failed to compile shows up as a failed link.
    glDeleteShader(shader);
  }
  // Takes effect at the next link, so it has to come before glLinkProgram.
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
  // Compared before size_ is overwritten. With the same size the textures keep their storage and
  // only the contents are replaced.
  const bool known = planes_[0] && size == size_;
  if (!planes_[0]) glGenTextures(3, planes_);
  size_ = size;
  // By default rows are expected to start at multiples of 4 bytes: a chroma row of 961 would be
  // read as 964 and the picture would slant.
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
      // OpenGL ES 2 samples sizes that are no power of two as black unless they are clamped and
      // use no mipmaps.
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
      glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
      glTexImage2D(GL_TEXTURE_2D, 0, GL_LUMINANCE, width, height, 0, GL_LUMINANCE, GL_UNSIGNED_BYTE, picture);
    }
    // At 1920 by 1080, v starts after 2073600 bytes and u 518400 bytes later.
    picture += static_cast<size_t>(width) * static_cast<size_t>(height);
  }
}

void Yv12Texture::Use(GLuint program, const Colours& colours) const {
  constexpr const char* kNames[] = {"luma", "v", "u"};
  for (int plane = 0; plane < 3; ++plane) {
    glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(plane));
    glBindTexture(GL_TEXTURE_2D, planes_[plane]);
    glUniform1i(glGetUniformLocation(program, kNames[plane]), plane);
  }
  // Upload binds to whichever unit is active, so unit 0 is made active again.
  glActiveTexture(GL_TEXTURE0);
  SetColours(program, colours);
}
