#pragma once

#include "common/AudioCodec.h"

// Every library: ask for the size of the decoder's memory, create the decoder there, decode frame by frame. 1 is
// success, 2 less than a frame; failures start at 0x80000000.

// G.711 has neither state nor memory.
uint32_t VEK_G711DEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, _AUDIO_DECODER_MEM_TAB_STRU* memory);
uint32_t VEK_G711DEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                            void** decoder);
uint32_t VEK_G711DEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame);
uint32_t VEK_G711CODEC_GetVersion();

uint32_t VEK_G726DEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, _AUDIO_DECODER_MEM_TAB_STRU* memory);
uint32_t VEK_G726DEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                            void** decoder);
uint32_t VEK_G726DEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame);
uint32_t G726CODEC_GetVersion();

// G.722.1
uint32_t VEK_G722DEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, _AUDIO_DECODER_MEM_TAB_STRU* memory);
uint32_t VEK_G722DEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                            void** decoder);
uint32_t VEK_G722DEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame);
uint32_t G722CODEC_GetVersion();

uint32_t VEK_MPAUDDEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, _AUDIO_DECODER_MEM_TAB_STRU* memory);
uint32_t VEK_MPAUDDEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                             void** decoder);
uint32_t VEK_MPAUDDEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame);
// The decoder also holds memory of its own.
void VEK_MPAUDDEC_Destroy(void* decoder);
uint32_t VEK_MPAUDDEC_GetVision();
struct MPAUDDEC_PARAM {
  uint32_t bit_rate;  // in 1,000 a second; 0 when the header leaves it open
  uint32_t sample_rate;
  uint32_t channels;
};
// What the first frame header says; 0 when there is none.
uint32_t MPAUDDEC_GetParam(MPAUDDEC_PARAM* param, const uint8_t* data, uint32_t length);

uint32_t VEK_AACDEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, _AUDIO_DECODER_MEM_TAB_STRU* memory);
uint32_t VEK_AACDEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                           void** decoder);
uint32_t VEK_AACDEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame);
struct AacFrameInfo {
  uint32_t channels;  // 0xFFFFFFFF: the header leaves it to the sound
  uint32_t sample_rate;
  uint32_t profile;
};
void AACGetLastFrameInfo(const void* decoder, AacFrameInfo* info);
// Where something begins like an ADTS header; -1: nowhere.
int32_t AACFindSyncWord(const uint8_t* data, int32_t length);
// For callers who take the headers off themselves. The position moves behind the header.
uint32_t ParseADTSHeader(void* decoder, const uint8_t** data, int32_t* bit_offset, int32_t* bits_available);
// From here on the input is blocks without headers, as MP4 has them. copy_last: of the kind decoded last.
uint32_t raac_SetRawBlockParams(void* decoder, int32_t copy_last, int32_t channels, int32_t sample_rate,
                                int32_t profile);

// Encoders of the same libraries, for 16-bit samples at 8,000 Hz.
struct _AUDIO_ENCODER_PROCESS_PARAM_STRU {
  const int16_t* input;
  uint8_t* output;
  uint32_t output_length;  // written
  uint32_t reset;          // G.726: 1 starts anew
  uint32_t law;            // G.711: 0 mu-law, 1 A-law
  int32_t samples;         // 0: 320, which is also the most
};
struct _AUDIO_ENCODER_CREATE_PARAM_STRU {
  uint32_t sample_rate;
  uint32_t channels;
  uint32_t bit_rate;
};
uint32_t VEK_G711ENC_Create(const _AUDIO_ENCODER_CREATE_PARAM_STRU* create);
uint32_t VEK_G711ENC_Encode(_AUDIO_ENCODER_PROCESS_PARAM_STRU* frame);
// At 16,000 bits a second only.
uint32_t VEK_G726ENC_GetMemSize(_AUDIO_DECODER_MEM_TAB_STRU* memory);
uint32_t VEK_G726ENC_Create(const _AUDIO_ENCODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                            void** encoder);
uint32_t VEK_G726ENC_Encode(void* encoder, _AUDIO_ENCODER_PROCESS_PARAM_STRU* frame);

enum AudioFailure : uint32_t {
  kAudioNull = 0x80000000,
  kAudioChannels = 0x80000003,
  kAudioSampleRate = 0x80000004,
  kAudioBitRate = 0x80000007,
  kAudioCount = 0x80000008,
  kAudioSmallMemory = 0x80000009,
  kAudioNoInput = 0x8000000A,
};
