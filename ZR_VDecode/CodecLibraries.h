#pragma once

#include "common/Codec.h"

// The functions of the codec libraries as the adapters call them. They answer kCodecOk for success.

inline bool Succeeded(int32_t result) {
  return result == int32_t{kCodecOk};
}

// Decodes on threads of its own and answers through the callback.
struct ThreadedCodecLibrary {
  int32_t (*get_memory_size)(_VIDEO_DECODER_CREATE_PARAM_STRU* create);
  int32_t (*create)(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);
  int32_t (*set_callback)(void* decoder, POST_DECODE_CALLBACK callback, void* user);
  int32_t (*decode)(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);
  int32_t (*wait_all)(void* decoder);
  int32_t (*wait_and_destroy)(void* decoder);
  int32_t (*interpret_sps)(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);
};

struct AvcLibrary : ThreadedCodecLibrary {
  int32_t (*set_watermark)(void* decoder, uint32_t on);
  int32_t (*get_watermark)(void* decoder, int32_t slot, uint8_t** record);
};

// Words of the SPS: 0 bit depth, 2 pictures, 3 more than 8 bits, 4 log2 of the coding tree block, 5 to 8 crop left,
// right, top and bottom, 9 how far pictures come out of order, plus 1. The PPS gives word 1, the thread type.
struct HevcLibrary : ThreadedCodecLibrary {
  int32_t (*interpret_pps)(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);
  int32_t (*reset)(void* decoder);
};

// Decodes within the call.
struct CodecLibrary {
  int32_t (*get_memory_size)(_VIDEO_DECODER_CREATE_PARAM_STRU* create);
  int32_t (*create)(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder);
};

struct PrivateH264Library : CodecLibrary {
  int32_t (*decode)(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);
  int32_t (*set_watermark)(void* decoder, uint32_t on);
  int32_t (*set_b_pictures)(void* decoder, uint32_t count);
  int32_t (*get_watermark)(void* decoder, const uint8_t** payload);  // the payload's length, 0: none
};

struct Mpeg2Library : CodecLibrary {
  int32_t (*decode)(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);
};

struct Mpeg4Library : CodecLibrary {
  int32_t (*decode)(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);
  int32_t (*set_watermark)(void* decoder, uint32_t on);
  int32_t (*get_watermark)(void* decoder, const uint8_t** payload);
  int32_t (*interpret_vol)(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);
};

struct JpegLibrary : CodecLibrary {
  int32_t (*decode)(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame);
  int32_t (*set_watermark)(void* decoder, uint32_t on);
  int32_t (*get_watermark)(void* decoder, uint8_t** record);  // the whole record's length
  int32_t (*get_image_info)(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);
};

struct SvacLibrary : CodecLibrary {
  int32_t (*decode)(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame, SVAC_SURVEILLANCE_INFO* surveillance);
  int32_t (*interpret_sequence)(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info);
};

const AvcLibrary& GetAvcLibrary();
const HevcLibrary& GetHevcLibrary();
const PrivateH264Library& GetPrivateH264Library();
const Mpeg2Library& GetMpeg2Library();
const Mpeg4Library& GetMpeg4Library();
const JpegLibrary& GetJpegLibrary();
const SvacLibrary& GetSvacLibrary();
