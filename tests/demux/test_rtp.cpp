#include <gtest/gtest.h>

#include <string>

#include "common/StartCode.h"
#include "tests/demux/FrontEnd.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/OwnFormat.h"

namespace {

using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/demux/";

// A session as the source hands it on: the media header is in front, like a packet.
ByteString Session(const writers::MediaHeader& header, const std::string& file) {
  ByteString bytes;
  bytes.Little(40, 4).Add(writers::WriteMediaHeader(header));
  return bytes.Add(writers::ReadFile(kData + file));
}

// The units behind the start codes, whose lengths senders don't keep.
std::vector<ByteString> Units(std::span<const uint8_t> frame) {
  std::vector<ByteString> units;
  for (size_t at = zelvo::FindStartCode(frame) + 3; at < frame.size();) {
    const size_t next = zelvo::FindStartCode(frame, at);
    ByteString unit(frame.begin() + static_cast<ptrdiff_t>(at), frame.begin() + static_cast<ptrdiff_t>(next));
    while (!unit.empty() && unit.back() == 0) unit.pop_back();
    units.push_back(unit);
    at = next + 3;
  }
  return units;
}

struct Sent {
  const char* packets;
  const char* original;
  uint16_t codec;
};
void PrintTo(const Sent& sent, std::ostream* out) {
  *out << sent.packets;
}

class RtpVideo : public testing::TestWithParam<Sent> {};

TEST_P(RtpVideo, GivesThePicturesThatWereSent) {
  const Sent& sent = GetParam();
  FrontEnd front(kFormatRtp);
  front.Push(Session({.system_format = 4, .video_codec = sent.codec}, sent.packets));
  const auto pictures = writers::ReadElementaryStream(kData + sent.original);
  ASSERT_EQ(front.Frames().size(), pictures.size());
  for (size_t i = 0; i < pictures.size(); ++i) {
    const FrontEnd::Frame& frame = front.Frames()[i];
    EXPECT_EQ(frame.info.codec, sent.codec);
    EXPECT_EQ(Units(frame.data), Units(pictures[i].data));
    EXPECT_EQ(frame.info.video.frame_type, pictures[i].type == 'I' ? kFrameI : kFrameP);
    // The stamps run over 32 bits behind the second picture.
    EXPECT_EQ(frame.info.video.relative_time, 40 * i);
    EXPECT_EQ(frame.info.video.relative_frame_number, i);
    EXPECT_EQ(frame.info.video.width, 176);
    EXPECT_EQ(frame.info.video.height, 144);
  }
}

INSTANTIATE_TEST_SUITE_P(Ffmpeg, RtpVideo,
                         testing::Values(Sent{"h264.rtp", "h264.264", kCodecH264},
                                         Sent{"hevc.rtp", "hevc.265", kCodecHevc},
                                         Sent{"mpeg4.rtp", "mpeg4.m4v", kCodecMpeg4},
                                         Sent{"mpeg2.rtp", "mpeg2.m2v", kCodecMpeg2}));

TEST(RtpAudio, ClosesFramesThatHaveNoMarker) {
  FrontEnd front(kFormatRtp);
  front.Push(Session({.system_format = 4, .video_codec = 0, .audio_codec = kCodecG711A}, "tone_al.rtp"));
  ByteString sound;
  for (const auto& frame : front.Frames()) {
    EXPECT_EQ(frame.info.audio.relative_time, sound.size() / 8);
    sound.Add(frame.data);
  }
  const ByteString sent = writers::ReadFile(kData + "tone.al");
  ASSERT_GT(sound.size(), sent.size() - 2000);  // the last packet waits for the next
  EXPECT_EQ(sound, ByteString(sent.begin(), sent.begin() + static_cast<ptrdiff_t>(sound.size())));
}

TEST(RtpAudio, GivesAacFramesTheirHeader) {
  FrontEnd front(kFormatRtp);
  front.Push(
      Session({.system_format = 4, .video_codec = 0, .audio_codec = kCodecAac, .sample_rate = 16000}, "tone_aac.rtp"));
  ByteString sound;
  for (const auto& frame : front.Frames()) sound.Add(frame.data);
  ByteString sent = writers::ReadFile(kData + "tone.aac");
  // The senders' headers name another version of the standard, and no bit rate.
  for (size_t at = 0; at + 7 <= sent.size(); at += (sent[at + 3] & 3u) << 11 | sent[at + 4] << 3 | sent[at + 5] >> 5) {
    sent[at + 1] = 0xF9;
  }
  // The last frame was not sent.
  ASSERT_GT(sound.size(), sent.size() - 200);
  sent.resize(sound.size());
  EXPECT_EQ(sound, sent);
}

struct Jpeg {
  ByteString quantisers;
  ByteString scan;
};

// Segments of a picture whose tables are of 8 bits.
Jpeg ReadJpeg(std::span<const uint8_t> picture) {
  Jpeg jpeg;
  for (size_t at = 2; at + 4 < picture.size();) {
    const size_t length = picture[at + 2] << 8 | picture[at + 3];
    const auto segment = picture.subspan(at + 4, length - 2);
    const uint8_t marker = picture[at + 1];
    at += 2 + length;
    if (marker == 0xDB) jpeg.quantisers.Add(segment.subspan(1));
    if (marker == 0xDA) return jpeg.scan.Add(picture.subspan(at)), jpeg;
  }
  return jpeg;
}

TEST(RtpJpeg, BuildsTheHeaderThatWasNotSent) {
  FrontEnd front(kFormatRtp);
  front.Push(Session({.system_format = 4, .video_codec = kCodecMjpeg}, "jpeg.rtp"));
  const ByteString sent = writers::ReadFile(kData + "jpeg.mjpeg");
  ASSERT_EQ(front.Frames().size(), 3u);
  const auto& frame = front.Frames()[0];
  EXPECT_EQ(frame.info.video.width, 176);
  EXPECT_EQ(frame.info.video.height, 144);
  const Jpeg built = ReadJpeg(frame.data);
  const Jpeg original = ReadJpeg(sent);
  // One table serves both kinds of components; the original file goes on with the next picture.
  EXPECT_EQ(built.quantisers, ByteString(original.quantisers).Add(original.quantisers));
  ASSERT_GT(built.scan.size(), 3000u);
  EXPECT_EQ(built.scan,
            ByteString(original.scan.begin(), original.scan.begin() + static_cast<ptrdiff_t>(built.scan.size())));
}

}  // namespace
