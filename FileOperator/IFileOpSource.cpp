#include "FileOperator/IFileOpSource.h"

#include <algorithm>

uint32_t IFileOpSource::OpenFile(const char* path, std::span<const uint8_t> header) {
  path_ = path;
  if (!file_.Open(path)) return kFileError;
  return GetFileInfo(header);
}

void IFileOpSource::Close() {
  stopped_ = true;
  ZR_THREAD thread;
  {
    std::lock_guard lock(mutex_);
    callback_ = {};
    thread = std::exchange(thread_, nullptr);
  }
  if (!thread) return;
  // The walk's own thread, when it is here inside a callback, ends by itself.
  if (walker_ != std::this_thread::get_id()) ZR_WaitForThreadEnd(thread);
  ZR_DestroyThread(thread);
}

uint32_t IFileOpSource::RegisterIndexCallBack(const Callback& callback) {
  ZR_THREAD ended = nullptr;
  {
    std::lock_guard lock(mutex_);
    callback_ = callback;
    // A walk that still runs will tell the new callback.
    if (!callback.function || walk_ == Walk::kRunning) return kFileOk;
    ended = std::exchange(thread_, nullptr);
  }
  if (ended) {
    ZR_WaitForThreadEnd(ended);
    ZR_DestroyThread(ended);
  }
  auto self = std::make_unique<std::shared_ptr<IFileOpSource>>(shared_from_this());
  std::lock_guard lock(mutex_);
  if (walk_ != Walk::kComplete) walk_ = Walk::kRunning;
  thread_ = ZR_CreateThread(nullptr, SRC_VEK_FileIndexThread, self.get());
  if (thread_) {
    self.release();
  } else if (walk_ == Walk::kRunning) {
    walk_ = Walk::kIncomplete;
  }
  return kFileOk;
}

void* IFileOpSource::SRC_VEK_FileIndexThread(void* source) {
  const std::unique_ptr<std::shared_ptr<IFileOpSource>> self(static_cast<std::shared_ptr<IFileOpSource>*>(source));
  (*self)->RunWalk();
  return nullptr;
}

void IFileOpSource::RunWalk() {
  walker_ = std::this_thread::get_id();
  if (!complete_) {
    const bool complete = SetFileIndex();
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
  if (callback.function) callback.function(callback.handle, text, callback.user);
}

bool IFileOpSource::WaitForIndex() {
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
  if (type < 0 || type > 2 || (type == 2 && !time)) return kFileArgument;
  if (!complete_) return kFileFailed;
  const FILEANA_KEYFRAME_NODE* node = type == 0   ? keys_.FindNodeByFrameNum(frame)
                                      : type == 1 ? keys_.FindNodeByTimeStamp(time_stamp)
                                                  : keys_.FindNodeBySysTime(*time);
  if (!node) return kFileFailed;
  if (found) *found = *node;
  read_position_ = node->file_position;
  return kFileOk;
}

uint32_t IFileOpSource::GetFileIndexProgress(float* percent) const {
  const double walked = static_cast<double>(std::min<uint64_t>(walked_, file_.Size()));
  *percent =
      complete_ ? 100.0f : static_cast<float>(100 * walked / static_cast<double>(std::max<uint64_t>(file_.Size(), 1)));
  return kFileOk;
}

size_t IFileOpSource::ReadFileData(std::span<uint8_t> out) {
  const size_t read = file_.ReadAt(read_position_, out);
  read_position_ += read;
  return read;
}
