// Packets, clips and merged files.
#include <filesystem>
#include <set>

#include "tests/file_operator/Analysis.h"
#include "tests/file_operator/Recordings.h"

namespace {

// One kind of recording, with the header in front of it and the values that the clip and merge
// tests compute with. Times are in the ticks of the format, as in Start.
struct Format {
  const char* name;
  WritePicture write;
  ByteString header;
  Start start;
  uint64_t last_time;  // of a merged file of 24 pictures, the one behind them
  uint64_t key_time;   // of the second key frame since the first
  long behind = 0;     // bytes of records that the index counts to the picture behind them
};

std::vector<Format> Formats() {
  constexpr WritePicture kInFront = RecorderPictureAndRecord<Records::kInFront>,
                         kBehind = RecorderPictureAndRecord<Records::kBehind>,
                         kAhead = RecorderPictureAndRecord<Records::kInPacksInFront>,
                         kInPacks = RecorderPictureAndRecord<Records::kInPacksBehind>;
  // Picture 23 of a program stream lies at 82,800 and the one behind it would lie at 86,400; in
  // the own format it lies at 58 ticks, and a merge goes on 2 ticks later, at 60. A record is a
  // header of 6 + 9 bytes and 4 bytes of data, 19 together, or 39 with the pack in front of it.
  // The clock that starts over reaches 2^33 at picture 10, as 10 * 3600 = 36,000.
  return {{"own format", OwnPictureAndData, OwnHeader(), {500, 6400}, 60, 20},
          {"program stream", RecorderPicture, {}, {100, 900000}, 86400, 28800},
          {"own format, data behind", OwnPictureThenData, OwnHeader(), {500, 6400}, 60, 20},
          {"records in front", kInFront, {}, {100, 900000}, 86400, 28800},
          {"records behind", kBehind, {}, {100, 900000}, 86400, 28800, 19},
          {"records in packs in front", kAhead, {}, {100, 900000}, 86400, 28800, 39},
          {"records in packs", kInPacks, {}, {100, 900000}, 86400, 28800, 39},
          {"clock that starts over", RecorderPicture, {}, {100, (1ull << 33) - 36000}, 86400, 28800},
          {"other program stream", OtherPicture, {}, {100, 900000}, 86400, 28800}};
}

// Files that the operator writes begin with a header of 40 bytes; the comparisons are about what
// follows it. A shorter file fails here and counts as empty.
ByteString WithoutHeader(const char* path) {
  const ByteString bytes = writers::ReadFile(path);
  EXPECT_GE(bytes.size(), 40u);
  EXPECT_EQ(std::string(bytes.begin(), bytes.begin() + 4), "IMRZ");
  return bytes.size() < 40 ? ByteString() : ByteString(bytes.begin() + 40, bytes.end());
}

TEST(Packets, AreWhatTheFileHolds) {
  struct Expected {
    uint32_t type, number, time;
    size_t length;
  };
  const auto pictures = writers::ReadElementaryStream(kData + "demux/h264.264");
  const ByteString sound = ByteString().Fill(0xD5, 320), data = ByteString().Fill(0x77, 50);
  // Three pictures in a group, of which the first is shown last; then sound, and other data.
  ByteString bytes = OwnHeader();
  // Lies in front of the first key frame and is not among the packets expected below: after the
  // header, reading begins with group 7.
  bytes.Add(writers::WriteOwnGroup({.number = 6, .time = 64, .type = 0x1003, .blocks = {{0x1004, pictures[1].data}}}));
  bytes.Add(writers::WriteOwnGroup({.number = 7, .time = 128, .type = 0x1001, .blocks = {{0x1003, pictures[0].data}}}));
  bytes.Add(writers::WriteOwnGroup(
      {.number = 8, .time = 192, .type = 0x1005, .blocks = {{0x1004, data}, {0x1005, data}, {0x1005, data}}}));
  bytes.Add(
      writers::WriteOwnGroup({.number = 8, .time = 192, .type = 0x1003, .blocks = {{0x1001, sound}, {0x1001, sound}}}));
  bytes.Add(writers::WriteOwnGroup({.number = 9, .time = 192, .type = 0x1003, .blocks = {{0x2001, data}}}));
  const TemporaryFile file(bytes);
  Analysis analysis(file.Path());
  ASSERT_EQ(analysis.Result(), 0u);
  PACKET_INFO_EX packet{};
  ASSERT_EQ(FILEOP_GetPacket(analysis.Handle(), &packet), 0u);
  EXPECT_EQ(packet.type, 0u);
  EXPECT_EQ(packet.length, 40u);
  // Ticks become ms: 128 / 64 s is 2000 and 192 / 64 s is 3000. In group 8 the first picture is
  // shown last, hence 3080, then 3000 and 3040. The packet of a group's first block is 68 bytes
  // longer than its data and that of a later block 20, so 50 bytes make 118 and then 70, and 320
  // bytes of sound make 388 and then 340. Two pieces of sound in one group lie 40 ms apart.
  for (const Expected& is :
       {Expected{0x1000, 7, 2000, pictures[0].data.size() + 68}, Expected{0x1002, 8, 3080, 118},
        Expected{0x1001, 9, 3000, 70}, Expected{0x1001, 10, 3040, 70}, Expected{0x2000, 8, 3000, 388},
        Expected{0x2000, 9, 3040, 340}, Expected{0x3000, 9, 3000, 118}}) {
    ASSERT_EQ(FILEOP_GetPacket(analysis.Handle(), &packet), 0u);
    EXPECT_EQ(packet.type, is.type);
    EXPECT_EQ(packet.frame_number, is.number);
    EXPECT_EQ(packet.time_stamp, is.time);
    EXPECT_EQ(packet.length, is.length);
  }
  // Nothing may follow the seven packets; the end is told by this code.
  EXPECT_EQ(FILEOP_GetPacket(analysis.Handle(), &packet), 0x80000000u);
}

// Recorders put the descriptors of their video with the program's, or with the stream.
TEST(Packets, OfTransportStreamsFollowTheRecordersDescriptors) {
  // Of JPEG only they tell the size.
  const struct {
    const char* video;
    uint16_t codec;
    bool with_program;
  } cases[] = {{"plain.m2v", 2, true}, {"plain.m2v", 2, false}, {"flat.mjpeg", 4, true}, {"flat.mjpeg", 4, false}};
  for (const auto& [name, codec, with_program] : cases) {
    SCOPED_TRACE(testing::Message() << name << " " << with_program);
    const auto pictures = writers::ReadElementaryStream(kData + "clips/" + name);
    ByteString bytes;
    std::vector<uint32_t> key_seconds;
    for (uint32_t i = 0; i < pictures.size(); ++i) {
      // Each picture has its own second in its descriptors, so the index shows which tables a key
      // frame was matched with. 6000 ticks a picture are 90,000 / 6000 = 15 pictures a second, the
      // rate expected below.
      const writers::MakerInfo info = {.second = i, .frame_ticks = 6000};
      // Adds a descriptor with tag 0x44 and length 0x0A: 4 zero bytes, the width, the height and 2
      // zero bytes make these ten. Its 160 by 120 differs from the 176 by 144 that the analysis
      // has to give, so the test can tell which of the two the packets follow.
      const ByteString video =
          writers::VideoDescriptor(info).Big(0x440A, 2).Fill(0, 4).Big(160, 2).Big(120, 2).Fill(0, 2);
      // A writer takes its descriptors once, when it is made, so each picture gets a writer of its
      // own.
      writers::TransportStreamWriter writer(
          writers::DeviceDescriptors(info).Add(with_program ? video : ByteString()),
          {{writers::StreamTypeOf(codec), 0xE0, 0x101, with_program ? ByteString() : video}});
      writer.Pes(0x101, writers::WritePes(0xE0, pictures[i].data, {.pts = 90000 + i * 6000}));
      bytes.Add(writer.Bytes());
      if (pictures[i].type == 'I') key_seconds.push_back(i);
    }
    const TemporaryFile file(bytes);
    Analysis analysis(file.Path());
    ASSERT_EQ(analysis.Index().size(), key_seconds.size());
    EXPECT_EQ(analysis.Info().video[0]->codec, codec);
    EXPECT_EQ(analysis.Info().width, 176u);
    EXPECT_EQ(analysis.Info().height, 144u);
    FILEANA_KEYFRAME_NODE first{};
    // Without a count, the list is followed until next is null.
    ASSERT_EQ(FILEOP_GetFileIndex(analysis.Handle(), &first, nullptr), 0u);
    std::vector<uint32_t> seconds;
    for (const auto* key = &first; key; key = key->next) seconds.push_back(key->time->second);
    EXPECT_EQ(seconds, key_seconds);
    EXPECT_EQ(first.time->year, 2024);

    PACKET_INFO_EX packet{};
    for (int i = 0; i < 3; ++i) ASSERT_EQ(FILEOP_GetPacket(analysis.Handle(), &packet), 0u);
    EXPECT_EQ(packet.width, 160);
    EXPECT_EQ(packet.height, 120);
    EXPECT_EQ(packet.frame_rate, 15);
  }
}

TEST(Packets, GoOnWhereAKeyFrameWasFound) {
  for (const Format& format : Formats()) {
    SCOPED_TRACE(format.name);
    ByteString bytes = format.header;
    const TemporaryFile file(bytes.Add(Record(format.write, format.start)));
    Analysis analysis(file.Path());
    analysis.Index();
    PACKET_INFO_EX packet{};
    // Twelve packets are read first, so that the search below has to move a reading position that
    // is already inside the file.
    for (int i = 0; i < 12; ++i) ASSERT_EQ(FILEOP_GetPacket(analysis.Handle(), &packet), 0u);
    FILEANA_KEYFRAME_NODE key{};
    // Key frames lie at about 0, 320 and 640 ms, so 650 finds picture 16.
    ASSERT_EQ(FILEOP_GetFilePosBy(analysis.Handle(), 1, nullptr, 0, 0, 0, 650, &key), 0u);
    do {
      ASSERT_EQ(FILEOP_GetPacket(analysis.Handle(), &packet), 0u);
      // In the own format picture 16 lies at 16 * 64 / 25 = 40 ticks, which is 625 ms; hence the
      // tolerance of 16 ms, about one tick. The loop passes over records that come before the
      // picture, and they must have its time too.
      EXPECT_NEAR(packet.time_stamp - analysis.Info().video[0]->start_time, 640, 16);
    } while (packet.type == 0x3000);
    EXPECT_EQ(packet.type, 0x1000u);
    // The index may count records to the key frame behind them, while the packet begins with the
    // picture's own bytes, so the comparison skips as many as behind tells.
    EXPECT_TRUE(
        std::equal(packet.data, packet.data + packet.length, bytes.begin() + long(key.file_position) + format.behind));
    EXPECT_EQ(packet.width, 176);
    EXPECT_EQ(packet.frame_rate, 25);
    int pictures_left = 0;
    while (FILEOP_GetPacket(analysis.Handle(), &packet) == 0) pictures_left += packet.type != 0x3000;
    // Pictures 17 to 23; other data are not counted.
    EXPECT_EQ(pictures_left, 7);
  }
}

TEST(Clips, HoldTheirTime) {
  struct Case {
    CLIP_INFO clip;
    uint32_t first;
    uint32_t last;  // picture behind the end
  };
  for (const Format& format : Formats()) {
    ByteString bytes = format.header;
    const TemporaryFile source(bytes.Add(Record(format.write, format.start)));
    // Pictures lie 40 ms apart, and clips open at a key frame. From 400 ms, picture 10, that goes
    // back to picture 8, and 805 ms takes in picture 20 at 800 but not 21 at 840. A clip of no
    // length still has one picture, and one that starts behind the end of the recording gets the
    // last key frame and what follows it.
    for (const Case& c : {Case{{400, 805}, 8, 21}, Case{{0, 0}, 0, 1}, Case{{9999, 99999}, 16, 24}}) {
      SCOPED_TRACE(testing::Message() << format.name << " from " << c.clip.start);
      // The inner parentheses make this an object; without them the line would declare a function.
      const TemporaryFile output((ByteString()));
      EXPECT_EQ(FILEOP_GetClip(Operator(), source.Path(), &c.clip, output.Path()), 0u);
      // The expected pictures are written with the indexes they have in the source, so a clip must
      // keep their numbers and times.
      EXPECT_TRUE(WithoutHeader(output.Path()) == Record(format.write, format.start, c.first, c.last));
      Analysis again(output.Path());
      ASSERT_EQ(again.Result(), 0u);
      // Key frames in front of last, less those in front of first: 21 and 8 give 3 - 1 = 2, which
      // are pictures 8 and 16.
      EXPECT_EQ(again.Index().size(), (c.last + 7) / 8 - c.first / 8);
    }
  }
}

TEST(Clips, GoOnBehindPicturesWithWrongTimes) {
  struct Case {
    uint32_t first, end;  // pictures with another time
    int seconds;
  };
  constexpr uint32_t kLast = 21;  // picture behind the clip
  const std::vector<Format> formats = Formats();
  for (const Format& format : std::span(formats).first(2)) {
    // Ticks in a second. Of the two formats taken here, the own one is that with a header.
    const int64_t second = format.header.empty() ? 90000 : 64;
    // One picture and then four inside the clip are an hour ahead, and two behind its end are set
    // back by five seconds, to before that end. The first must not end the clip early, and the
    // last must not be taken in.
    for (const Case& c : {Case{10, 11, 3600}, Case{10, 14, 3600}, Case{22, 24, -5}}) {
      SCOPED_TRACE(testing::Message() << format.name << " from picture " << c.first);
      // With -5 seconds the cast wraps around and the unsigned sum wraps back: 6400 - 320 gives
      // 6080.
      const Start other{format.start.number, format.start.time + static_cast<uint64_t>(c.seconds * second)};
      const ByteString pictures = Record(format.write, format.start, 0, c.first)
                                      .Add(Record(format.write, other, c.first, c.end))
                                      .Add(Record(format.write, format.start, c.end));
      const TemporaryFile source(ByteString(format.header).Add(pictures)), output((ByteString()));
      const CLIP_INFO clip{0, 805};
      EXPECT_EQ(FILEOP_GetClip(Operator(), source.Path(), &clip, output.Path()), 0u);
      // Counts on times taking the same room whatever their value, so that pictures written with
      // the right times give the size of those with wrong ones.
      const size_t size = Record(format.write, format.start, 0, kLast).size();
      EXPECT_TRUE(WithoutHeader(output.Path()) == ByteString(pictures.begin(), pictures.begin() + long(size)));
    }
  }
}

// Every picture lies as far behind the one before as one with a wrong time.
TEST(Clips, OfAPictureEveryFiveSecondsEndWhereTheClockIsSetBack) {
  constexpr uint32_t kLast = 11, kSetBack = 16;
  ByteString pictures;
  size_t size = 0;
  for (uint32_t i = 0; i < 24; ++i) {
    // Picture 15 lies at 75 s and picture 16 at 80 - 40 = 40 s. Pictures 16 to 18 thus have times
    // within the 52 s of the clip, which must nevertheless end behind picture 10, at 50 s.
    const uint32_t second = 5 * i - (i < kSetBack ? 0 : 40);
    if (i == kLast) size = pictures.size();
    // Takes off the i * 3600 that the writer adds for the index, so that the picture lies at 10 s
    // plus second.
    pictures.Add(Record(RecorderPicture, {100, 900000 + second * 90000ull - i * 3600}, i, i + 1));
  }
  const TemporaryFile source(pictures), output((ByteString()));
  const CLIP_INFO clip{0, 52000};
  EXPECT_EQ(FILEOP_GetClip(Operator(), source.Path(), &clip, output.Path()), 0u);
  EXPECT_TRUE(WithoutHeader(output.Path()) == ByteString(pictures.begin(), pictures.begin() + long(size)));
}

TEST(Clips, EndWithTheirPicturesWhateverTimesOtherDataHave) {
  constexpr uint32_t kLast = 21;  // picture behind the clip
  for (const bool is_ahead : {false, true}) {
    // The last picture's data come by themselves: theirs is a time behind the clip.
    const auto record = [=](uint32_t end, bool is_whole) {
      ByteString out = OwnHeader();
      for (uint32_t i = 0; i < end; ++i) {
        out.Add(Record(OwnPicture, {500, 6400}, i, i + 1));
        // One second, 64 ticks, later than the picture, or else 0, which is earlier than the start
        // of the recording at 6400.
        const uint32_t time = is_ahead ? 6464 + i * 64 / 25 : 0;
        if (is_whole || i + 1 < end)
          out.Add(writers::WriteOwnGroup({500 + i, time, 0x1003, {{0x2001, ByteString(8)}}}));
      }
      return out;
    };
    const TemporaryFile source(record(24, true)), output((ByteString()));
    const CLIP_INFO clip{0, 805};
    EXPECT_EQ(FILEOP_GetClip(Operator(), source.Path(), &clip, output.Path()), 0u);
    // Data that are ahead stay in as long as a picture of the clip follows them: those of picture
    // 0 already lie at 1000 ms, past the end at 805. No such picture follows those of picture 20,
    // so they are left out. With time 0 they stay with their picture.
    EXPECT_TRUE(WithoutHeader(output.Path()) == WithoutHeader(TemporaryFile(record(kLast, !is_ahead)).Path()))
        << is_ahead;
  }
}

// Times of a file's pictures, ms since the first.
std::vector<uint32_t> TimesOf(const char* path) {
  Analysis analysis(path);
  std::vector<uint32_t> times;
  for (PACKET_INFO_EX packet{}; FILEOP_GetPacket(analysis.Handle(), &packet) == 0;) {
    // 0x3000 has the bit 0x1000 too, so the second condition is what keeps other data out.
    if (packet.type & 0x1000 && packet.type < 0x2000) times.push_back(packet.time_stamp);
  }
  // Packets come in the order of the file, which is not the order of showing where there are B
  // pictures.
  std::ranges::sort(times);
  return times;
}

// B pictures come behind one that is shown later, in the own format in its group.
TEST(Clips, HoldEveryPictureThatIsShownBeforeTheirEnd) {
  const auto pictures = writers::ReadElementaryStream(kData + "player/reordered.264");
  ByteString own = OwnHeader().Add(
      writers::WriteOwnGroup({.number = 0, .time = 0, .type = 0x1001, .blocks = {{0x1003, pictures[0].data}}}));
  // Sixteen groups of three behind the key frame make 49 pictures, the least number asserted
  // below.
  for (uint32_t i = 1; i < 49; i += 3) {
    const ByteString data = ByteString().Fill(0x77, 500);
    own.Add(writers::WriteOwnGroup({.number = i,
                                    .time = i * 64 / 25,
                                    .type = 0x1003,
                                    .blocks = {{0x1004, data}, {0x1005, data}, {0x1005, data}}}));
  }
  std::set<size_t> starts = {0};
  // The greatest offset so far plus the size of this picture is where the next one begins.
  for (const auto& picture : pictures) starts.insert(*starts.rbegin() + picture.data.size());
  const auto begins = [&](size_t offset) { return starts.contains(offset); };
  for (const ByteString& recording :
       {own, writers::WriteLoosely(2, 0x100, pictures, begins), writers::WriteLoosely(3, 0x100, pictures, begins)}) {
    const TemporaryFile source(recording), output((ByteString()));
    const std::vector<uint32_t> all = TimesOf(source.Path());
    ASSERT_GE(all.size(), 49u);
    // The clip ends exactly at the time of picture last, which must still be in it. Whatever it
    // holds beyond that must be the pictures shown next, without a gap.
    for (uint32_t last = 0; last < 12; ++last) {
      const CLIP_INFO clip{0, all[last] - all[0]};
      ASSERT_EQ(FILEOP_GetClip(Operator(), source.Path(), &clip, output.Path()), 0u);
      const std::vector<uint32_t> times = TimesOf(output.Path());
      ASSERT_GT(times.size(), last);
      EXPECT_LE(times.size(), last + 5);  // those of one group more
      EXPECT_TRUE(std::ranges::equal(times, std::span(all).first(times.size()))) << "up to " << last;
    }
  }
}

// Clocks start over after 26.5 hours: in front of a clip, in it, or both.
TEST(Clips, OfDaysHoldTheirTime) {
  constexpr uint64_t kHour = 3'600'000;
  for (const uint32_t format : {2, 3}) {
    const TemporaryFile source(RecordDays(format));
    for (const CLIP_INFO clip : {CLIP_INFO{0, 20 * kHour}, {16 * kHour, 36 * kHour}, {32 * kHour, 36 * kHour}}) {
      SCOPED_TRACE(testing::Message() << "format " << format << " from " << clip.start / kHour);
      const TemporaryFile output((ByteString()));
      ASSERT_EQ(FILEOP_GetClip(Operator(), source.Path(), &clip, output.Path()), 0u);
      Analysis cut(output.Path());
      ASSERT_EQ(cut.Result(), 0u);
      // Exact because each clip starts at a key frame, one of which comes every 16 hours, and ends
      // at a picture, one of which comes every two.
      EXPECT_EQ(cut.Info().video[0]->end_time - cut.Info().video[0]->start_time, clip.end - clip.start);
      // From 16 to 36 hours this gives 2 - 1 + 1 = 2 key frames, those at 16 and at 32.
      EXPECT_EQ(cut.Index().size(), clip.end / (16 * kHour) - clip.start / (16 * kHour) + 1);
    }
  }
}

// Every part of a transport stream begins with tables: those in front of it, else the first ones.
TEST(Clips, OfTransportStreamsPlay) {
  ByteString bytes = writers::ReadFile(kData + "demux/h264.ts");
  // The second and third packet of 188 bytes; the first one does not belong to the tables.
  const ByteString tables(bytes.begin() + 188, bytes.begin() + 3 * 188);
  const std::vector<Key> keys = Analysis(kData + "demux/h264.ts").Index();
  ASSERT_EQ(keys.size(), 2u);
  // The index gives the place of the tables in front of the key frame, so its own packets begin
  // behind them.
  const auto second = bytes.begin() + long(keys[1].position + tables.size());
  for (const bool has_tables : {true, false}) {
    if (!has_tables) {
      // Gives the second set of tables PID 0x1FFF, that of null packets, which carry nothing. The
      // bytes are changed in place, so second stays valid, and the pass that needs the tables has
      // to come first.
      for (auto packet = second - long(tables.size()); packet != second; packet += 188)
        packet[1] = 0x1F, packet[2] = 0xFF;
    }
    const TemporaryFile source(bytes), output((ByteString()));
    const CLIP_INFO first_half{0, keys[1].time - 1}, second_half{keys[1].time, 9999};
    EXPECT_EQ(FILEOP_GetClip(Operator(), source.Path(), &first_half, output.Path()), 0u);
    // The first clip leaves out the packet in front of the first tables and runs up to the second
    // key frame, so it still has the tables that lie in front of that one.
    EXPECT_TRUE(WithoutHeader(output.Path()) == ByteString(bytes.begin() + 188, second));
    EXPECT_EQ(FILEOP_GetClip(Operator(), source.Path(), &second_half, output.Path()), 0u);
    const ByteString front = has_tables ? ByteString(second - long(tables.size()), second) : tables;
    EXPECT_TRUE(WithoutHeader(output.Path()) == ByteString(front).Add({second, bytes.end()}));
    Analysis again(output.Path());
    ASSERT_EQ(again.Result(), 0u);
    EXPECT_EQ(again.Index().size(), 1u);
  }
}

TEST(Clips, OfTransportStreamsEndWithTheDataOfTheirLastPicture) {
  for (const bool data_first : {true, false}) {
    const writers::MakerInfo info;
    writers::TransportStreamWriter writer(
        writers::DeviceDescriptors(info),
        {{0x1B, 0xE0, 0x101, writers::VideoDescriptor(info)}, {0xBD, 0xBD, 0x102, {}}});
    std::vector<long> ends;
    for (const auto& picture : writers::ReadElementaryStream(kData + "demux/h264.264")) {
      // ends has one entry for each picture written so far, so its size serves as the index: 3600
      // ticks, or 40 ms, from one to the next.
      const uint64_t pts = 90000 + ends.size() * 3600;
      const ByteString data = writers::WritePes(0xBD, ByteString(4), {.pts = pts});
      if (data_first) writer.Pes(0x102, data);
      writer.Pes(0x101, writers::WritePes(0xE0, picture.data, {.pts = pts}));
      if (!data_first) writer.Pes(0x102, data);
      ends.push_back(std::ssize(writer.Bytes()));
    }
    const TemporaryFile source(writer.Bytes()), output((ByteString()));
    const CLIP_INFO clip{0, 400};
    ASSERT_EQ(FILEOP_GetClip(Operator(), source.Path(), &clip, output.Path()), 0u);
    const auto begin = writer.Bytes().begin();
    // Picture 10 lies at 400 ms, the very end of the clip, and its data have the same time. Both
    // must be in, whichever of them comes first in the file.
    EXPECT_TRUE(WithoutHeader(output.Path()) == ByteString(begin, begin + ends[10])) << data_first;
  }
}

// Picture 42 refers to key frame 30, and could begin a group.
TEST(Clips, OfSmartCodingBeginWithTheirKeyFrame) {
  writers::MakerInfo info;
  info.smart = true;
  const ByteString map =
      writers::WriteProgramMap(writers::DeviceDescriptors(info), {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}});
  ByteString bytes;
  size_t key = 0;
  const auto pictures = writers::ReadElementaryStream(kData + "player/smart.264");
  for (uint32_t i = 0; i < pictures.size(); ++i) {
    // Ends up as the place of the last key frame, where the clip has to begin.
    if (pictures[i].type == 'I') key = bytes.size();
    bytes.Add(Pack(pictures[i], i, {0, 0}, map));
  }
  const TemporaryFile source(bytes);
  const TemporaryFile output((ByteString()));
  // Starts at picture 43, just behind the one that could be taken for a beginning.
  const CLIP_INFO clip = {43 * 40, 9999};
  EXPECT_EQ(FILEOP_GetClip(Operator(), source.Path(), &clip, output.Path()), 0u);
  EXPECT_TRUE(WithoutHeader(output.Path()) == ByteString(bytes.begin() + static_cast<ptrdiff_t>(key), bytes.end()));
}

