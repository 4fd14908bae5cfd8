/*
 * Compares the frames that IsoDemuxer gives for sample files with packet lists stored beside them.
 * ExpectFrames loads a list, walks the frames of one codec in order and hands each to
 * ExpectPacket, which compares sizes and sums. The Files tests let the demuxer read by path; the
 * Stream tests push bytes in pieces and expect the same frames.
 */
#include <gtest/gtest.h>

#include <string>

#include "tests/iso_demux/Demuxer.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/PacketList.h"

namespace {

using writers::Packet;
using writers::PacketList;
using writers::Sum;
using writers::SumOf;

const std::string kData = TEST_DATA_DIR "/iso/";

// An audio of 0 stands for a file without sound, and the sound checks are then skipped.
struct File {
  const char* name;
  uint32_t video;
  uint32_t audio = 0;
  uint32_t channels = 0;
  uint32_t sample_rate = 0;
};
void PrintTo(const File& file, std::ostream* out) {
  *out << file.name;
}

constexpr uint32_t kAacRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000};

// An AAC frame without its header, or nothing when a decoder could not use that header.
std::span<const uint8_t> AacPayload(std::span<const uint8_t> data, const File& file) {
  // The size comes first, so that the header bytes exist when they are read. The 13-bit length
  // includes the 7 header bytes and is spread over three bytes: for 300 they give 0, 37 and 4, and
  // 37 * 8 + 4 = 300.
  const bool good = data.size() > 7 && data[0] == 0xFF && data[1] == 0xF9 && data[2] >> 6 == 1 &&
                    kAacRates[data[2] >> 2 & 15] == file.sample_rate && data[3] >> 6 == file.channels &&
                    ((data[3] & 3u) << 11 | data[4] << 3 | data[5] >> 5) == data.size();
  return good ? data.subspan(7) : std::span<const uint8_t>();
}

void ExpectPacket(const IsoFrame& frame, const Packet& packet, const Sum& head, const File& file) {
  std::span<const uint8_t> data = frame.data;
  if (frame.info.codec == kIsoAac) data = AacPayload(data, file);
  ASSERT_GE(data.size(), packet.data.size);
  // A key picture has the list's head in front. With a head of 40 bytes and a packet of 1000, the
  // first 40 and the last 1000 are compared, and what lies between is let through.
  if (frame.info.codec == file.video && packet.key) {
    ASSERT_GE(data.size(), packet.data.size + head.size);
    EXPECT_EQ(SumOf(data.first(head.size)), head);
    data = data.last(packet.data.size);
  }
  EXPECT_EQ(SumOf(data), packet.data);
}

// The frames of one codec are those that ffmpeg lists, at the same distance from the first one.
void ExpectFrames(const std::vector<IsoFrame>& frames, const File& file, uint32_t codec) {
  const PacketList list(kData + file.name + ".txt");
  const auto& packets = list.streams[codec == file.video ? 0 : 1];
  // Also the index into packets. At the end pictures must have used up the list, while sound may
  // lack three packets: 47 of 50 pass, as 51 > 50, and 46 fail.
  size_t next = 0;
  uint32_t first_time = 0;
  for (const IsoFrame& frame : frames) {
    if (frame.info.codec != codec) continue;
    SCOPED_TRACE(next);
    ASSERT_LT(next, packets.size());
    const Packet& packet = packets[next];
    ExpectPacket(frame, packet, list.head, file);
    if (next == 0) first_time = frame.info.time;
    // Both sides are distances from the first frame, so the two clocks may start at different
    // values.
    EXPECT_NEAR(frame.info.time - first_time, packet.time - packets[0].time, 1);
    ++next;
  }
  // Sound behind the last picture is of no use.
  EXPECT_GT(next + (codec == file.video ? 1 : 4), packets.size());
}

class Files : public testing::TestWithParam<File> {};

TEST_P(Files, GiveTheFramesThatFfmpegSees) {
  const File& file = GetParam();
  IsoDemuxer demuxer((kData + file.name).c_str());
  const auto& frames = demuxer.ReadAll();
  ASSERT_FALSE(frames.empty());
  ExpectFrames(frames, file, file.video);
  // The last frame, of whichever codec, has to carry the picture values and, where there is sound,
  // the sound values too.
  EXPECT_EQ(frames.back().info.last_frame, 1u);
  EXPECT_EQ(frames.back().info.width, 176);
  EXPECT_EQ(frames.back().info.height, 144);
  EXPECT_FLOAT_EQ(frames.back().info.frame_rate, 25);
  if (!file.audio) return;
  ExpectFrames(frames, file, file.audio);
  EXPECT_EQ(frames.back().info.channels, file.channels);
  EXPECT_EQ(frames.back().info.sample_rate, file.sample_rate);
}

TEST_P(Files, GiveEachFrameAsTheFirstOneAskedFor) {
  const std::string path = kData + GetParam().name;
  IsoDemuxer used(path.c_str());
  used.ReadAll();
  // The test comes before the decrement, so a last number of 9 gives 9 down to 0. Going backwards,
  // the used demuxer has already been further on than the frame it is asked for.
  for (uint32_t number = used.Frames().back().info.frame_number + 1; number-- > 0;) {
    SCOPED_TRACE(number);
    IsoDemuxer fresh(path.c_str());
    // The order matters: the second read goes on from where the first one left both demuxers.
    for (const uint32_t locate : {kIsoByNumber, kIsoNextFrame}) {
      ASSERT_EQ(used.Read(locate, number), fresh.Read(locate, number));
      EXPECT_EQ(used.Frames().back().info.time, fresh.Frames().back().info.time);
      EXPECT_TRUE(used.Frames().back().data == fresh.Frames().back().data);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Muxer, Files,
                         testing::Values(File{"h264.mp4", kIsoH264, kIsoAac, 1, 16000},
                                         File{"start.mp4", kIsoH264, kIsoAac, 2, 48000}, File{"intra.mp4", kIsoH264},
                                         File{"h265.mp4", kIsoH265}, File{"mpeg4.mp4", kIsoMpeg4},
                                         File{"alaw.mov", kIsoH264, kIsoG711A, 1, 8000},
                                         File{"ulaw.mov", kIsoH264, kIsoG711U, 2, 16000}));

TEST(Stream, GivesTheSameFramesInPiecesOfAnySize) {
  const File file{"start.mp4", kIsoH264, kIsoAac, 2, 48000};
  // A player puts its own header in front.
  writers::ByteString bytes = writers::ByteString{'I', 'M', 'R', 'Z'}.Fill(0, 36);
  // The file starts behind 40 foreign bytes, four letters and 36 zeros, which the demuxer has to
  // get past.
  bytes.Add(writers::ReadFile(kData + file.name));
  for (const size_t piece : {size_t{1}, size_t{1000}, bytes.size()}) {
    IsoDemuxer demuxer;
    const auto& frames = demuxer.Push(bytes, piece);
    ExpectFrames(frames, file, kIsoH264);
    ExpectFrames(frames, file, kIsoAac);
  }
}

// As cameras send them: a short index, and then movie fragments.
TEST(Stream, GivesTheFramesOfMovieFragments) {
  const File file{"fragments.mp4", kIsoH264, kIsoAac, 1, 16000};
  for (const size_t piece : {size_t{1}, SIZE_MAX}) {
    IsoDemuxer demuxer;
    const auto& frames = demuxer.Push(writers::ReadFile(kData + file.name), piece);
    ExpectFrames(frames, file, kIsoH264);
    ExpectFrames(frames, file, kIsoAac);
  }
}

}  // namespace
