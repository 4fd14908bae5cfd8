#include <gtest/gtest.h>

#include "common/MediaTypes.h"
#include "src/WorkModule/Source/PictureNumbers.h"

namespace {

// A stored index may tell of places where there are no pictures, and some groups take too long to read.
TEST(PictureNumbers, AreSpreadEvenlyWhereNoneCanBeRead) {
  const KeyFrames keys = {{.time_stamp = 0, .frame_number = 1}, {.time_stamp = 1000, .frame_number = 26}};
  for (const uint32_t counted : {50, 0}) {
    PictureNumbers numbers(std::make_shared<KeyFrames>(keys), "", kFormatTransportStream, 0, {counted, 1960});
    EXPECT_EQ(numbers.Whole().pictures, 50u);
    EXPECT_EQ(numbers.Whole().time, 1960u);
    for (uint32_t number = 0; number < 50; ++number) {
      EXPECT_EQ(numbers.TimeOf(number), 40 * number);
      EXPECT_EQ(numbers.NumberAt(40 * number + 37), number);
    }
    EXPECT_EQ(numbers.TimeOf(UINT32_MAX - 1), 1960u);
    EXPECT_EQ(numbers.NumberAt(UINT32_MAX - 2), 49u);
  }
}

}  // namespace
