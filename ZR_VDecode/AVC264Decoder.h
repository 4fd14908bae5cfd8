/*
 * Declares the H.264 decoder on top of the threaded one, which supplies creation and submission
 * while this class supplies the parsing and finishing of frames. CheckSpecData has to succeed
 * before InitDecoder, because the reference count that the codec is created with is gathered
 * there.
 */
#pragma once

#include "ZR_VDecode/CodecNature.h"
#include "ZR_VDecode/Deinterlacer.h"
#include "ZR_VDecode/StreamHeaders.h"
#include "ZR_VDecode/ThreadedDecoder.h"

// H.264.
class CAVC264Decoder final : public ThreadedDecoder {
 public:
  static constexpr CodecNature kNature = {.is_threaded = true,
                                          .waits_in_place = true,
                                          .two_threads_from = 2100001,
                                          .four_threads_from = 4900001,
                                          .two_threads_from_rate = 55,
                                          .height_step = 16,
                                          .has_layers = true,
                                          .has_block_header = true,
                                          .hardware_kind = 1,
                                          .hardware_takes_b_pictures = false};

  explicit CAVC264Decoder(const AvcLibrary& library);
  // Destroy belongs here and not in the base destructor: by then the members below would be gone
  // and calls to WriteFrame, Place or KindOf would no longer reach this class.
  ~CAVC264Decoder() override { Destroy(); }

  int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) override;
  _ZR_VDEC_FRAME_INFO_STR_ InspectFrame(std::span<const uint8_t> frame) const override;
  int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t threads, ZR_VDEC_CALLBACK callback,
                      void* user) override;

 private:
  VdecOutput WriteFrame(Submission& frame, int32_t slot, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info) override;
  void Place(Submission& frame) const override;
  Kind KindOf(std::span<const uint8_t> frame) const override;

  // Not owned: the library must outlive the decoder.
  const AvcLibrary& avc_;
  StreamHeaders headers_;
  Deinterlacer deinterlacer_;
  // Of the last parameter set; key frames may come without one.
  _ZR_VDEC_VIDEO_INFO_STR_ known_ = {};
  uint32_t frame_num_bits_ = 0;  // 0: the sequence has no fields
  // It never shrinks, so a decoder created with it has room for each set interpreted so far.
  uint32_t max_references_ = 0;  // the most that any of them asked for
};
