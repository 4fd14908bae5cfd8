#pragma once

#include <array>
#include <string>

#include "FileOperator/IFileOpSource.h"
#include "common/MediaHeader.h"

// What stands behind a handle: one analysed file at a time. One thread at a time uses it.
class CFileManager {
 public:
  ~CFileManager() { Close(); }

  uint32_t OpenFile(const char* path, FILEANA_INFO* info);
  uint32_t RegisterCallBack(int type, FILEOP_CALLBACK callback, void* user);
  uint32_t GetProgress(int type, float* percent) const;
  // Null when nothing is analysed.
  IFileOpSource* Source() const { return source_.get(); }

 private:
  void Close();
  uint32_t Analyze(const char* path);
  uint32_t GetSystemFormat(const char* path);
  bool SerchTagHead(std::span<const uint8_t> data);

  std::array<uint8_t, _VEK_MEDIAINFO_::kSize> header_ = {};
  uint32_t system_format_ = 0;
  std::shared_ptr<IFileOpSource> source_;
};
