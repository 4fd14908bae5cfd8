#pragma once

#include <cstdint>
#include <span>

#include "ZR_VDecode/AnchorOrder.h"
#include "ZR_VDecode/CodecLibraries.h"
#include "ZR_VDecode/CodecNature.h"
#include "ZR_VDecode/StreamHeaders.h"
#include "ZR_VDecode/SynchronousDecoder.h"

class CMPEG4Decoder final : public SynchronousDecoder {
 public:
  static constexpr CodecNature kNature = {.has_block_header = true};

  explicit CMPEG4Decoder(const Mpeg4Library& library);
  _ZR_VDEC_FRAME_INFO_STR_ InspectFrame(std::span<const uint8_t> frame) const override;
  int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) override;
  int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) override;

 private:
  uint32_t Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) override;
  Geometry GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) const override;
  void GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) override;
  PictureOrder Place(const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) override;
  std::span<uint8_t> Sequel() override;

  // Some AVI files pack the first B picture behind its anchor into one frame, and put an anchor that isn't coded
  // behind the last. With the last picture of each frame they come in the order of display.
  enum class Packing { kNone, kRunning, kEntered };

  const Mpeg4Library& library_;
  StreamHeaders headers_;
  Reordering reordering_ = AnchorOrder::kUnstated;
  AnchorOrder order_;
  Packing packing_ = Packing::kNone;  // since the last anchor
  bool last_was_b_picture_ = false;
  uint32_t anchor_ticks_ = 0;
  uint32_t time_bits_ = 1;
  bool layer_interlaced_ = false;  // by the stream's own header
};
