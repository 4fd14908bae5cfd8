#pragma once

#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/Stages.h"
#include "common/StreamHeader.h"

// The source of a pushed stream. The application appends bytes to the ring buffer while the player's reading
// thread hands them to the splitter, so no lock is held while the splitter works or the application is called.
class CStreamSource final : public ISource {
 public:
  CStreamSource(ISourceStage* stage, int channel);
  ~CStreamSource() override { Close(); }

  uint32_t OpenFile(const char*, int*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t OpenStream(const _MP_STREAM_DATA_* header, int* channels) override;
  uint32_t Close() override;
  uint32_t OutputData(int channel) override;
  uint32_t InputData(const _MP_STREAM_DATA_* data, int channel) override;
  uint32_t ReadData(_MP_DATA_* data, int channel) override;
  uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info) override;
  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value) override;
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) override;
  uint32_t ClearBuffer(int channel) override;
  uint32_t ResetSourceBufFlag(int channel) override;
  uint32_t RegisterSourceBufCB(uint32_t threshold, MP_SourceBufCB function, void* user) override;
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) override;
  uint32_t ResetModual() override { return Close(); }
  int HasFileIndex() override { return 0; }

  // The position of a stream is the application's business.
  uint32_t SetPosition(_MP_POS_TYPE_, _MP_POS_INFO_) override { return MP_OK; }
  uint32_t GetPosition(_MP_POS_TYPE_, _MP_POS_INFO_&) override { return MP_E_NOT_SUPPORTED; }
  uint32_t RegisterFileIndexCB(MP_FileIndexCB, void*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t GetVideoResolution(uint32_t*, uint32_t*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t BackPlayReadData() override { return MP_E_NOT_SUPPORTED; }
  uint32_t GetFileIndexInfo(_MP_POS_TYPE_, uint32_t, FILEINDEX_INFO*) override { return 0; }
  uint32_t GetKeyFramePos(_MP_POS_TYPE_, uint32_t, MP_FRAME_POS*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t GetNextKeyFramePos(_MP_POS_TYPE_, uint32_t, MP_FRAME_POS*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t GetPreviousKeyFrameNum(uint32_t, uint32_t*) override { return MP_E_NOT_SUPPORTED; }
  int GetSmartH264orH265Flag() override { return 0; }
  uint32_t SendBigIFrame() override { return MP_E_NOT_SUPPORTED; }
  uint32_t SetBackPlayStartFrame(_MP_POS_TYPE_, uint32_t) override { return MP_E_NOT_SUPPORTED; }

 private:
  struct LowBufferCallback {
    MP_SourceBufCB function = nullptr;
    void* user = nullptr;
    uint32_t threshold = 0;
  };

  void ReportUnknownHeader();
  void SendMediaHeader(const StreamHeader& header);
  void TellLowBuffer(CCycleBuf& buffer);

  ISourceStage* const stage_;
  const int channel_;

  // Guards everything below.
  CMPMutex mutex_;
  CCycleBuf* buffer_ = nullptr;  // the stage's
  bool is_open_ = false;
  StreamHeader header_;
  _MP_VIDEO_DESC_ video_ = {};
  _MP_AUDIO_DESC_ audio_ = {};
  bool header_sent_ = false;
  bool at_end_ = false;   // the application has no more
  bool refused_ = false;  // a chunk had no room since the last delivery
  bool told_low_ = false;
  uint32_t useless_ = 0;  // bytes that are no whole unit; the splitter waits for more
  LowBufferCallback low_buffer_;
  MP_RunTimeInfoCB run_time_info_ = nullptr;
  void* run_time_info_user_ = nullptr;
};
