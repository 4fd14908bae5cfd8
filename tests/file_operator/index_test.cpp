// What is said of a file, and where its key frames are.
#include <algorithm>
#include <string_view>

#include "FileOperator/IFileOpSource.h"
#include "FileOperator/LastPart.h"
#include "tests/file_operator/Analysis.h"
#include "tests/file_operator/Recordings.h"
#include "tests/media_inspect/Samples.h"

namespace {

// Reads four numbers per key frame until one can't be read, so a malformed line silently cuts the
// list short. A file that can't be opened gives an empty list, which fails the test that called
// but doesn't stop it.
std::vector<Key> ReadKeys(const std::string& name) {
  std::ifstream in(kData + "file_operator/" + name + ".keys");
  std::vector<Key> keys;
  for (Key key{}; in >> key.number >> key.position >> key.length >> key.time;) keys.push_back(key);
  EXPECT_FALSE(keys.empty());
  return keys;
}

struct KnownFile {
  const char* path;
  uint32_t video_codec;
  uint32_t audio_codec;
  uint64_t frames;  // 0 where the description doesn't count them
  // In milliseconds, and compared with a tolerance of 1. It is not looked at for transport
  // streams, whose rows hold 0.
  uint64_t end_time;
};

TEST(FileIndex, AgreesWithFfprobe) {
  const KnownFile files[] = {
      {"demux/h264.ts", 0x100, 0x2001, 0, 0},    {"demux/mpeg4.ts", 3, 0, 0, 0},
      {"iso/h264.mp4", 0x100, 0x2001, 25, 1000}, {"iso/mpeg4.mp4", 3, 0, 12, 480},
      {"avi/h264.avi", 0x100, 0x2001, 27, 1080}, {"avi/xvid.avi", 3, 0x2001, 31, 1034},
  };
  for (const KnownFile& file : files) {
    SCOPED_TRACE(file.path);
    // The lists of key frames are named without the folder: "demux/h264.ts" is compared with
    // file_operator/h264.ts.keys.
    const std::string name(std::string(file.path).substr(std::string(file.path).find('/') + 1));
    Analysis analysis(kData + file.path);
    ASSERT_EQ(analysis.Result(), 0u);
    const FILEANA_INFO& info = analysis.Info();
    EXPECT_EQ(info.width, 176u);
    EXPECT_EQ(info.height, 144u);
    EXPECT_EQ(info.video[0]->codec, file.video_codec);
    EXPECT_EQ(info.audio[0]->codec, file.audio_codec);
    std::vector<Key> keys = analysis.Index();
    const std::vector<Key> expected = ReadKeys(name);
    // Has to stop the test on a mismatch, as the loop below uses one index for both lists.
    ASSERT_EQ(keys.size(), expected.size());
    const bool is_transport = info.system_format == 3;
    const bool is_avi = info.system_format == 7;
    if (file.frames) {
      EXPECT_EQ(info.video[0]->last_frame, file.frames);
    }
    // The times are unsigned. They become doubles first, since a difference below zero would
    // otherwise wrap to a huge number.
    EXPECT_TRUE(is_transport || std::abs(double(info.video[0]->end_time) - double(file.end_time)) <= 1);
    for (size_t i = 0; i < keys.size(); ++i) {
      SCOPED_TRACE(i);
      if (is_avi) {
        // Chunks without a picture count, too.
        EXPECT_GE(keys[i].number, expected[i].number);
        EXPECT_EQ(keys[i].length, expected[i].length);
      } else {
        // The lists count pictures from 0, the index of these files from 1, so the picture listed
        // as 8 has to be found as 9.
        EXPECT_EQ(keys[i].number, expected[i].number + 1);
        EXPECT_NEAR(double(keys[i].time), double(expected[i].time), 1);
      }
      // Each includes the two tables in front of it.
      EXPECT_TRUE(!is_transport || keys[i].position == expected[i].position - 2 * 188);
    }
  }
}

// Each case is written by the same functions that later compute what is expected: Record() with a
// range of pictures gives the bytes before a key frame, or those of the key frame itself. A
// recording has 24 pictures 40 ms apart, with a key frame at 0, 8 and 16. Numbers that a recorder
// stored show up as first and last frame, whereas the index counts from the start of the file.
TEST(FileIndex, KnowsWhatTheRecordersWrote) {
  struct Case {
    const char* name;
    WritePicture write;
    ByteString header;
    Start start;
    uint64_t first_frame;
    uint64_t last_frame;
    uint64_t first_key;
  };
  // In the case of the clock that starts over, 36000 ticks of 90 kHz are 400 ms, or ten pictures.
  // The 33 bits of the clock thus run out at picture 10, between the second and the third key
  // frame, and the times must still grow by 320 ms.
  for (const Case& c : {Case{"own format", OwnPicture, OwnHeader(), {500, 6400}, 500, 523, 0},
                        Case{"program stream", RecorderPicture, {}, {100, 900000}, 100, 123, 0},
                        Case{"program stream by units", RecorderUnits, {}, {100, 900000}, 100, 123, 0},
                        Case{"clock that starts over", RecorderPicture, {}, {100, (1ull << 33) - 36000}, 100, 123, 0},
                        Case{"other program stream", OtherPicture, {}, {100, 900000}, 0xFFFFFFFF, 0xFFFFFFFF, 1}}) {
    SCOPED_TRACE(c.name);
    ByteString bytes = c.header;
    const TemporaryFile file(bytes.Add(Record(c.write, c.start)));
    Analysis analysis(file.Path());
    ASSERT_EQ(analysis.Result(), 0u);
    const FILEANA_VIDEO_INFO& video = *analysis.Info().video[0];
    EXPECT_EQ(analysis.Info().width, 176u);
    EXPECT_EQ(analysis.Info().data_start, c.header.size());
    EXPECT_EQ(video.first_frame, c.first_frame);
    EXPECT_EQ(video.last_frame, c.last_frame);
    // Between 24 pictures lie 23 steps, so 920 ms are expected, not 960.
    EXPECT_NEAR(double(video.end_time - video.start_time), 23 * 40, 20);
    const std::vector<Key> keys = analysis.Index();
    ASSERT_EQ(keys.size(), 3u);
    for (uint32_t i = 0; i < 3; ++i) {
      EXPECT_EQ(keys[i].number, c.first_key + 8 * i);
      // All that was written before the key frame, header included. The position is therefore
      // where the key frame's own recording begins, with whatever the recorder puts in front of
      // the picture, and the length below covers the same bytes.
      EXPECT_EQ(keys[i].position, c.header.size() + Record(c.write, c.start, 0, 8 * i).size());
      EXPECT_EQ(keys[i].length, Record(c.write, c.start, 8 * i, 8 * i + 1).size());
      EXPECT_NEAR(double(keys[i].time), 320 * i, 16);
    }
    EXPECT_EQ(analysis.Revised(), 0);
  }
}

// Long recordings have their index behind gigabytes of pictures.
TEST(FileIndex, ReadsMp4FilesOfAnySize) {
  // 5 GiB, so that neither the size of the box nor the place of what follows fits into 32 bits.
  constexpr uint64_t kHole = 5ull << 30;
  const ByteString recording = writers::ReadFile(kData + "iso/start.mp4");
  // A box whose 32-bit size is 1 has its true size in the 64 bits behind the type. That makes a
  // header of 16 bytes, which the size includes. The hole goes in right behind it, so the box ends
  // exactly where the boxes of the recording begin.
  ByteString bytes = ByteString().Big(1, 4).Add(ByteString{'m', 'd', 'a', 't'}).Big(16 + kHole, 8);
  const TemporaryFile file({bytes.Add(recording), 16, kHole});
  Analysis analysis(file.Path());
  ASSERT_EQ(analysis.Result(), 0u);
  EXPECT_EQ(analysis.Info().video[0]->last_frame, 25u);
  EXPECT_EQ(analysis.Index().size(), ReadKeys("start.mp4").size());
}

// Turns the video track into one of another kind by overwriting its handler. The replacement has
// the same eight characters, so no box changes its size and no offset has to be corrected. No
// video codec may then be reported, but the length must still be known.
TEST(FileIndex, KnowsTheLengthOfAnMp4FileWithoutPictures) {
  ByteString bytes = writers::ReadFile(kData + "iso/alaw.mov");
  constexpr std::string_view kVideoHandler = "mhlrvide";
  const auto handler = std::ranges::search(bytes, kVideoHandler);
  ASSERT_FALSE(handler.empty());
  std::ranges::copy(std::string_view("mhlrtmcd"), handler.begin());
  const TemporaryFile file(bytes);
  Analysis analysis(file.Path());
  ASSERT_EQ(analysis.Result(), 0u);
  EXPECT_EQ(analysis.Info().video[0]->codec, 0u);
  EXPECT_EQ(analysis.Info().video[0]->end_time, 1000u);
}

// Recorders reserve room for what is to come. A power cut leaves zeros in the midst of what they wrote, too.
TEST(FileIndex, EndsInFrontOfReservedRoom) {
  constexpr uint64_t kRoom = 1 << 30;
  constexpr size_t kBlank = 20 << 20;
  // Puts the zeros in front of picture 8, a key frame. Both the pictures before and those after
  // them have to be in the index.
  const auto with_blank = [](WritePicture write, Start start) {
    return Record(write, start, 0, 8).Fill(0, kBlank).Add(Record(write, start, 8, 24));
  };
  const ByteString recordings[] = {OwnHeader().Add(Record(OwnPicture, {500, 6400})),
                                   Record(RecorderPicture, {100, 900000}), writers::ReadFile(kData + "demux/h264.ts"),
                                   OwnHeader().Add(with_blank(OwnPicture, {500, 6400})),
                                   with_blank(RecorderPicture, {100, 900000})};
  for (const ByteString& recording : recordings) {
    // Gives the place in the array as a number. This works because the loop variable is a
    // reference; the address of a copy would have nothing to do with the array.
    SCOPED_TRACE(&recording - recordings);
    // The second file is the recording, then 1 GiB of room and one more zero. It is compared with
    // the analysis of the same recording without that room, so the expected values need not be
    // written down here.
    const TemporaryFile file(recording), roomy({ByteString(recording).Fill(0, 1), recording.size(), kRoom});
    Analysis expected(file.Path()), analysis(roomy.Path());
    ASSERT_EQ(analysis.Result(), 0u);
    EXPECT_EQ(analysis.Info().video[0]->last_frame, expected.Info().video[0]->last_frame);
    EXPECT_EQ(analysis.Info().video[0]->end_time, expected.Info().video[0]->end_time);
    EXPECT_EQ(analysis.Index(), expected.Index());
  }
}

// The codec is known from the stream alone. Sample rate and channels are told by the recorder's
// own descriptors, and stay 0 when the stream was written without them.
TEST(FileIndex, KnowsTheSoundOfProgramStreams) {
  const writers::MakerInfo recorder;
  for (const bool by_recorder : {true, false}) {
    const TemporaryFile file(samples::ProgramStream("h264.264", 0x1B, 0x90, by_recorder ? &recorder : nullptr));
    const Analysis analysis(file.Path());
    ASSERT_EQ(analysis.Result(), 0u);
    const FILEANA_AUDIO_INFO& audio = *analysis.Info().audio[0];
    EXPECT_EQ(audio.codec, 0x7111u);
    EXPECT_EQ(audio.sample_rate, by_recorder ? 8000u : 0u);
    EXPECT_EQ(audio.channels, by_recorder ? 1u : 0u);
  }
}

// B pictures lie behind the one that is shown after them.
TEST(FileIndex, KnowsWhatIsShownLast) {
  // The place at which each of eight stored pictures is shown. The fifth is shown as 6, ahead of
  // two B pictures that are shown as 4 and 5.
  constexpr uint32_t kShown[] = {0, 3, 1, 2, 6, 4, 5, 7};
  const ByteString map = writers::WriteProgramMap({}, {{0x1B, 0xE0, 0, {}}});
  auto pictures = writers::ReadElementaryStream(kData + "demux/h264_b.264");
  // Without its last picture the stream ends with a B picture. Stored picture 22 is shown as 16 +
  // 5 = 21, while picture 20 is shown as 16 + 6 = 22. The end must come from the latter, though it
  // isn't the last in the file.
  pictures.pop_back();
  ByteString bytes;
  for (uint32_t i = 0; i < pictures.size(); ++i) bytes.Add(Pack(pictures[i], i / 8 * 8 + kShown[i % 8], {0, 0}, map));
  const TemporaryFile file(bytes);
  EXPECT_EQ(Analysis(file.Path()).Info().video[0]->end_time, 22 * 40);
}

// A program (2) or transport stream (3) with so much padding that a file is read here and there only.
ByteString WithPadding(uint32_t format, const ByteString& stream) {
  constexpr size_t kPadding = 1 << 20;
  // Where a piece of the stream begins: the start code of a pack, or the header of a transport
  // packet that starts a unit on PID 0x101.
  const ByteString begin = format == 2 ? ByteString().Big(0x1BA, 4) : ByteString().Big(0x474101, 3);
  // Padding that readers have to skip: a padding packet with the greatest length its 16 bits can
  // hold, 65541 bytes with its header, or a null packet of 188 bytes. About 1 MiB of whole units
  // goes behind each piece, 15 or 5577 of them, so transport packets stay aligned.
  const ByteString unit = format == 2 ? ByteString().Big(0x1BE, 4).Big(0xFFFF, 2).Fill(0xFF, 0xFFFF)
                                      : ByteString().Big(0x471FFF10, 4).Fill(0xFF, 184);
  ByteString padded;
  for (auto at = stream.begin(); at != stream.end();) {
    // Searches from the byte behind the current start. Otherwise it would find the same start
    // again and the loop would never end.
    const auto next = std::search(at + 1, stream.end(), begin.begin(), begin.end());
    padded.Add({at, next});
    at = next;
    for (size_t i = 0; i < kPadding / unit.size(); ++i) padded.Add(unit);
  }
  return padded;
}

// Clocks start over after 26.5 hours.
TEST(FileIndex, KnowsTheLengthOfDays) {
  for (const uint32_t format : {2, 3}) {
    SCOPED_TRACE(format);
    const TemporaryFile file(WithPadding(format, RecordDays(format)));
    const Analysis analysis(file.Path());
    ASSERT_EQ(analysis.Result(), 0u);
    const FILEANA_VIDEO_INFO& video = *analysis.Info().video[0];
    // One round of the clock is missing from the difference of the stored times. Without it, 46
    // hours would look like 19.5.
    EXPECT_EQ(video.end_time - video.start_time, 46 * 3600000u);
  }
}

// What was cut out of open groups begins with B pictures that can't be shown. The clock may start over behind them.
TEST(FileIndex, CountsFromTheFirstKeyFrame) {
  // The clock has 33 bits and runs at 90 kHz, so a picture of 40 ms takes 3600 ticks.
  constexpr uint64_t kRound = 1ull << 33, kFrame = 3600;
  constexpr uint32_t kGroup = 12;
  const auto all = writers::ReadElementaryStream(kData + "player/open.264");
  // Starts at the key frame that is shown at place 12. The B pictures stored behind it have lower
  // places and refer to pictures that were cut away.
  const std::vector<writers::ElementaryFrame> cut(std::ranges::find(all, kGroup, &writers::ElementaryFrame::place),
                                                  all.end());
  // The time of that first key frame: well behind the turn of the clock, right on it, two pictures
  // behind it so that the turn falls among the leading B pictures, and one picture in front of it.
  for (const uint64_t key_time : {kRound + 90000, kRound, kRound + 2 * kFrame, kRound - kFrame}) {
    // Chosen so that place 12 gets exactly key_time: the time at place 0 is 12 * 3600 ticks
    // earlier.
    const Start start = {0, key_time - kGroup * kFrame};
    ByteString program;
    writers::TransportStreamWriter transport({}, {{0x1B, 0xE0, 0x101, {}}});
    for (const auto& picture : cut) {
      program.Add(OtherPicture(picture, picture.place, start));
      transport.Pes(0x101, writers::WritePes(0xE0, picture.data, {.pts = start.time + picture.place * kFrame}));
    }
    for (const ByteString& bytes : {program, transport.Bytes()}) {
      SCOPED_TRACE(static_cast<int64_t>(key_time - kRound));
      const TemporaryFile file(bytes);
      Analysis analysis(file.Path());
      std::vector<uint64_t> numbers, times;
      for (const Key& key : analysis.Index()) {
        numbers.push_back(key.number);
        times.push_back(key.time);
      }
      // Later key frames are 12 numbers apart but the first two only 9, since three leading B
      // pictures are not counted. Their times are 12 * 40 = 480 ms apart throughout, and the first
      // is 0 even though pictures with earlier times lie behind it.
      EXPECT_EQ(numbers, (std::vector<uint64_t>{1, 10, 22, 34}));
      EXPECT_EQ(times, (std::vector<uint64_t>{0, 480, 960, 1440}));
    }
  }
}

// Recorders give B pictures the number of the one that they follow.
TEST(FileIndex, CountsBPicturesOfRecorders) {
  struct Part {
    char type;
    uint32_t number, shown;
  };
  writers::MakerInfo info;
  info.b_pictures = 2;
  const ByteString map =
      writers::WriteProgramMap(writers::DeviceDescriptors(info), {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}});
  const ByteString picture = ByteString().Big(1, 4).Fill(0x41, 500);
  ByteString bytes;
  // In stored order. P and both B pictures carry number 11, so the stored numbers alone would end
  // at 11. With the B pictures counted, the four pictures are 10 to 13, and the last one shown is
  // the P picture at 3 * 40 ms.
  for (const Part& part : {Part{'I', 10, 0}, Part{'P', 11, 3}, Part{'B', 11, 1}, Part{'B', 11, 2}}) {
    const uint64_t pts = 3600 * part.shown;
    bytes.Add(writers::WritePack(pts, part.number));
    if (part.type == 'I') bytes.Add(map);
    bytes.Add(writers::WritePes(0xE0, picture, {.pts = pts, .frame_end = true, .b_picture = part.type == 'B'}));
  }
  const TemporaryFile file(bytes);
  Analysis analysis(file.Path());
  ASSERT_EQ(analysis.Result(), 0u);
  EXPECT_EQ(analysis.Info().video[0]->last_frame, 13u);
  EXPECT_EQ(analysis.Info().video[0]->end_time, 3 * 40);
  PACKET_INFO_EX packet{};
  // The pictures start with the second packet. Their types are then expected in stored order, with
  // P ahead of the B pictures that are shown before it.
  FILEOP_GetPacket(analysis.Handle(), &packet);
  for (const uint32_t type : {0x1000, 0x1002, 0x1001, 0x1001}) {
    EXPECT_EQ(FILEOP_GetPacket(analysis.Handle(), &packet), 0u);
    EXPECT_EQ(packet.type, type);
  }
}

