/*
 * Pins down what the decoder's C interface answers to sizes, missing blocks, null pointers and
 * malformed input. Creating a decoder takes three steps: MP2DEC_GetMemSize fills in memory_size,
 * the caller supplies the block, and MP2DEC_Create builds the decoder in it. Where the order of
 * checks matters, a call has several faults at once, and the code returned tells which one was
 * found first.
 */
#include <gtest/gtest.h>

#include "tests/mpeg2/mpeg2_player.h"
#include "tests/support/kernel_check.h"

namespace {

using namespace mpeg2_test;

constexpr int32_t kNull = kCodecNullArgument, kMemory = kCodecMemory, kBad = kCodecBadParameter;

TEST(Create, ChecksTheBlockFirstAndThenTheSize) {
  // The row of 4097x32 with one byte missing has two faults and expects kMemory, so the block is
  // checked before the size. A width of ~15u needs no more bytes than 0x0, 5416, and yet is
  // refused, so a small memory_size does not mean that the size is accepted.
  const struct {
    uint32_t width, height;
    int missing;
    uint32_t needed;
    int32_t result;
  } kCases[] = {
      {720, 576, 0, 1871656, kCodecOk}, {1920, 1080, 0, 9405736, kCodecOk},  {720, 576, 1, 1871656, kMemory},
      {352, 240, 0, 410920, kCodecOk},  {4096, 2048, 0, 37754152, kCodecOk}, {4097, 32, 0, 597544, kBad},
      {16, 2049, 0, 155176, kBad},      {4097, 32, 1, 597544, kMemory},      {~15u, 32, 0, 5416, kBad},
      {0, 0, 0, 5416, kCodecOk},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.width << "x" << c.height);
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = c.width;
    create.height = c.height;
    EXPECT_EQ(MP2DEC_GetMemSize(&create), kCodecOk);
    ASSERT_EQ(create.memory_size, c.needed);
    create.memory_size -= c.missing;
    // Leaves the block uninitialised, so that MP2DEC_Create cannot count on zeros.
    const auto memory = std::make_unique_for_overwrite<uint8_t[]>(create.memory_size);
    create.memory = memory.get();
    void* decoder = nullptr;
    EXPECT_EQ(MP2DEC_Create(&create, &decoder), c.result);
    EXPECT_EQ(decoder != nullptr, c.result == kCodecOk);
    // Holds for the rows with a byte missing too: MP2DEC_Create writes the full need back into the
    // record.
    EXPECT_EQ(create.memory_size, c.needed);
  }
}

TEST(Create, AsksForNoSmallBlockWhereTheSizeOverflows) {
  // 65536 * 65536 is 2^32, which is 0 in 32 bits. A wrapped product would ask for a tiny block, so
  // the largest int32_t is expected instead.
  for (const uint32_t side : {32768u, 65536u, 0x7FFFFFFFu}) {
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = create.height = side;
    MP2DEC_GetMemSize(&create);
    EXPECT_EQ(create.memory_size, uint32_t{INT32_MAX});
  }
}

