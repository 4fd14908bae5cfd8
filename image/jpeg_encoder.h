#pragma once

#include <cstdint>

// Encodes YV12 pictures as baseline JPEG. The encoder lives in a block of the caller's: ask for its size,
// allocate it, create the encoder in it, compress any number of pictures, free the block.

struct JPGENC_CREATE_PARAM {
  uint32_t width;  // not read
  uint32_t height;
  uint8_t* memory;
  uint32_t memory_size;     // written by JPGENC_GetMemSize
  const uint32_t* quality;  // 1 to 100
};

struct JPGENC_IMAGE_INFO {
  uint32_t width;
  uint32_t height;
  const uint8_t* watermark;  // null: none
  uint32_t watermark_length;
};

// The planes are those of a picture whose sides are rounded up to multiples of 16.
struct JPGENC_COMPRESS_PARAM {
  const uint8_t* const* planes;  // Y, U, V
  uint8_t* output;
  uint32_t capacity;
  uint32_t written;
  const JPGENC_IMAGE_INFO* picture;
};

enum JpegResult : uint32_t {
  kJpegOk = 1,
  kJpegNullArgument = 0x80000000,
  kJpegNoRoom = 0x80000001,
  kJpegNoPicture = 0x80000002,
};

uint32_t JPGENC_GetMemSize(JPGENC_CREATE_PARAM* param);
uint32_t JPGENC_Create(JPGENC_CREATE_PARAM* param, void** encoder);
uint32_t JPGENC_SetQuality(void* encoder, int32_t quality);
uint32_t JPGENC_Compress(void* encoder, JPGENC_COMPRESS_PARAM* param);
uint32_t JPGENC_GetVersion();
