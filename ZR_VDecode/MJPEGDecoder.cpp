/*
 * Decodes JPEG images one by one, within the call. CheckSpecData reads the size and kind of an
 * image and keeps the kind in format_, which InitDecoder hands to the library, so it has to run
 * first. When the kind changes while an instance exists, it answers 1.
 */
#include "ZR_VDecode/MJPEGDecoder.h"

#include <algorithm>

#include "ZR_VDecode/PictureLayout.h"

int32_t CMJPEGDecoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  if (!data || length == 0 || !info) return kVdecParameter;
  uint32_t word[3] = {};
  _VEK_VIDEO_INFORMATION_STRU format = {0, 0, word};
  if (!Succeeded(library_.get_image_info(data, length, &format))) return kVdecCodec;
  // Compared before the copy, which overwrites the kind of the image before.
  const bool same = std::equal(word, word + 3, format_);
  std::copy(word, word + 3, format_);
  info->width = format.width;
  info->height = format.height;
  // An instance decodes images of one kind only.
  return decoder_ && !same ? 1 : 0;
}

int32_t CMJPEGDecoder::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) {
  if (!init) return kVdecParameter;
  const int32_t result = Create(library_, *init, init->width, format_);
  // Needs the decoder that Create has just made, hence the test of the result.
  if (result == kVdecOk) library_.set_watermark(decoder_, 1);
  return result;
}

uint32_t CMJPEGDecoder::Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) {
  return Succeeded(library_.decode(decoder_, &record)) ? 1 : 0;
}

SynchronousDecoder::Geometry CMJPEGDecoder::GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU&) const {
  // An odd last column or row is dropped.
  const uint32_t width = size_.width & ~1u;
  // Clears the lowest bit: 1081 rows become 1080, so that chroma planes of half the size fit
  // exactly.
  const uint32_t height = size_.height & ~1u;
  return {width, height, width, height};
}

void CMJPEGDecoder::GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) {
  uint8_t* record = nullptr;
  const int32_t length = library_.get_watermark(decoder_, &record);
  const WatermarkPayload watermark = ReadWatermark(record, length);
  output->watermark = watermark.data;
  output->watermark_length = watermark.length;
}
