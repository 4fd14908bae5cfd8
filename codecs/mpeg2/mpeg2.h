#pragma once

#include <cstdint>

#include "common/Codec.h"

// MPEG-2 video decoder (ISO/IEC 13818-2): 4:2:0 frame and field pictures up to 4095x2048, without scalable extensions.
// It lives in one block of the caller's memory and ends when that is freed.
//
// Order of calls: MP2DEC_GetMemSize, MP2DEC_Create, then one of the three decode calls again and again. Functions
// answer a VideoCodecResult unless they say otherwise. Planes receive the size given at creation, without padding.

int32_t MP2DEC_GetMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create);
// Writes the needed size to create.memory_size when it refuses the block or the picture size.
int32_t MP2DEC_Create(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);

// Decodes every picture in the data, and succeeds if the last one completed a frame: that one is then in the planes,
// which start on 16-byte boundaries. Frames leave in the order of decoding. A first field answers kCodecDamagedData
// and leaves the planes alone; frame_info[0], if there is one, tells it from damage.
int32_t MP2DEC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);
constexpr uint32_t kMpeg2FirstFieldWaits = 1;  // else 0

struct MP2DEC_FRAME_PARAM {
  const uint8_t* stream;
  uint32_t stream_length;
  uint32_t picture_coding_type;  // written: 1 I, 2 P, 3 B
  const _VEK_VIDEO_DECODER_PICTURE_PLANES* planes;
  uint32_t unused;
  uint32_t cleared;
};

// Decodes the first picture in the data, and hands it out even if it is damaged. Success is one of these two.
int32_t MP2DEC_DecodeFrame(void* decoder, MP2DEC_FRAME_PARAM* frame);
constexpr int32_t kMpeg2FirstField = 2;
constexpr int32_t kMpeg2FrameComplete = 3;

// One header, or all the slices of a picture.
struct MP2DEC_DATA_UNIT {
  const uint8_t* data;
  int32_t length;
};

// Decodes into three sets of planes and answers how many of them, from the first on, are ready to be shown. mode is the
// number of B pictures after each P picture (0 to 2), which waits in a later set until they have come; with mode 0
// every frame is ready at once.
int32_t MP2DEC_Decode(void* decoder, const MP2DEC_DATA_UNIT* units, int32_t count, int32_t mode,
                      const _VEK_VIDEO_DECODER_PICTURE_PLANES* triplets);
// Which B pictures MP2DEC_Decode decodes: bit 0 the first after a reference, bit 1 the second. Both at first.
int32_t MP2DEC_SetBDecodeMask(void* decoder, uint32_t mask);

// Kept, and without effect on decoding.
int32_t MP2DEC_SetBDecodeNum(void* decoder, int32_t count);
int32_t MP2DEC_SetDetectWatermark(void* decoder, uint32_t on);

// The newest reference picture, from which the next P picture is predicted.
int32_t MP2DEC_GetRefImageSize(void* decoder, uint32_t* size);
int32_t MP2DEC_SaveRefImage(void* decoder, uint8_t* image);
int32_t MP2DEC_UpdateRefImage(void* decoder, const uint8_t* image);

// Width and height from data that begin with a sequence header's start code.
int32_t MP2DEC_InterpretSHDR(const uint8_t* data, int32_t length, _VEK_VIDEO_INFORMATION_STRU* info);
// Type of the first picture in the data: 0 I, 1 P, 2 B.
int32_t MP2DEC_GetFrameType(const uint8_t* data, int32_t length, uint32_t* type);

uint32_t MP2DEC_GetVersion();
// 1 MMX, 2 SSE, 4 SSE2.
uint32_t MP2DEC_GetCPUID();
