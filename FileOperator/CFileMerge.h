#pragma once

#include <deque>
#include <optional>

#include "FileOperator/ClipWriter.h"

// Joins files of one kind on a thread of its own, which shares ownership: the callback may let go of everything.
class CFileMerge : public std::enable_shared_from_this<CFileMerge> {
 public:
  using Callback = IFileOpSource::Callback;

  void RegisterCallBack(const Callback& callback);
  // source: the analysed file. size: the bytes to be copied.
  uint32_t AddToFilePool(const FILE_NODE& node, const FILEANA_INFO& source, uint64_t size);
  uint32_t ClearFilePool();
  uint32_t MergeFiles(const char* output);
  // Waits for the end of the file that is being copied.
  void Stop();

  bool IsRunning() const { return state_ == State::kRunning; }
  // Of the merge that runs or is done; nothing when there is none.
  std::optional<float> GetMergeProgress() const;

 private:
  enum class State { kIdle, kRunning, kDone };
  // What all files of a pool have in common.
  struct Kind {
    uint32_t system_format = 0;
    uint32_t video_codec = 0;
    uint32_t audio_codec = 0;
  };

  void SRC_VEK_FileMergeThread();
  bool CopyFiles();
  bool TakeNode(FILE_NODE* node);

  mutable std::mutex mutex_;  // a leaf: the callback and the pool
  Callback callback_;
  std::deque<FILE_NODE> pool_;
  bool has_pool_ = false;
  Kind kind_;
  uint64_t total_ = 0;  // bytes to be copied

  FrameRebase rebase_;
  std::unique_ptr<ClipWriter> writer_;
  std::atomic<State> state_ = State::kIdle;
  std::atomic<bool> stopped_ = false;
  WorkThread thread_;
};
