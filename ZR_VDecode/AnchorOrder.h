#pragma once

#include "ZR_VDecode/VDecoder.h"

// The order of MPEG-2 and MPEG-4, which have no order counts: B pictures are shown as they come, before the anchor
// (an I or P picture) that came last.
class AnchorOrder {
 public:
  static constexpr Reordering kUnstated = {false, 0, 1};
  // Encoders claim a low delay also for streams with B pictures.
  static Reordering Announced(bool low_delay) { return low_delay ? kUnstated : Reordering{true, 1, 1}; }

  // closed: the B pictures behind this key frame don't refer to what came before it.
  void Begin(bool closed) { anchors_ = closed ? 1 : 0; }

  PictureOrder Anchor() {
    if (anchors_ < 2) ++anchors_;
    return {count_ += 2};
  }
  PictureOrder BPicture() const { return {.count = count_ - 1, .skipped = anchors_ < 2}; }

 private:
  uint32_t count_ = 0;
  uint32_t anchors_ = 0;
};
