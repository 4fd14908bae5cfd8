/*
 * Damages recordings of several containers at random and checks that the front end finds its way
 * back to good data. The builders each make a Stream, a head that stays whole and a body that
 * Damage spoils. The one test pushes the spoiled body, then intact copies until a swallowed length
 * is used up, then one more intact copy whose frames it counts. The random generator has a fixed
 * seed and runs on through the runs of one stream, so a failing run is reached again only by going
 * through those before it.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "tests/demux/FrontEnd.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

namespace {

using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/demux/";

// The stream that is damaged, behind a head that isn't.
struct Stream {
  uint32_t format;
  ByteString head;
  ByteString body;
};

Stream OwnFormat() {
  writers::OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
  for (const auto& picture : writers::ReadElementaryStream(kData + "h264.264")) {
    writer.Video(picture.data, picture.type);
    writer.Audio(ByteString().Fill(0xD5, 320));
  }
  const ByteString& bytes = writer.Bytes();
  // The first 40 bytes become the head, so neither the damage nor the repeated pushes touch them.
  return {kFormatOwn, ByteString(bytes.begin(), bytes.begin() + 40), ByteString(bytes.begin() + 40, bytes.end())};
}

Stream ProgramStream() {
  const writers::MakerInfo info;
  ByteString out;
  uint32_t number = 0;
  for (const auto& picture : writers::ReadElementaryStream(kData + "h264.264")) {
    const uint64_t pts = 3600 * number;
    out.Add(writers::WritePack(pts, number++));
    if (picture.type == 'I') {
      out.Add(writers::WriteProgramMap(
          writers::DeviceDescriptors(info),
          {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}, {0x90, 0xC0, 0, writers::AudioDescriptor(info)}}));
    }
    out.Add(writers::WritePes(0xE0, picture.data, {.pts = pts, .frame_end = true}));
    ByteString analysis;
    // The length counts units of four bytes: 24 * 4 = 96.
    analysis.Big(4, 2).Big(24, 2).Fill(0x77, 96);
    out.Add(writers::WritePes(0xBD, analysis, {.pts = pts, .frame_end = true}));
    out.Add(writers::WritePes(0xC0, ByteString().Fill(0xD5, 320), {.pts = pts, .frame_end = true}));
  }
  return {kFormatProgramStream, {}, out};
}

Stream TransportStream(const char* file) {
  return {kFormatTransportStream, {}, writers::ReadFile(kData + file)};
}

Stream Rtp(const char* file, uint16_t codec) {
  ByteString head;
  head.Little(40, 4).Add(writers::WriteMediaHeader({.system_format = 4, .video_codec = codec}));
  return {kFormatRtp, head, writers::ReadFile(kData + file)};
}

// Overwrites eight bytes, whose places may coincide, then cuts out 0 to 99. The cut begins at
// least 101 bytes before the end, so it can't run past it, but the body has to be longer than 100
// bytes.
ByteString Damage(ByteString bytes, std::mt19937& random) {
  for (int i = 0; i < 8; ++i) bytes[random() % bytes.size()] = static_cast<uint8_t>(random());
  const auto cut = bytes.begin() + static_cast<ptrdiff_t>(random() % (bytes.size() - 100));
  bytes.erase(cut, cut + random() % 100);
  return bytes;
}

TEST(Damage, GoodDataPlayAgainBehindIt) {
  for (const Stream& stream :
       {OwnFormat(), ProgramStream(), TransportStream("h264.ts"), TransportStream("mpeg2.ts"),
        Rtp("h264.rtp", kCodecH264), Rtp("hevc.rtp", kCodecHevc), Rtp("jpeg.rtp", kCodecMjpeg)}) {
    FrontEnd whole(stream.format);
    whole.Push(stream.head);
    whole.Push(stream.body);
    const size_t frames = whole.Frames().size();
    std::mt19937 random(7);
    for (int run = 0; run < 200; ++run) {
      FrontEnd front(stream.format);
      front.Push(stream.head);
      front.Push(Damage(stream.body, random), 1 + random() % 5000);
      // A damaged length may swallow a whole packet of the longest kind.
      const size_t longest = stream.format == kFormatRtp ? 300000 : 0x10000;
      // A body of 30000 bytes goes in three times to cover 65536.
      for (size_t pushed = 0; pushed < longest; pushed += stream.body.size()) front.Push(stream.body, 20000);
      const size_t before = front.Frames().size();
      front.Push(stream.body);
      // The 1 lets the last pass give one frame fewer than an undamaged stream.
      ASSERT_GE(front.Frames().size() + 1, before + frames) << stream.format << ' ' << run;
    }
  }
}

}  // namespace
