#pragma once

#include <AL/alc.h>

#include <shared_mutex>

#include "AudioRender/AR_Render.h"

// Held while the sound system is used. False once the process ends: players go on until the very last, but the sound
// system is torn down before.
class SoundUse {
 public:
  SoundUse();
  explicit operator bool() const { return is_there_; }

 private:
  std::shared_lock<std::shared_mutex> lock_;
  bool is_there_;
};

// The sound devices of the process, with a context each. They stay open until the process ends.
class CInitAl {
 public:
  static constexpr uint32_t kMost = 8;

  // Opens them the first time. While there is none, every call looks again.
  static uint32_t InitOpenAl(_SOUNDCARDINFO_ (&devices)[kMost], uint32_t* count);
  // Makes the context of a device current.
  static uint32_t InitContext(uint32_t device);
};
