#pragma once

#include <AL/al.h>

#include "AudioRender/AR_Render.h"

// One source with a ring of buffers.
class COpenAlRender {
 public:
  ~COpenAlRender();

  uint32_t Initialize(const WAVEFORMATEX_PCM* format, uint32_t device);
  // Nothing is taken, without a complaint, unless it plays.
  uint32_t InputData(const void* data, uint32_t length);
  uint32_t EmptyBuffer();
  bool IsHeard() const;
  uint32_t GetStock() const;
  uint32_t GetBufferDataSize() const { return initialised_ ? kSoundOk : kSoundNotOpen; }
  uint32_t Play();
  uint32_t Stop();
  uint32_t SetVolume(uint16_t volume);
  uint32_t GetVolume(uint16_t* volume) const;

 private:
  static constexpr int kBuffers = 16;

  void FreePlayed(int spared);

  bool initialised_ = false;
  bool playing_ = false;
  uint16_t volume_ = 0x7FFF;
  ALenum format_ = 0;
  ALsizei sample_rate_ = 0;
  ALuint source_ = 0;
  ALuint buffers_[kBuffers] = {};
  ALuint free_[kBuffers] = {};
  int free_count_ = 0;
  int64_t queued_samples_ = 0;  // of the buffers that aren't free
};