TEST(Merging, GoesOnWithNumbersAndTimes) {
  for (const Format& format : Formats()) {
    SCOPED_TRACE(format.name);
    ByteString bytes = format.header;
    const TemporaryFile source(bytes.Add(Record(format.write, format.start)));
    const TemporaryFile output((ByteString()));
    Operator merger;
    float progress = -1;
    const CLIP_INFO clip{400, 9999};
    // Before the first merge there is no progress to ask for.
    EXPECT_EQ(FILEOP_GetProgress(merger, 2, &progress), 0x80000001u);
    EXPECT_EQ(FILEOP_AddToFilePool(merger, source.Path(), nullptr), 0u);
    // Takes pictures 8 to 23, from the key frame in front of 400 ms.
    EXPECT_EQ(FILEOP_AddToFilePool(merger, source.Path(), &clip), 0u);
    EXPECT_TRUE(merger.Merge(output.Path()));
    EXPECT_EQ(FILEOP_GetProgress(merger, 2, &progress), 0u);
    EXPECT_EQ(progress, 100);
    // The second part opens with picture 8, whose index already adds key_time. Its start is
    // therefore that much earlier, so that picture 8 lies at last_time: 57,600 + 28,800 = 86,400
    // in a program stream. The number works the same way: 16 + 8 = 24 follows 23.
    const uint64_t second = format.last_time - format.key_time;
    EXPECT_TRUE(WithoutHeader(output.Path()) ==
                Record(format.write, {0, 0}).Add(Record(format.write, {16, second}, 8)));
    Analysis again(output.Path());
    // Three key frames of the whole file and two of the clip.
    EXPECT_EQ(again.Index().size(), 5u);
    EXPECT_EQ(again.Revised(), 0);

    // The next merge goes on, in a file that is as complete.
    const Start third{40, 2 * format.last_time - format.key_time};
    // The merged files have left the pool, so the source is added again and is alone in the new
    // output. Its numbers go on at 24 + 16 = 40 and its times where the last merge ended, at
    // 86,400 + 57,600 = 144,000 in a program stream.
    EXPECT_EQ(FILEOP_AddToFilePool(merger, source.Path(), nullptr), 0u);
    EXPECT_TRUE(merger.Merge(output.Path()));
    EXPECT_TRUE(WithoutHeader(output.Path()) == Record(format.write, third));
  }
}

