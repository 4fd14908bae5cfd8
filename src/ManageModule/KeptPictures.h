#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

#include "ZR_CrossPlatformLib/GrowingBuffer.h"
#include "common/MediaTypes.h"

// The last pictures that a search has passed, in the order of display, and the analysis data that it has read: what
// steps back show next needn't be searched for.
class KeptPictures {
 public:
  struct Picture {
    GrowingBuffer data;
    uint32_t size = 0;
    std::vector<uint8_t> watermark;
    RENDER_PARA description = {};
  };
  struct AnalysisFrame {
    std::vector<uint8_t> data;
    INTEL_DEC_PARA record;
    _MP_DATA_ Data() { return {data.data(), static_cast<uint32_t>(data.size()), &record}; }
  };

  // Fewer where they are large, but always one.
  void SetMost(size_t most) { most_ = most; }
  size_t Most() const { return most_; }
  bool IsEmpty() const { return pictures_.empty(); }
  // Takes the block that the picture comes with, if any, and leaves another.
  void Add(const RENDER_PARA& description, const uint8_t* data, uint32_t size);
  Picture TakeLast();
  // Their blocks stay for others: fresh memory costs as much as decoding.
  void Clear();
  void Release();
  void Recycle(Picture picture) { spare_.push_back(std::move(picture)); }

  void AddAnalysis(const _MP_DATA_& frame);
  void ClearAnalysis();
  std::deque<AnalysisFrame>& Analysis() { return analysis_; }

 private:
  size_t most_ = 1;
  std::deque<Picture> pictures_;
  std::vector<Picture> spare_;
  std::deque<AnalysisFrame> analysis_;
  size_t analysis_bytes_ = 0;
};
