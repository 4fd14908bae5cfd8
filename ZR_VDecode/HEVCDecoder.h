#pragma once

#include "ZR_VDecode/CodecNature.h"
#include "ZR_VDecode/StreamHeaders.h"
#include "ZR_VDecode/ThreadedDecoder.h"

// HEVC. Pictures of more than 8 bits come out with 8.
class ROZAR265Udiruvu final : public ThreadedDecoder {
 public:
  static constexpr CodecNature kNature = {
      .is_threaded = true, .two_threads_from = 2000001, .four_threads_from = 4900001, .hardware_kind = 2};

  explicit ROZAR265Udiruvu(const HevcLibrary& library);
  ~ROZAR265Udiruvu() override { Destroy(); }

  int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) override;
  _ZR_VDEC_FRAME_INFO_STR_ InspectFrame(std::span<const uint8_t> frame) const override;
  int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t threads, ZR_VDEC_CALLBACK callback,
                      void* user) override;

 private:
  // What an instance is made for.
  struct Format {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pictures = 0;
    uint32_t bit_depth = 8;
    uint32_t log2_block = 0;
    uint32_t thread_type = 0;
    bool operator==(const Format&) const = default;
  };

  VdecOutput WriteFrame(Submission& frame, int32_t slot, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info) override;
  Kind KindOf(std::span<const uint8_t> frame) const override;
  void Failed(uint32_t result) override;

  const HevcLibrary& hevc_;
  StreamHeaders headers_;
  Reordering reordering_;
  uint32_t highest_layer_ = 0;  // as the headers of its pictures have it
  Format known_;                // of the last parameter sets; key frames may come without them
  Format made_;                 // of the instance
};
