// Streams as they really arrive: without a header, behind rubbish, changing their coding, with clocks that jump.
#include <ZelvoPlayer.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/support/Measure.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/Rtp.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using namespace std::chrono_literals;
using writers::ByteString;

constexpr unsigned kSourceBuffer = 1 << 20;

int Open(int port, const ByteString& header) {
  return Zelvo_OpenStream(port, header.data(), static_cast<unsigned>(header.size()), kSourceBuffer);
}

int Push(int port, std::span<const uint8_t> data) {
  return Zelvo_InputData(port, data.data(), static_cast<unsigned>(data.size()));
}

TEST(Input, AStreamIsFoundBehindRubbishInChunksOfAnySize) {
  // In the last two cases the stream begins inside the first chunk. 1030000 bytes of rubbish end
  // 18576 short of 1 MiB, 2500000 go far beyond it, and a chunk of 2000000 meets a source buffer
  // of just 51200.
  struct Case {
    size_t rubbish;
    size_t chunk;
    unsigned source_buffer;
  };
  // The player gathers 1 MiB at most.
  constexpr Case kCases[] = {{0, kMediaHeaderSize, kSourceBuffer},
                             {1001, 1, kSourceBuffer},
                             {1030000, 2000000, 51200},
                             {2500000, 3000000, kSourceBuffer}};
  for (const std::string name : {"reordered.own", "reordered.ps", "reordered.ts", "reordered.mp4"}) {
    for (const Case& c : kCases) {
      SCOPED_TRACE(name + " behind " + std::to_string(c.rubbish));
      ByteString stream(c.rubbish);
      std::generate(stream.begin(), stream.end(), std::mt19937(1));
      stream.Add(ReadRecording(name));
      Player player;
      const int port = player.Port();
      ASSERT_TRUE(Zelvo_OpenStream(port, nullptr, 0, c.source_buffer));
      Zelvo_SetDisplayBuf(port, 1);
      player.Collect(1);
      ASSERT_TRUE(Zelvo_Play(port, nullptr));
      for (size_t at = 0; at < stream.size(); at += c.chunk) {
        ASSERT_TRUE(Push(port, {&stream[at], std::min(c.chunk, stream.size() - at)}));
      }
      Zelvo_InputData(port, nullptr, 0xFFFFFFFF);
      ASSERT_TRUE(player.WaitForEnd());
      EXPECT_EQ(player.Checksums(), ExpectedPictures("reordered"));
    }
  }
}

// Alone, and again between pictures. What the application has registered stays.
TEST(Input, MediaHeadersMayComeWithTheData) {
  const Clip clip = {"open.m2v", kCodecMpeg2, 0};
  for (const Camera::Format format : {Camera::kProgram, Camera::kTransport, Camera::kRtp}) {
    SCOPED_TRACE(format);
    const Camera camera = Camera::Of(clip.Read(), format);
    Player player;
    const int port = player.Port();
    ASSERT_TRUE(Zelvo_OpenStream(port, nullptr, 0, kSourceBuffer) && Zelvo_SetDisplayBuf(port, 1));
    player.Collect(1);
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    // The header precedes the first piece too, since the port was opened without one.
    for (const ByteString& piece : camera.Pieces()) ASSERT_TRUE(Push(port, camera.Header()) && Push(port, piece));
    Zelvo_InputData(port, nullptr, ZELVO_END_OF_STREAM);
    ASSERT_TRUE(player.WaitForEnd());
    EXPECT_EQ(player.Checksums(), clip.Pictures());
  }
}

