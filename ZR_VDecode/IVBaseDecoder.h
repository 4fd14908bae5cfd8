/*
 * Declares what an adapter has to answer: reading a stream's headers, judging a frame, making the
 * decoder, decoding and steering its threads.
 */
#pragma once

#include "ZR_VDecode/VDecoder.h"

// What turns the calls of VDecoder.h into those of one codec library.
struct IVBaseDecoder {
  // Virtual, so that an adapter can be destroyed through this base.
  virtual ~IVBaseDecoder() = default;
  virtual int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) = 0;
  // Adapters that can't tell anything about a frame beforehand keep this empty answer.
  virtual _ZR_VDEC_FRAME_INFO_STR_ InspectFrame(std::span<const uint8_t> /*frame*/) const { return {}; }
  virtual int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t threads, ZR_VDEC_CALLBACK callback,
                              void* user) = 0;
  virtual int32_t DecodeOneFrame(const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output,
                                 uint32_t* pictures) = 0;
  virtual int32_t OperateDecodeThreads(_ZR_VDEC_THREADS_OPERATE_ENU_ operation) = 0;
};
