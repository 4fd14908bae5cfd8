#pragma once

#include <cstdint>
#include <optional>

#include "ZR_VDecode/CodecLibraries.h"
#include "ZR_VDecode/CodecNature.h"
#include "ZR_VDecode/SynchronousDecoder.h"

// H.264 of the maker's own profile: frames of up to three pictures.
class CVEK264Decoder final : public SynchronousDecoder {
 public:
  static constexpr CodecNature kNature = {.has_groups = true};

  explicit CVEK264Decoder(const PrivateH264Library& library) : library_(library) {}
  int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_*) override;
  int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) override;

 private:
  uint32_t Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) override;
  Geometry GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) const override;
  void GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) override;

  const PrivateH264Library& library_;
  std::optional<bool> has_fields_;  // by the last key picture's own header
};