// Smart coding has P pictures that need the last key frame only. Between key frames the device's time is carried on.
// Other video may be marked as such, and have pictures with the same unit headers.
TEST(FileIndex, ListsPicturesThatNeedOnlyAKeyFrame) {
  // The end is counted from the date at the last key frame, 100 ms before midnight. With key frame
  // 16 and last picture 23, 7 * 40 - 100 = 180 ms into 29 February. The smart video has its last
  // key frame at 30 and ends with picture 49: 19 * 40 - 100 = 660.
  const struct {
    const char* video;
    std::vector<size_t> keys;
    std::vector<size_t> others;
    uint32_t end;
  } cases[] = {{"player/smart.264", {0, 30}, {6, 12, 18, 24, 36, 42, 48}, 660},
               {"demux/h264.264", {0, 8, 16}, {}, 180}};
  writers::MakerInfo info;  // on 28 February 2024, 100 ms before midnight
  info.smart = true;
  const ByteString map =
      writers::WriteProgramMap(writers::DeviceDescriptors(info), {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}});
  for (const auto& c : cases) {
    SCOPED_TRACE(c.video);
    ByteString bytes;
    // Where each picture begins in the file, by its place in stored order. The frame numbers of
    // the index are used to look things up here.
    std::vector<size_t> starts;
    for (const auto& picture : writers::ReadElementaryStream(kData + c.video)) {
      starts.push_back(bytes.size());
      bytes.Add(Pack(picture, uint32_t(starts.size()), {0, 0}, map));
    }
    const TemporaryFile file(bytes);
    Analysis analysis(file.Path());
    const FILEANA_VIDEO_INFO& video = *analysis.Info().video[0];
    EXPECT_EQ(video.flags, 4u);
    EXPECT_EQ(video.absolute_end->day, 29);
    EXPECT_EQ(video.absolute_end->hour, 0);
    EXPECT_EQ(video.absolute_end->millisecond, c.end);
    ASSERT_EQ(analysis.Index().size(), c.keys.size() + c.others.size());
    FILEANA_KEYFRAME_NODE node{};
    FILEOP_GetFileIndex(analysis.Handle(), &node, nullptr);
    // The last key frame passed on the way through the list. This needs the nodes in file order,
    // with a key frame first.
    size_t key = 0;
    for (const FILEANA_KEYFRAME_NODE* at = &node; at; at = at->next) {
      const size_t i = at->frame_number;
      const bool is_key = std::ranges::count(c.keys, i);
      EXPECT_TRUE(is_key || std::ranges::count(c.others, i)) << i;
      if (is_key) key = i;
      EXPECT_EQ(at->file_position, starts[i]);
      // For a picture that needs a key frame, the upper bits hold the length of that key frame and
      // the low byte is 1. A key frame of 3000 bytes gives 3000 * 256 + 1 = 768001. The distance
      // below leads back from the picture to the start of the key frame, and is 0 for the key
      // frame itself.
      EXPECT_EQ(at->reference, is_key ? 0 : (starts[key + 1] - starts[key]) << 8 | 1);
      EXPECT_EQ(at->reference_distance, starts[i] - starts[key]);
    }
  }
}

