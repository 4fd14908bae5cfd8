/*
 * Opens a recording, has the index of its key frames built on a worker thread and answers lookups
 * in it. Registering a callback or waiting for the index starts the walk. RunWalk fills keys_ and
 * then sets complete_; until that is set the lookups fail, which keeps them away from a list that
 * is still growing. mutex_ guards just the callback and the walk's state.
 */
#include "FileOperator/IFileOpSource.h"

#include <algorithm>

#include "FileOperator/BlankRoom.h"

uint32_t IFileOpSource::OpenFile(const char* path, uint32_t system_format, std::span<const uint8_t> header) {
  path_ = path;
  // Copies as many bytes as header_ holds, whatever the length of the span: the caller must pass
  // at least that many.
  std::copy_n(header.begin(), header_.size(), header_.begin());
  if (!OpenRecording(path, system_format, &file_)) return kFileError;
  return GetFileInfo();
}

// The callback is cleared before the join, so that a walk which is just ending finds none. One
// that Tell has already copied may still be called.
void IFileOpSource::Close() {
  stopped_ = true;
  file_.Abandon();
  {
    std::lock_guard lock(mutex_);
    callback_ = {};
  }
  thread_.Join();
}

uint32_t IFileOpSource::RegisterIndexCallBack(const Callback& callback) {
  {
    std::lock_guard lock(mutex_);
    callback_ = callback;
  }
  if (callback.function) StartFileIndexThread();
  return kFileOk;
}

// A walk that still runs will tell a new callback, and one that is complete tells it again.
void IFileOpSource::StartFileIndexThread() {
  {
    std::lock_guard lock(mutex_);
    if (walk_ == Walk::kRunning) return;
    // A complete walk keeps its state: the new thread then only tells the callback, and
    // WaitForIndex needn't wait for it.
    if (walk_ != Walk::kComplete) walk_ = Walk::kRunning;
  }
  const auto self = shared_from_this();  // the callback may come before Start returns
  if (thread_.Start([self] { self->RunWalk(); })) return;
  std::lock_guard lock(mutex_);
  // Without a thread nobody would end the running state, and WaitForIndex would wait forever.
  if (walk_ == Walk::kRunning) walk_ = Walk::kIncomplete;
}

void IFileOpSource::RunWalk() {
  if (!complete_) {
    bool complete = false;
    keys_.RemoveAll();  // of a walk that failed
    try {
      const bool walked = SetFileIndex();
      keys_.DropDoubtful();
      complete = walked;
    } catch (const std::exception&) {  // no memory
    }
    // Set before walk_, so that whoever WaitForIndex lets go on finds the lookups open.
    complete_ = complete;
    std::lock_guard lock(mutex_);
    walk_ = complete ? Walk::kComplete : Walk::kIncomplete;
    walk_ended_.notify_all();
  }
  if (complete_) Tell("Index createdone!!");
}

void IFileOpSource::Tell(const char* text) {
  Callback callback;
  {
    std::lock_guard lock(mutex_);
    callback = callback_;
  }
  // Called on a copy and without the lock, since the callback may call Close or register another,
  // and both take mutex_.
  if (callback.function) callback.function(callback.handle, text, callback.user);
}

bool IFileOpSource::WaitForIndex() {
  if (!complete_) StartFileIndexThread();
  std::unique_lock lock(mutex_);
  walk_ended_.wait(lock, [&] { return walk_ != Walk::kRunning; });
  return walk_ == Walk::kComplete;
}

uint32_t IFileOpSource::GetFileIndex(FILEANA_KEYFRAME_NODE* first, uint32_t* count) {
  if (!complete_) return kFileFailed;
  if (first && keys_.PointToHead()) *first = *keys_.PointToHead();
  if (count) *count = keys_.GetNodeCount();
  return kFileOk;
}

uint32_t IFileOpSource::GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                                     FILEANA_KEYFRAME_NODE* found) {
  if (type == 2 && !time) return kFileArgument;
  if (!complete_) return kFileFailed;
  const FILEANA_KEYFRAME_NODE* node = type == 0   ? keys_.FindNodeByFrameNum(frame)
                                      : type == 1 ? keys_.FindNodeByTimeStamp(time_stamp)
                                                  : keys_.FindNodeBySysTime(*time);
  if (!node) return kFileFailed;
  if (found) *found = *node;
  return kFileOk;
}

uint32_t IFileOpSource::GetFileIndexProgress(float* percent) const {
  // The position is capped at the file's size, and the divisor is at least 1: 50 of 200 bytes give
  // 25, an empty file gives 0 until its walk is complete.
  const double walked = static_cast<double>(std::min<uint64_t>(walked_, file_.Size()));
  *percent =
      complete_ ? 100.0f : static_cast<float>(100 * walked / static_cast<double>(std::max<uint64_t>(file_.Size(), 1)));
  return kFileOk;
}