// B pictures follow it in the file.
TEST(Merging, GoesOnBehindThePictureThatIsShownLast) {
  constexpr uint32_t kPictures = 48;
  auto pictures = writers::ReadElementaryStream(kData + "player/reordered.264");
  pictures.resize(kPictures);
  // The test rests on this: with a B picture at the end, the last picture in the file is not the
  // one shown last.
  ASSERT_EQ(pictures.back().type, 'B');
  ByteString recording;
  // The time comes from place and not from the position in the file, so a B picture gets an
  // earlier time than the picture it follows.
  for (const auto& picture : pictures) recording.Add(RecorderPicture(picture, picture.place, {0, 90000}));
  const TemporaryFile source(recording), output((ByteString()));
  Operator merger;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(FILEOP_AddToFilePool(merger, source.Path(), nullptr), 0u);
  EXPECT_TRUE(merger.Merge(output.Path()));
  const std::vector<uint32_t> times = TimesOf(output.Path());
  ASSERT_EQ(times.size(), 2 * kPictures);
  // If the second copy went on from the last picture in the file, times would repeat. Going on
  // from the one shown last, it begins at 48 * 40 = 1920 ms, and the sorted times have neither a
  // gap nor a double.
  for (uint32_t i = 0; i < times.size(); ++i) EXPECT_EQ(times[i] - times[0], i * 40);
}

