#pragma once

#include <AL/alc.h>

#include "AudioRender/AR_Render.h"

// The sound devices of the process, with a context each. They stay open until the process ends, and even then when
// players are still heard.
class CInitAl {
 public:
  static constexpr uint32_t kMost = 8;

  // Opens them the first time. While there is none, every call looks again.
  static uint32_t InitOpenAl(_SOUNDCARDINFO_ (&devices)[kMost], uint32_t* count);
  // Makes the context of a device current.
  static uint32_t InitContext(uint32_t device);
  static void CountOutput(bool opened);
};
