#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common/MediaTypes.h"

// In an open group of pictures some frames follow the key frame, but are shown before it, and refer to the group
// before. Reverse play brings that group later: they wait here until it is decoded.
class LeadingFrames {
 public:
  struct Frame {
    std::vector<uint8_t> data;
    VIDEO_DEC_PARA record;
  };

  // Every frame of reverse play. starts: the key frame that begins a group. may_lead: as the codec tells it.
  void Follow(std::span<const uint8_t> data, const VIDEO_DEC_PARA& record, bool starts, bool may_lead);
  // The group is complete: the frames that go on from it, their key frame first.
  std::vector<Frame> EndGroup();
  bool IsWaiting() const { return !waiting_.empty(); }

 private:
  std::vector<Frame> gathered_;  // of the current group
  std::vector<Frame> waiting_;   // of the one behind it
  uint32_t first_time_ = 0;      // of the current group, ms
  uint32_t last_time_ = 0;
  bool gathering_ = false;  // they follow the key frame directly
  bool any_leads_ = false;
};