// So that a seek reads no more than it has to. Picture 12 has some.
TEST(FileIndex, TellsWhereAnalysisDataLie) {
  struct Case {
    const char* name;
    ByteString bytes;
    // The bytes in which the position of the analysis data may lie, with the end excluded.
    size_t begin = 0, end = 0;
  };
  // Add() appends in place and returns the whole, so its size is the offset in the file at which
  // the next picture will begin. The range thus covers picture 12 along with its data.
  const auto record = [](const char* name, const ByteString& header, WritePicture plain, WritePicture analysed) {
    const Start start = {100, 6400};
    Case c = {name, header};
    c.begin = c.bytes.Add(Record(plain, start, 0, 12)).size();
    c.end = c.bytes.Add(Record(analysed, start, 12, 13)).size();
    c.bytes.Add(Record(plain, start, 13));
    return c;
  };
  const writers::MakerInfo info;
  writers::TransportStreamWriter writer(writers::DeviceDescriptors(info),
                                        {{0x1B, 0xE0, 0x101, writers::VideoDescriptor(info)}, {0xBD, 0xBD, 0x102, {}}});
  Case transport = {"transport stream", {}};
  for (const auto& picture : writers::ReadElementaryStream(kData + "demux/h264.264")) {
    const uint64_t pts = 90000 + picture.place * uint64_t{3600};
    writer.Pes(0x101, writers::WritePes(0xE0, picture.data, {.pts = pts}));
    if (picture.place != 12) continue;
    // Here the range starts behind the picture and covers nothing but the packet of the private
    // stream.
    transport.begin = writer.Bytes().size();
    writer.Pes(0x102, writers::WritePes(0xBD, ByteString(4), {.pts = pts}));
    transport.end = writer.Bytes().size();
  }
  transport.bytes = writer.Bytes();
  for (const Case& c :
       {record("own format", OwnHeader(), OwnPicture, OwnPictureAndData),
        record("program stream", {}, RecorderPicture, RecorderPictureAndRecord<Records::kInFront>),
        record("packs of their own", {}, RecorderPicture, RecorderPictureAndRecord<Records::kInPacksBehind>),
        transport}) {
    SCOPED_TRACE(c.name);
    const TemporaryFile file(c.bytes);
    Analysis analysis(file.Path());
    ASSERT_EQ(analysis.Index().size(), 3u);
    FILEANA_KEYFRAME_NODE key{};
    FILEOP_GetFileIndex(analysis.Handle(), &key, nullptr);
    // A key frame points back to analysis data in front of it. The key frames are 0, 8 and 16, so
    // with data at picture 12 the first two have none, which is told by 0, and the third points to
    // them.
    EXPECT_EQ(key.analysis_position, 0u);
    EXPECT_EQ(key.next->analysis_position, 0u);
    EXPECT_GE(key.next->next->analysis_position, c.begin);
    EXPECT_LT(key.next->next->analysis_position, c.end);
  }
}

