/*
 * Declares the adapter for JPEG images, which keeps the kind of the last image between reading its
 * header and making the decoder.
 */
#pragma once

#include <cstdint>

#include "ZR_VDecode/CodecLibraries.h"
#include "ZR_VDecode/CodecNature.h"
#include "ZR_VDecode/SynchronousDecoder.h"

class CMJPEGDecoder final : public SynchronousDecoder {
 public:
  static constexpr CodecNature kNature = {.tells_size = true};

  // JPEG images use the full range of sample values. CheckSpecData reads no colours, so what is
  // set here stays.
  explicit CMJPEGDecoder(const JpegLibrary& library) : library_(library) { colours_.full_range = true; }
  int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) override;
  int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) override;

 private:
  uint32_t Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) override;
  Geometry GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) const override;
  void GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) override;

  // Not owned: the table has to outlive the adapter.
  const JpegLibrary& library_;
  uint32_t format_[3] = {};  // sampling code, a word of the library's, progressive
};
