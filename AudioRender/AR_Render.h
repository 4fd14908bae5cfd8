#pragma once

#include <cstdint>

// Plays samples through OpenAL. 0 is success. A handle belongs to one player, who serialises his calls; a new format
// needs a new handle.

struct WAVEFORMATEX_PCM {
  uint16_t format_tag;
  uint16_t channels;
  uint32_t samples_per_second;
  uint32_t bytes_per_second;
  uint16_t block_align;
  uint16_t bits_per_sample;
  uint16_t extra;
  uint16_t unused;
};
static_assert(sizeof(WAVEFORMATEX_PCM) == 20);

struct _SOUNDCARDINFO_ {
  uint32_t index;
  char name[128];
  void* device;
};

enum AudioRenderResult : uint32_t {
  kSoundOk = 0,
  kSoundNotTaken = 1,  // every buffer waits to be played
  kSoundNoHandle = 0x80000000,
  kSoundNoEnumeration = 0x80000001,  // or no context
  kSoundFailed = 0x80000002,
  kSoundParameter = 0x80000003,
  kSoundNoDevice = 0x80000004,
  kSoundNotOpen = 0x80000007,
  kSoundNotSupported = 0x80000008,
};

uint32_t AR_GetVersion(char** version);
// engine: 2 or 4; others have no output here.
uint32_t AR_CreateHandle(void** handle, void* window, uint32_t engine);
uint32_t AR_DestroyHandle(void** handle);
uint32_t AR_QueryDevice(void* handle, _SOUNDCARDINFO_** devices, uint32_t* count);
uint32_t AR_SetParam(void* handle, const WAVEFORMATEX_PCM* format, uint32_t device);
uint32_t AR_InputData(void* handle, const void* data, uint32_t length);
uint32_t AR_EmptyBuffer(void* handle);
// Whether something that was given still plays.
bool AR_IsHeard(void* handle);
// For how many ms it still will.
uint32_t AR_GetStock(void* handle);
// Tells only whether the output is open: OpenAL has no such figure, and size stays as it is.
uint32_t AR_GetBufferDataSize(void* handle, uint32_t* size);
uint32_t AR_Play(void* handle);
uint32_t AR_Stop(void* handle);
uint32_t AR_SetVolume(void* handle, uint16_t volume);
uint32_t AR_GetVolume(void* handle, uint16_t* volume);
// Belongs to an engine that has no output here.
uint32_t AR_AdjustWaveAudio(void* handle, long value);