// S: sure to be a key frame. d: an I picture that later ones may refer past, D: one with headers.
TEST(FileIndex, ListsDoubtfulKeyFramesOnlyForWantOfBetter) {
  // Frames are given one letter each, and a dot in the result means dropped. Among sure ones close
  // together, doubtful ones go. Without a sure one near, those with headers are preferred. Where
  // there is just one reference frame nothing can refer past a picture, so all stay. With 200
  // frames per step, the sure ones are 800 apart and some doubtful ones are kept between them.
  const struct {
    std::string frames;
    uint8_t references;
    uint64_t distance;
    std::string listed;
  } cases[] = {
      {"SdDSd", 4, 10, "S..S."}, {"SdDdD", 4, 10, "S.D.D"},  {"DddD", 4, 10, "D..D"},
      {"SdSd", 1, 10, "SdSd"},   {"SdddS", 4, 200, "S.ddS"},
  };
  for (const auto& c : cases) {
    CKeyFrameList keys;
    for (size_t i = 0; i < c.frames.size(); ++i) {
      CKeyFrameList::Entry entry = {.frame_number = i * c.distance};
      entry.codec.doubtful = c.frames[i] != 'S';
      // A picture without headers is one whose size and number of reference frames are both 0.
      entry.codec.width = c.frames[i] == 'd' ? 0 : 176;
      entry.codec.reference_frames = c.frames[i] == 'd' ? 0 : c.references;
      keys.AddToList(entry);
    }
    keys.DropDoubtful();
    std::string listed(c.frames.size(), '.');
    for (const FILEANA_KEYFRAME_NODE* node = keys.PointToHead(); node; node = node->next) {
      listed[node->frame_number / c.distance] = c.frames[node->frame_number / c.distance];
    }
    EXPECT_EQ(listed, c.listed);
  }
}

