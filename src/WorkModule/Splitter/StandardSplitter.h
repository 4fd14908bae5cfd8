#pragma once

#include <atomic>
#include <vector>

#include "src/WorkModule/Splitter/FrontEndSplitter.h"

// What the splitters of MPEG-2 streams and of RTP share beyond the own format's: a second video stream, what they
// tell the application of encryption, watermarks and private data, and the smart streams.
//
// A smart stream has few key frames, and its P frames refer to them over long distances. When such a stream is
// played backwards, the decoder gets the last key frame again before each frame that refers to it.
class CStandardSplitter : public CFrontEndSplitter {
 public:
  uint32_t RegisterPreRecordCallBack(MP_PreRecordCB function, void* user, uint32_t start) override;
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) override;
  uint32_t InputDataToList() override;
  // kind 2: forward play follows, 4: reverse play.
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra) override;
  uint32_t GetChanIndex(uint32_t* index) override;
  using CFrontEndSplitter::SplitData;
  uint32_t SplitData(_MP_DATA_* in, _MP_DATA_* out) override;
  uint32_t ResetSplit() override;
  uint32_t ResetModual() override;

  // type: 3 for a P frame that refers to the key frame, 2 for another one; untouched with MP_E_PARAMETER for
  // all others.
  static uint32_t CheckSmartFrameType(const uint8_t* data, uint32_t length, uint32_t* type);
  uint32_t FillupBigIFrame(const VIDEO_DEC_PARA* record, const uint8_t* data, uint32_t length);

 protected:
  using CFrontEndSplitter::CFrontEndSplitter;

 private:
  void Report() override;
  void ReportEncryption();
  bool IsKeptFromDecoder() const override;
  uint32_t PushVideo() override;
  uint32_t TakeReference(uint8_t* data, uint32_t length) override;
  void RepeatBigIFrame();
  // Once a frame has said so, for good.
  bool IsSmart();

  // As the application was told last.
  uint32_t told_video_ = 0;
  uint32_t told_audio_ = 0;

  std::atomic<bool> smart_ = false;
  bool reverse_ = false;
  bool list_path_ = false;
  bool reference_due_ = false;  // the key frame below goes before the next frame
  std::vector<uint8_t> big_i_;
  VIDEO_DEC_PARA big_i_record_ = {};
};
