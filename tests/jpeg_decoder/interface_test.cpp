/*
 * Calls the decoder's C interface for what lies beside plain decoding: the watermark, the
 * generated file header, and the checks on size and sampling before creation. The first two build
 * on images from EncodeNoise and on JpegPlayer, and the last calls JPGDEC_GetMemSize and
 * JPGDEC_Create itself.
 */
#include <gtest/gtest.h>

#include "tests/jpeg_decoder/jpeg_player.h"
#include "tests/support/JpegNoise.h"

namespace {

TEST(JpegInterface, HandsOutAWatermarkThatTheImageHasRoomFor) {
  // The record is 6 bytes longer than the payload. 352x288 has 18 rows of 16 lines, and 18 * 18 =
  // 324 = 6 + 318, so 319 is too long. 32x288 has 2 * 18 = 36 MCUs, which is 6 + 30.
  const struct {
    uint32_t width, height;
    size_t payload;
    bool on, comes;
  } cases[] = {{352, 288, 11, true, true},  {352, 288, 11, false, false},
               {352, 288, 318, true, true}, {352, 288, 319, true, false},  // more than the square of its rows of MCUs
               {32, 288, 30, true, true},   {32, 288, 31, true, false}};   // more than its MCUs
  for (const auto& [width, height, payload, on, comes] : cases) {
    SCOPED_TRACE(payload);
    ByteString record = ByteString{'Z', 'W', 'M', 'I'}.Little(payload, 2);
    while (record.size() < 6 + payload) record.push_back(static_cast<uint8_t>(record.size() * 37));
    const ByteString image = EncodeNoise(width, height, 80, record);
    JpegPlayer player(image);
    JPGDEC_SetDecWatermark(player.handle, on);
    ASSERT_EQ(player.Decode(image), kCodecOk);
    // Starts as null, so that a length of 0 makes an empty record even if the pointer isn't set.
    uint8_t* found = nullptr;
    const int32_t length = JPGDEC_GetDecoderWatermark(player.handle, &found);
    EXPECT_EQ(ByteString(found, found + length), comes ? record : ByteString());
    // Just a start marker, so nothing can be decoded, and the record of the image before must not
    // be handed out again.
    player.Decode({0xFF, 0xD8});
    EXPECT_EQ(JPGDEC_GetDecoderWatermark(player.handle, &found), 0);
  }
}

// cjpeg scales the same tables by the same rule, and uses the same codes.
TEST(JpegInterface, AGeneratedHeaderFitsTheScanOfAnotherEncoder) {
  const ByteString image = Image("420");
  ByteString made = ByteString().Fill(0, 618);
  uint32_t length = 0;
  for (const int32_t quality : {-1, 100}) {
    EXPECT_EQ(JPGDEC_GenerateFileHdr(quality, 64, 48, made.data(), &length), int32_t(kCodecBadParameter));
  }
  // A refused quality leaves the length as it was.
  EXPECT_EQ(length, 0u);
  ASSERT_EQ(JPGDEC_GenerateFileHdr(75, 64, 48, made.data(), &length), int32_t(kCodecOk));
  EXPECT_EQ(length, 618u);
  EXPECT_TRUE(std::equal(made.begin(), made.end(), EncodeNoise(64, 48, 75, {}).begin()));
  // Skips the scan header of the image: 2 bytes of marker and 12 of segment for three components.
  // The generated header has to end with its own.
  made.insert(made.end(), image.begin() + PlaceOf(image, 0xDA) + 14, image.end());
  EXPECT_EQ(JpegPlayer(made).Picture(made), JpegPlayer(image).Picture(image));
}

TEST(JpegInterface, ChecksWhatItIsToBeMadeFor) {
  // The two calls check different things, so an image may be measured and still not be created, or
  // get another error code.
  const struct {
    uint32_t width, height, sampling, components, measured, created;
  } cases[] = {{640, 480, 0x22111100, 3, kCodecOk, kCodecOk},
               {16001, 16, 0x22111100, 3, kCodecUnsupported, kCodecUnsupported},
               {16, 0xFFFFFFFF, 0x11000000, 1, kCodecUnsupported, kCodecUnsupported},
               {0, 16, 0x22111100, 3, kCodecBadParameter, kCodecBadParameter},
               {16, 16, 0x22222200, 3, kCodecBadParameter, kCodecUnsupported},
               {16, 16, 0x11111100, 5, kCodecOk, kCodecBadParameter}};
  for (const auto& [width, height, sampling, components, measured, created] : cases) {
    uint32_t words[] = {sampling, components, 1};
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = width;
    create.height = height;
    create.extension = words;
    EXPECT_EQ(JPGDEC_GetMemSize(&create), int32_t(measured)) << width << "x" << height;
    // The extra byte keeps the address from being null when the size stays 0.
    std::vector<uint8_t> memory(create.memory_size + 1);
    create.memory = memory.data();
    // Starts as something other than null, so the last check shows that a refusal clears it.
    void* decoder = &create;
    EXPECT_EQ(JPGDEC_Create(&create, &decoder), int32_t(created)) << width << "x" << height;
    EXPECT_EQ(decoder != nullptr, created == kCodecOk);
  }
}

}  // namespace
