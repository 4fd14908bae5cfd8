#pragma once

#include <span>
#include <vector>

#include "src/WorkModule/Decoder/LeadingFrames.h"

// While no video is wanted, the frames wait that later ones refer to: the next key frame may be many seconds away when
// it is wanted again.
class PostponedFrames {
 public:
  // False: some are left out, and decoding has to begin anew with a key frame.
  bool Add(std::span<const uint8_t> data, const VIDEO_DEC_PARA& record);
  // Decoding them all at once would hold up the next picture.
  bool IsFull() const { return size_ > kMostBytes || frames_.size() > kMostFrames; }
  std::vector<LeadingFrames::Frame> Take();

 private:
  static constexpr size_t kMostBytes = 8 << 20;
  static constexpr size_t kMostFrames = 500;

  std::vector<LeadingFrames::Frame> frames_;
  size_t size_ = 0;
  bool is_complete_ = true;
};
