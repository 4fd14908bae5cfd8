#pragma once

#include "FileOperator/CFileMerge.h"

// What stands behind a handle: one analysed file at a time, and the files that are to be merged. One thread at a time
// uses it.
class CFileManager {
 public:
  ~CFileManager();

  uint32_t OpenFile(const char* path, FILEANA_INFO* info);
  uint32_t RegisterCallBack(int type, FILEOP_CALLBACK callback, void* user);
  uint32_t GetProgress(int type, float* percent) const;
  uint32_t GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                        FILEANA_KEYFRAME_NODE* found);
  uint32_t GetPacket(PACKET_INFO_EX* packet);
  // Null when nothing is analysed.
  IFileOpSource* Source() const { return source_.get(); }

  // These analyse the source file in place of the one that was.
  uint32_t GetClip(const char* path, const CLIP_INFO* clip, const char* output);
  uint32_t AddToFilePool(const char* path, const CLIP_INFO* clip);
  uint32_t ClearFilePool() { return merge_->ClearFilePool(); }
  uint32_t MergeFiles(const char* output) { return merge_->MergeFiles(output); }
  uint32_t Stop();

 private:
  void Close();
  // The key frames that the clip begins and ends with.
  uint32_t FindClip(const CLIP_INFO& clip, FILEANA_KEYFRAME_NODE* first, FILEANA_KEYFRAME_NODE* last);

  std::shared_ptr<IFileOpSource> source_;
  std::unique_ptr<IFileDemux> demux_;  // once packets are read
  const std::shared_ptr<CFileMerge> merge_ = std::make_shared<CFileMerge>();
};
