/*
 * Checks how PictureNumbers turns times into picture numbers and back when the file or its index
 * is of little help. One test gives it no file and expects an even spread, the other writes a
 * transport stream and gives one key frame a wrong time.
 */
#include <gtest/gtest.h>

#include "common/MediaTypes.h"
#include "src/WorkModule/Source/PictureNumbers.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/TemporaryFile.h"

namespace {

// A stored index may tell of places where there are no pictures, and some groups take too long to read.
TEST(PictureNumbers, AreSpreadEvenlyWhereNoneCanBeRead) {
  const KeyFrames keys = {{.time_stamp = 0, .frame_number = 1}, {.time_stamp = 1000, .frame_number = 26}};
  // 25 pictures in 1000 ms make 40 ms each, so the end at 1960 is picture 49 and there are 50,
  // whether they were counted or not.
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

// An index may come from anywhere. One question after a picture must not read gigabytes.
TEST(PictureNumbers, AreSoughtNearTheirKeyFrameThoughTheIndexHasItsTimeWrong) {
  constexpr uint32_t kPictures = 500, kGroup = 25, kMs = 40, kWrong = 100'000;
  const writers::ByteString key = {0, 0, 0, 1, 0x67, 66, 0, 30, 0, 0, 1, 0x68, 1, 2, 3, 0, 0, 1, 0x65, 0xB8, 0, 0};
  const writers::ByteString other = {0, 0, 0, 1, 0x41, 0x9A, 0, 0};
  writers::TransportStreamWriter stream({}, {{0x1B, 0xE0, 0x101, {}}});
  KeyFrames keys = {{.frame_number = 1}, {.time_stamp = kWrong, .frame_number = kGroup + 1}};
  for (uint32_t i = 0; i < kPictures; ++i) {
    if (i == kGroup) keys[1].position = stream.Bytes().size();
    // Time stamps run at 90 kHz, 90 ticks a millisecond.
    stream.Pes(0x101, writers::WritePes(0xE0, i % kGroup ? other : key, {.pts = i * kMs * 90}));
  }
  const writers::TemporaryFile file(stream.Bytes());
  PictureNumbers numbers(std::make_shared<KeyFrames>(keys), file.Path(), kFormatTransportStream, 0, {0, kWrong});
  EXPECT_EQ(numbers.NumberAt(7 * kMs), 7u);
  // Picture 25 is really at 1000 ms. The answer has to stay within four groups instead of running
  // through all 500 pictures.
  EXPECT_LT(numbers.NumberAt(kWrong - 10), 4 * kGroup);
}

}  // namespace
