#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "FileOperator/BlankRoom.h"
#include "ZR_CrossPlatformLib/ZR_IO.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "ZelvoFile.h"
#include "common/Stages.h"
#include "src/WorkModule/Source/BufferDelivery.h"
#include "src/WorkModule/Source/KeyFrameIndex.h"
#include "src/WorkModule/Source/PictureNumbers.h"
#include "src/WorkModule/Source/SmartStarts.h"

// The source of a recorded file. It hands the splitter the file's bytes, or, where the splitter reads the file
// itself (MP4 and AVI), the path. File analysis describes the file and, when the application wants to be told,
// builds the index of its key frames on a thread of its own; the index is what positions are found by.
class CFileSource final : public ISource {
 public:
  CFileSource(ISourceStage* stage, int channel);
  ~CFileSource() override { Close(); }

  uint32_t OpenFile(const char* path, int* channels) override;
  uint32_t OpenStream(const _MP_STREAM_DATA_*, int*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t Close() override;
  uint32_t ResetModual() override { return Close(); }
  int IsFileSource() override { return 1; }
  uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info) override;
  uint32_t GetVideoResolution(uint32_t* width, uint32_t* height) override;
  int GetSmartH264orH265Flag() override { return is_smart_; }

  // Delivery
  uint32_t OutputData(int channel) override;
  uint32_t ReadData(_MP_DATA_* data, int channel) override;
  uint32_t InputData(const _MP_STREAM_DATA_*, int) override { return MP_E_NOT_SUPPORTED; }
  uint32_t ClearBuffer(int channel) override;
  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value) override;
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) override;
  uint32_t ResetSourceBufFlag(int) override { return MP_E_NOT_SUPPORTED; }
  uint32_t RegisterSourceBufCB(uint32_t, MP_SourceBufCB, void*) override { return MP_E_NOT_SUPPORTED; }
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB, void*) override { return MP_OK; }

  // Position
  uint32_t SetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) override;
  uint32_t GetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_& position) override;
  uint32_t SetBackPlayStartFrame(_MP_POS_TYPE_ type, uint32_t value) override;
  uint32_t BackPlayReadData() override;
  uint32_t SendBigIFrame() override;

  // Index. It may be asked from any thread, the one that builds it included.
  uint32_t RegisterFileIndexCB(MP_FileIndexCB function, void* user) override;
  int HasFileIndex() override;
  bool IsClockSetBack() override;
  bool MayHaveAnalysis(uint64_t begin, uint64_t end) override;
  bool HasNumbers() override;
  uint32_t GetNumberAt(uint32_t time, uint32_t* number) override;
  uint32_t GetTimeOf(uint32_t number, uint32_t* time) override;
  uint32_t GetFileIndexInfo(_MP_POS_TYPE_ type, uint32_t value, FILEINDEX_INFO* info) override;
  uint32_t GetKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position) override;
  uint32_t GetNextKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position) override;
  uint32_t GetPreviousKeyFrameNum(uint32_t frame, uint32_t* key_frame) override;
  uint32_t GetRefValue(uint8_t* buffer, uint32_t* size) override;
  uint32_t GetRefValueEx(uint8_t* buffer, uint32_t* size) override;
  uint32_t SetRefValue(const uint8_t* data, int length) override;

 private:
  using Index = std::shared_ptr<const KeyFrames>;
  enum class IndexState { kNone, kComplete, kRevised };

  // The first stream of each kind, with its own copies of the times.
  struct Description {
    uint32_t kind = 0;
    uint32_t video_count = 0;
    uint32_t audio_count = 0;
    uint32_t private_count = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    _MP_VIDEO_DESC_ video = {};
    _MP_VIDEO_DESC_ counted_video = {};  // the same, once the index knows how many frames there are
    bool is_counted = false;
    _MP_AUDIO_DESC_ audio = {};
    _MP_SYSTEM_TIME_ start = {};
    _MP_SYSTEM_TIME_ end = {};
  };
  struct ReversePlay {
    _MP_POS_TYPE_ type = MP_POS_TIME;
    uint32_t value = 0;
    bool started = false;    // the value has been looked up
    size_t groups_left = 0;  // before the one that is being played
    bool group_done = true;
    uint64_t group_left = 0;  // bytes
    uint32_t next_frame = 0;  // of a file that the splitter reads
    uint32_t end_frame = 0;
  };

  uint32_t CheckFileInfoByFP();
  void CopyFileInfo(const FILEANA_INFO& info);
  void FileInfo2MediaInfo(const FILEANA_INFO& info);
  static void Index_CallBack(void* library, const char* text, void* user);
  void FileIndex_CallBack(void* library, const char* text);
  void TellIndex(uint32_t result);
  const _MP_VIDEO_DESC_& CurrentVideo() const {
    return description_.is_counted ? description_.counted_video : description_.video;
  }
  uint32_t GetFileIndexByFP(Index* index);
  void NumberPictures(const Index& index, uint32_t counted);
  std::shared_ptr<PictureNumbers> Numbers();
  uint32_t FindForQuestion(_MP_POS_TYPE_ type, uint32_t value, const void* result, Index* index, size_t* key);
  uint32_t ExportIndex(uint32_t record_size, uint8_t* buffer, uint32_t* size);

  bool IsReadBySplitter() const { return TraitsOfContainer(system_format_).read_by_splitter; }
  uint32_t AskSplitter(uint32_t* frame);
  CCycleBuf* Buffer();
  uint32_t Fill(CCycleBuf& buffer);
  Delivery ReadOn(std::unique_lock<CMPMutex>& lock, CCycleBuf& buffer);

  uint32_t SeekTo(uint64_t position);
  uint32_t LastFrame();
  uint32_t StartGroup(const Index& index);
  uint32_t MPEG4BackPlayReadData(const KeyFrames& keys);
  KeyFrame StartAt(const Index& index, size_t* i);
  uint32_t LoadReference(const KeyFrame& key);
  uint32_t MoveToStart(uint64_t* place);

  ISourceStage* const stage_;
  const int channel_;

  // Set by OpenFile, before anyone else comes.
  std::atomic<uint32_t> system_format_ = kFormatNone;
  std::atomic<bool> is_smart_ = false;
  std::string path_;
  uint64_t file_size_ = 0;
  uint64_t data_start_ = 0;

  // Guards the file, the buffer and the state of delivery.
  CMPMutex mutex_;
  ZR_FILE file_ = nullptr;
  std::array<uint8_t, _VEK_MEDIAINFO_::kSize> header_ = {};
  CCycleBuf* buffer_ = nullptr;  // the stage's
  bool header_delivered_ = false;
  bool need_read_ = true;
  bool end_of_file_ = false;
  BlankRoom blank_;
  uint32_t sought_frame_ = 0;
  ReversePlay reverse_;
  std::vector<uint8_t> reference_;       // the frame that a smart-coded key frame needs; empty when it needs none
  std::unique_ptr<SmartStarts> starts_;  // for an index that the application kept

  // Guards what file analysis writes, and is taken behind the other.
  std::mutex index_mutex_;
  void* analysis_ = nullptr;
  Description description_;
  IndexState index_state_ = IndexState::kNone;
  Index index_;
  bool index_was_kept_ = false;  // by the application
  std::shared_ptr<PictureNumbers> numbers_;
  MP_FileIndexCB file_index_ = nullptr;
  void* file_index_user_ = nullptr;
};