// The older ones tell the codec by their magic.
TEST(Input, RecordingsPlayWithAnyHeaderAndWithNone) {
  const auto older = [](const char* magic) {
    ByteString header = writers::Text(magic);
    header.Fill(0, 14).Little(0x1001, 2).Little(0x1001, 2).Little(16, 2).Little(8000, 4);
    return header.Little(0x1002, 4).Little(kCodecG711A, 4).Fill(0, 4);
  };
  const Clip mpeg2 = {"open.m2v", kCodecMpeg2, 0}, mpeg4 = {"open.m4v", kCodecMpeg4, 0};
  struct Case {
    const char* name;
    ByteString header;
    Clip clip;
    std::string format = ".own";
  };
  const Case cases[] = {
      {"4HRZ", older("4HRZ"), {"groups.rec", kCodecPrivateH264, 0}},
      {"2MSZ", older("2MSZ"), mpeg2},
      {"4MSZ", older("4MSZ"), mpeg4},
      {"4MRZ", older("4MRZ"), mpeg4},
      {"other program stream", HeaderFor(10, {{}, 0, kCodecG711A}), {"open.264", kCodecH264, 0}, ".ps"},
      {"none, MPEG-2", {}, mpeg2},
      {"none, JPEG", {}, {"flat.mjpeg", kCodecMjpeg, 0}}};
  for (const auto& [name, header, clip, format] : cases) {
    ByteString recording = header;
    const ByteString whole = Record(format, clip.Read());
    // Record puts the usual media header in front of .own recordings. It is cut off, as the header
    // of the case has taken its place; a program stream is kept whole.
    recording.Add(std::span(whole).subspan(format == ".own" ? kMediaHeaderSize : 0));
    const writers::TemporaryFile file(recording);
    for (const bool pushed : {false, true}) {
      SCOPED_TRACE(std::string(name) + (pushed ? ", pushed" : ""));
      Player player;
      const int port = player.Port();
      // A file carries its header in front of the data. A pushed stream gets it when it is opened,
      // so the Push below starts behind it.
      ASSERT_TRUE(pushed ? Open(port, header) && Zelvo_SetDisplayBuf(port, 1) : Zelvo_OpenFile(port, file.Path()));
      player.Collect(3, false);
      ASSERT_TRUE(Zelvo_PlaySoundShare(port) && Zelvo_Play(port, nullptr));
      if (pushed) player.Push({recording.begin() + std::ssize(header), recording.end()}, 1);
      ASSERT_TRUE(player.WaitForEnd());
      // 640 bytes of sound belong to a picture: 40 ms at 8000 samples a second make 320 samples of
      // 16 bits.
      EXPECT_EQ(player.Checksums(), clip.Pictures());
      // Without a header the codec of frames of this length isn't known.
      EXPECT_EQ(player.Sound().size(), header.empty() ? 0 : clip.Pictures().size() * 640);
    }
  }
}

TEST(Input, HeadersThatAddOrDropATrackOpenTheStreamAgain) {
  // The three headers differ in their tracks: sound alone, pictures alone, or both. Each one
  // pushed below therefore adds or drops a track against the one before.
  const ByteString sound_only =
      writers::WriteMediaHeader({.system_format = 1, .video_codec = 0, .audio_codec = 0x7111});
  const ByteString silent = writers::WriteMediaHeader({.system_format = 1, .video_codec = 0x100});
  const ByteString both = HeaderFor(".own");
  Player player;
  const int port = player.Port();
  Zelvo_SetStreamOpenMode(port, 1);
  ASSERT_TRUE(Open(port, sound_only));
  ASSERT_TRUE(Zelvo_PlaySoundShare(port));
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  ASSERT_TRUE(Zelvo_Fast(port));
  ASSERT_TRUE(Zelvo_Pause(port, 1));
  for (const ByteString* header : {&both, &silent, &both}) {
    EXPECT_TRUE(Push(port, *header));
    // Pausing succeeds again because the new header opened the stream anew, which plays although
    // the old one was paused.
    EXPECT_TRUE(Zelvo_Pause(port, 1)) << "it plays again";
  }
  // The speed was raised once before the headers came. Had opening again reset it, there would be
  // 4 steps to the top, not 3.
  int steps = 0;
  while (Zelvo_Fast(port)) ++steps;
  EXPECT_EQ(steps, 3) << "from speed 2";

  // The sound outlasted the stream that had none.
  ASSERT_TRUE(Zelvo_SpeedNormal(port));
  player.Collect(3);
  player.Push(ReadRecording("plain.own"), 1);
  ASSERT_TRUE(player.WaitForEnd());
  EXPECT_EQ(player.Checksums(), ExpectedPictures("plain"));
  EXPECT_FALSE(player.Sound().empty());
}

