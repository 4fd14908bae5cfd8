#pragma once

#include <optional>

#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "ZR_VDecode/AnchorOrder.h"
#include "ZR_VDecode/CodecLibraries.h"
#include "ZR_VDecode/CodecNature.h"
#include "ZR_VDecode/Deinterlacer.h"
#include "ZR_VDecode/IVBaseDecoder.h"
#include "ZR_VDecode/StreamHeaders.h"

// What the codecs share that decode a frame within the call. Their instance lives in one block of memory, and threads
// and callback mean nothing to them.
class SynchronousDecoder : public IVBaseDecoder {
 public:
  int32_t CheckSpecData(const uint8_t*, uint32_t, _ZR_VDEC_VIDEO_INFO_STR_*) override { return kVdecOk; }
  int32_t DecodeOneFrame(const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output,
                         uint32_t* pictures) final;
  int32_t OperateDecodeThreads(_ZR_VDEC_THREADS_OPERATE_ENU_) final { return kVdecNotSupported; }

 protected:
  // How the codec leaves a picture in its planes.
  struct Geometry {
    uint32_t row;
    uint32_t rows;
    uint32_t width;  // of the picture
    uint32_t height;
    bool interlaced = false;
    FieldLayout fields = FieldLayout::kInterleaved;
  };

  int32_t Create(const CodecLibrary& library, const _ZR_VDEC_INIT_INFO_STR_& init, uint32_t width, uint32_t* extension);
  // Of the frame that is decoded next.
  virtual PictureOrder Place(const _ZR_VDEC_DECODE_PROC_INFO_STR_&) { return {}; }
  // Calls the library; record.frame_info has four cleared words. Answers the number of pictures, 0: refused.
  virtual uint32_t Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record,
                          const _ZR_VDEC_DECODE_PROC_INFO_STR_& frame) = 0;
  virtual Geometry GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) const = 0;
  virtual void GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_*) {}
  virtual std::span<uint8_t> Sequel() { return {}; }

  void* decoder_ = nullptr;
  _ZR_VDEC_INIT_INFO_STR_ size_ = {};

 private:
  ZR_AlignedPtr<void> memory_;
  Deinterlacer deinterlacer_;
};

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
  StreamHeaders headers_;
  Reordering reordering_ = AnchorOrder::kUnstated;
  AnchorOrder order_;
  bool tells_fields_ = false;  // each picture, whether its fields are of two moments
  bool is_film_ = false;
};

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

class CMJPEGDecoder final : public SynchronousDecoder {
 public:
  static constexpr CodecNature kNature = {.tells_size = true};

  explicit CMJPEGDecoder(const JpegLibrary& library) : library_(library) {}
  int32_t CheckSpecData(const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) override;
  int32_t InitDecoder(const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t, ZR_VDEC_CALLBACK, void*) override;

 private:
  uint32_t Decode(_VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record, const _ZR_VDEC_DECODE_PROC_INFO_STR_&) override;
  Geometry GetGeometry(const _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) const override;
  void GetWatermark(_ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output) override;

  const JpegLibrary& library_;
  uint32_t format_[3] = {};  // sampling code, a word of the library's, progressive
};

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
  uint32_t scalable_ = 0;
  uint32_t coded_height_ = 0;  // 0: the last key frame said nothing
};
