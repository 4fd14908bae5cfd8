#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "tests/demux/FrontEnd.h"
#include "tests/demux/Units.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/PacketList.h"

namespace {

const std::string kData = TEST_DATA_DIR "/demux/";

struct Recording {
  const char* file;
  uint32_t video;
  uint32_t audio;
};
void PrintTo(const Recording& recording, std::ostream* out) {
  *out << recording.file;
}

class TransportStream : public testing::TestWithParam<Recording> {};

TEST_P(TransportStream, GivesTheFramesThatWentIn) {
  const Recording& recording = GetParam();
  const writers::PacketList list(kData + recording.file + ".txt");
  FrontEnd front(kFormatTransportStream);
  front.Push(writers::ReadFile(kData + recording.file));
  front.End();
  for (const IdmxKind kind : {kIdmxVideo, kIdmxAudio}) {
    auto packets = list.streams[kind];
    std::vector<FrontEnd::Frame> frames;
    for (const auto& frame : front.Frames()) {
      if (frame.info.kind == kind) frames.push_back(frame);
    }
    // What is heard before the first picture is not given.
    if (kind == kIdmxAudio && packets.size() == frames.size() + 1) packets.erase(packets.begin());
    ASSERT_EQ(frames.size(), packets.size());
    for (size_t i = 0; i < frames.size(); ++i) {
      const _IDMX_FRMAE_INFO& info = frames[i].info;
      const double relative = std::floor(packets[i].time) - std::floor(packets[0].time);
      EXPECT_EQ(info.codec, kind == kIdmxVideo ? recording.video : recording.audio);
      EXPECT_EQ(writers::SumOf(frames[i].data), packets[i].data);
      EXPECT_EQ(info.time_stamp, std::lround(packets[i].time * 45));
      EXPECT_EQ(kind == kIdmxVideo ? info.video.relative_time : info.audio.relative_time, relative);
      if (kind != kIdmxVideo) continue;
      EXPECT_EQ(info.video.frame_type == kFrameI, packets[i].key);
      EXPECT_EQ(info.video.width, 176);
      EXPECT_EQ(info.video.height, 144);
      EXPECT_EQ(info.video.frame_interval, 40u);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Ffmpeg, TransportStream,
                         testing::Values(Recording{"h264.ts", kCodecH264, kCodecAac},
                                         Recording{"mpeg2.ts", kCodecMpeg2, kCodecMpegAudio},
                                         Recording{"mpeg4.ts", kCodecMpeg4, 0}));

TEST(TransportStreamHevc, GivesThePicturesThatWentIn) {
  FrontEnd front(kFormatTransportStream);
  front.Push(writers::ReadFile(kData + "hevc.ts"));
  front.End();
  const auto pictures = writers::ReadElementaryStream(kData + "hevc.265");
  ASSERT_EQ(front.Frames().size(), pictures.size());
  for (size_t i = 0; i < pictures.size(); ++i) {
    auto units = Units(front.Frames()[i].data);
    units.erase(units.begin());  // a delimiter that the container asks for
    EXPECT_EQ(units, Units(pictures[i].data));
    EXPECT_EQ(front.Frames()[i].info.video.relative_time, 40 * i);
  }
}

// Multiplexers send sound while a large picture is still on its way.
TEST(TransportStreamMixed, FramesAreGatheredStreamByStream) {
  constexpr size_t kPacket = 188;
  constexpr uint16_t kPids[] = {0x200, 0x201};
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  const auto sound = [](uint64_t i) { return writers::ByteString().Fill(static_cast<uint8_t>(i), 500); };
  writers::TransportStreamWriter writer({}, {{0x1B, 0xE0, kPids[0], {}}, {0x90, 0xC0, kPids[1], {}}});
  const size_t tables = writer.Bytes().size();
  for (uint64_t i = 0; i < 5; ++i) {
    writer.Pes(kPids[0], writers::WritePes(0xE0, pictures[i].data, {.pts = i * 3600}));
    writer.Pes(kPids[1], writers::WritePes(0xC0, sound(i), {.pts = i * 3600}));
  }
  // One packet of each in turn, as long as there are any.
  writers::ByteString packets[2], mixed;
  for (size_t at = tables; at < writer.Bytes().size(); at += kPacket) {
    const auto packet = std::span(writer.Bytes()).subspan(at, kPacket);
    packets[packet[2] == (kPids[1] & 0xFF)].Add(packet);
  }
  for (size_t at = 0; at < std::max(packets[0].size(), packets[1].size()); at += kPacket) {
    for (const auto& stream : packets) {
      if (at < stream.size()) mixed.Add(std::span(stream).subspan(at, kPacket));
    }
  }
  FrontEnd front(kFormatTransportStream);
  front.Push(std::span(writer.Bytes()).first(tables));
  front.Push(mixed);
  front.End();
  std::vector<writers::ByteString> frames[2];
  for (const auto& frame : front.Frames()) frames[frame.info.kind].push_back(frame.data);
  ASSERT_EQ(frames[0].size(), 5u);
  for (size_t i = 0; i < 5; ++i) EXPECT_EQ(frames[0][i], pictures[i].data);
  // Sound in front of the first picture is not given.
  ASSERT_FALSE(frames[1].empty());
  for (size_t i = 0; i < frames[1].size(); ++i) EXPECT_EQ(frames[1][i], sound(5 - frames[1].size() + i));
}

TEST(TransportStreamMaker, CarriesTheRecordersDescriptors) {
  writers::MakerInfo info;
  info.frame_ticks = 6000;
  info.time_attribute = 9;
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  writers::TransportStreamWriter writer(writers::DeviceDescriptors(info),
                                        {{0x1B, 0xE0, 0x200, writers::VideoDescriptor(info)}});
  for (uint64_t i = 0; i < 3; ++i) writer.Pes(0x200, writers::WritePes(0xE0, pictures[i].data, {.pts = i * 6000}));
  FrontEnd front(kFormatTransportStream);
  front.Push(writer.Bytes());
  front.End();
  ASSERT_EQ(front.Frames().size(), 3u);
  const auto& frame = front.Frames()[2];
  EXPECT_EQ(frame.data, pictures[2].data);
  EXPECT_FLOAT_EQ(frame.info.video.frame_rate, 15);
  EXPECT_EQ(frame.info.video.frame_interval, 66u);
  EXPECT_EQ(frame.info.video.time_attribute, 9u);
  EXPECT_EQ(frame.info.time.day, 29);
}

}  // namespace
