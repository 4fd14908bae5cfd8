#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "FileOperator/FileDescription.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/InputFile.h"

// One analysed file. Its description is complete when it is opened; the index of its key frames is built by a walk
// over the whole file, on a thread of its own that begins with the first index callback.
//
// The walk shares ownership of the source: an application that hears that the index is ready may at once let go of
// the file, on that very thread.
class IFileOpSource : public std::enable_shared_from_this<IFileOpSource> {
 public:
  struct Callback {
    FILEOP_CALLBACK function = nullptr;
    void* handle = nullptr;
    void* user = nullptr;
  };

  virtual ~IFileOpSource() = default;
  IFileOpSource(const IFileOpSource&) = delete;
  IFileOpSource& operator=(const IFileOpSource&) = delete;

  // header: the 40 bytes of the file's media header.
  uint32_t OpenFile(const char* path, std::span<const uint8_t> header);
  // Ends the walk. Waits for it, unless it is the walk's thread that asks.
  void Close();

  const FILEANA_INFO& Info() const { return description_.Info(); }
  virtual uint32_t RegisterIndexCallBack(const Callback& callback);
  // The first key frame, whose links lead to the others, and how many there are.
  virtual uint32_t GetFileIndex(FILEANA_KEYFRAME_NODE* first, uint32_t* count);
  // Finds a key frame by frame number (0), time stamp (1) or calendar time (2), and moves the reading position there.
  virtual uint32_t GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                                FILEANA_KEYFRAME_NODE* found);
  virtual uint32_t GetFileIndexProgress(float* percent) const;
  virtual uint32_t GetFrameNum(uint64_t* /*first*/, uint64_t* /*last*/) const { return kFileNotSupported; }

  // Waits for the end of the walk; whether it completed the index.
  bool WaitForIndex();

  // The next bytes from the reading position on; none at the end of the file.
  size_t ReadFileData(std::span<uint8_t> out);
  void SetSourceFilePointer(uint64_t position) { read_position_ = position; }

 protected:
  IFileOpSource() = default;

  // Fills description_ from file_.
  virtual uint32_t GetFileInfo(std::span<const uint8_t> header) = 0;
  // Fills keys_. False when it was stopped or failed; then there is no index.
  virtual bool SetFileIndex() = 0;

  bool IsStopped() const { return stopped_; }
  void SetWalked(uint64_t position) { walked_ = position; }
  void TellRevised() { Tell("Index revise!!"); }

  std::string path_;
  zelvo::InputFile file_;
  FileDescription description_;
  CKeyFrameList keys_;  // the walk's until it has ended

 private:
  enum class Walk { kNone, kRunning, kComplete, kIncomplete };

  static void* SRC_VEK_FileIndexThread(void* source);
  void RunWalk();
  void Tell(const char* text);

  std::mutex mutex_;  // a leaf: the callback, the walk's state and its thread
  std::condition_variable walk_ended_;
  Callback callback_;
  Walk walk_ = Walk::kNone;
  ZR_THREAD thread_ = nullptr;
  std::atomic<std::thread::id> walker_;
  std::atomic<bool> stopped_ = false;
  std::atomic<bool> complete_ = false;
  std::atomic<uint64_t> walked_ = 0;  // bytes
  uint64_t read_position_ = 0;
};

// Null for a format that has none.
std::shared_ptr<IFileOpSource> CreateFileOpSource(uint32_t system_format);