// A port closes before it opens; a handle's stopped player doesn't.
class StoppedPlayer : public testing::Test {
 protected:
  StoppedPlayer() {
    MP_CreateHandle(&player_, 1, 0);
    // Lambdas without captures fit the C interface, so the counters travel as user pointers. They
    // are atomic, as callbacks may come on another thread than the test's.
    MP_RegisterDecodeCB(
        player_, [](void*, const _MP_FRAME_INFO_*, void* count, int) { ++*static_cast<std::atomic<size_t>*>(count); },
        &pictures_, 0);
    MP_RegisterPlayEndCB(
        player_, [](void*, void* flag, int) { *static_cast<std::atomic<bool>*>(flag) = true; }, &ended_);
  }
  // Runs before the members go, so the counters still exist while the handle is destroyed.
  ~StoppedPlayer() override { MP_DestroyHandle(player_); }

  // Checks one playback and readies the fixture for the next. The player is stopped before the
  // counters are reset, so that a late callback can't count towards the next round.
  void ExpectPictures(size_t expected) {
    ASSERT_TRUE(WaitFor([&] { return ended_.load(); }));
    EXPECT_EQ(pictures_, expected);
    ASSERT_EQ(MP_Stop(player_), MP_OK);
    pictures_ = 0;
    ended_ = false;
  }

  void* player_ = nullptr;
  std::atomic<size_t> pictures_ = 0;
  std::atomic<bool> ended_ = false;
};

TEST_F(StoppedPlayer, ReadsANewStreamFromItsBeginning) {
  for (const std::string video : {"large", "plain"}) {
    SCOPED_TRACE(video);
    ByteString header = HeaderFor(".mp4");
    ByteString stream = ReadRecording(video + ".mp4");
    // The first field tells a header, 0, from data, 1. The end is a data record with no pointer
    // and the largest size.
    const _MP_STREAM_DATA_ records[] = {{0, kMediaHeaderSize, header.data()},
                                        {1, static_cast<uint32_t>(stream.size()), stream.data()},
                                        {1, 0xFFFFFFFF, nullptr}};
    ASSERT_EQ(MP_OpenStream(player_, &records[0]), MP_OK);
    MP_SetBufferValue(player_, MP_BUFFER_VIDEO, 1, 0);
    MP_SetVideoWindow(player_, nullptr, 0, 0);
    ASSERT_EQ(MP_Play(player_), MP_OK);
    ASSERT_EQ(MP_InputData(player_, &records[1], 0), MP_OK);
    ASSERT_EQ(MP_InputData(player_, &records[2], 0), MP_OK);
    ExpectPictures(ExpectedPictures(video).size());
  }
}

TEST_F(StoppedPlayer, ReadsANewFileFromItsBeginning) {
  for (const Clip& clip : {Clip{"open.264", kCodecH264, 0}, Clip{"open.m4v", kCodecMpeg4, 0}}) {
    SCOPED_TRACE(clip.name);
    const writers::TemporaryFile file(clip.In(Clip::kOwn));
    ASSERT_EQ(MP_OpenFile(player_, file.Path()), MP_OK);
    MP_SetVideoWindow(player_, nullptr, 0, 0);
    ASSERT_EQ(MP_Play(player_), MP_OK);
    ExpectPictures(clip.Pictures().size());
  }
  // What was set holds for it, too.
  ASSERT_EQ(MP_SetSkipType(player_, MP_SKIP_VIDEO, 1), MP_OK);
  // The skip is set before the file opens. No picture may come, yet the end must still be
  // reported, or ExpectPictures fails.
  ASSERT_EQ(MP_OpenFile(player_, TEST_DATA_DIR "/player/plain.mp4"), MP_OK);
  ASSERT_EQ(MP_Play(player_), MP_OK);
  ExpectPictures(0);
}

// A camera's program stream, a picture at a time.
class Camera {
 public:
  // MPEG system clocks count 90000 a second, so 3600 are 40 ms.
  static constexpr uint64_t kFrame = 3600;

