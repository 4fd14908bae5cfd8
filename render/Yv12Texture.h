#pragma once

#include <GLES2/gl2.h>

#include <cstdint>

#include "common/Colours.h"
#include "render/Screen.h"

// Links a program whose attribute 0 is a corner of the picture; 0 when the driver refuses it.
GLuint MakeProgram(const char* vertex_shader, const char* fragment_shader);

// The colour of a picture at texture coordinates from 0 to 1, for fragment shaders that come behind it.
extern const char kYv12Shader[];

// A picture on the graphics card. Everything needs the context current.
class Yv12Texture {
 public:
  void Release();
  // Three planes back to back.
  void Upload(const uint8_t* picture, Size size);
  // Binds the planes for a program that contains kYv12Shader.
  void Use(GLuint program, const Colours& colours) const;
  Size GetSize() const { return size_; }

 private:
  GLuint planes_[3] = {};
  Size size_;
};
