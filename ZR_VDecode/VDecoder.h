#pragma once

#include <cstdint>
#include <span>

#include "common/Colours.h"
#include "common/Fields.h"

// One face over all video codecs. A handle is made for one MEDIA_CODEC_ID; ZR_VDEC_InitDecoder gives it a codec
// instance for one picture size, which lives until ZR_VDEC_OperateDecodeThreads ends it or the next one replaces it.
//
// H.264 and HEVC decode on threads of their own: a frame is only handed in, and its picture comes through the
// callback. The other codecs have decoded the frame when the call returns.
//
// Pictures come out in the order of decoding, each with its place in the order of display.
//
// A handle has no lock: calls to it come one at a time.

enum VdecResult : int32_t {
  kVdecOk = 0,
  kVdecNotTaken = 2,               // a threaded codec has no thread free: hand the frame in again
  kVdecParameter = INT32_MIN + 1,  // also: there is no decoder for that codec
  kVdecMemory = INT32_MIN + 2,
  kVdecNoInstance = INT32_MIN + 3,
  kVdecNoHandle = INT32_MIN + 4,
  kVdecNotSupported = INT32_MIN + 5,
  kVdecCodec = INT32_MIN + 6,  // the codec refused
};

// What the callback gets for a frame.
enum VdecOutput : int32_t {
  kVdecPicture = 0,
  kVdecNothing = 1,  // the frame held no picture
  kVdecStreamError = 3,
  kVdecDamaged = 4,
  kVdecNoMemory,  // the picture is lost; those behind it are not
};

// How many pictures may be decoded before one and shown after it.
struct Reordering {
  bool is_stated = false;  // by the stream's headers
  uint32_t stated = 0;
  uint32_t possible = 0;  // whatever they say
  bool operator==(const Reordering&) const = default;
};

// A picture's place in the order of display.
struct PictureOrder {
  uint32_t count = 0;     // rises, mostly by 2, and wraps
  bool restarts = false;  // the counts begin anew: all earlier pictures are shown first
  // Not for the screen, and without a count: it is shown before the key frame that decoding began with, and refers to
  // what came before that.
  bool skipped = false;
};

struct _ZR_VDEC_VIDEO_INFO_STR_ {
  uint32_t width;  // as the codec decodes it, 0 when the data doesn't say
  uint32_t height;
  uint32_t high_bit_depth;  // HEVC: 1 for more than 8 bits
  bool padded;              // to whole macroblocks: the container's size holds where it takes as many
  Reordering reordering;
  // Those of an earlier key frame, when this one has none: decoding can begin here only behind them.
  std::span<const uint8_t> headers;
};

// What a frame's first bytes tell.
struct _ZR_VDEC_FRAME_INFO_STR_ {
  zelvo::Fields fields;
  bool keeps_references;       // only a new instance can begin at this key frame
  bool may_lead;               // it may give a picture that is shown before the last key frame's
  bool is_disposable = false;  // no later picture refers to it
};

struct _ZR_VDEC_INIT_INFO_STR_ {
  uint32_t width;
  uint32_t height;
  uint32_t interlaced;
  uint32_t option;  // H.264
};

struct _ZR_VDEC_DECODE_PROC_INFO_STR_ {
  uint32_t frame_type;  // MEDIA_FRAME_TYPE
  uint32_t b_pictures;  // of a frame with several pictures, how many B pictures to decode
  uint8_t* stream;      // H.264 and HEVC change it, and need it until the callback
  uint8_t* output;      // 64-byte aligned; receives YV12 pictures of picture_size bytes, one behind the other
  uint32_t stream_length;
  uint32_t picture_size;
  uint64_t output_size;  // at least ZR_VDEC_PictureRoom for each picture
  bool starts = false;   // the frames before this one are missing
};

struct _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ {
  const uint8_t* watermark;  // payload, valid until the next call or the end of the callback
  uint32_t watermark_length;
  uint32_t size_changed;  // the picture takes width x height x 3/2 bytes, whatever picture_size was
  uint32_t width;
  uint32_t height;
  PictureOrder order;
  Colours colours = {};
  // The codec keeps a picture back for a later frame to call up. Should the stream end first, this frame does.
  std::span<uint8_t> sequel;
};

enum _ZR_VDEC_THREADS_OPERATE_ENU_ : uint32_t {
  kVdecFlush = 0,    // wait until every frame handed in is called back
  kVdecDestroy = 1,  // the same, then end the codec instance
};

using ZR_VDEC_CALLBACK = void (*)(int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info, void* user);

// Bytes that a picture takes in the output buffer while it is decoded: codecs write whole macroblocks.
constexpr uint64_t ZR_VDEC_PictureRoom(uint32_t width, uint32_t height) {
  return (uint64_t{width} + 15) / 16 * 16 * ((uint64_t{height} + 15) / 16 * 16) * 3 / 2;
}

int32_t ZR_VDEC_GetSDKVersion(uint32_t version[8]);
int32_t ZR_VDEC_CreateHandle(uint32_t codec, void** handle);
// Reads the parameters in front of a key frame. 1: the stream needs a new codec instance.
int32_t ZR_VDEC_CheckSpecData(void* handle, const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info);
// Of any frame, a key frame behind ZR_VDEC_CheckSpecData.
int32_t ZR_VDEC_InspectFrame(void* handle, const uint8_t* data, uint32_t length, _ZR_VDEC_FRAME_INFO_STR_* info);
int32_t ZR_VDEC_InitDecoder(void* handle, const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t threads,
                            ZR_VDEC_CALLBACK callback, void* user);
int32_t ZR_VDEC_DecodeOneFrame(void* handle, const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame,
                               _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output, uint32_t* pictures);
int32_t ZR_VDEC_OperateDecodeThreads(void* handle, _ZR_VDEC_THREADS_OPERATE_ENU_ operation);
int32_t ZR_VDEC_DestroyHandle(void* handle);
