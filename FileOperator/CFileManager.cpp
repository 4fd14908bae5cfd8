/*
 * Serves one handle by passing its calls to the analysed file in source_, its packet reader in
 * demux_ and the merge job in merge_. Seeking, reading and the index callback need a successful
 * OpenFile first. GetClip and AddToFilePool call OpenFile themselves, so they replace the open
 * file and lose the reading position. A merge analyses its pooled files anew on its own thread and
 * doesn't depend on source_.
 */
#include "FileOperator/CFileManager.h"

#include <cstring>
#include <filesystem>

#include "FileOperator/AnalyzeFile.h"

CFileManager::~CFileManager() {
  // The merge thread has to end first, because its callback is given this object as the handle.
  merge_->Stop();
  Close();
}

void CFileManager::Close() {
  if (source_) source_->Close();
  demux_.reset();
  source_.reset();
}

uint32_t CFileManager::OpenFile(const char* path, FILEANA_INFO* info) {
  if (!path || !info) return kFileArgument;
  // A path of 256 characters passes and one of 257 doesn't. A refusal here keeps the file that is
  // open, while a failed analysis below leaves none.
  if (strnlen(path, kLongestPath + 1) > kLongestPath) return kFileError;
  Close();
  source_ = AnalyzeFile(path);
  if (!source_) return kFileFailed;
  *info = source_->Info();
  return kFileOk;
}

uint32_t CFileManager::RegisterCallBack(int type, FILEOP_CALLBACK callback, void* user) {
  if (type < 1 || type > 3) return kFileFailed;
  // The merge callback can be set before any file is open; the other types need a source.
  if (type == 2) {
    merge_->RegisterCallBack({callback, this, user});
    return kFileOk;
  }
  if (!source_) return kFileNotReady;
  // Steps backwards come through the index callback.
  return type == 3 ? uint32_t{kFileOk} : source_->RegisterIndexCallBack({callback, this, user});
}

uint32_t CFileManager::GetProgress(int type, float* percent) const {
  if (type < 1 || type > 3) return kFileFailed;
  if (type == 2) {
    // percent is written in either case: without a merge it becomes 0 and the result is
    // kFileNotReady.
    const auto progress = merge_->GetMergeProgress();
    *percent = progress.value_or(0);
    return progress ? kFileOk : kFileNotReady;
  }
  return source_ && !merge_->IsRunning() ? source_->GetFileIndexProgress(percent) : uint32_t{kFileNotReady};
}

uint32_t CFileManager::GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                                    FILEANA_KEYFRAME_NODE* found) {
  if (!source_) return kFileNotReady;
  if (type < 0 || type > 2) return kFileArgument;
  FILEANA_KEYFRAME_NODE node = {};
  // The search fills a local node, so a failure leaves both the caller's node and the reader where
  // they were.
  if (const uint32_t result = source_->GetFilePosBy(type, time, frame, time_stamp, &node)) return result;
  if (found) *found = node;
  if (!demux_) demux_ = source_->CreateDemux();
  // A source without a demuxer can still be searched; then only the node is returned.
  if (demux_) demux_->MoveTo(node.file_position, node.time_stamp);
  return kFileOk;
}

uint32_t CFileManager::GetPacket(PACKET_INFO_EX* packet) {
  if (!packet) return kFileArgument;
  if (!source_) return kFileNotReady;
  if (!demux_) demux_ = source_->CreateDemux();
  if (!demux_) return kFileNotSupported;
  return demux_->GetPacket(packet) ? kFileOk : kFileFailed;
}

// The loop walks back from the frame at the start time: at position 5000 with a reference_distance
// of 1200 it stops at the first node at or before 3800, or at the head of the list. It changes the
// caller's copy, not the index.
uint32_t CFileManager::FindClip(const CLIP_INFO& clip, FILEANA_KEYFRAME_NODE* first, FILEANA_KEYFRAME_NODE* last) {
  const auto find = [&](uint64_t time, FILEANA_KEYFRAME_NODE* found) {
    // A time beyond 32 bits becomes the largest one instead of wrapping round to an early one.
    return source_->GetFilePosBy(1, nullptr, 0, static_cast<uint32_t>(std::min<uint64_t>(time, UINT32_MAX)), found);
  };
  const bool is_found =
      source_->WaitForIndex() && find(clip.start, first) == kFileOk && find(clip.end, last) == kFileOk;
  if (!is_found) return kFileFailed;
  // A clip stands alone: it begins with the key frame that a smart-coded picture refers to.
  const uint64_t begin = first->file_position - first->reference_distance;
  while (first->previous && first->file_position > begin) *first = *first->previous;
  return kFileOk;
}

uint32_t CFileManager::GetClip(const char* path, const CLIP_INFO* clip, const char* output) {
  if (!path || !clip || !output || clip->start > clip->end) return kFileArgument;
  FILEANA_INFO info;
  if (OpenFile(path, &info) != kFileOk) return kFileFailed;
  // Made only to see whether the format can be read as packets, before the output is touched.
  if (!source_->CreateDemux()) return kFileNotSupported;
  std::error_code error;
  // Also recognises the same file under another path or through a link. It has to come before the
  // output is opened, which would harm the source. An output that doesn't exist yet passes.
  if (std::filesystem::equivalent(path, output, error)) return kFileArgument;
  FILEANA_KEYFRAME_NODE first = {}, last = {};
  if (const uint32_t result = FindClip(*clip, &first, &last)) return result;

  ClipWriter writer;
  if (!writer.Open(output)) return kFileError;
  const uint32_t result = writer.Copy(*source_, {path, clip->end, first.file_position, first.time_stamp}, nullptr);
  const uint32_t closed = writer.Close();
  // The writer is closed after a failed copy too, and the error of the copy takes precedence.
  return result ? result : closed;
}

uint32_t CFileManager::AddToFilePool(const char* path, const CLIP_INFO* clip) {
  if (!path || (clip && clip->start > clip->end)) return kFileArgument;
  // Tested before OpenFile, so that a call refused for a running merge keeps the open file.
  if (merge_->IsRunning()) return kFileNotReady;
  zelvo::InputFile file;
  if (!file.Open(path)) return kFileError;
  FILEANA_INFO info;
  if (OpenFile(path, &info) != kFileOk || !source_->CreateDemux()) return kFileNotSupported;
  if (!clip) return merge_->AddToFilePool({path}, info, file.Size());
  FILEANA_KEYFRAME_NODE first = {}, last = {};
  if (const uint32_t result = FindClip(*clip, &first, &last)) return result;
  // The distance between the two key frames is used only for the merge's progress: from 1000000 to
  // 5000000 it adds 4000000 bytes to the total.
  return merge_->AddToFilePool({path, clip->end, first.file_position, first.time_stamp}, info,
                               last.file_position - first.file_position);
}

uint32_t CFileManager::Stop() {
  merge_->Stop();
  return kFileOk;
}
