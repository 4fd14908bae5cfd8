#pragma once

#include <cstdint>

#include "common/Codec.h"

// The decoder of the maker's private H.264 profile. It lives in one block of the caller's and needs no destruction;
// one thread at a time may use it. Functions answer a VideoCodecResult unless they say otherwise.

// Extension word 0: every picture is two fields. The width is a multiple of 16.
int32_t H264_GetDecoderMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create);
int32_t H264_CreateDecoder(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);

// The words behind frame_info.
enum H264DEC_FRAME_INFO {
  kH264InfoGroupType,   // given: a MEDIA_FRAME_TYPE
  kH264InfoPictures,    // written, in display order from picture[0] on
  kH264InfoInterlaced,  // each plane holds the rows of the first field, then those of the second
};

// Decodes one group: an I or P picture and up to two B pictures that are shown before it, each behind a header of 20
// bytes. Planes lie on 16-byte boundaries and have no gaps between their rows.
int32_t H264_Decode(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);
// The same for a caller who vouches for the decoder, the record, its frame_info and its stream.
int32_t H264_DecodeEx(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);

// How many B pictures of a group are decoded; 2 at first.
int32_t H264_SetBDecodeNum(void* decoder, int32_t count);
// Switches, all off at first: the loop filter for B pictures; the temporal noise filter; no second field made up for
// pictures that have only one; the search for watermarks.
int32_t H264_SetBDeblock(void* decoder, uint32_t on);
int32_t H264_SetDeflash(void* decoder, uint32_t on);
int32_t H264_SetInterlace(void* decoder, uint32_t on);
int32_t H264_SetDetectWatermark(void* decoder, uint32_t on);

// The length of the watermark that the last group carried, or 0. The payload is valid until the next group.
int32_t H264_GetWatermark(void* decoder, const uint8_t** payload);

// The newest reference picture with its borders, for a decoder that is to go on from there.
int32_t H264_GetRefImageSize(void* decoder, uint32_t* size);
int32_t H264_SaveRefImage(void* decoder, uint8_t* buffer);
int32_t H264_UpdateRefImage(void* decoder, const uint8_t* buffer);

uint32_t H264_GetVersion();
