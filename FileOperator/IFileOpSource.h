#pragma once

#include <condition_variable>
#include <memory>
#include <string>

#include "FileOperator/IFileDemux.h"
#include "FileOperator/WorkThread.h"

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
  uint32_t OpenFile(const char* path, uint32_t system_format, std::span<const uint8_t> header);
  // Ends the walk. Waits for it, unless it is the walk's thread that asks.
  void Close();

  const FILEANA_INFO& Info() const { return description_.Info(); }
  virtual uint32_t RegisterIndexCallBack(const Callback& callback);
  // The first key frame, whose links lead to the others, and how many there are.
  virtual uint32_t GetFileIndex(FILEANA_KEYFRAME_NODE* first, uint32_t* count);
  // Finds a key frame by frame number (0), time stamp (1) or calendar time (2).
  virtual uint32_t GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                                FILEANA_KEYFRAME_NODE* found);
  virtual uint32_t GetFileIndexProgress(float* percent) const;
  virtual uint32_t GetFrameNum(uint64_t* /*first*/, uint64_t* /*last*/) const { return kFileNotSupported; }

  // Waits for the end of a walk, which begins if there was none; whether it completed the index.
  bool WaitForIndex();

  // Reads the file, and must not outlast the source. Null for files that aren't read packet by packet.
  virtual std::unique_ptr<IFileDemux> CreateDemux() { return nullptr; }

 protected:
  IFileOpSource() = default;

  // Fills description_ from file_.
  virtual uint32_t GetFileInfo() = 0;
  // Fills keys_. False when it was stopped or failed; then there is no index.
  virtual bool SetFileIndex() = 0;

  bool IsStopped() const { return stopped_; }
  void SetWalked(uint64_t position) { walked_ = position; }
  void TellRevised() { Tell("Index revise!!"); }

  std::string path_;
  zelvo::InputFile file_;
  IFileDemux::Header header_ = {};
  FileDescription description_;
  CKeyFrameList keys_;  // the walk's until it has ended

 private:
  enum class Walk { kNone, kRunning, kComplete, kIncomplete };

  void StartFileIndexThread();
  void RunWalk();
  void Tell(const char* text);

  std::mutex mutex_;  // a leaf: the callback and the walk's state
  std::condition_variable walk_ended_;
  Callback callback_;
  Walk walk_ = Walk::kNone;
  std::atomic<bool> stopped_ = false;
  std::atomic<bool> complete_ = false;
  std::atomic<uint64_t> walked_ = 0;  // bytes
  WorkThread thread_;
};

// Null for a format that has none.
std::shared_ptr<IFileOpSource> CreateFileOpSource(uint32_t system_format);
