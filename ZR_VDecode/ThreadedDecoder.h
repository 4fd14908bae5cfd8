#pragma once

#include <array>
#include <atomic>

#include "ZR_CrossPlatformLib/GrowingBuffer.h"
#include "ZR_VDecode/CodecLibraries.h"
#include "ZR_VDecode/IVBaseDecoder.h"
#include "ZR_VDecode/PictureLayout.h"

// What H.264 and HEVC share: codecs that take frames ahead, decode them on threads of their own, and answer for each
// in the order in which it came.
class ThreadedDecoder : public IVBaseDecoder {
 public:
  int32_t DecodeOneFrame(const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output,
                         uint32_t* pictures) final;
  int32_t OperateDecodeThreads(_ZR_VDEC_THREADS_OPERATE_ENU_ operation) final;

 protected:
  struct Crop {
    uint32_t left = 0;
    uint32_t right = 0;
    uint32_t top = 0;
    uint32_t bottom = 0;
  };

  enum class Kind { kNoPicture, kPicture, kRestart };  // the last: its order count follows none before it

  // One frame between its submission and its callback. The codec writes to record and frame_info.
  struct Submission {
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record;
    uint32_t frame_info[2];
    uint8_t* picture;
    Crop crop;  // of the parameter set that was in force, as are the colours
    Colours colours;
    Kind kind;
    std::atomic<bool> answered;
  };

  ThreadedDecoder(const ThreadedCodecLibrary& library, uint32_t bytes_per_sample)
      : library_(library), bytes_per_sample_(bytes_per_sample) {}
  // The last derived class calls this in its destructor: until then the codec's threads call WriteFrame.
  void Destroy();

  // Makes the codec instance that create describes; its buffers and threads are filled in here.
  int32_t Create(_VIDEO_DECODER_CREATE_PARAM_STRU& create, const _ZR_VDEC_INIT_INFO_STR_& init, uint32_t threads,
                 ZR_VDEC_CALLBACK callback, void* user);
  // On a thread of the codec: closes the picture up and says what came of the frame.
  virtual VdecOutput WriteFrame(Submission& frame, int32_t slot, _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info) = 0;
  virtual Kind KindOf(std::span<const uint8_t> frame) const = 0;
  // Has the codec write only what is seen, where it is wanted, if it can.
  virtual void Place(Submission& /*frame*/) const {}
  virtual void Failed(uint32_t /*result*/) {}

  // Packs the picture that the codec has left in the planes and reports its size. row and rows: as it wrote them.
  void Pack(const Submission& frame, uint32_t row, uint32_t rows, uint32_t fields,
            _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info) const;

  const ThreadedCodecLibrary& library_;
  void* decoder_ = nullptr;
  uint32_t bytes_per_sample_;
  _ZR_VDEC_INIT_INFO_STR_ size_ = {};
  Crop crop_;  // of the last parameter set, as are the colours
  Colours colours_ = {};

 private:
  static void DecodeCallBack(int32_t result, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record, void* decoder, int32_t slot,
                             void* user);

  std::array<GrowingBuffer, kCodecBufferCount> buffers_;
  ZR_VDEC_CALLBACK callback_ = nullptr;
  void* user_ = nullptr;
  std::array<Submission, 10> submissions_ = {};  // no more frames are ever on their way
  uint32_t next_ = 0;
};
