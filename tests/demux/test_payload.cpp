/*
 * Checks the payload helpers directly, without a front end: reading type, size and rate from a
 * frame, and deciphering. GetVideoCodecInfo runs over encoder files and over short hand-made data,
 * DecryptBytes over worked AES examples, and DecryptVideo over files that were enciphered
 * beforehand, frame by frame. Both decryption helpers work in place, so a test that needs the
 * enciphered bytes has to look at them before the call.
 */
#include <gtest/gtest.h>

#include <string>

#include "common/SystemKeys.h"
#include "demux/payload/PayloadDecryption.h"
#include "demux/payload/PrivateFrames.h"
#include "demux/payload/VideoCodecInfo.h"
#include "tests/writers/Cipher.h"
#include "tests/writers/ElementaryStream.h"

namespace {

using _RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo;
using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/demux/";

uint32_t Size(const ByteString& bytes) {
  return static_cast<uint32_t>(bytes.size());
}

struct Stream {
  const char* file;
  uint32_t codec;
  uint16_t width;
  uint16_t height;
  float rate;  // 0: the stream doesn't tell
  uint16_t interlaced = 0;
};

// Names the file when a case fails.
void PrintTo(const Stream& stream, std::ostream* out) {
  *out << stream.file;
}

class CodecInfo : public testing::TestWithParam<Stream> {};

TEST_P(CodecInfo, TellsTypeSizeAndRateOfEveryFrame) {
  const Stream& stream = GetParam();
  auto frames = writers::ReadElementaryStream(kData + stream.file);
  ASSERT_FALSE(frames.empty());
  for (const auto& frame : frames) {
    // Zeroed for each frame, so that values read from an earlier one can't make a later one pass.
    VIDEO_CODEC_INFO info{};
    ASSERT_EQ(GetVideoCodecInfo(stream.codec, frame.data.data(), Size(frame.data), &info), 0u);
    EXPECT_EQ(info.frame_type, frame.type == 'I' ? kFrameI : frame.type == 'P' ? kFrameP : kFrameB);
    if (frame.type != 'I') continue;
    EXPECT_EQ(info.width, stream.width);
    EXPECT_EQ(info.height, stream.height);
    EXPECT_EQ(info.interlaced, stream.interlaced);
    EXPECT_FLOAT_EQ(info.frame_rate, stream.rate);
  }
}

INSTANTIATE_TEST_SUITE_P(Encoders, CodecInfo,
                         testing::Values(Stream{"h264.264", kCodecH264, 176, 144, 25},
                                         Stream{"h264_b.264", kCodecH264, 176, 144, 25},
                                         Stream{"interlaced.264", kCodecH264, 704, 576, 30000 / 1001.0f, 1},
                                         Stream{"hevc.265", kCodecHevc, 176, 144, 0},
                                         Stream{"mpeg4.m4v", kCodecMpeg4, 176, 144, 0},
                                         Stream{"mpeg2.m2v", kCodecMpeg2, 176, 144, 0}));

// The size stands behind the scaling lists and the cycle of picture order counts.
TEST(CodecInfoEdges, H264SizeIsFoundBehindTheLongPartsOfAParameterSet) {
  for (const char* name : {"noise_scaling", "noise_fields_cavlc"}) {
    const ByteString stream = writers::ReadFile(kData + "../avc/" + name + ".264");
    VIDEO_CODEC_INFO info{};
    ASSERT_EQ(GetVideoCodecInfo(kCodecH264, stream.data(), Size(stream), &info), 0u) << name;
    EXPECT_EQ(info.width, 64) << name;
    EXPECT_EQ(info.height, 64) << name;
  }
}

// Takes two digits for a byte; a single digit left at the end is dropped, so "00112" gives 00 11.
ByteString Hex(const char* text) {
  ByteString out;
  for (; text[0] && text[1]; text += 2)
    out.push_back(static_cast<uint8_t>(std::stoi(std::string(text, 2), nullptr, 16)));
  return out;
}

TEST(CodecInfoEdges, RefusesWhatDoesNotBeginAsItsCodec) {
  struct Case {
    uint32_t codec;
    ByteString data;
    uint32_t result;
    uint16_t type;
  };
  const Case cases[] = {
      {kCodecH264, {0, 0, 1, 0x65, 0xB8}, 0, kFrameI},
      {kCodecH264, {0, 0, 1, 0x05, 0xFF, 0xFF, 0, 0, 1, 0x65, 0xB8}, 0, kFrameI},  // text without its first byte
      {kCodecH264, {0, 0, 0, 1, 0x09, 0xF0}, 0x80000004, 0},
      {kCodecHevc, {0, 1, 0x40, 1, 2, 3, 4}, 0x80000008, 0},
      {kCodecMpeg4, {0, 0, 1, 0xB6, 0x40}, 0, kFrameP},
      {kCodecMpeg4, {0, 0, 1, 0x21, 0, 0, 0, 1, 0xB6, 0x40}, MP_E_PARAMETER, 0},  // a layer of any number is read
      {kCodecMpeg4, {0, 0, 0, 1, 0xB6, 0x40}, 0, kFrameP},
      {kCodecMpeg4, {0, 0, 1, 0xB6, 0x10, 0x4F}, 0, kFrameP},    // an I picture that isn't coded
      {kCodecHevc, {0, 0, 1, 0x02, 1, 0xDC, 0x80}, 0, kFrameP},  // an I slice of a trailing picture
      // The same behind a sequence set of another layer.
      {kCodecHevc, Hex("000001420901111111111111111111111111A0100020200000010201DC80"), 0, kFrameP},
      {kCodecPrivateH264, {0x05, 0x10}, 0, kFrameB},
      {kCodecPrivateH264, {0x01, 0x10}, 0x80000004, 0},
      {kCodecMjpeg, {0xFF}, 0, kFrameI},
      {kCodecUnknown, {0, 0, 0, 1, 0x65}, 0x80000004, 0},
  };
  for (const Case& c : cases) {
    VIDEO_CODEC_INFO info{};
    EXPECT_EQ(GetVideoCodecInfo(c.codec, c.data.data(), Size(c.data), &info), c.result);
    EXPECT_EQ(info.frame_type, c.type);
  }
}

// A sequence header that begins in the middle of the data is not the frame's.
TEST(CodecInfoEdges, Mpeg2SizeNeedsASequenceHeaderInFront) {
  // The size is two fields of 12 bits: 2D 01 E0 holds 0x2D0 = 720 and 0x1E0 = 480. The picture
  // header behind it begins at byte 8.
  ByteString with = {0, 0, 1, 0xB3, 0x2D, 0x01, 0xE0, 0x35, 0, 0, 1, 0, 0, 0x08, 0, 0};
  VIDEO_CODEC_INFO info{};
  ASSERT_EQ(GetVideoCodecInfo(kCodecMpeg2, with.data(), Size(with), &info), 0u);
  EXPECT_EQ(info.width, 720);
  EXPECT_EQ(info.height, 480);
  // Without the first 8 bytes the data begin with the picture header. The call still succeeds, and
  // the width stays 0 because no size was found.
  ByteString without(with.begin() + 8, with.end());
  info = {};
  ASSERT_EQ(GetVideoCodecInfo(kCodecMpeg2, without.data(), Size(without), &info), 0u);
  EXPECT_EQ(info.width, 0);
}

TEST(Aes, DeciphersTheStandardsExamples) {
  // Key and data are hex digits; rounds is passed on, so that a shortened cipher can be checked as
  // well as the usual ten rounds.
  struct Case {
    uint32_t rounds;
    const char *key, *clear, *enciphered;
  };
  const Case cases[] = {
      {10, "000102030405060708090a0b0c0d0e0f", "00112233445566778899aabbccddeeff", "69c4e0d86a7b0430d8cdb78070b4c55a"},
      {10, "2b7e151628aed2a6abf7158809cf4f3c", "3243f6a8885a308d313198a2e0370734", "3925841d02dc09fbdc118597196a0b32"},
      // The state behind the third round's row shift, with that round's key.
      {3, "2b7e151628aed2a6abf7158809cf4f3c", "3243f6a8885a308d313198a2e0370734", "914191c5a8a3a4450d00b19b2809998e"},
  };
  for (const Case& c : cases) {
    ByteString data = Hex(c.enciphered);
    // That makes 31 bytes, one whole block and a rest of 15, which has to come out unchanged.
    data.Fill(0x55, 15);  // less than a block
    zelvo::DecryptBytes(data, Hex(c.key).data(), c.rounds);
    EXPECT_EQ(data, Hex(c.clear).Fill(0x55, 15));
  }
}

TEST(Aes, StopsAfter4096Bytes) {
  ByteString data;
  data.Fill(0, 5000);
  zelvo::DecryptBytes(data, Hex("000102030405060708090a0b0c0d0e0f").data(), 10);
  // The input is all zeros, so the last block within the limit shows by its change that it was
  // deciphered, and the 5000 - 4096 = 904 bytes behind it by staying 0 that they were not.
  EXPECT_NE(ByteString(data.begin() + 4080, data.begin() + 4096), ByteString().Fill(0, 16));
  EXPECT_EQ(ByteString(data.begin() + 4096, data.end()), ByteString().Fill(0, 904));
}

TEST(Decryption, GivesBackWhatTheRecorderEnciphered) {
  const ByteString key = Hex("00112233445566008899aabbccddeeff");
  struct Case {
    const char *clear, *enciphered;
    uint32_t codec, type;
  };
  const Case cases[] = {{"h264.264", "h264.aes10", kCodecH264, 2},
                        {"h264.264", "h264.aes3", kCodecH264, 1},
                        {"hevc.265", "hevc.aes10", kCodecHevc, 2},
                        {"hevc.265", "hevc.aes3", kCodecHevc, 1}};
  for (const Case& c : cases) {
    ByteString stream = writers::ReadFile(kData + c.enciphered);
    // A view into stream that moves on by one frame at a time. The enciphered file holds the same
    // frames with the same lengths, so the clear sizes find the borders; stream must not be
    // resized meanwhile.
    std::span<uint8_t> left(stream);
    for (const auto& frame : writers::ReadElementaryStream(kData + c.clear)) {
      auto part = left.first(frame.data.size());
      left = left.subspan(frame.data.size());
      // The tests of the whole player rely on the writer.
      ByteString written = frame.data;
      writers::EncipherPicture(static_cast<uint16_t>(c.codec), written, writers::Encryption{c.type});
      // Has to come before DecryptVideo, which overwrites part with the clear bytes.
      EXPECT_EQ(written, ByteString(part.begin(), part.end())) << c.enciphered;
      EXPECT_EQ(zelvo::DecryptVideo(c.codec, part, key.data(), zelvo::EncryptionRounds(c.type)), 0u);
      EXPECT_EQ(ByteString(part.begin(), part.end()), frame.data) << c.enciphered;
    }
  }
}

TEST(Decryption, ChecksumOfMpeg2Systems) {
  const std::string digits = "123456789";
  // The check value of CRC-32/MPEG-2, which takes the highest bit first and isn't inverted at the
  // end, unlike the checksum in test_mpeg2.cpp.
  EXPECT_EQ(zelvo::Crc32Mpeg2({reinterpret_cast<const uint8_t*>(digits.data()), digits.size()}), 0x0376E6E7u);
}

}  // namespace
