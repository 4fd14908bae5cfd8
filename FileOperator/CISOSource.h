#pragma once

#include "FileOperator/IFileOpSource.h"
#include "demux/iso_demux/Boxes.h"

// MP4 and QuickTime files carry their own index, so nothing is walked and nothing called back.
class CISOSource final : public IFileOpSource {
 public:
  uint32_t RegisterIndexCallBack(const Callback&) override { return kFileOk; }
  uint32_t GetFileIndex(FILEANA_KEYFRAME_NODE* first, uint32_t* count) override;
  uint32_t GetFilePosBy(int type, const MEDIA_SYSTEM_TIME* time, uint32_t frame, uint32_t time_stamp,
                        FILEANA_KEYFRAME_NODE* found) override;
  uint32_t GetFileIndexProgress(float* percent) const override;

 private:
  uint32_t GetFileInfo() override;
  bool SetFileIndex() override { return has_video_; }
  void ListKeyFrames(zelvo::iso::Track& video);

  bool has_video_ = false;
};
