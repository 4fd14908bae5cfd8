#pragma once

#include <memory>

#include "demux/avi_demux/AviDemux.h"
#include "src/WorkModule/Splitter/FileSplitter.h"

class CAVISplitter final : public CFileSplitter {
 public:
  explicit CAVISplitter(ISplitterStage* stage) : CFileSplitter(stage, kFormatAvi) {}
  ~CAVISplitter() override { CAVISplitter::CloseFile(); }

 private:
  bool IsOpen() const override { return handle_ != nullptr; }
  uint32_t Open(const std::string& path) override;
  void CloseFile() override;
  uint32_t ReadFrame(std::optional<uint32_t> video_frame, Payload* payload) override;
  // The decoders of this system have always been given these frames behind a block header of the own format.
  void WrapVideo(Payload* payload, uint32_t frame_type) override;

  _AVIDEMUX_PARAM_ param_ = {};
  std::unique_ptr<uint8_t[]> index_;
  std::unique_ptr<uint8_t[]> buffer_;  // with room for the block header in front of the frame
  void* handle_ = nullptr;
};
