#pragma once

#include <cstdint>

#include "common/Colours.h"

// The records that every video codec library takes: one to ask for memory and create a decoder, one for each
// frame. A caller clears them before it fills them.

struct _VIDEO_DECODER_CREATE_PARAM_STRU {
  void* memory;          // 64-byte aligned block of memory_size bytes, given by the caller
  uint32_t memory_size;  // written by the size query
  uint32_t width;
  uint32_t height;
  uint32_t* extension;  // words of the codec's own, or null
  uint32_t reserved[2];
  void** buffers;          // 50 blocks (H.264, HEVC)
  uint32_t* buffer_sizes;  // their sizes, written by the size query; 0: no block
  uint32_t reserved2;
  uint32_t option;  // fourth word of the manager's init record (H.264)
  uint32_t threads;
  uint32_t thread_type;  // HEVC
};

constexpr int kCodecBufferCount = 50;

struct _VEK_VIDEO_DECODER_PICTURE_PLANES {
  uint8_t* y;
  uint8_t* cb;
  uint8_t* cr;
};

struct _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU {
  _VEK_VIDEO_DECODER_PICTURE_PLANES picture[3];  // the second and third: private-profile H.264 only
  uint32_t width;                                // written by the codec
  uint32_t height;
  const uint8_t* stream;
  uint32_t stream_length;
  uint32_t* frame_info;  // words of the codec's own, or null
  uint32_t reserved[5];
  uint32_t order_reset;  // written by H.264: the order counts behind this picture take its own as 0
  uint32_t attribute;    // written by H.264 and HEVC: the order count
  uint32_t nv12;         // 1: one plane of Cb and Cr in turn instead of two
  uint32_t rows;         // H.264: luma rows that are wanted, 0: all
};

struct _VEK_VIDEO_INFORMATION_STRU {
  uint32_t width;
  uint32_t height;
  uint32_t* extension;   // words of the caller's
  Colours colours = {};  // written by H.264 and H.265
};

// Called by the threaded codecs (H.264, HEVC) once for each frame, in the order in which they were submitted.
using POST_DECODE_CALLBACK = void (*)(int32_t result, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record, void* decoder,
                                      int32_t slot, void* user);

// What the surveillance extensions of an SVAC stream say: given to its decoder with each frame, cleared.
struct SVAC_SURVEILLANCE_INFO {
  uint32_t count;  // entries of the lists, at most 15
  uint32_t lists[4][16];
  uint32_t fields[3];
  uint32_t time[4];
};
static_assert(sizeof(SVAC_SURVEILLANCE_INFO) == 288);

// What the codec libraries answer.
enum VideoCodecResult : uint32_t {
  kCodecOk = 1,
  kCodecNullArgument = 0x80000001,
  kCodecMemory = 0x80000002,
  kCodecBadParameter = 0x80000003,
  kCodecFatal = 0x80000004,
  kCodecDamagedData = 0x80000005,
  kCodecUnsupported = 0x80000006,
};
