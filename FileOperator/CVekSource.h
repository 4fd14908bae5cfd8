#pragma once

#include "FileOperator/IFileOpSource.h"
#include "FileOperator/VekGroups.h"

// Recordings in the maker's own format.
class CVekSource final : public IFileOpSource {
 public:
  std::unique_ptr<IFileDemux> CreateDemux() override;

 private:
  uint32_t GetFileInfo() override;
  bool SetFileIndex() override;

  uint64_t first_key_ = 0;  // its place in the file
  uint32_t first_frame_ = 0;
  uint32_t first_time_ = 0;  // ms
};