TEST(Arguments, AreCheckedBeforeAnythingHappens) {
  Decoder decoder(96, 64);
  void* const handle = decoder.handle;
  uint8_t data[8] = {};
  uint32_t word = 0;
  _VEK_VIDEO_INFORMATION_STRU info = {};
  _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
  EXPECT_EQ(MP2DEC_GetMemSize(nullptr), kMemory);
  EXPECT_EQ(MP2DEC_Create(&create, &decoder.handle), kMemory);
  EXPECT_EQ(MP2DEC_SetBDecodeMask(nullptr, 0), kMemory);
  EXPECT_EQ(MP2DEC_SetBDecodeNum(nullptr, 0), kNull);
  EXPECT_EQ(MP2DEC_SetDetectWatermark(nullptr, 0), kNull);
  EXPECT_EQ(MP2DEC_GetRefImageSize(handle, nullptr), kNull);
  EXPECT_EQ(MP2DEC_SaveRefImage(nullptr, nullptr), kNull);
  EXPECT_EQ(MP2DEC_UpdateRefImage(handle, nullptr), kMemory);
  EXPECT_EQ(MP2DEC_InterpretSHDR(nullptr, 7, nullptr), kMemory);
  // Six bytes are too few, as the next line shows, but the null info is found before that.
  EXPECT_EQ(MP2DEC_InterpretSHDR(data, 6, nullptr), kNull);
  EXPECT_EQ(MP2DEC_InterpretSHDR(data, 6, &info), kBad);
  EXPECT_EQ(MP2DEC_GetFrameType(nullptr, 8, nullptr), kMemory);
  EXPECT_EQ(MP2DEC_GetFrameType(data, 8, nullptr), kNull);
  EXPECT_EQ(MP2DEC_GetFrameType(data, 8, &word), kDamaged);

  // The third plane of odd starts 8 bytes too far on, which the calls answer with kMemory.
  const _VEK_VIDEO_DECODER_PICTURE_PLANES planes = decoder.frame.Triplet(), odd = {planes.y, planes.cb, planes.cr + 8};
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
  record.stream = data;
  record.stream_length = 3;
  record.picture[0] = odd;
  EXPECT_EQ(MP2DEC_DecodeOneFrame(nullptr, &record), kNull);
  // The stream of 3 bytes is too short as well, so the planes are checked before the data.
  EXPECT_EQ(MP2DEC_DecodeOneFrame(handle, &record), kMemory);
  record.picture[0] = planes;
  EXPECT_EQ(MP2DEC_DecodeOneFrame(handle, &record), kDamaged);
  EXPECT_EQ(record.width, 0u);
  // Three bytes were turned away with the width still 0. With four the result is the same, but the
  // record now has the size of the decoder.
  record.stream_length = 4;
  EXPECT_EQ(MP2DEC_DecodeOneFrame(handle, &record), kDamaged);
  EXPECT_EQ(std::pair(record.width, record.height), std::pair(96u, 64u));

  MP2DEC_FRAME_PARAM param = {data, 0, 0, nullptr, 0, 0};
  EXPECT_EQ(MP2DEC_DecodeFrame(handle, nullptr), kNull);
  // The length of 0 is found before the missing planes, which give kMemory once the length is 8.
  EXPECT_EQ(MP2DEC_DecodeFrame(handle, &param), kBad);
  param.stream_length = 8;
  EXPECT_EQ(MP2DEC_DecodeFrame(handle, &param), kMemory);
  param.planes = &planes;
  EXPECT_EQ(MP2DEC_DecodeFrame(handle, &param), kDamaged);

  const uint8_t pack_header[] = {0, 0, 1, 0xBA};
  const MP2DEC_DATA_UNIT units[] = {{data, 8}, {pack_header, 4}};
  const _VEK_VIDEO_DECODER_PICTURE_PLANES triplets[] = {planes, planes, planes, odd};
  // Starting at triplets + 1 makes odd the third triplet. It is reported before the bad mode 3,
  // which the next call shows with three good triplets.
  EXPECT_EQ(MP2DEC_Decode(handle, units, 1, 3, triplets + 1), kMemory);
  EXPECT_EQ(MP2DEC_Decode(handle, units, 1, 3, triplets), kBad);
  EXPECT_EQ(MP2DEC_Decode(handle, units, -1, 0, triplets), kBad);
  // The pack header behind the first unit is not reached; alone, in the next call, it gives
  // kDamaged.
  EXPECT_EQ(MP2DEC_Decode(handle, units, 2, 0, triplets), 0) << "a unit without start code ends the call";
  EXPECT_EQ(MP2DEC_Decode(handle, units + 1, 1, 0, triplets), kDamaged);
}

TEST(Probes, TellTheTypeOfTheFirstPictureAndTheProcessor) {
  std::string types;
  for (const Bytes& picture : Stream("cropped").pictures) {
    uint32_t type = 0;
    EXPECT_EQ(MP2DEC_GetFrameType(picture.data(), static_cast<int32_t>(picture.size()), &type), kCodecOk);
    // The type counts from 0 here: 0 is I, 1 is P and 2 is B. The string is in the order of the
    // stream, not of display.
    types += "IPB"[type];
  }
  EXPECT_EQ(types, "IPBBIBBPBBIBB");

  // Limits the features that CpuFeatures reports while it lives. AVX2 does not raise the answer
  // above 4, and a processor with neither feature gives 0.
  const NarrowedCpu cpu(kCpuSse2 | kCpuAvx2);
  EXPECT_EQ(MP2DEC_GetCPUID(), CpuFeatures() ? 4u : 0u);
}

}  // namespace
