#pragma once

#include <cstdint>

#include "common/Codec.h"

// SVAC decoder: I and P pictures as frames or field pairs, both entropy codings, regions of interest, and two spatial
// layers. It lives in one block of the caller's, starts no thread and needs no destruction.
//
// Order of calls: SVAC_InterpretSequenceHdr, SVAC_GetDecoderMemSize, SVAC_CreateDecoder, then SVAC_DecodeOneFrame for
// each access unit. Functions answer a VideoCodecResult.

// Writes create.memory_size. create.extension[0]: the stream has a base layer of half the size besides the full one.
// kCodecMemory for a side of 0 or more than a gigabyte.
int32_t SVAC_GetDecoderMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create);

// create.memory may have any alignment and any contents.
int32_t SVAC_CreateDecoder(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);

// Decodes all units of one picture into planes on 16-byte boundaries, without delay. The stream's emulation prevention
// bytes are removed in place, so the caller passes a copy of its own. A base layer that comes alone gives a picture of
// half the size. frame_info[0]: 1 for a pair of fields, one below the other in the planes.
// kCodecDamagedData: incomplete, a B picture, or no refresh picture yet; the planes get what there is, down to the
// lowest row ever decoded in its place. kCodecFatal: an enhancement layer that the decoder wasn't made for.
// kCodecUnsupported: no sequence header, and no slice that names one.
// Of surveillance, only what the extensions carry is written; the caller clears it.
int32_t SVAC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame,
                            SVAC_SURVEILLANCE_INFO* surveillance);

// Format of a stream from its sequence header, behind the unit's header byte. Words of info.extension: 0 progressive,
// 1 pictures a second (0: not said), 2 two layers. Answers 0, without word 1, for a header with HRD parameters.
int32_t SVAC_InterpretSequenceHdr(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);

// Changes nothing: B pictures aren't decoded.
int32_t SVAC_SetDecoderBDeblock(void* decoder, uint32_t on);

// The latest reference picture, of two layers the base, for a decoder to go on from later. That one still
// needs the headers and a refresh slice first.
int32_t SVAC_GetRefImageSize(void* decoder, uint32_t* size);
int32_t SVAC_SaveRefImage(void* decoder, uint8_t* buffer);
int32_t SVAC_UpdateRefImage(void* decoder, const uint8_t* buffer);

uint32_t SVAC_GetDecoderVersion();

// By the first slice: 0 I, 1 P, 2 B. Right for progressive sequences only: without the sequence header there is no
// telling whether field flags come before the slice's type. kCodecDamagedData: no slice, or one cut before its type.
int32_t SVAC_GetFrameType(const uint8_t* data, uint32_t length, uint32_t* type);

// The base layer of the picture decoded last, laid out as SVAC_DecodeOneFrame does. 0: it has none.
int32_t SVAC_GetBasicPic(void* decoder, uint8_t* y, uint8_t* cb, uint8_t* cr, uint32_t nv12);