  // The number chooses the picture, the stamp its time. They are independent, so tests can repeat
  // the clip while the clock jumps or wraps.
  ByteString Picture(size_t number, uint64_t stamp) const {
    // Starting over at 48 puts a key frame behind the last whole group: picture 48 is picture 0
    // again.
    constexpr size_t kWholeGroups = 48;
    const writers::ElementaryFrame& frame = frames_[number % kWholeGroups];
    const writers::MakerInfo info{.width = 352, .height = 288};
    ByteString out = writers::WritePack(stamp, static_cast<uint32_t>(number));
    // The map comes with key frames, so data that begins between them tells nothing of its streams
    // until the next one.
    if (frame.type == 'I') {
      out.Add(writers::WriteProgramMap(writers::DeviceDescriptors(info),
                                       {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}}));
    }
    // The field has 33 bits. When the stamps start 9000 below the wrap, picture 2 is still 1800
    // below it and picture 3 gets 1800.
    return out.Add(writers::WritePes(0xE0, frame.data, {.pts = stamp % (uint64_t{1} << 33), .frame_end = true}));
  }

 private:
  const std::vector<writers::ElementaryFrame> frames_ =
      writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264");
};

// With 15 display buffers, pictures wait 400 ms for those that come late. A busy machine only makes them wait longer.
TEST(Input, ALiveStreamKeepsItsReserve) {
  struct Case {
    const char* name;
    uint64_t first_stamp;
    uint64_t before_key_frame;  // so long before it the data begins
    Player player = {};
  };
  Case cases[] = {{"joined inside a long group", 900000, 720000}, {"wrapping", (uint64_t{1} << 33) - 9000, 0}};
  const Camera camera;
  for (Case& c : cases) {
    const int port = c.player.Port();
    ASSERT_TRUE(Open(port, HeaderFor(".ps")));
    ASSERT_TRUE(Zelvo_SetDisplayBuf(port, 15));
    c.player.Watch();
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    // Picture 1 is no key frame and can't be decoded by itself. It gives the player a stamp 8 s
    // before the first picture that can.
    if (c.before_key_frame) Push(port, camera.Picture(1, c.first_stamp - c.before_key_frame));
  }
  const auto start = std::chrono::steady_clock::now();
  for (size_t i = 0; i < 100; ++i) {
    // Measured from the common start, so that late wake-ups don't add up.
    std::this_thread::sleep_until(start + i * 40ms);
    for (Case& c : cases) Push(c.player.Port(), camera.Picture(i, c.first_stamp + i * Camera::kFrame));
  }
  for (Case& c : cases) {
    std::vector<Shown> shown;
    ASSERT_TRUE(WaitFor([&] { return !(shown = c.player.TakeShown()).empty(); }));
    // A picture is pushed at the moment its time names. One of time 1000 shown 1400 ms after the
    // start has waited 400 ms; the limit of 300 leaves some slack.
    EXPECT_GT((shown.back().at - start) / 1ms - shown.back().time, 300) << c.name;
  }
}

// The application keeps the first picture for longer than all those last that wait behind it.
TEST(Input, ALiveStreamLeavesOutWhatIsLateAndShowsItsNewestPicture) {
  static constexpr uint32_t kPictures = 16;
  struct Screen {
    std::vector<uint32_t> times;
    std::atomic<bool> has_last = false;
  } screen;
  const Camera camera;
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(Open(port, HeaderFor(".ps")));
  // The callback has no captures, so its state comes by the user pointer. Staying in it for the
  // first picture holds up those behind it while pushing goes on.
  const auto on_picture = [](DISPLAY_INFO* picture) {
    Screen& self = *static_cast<Screen*>(picture->user);
    self.times.push_back(picture->time_stamp);
    if (self.times.size() == 1) {
      // By then, 640 ms on, the last picture, whose time is 600 ms, is due as well.
      const auto due = std::chrono::steady_clock::now() + kPictures * 40ms;
      // On a busy machine some were left out before.
      const auto has_enough = [&] {
        // A first picture at 120 ms or later means that at least 3 are already gone; otherwise 4
        // have to be waiting, so that some can be left out.
        return self.times[0] >= 3 * 40 || Zelvo_GetBufferValue(picture->port, ZELVO_BUFFER_PICTURES_WAITING) >= 4;
      };
      EXPECT_TRUE(WaitFor([&] { return std::chrono::steady_clock::now() > due && has_enough(); }));
    }
    self.has_last = picture->time_stamp == (kPictures - 1) * 40;
  };
  ASSERT_TRUE(Zelvo_SetDisplayCallBackEx(port, on_picture, &screen));
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  for (size_t i = 0; i < kPictures; ++i) {
    ASSERT_TRUE(Push(port, camera.Picture(i, i * Camera::kFrame)));
    std::this_thread::sleep_for(40ms);
  }
  Zelvo_InputData(port, nullptr, 0xFFFFFFFF);
  ASSERT_TRUE(WaitFor([&] { return screen.has_last.load(); }));
  // The list of times is a plain vector filled by the callback, so it is read once playback has
  // stopped.
  ASSERT_TRUE(Zelvo_Stop(port));
  EXPECT_TRUE(std::ranges::is_sorted(screen.times));
  EXPECT_LE(screen.times.size(), kPictures - 3);
}

