#pragma once

#include <cstdint>

// The records that every audio codec library takes: one to ask for memory and create a decoder, one for each call. A
// caller clears them before it fills them. A decoder lives in the block that the caller gives; its address is the
// handle.

struct _AUDIO_DECODER_CREATE_PARAM_STRU {
  uint32_t rate;     // bits per second (G.722.1, G.726)
  uint32_t samples;  // in a frame (G.726), 0: 320
  uint32_t option;   // G.722.1: 1 for units of 20 ms instead of 40
  uint32_t reserved[14];
};

struct _AUDIO_DECODER_MEM_TAB_STRU {
  void* memory;  // given by the caller
  uint32_t size;
  uint32_t alignment;
  uint32_t reserved[2];
};

struct _AUDIO_DECODER_PROCESS_PARAM_STRU {
  const uint8_t* input;
  uint8_t* output;  // 16-bit samples, channels in turn
  uint32_t input_length;
  uint32_t consumed;       // written, as are the next five
  uint32_t output_length;  // bytes
  uint32_t channels;       // AAC and MPEG audio
  uint32_t sample_rate;    // the same
  uint32_t profile;        // AAC
  uint32_t reserved[16];
  uint32_t reset;  // G.726: 1 starts anew
  uint32_t law;    // G.711: 0 mu-law, 1 A-law
};

// What the audio codec libraries answer besides their own failures from 0x80000000 up.
enum AudioCodecResult : uint32_t {
  kAudioOk = 1,
  kAudioShortInput = 2,  // less than one frame
};
