#pragma once

#include "FileOperator/IFileOpSource.h"

// MPEG-2 program streams: those of the recorders, which number their frames, and others.
class CMPEG2PSSource final : public IFileOpSource {
 public:
  uint32_t GetFrameNum(uint64_t* first, uint64_t* last) const override;
  std::unique_ptr<IFileDemux> CreateDemux() override;

 private:
  uint32_t GetFileInfo() override;
  bool SetFileIndex() override;

  uint64_t first_key_ = 0;  // its place in the file
  int64_t first_time_ = 0;  // ms
  uint32_t first_frame_ = 0;
  bool numbered_ = false;
  std::atomic<uint64_t> counted_ = kNotNumbered;  // frames of other streams, once the index is there
};
