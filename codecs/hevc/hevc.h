#pragma once

#include <cstdint>

#include "common/Codec.h"

// H.265 decoder: 4:2:0 with 8, 9 or 10 bits and the tools of the standard's first edition, decoded into planes of the
// caller. Pictures leave in the order of decoding. It allocates nothing: the caller asks for the sizes of up to 50
// buffers and gives them.
//
// Order of calls: HEVCDEC_InterpretSPS, HEVCDEC_GetDecoderMemSize, HEVCDEC_CreateDecoder,
// HEVCDEC_SetPostDecodeCallBack, then HEVCDEC_DecodeOneFrame for each access unit, HEVCDEC_WaitAllThreadsDone to flush,
// HEVCDEC_WaitThreadsAndDestroy at the end. The functions answer a VideoCodecResult.

// From HEVCDEC_DecodeOneFrame: all frame threads are busy, the decoder was reset, or, without frame threads, the access
// unit failed.
constexpr int32_t kHevcNotAccepted = 2;

// Writes the sizes of the buffers to create.buffer_sizes. Words of create.extension: 0 most reference pictures (up to
// 32), 1 room for more than 8 bits, 2 log2 of the smallest coding tree block (3 to 6). threads: 1 to 8; thread_type: 0
// gives each a picture, 1 the rows of wavefronts.
int32_t HEVCDEC_GetDecoderMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create);

// Lays the decoder out in create.buffers and starts its threads. 0: a thread didn't start.
int32_t HEVCDEC_CreateDecoder(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);

// Without frame threads decodes the access unit and calls back before it returns; with them it hands the access unit to
// the next thread. Emulation prevention bytes are removed in place, so the caller passes a copy of its own and leaves
// it alone until the callback. The planes get the whole size of the creation, without cropping, in 16-bit words above 8
// bits; frame.width then counts bytes. attribute: the picture's order count.
int32_t HEVCDEC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);

// Called once for every access unit taken, in their order. Result 0: no picture, because the access unit has no slice,
// or because it leads the picture at which the stream was entered. kCodecFatal: the picture is damaged or refers to one
// that is, and the planes hold nothing of use; nothing is concealed.
int32_t HEVCDEC_SetPostDecodeCallBack(void* decoder, POST_DECODE_CALLBACK callback, void* user);

// Waits until every access unit taken is called back; the decoder goes on afterwards.
int32_t HEVCDEC_WaitAllThreadsDone(void* decoder);

// Gives up what is being decoded; from now on nothing is taken or called back. The callback may call it.
int32_t HEVCDEC_ResetThreadsAndFinalization(void* decoder);

// Waits, ends the threads and leaves the buffers to the caller.
int32_t HEVCDEC_WaitThreadsAndDestroy(void* decoder);

// Format of a stream from its sequence parameter set, a NAL unit without start code; 0: refused. Words of
// info.extension: 0 bit depth, 2 reference pictures to create the decoder with, 3 more than 8 bits, 4 log2 of the
// coding tree block, 5 to 8 crop left, right, top and bottom in samples, 9 how far pictures come out of order, plus 1,
// 10 its id.
int32_t HEVCDEC_InterpretSPS(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);

// Word 1 of info.extension: the thread type for a stream with this picture parameter set. -11: refused.
int32_t HEVCDEC_InterpretPPS(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);

// Type of an access unit's first slice: 0 B, 1 P, 2 I.
int32_t HEVCDEC_GetFrameType(void* decoder, const uint8_t* data, uint32_t length, uint32_t* slice_type);

// The processor's features as the decoder sees them: bits of HevcFeature.
uint32_t HEVCDEC_init_simd_funcs(uint32_t* mask);

uint32_t HEVCDEC_GetVersion();
