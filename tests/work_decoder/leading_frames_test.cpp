#include <gtest/gtest.h>

#include "src/WorkModule/Decoder/LeadingFrames.h"

namespace {

// Plays an open group of 480 ms, and tells the times of the frames that go on from it.
std::vector<uint32_t> PlayGroup(LeadingFrames& leading, uint32_t key_time) {
  const uint8_t data[1] = {};
  const auto follow = [&](uint32_t type, uint32_t time) {
    VIDEO_DEC_PARA record = {};
    record.frame_interval = 40;
    record.frame.type = type;
    record.frame.time_stamp = time;
    leading.Follow(data, record, type == kFrameI, type == kFrameB);
  };
  for (uint32_t time = key_time; time < key_time + 480; time += 80) {
    follow(time == key_time ? kFrameI : kFrameP, time);
    follow(kFrameB, time - 40);
  }
  std::vector<uint32_t> times;
  for (const auto& frame : leading.EndGroup()) times.push_back(frame.record.frame.time_stamp);
  return times;
}

// Decoded behind any other group they would show garbage.
TEST(LeadingFrames, GoOnOnlyFromTheGroupRightBeforeThem) {
  LeadingFrames leading;
  EXPECT_TRUE(PlayGroup(leading, 4800).empty());
  EXPECT_EQ(PlayGroup(leading, 4320), (std::vector<uint32_t>{4800, 4760}));
  EXPECT_TRUE(PlayGroup(leading, 3360).empty());
}

}  // namespace