// The second copy starts again at number 500 after 523. Its key frames are listed as well, three
// from each copy, and the step back is reported apart from them.
TEST(FileIndex, TellsOfStepsBack) {
  const ByteString recording = Record(OwnPicture, {500, 6400});
  const TemporaryFile file(OwnHeader().Add(recording).Add(recording));
  Analysis analysis(file.Path());
  EXPECT_EQ(analysis.Index().size(), 6u);
  EXPECT_EQ(analysis.Revised(), 1);
}

TEST(FileIndex, FindsKeyFrames) {
  const TemporaryFile file(OwnHeader().Add(Record(OwnPicture, {500, 6400})));
  Analysis analysis(file.Path());
  FILEANA_KEYFRAME_NODE found{};
  EXPECT_EQ(FILEOP_GetFilePosBy(analysis.Handle(), 1, nullptr, 0, 0, 0, 100, &found), 0x80000000u);  // no index yet
  analysis.Index();
  struct Case {
    int type;
    uint32_t value;
    uint32_t result;
    uint64_t frame;
  };
  // Type 0 looks for a number, 1 for a time in milliseconds, 2 for a date. The key frame at or
  // before the wanted place is found: number 9 gives 8, and 400 ms gives 8, which is at 320. A
  // number past the last key frame fails, but a time past it gives the last one. Type 2 is refused
  // here because the date is null.
  for (const Case& c : {Case{0, 0, 0, 0}, Case{0, 9, 0, 8}, Case{0, 16, 0, 16}, Case{0, 17, 0x80000000, 0},
                        Case{1, 0, 0, 0}, Case{1, 400, 0, 8}, Case{1, 99999, 0, 16}, Case{3, 0, 0x80000002, 0},
                        Case{-1, 0, 0x80000002, 0}, Case{2, 0, 0x80000002, 0}}) {
    SCOPED_TRACE(testing::Message() << c.type << " " << c.value);
    // Cleared each time, so that a failed search can be seen to leave no frame number behind.
    found = {};
    // The value is passed both as number and as time, and the type decides which of the two
    // counts.
    EXPECT_EQ(FILEOP_GetFilePosBy(analysis.Handle(), c.type, nullptr, 0, c.value, 0, c.value, &found), c.result);
    EXPECT_EQ(found.frame_number, c.frame);
  }
  MEDIA_SYSTEM_TIME time{};
  time.year = 2023;
  time.month = time.day = 1;
  time.second = 15;
  EXPECT_EQ(FILEOP_GetFilePosBy(analysis.Handle(), 2, &time, 0, 0, 0, 0, &found), 0u);
  EXPECT_EQ(found.frame_number, 8u);
  // A date before the recording is an error, unlike one that falls between key frames.
  time.year = 2022;
  EXPECT_EQ(FILEOP_GetFilePosBy(analysis.Handle(), 2, &time, 0, 0, 0, 0, &found), 0x80000000u);
}