TEST(Merging, KeepsSoundInStep) {
  writers::OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
  for (const auto& picture : writers::ReadElementaryStream(kData + "demux/h264.264")) {
    writer.Video(picture.data, picture.type);
    writer.Audio(ByteString().Fill(0xD5, 320));
  }
  const TemporaryFile source(writer.Bytes()), output((ByteString()));
  Operator merger;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(FILEOP_AddToFilePool(merger, source.Path(), nullptr), 0u);
  EXPECT_TRUE(merger.Merge(output.Path()));
  Analysis merged(output.Path());
  PACKET_INFO_EX packet{};
  // Takes the header away, so that the loop counts pictures and sounds alone.
  FILEOP_GetPacket(merged.Handle(), &packet);
  uint32_t pictures = 0, sounds = 0, time = 0;
  // The counts go up after the body, so pictures is the index of the one being checked there.
  for (; FILEOP_GetPacket(merged.Handle(), &packet) == 0; (packet.type == 0x2000 ? sounds : pictures) += 1) {
    if (packet.type == 0x2000) {
      // Each sound was written behind its picture and lies 40 ms after it; time holds that
      // picture's time. The second copy has to keep this distance, to about one tick of 1/64 s.
      EXPECT_NEAR(packet.time_stamp, time + 40, 16);
    } else {
      EXPECT_NEAR(packet.time_stamp, pictures * 40, 40);
      time = packet.time_stamp;
    }
  }
  EXPECT_EQ(pictures, 48u);
  EXPECT_EQ(sounds, 48u);
}

