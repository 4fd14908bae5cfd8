#pragma once

#include <cstdint>

#include "common/Codec.h"

// H.264 decoder: Baseline, Main, Extended and High profile, 4:2:0 with 8 bits, frames and field pairs, decoded into
// planes of the caller. It allocates nothing: the caller asks for the sizes of up to 50 buffers and gives them.
//
// Order of calls: AVC_InterpretSPS, AVC_GetDecoderMemSize, AVC_CreateDecoder, AVC_SetPostDecodeCallBack, then
// AVC_DecodeOneFrame for each access unit, AVC_WaitAllThreadsDone to flush, AVC_WaitThreadsAndDestroy at the end.
// Every function answers a VideoCodecResult; 0 from AVC_DecodeOneFrame: nothing decoded.

// Writes the sizes of the buffers to create.buffer_sizes. create.extension[0] is the highest number of reference
// frames (0 to 16); width and height are multiples of 16 from 64 up, threads 1 to 8.
int32_t AVC_GetDecoderMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create);

// Lays the decoder out in create.buffers and starts its threads.
int32_t AVC_CreateDecoder(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);

// With one thread decodes the access unit and calls back before it returns; with more it hands the access unit to the
// next thread, and the callbacks come in the order of the calls. The stream's emulation prevention bytes are removed
// in place, so the caller passes a copy of its own, which stays untouched until the callback.
// frame_info[0]: 1 for a pair of fields, one below the other in the planes; frame_info[1]: missing field, 0 none,
// 1 top, 2 bottom. attribute: the picture's place in output order.
int32_t AVC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);

// Called once for every access unit that AVC_DecodeOneFrame took. Result 0: no picture, because the access unit has no
// slice, or because the stream was entered at an intra picture that is shown after this one.
int32_t AVC_SetPostDecodeCallBack(void* decoder, POST_DECODE_CALLBACK callback, void* user);

// Waits until every access unit taken is called back; the decoder goes on afterwards.
int32_t AVC_WaitAllThreadsDone(void* decoder);

// Waits, ends the threads and leaves the buffers to the caller.
int32_t AVC_WaitThreadsAndDestroy(void* decoder);

// Deblocks B pictures that no other picture refers to as well. Off at first: they are half of a stream's pictures
// and their errors spread nowhere.
int32_t AVC_SetDecoderBDeblock(void* decoder, uint32_t on);

// Collects the watermark that the encoder hides in intra pictures. AVC_GetDecoderWatermark, called from the callback
// of a picture, points at its record and answers its length; 0: none.
int32_t AVC_SetDecWatermark(void* decoder, uint32_t on);
int32_t AVC_GetDecoderWatermark(void* decoder, int32_t unused, uint8_t** record);

// Format of a stream from its sequence parameter set, a NAL unit without start code. Words of info.extension: 0 field
// coding, 1 profile, 2 level, 3 log2 of the highest frame_num + 1, 4 reference frames, 5 to 8 crop left, right, top
// and bottom in samples, 9 full range, 10 how far pictures come out of order, plus 1 (0: not said).
int32_t AVC_InterpretSPS(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);

// Type of an access unit's picture: 0 I, 1 P, 2 B.
int32_t AVC_GetFrameType(const uint8_t* data, uint32_t length, uint32_t* type);

uint32_t AVC_GetVersion();