// An application that hears that the index is ready may be done with the file.
TEST(FileIndex, MayBeReleasedByItsOwnCallback) {
  const TemporaryFile file(OwnHeader().Add(Record(OwnPicture, {500, 6400})));
  for (int i = 0; i < 20; ++i) {
    // Handled by hand because the callback itself releases it. Nothing here may touch the handle
    // once the callback is registered.
    void* handle = nullptr;
    FILEANA_INFO info{};
    FILEOP_Create(&handle);
    ASSERT_EQ(FILEOP_AnalzyeFile(handle, file.Path(), &info), 0u);
    std::atomic<bool> released = false;
    // Captures nothing, as it has to become a plain function pointer; the flag comes in through
    // the user pointer. It is set last, since the test then moves on and the flag goes out of
    // scope.
    auto release = [](void* its, const char*, void* user) {
      uint32_t count = 0;
      EXPECT_EQ(FILEOP_GetFileIndex(its, nullptr, &count), 0u);
      EXPECT_EQ(count, 3u);
      FILEOP_Release(its);
      *static_cast<std::atomic<bool>*>(user) = true;
    };
    FILEOP_RegisterCallBack(handle, 1, release, &released);
    while (!released) usleep(100);
  }
}

// A file whose pictures all lie in its last part, but for the first one.
struct LatePictures {
  // Takes the place of a real reader in MissedRounds() and adds up how far one would have had to
  // read. Whatever place it is moved to, the next picture is the one at the start of the last
  // part, and the way there counts as read.
  struct Frame {
    uint64_t position;
    int64_t time;
  };
  LatePictures(const zelvo::InputFile& file, uint64_t) : late(LastPart(file)) {}
  void MoveTo(uint64_t place, int64_t) { at = place; }
  void MoveOn(uint64_t place) { at = place; }
  bool Next(Frame* frame) {
    read += late - at;
    *frame = {late, 0};
    return true;
  }

