#pragma once

#include <cstdint>
#include <span>

#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "ZR_VDecode/CodecLibraries.h"
#include "ZR_VDecode/Deinterlacer.h"
#include "ZR_VDecode/IVBaseDecoder.h"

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
  Colours colours_ = {};  // of the pictures that are decoded next

 private:
  ZR_AlignedPtr<void> memory_;
  Deinterlacer deinterlacer_;
};
