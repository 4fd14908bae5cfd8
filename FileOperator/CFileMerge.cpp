/*
 * Joins pooled files and clips into one output on a thread of its own. AddToFilePool admits only
 * files that match the first; MergeFiles checks the pool, opens the writer and starts the thread,
 * which takes nodes from the front, analyses each file again and copies it. mutex_ guards the pool
 * and the callback, while state_ tells the other calls how far the merge has come. A callback has
 * to be registered beforehand, as MergeFiles starts nothing without one.
 */
#include "FileOperator/CFileMerge.h"

#include <algorithm>
#include <filesystem>

#include "FileOperator/AnalyzeFile.h"

namespace {

constexpr size_t kMostFiles = 100;

}  // namespace

void CFileMerge::RegisterCallBack(const Callback& callback) {
  std::lock_guard lock(mutex_);
  callback_ = callback;
}

uint32_t CFileMerge::AddToFilePool(const FILE_NODE& node, const FILEANA_INFO& source, uint64_t size) {
  if (IsRunning()) return kFileNotReady;
  std::lock_guard lock(mutex_);
  has_pool_ = true;
  Kind kind = {source.system_format, source.video[0]->codec, source.audio[0]->codec};
  // Clips that were stored earlier don't name these, nor need to.
  const bool may_be_unnamed = kind.video_codec == kCodecMpeg2 || kind.video_codec == kCodecMjpeg;
  if (kind.system_format != kFormatOwn && may_be_unnamed) kind.video_codec = kCodecNone;
  // An empty pool takes on the kind of the next file, and the byte count for the progress starts
  // again.
  if (pool_.empty()) {
    kind_ = kind;
    total_ = 0;
  }
  // A file without sound fits any other. The first one with sound then sets the codec, so a silent
  // file, one with codec 1 and one with codec 2 fail at the third.
  const bool same_sound = !kind_.audio_codec || !kind.audio_codec || kind_.audio_codec == kind.audio_codec;
  if (kind.system_format != kind_.system_format || kind.video_codec != kind_.video_codec || !same_sound) {
    return kFileNotSupported;
  }
  if (pool_.size() == kMostFiles) return kFileNoRoom;
  if (kind.audio_codec) kind_.audio_codec = kind.audio_codec;
  total_ += size;
  pool_.push_back(node);
  return kFileOk;
}

uint32_t CFileMerge::ClearFilePool() {
  if (IsRunning()) return kFileNotReady;
  std::lock_guard lock(mutex_);
  // has_pool_ stays set once a file was offered, so clearing an emptied pool succeeds, but
  // clearing before any offer is an argument error.
  if (!has_pool_) return kFileArgument;
  pool_.clear();
  return kFileOk;
}

bool CFileMerge::TakeNode(FILE_NODE* node) {
  std::lock_guard lock(mutex_);
  if (pool_.empty()) return false;
  *node = std::move(pool_.front());
  pool_.pop_front();
  return true;
}

uint32_t CFileMerge::MergeFiles(const char* output) {
  if (!output) return kFileArgument;
  if (IsRunning()) return kFileNotReady;
  {
    std::lock_guard lock(mutex_);
    if (!callback_.function) return kFileOk;
    if (pool_.empty()) return kFileNotReady;
    const auto is_output = [&](const FILE_NODE& node) {
      std::error_code error;
      return std::filesystem::equivalent(node.path, output, error);
    };
    if (std::ranges::any_of(pool_, is_output)) return kFileArgument;
  }
  // The last thread may still be using writer_, so it has to end before the writer is replaced.
  thread_.Join();
  // An earlier Stop leaves this set, which would end the new merge before its first file.
  stopped_ = false;
  writer_ = std::make_unique<ClipWriter>();
  if (!writer_->Open(output)) return kFileError;
  // Set before the start: a short merge may be done before Start returns, and setting it later
  // would overwrite kDone.
  state_ = State::kRunning;
  const auto self = shared_from_this();  // the callback may come before Start returns
  if (thread_.Start([self] { self->SRC_VEK_FileMergeThread(); })) return kFileOk;
  state_ = State::kIdle;
  return kFileNoMemory;
}

void CFileMerge::Stop() {
  // CopyFiles looks at this before each file, so Join may have to wait for the one being copied.
  stopped_ = true;
  thread_.Join();
}

void CFileMerge::SRC_VEK_FileMergeThread() {
  bool copied = false;
  // An exception that left the thread's function would end the process.
  try {
    copied = CopyFiles();
  } catch (const std::exception&) {  // no memory
  }
  Callback callback;
  {
    std::lock_guard lock(mutex_);
    // Copied so that the callback runs without the lock and may itself call functions that take
    // it.
    callback = callback_;
    if (stopped_) pool_.clear();
  }
  // Close stands before copied because && would otherwise skip it after a failed copy.
  const bool is_done = writer_->Close() == kFileOk && copied;
  // Set before the callback, which therefore already sees a progress of 100.
  state_ = is_done ? State::kDone : State::kIdle;
  if (is_done && callback.function) callback.function(callback.handle, "Merge Files Done!!", callback.user);
}

// False when a file failed, which leaves those behind it in the pool, or when it was stopped before the last.
bool CFileMerge::CopyFiles() {
  FILE_NODE node;
  while (!stopped_ && TakeNode(&node)) {
    const auto source = AnalyzeFile(node.path.c_str());
    rebase_.BeginFile();
    if (!source || writer_->Copy(*source, node, &rebase_) != kFileOk) return false;
  }
  std::lock_guard lock(mutex_);
  return pool_.empty();
}

std::optional<float> CFileMerge::GetMergeProgress() const {
  // Read once, since the thread may change it between the two tests.
  const State state = state_;
  if (state == State::kIdle) return {};
  if (state == State::kDone) return 100.0f;
  std::lock_guard lock(mutex_);
  const double part = total_ ? static_cast<double>(writer_->Written()) / static_cast<double>(total_) : 0;
  // 150 of 600 bytes give 25. A clip is counted only up to the start of its last key frame, so
  // more may be written than total_ says, and the result is capped.
  return static_cast<float>(std::min(100 * part, 100.0));
}
