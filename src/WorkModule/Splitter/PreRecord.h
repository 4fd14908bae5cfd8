#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/MediaTypes.h"

class CDataCtrl;

// Keeps copies of the latest frames while pre-recording is on, so that a record can begin before it was asked
// for. This system has no packer to write one: the list is kept, and nothing is delivered.
class CPreRecord {
 public:
  static constexpr uint32_t kNoStart = 0xFFFFFFFF;

  CPreRecord();
  ~CPreRecord();
  CPreRecord(const CPreRecord&) = delete;
  CPreRecord& operator=(const CPreRecord&) = delete;

  uint32_t Switch(int on, const _MP_MEDIA_INFO_* info);
  bool IsOn() const { return on_; }
  // start: the time stamp of the first frame of the record; smart streams may begin at any key frame.
  uint32_t Register(MP_PreRecordCB function, void* user, uint32_t start, bool smart);

  // Each drops the oldest frame when the list is full.
  void Add(uint32_t codec, uint8_t* data, uint32_t length, const VIDEO_DEC_PARA& record);
  void Add(uint32_t codec, uint8_t* data, uint32_t length, const AUDIO_DEC_PARA& record);
  void Add(uint32_t codec, uint8_t* data, uint32_t length, const INTEL_DEC_PARA& record);

 private:
  template <class Record>
  void Copy(uint32_t kind, uint32_t codec, uint8_t* data, uint32_t length, const Record& record);
  void MPreRecordThread();
  bool TakeStart();

  std::mutex switch_mutex_;
  std::mutex mutex_;  // of all below; not held while the thread is waited for
  std::condition_variable changed_;
  std::atomic<bool> on_ = false;
  std::unique_ptr<CDataCtrl> list_;
  MP_PreRecordCB function_ = nullptr;
  void* user_ = nullptr;
  uint32_t start_ = 0;
  bool started_ = false;
  ZR_THREAD thread_ = nullptr;
};
