#pragma once

#include <atomic>

#include "demux/IDemux.h"
#include "src/WorkModule/Splitter/BaseSplitter.h"
#include "src/WorkModule/Splitter/ForwardStamps.h"

// The splitters of the formats that the demultiplexing front end takes apart. Its frames are not copied: what
// goes down the pins lies in the front end's buffer.
//
// SplitData works on bytes that the source has lent, so the application hears of a frame from OutputFrameData.
class CFrontEndSplitter : public CBaseSplitter {
 public:
  ~CFrontEndSplitter() override;

  uint32_t SplitData(uint8_t* data, uint32_t length, uint32_t* remaining) override;
  uint32_t SplitData(_MP_DATA_* in, _MP_DATA_* out) override;
  StageChannel PulledChannel() const override;
  uint32_t PulledCodec() const override { return frame_.codec; }
  uint32_t SetStreamMode(int mode) override;
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra) override;
  void SetNextTime(uint32_t time) override;
  int32_t SoundStart() const override { return sound_start_; }
  uint32_t OutputFrameData() override;
  uint32_t OutPutLastFrame() override;
  uint32_t InputDataToList() override;
  uint32_t ResetSplit() override;
  uint32_t ResetBaseTimeNum() override;
  uint32_t ResetModual() override;

 protected:
  CFrontEndSplitter(ISplitterStage* stage, uint32_t system_format) : CBaseSplitter(stage), format_(system_format) {}

  // Takes over what the application's thread has left for this one.
  virtual void TakeSettings() {}
  virtual void* CreateFrontEnd();
  void DestroyFrontEnd();
  // 0 for the main video.
  virtual uint32_t StreamIndexOf(const _IDMX_FRMAE_INFO&) const { return 0; }
  // Keeps the key frame in the data for the next frame, which refers to it.
  virtual uint32_t TakeReference(uint8_t* /*data*/, uint32_t /*length*/) { return MP_E_NOT_SUPPORTED; }
  // Tells the application of the frame that was taken last.
  virtual void Report() = 0;
  // Frames of sound or private data that the application alone gets, or nobody.
  virtual bool IsKeptFromDecoder() const { return false; }
  virtual uint32_t PushVideo() { return PushFrame(kChannelVideo, &video_); }
  uint32_t TakeFrame(uint8_t* data, uint32_t length, uint32_t* remaining);
  uint32_t PushFrame(StageChannel pin, void* record) {
    return Push(pin, frame_.codec, frame_.data, frame_.length, record);
  }
  // Tells the application of a private frame of one of the kinds that it can ask for.
  void TellAdditionData();

  const uint32_t format_;
  // The frame taken last. One that could not be read has no bytes, and still says how it is encrypted.
  _IDMX_FRMAE_INFO frame_ = {};
  bool unreadable_ = false;
  VIDEO_DEC_PARA video_ = {};
  AUDIO_DEC_PARA audio_ = {};
  INTEL_DEC_PARA private_ = {};
  uint32_t stream_index_ = 0;  // of the frame taken last, also when none has come since

 private:
  uint32_t Prepare();
  void DescribeVideo();
  void DescribeAudio();
  void DescribePrivate();
  bool IsSoundBeforeTurn() const;

  std::atomic<bool> is_file_ = true;
  std::atomic<bool> is_pushed_backwards_ = false;
  ForwardStamps stamps_;
  int32_t sound_start_ = 0;
  std::atomic<int32_t> sound_from_ = INT32_MIN;  // ms
  void* front_end_ = nullptr;
  Key key_;  // as the front end has it
};