// Clips that were stored earlier don't name MPEG-2, and some recordings have no header at all.
TEST(Merging, TakesFilesOfOneCodecWhateverTheirHeaders) {
  const writers::MakerInfo info;
  writers::TransportStreamWriter writer(writers::DeviceDescriptors(info),
                                        {{0x02, 0xE0, 0x101, writers::VideoDescriptor(info)}});
  uint64_t pts = 90000;
  for (const auto& picture : writers::ReadElementaryStream(kData + "clips/plain.m2v")) {
    // pts is raised before it is used, so the first picture gets 93,600.
    writer.Pes(0x101, writers::WritePes(0xE0, picture.data, {.pts = pts += 3600}));
  }
  Operator merger;
  // The same stream with no header, with one that says codec 0 and with one that says codec 2. The
  // pool refuses files of another kind, so it must find out the codec from more than the header to
  // take all three.
  for (const ByteString& header : {ByteString(), writers::WriteMediaHeader({.system_format = 3, .video_codec = 0}),
                                   writers::WriteMediaHeader({.system_format = 3, .video_codec = 2})}) {
    const TemporaryFile file(ByteString(header).Add(writer.Bytes()));
    EXPECT_EQ(FILEOP_AddToFilePool(merger, file.Path(), nullptr), 0u);
  }
}