// The network lets go of what it has held back. At their own pace the pictures would last for 3 s.
TEST(Input, ALiveStreamThatWasHeldUpGoesOnWithItsNewestPictures) {
  constexpr size_t kPictures = 75;
  const Camera camera;
  EXPECT_TRUE(KeepsBelow(1000, [&](double& ms) {
    Player player;
    const int port = player.Port();
    ASSERT_TRUE(Open(port, HeaderFor(".ps")));
    player.Watch();
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    const auto start = std::chrono::steady_clock::now() + kPictures * 40ms;
    for (size_t i = 0; i < kPictures; ++i) {
      ASSERT_TRUE(Push(port, camera.Picture(i, i * Camera::kFrame)));
      // Two pictures get through at once; the other 73 follow in one burst.
      if (i == 1) std::this_thread::sleep_until(start);
    }
    // This is past 2600 ms, the time of picture 65. From picture 1 that would take over 2.5 s at
    // normal speed, far more than the 1000 ms allowed.
    ASSERT_TRUE(WaitFor([&] { return Zelvo_GetPlayedTimeEx(port) > int{kPictures - 10} * 40; }));
    ms = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
  }));
}

// As when the camera starts again.
TEST(Input, PicturesKeepTheirDistanceWhenTheClockIsSetBack) {
  constexpr size_t kBefore = 12;
  const Camera camera;
  ByteString stream;
  for (size_t i = 0; i < 2 * kBefore; ++i) {
    // The first 12 stamps begin at 1000 s. Picture 12, a key frame, then has the stamp 43200,
    // which is 0.48 s.
    stream.Add(camera.Picture(i, (i < kBefore ? 90000000 : 0) + i * Camera::kFrame));
  }
  Player player;
  ASSERT_TRUE(Open(player.Port(), HeaderFor(".ps")));
  player.Collect(1);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  player.Push(stream, 1);
  ASSERT_TRUE(player.WaitForEnd());
  const std::vector<Picture> pictures = player.Pictures();
  ASSERT_EQ(pictures.size(), 2 * kBefore);
  // Starts one behind the jump, because the step from picture 11 to 12 isn't fixed here.
  for (size_t i = kBefore + 1; i < pictures.size(); ++i) EXPECT_EQ(pictures[i].time - pictures[i - 1].time, 40u) << i;
}

// The tables in front of each picture, as a recorder of few pictures repeats them.
ByteString TransportStream(const std::string& video, uint8_t stream_type, uint64_t first_stamp) {
  constexpr uint16_t kPid = 0x101;
  ByteString out;
  for (const auto& frame : writers::ReadElementaryStream(TEST_DATA_DIR + video)) {
    writers::TransportStreamWriter writer({}, {{stream_type, 0xE0, kPid, {}}});
    // Stamps follow the place, not the order in the stream, so reordered pictures get stamps that
    // go back and forth.
    writer.Pes(kPid, writers::WritePes(0xE0, frame.data, {.pts = first_stamp + frame.place * Camera::kFrame}));
    out.Add(writer.Bytes());
  }
  return out;
}

