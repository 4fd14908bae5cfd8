/*
 * Checks the frames that the demultiplexer takes out of transport streams, and in some tests out
 * of program streams. Some tests read whole recordings; others build a stream with
 * TransportStreamWriter, which puts its tables out first and a packetised frame with each call of
 * Pes, and may then reorder, double or cut the bytes. Each test pushes the result into a FrontEnd,
 * calls End so that the last frame comes out as well, and compares what was collected with what
 * went in.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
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
  // The list beside the recording tells time, checksum and key flag of each packet that was put
  // in, sorted by kind.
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
      // Times are cut to whole milliseconds before they are subtracted, not after: 10.9 and 34.1
      // give 34 - 10 = 24, while the difference of 23.2 would give 23.
      const double relative = std::floor(packets[i].time) - std::floor(packets[0].time);
      EXPECT_EQ(info.codec, kind == kIdmxVideo ? recording.video : recording.audio);
      EXPECT_EQ(writers::SumOf(frames[i].data), packets[i].data);
      // Stamps count in 45 kHz, half the clock of the container: 40 ms are 1800.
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
  // Each frame of sound is filled with its own number, so a lost, doubled or misplaced frame shows
  // in the joined bytes.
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
    // Byte 2 is the low byte of the pid. The comparison gives 0 or 1, which picks the list: 0x200
    // goes to the first, 0x201 to the second.
    packets[packet[2] == (kPids[1] & 0xFF)].Add(packet);
  }
  // `at` runs as far as the longer list, and the shorter one ends sooner. The order within each
  // pid stays as it was.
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
  // What comes while the first picture is gathered waits for it, in one piece.
  writers::ByteString sent, heard;
  for (uint64_t i = 0; i < 5; ++i) sent.Add(sound(i));
  for (const auto& frame : frames[1]) heard.Add(frame);
  EXPECT_EQ(heard, sent);
}

// Broadcasters give each video the same stream id, and each sound.
TEST(TransportStreamMixed, OfSeveralVideosAndSoundsTheFirstAreGiven) {
  using writers::TransportStreamWriter;
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  // Entries give stream type, stream id, pid and descriptors. The two videos share 0xE0 and the
  // two sounds 0xC0, so only the pid tells them apart.
  const std::vector<writers::MapEntry> streams = {
      {0x1B, 0xE0, 0x200, {}}, {0x90, 0xC0, 0x201, {}}, {0x1B, 0xE0, 0x300, {}}, {0x90, 0xC0, 0x301, {}}};
  for (const bool one_program : {true, false}) {
    SCOPED_TRACE(one_program);
    FrontEnd front(kFormatTransportStream);
    // With two programs the tables of the other one come first, without a frame. Still streams[0]
    // and streams[1] are expected, whose packets lead in each round.
    if (!one_program) front.Push(TransportStreamWriter({}, {streams[2], streams[3]}, 1, 2).Bytes());
    auto writer =
        one_program ? TransportStreamWriter({}, streams) : TransportStreamWriter({}, {streams[0], streams[1]}, 2, 2);
    writers::ByteString sent[2], given[2];
    for (uint64_t i = 0; i < 5; ++i) {
      // In the order of `streams`. The second video is a picture ahead and the second sound has
      // other bytes, so a frame from the wrong stream can't pass. The first two places agree with
      // the kinds, which is why data[kind] is what must come out.
      const writers::ByteString data[] = {pictures[i].data, writers::ByteString(160, 1), pictures[i + 1].data,
                                          writers::ByteString(160, 2)};
      for (size_t s = 0; s < 4; ++s)
        writer.Pes(streams[s].pid, writers::WritePes(streams[s].stream_id, data[s], {.pts = i * 3600}));
      for (const IdmxKind kind : {kIdmxVideo, kIdmxAudio}) sent[kind].Add(data[kind]);
    }
    front.Push(writer.Bytes());
    front.End();
    for (const auto& frame : front.Frames()) given[frame.info.kind].Add(frame.data);
    for (const IdmxKind kind : {kIdmxVideo, kIdmxAudio}) EXPECT_EQ(given[kind], sent[kind]);
  }
}

// What broadcasters and recorders do to the tables and packets of a stream must not touch its frames.
TEST(TransportStreamTables, ChangeNothingOfTheFrames) {
  using writers::ByteString;
  using writers::TransportStreamWriter;
  constexpr size_t kPacket = 188;
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  const writers::MapEntry video = {0x1B, 0xE0, 0x200, {}}, sound = {0x90, 0xC0, 0x201, {}};
  const auto tables = [](const TransportStreamWriter& writer) { return writer.Bytes(); };
  // Same pid and type for the video as in the real map, but with the sound in front: a stream must
  // be known by its pid, not by its place.
  const auto with_sound = tables(TransportStreamWriter({}, {sound, video}));
  ByteString announced = tables(TransportStreamWriter({}, {{0x02, 0xE0, 0x200, {}}}));
  // The beginnings of the two sections: a zero byte, the table id (0 for the programs, 2 for the
  // map), the length, the number 1, and the byte whose lowest bit says that the table holds now.
  // The lengths fit one program (5 + 4 + 4 = 13) and one stream (9 + 5 + 4 = 18).
  const ByteString sections[] = {{0, 0, 0xB0, 13, 0, 1, 0xC1}, {0, 2, 0xB0, 18, 0, 1, 0xC1}};
  for (const ByteString& section : sections) {
    const auto found = std::ranges::search(announced, section);
    ASSERT_FALSE(found.empty());
    found.back() = 0xC0;  // doesn't hold yet
  }
  // Two bytes of head and 250 of content are more than the 184 that a packet can carry, so the map
  // needs a second one.
  ByteString long_descriptor = {0x0A, 250};
  long_descriptor.Fill('e', 250);

  // Takes a stream of tables and pictures apart, and gives it as it is sent.
  const struct {
    const char* what;
    ByteString descriptors;
    std::function<ByteString(const ByteString& tables, const ByteString& packets)> send;
  } cases[] = {
      {"a map of two packets", long_descriptor,
       [](const auto& first, const auto& packets) { return ByteString(first).Add(packets); }},
      {"each packet twice",
       {},
       [](const auto& first, const auto& packets) {
         ByteString out = first;
         for (size_t at = 0; at < packets.size(); at += kPacket) {
           // The copy has the same continuity counter, by which it is known as a repeat.
           for (int i = 0; i < 2; ++i) out.Add(std::span(packets).subspan(at, kPacket));
         }
         return out;
       }},
      {"a new map within a picture lists sound in front",
       {},
       [&](const auto& first, const auto& packets) {
         const std::span all(packets);
         // The new map falls between the first and the second packet of the first picture, so a
         // reader that began afresh with each map would lose what it has gathered.
         return ByteString(first).Add(all.first(kPacket)).Add(with_sound).Add(all.subspan(kPacket));
       }},
      {"a map is announced",
       {},
       [&](const auto& first, const auto& packets) { return ByteString(first).Add(announced).Add(packets); }},
      {"behind another program, whose video of another kind has the same pid",
       {},
       [&](const auto& first, const auto& packets) {
         TransportStreamWriter other({}, {{0x02, 0xE0, 0x200, {}}}, 2);
         // One byte of picture data from the other program; it must not show up among the five
         // frames.
         other.Pes(0x200, writers::WritePes(0xE0, ByteString{0}, {.pts = 0}));
         return ByteString(other.Bytes()).Add(first).Add(packets);
       }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    TransportStreamWriter writer(c.descriptors, {video});
    const size_t size = writer.Bytes().size();
    for (uint64_t i = 0; i < 5; ++i) writer.Pes(0x200, writers::WritePes(0xE0, pictures[i].data, {.pts = i * 3600}));
    const std::span all(writer.Bytes());
    FrontEnd front(kFormatTransportStream);
    front.Push(c.send(ByteString().Add(all.first(size)), ByteString().Add(all.subspan(size))));
    front.End();
    EXPECT_EQ(front.Frames().size(), 5u);
    for (size_t i = 0; i < front.Frames().size(); ++i) EXPECT_TRUE(front.Frames()[i].data == pictures[i].data) << i;
  }
}

// Recordings of several devices in one: each has pids of its own, and the first one's may come again.
TEST(TransportStreamTables, StreamsMayGoOnUnderAnotherPid) {
  using writers::ByteString;
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  for (const bool has_maker : {false, true}) {
    SCOPED_TRACE(has_maker);
    const writers::MakerInfo info;
    const ByteString device = has_maker ? writers::DeviceDescriptors(info) : ByteString();
    const ByteString described = has_maker ? writers::VideoDescriptor(info) : ByteString();
    FrontEnd front(kFormatTransportStream);
    std::vector<ByteString> sent[2], given[2];
    uint64_t time = 0;
    // Three recordings in a row, the last one back on the first pid. `time` runs on through all of
    // them, so the stamps give no hint of the seams. Nine frames of each kind must come out.
    for (const uint16_t pid : {0x200, 0x300, 0x200}) {
      const auto sound_pid = static_cast<uint16_t>(pid + 1);
      writers::TransportStreamWriter writer(device, {{0x1B, 0xE0, pid, described}, {0x90, 0xC0, sound_pid, {}}});
      for (uint32_t i = 0; i < 3; ++i, time += 3600) {
        // Nothing in the packets tells that the frame ends there.
        const ByteString sound = ByteString().Fill(static_cast<uint8_t>(pid / 256 + i), 2 * 184 - 15);
        const ByteString picture = pictures[i].data;
        writer.Pes(pid, writers::WritePes(0xE0, picture, {.pts = time}));
        writer.Pes(sound_pid, writers::WritePes(0xC0, sound, {.pts = time}));
        sent[kIdmxVideo].push_back(picture);
        sent[kIdmxAudio].push_back(sound);
      }
      front.Push(writer.Bytes());
    }
    front.End();
    for (const auto& frame : front.Frames()) given[frame.info.kind].push_back(frame.data);
    EXPECT_EQ(given[kIdmxVideo], sent[kIdmxVideo]);
    EXPECT_EQ(given[kIdmxAudio], sent[kIdmxAudio]);
  }
}

// A piece of a recording may begin with a key frame and tell only later what that is.
TEST(LateMap, LosesNothingInFrontOfIt) {
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  const writers::MapEntry video = {0x1B, 0xE0, 0x200, {}};
  for (const uint32_t format : {kFormatTransportStream, kFormatProgramStream}) {
    writers::TransportStreamWriter writer({}, {video});
    const size_t tables = writer.Bytes().size();
    writers::ByteString map = writers::WriteProgramMap({}, {video}), packets;
    for (uint64_t i = 0; i < 5; ++i) {
      const auto packet = writers::WritePes(0xE0, pictures[i].data, {.pts = i * 3600});
      writer.Pes(video.pid, packet);
      packets.Add(packet);
    }
    // The program stream takes the packets and its map as they are. Here both are replaced by the
    // writer's bytes, cut at the end of the tables.
    if (format == kFormatTransportStream) {
      const std::span all(writer.Bytes());
      map = writers::ByteString().Add(all.first(tables));
      packets = writers::ByteString().Add(all.subspan(tables));
    }
    for (const uint32_t is_recording : {0, 1}) {
      SCOPED_TRACE(testing::Message() << "format " << format << ", recording " << is_recording);
      FrontEnd front(IDMX_PARAM{format, is_recording, 0, 0, 0, 0, {}});
      // The map goes behind all five pictures, so what comes before it must be held or recognised
      // without it.
      front.Push(writers::ByteString(packets).Add(map), is_recording ? 500 : SIZE_MAX);
      front.End();
      ASSERT_EQ(front.Frames().size(), 5u);
      for (size_t i = 0; i < 5; ++i) EXPECT_EQ(front.Frames()[i].data, pictures[i].data) << i;
    }
  }
}

// Packets of any size, whatever the video: several frames in one, start codes in two, stamps for some frames only.
TEST(LooseVideo, IsCutWhereItsFramesBegin) {
  const struct {
    const char* stream;
    uint16_t codec;
  } cases[] = {{"demux/h264.264", kCodecH264},
               {"demux/hevc.265", kCodecHevc},
               {"clips/plain.m2v", kCodecMpeg2},
               {"clips/plain.m4v", kCodecMpeg4}};
  for (const auto& c : cases) {
    const auto pictures = writers::ReadElementaryStream(TEST_DATA_DIR "/" + std::string(c.stream));
    // With 1 each byte begins a packet, so each start code is cut; with 3000 a packet may hold
    // several frames.
    for (const size_t size : {1, 7, 170, 1000, 3000}) {
      for (const uint32_t format : {kFormatTransportStream, kFormatProgramStream}) {
        SCOPED_TRACE(testing::Message() << c.stream << ", packets of " << size << ", format " << format);
        FrontEnd front(format);
        // The function tells for a position whether a packet begins there: with a size of 7 at 0,
        // 7, 14 and so on.
        front.Push(writers::WriteLoosely(format, c.codec, pictures, [=](size_t at) { return at % size == 0; }), 4000);
        front.End();
        ASSERT_EQ(front.Frames().size(), pictures.size());
        for (size_t i = 0; i < pictures.size(); ++i) {
          EXPECT_EQ(front.Frames()[i].data, pictures[i].data) << i;
          EXPECT_EQ(front.Frames()[i].info.video.relative_time, 40 * i);
        }
      }
    }
  }
}

// Only the heads of units, which is all that tells a frame's end.
TEST(LooseVideo, KeepsTheRestOfAPictureWithIt) {
  using writers::ByteString;
  // Start codes have `code` bytes, 00 00 00 01 or 00 00 01, and eight bytes of 0x55 stand for the
  // rest of a unit.
  const auto frame = [](std::initializer_list<ByteString> units, int code = 4) {
    ByteString bytes;
    for (const ByteString& unit : units) bytes.Big(1, code).Add(unit).Fill(0x55, 8);
    return bytes;
  };
  // 176 x 160 with fields, and frame numbers of 4 bits. Slices: of macroblock 0 or 1, of picture 0, 1 or 2.
  const ByteString sps = {0x67, 0x4D, 0, 30, 0xDA, 0x0B, 0x29, 0x20}, pps = {0x68, 0xCE}, delimiter = {9, 0xF0};
  const ByteString top0 = {0x65, 0xB8, 0x40}, bottom0 = {0x41, 0xE1, 0x80}, top1 = {0x41, 0xE3, 0x00};
  // rest2 begins with 010, macroblock 1, and has the number 2 like whole2; the bit for a field is
  // 0 in both.
  const ByteString whole2 = {0x41, 0xE4, 0x00}, rest2 = {0x41, 0x59, 0x00};
  // 0x0B 0x00 0xA0 are two numbers of 12 bits: 0x0B0 = 176 wide and 0x0A0 = 160 high.
  const ByteString sequence = {0xB3, 0x0B, 0, 0xA0}, slice = {1, 0x55};
  // Ten bits of picture number, then three of type: 0x00 0x50 is number 1 and type 2, a P picture.
  const ByteString key0 = {0, 0, 0x08}, next1 = {0, 0, 0x50}, next2 = {0, 0, 0x90};
  // The lowest two bits tell the structure: 1 top field, 2 bottom field, 3 whole picture. A top
  // and a bottom field make one frame.
  const ByteString top = {0xB5, 0x8F, 0xFF, 0xF1}, bottom = {0xB5, 0x8F, 0xFF, 0xF2}, whole = {0xB5, 0x8F, 0xFF, 0xF3};
  const ByteString jpeg = {0xFF, 0xDA, 0, 2, 0x55, 0x55, 0xFF, 0xD9};
  // A delimiter doesn't end a frame when the second field follows, a parameter set doesn't between
  // slices of one picture, nor does macroblock 0 when it comes after macroblock 1 with the same
  // number. In the JPEG case the first segment has length 14, two bytes of length and two
  // thumbnails of six, and their markers must be passed over.
  const struct {
    const char* what;
    uint16_t codec;
    std::vector<ByteString> frames;
  } cases[] = {
      {"two fields, and one alone",
       kCodecH264,
       {frame({delimiter, sps, pps, top0, delimiter, bottom0}), frame({delimiter, top1}), frame({delimiter, whole2})}},
      {"a parameter set between slices", kCodecH264, {frame({sps, pps, top0, bottom0}), frame({whole2, pps, rest2})}},
      {"slices in another order",
       kCodecH264,
       {frame({delimiter, sps, pps, top0, bottom0}), frame({delimiter, rest2, whole2})}},
      {"thumbnails in a header",
       kCodecMjpeg,
       {ByteString{0xFF, 0xD8, 0xFF, 0xE1, 0, 14, 0xFF, 0xD8, 0xFF, 0xDB, 0xFF, 0xD9, 0xFF, 0xD8, 0xFF, 0xDB, 0xFF,
                   0xD9}
            .Add(jpeg),
        ByteString{0xFF, 0xD8}.Add(jpeg)}},
      {"two fields",
       kCodecMpeg2,
       {frame({sequence, key0, top, slice, key0, bottom, slice}, 3), frame({next1, whole, slice}, 3),
        frame({next2, whole, slice}, 3)}},
  };
  for (const auto& c : cases) {
    std::vector<writers::ElementaryFrame> pictures;
    for (const ByteString& data : c.frames) pictures.push_back({data, 'P', static_cast<uint32_t>(pictures.size())});
    // 5 cuts start codes and heads in two, 1000 puts several frames into one packet.
    for (const size_t size : {5, 1000}) {
      FrontEnd front(kFormatTransportStream);
      front.Push(
          writers::WriteLoosely(kFormatTransportStream, c.codec, pictures, [=](size_t at) { return at % size == 0; }));
      front.End();
      std::vector<ByteString> frames;
      for (const auto& found : front.Frames()) frames.push_back(found.data);
      EXPECT_EQ(frames, c.frames) << c.what << ", packets of " << size;
    }
  }
}

TEST(TransportStreamMaker, CarriesTheRecordersDescriptors) {
  writers::MakerInfo info;
  // 6000 ticks of 90 kHz are 15 frames a second and 66.7 ms, which comes out as 66. The stamps
  // below step by the same 6000.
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

// Targets and motion, say: packets of one stream and time stamp.
TEST(TransportStreamMaker, GivesEachKindOfAnalysisDataOfAPicture) {
  using writers::ByteString;
  const writers::MakerInfo info;
  const auto pictures = writers::ReadElementaryStream(kData + "h264.264");
  writers::TransportStreamWriter writer(writers::DeviceDescriptors(info),
                                        {{0x1B, 0xE0, 0x200, writers::VideoDescriptor(info)}, {0xBD, 0xBD, 0x201, {}}});
  std::vector<ByteString> sent, given;
  for (uint64_t i = 0; i < 3; ++i) {
    writer.Pes(0x200, writers::WritePes(0xE0, pictures[i].data, {.pts = i * 3600}));
    for (const uint8_t type : {3, 6, 8}) {
      // For type 3 the body has 8 + 900 = 908 bytes, and the frame's head gives this in words of
      // four, 227. All three types share one pid and one time stamp, and each must stay a frame.
      const ByteString body = ByteString().Fill(type, 8).Fill(static_cast<uint8_t>(i), 300 * type);
      const ByteString frame = ByteString().Big(type, 2).Big(body.size() / 4, 2).Add(body);
      writer.Pes(0x201, writers::WritePes(0xBD, frame, {.pts = i * 3600}));
      // Type 8 is expected whole; the others lose the first eight bytes.
      sent.push_back(ByteString().Add(std::span(body).subspan(type == 8 ? 0 : 8)));
    }
  }
  FrontEnd front(kFormatTransportStream);
  front.Push(writer.Bytes());
  front.End();
  for (const auto& frame : front.Frames()) {
    if (frame.info.kind == kIdmxPrivate) given.push_back(frame.data);
  }
  EXPECT_EQ(given, sent);
}

}  // namespace
