#pragma once

#include <cstdint>

#include "common/Codec.h"

// MPEG-4 Part 2 video decoder: rectangular I-, P- and B-VOPs with both kinds of quantisation, half and quarter samples,
// the interlaced tools and video packets. It lives in one block of the caller's, starts no thread and needs no closing.
//
// Order of calls: MP4DEC_GetMemSize, MP4DEC_Create, then MP4DEC_DecodeOneFrame for each frame. Pictures come at once
// and in decoding order. The functions answer a VideoCodecResult unless they say otherwise.

// Width and height lie in 1 to 8191 and stay for the decoder's life.
int32_t MP4DEC_GetMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create);
int32_t MP4DEC_Create(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);

// Decodes every unit of the stream. The planes of picture[0] are packed, with chroma of half the size rounded down, and
// hold the last VOP. Rows are written as they are finished, so the planes hold nothing of use after a failure.
int32_t MP4DEC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);

struct MP4DEC_DATA {
  const uint8_t* bytes;
  uint32_t length;
};

// For groups of a P-VOP and the B-VOPs in front of it, of which there are as many as mode says (0 to 2). The pictures
// go, in the order of display, to three triplets of planes that are aligned to 16 bytes. Both answer the number of
// pictures that are ready, or a failure.
// Each unit gives its first start code only.
int32_t MP4DEC_Decode(void* decoder, const MP4DEC_DATA* units, int32_t count, int32_t mode, uint8_t* const planes[9]);
// A buffer for the I- or P-VOP and one for each B-VOP.
int32_t MP4DEC_Decode_frames(void* decoder, const MP4DEC_DATA* buffers, int32_t mode, uint8_t* const planes[9]);
// Which B-VOPs these two decode: bit 0 the first of a group, bit 1 the second. Both at first.
int32_t MP4DEC_SetBDecodeMask(void* decoder, uint32_t mask);

// Filters of the output, off at first. Deringing is a variant of deblocking and does nothing without it.
int32_t MP4DEC_SetDeblock(void* decoder, int32_t on);
int32_t MP4DEC_SetDering(void* decoder, int32_t on);

// Gathers the record that the encoder hides in I-VOPs, once in the decoder's life. MP4DEC_GetWatermark points at its
// payload and answers the length of that; 0: none.
int32_t MP4DEC_SetDetectWatermark(void* decoder, uint32_t on);
int32_t MP4DEC_GetWatermark(void* decoder, const uint8_t** payload);

// The newest reference picture and the times, for a decoder of the same size to go on from.
int32_t MP4DEC_GetRefImageSize(void* decoder, uint32_t* size);
int32_t MP4DEC_SaveRefImage(void* decoder, uint8_t* buffer);
int32_t MP4DEC_UpdateRefImage(void* decoder, const uint8_t* buffer);

// Size of the first video object layer in the data. info.extension[0]: it is interlaced.
int32_t MP4DEC_InterpretVOL(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);

// Of the first VOP in the data: 0 I, 1 P, 2 B; 3, with a failure, a sprite.
int32_t MP4DEC_GetFrameType(const uint8_t* data, uint32_t length, uint32_t* type);

// Makes one plane of two fields, filtering the bottom field's rows for parity 0, else the top field's. The height is
// that of both, even and at least 4.
void MP4DEC_Deinterlace(const uint8_t* top, const uint8_t* bottom, uint8_t* dst, int32_t width, int32_t height,
                        int32_t src_stride, int32_t dst_stride, int32_t parity);

uint32_t MP4DEC_GetVersion();
