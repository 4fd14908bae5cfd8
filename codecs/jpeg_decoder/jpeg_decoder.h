#pragma once

#include <cstdint>

#include "common/Codec.h"

// Decodes the images of Motion JPEG (ITU-T T.81: sequential and progressive, Huffman codes, 8 bits) into planar 4:2:0
// pictures with even sides. The decoder lives in a block of the caller's and needs no destruction. Functions answer a
// VideoCodecResult.
//
// The three words of the extension: the sampling code (nibbles H0 V0 H1 V1 H2 V2 0 0), the number of components, and
// 1 for a progressive image.

// Writes the size and the extension from the first frame header.
int32_t JPGDEC_GetImageInfo(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);
int32_t JPGDEC_GetMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create);
int32_t JPGDEC_Create(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);
// One image, which must have as many MCUs as the decoder was made for. Tables stay for the images that follow.
int32_t JPGDEC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);

int32_t JPGDEC_SetDecWatermark(void* decoder, uint32_t on);
// The length of the last image's record with its head, or 0. The caller tests the magic.
int32_t JPGDEC_GetDecoderWatermark(void* decoder, uint8_t** record);

// The 618 bytes of a baseline 4:2:0 file up to its scan data, for a quality of 0 to 99.
int32_t JPGDEC_GenerateFileHdr(int32_t quality, uint32_t width, uint32_t height, uint8_t* out, uint32_t* length);

uint32_t JPGDEC_GetVersion();