  // Shared by all readers, because the function under test creates them itself and the test never
  // sees one.
  static inline uint64_t read = 0;
  const uint64_t late;
  uint64_t at = 0;
};

TEST(FileIndex, RoundsOfTheClockAreCountedInOneReadingAtMost) {
  constexpr uint64_t kSize = 1 << 30;
  constexpr int64_t kDay = 86'400'000;
  // Two bytes with a hole between them, 1 GiB altogether. The contents don't matter, as the reader
  // above looks at nothing but the size.
  const TemporaryFile file({ByteString{0, 0}, 1, kSize - 2});
  zelvo::InputFile input;
  ASSERT_TRUE(input.Open(file.Path()));
  MissedRounds<LatePictures>(input, {}, 0, kDay);
  EXPECT_GT(LatePictures::read, 0u);
  EXPECT_LE(LatePictures::read, kSize);
}

TEST(FileIndex, MayBeReleasedAtAnyMoment) {
  const TemporaryFile file(OwnHeader().Add(Record(OwnPicture, {500, 6400})));
  // Alternates between two files and between none, one and two registrations, and waits up to
  // about 3 ms. The release at the end of a round thus falls into different stages of the work on
  // the index.
  for (int i = 0; i < 60; ++i) {
    Analysis analysis(i % 2 ? file.Path() : kData + "demux/h264.ts");
    for (int registered = 0; registered < i % 3; ++registered) {
      FILEOP_RegisterCallBack(
          analysis.Handle(), 1, [](void*, const char*, void*) {}, nullptr);
    }
    usleep(50 * i);
  }
}

