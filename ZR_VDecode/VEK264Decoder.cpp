/*
 * Puts the library for H.264 of the maker's own profile behind the synchronous decoder's
 * interface. CheckSpecData notes whether a key picture's header announces fields, and InitDecoder
 * trusts that note over the container, so the check has to come first to have an effect. Decode,
 * GetGeometry and GetWatermark fill in the steps that the base class leaves open.
 */
#include "ZR_VDecode/VEK264Decoder.h"

#include <algorithm>

// Containers mark recordings as interlaced by their size alone, and an instance refuses pictures of the other kind.
int32_t CVEK264Decoder::CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_*) {
  constexpr uint32_t kFlags = 8;
  constexpr uint8_t kTwoFields = 0x20;
  if (!data || length <= kFlags) return kVdecParameter;
  has_fields_ = (data[kFlags] & kTwoFields) != 0;
  // Without an instance there is nothing to replace, so the note alone is kept and the result is
  // 0.
  return decoder_ && *has_fields_ != (size_.interlaced != 0) ? 1 : 0;
}

int32_t CVEK264Decoder::InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) {
  if (!init) return kVdecParameter;
  _ZR_VDEC_INIT_INFO_STR_ own = *init;
  own.interlaced = has_fields_.value_or(init->interlaced != 0);
  const int32_t result = Create(library_, own, own.width, &own.interlaced);
  if (result == kVdecOk) library_.set_watermark(decoder_, 1);
  return result;
}

uint32_t CVEK264Decoder::Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record,
                                const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) {
  library_.set_b_pictures(decoder_, frame.b_pictures);
  record.frame_info[0] = frame.frame_type;
  return Succeeded(library_.decode(decoder_, &record)) ? record.frame_info[1] : 0;
}

SynchronousDecoder::Geometry CVEK264Decoder::GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU&) const {
  return {size_.width, size_.height, size_.width, size_.height, size_.interlaced != 0, FieldLayout::kStacked};
}

void CVEK264Decoder::GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) {
  // A negative result becomes 0 here; cast as it is, -1 would be a length of 4294967295.
  output->watermark_length = static_cast<uint32_t>(std::max(library_.get_watermark(decoder_, &output->watermark), 0));
}
