#pragma once

#include <vector>

#include "FileOperator/IFileOpSource.h"
#include "demux/avi_demux/AviDemux.h"

// AVI files. Their own index names no key frames that could be trusted, so the frames themselves are looked at.
class CAVISource final : public IFileOpSource {
 public:
  ~CAVISource() override { CloseDemux(); }

 private:
  uint32_t GetFileInfo() override;
  bool SetFileIndex() override;

  bool OpenDemux();
  void CloseDemux();
  bool ListKeyFrames();
  VIDEO_CODEC_INFO InspectChunk() const;

  _AVIDEMUX_PARAM_ chunk_ = {};
  std::vector<uint8_t> index_;
  std::vector<uint8_t> frame_;
  void* demux_ = nullptr;
};