// Goes through the table of containers, so a new entry without a source fails here. RTP is the one
// format that must not have any.
TEST(FileIndex, IsThereForEveryContainer) {
  for (const ContainerTraits& traits : kContainerTraits) {
    EXPECT_EQ(CreateFileOpSource(traits.format) != nullptr, traits.format != kFormatRtp) << traits.format;
  }
}

// The same handle is used throughout: after the failed attempts it must still be able to analyse a
// proper file. The codes tell a file that can't be used from a path that is too long, a null
// argument and a null handle.
TEST(FileIndex, RefusesWhatItCannotUse) {
  const TemporaryFile noise(ByteString().Fill(0x5A, 5000));
  void* handle = nullptr;
  FILEOP_Create(&handle);
  FILEANA_INFO info{};
  EXPECT_EQ(FILEOP_AnalzyeFile(handle, noise.Path(), &info), 0x80000000u);
  EXPECT_EQ(FILEOP_AnalzyeFile(handle, "/no/such/file", &info), 0x80000000u);
  EXPECT_EQ(FILEOP_AnalzyeFile(handle, "/", &info), 0x80000000u);
  EXPECT_EQ(FILEOP_AnalzyeFile(handle, std::string(257, 'x').c_str(), &info), 0x80000003u);
  EXPECT_EQ(FILEOP_AnalzyeFile(handle, nullptr, &info), 0x80000002u);
  EXPECT_EQ(FILEOP_AnalzyeFile(nullptr, noise.Path(), &info), 0x80000007u);
  EXPECT_EQ(FILEOP_RegisterCallBack(handle, 1, nullptr, nullptr), 0x80000001u);
  // An unknown kind of callback gets another code than a missing function for a known one,
  // although the function is null here too.
  EXPECT_EQ(FILEOP_RegisterCallBack(handle, 4, nullptr, nullptr), 0x80000000u);
  // MP4 files carry their own index, and are read by the player alone.
  ASSERT_EQ(FILEOP_AnalzyeFile(handle, (kData + "iso/h264.mp4").c_str(), &info), 0u);
  PACKET_INFO_EX packet{};
  uint32_t number = 0;
  EXPECT_EQ(FILEOP_GetPacket(handle, &packet), 0x80000006u);
  // The null result pointer doesn't matter: that the format isn't supported is reported first.
  EXPECT_EQ(FILEOP_GetFilePosBy(handle, 1, nullptr, 0, 0, 0, 0, nullptr), 0x80000006u);
  EXPECT_EQ(FILEOP_GetFrameNum(handle, &number, &number, &number, &number), 0x80000006u);
  FILEOP_Release(handle);
}

}  // namespace
