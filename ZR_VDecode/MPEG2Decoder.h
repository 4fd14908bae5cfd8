/*
 * Declares the MPEG-2 adapter, whose members carry what the headers said from one call to the
 * next.
 */
#pragma once

#include <cstdint>
#include <span>

#include "ZR_VDecode/AnchorOrder.h"
#include "ZR_VDecode/CodecLibraries.h"
#include "ZR_VDecode/StreamHeaders.h"
#include "ZR_VDecode/SynchronousDecoder.h"

class CMPEG2Decoder final : public SynchronousDecoder {
 public:
  explicit CMPEG2Decoder(const Mpeg2Library& library);
  int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) override;
  _ZR_VDEC_FRAME_INFO_STR_ InspectFrame(std::span<const uint8_t> frame) const override;
  int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) override;

 private:
  uint32_t Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) override;
  Geometry GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) const override;
  PictureOrder Place(const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) override;

  const Mpeg2Library& library_;
  // Finds the picture in a frame and follows the headers, by the roles that the constructor gives
  // it.
  StreamHeaders headers_;
  // Stays so until a sequence extension comes; frames without one keep the last value.
  Reordering reordering_ = AnchorOrder::kUnstated;
  AnchorOrder order_;
  bool tells_fields_ = false;  // each picture, whether its fields are of two moments
  // Set by Place for each picture; GetGeometry then turns deinterlacing off.
  bool is_film_ = false;
};
