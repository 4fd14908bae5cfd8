#include <gtest/gtest.h>

#include <vector>

#include "src/WorkModule/Decoder/FrameChoice.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Layers are told by nal_ref_idc, bits 5 and 6 of the byte behind a start code of either length.
TEST(DoSkipping, LeavesTheSlicesThatOthersReferTo) {
  const Bytes sps = {0, 0, 0, 1, 0x67, 9, 9};
  const Bytes highest = {0, 0, 1, 0x61, 1, 2};
  const Bytes middle = {0, 0, 0, 1, 0x41, 3};
  const Bytes lowest = {0, 0, 1, 0x01, 4, 5, 6};
  Bytes frame = {7, 7};  // before the first start code
  for (const Bytes* unit : {&sps, &lowest, &highest, &middle, &lowest}) {
    frame.insert(frame.end(), unit->begin(), unit->end());
  }
  struct Case {
    uint32_t level;
    std::vector<Bytes> kept;
  };
  const Bytes short_sps = {0, 0, 1, 0x67, 9, 9};
  const Bytes short_middle = {0, 0, 1, 0x41, 3};
  for (const Case& c : {Case{1, {short_sps, highest, short_middle}}, Case{2, {short_sps, highest}}}) {
    Bytes data = frame;
    auto length = static_cast<uint32_t>(data.size());
    ASSERT_TRUE(DoSkipping(data.data(), &length, c.level));
    data.resize(length);
    std::erase(data, 0);  // how many zeros stand in front of a 1 doesn't matter
    Bytes expected;
    for (const Bytes& unit : c.kept) expected.insert(expected.end(), unit.begin(), unit.end());
    std::erase(expected, 0);
    EXPECT_EQ(data, expected) << c.level;
  }
  auto length = static_cast<uint32_t>(lowest.size());
  Bytes data = lowest;
  EXPECT_TRUE(DoSkipping(data.data(), &length, 1));
  EXPECT_EQ(length, 0u);
  // A frame that can't be cut must not get a length.
  data.assign(40, 5);
  length = 40;
  EXPECT_FALSE(DoSkipping(data.data(), &length, 1));
}

}  // namespace
