#pragma once

#include <cstdint>

// One face over all audio codecs. Sound comes out as 16-bit samples, channels in turn.

enum AdecCodec : uint32_t {
  kAdecMpegAudio = 0x2000,
  kAdecAac = 0x2001,
  kAdecMpegAudioPaced = 0x2002,  // one frame out for each input, two inputs late
  kAdecG711U = 0x7110,
  kAdecG711A = 0x7111,
  kAdecG722 = 0x7220,
  kAdecG726 = 0x7260,     // at the bit rate given, 16,000 for 0
  kAdecG726_16 = 0x7261,  // always at 16,000 bits per second
};

enum AdecResult : uint32_t {
  kAdecOk = 0,
  kAdecParameter = 0x80000001,
  kAdecMemory = 0x80000002,
  kAdecNoDecoder = 0x80000003,
  kAdecNoHandle = 0x80000004,
  kAdecCodec = 0x80000006,    // the codec refused, or the data gave no sound
  kAdecWaiting = 0x80000007,  // the first two inputs of paced MPEG audio
};

struct _ZR_ADEC_DECODE_INPUT_INFO_STR_ {
  const uint8_t* data;
  uint32_t length;
};

struct _ZR_ADEC_DECODE_OUTPUT_INFO_STR_ {
  uint8_t* pcm;  // valid until the next call
  uint32_t length;
  uint32_t sample_rate;  // written by AAC and MPEG audio only, as is channels
  uint32_t channels;
};

uint32_t ZR_ADEC_GetSDKVersion(uint32_t version[6]);
uint32_t ZR_ADEC_CreateHandle(uint32_t codec, void** handle);
uint32_t ZR_ADEC_InitDecoder(void* handle, int32_t bit_rate);
// AAC and MPEG audio may come cut anywhere: what is left of a frame waits for the next call, and so does the last frame
// of MPEG layer III. With them an empty input says that no more will come.
uint32_t ZR_ADEC_DecodeOneFrame(void* handle, const _ZR_ADEC_DECODE_INPUT_INFO_STR_* in,
                                _ZR_ADEC_DECODE_OUTPUT_INFO_STR_* out);
uint32_t ZR_ADEC_DestroyHandle(void* handle);
