#pragma once

#include "FileOperator/IFileOpSource.h"

// MPEG-2 transport streams. Their frames have no numbers, and only their times are known.
class CMPEG2TSSource final : public IFileOpSource {
 public:
  uint32_t GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                        FILEANA_KEYFRAME_NODE* found) override;
  uint32_t GetFrameNum(uint64_t* first, uint64_t* last) const override;
  std::unique_ptr<IFileDemux> CreateDemux() override;

 private:
  uint32_t GetFileInfo() override;
  bool SetFileIndex() override;

  uint64_t first_key_ = 0;  // its place in the file, with the tables in front of it
  int64_t first_time_ = 0;  // ms
  bool is_enciphered_ = false;
  std::atomic<uint64_t> counted_ = kNotNumbered;  // frames, once the index is there
};
