/*
 * Describes a decoder that gives one answer per call and carries what a sequence header said over
 * to later calls. CheckSpecData writes both stored words, InitDecoder uses the one, and
 * GetGeometry the other after each decoded frame.
 */
#pragma once

#include <cstdint>

#include "ZR_VDecode/CodecLibraries.h"
#include "ZR_VDecode/CodecNature.h"
#include "ZR_VDecode/SynchronousDecoder.h"

class CSVACDecoder final : public SynchronousDecoder {
 public:
  static constexpr CodecNature kNature = {.is_spoilt_by_damage = true};

  explicit CSVACDecoder(const SvacLibrary& library) : library_(library) {}
  int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) override;
  int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) override;

 private:
  uint32_t Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) override;
  Geometry GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) const override;

  const SvacLibrary& library_;
  // Keeps its value when a key frame has no readable sequence header.
  uint32_t scalable_ = 0;
  uint32_t coded_height_ = 0;  // 0: the last key frame said nothing
};