// Where the pictures of a transport stream are enciphered, nobody can tell them apart; MPEG-2 is only marked so.
TEST(Clips, OfEncipheredTransportStreamsAreRefused) {
  // The two streams are marked alike, by scrambling = 2 below, and the expected result goes by the
  // codec. Cutting and adding to the pool must give the same answer.
  for (const auto& [name, codec, result] :
       {std::tuple("demux/h264.264", uint16_t{0x100}, 0x80000006u), std::tuple("clips/plain.m2v", uint16_t{2}, 0u)}) {
    const writers::MakerInfo info;
    writers::TransportStreamWriter writer(writers::DeviceDescriptors(info), {{writers::StreamTypeOf(codec), 0xE0, 0x101,
                                                                              writers::VideoDescriptor(info)}});
    uint64_t pts = 90000;
    for (const auto& picture : writers::ReadElementaryStream(kData + name)) {
      writer.Pes(0x101, writers::WritePes(0xE0, picture.data, {.pts = pts += 3600, .scrambling = 2}));
    }
    const TemporaryFile source(writer.Bytes()), output((ByteString()));
    const CLIP_INFO clip{0, 999};
    EXPECT_EQ(FILEOP_GetClip(Operator(), source.Path(), &clip, output.Path()), result) << name;
    EXPECT_EQ(FILEOP_AddToFilePool(Operator(), source.Path(), nullptr), result) << name;
  }
}

