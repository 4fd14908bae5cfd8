/*
 * Tells a second video stream from the first by its stream id alone: 0xE1 gives index 1, any other
 * id gives 0.
 */
#pragma once

#include "src/WorkModule/Splitter/StandardSplitter.h"

// MPEG-2 program and transport streams.
class CMPEG2Splitter final : public CStandardSplitter {
 public:
  CMPEG2Splitter(ISplitterStage* stage, uint32_t system_format) : CStandardSplitter(stage, system_format) {}

 private:
  uint32_t StreamIndexOf(const _IDMX_FRMAE_INFO& frame) const override {
    constexpr uint32_t kSecondVideo = 0xE1;
    return frame.video.stream_id == kSecondVideo ? 1 : 0;
  }
};