TEST(Input, NoPictureIsLostAtRepeatedTablesOrAChangeOfCodec) {
  // The clips start at 1 s and 3 s, which leaves room for 50 pictures before their times would
  // overlap.
  ByteString stream = TransportStream("/player/reordered.264", 0x1B, 90000);
  stream.Add(TransportStream("/clips/plain.m2v", 0x02, 270000));
  const writers::TemporaryFile file(stream);
  Player player;
  ASSERT_TRUE(Zelvo_OpenFile(player.Port(), file.Path()));
  player.Collect(1);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  std::vector<uint32_t> expected = ExpectedPictures("reordered");
  for (const uint32_t picture : ReadChecksums(TEST_DATA_DIR "/clips/plain.m2v.sums")) expected.push_back(picture);
  EXPECT_EQ(player.Checksums(), expected);
}

// Whole units, each in a packet of its own.
void AddPicture(const ByteString& frame, bool is_hevc, bool with_sets, writers::RtpPacket packet,
                writers::RtpWriter* packets) {
  // These three bytes are also the end of the longer start code 0 0 0 1, whose extra zero then
  // stays at the end of the unit before.
  constexpr uint8_t kStartCode[] = {0, 0, 1};
  for (auto code = std::ranges::search(frame, kStartCode); !code.empty();) {
    const auto unit = code.end();
    code = std::ranges::search(std::ranges::subrange(unit, frame.end()), kStartCode);
    packet.payload.assign(unit, code.begin());
    // No further start code means the last unit, whose packet marks the end of the picture.
    packet.marker = code.empty();
    // H.264 types 7 and 8 are parameter sets. For H.265 the range 32 to 39 is taken, which holds
    // its three kinds of sets and a few others such as SEI.
    const bool is_set = is_hevc ? (*unit >> 1 & 63) / 8 == 4 : (*unit & 31) == 7 || (*unit & 31) == 8;
    if (with_sets || !is_set) packets->Add(packet);
  }
}

// Gives the number of frames.
size_t AddAac(const ByteString& adts, size_t frames_a_packet, writers::RtpPacket packet, writers::RtpWriter* packets) {
  constexpr size_t kHeader = 7;
  size_t frames = 0;
  // A stamp counts samples, 1024 a frame: packets of 5 frames are 5120 apart.
  for (size_t at = 0; at < adts.size(); packet.time_stamp += 1024 * static_cast<uint32_t>(frames_a_packet)) {
    ByteString lengths, data;
    for (size_t i = 0; i < frames_a_packet && at < adts.size(); ++i, ++frames) {
      // The length has 13 bits spread over three bytes and includes the header. With 0, 0x2E and
      // 0x60 it is 46 * 8 + 3 = 371, of which 364 are sound.
      const size_t size = (adts[at + 3] & 3) << 11 | adts[at + 4] << 3 | adts[at + 5] >> 5;
      // 13 bits of size and 3 bits of index, left at 0, as the AAC-hbr mode named in the session
      // text has it.
      lengths.Big((size - kHeader) << 3, 2);
      data.Add({&adts[at + kHeader], size - kHeader});
      at += size;
    }
    // The size of the length fields comes first, in bits: 5 frames have 10 bytes of them, so 80.
    packet.payload = ByteString().Big(lengths.size() * 8, 2).Add(lengths).Add(data);
    packets->Add(packet);
  }
  return frames;
}

