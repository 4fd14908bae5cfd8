#pragma once

#include "common/AudioCodec.h"

// The functions of the audio codec libraries as the adapters call them.
struct AudioLibrary {
  uint32_t (*get_memory_size)(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, _AUDIO_DECODER_MEM_TAB_STRU* memory);
  uint32_t (*create)(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                     void** decoder);
  uint32_t (*decode)(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame);
  void (*destroy)(void* decoder) = nullptr;  // for a codec that holds more than its block
};

const AudioLibrary& GetG711Library();
const AudioLibrary& GetG722Library();
const AudioLibrary& GetG726Library();
const AudioLibrary& GetMpegAudioLibrary();
const AudioLibrary& GetAacLibrary();
