#pragma once

#include <cstdint>

// Hands out the chunks of an AVI file in the order of its index, one a call. H.264, MPEG-4 and MJPEG video, G.711,
// MPEG and AAC sound; AAC gets the header that it needs outside a container.
//
//   AVIDEMUX_GetMemSize(&param);    opens the file and tells the sizes of the two blocks
//   AVIDEMUX_Create(&param, &handle);
//   AVIDEMUX_Process(&param, handle);
//   AVIDEMUX_Detroy(handle);        before the caller frees the blocks
//
// A failure of the first two closes the file again.

enum AviResult : uint32_t {
  kAviOk = 0,
  kAviParameter = 0x80000001,
  kAviNoMemory = 0x80000002,
  kAviNoIndex = 0x80000003,      // nothing lies behind the media data
  kAviFileFailure = 0x80000004,  // or no AVI file
  kAviNoFrame = 0x80000007,      // not in the index, or behind its end
  kAviNotSupported = 0x80000008,
};

enum AviLocate : uint32_t { kAviNextChunk = 0, kAviByNumber = 1, kAviByTime = 2 };

// codec of a chunk; that of sound is a MEDIA_CODEC_ID, or kAviMp3.
enum AviCodec : uint32_t { kAviH264 = 1, kAviMpeg4 = 3, kAviMjpeg = 4, kAviMp3 = 0x3001 };

// Clear it before the first call.
struct _AVIDEMUX_PARAM_ {
  static constexpr uint32_t kPathSize = 256;

  char path[kPathSize];
  void* scratch;               // of the demultiplexer, between the first two calls
  uint8_t* index_memory;       // aligned as malloc does
  uint32_t index_memory_size;  // out of AVIDEMUX_GetMemSize
  uint8_t* frame_buffer;
  uint32_t frame_size;    // out: what the buffer must hold, then the length of each chunk
  uint32_t codec;         // out
  uint32_t time;          // out, ms
  uint32_t locate;        // AviLocate
  uint32_t frame_number;  // video, from 0; in for kAviByNumber, out for kAviByTime
  uint32_t locate_time;   // ms
  uint32_t end;           // out, 1 with the last chunk
  void (*callback)(uint8_t* data, uint32_t length, uint32_t codec);  // or null
  // Out of AVIDEMUX_Create
  uint32_t channels;
  uint32_t bits_per_sample;
  uint32_t sample_rate;
  uint32_t reserved;
  uint32_t audio_frame_number;  // out, from 0, of the latest chunk of sound
  uint32_t frame_rate;          // whole frames a second
  uint32_t width;
  uint32_t height;
  uint32_t video_frame_number;  // out, from 0, of the latest video chunk
};

// All answer an AviResult.
uint32_t AVIDEMUX_GetMemSize(_AVIDEMUX_PARAM_* param);
uint32_t AVIDEMUX_Create(_AVIDEMUX_PARAM_* param, void** handle);
uint32_t AVIDEMUX_Process(_AVIDEMUX_PARAM_* param, void* handle);
uint32_t AVIDEMUX_Detroy(void* handle);