TEST(Input, TheSessionTextTellsHowToReadThePackets) {
  struct Types {
    uint32_t video;
    uint32_t audio;
  };
  struct Case {
    const char* name;
    // These types go into the session text, those in sent into the packets. Where the two differ,
    // the player has to go by the packets.
    Types announced;
    Types sent;
    const char* sets;
    bool sets_are_sent;
    bool is_hevc = false;
    size_t aac_frames_a_packet = 1;
  };
  constexpr char kSets[] = "sprop-parameter-sets=Z2QADazZQWCWwEQAAAMABAAAAwDIPFCmWA==,aOvgQSyL";
  // These sets don't belong to the video. They are used with sets in the stream as well, which
  // have to win for the pictures to come out right.
  constexpr char kOtherSets[] = "sprop-parameter-sets=Z2QAC6yyBYnYCIAAAAMAgAAAGQeKFSQ=,aOvApLIs";
  constexpr char kHevcSets[] =
      "sprop-pps=RAHBcrRiQA==;sprop-sps=QgEBAWAAAAMAkAAAAwAAAwA8oBYgJFlkqSTK8BaAgAAAAwCAAAAMhA==;"
      "sprop-vps=QAEMAf//AWAAAAMAkAAAAwAAAwA8koCQ";
  const Case cases[] = {{"other types", {98, 97}, {98, 97}, kSets, true},
                        {"each the usual type of the other", {104, 96}, {104, 96}, kSets, true},
                        {"the usual types after all", {98, 97}, {96, 104}, kSets, true},
                        {"one type for both", {96, 96}, {96, 96}, kSets, true},
                        {"sets in the text only", {96, 104}, {96, 104}, kSets, false},
                        {"old sets in the text", {96, 104}, {96, 104}, kOtherSets, true},
                        {"H.265, sets in the text only", {96, 97}, {96, 97}, kHevcSets, false, true},
                        {"several frames of sound in a packet", {96, 97}, {96, 97}, kSets, true, false, 5}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const std::string video = std::to_string(c.announced.video);
    const std::string audio = std::to_string(c.announced.audio);
    const std::string text = "m=video 0 RTP/AVP " + video + "\na=rtpmap:" + video + (c.is_hevc ? " H265" : " H264") +
                             "/90000\na=fmtp:" + video + " " + c.sets + "\nm=audio 0 RTP/AVP " + audio +
                             "\na=rtpmap:" + audio + " MPEG4-GENERIC/48000/2\na=fmtp:" + audio +
                             " mode=AAC-hbr; config=1190\n";
    const auto frames = writers::ReadElementaryStream(
        TEST_DATA_DIR + std::string(c.is_hevc ? "/clips/plain.265" : "/player/reordered.264"));
    writers::RtpWriter writer;
    for (const auto& frame : frames) {
      // Once is enough.
      AddPicture(frame.data, c.is_hevc, c.sets_are_sent && &frame == &frames[0],
                 {c.sent.video, frame.place * 3600, true, {}}, &writer);
    }
    // Sound is written behind the last picture, with stamps that start at 0 like those of the
    // video.
    const size_t sound = AddAac(writers::ReadFile(TEST_DATA_DIR "/audio/stereo48.aac"), c.aac_frames_a_packet,
                                {c.sent.audio, 0, true, {}}, &writer);

    Player player;
    const int port = player.Port();
    _ZELVO_SESSION_INFO_ session{1, static_cast<uint32_t>(text.size()), text.c_str()};
    ASSERT_TRUE(Zelvo_OpenStreamAdvanced(port, 1, &session, kSourceBuffer));
    Zelvo_SetDisplayBuf(port, 1);
    player.Collect(3);
    ASSERT_TRUE(Zelvo_PlaySoundShare(port));
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    for (std::span<const uint8_t> rest = writer.Bytes(); !rest.empty();) {
      // The writer puts 4 bytes before each packet, the first two being its size, low byte first:
      // 0x34 0x12 is 4660. They are stripped, and packets are pushed one at a time.
      const size_t size = rest[0] | rest[1] << 8;
      ASSERT_TRUE(Push(port, rest.subspan(4, size)));
      rest = rest.subspan(4 + size);
    }
    Zelvo_InputData(port, nullptr, 0xFFFFFFFF);
    ASSERT_TRUE(player.WaitForEnd());
    EXPECT_EQ(player.Checksums(),
              c.is_hevc ? ReadChecksums(TEST_DATA_DIR "/clips/plain.265.sums") : ExpectedPictures("reordered"));
    // A frame gives 1024 samples for 2 channels of 16 bits, 4096 bytes, however many frames share
    // a packet.
    EXPECT_EQ(player.Sound().size(), sound * 1024 * 2 * sizeof(int16_t));
  }
}

}  // namespace
