/*
 * Pushes whole transport streams through the front end and compares the frames with a text list
 * that lies beside each recording. ReadPackets takes the lines of one kind from the list, Crc32
 * writes a checksum in the list's form, and the test pairs frames with packets by index, video
 * first and then audio. End follows Push because the last frames may wait for data that doesn't
 * come.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <string>

#include "tests/demux/FrontEnd.h"
#include "tests/writers/ElementaryStream.h"

namespace {

using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/demux/";

struct Packet {
  std::string kind;
  int64_t time;  // 1/90,000 s
  uint32_t size;
  std::string checksum;
  std::string key;
};

std::vector<Packet> ReadPackets(const std::string& path, const std::string& kind) {
  std::ifstream in(path);
  std::vector<Packet> packets;
  // Stops at the first field that can't be read, so a broken line also hides those behind it.
  for (Packet packet; in >> packet.kind >> packet.time >> packet.size >> packet.checksum >> packet.key;) {
    if (packet.kind == kind) packets.push_back(packet);
  }
  return packets;
}

// The common CRC-32, lowest bit first and inverted at the end: "123456789" gives cbf43926.
std::string Crc32(std::span<const uint8_t> data) {
  uint32_t crc = 0xFFFFFFFF;
  for (uint8_t byte : data) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
  }
  // Eight digits and the closing zero.
  char text[9];
  std::snprintf(text, sizeof text, "%08x", ~crc);
  return text;
}

struct Recording {
  const char* file;
  uint32_t video;
  uint32_t audio;
};
// GoogleTest finds this by argument-dependent lookup and names a failing case with it.
void PrintTo(const Recording& recording, std::ostream* out) {
  *out << recording.file;
}

class TransportStream : public testing::TestWithParam<Recording> {};

TEST_P(TransportStream, GivesTheFramesThatWentIn) {
  const Recording& recording = GetParam();
  FrontEnd front(kFormatTransportStream);
  front.Push(writers::ReadFile(kData + recording.file));
  front.End();
  for (const IdmxKind kind : {kIdmxVideo, kIdmxAudio}) {
    auto packets = ReadPackets(kData + recording.file + ".txt", kind == kIdmxVideo ? "video" : "audio");
    std::vector<FrontEnd::Frame> frames;
    for (const auto& frame : front.Frames()) {
      if (frame.info.kind == kind) frames.push_back(frame);
    }
    // What is heard before the first picture is not given.
    if (kind == kIdmxAudio && packets.size() == frames.size() + 1) packets.erase(packets.begin());
    ASSERT_EQ(frames.size(), packets.size());
    for (size_t i = 0; i < frames.size(); ++i) {
      const _IDMX_FRMAE_INFO& info = frames[i].info;
      // Both times are cut to milliseconds before they are subtracted: 170 and 190 give 2 - 1 = 1,
      // where 20 / 90 would give 0.
      const int64_t relative = packets[i].time / 90 - packets[0].time / 90;
      EXPECT_EQ(info.codec, kind == kIdmxVideo ? recording.video : recording.audio);
      EXPECT_EQ(frames[i].data.size(), packets[i].size);
      EXPECT_EQ(Crc32(frames[i].data), packets[i].checksum);
      // The stamp counts 1/45,000 s, half the clock of the list.
      EXPECT_EQ(info.time_stamp, packets[i].time / 2);
      EXPECT_EQ(kind == kIdmxVideo ? info.video.relative_time : info.audio.relative_time, relative);
      if (kind != kIdmxVideo) continue;
      EXPECT_EQ(info.video.frame_type == kFrameI, packets[i].key == "K");
      EXPECT_EQ(info.video.width, 176);
      EXPECT_EQ(info.video.height, 144);
      EXPECT_EQ(info.video.frame_interval, 40u);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Ffmpeg, TransportStream,
                         testing::Values(Recording{"h264.ts", kCodecH264, kCodecAac},
                                         Recording{"hevc.ts", kCodecHevc, kCodecMpegAudio},
                                         Recording{"mpeg2.ts", kCodecMpeg2, 0}, Recording{"mpeg4.ts", kCodecMpeg4, 0}));

}  // namespace