// Nothing that goes wrong may cost a recording, or pass for success.
TEST(Clips, CostNoData) {
  const ByteString recording = OwnHeader().Add(Record(OwnPicture, {500, 6400}));
  // other is an output that already holds something, which a refused clip has to leave as it is.
  const TemporaryFile source(recording), other(recording), noise(ByteString().Fill(0x5A, 5000));
  const std::string link = std::string(source.Path()) + ".link", mp4 = kData + "iso/h264.mp4";
  // A second name for the source: comparing the two paths as text would not show that output and
  // input are one file.
  std::filesystem::create_symlink(source.Path(), link);
  struct Case {
    const char* source;
    const char* output;
    CLIP_INFO clip;
    uint32_t result;
  };
  // 0x80000002 answers arguments that do not fit, such as an output that is the source, an end
  // before the start or no output. 0x80000003 stands for an output that cannot be written:
  // /dev/full can be opened, but writing to it fails. 0x80000000 is for bytes that are no
  // recording, and 0x80000006 for a file of a kind that is not cut, here MP4.
  for (const Case& c :
       {Case{source.Path(), source.Path(), {0, 999}, 0x80000002u},
        Case{source.Path(), link.c_str(), {0, 999}, 0x80000002u},
        Case{source.Path(), other.Path(), {2, 1}, 0x80000002u}, Case{source.Path(), nullptr, {0, 999}, 0x80000002u},
        Case{source.Path(), "/dev/full", {0, 999}, 0x80000003u},
        Case{source.Path(), "/no/such/folder/file", {0, 999}, 0x80000003u},
        Case{noise.Path(), other.Path(), {0, 999}, 0x80000000u},
        Case{mp4.c_str(), other.Path(), {0, 999}, 0x80000006u}}) {
    SCOPED_TRACE(c.output ? c.output : "nowhere");
    EXPECT_EQ(FILEOP_GetClip(Operator(), c.source, &c.clip, c.output), c.result);
    EXPECT_TRUE(writers::ReadFile(source.Path()) == recording);
    EXPECT_TRUE(writers::ReadFile(other.Path()) == recording);
  }

  Operator merger;
  // Clearing an empty pool is refused; the same call succeeds at the end of the test, when there
  // are files in it.
  EXPECT_EQ(FILEOP_ClearFilePool(merger), 0x80000002u);
  EXPECT_EQ(FILEOP_AddToFilePool(merger, source.Path(), nullptr), 0u);
  EXPECT_EQ(FILEOP_AddToFilePool(merger, (kData + "demux/h264.ts").c_str(), nullptr), 0x80000006u);  // another kind
  EXPECT_EQ(FILEOP_AddToFilePool(merger, noise.Path(), nullptr), 0x80000006u);
  // A file in the pool may not be the output either, not even by its other name.
  EXPECT_EQ(FILEOP_MergeFiles(merger, link.c_str()), 0x80000002u);
  EXPECT_EQ(FILEOP_MergeFiles(merger, nullptr), 0x80000002u);
  EXPECT_FALSE(merger.Merge("/dev/full"));
  EXPECT_EQ(FILEOP_Stop(merger), 0u);  // holds for that merge only
  // The checks in this test are EXPECT ones, which go on after a failure, so the link is removed
  // in that case as well.
  std::filesystem::remove(link);

  // A file that was damaged since it was added ends the merge; those behind it wait for the next one.
  const TemporaryFile damaged(recording), output((ByteString()));
  for (const TemporaryFile* file : {&source, &damaged, &other}) {
    EXPECT_EQ(FILEOP_AddToFilePool(merger, file->Path(), nullptr), 0u);
  }
  // Cut short after the pool has accepted it, so the damage can only show during the merge.
  std::filesystem::resize_file(damaged.Path(), 500);
  EXPECT_FALSE(merger.Merge(output.Path()));
  EXPECT_TRUE(merger.Merge(output.Path()));
  for (int i = 0; i <= 100; ++i) {
    // The merge before has emptied the pool, which then takes 100 files, i from 0 to 99, and
    // refuses the next.
    EXPECT_EQ(FILEOP_AddToFilePool(merger, source.Path(), nullptr), i < 100 ? 0 : 0x80000005u);
  }
  EXPECT_EQ(FILEOP_ClearFilePool(merger), 0u);
}

// An application that hears that its files are merged may be done with everything.
TEST(Merging, MayBeReleasedByItsOwnCallback) {
  const TemporaryFile source(OwnHeader().Add(Record(OwnPicture, {500, 6400}))), output((ByteString()));
  // A bare handle and not an Operator, whose destructor would release it a second time.
  void* handle = nullptr;
  FILEOP_Create(&handle);
  std::atomic<bool> released = false;
  // Releases the handle from within the callback that it is making, so the release must not wait
  // for this callback to end. The flag is set last, and the test waits for it because the callback
  // writes to a local variable of the test.
  auto release = [](void* its, const char*, void* user) {
    FILEOP_Release(its);
    *static_cast<std::atomic<bool>*>(user) = true;
  };
  FILEOP_RegisterCallBack(handle, 2, release, &released);
  FILEOP_AddToFilePool(handle, source.Path(), nullptr);
  EXPECT_EQ(FILEOP_MergeFiles(handle, output.Path()), 0u);
  while (!released) usleep(100);
}

}  // namespace
