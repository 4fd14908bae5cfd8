/*
 * Checks what is read from SVAC units that are written bit by bit, first directly and then through
 * RTP. InfoOf joins units into one frame and asks GetVideoCodecInfo for size, rate and frame type.
 * The last test sends units whole and in pieces and expects the front end to join them again.
 */
#include <gtest/gtest.h>

#include "demux/payload/VideoCodecInfo.h"
#include "tests/demux/FrontEnd.h"
#include "tests/demux/Units.h"
#include "tests/svac/Syntax.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/Rtp.h"

namespace {

using namespace svac_test;
using writers::ByteString;

VIDEO_CODEC_INFO InfoOf(const std::vector<Bytes>& units) {
  ByteString frame;
  for (const Bytes& unit : units) frame.Add(unit);
  VIDEO_CODEC_INFO info{};
  EXPECT_EQ(_RAW_DATA_DEMUX_NAMESPACE_::GetVideoCodecInfo(kCodecSvac, frame.data(), static_cast<uint32_t>(frame.size()),
                                                          &info),
            0u);
  return info;
}

TEST(Svac, OnlyLayersDoubleTheSizeAndTheRateComesBehindThem) {
  for (const bool regions : {false, true}) {
    for (const bool scalable : {false, true}) {
      // Macroblocks of 16 make 22 * 16 = 352 by 18 * 16 = 288; `scalable` doubles both, `regions`
      // must change nothing.
      const Sequence sequence = {.mb_width = 22, .mb_height = 18, .regions = regions, .scalable = scalable};
      const VIDEO_CODEC_INFO info =
          InfoOf({sequence.Head().U(2, 3).U(32, 0x01010101).U(32, 0x19191919).U(2, 0).Ue(0), Slice{}()});
      EXPECT_EQ(info.width, scalable ? 704 : 352);
      EXPECT_EQ(info.height, scalable ? 576 : 288);
      EXPECT_EQ(info.interlaced, 1);
      EXPECT_EQ(info.frame_rate, 25);
      EXPECT_EQ(info.frame_type, kFrameI);
    }
  }
}

TEST(Svac, ASignedSequenceHeaderTellsTheSameSize) {
  Bytes sequence = Sequence{.mb_width = 22, .mb_height = 18};
  // Sets bit 0 of the unit's first byte, which is at 3 behind the start code. One more byte then
  // goes in behind it, and unless the reader steps over that, the size is read eight bits too
  // early.
  sequence[3] |= 1;
  sequence.insert(sequence.begin() + 4, 1);
  for (const uint8_t byte : {0x55, 0x55, 0x80}) sequence.push_back(byte);
  const VIDEO_CODEC_INFO info = InfoOf({sequence, Slice{}()});
  EXPECT_EQ(info.width, 352);
  EXPECT_EQ(info.height, 288);
}

TEST(Svac, WhatDoesntRefreshIsAPPictureHoweverShort) {
  EXPECT_EQ(InfoOf({Slice{kP}().Skip(99)}).frame_type, kFrameP);
  for (int number = 0; number < 256; ++number) {
    // The slice is of kI and still gives a P frame: the unit decides, not the slice, whatever the
    // eight bits of `number` are.
    EXPECT_EQ(InfoOf({Bits(1).Ue(0).U(8, number).Ue(0).Ue(kI).Intra(9)}).frame_type, kFrameP);
  }
}

// A sequence header's first byte looks like that of a piece of a unit.
TEST(Svac, RtpTellsTheSequenceHeaderFromPieces) {
  const Bytes sequence = Sequence{.mb_width = 11, .mb_height = 9}, set = ParameterSet{};
  const Bytes key = Slice{}().Intra(20), still = Slice{kP}().Skip(99);
  const auto whole = [](const Bytes& unit) { return ByteString(unit.begin() + 3, unit.end()); };
  const auto piece = [&](uint8_t flags, size_t from, size_t to) {
    // The low five bits of the unit's first byte travel in the second byte of each piece, beside
    // 0x80 for the first piece and 0x40 for the last. The pieces hence begin at 4, not at 3: bytes
    // 4 to 8, 9 to 39, and the rest from 40.
    return ByteString{0x5C, static_cast<uint8_t>(flags | (key[3] & 31))}.Add(std::span(key).subspan(from, to - from));
  };
  writers::RtpWriter packets;
  for (const ByteString& payload :
       {whole(sequence), whole(set), piece(0x80, 4, 9), piece(0, 9, 40), ByteString{0x58, 1, 2}}) {
    packets.Add({99, 0, false, payload});
  }
  packets.Add({99, 0, true, piece(0x40, 40, key.size())}).Add({99, 3600, true, whole(still)});

  FrontEnd front(kFormatRtp);
  front.Push(ByteString()
                 .Little(40, 4)
                 .Add(writers::WriteMediaHeader({.system_format = 4, .video_codec = kCodecSvac}))
                 .Add(packets.Bytes()));
  ASSERT_EQ(front.Frames().size(), 2u);
  EXPECT_EQ(Units(front.Frames()[0].data), Units(ByteString().Add(sequence).Add(set).Add(key)));
  EXPECT_EQ(front.Frames()[0].info.video.width, 176);
  EXPECT_EQ(Units(front.Frames()[1].data), Units(ByteString().Add(still)));
  EXPECT_EQ(front.Frames()[1].info.video.frame_type, kFrameP);
}

}  // namespace
