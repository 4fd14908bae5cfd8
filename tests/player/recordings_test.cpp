// Whatever the container, an application gets the pictures and the sound that went in.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <future>
#include <memory>
#include <thread>

#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/support/Measure.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/TemporaryFile.h"

namespace {

// A name says what is expected: VideoOf reads the pictures from its beginning, and the tests that
// push take the header from the name too. A new recording has to fit both.
const char* const kRecordings[] = {
    "plain.mp4",        "reordered.mp4",    "alaw.mov",         "plain.avi",      "plain.ts",          "reordered.ts",
    "mp2.ts",           "plain.own",        "plain.ps",         "reordered.own",  "reordered.ps",      "large.mp4",
    "large.ps",         "large.own",        "reordered.aac.ps", "plain.mp2.ps",   "reordered.mp2.own", "open.ts",
    "small_chunks.mp4", "small_chunks.mov", "small_early.mp4",  "small_quiet.mp4"};

std::string VideoOf(const std::string& name) {
  for (const char* video : {"reordered", "large", "open", "small"}) {
    // Asks whether the name begins with the video's: small_chunks.mp4 gives small, while alaw.mov
    // and mp2.ts match nothing and fall through to plain.
    if (name.rfind(video, 0) == 0) return video;
  }
  return "plain";
}

// The amount of sound must match exactly, and it depends on whether the recording was pushed or
// opened as a file.
void ExpectSound(const Player& player, const std::string& name, bool pushed = true) {
  EXPECT_EQ(player.Sound().size(), ExpectedSound(name, pushed));
}

// One recording with its player. The player is the last member and so goes first, while its file
// is still there. Cases are kept by pointer, so references to them hold while the vector grows.
struct Case {
  explicit Case(const std::string& recording) : name(recording) {}
  std::string name;
  std::unique_ptr<writers::TemporaryFile> file;
  Player player;
};

// All at once: sound takes its time.
TEST(Recordings, FilesGiveWhatWentIn) {
  // The first loop starts all the players and the second waits for them, so the test lasts about
  // as long as its longest recording, not as long as their sum.
  std::vector<std::unique_ptr<Case>> cases;
  for (const char* name : kRecordings) {
    auto& c = *cases.emplace_back(std::make_unique<Case>(name));
    const int port = c.player.Port();
    c.file = std::make_unique<writers::TemporaryFile>(ReadRecording(name));
    ASSERT_TRUE(Zelvo_OpenFile(port, c.file->Path())) << name;
    c.player.Collect(3);
    ASSERT_TRUE(Zelvo_PlaySoundShare(port)) << name;
    ASSERT_TRUE(Zelvo_Play(port, nullptr)) << name;
  }
  for (const auto& c : cases) {
    SCOPED_TRACE(c->name);
    EXPECT_TRUE(c->player.WaitForEnd());
    EXPECT_EQ(c->player.Checksums(), ExpectedPictures(VideoOf(c->name)));
    ExpectSound(c->player, c->name, false);
  }
  // Looked at only after the last player is done, which gives the early ones time to report an end
  // twice.
  for (const auto& c : cases) EXPECT_EQ(c->player.Ends(), 1) << c->name;
}

// Some have them with key frames only, and are cut by size.
TEST(Recordings, TransportStreamsMayHaveTheirTablesMegabytesBehind) {
  constexpr uint32_t kPackets = 14000;
  writers::ByteString bytes;
  // Each is a whole transport packet of 188 bytes: the sync byte 0x47, stream 0x100, payload only,
  // and a counter that wraps after 15, so packet 17 starts with 0x47010011. 14,000 of them put
  // 2,632,000 bytes in front of the first table.
  for (uint32_t i = 0; i < kPackets; ++i) bytes.Big(0x47010010 | (i & 15), 4).Fill(0x55, 184);
  const writers::TemporaryFile file(bytes.Add(ReadRecording("plain.ts")));
  Player player;
  ASSERT_TRUE(player.OpenIndexed(file.Path()));
  // The filler must neither add to the number of frames nor hide any.
  EXPECT_EQ(Zelvo_GetFileTotalFrames(player.Port()), 50);
  player.Collect(1);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  EXPECT_EQ(player.Checksums(), ExpectedPictures("plain"));
}

// In open groups they don't make the decoder forget the frames that it never got.
TEST(Recordings, KeyFramesAloneAreAllDecoded) {
  const std::vector<uint32_t> all = ExpectedPictures("open");
  Player player;
  ASSERT_TRUE(Zelvo_OpenFile(player.Port(), TEST_DATA_DIR "/player/open.ts"));
  player.Collect(1);
  ASSERT_TRUE(Zelvo_SetDecodeFrameType(player.Port(), 1));
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  // A key frame stands at each twelfth place. The checksums come from the whole clip, so a key
  // frame that is decoded without its neighbours has to look just as it does among them.
  EXPECT_EQ(player.Checksums(), (std::vector{all[0], all[12], all[24], all[36], all[48]}));
}

// A live stream whose pictures nobody looks at has no clock.
void PlayLive(Player& player, const std::string& name, const writers::ByteString& first) {
  const int port = player.Port();
  Zelvo_SetStreamOpenMode(port, 0);
  // Only the first kMediaHeaderSize bytes are used, so a caller may pass a header or a whole
  // stream. A failed ASSERT leaves just this function, and the calling test goes on.
  ASSERT_TRUE(Zelvo_OpenStream(port, first.data(), kMediaHeaderSize, 1 << 20)) << name;
  Zelvo_SetDisplayBuf(port, 1);
  player.Collect(3);
  ASSERT_TRUE(Zelvo_PlaySoundShare(port)) << name;
  ASSERT_TRUE(Zelvo_Play(port, nullptr)) << name;
}

TEST(Recordings, AFilePlaysAfterAStreamThatWasRefused) {
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(Zelvo_SetFileRefCallBack(
      port, [](int, void*) {}, nullptr));
  // PlayLive opens a stream with this same header; here the callback for the file's index is set,
  // and the stream is refused.
  ASSERT_FALSE(Zelvo_OpenStream(port, HeaderFor(".mp4").data(), kMediaHeaderSize, 1 << 20));
  // The same port is used again without closing it, so nothing of the refused stream may be left
  // to disturb the file.
  ASSERT_TRUE(Zelvo_OpenFile(port, TEST_DATA_DIR "/player/large.mp4"));
  player.Collect(1);
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  EXPECT_EQ(player.Checksums(), ExpectedPictures("large"));
}

// 500 players are to stay below the usual limit of 1,024 open files.
TEST(Recordings, AMovieIsHeldOpenTwiceAtMost) {
  constexpr char kMovie[] = TEST_DATA_DIR "/player/plain.mp4";
  Player player;
  player.Collect(1);
  ASSERT_TRUE(player.OpenIndexed(kMovie));
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  const auto is_movie = [&](const auto& open) {
    std::error_code closed;
    // Follows the link of each descriptor and compares the file behind it. The error code makes an
    // entry that has closed meanwhile, or that is no file, count as a no instead of throwing.
    return std::filesystem::equivalent(open.path(), kMovie, closed);
  };
  const auto held = std::ranges::count_if(std::filesystem::directory_iterator("/proc/self/fd"), is_movie);
  // Without this, a comparison that never matches would pass the limit below.
  EXPECT_GT(held, 0);
  EXPECT_LE(held, 2);
}

TEST(Recordings, APipeIsNoFile) {
  // This file only lends its unique name; the pipe is made next to it.
  const writers::TemporaryFile place(writers::ByteString{});
  const std::string path = std::string(place.Path()) + ".pipe";
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  Player player;
  // Opening a pipe to read can block until somebody writes, so it happens on another thread, where
  // the test can watch it.
  std::future<int> opened = std::async(std::launch::async, Zelvo_OpenFile, player.Port(), path.c_str());
  EXPECT_TRUE(WaitFor([&] { return opened.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }))
      << "waits for a writer";
  // If the player does hang, this releases it, so that get() returns. With no reader the call
  // fails at once instead of blocking, which is the expected case.
  const int writer = open(path.c_str(), O_WRONLY | O_NONBLOCK);
  EXPECT_FALSE(opened.get());
  close(writer);
  unlink(path.c_str());
}

TEST(Recordings, StreamsInPiecesGiveWhatWentIn) {
  for (const std::string name : kRecordings) {
    if (name == "plain.avi") continue;
    // The seed is handed to Push, so each recording goes in twice, with a different seed each
    // time.
    for (unsigned seed = 0; seed < 2; ++seed) {
      SCOPED_TRACE(name + ", seed " + std::to_string(seed));
      Player player;
      PlayLive(player, name, HeaderFor(name));
      player.Push(ReadRecording(name), seed);
      EXPECT_TRUE(player.WaitForEnd());
      EXPECT_EQ(player.Checksums(), ExpectedPictures(VideoOf(name)));
      ExpectSound(player, name);
      EXPECT_EQ(player.Ends(), 1);
    }
  }
}

TEST(Recordings, ParameterSetsInSamplesCount) {
  // One player has the movie as a file and the other gets it pushed; both must come to the same
  // pictures.
  Player file, stream;
  ASSERT_TRUE(Zelvo_OpenFile(file.Port(), TEST_DATA_DIR "/player/changing.mp4"));
  file.Collect(1);
  ASSERT_TRUE(Zelvo_Play(file.Port(), nullptr));
  const writers::ByteString bytes = ReadRecording("changing.mp4");
  PlayLive(stream, "changing.mp4", HeaderFor(".mp4"));
  stream.Push(bytes, 1);
  for (Player* player : {&file, &stream}) {
    EXPECT_TRUE(player->WaitForEnd());
    EXPECT_EQ(player->Checksums(), ExpectedPictures("changing"));
  }
}

// As a file its first part would pass for the whole.
TEST(Recordings, FragmentsBehindAFirstPartPlayWhenPushed) {
  const std::string name = "small_parts.mp4";
  Player player;
  // The refusal is part of the test, and the same player then takes the recording as a stream.
  EXPECT_FALSE(Zelvo_OpenFile(player.Port(), (TEST_DATA_DIR "/player/" + name).c_str()));
  PlayLive(player, name, HeaderFor(name));
  player.Push(ReadRecording(name), 1);
  EXPECT_TRUE(player.WaitForEnd());
  EXPECT_EQ(player.Checksums(), ExpectedPictures("small"));
  // More sound than expected is allowed here, but not less, so ExpectSound with its exact match
  // doesn't fit.
  EXPECT_GE(player.Sound().size(), ExpectedSound(name, true));
}

// Where the recorder lost its power. The last fragment's pictures lie in front of its sound.
TEST(Recordings, TheLastFragmentMayBeCutOff) {
  writers::ByteString bytes = ReadRecording("small_parts.mp4");
  // Cuts by bytes, not at the border of a fragment: 1,000 bytes become 800.
  bytes.resize(bytes.size() * 4 / 5);
  Player player;
  PlayLive(player, "small_parts.mp4", HeaderFor(".mp4"));
  player.Push(bytes, 1);
  EXPECT_TRUE(player.WaitForEnd());
  const std::vector<uint32_t> all = ExpectedPictures("small"), given = player.Checksums();
  EXPECT_GT(given.size(), 36u) << "of whole fragments";
  // What was given must be the beginning of the clip without a gap or a wrong picture: 40 pictures
  // have to equal the first 40.
  EXPECT_EQ(given, std::vector(all.begin(), all.begin() + static_cast<ptrdiff_t>(given.size())));
}

// Another part of the recording, or the same one, is pushed from its first byte on.
TEST(Recordings, APushedMovieMayBeginAgain) {
  // Each way gets the port and must return non-zero. Stopping counts only together with the new
  // start.
  const std::pair<const char*, std::function<int(int)>> cases[] = {
      {"stop", [](int port) { return Zelvo_Stop(port) && Zelvo_Play(port, nullptr); }},
      {"reset", Zelvo_ResetSourceBuffer},
      {"seek", [](int port) { return Zelvo_SetPlayedTimeEx(port, 0); }}};
  for (const std::string name : {"plain.mp4", "small_parts.mp4"}) {
    const writers::ByteString stream = ReadRecording(name);
    const std::vector<uint32_t> expected = ExpectedPictures(VideoOf(name));
    for (const auto& [what, begin_again] : cases) {
      SCOPED_TRACE(name + ", " + what);
      Player player;
      const int port = player.Port();
      Zelvo_SetStreamOpenMode(port, 1);
      ASSERT_TRUE(Zelvo_OpenStream(port, HeaderFor(name).data(), kMediaHeaderSize, 1 << 20));
      player.Collect(1);
      ASSERT_TRUE(Zelvo_Play(port, nullptr));
      // Two thirds leave the movie unfinished, so the player is still waiting for more when it has
      // to begin again.
      ASSERT_TRUE(Zelvo_InputData(port, stream.data(), static_cast<unsigned>(stream.size() * 2 / 3)));
      // Makes sure that the first attempt is really playing; otherwise there would be nothing to
      // begin again from.
      ASSERT_TRUE(WaitFor([&] { return player.Checksums().size() > 5; }));
      ASSERT_TRUE(begin_again(port));
      // Counted after the call, so that pictures which still came during it belong to the first
      // attempt. If that is 12, the comparison starts at all[12] and must find the whole clip from
      // there on.
      const size_t before = player.Checksums().size();
      while (Zelvo_Fast(port)) continue;
      player.Push(stream, 1);
      EXPECT_TRUE(player.WaitForEnd());
      const std::vector<uint32_t> all = player.Checksums();
      EXPECT_EQ(std::vector(all.begin() + static_cast<ptrdiff_t>(before), all.end()), expected);
    }
  }
}

// The player has nothing left to show when it learns of the end. An MP4 stream knows its end by itself, and the decoder
// of MPEG layer III holds a frame back.
TEST(Recordings, AnEndThatIsToldLateChangesNothing) {
  // Waited out twice: first to let the player run dry before it is told, then to let a second end
  // show itself.
  constexpr auto kSettled = std::chrono::milliseconds(300);
  for (const std::string name : {"plain.mp4", "plain.mp3.own"}) {
    SCOPED_TRACE(name);
    const writers::ByteString stream = ReadRecording(name);
    const std::vector<uint32_t> pictures = ExpectedPictures("plain");
    Player player;
    PlayLive(player, name, HeaderFor(name));
    ASSERT_TRUE(Zelvo_InputData(player.Port(), stream.data(), static_cast<unsigned>(stream.size())));
    EXPECT_TRUE(WaitFor([&] { return player.Checksums() == pictures; }));
    // Only the MP4 stream has to end before it is told. For the other name the condition is true
    // at once and nothing is waited for.
    EXPECT_TRUE(name != "plain.mp4" || player.WaitForEnd());
    std::this_thread::sleep_for(kSettled);
    // A null pointer with this size says that no more data will come. The result isn't checked, as
    // the MP4 stream has ended already.
    Zelvo_InputData(player.Port(), nullptr, 0xFFFFFFFF);
    EXPECT_TRUE(player.WaitForEnd());
    ExpectSound(player, name);
    std::this_thread::sleep_for(kSettled);
    EXPECT_EQ(player.Ends(), 1);
  }
}

// A recording that is pushed keeps its clock, and what the player has no room for waits.
TEST(Recordings, StreamsPlayLikeFiles) {
  std::vector<std::unique_ptr<Case>> cases;
  std::vector<std::thread> pushers;
  for (const std::string name : kRecordings) {
    if (name == "plain.avi") continue;
    Player& player = cases.emplace_back(std::make_unique<Case>(name))->player;
    const int port = player.Port();
    const writers::ByteString header = HeaderFor(name);
    Zelvo_SetStreamOpenMode(port, 1);
    // With 60,000 bytes instead of the megabyte used elsewhere, larger recordings don't fit at
    // once. These are EXPECTs because an ASSERT would return while threads are running, and
    // destroying a thread that wasn't joined ends the whole program.
    EXPECT_TRUE(Zelvo_OpenStream(port, header.data(), kMediaHeaderSize, 60000)) << name;
    player.Collect(3);
    EXPECT_TRUE(Zelvo_PlaySoundShare(port)) << name;
    EXPECT_TRUE(Zelvo_Play(port, nullptr)) << name;
    // Pushing has to wait for room, so each recording gets its own thread. The player stays where
    // it is when the vector grows, but the name belongs to this turn of the loop and is copied.
    pushers.emplace_back([&player, name] { player.Push(ReadRecording(name), 1); });
  }
  // The threads use the players, so all must be done before the cases are looked at and go away.
  for (std::thread& pusher : pushers) pusher.join();
  for (const auto& c : cases) {
    SCOPED_TRACE(c->name);
    EXPECT_TRUE(c->player.WaitForEnd());
    EXPECT_EQ(c->player.Checksums(), ExpectedPictures(VideoOf(c->name)));
    ExpectSound(c->player, c->name);
    EXPECT_EQ(c->player.Ends(), 1);
  }
}

// A decoder that only looked for room now and then would need seconds.
TEST(Recordings, RoomOnTheScreenIsFilledAtOnce) {
  const writers::TemporaryFile file(ReadRecording("reordered.mp4"));
  EXPECT_TRUE(KeepsBelow(1000, [&](double& ms) {
    Player player;
    const int port = player.Port();
    // A display buffer of one makes the decoder wait for room again and again, which is where a
    // slow wake-up would add up.
    ASSERT_TRUE(Zelvo_OpenFile(port, file.Path()) && Zelvo_SetDisplayBuf(port, 1));
    player.Collect(1, false);
    // Starts after opening, so only playing is measured, at the highest speed the player accepts.
    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    while (Zelvo_Fast(port)) continue;
    ASSERT_TRUE(player.WaitForEnd());
    ms = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
  }));
}

// Sound follows the last picture of this one, which is on screen before the thread that reads gets on.
TEST(Recordings, SoundBehindTheLastPictureBringsNoSecondEnd) {
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(Zelvo_OpenStream(port, HeaderFor("alaw.mov").data(), kMediaHeaderSize, 1 << 20));
  Zelvo_SetDisplayBuf(port, 1);
  player.Watch();
  const auto linger = [](int, char*, int, FRAME_INFO* frame, void*, int) {
    // The clip has 50 pictures, so number 49 is the last. Holding its callback for a while gives
    // the sound behind it time to arrive late.
    if (frame->frame_number == 49) std::this_thread::sleep_for(std::chrono::milliseconds(100));
  };
  ASSERT_TRUE(Zelvo_SetDecCallBackEx(port, linger, nullptr, 0));
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  player.Push(ReadRecording("alaw.mov"), 1);
  ASSERT_TRUE(player.WaitForEnd());
  // Here running out of time is the good result: no second end came within 300 milliseconds.
  EXPECT_FALSE(WaitFor([&] { return player.Ends() > 1; }, std::chrono::milliseconds(300)));
}

// An MP4 stream ends by itself, with its last picture; the application may take its time over the rest.
TEST(Recordings, TheEndOfAnMp4StreamIsToldOnce) {
  Player player;
  const int port = player.Port();
  const writers::ByteString stream = ReadRecording("alaw.mov");
  PlayLive(player, "alaw.mov", HeaderFor(".mov"));
  // So that nothing is left to play at that moment.
  ASSERT_TRUE(Zelvo_StopSoundShare(port));
  ASSERT_TRUE(Zelvo_InputData(port, stream.data(), static_cast<unsigned>(stream.size())));
  ASSERT_TRUE(player.WaitForEnd());
  // Asked twice, because a second end could come by itself or in answer to being told that the
  // stream is over.
  const auto is_told_again = [&] { return WaitFor([&] { return player.Ends() > 1; }, std::chrono::milliseconds(300)); };
  EXPECT_FALSE(is_told_again());
  Zelvo_InputData(port, nullptr, 0xFFFFFFFF);
  EXPECT_FALSE(is_told_again());
}

// Calls that hold the reading thread back without moving the position.
TEST(Recordings, TheEndOfAFileOutlastsResets) {
  constexpr unsigned kPicturesWaiting = 3;
  Player player;
  ASSERT_TRUE(Zelvo_OpenFile(player.Port(), TEST_DATA_DIR "/player/plain.ts"));
  player.Collect(1);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  // One call might miss the moment that matters, so the resets go on for half a second after the
  // end.
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
  while (std::chrono::steady_clock::now() < end) Zelvo_ResetBuffer(player.Port(), kPicturesWaiting);
  EXPECT_EQ(player.Ends(), 1);
}

// The player finds out what it is. Only an MP4 stream needs what came before that.
TEST(Recordings, StreamsWithoutAHeaderPlayToo) {
  for (const std::string name : {"reordered.mp4", "reordered.ts", "reordered.ps"}) {
    SCOPED_TRACE(name);
    const writers::ByteString stream = ReadRecording(name);
    Player player;
    // The stream stands in for its own header: PlayLive opens with its first bytes, and then all
    // of it is pushed from the start, so those bytes come twice.
    PlayLive(player, name, stream);
    ASSERT_TRUE(Zelvo_InputData(player.Port(), stream.data(), static_cast<unsigned>(stream.size())));
    Zelvo_InputData(player.Port(), nullptr, 0xFFFFFFFF);
    EXPECT_TRUE(player.WaitForEnd());
    EXPECT_EQ(player.Checksums(), ExpectedPictures(VideoOf(name)));
    ExpectSound(player, name);
  }
}

// Packets as a camera sends them, behind a header or a session description.
TEST(Recordings, PacketsGiveWhatWentIn) {
  const auto packets = PacketsOf(writers::ReadFile(TEST_DATA_DIR "/demux/h264.rtp"));
  const writers::ByteString header = writers::WriteMediaHeader({.system_format = 4, .video_codec = 0x100});
  // The description carries the parameter sets in base64, so the decoder can be set up before the
  // first packet.
  const std::string text =
      "v=0\r\no=- 0 0 IN IP4 127.0.0.1\r\ns=No Name\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\nm=video 5678 RTP/AVP 96\r\n"
      "a=rtpmap:96 H264/90000\r\na=fmtp:96 packetization-mode=1; "
      "sprop-parameter-sets=Z2QAC6yyBYnYCIAAAAMAgAAAGQeKFSQ=,aOvApLIs; profile-level-id=64000B\r\n";
  for (const bool described : {false, true}) {
    SCOPED_TRACE(described);
    Player player;
    const int port = player.Port();
    Zelvo_SetStreamOpenMode(port, 0);
    // The session only points to the text, which is why the text is declared outside the loop and
    // outlives each player.
    _ZELVO_SESSION_INFO_ session{1, static_cast<uint32_t>(text.size()), text.c_str()};
    ASSERT_TRUE(described ? Zelvo_OpenStreamAdvanced(port, 1, &session, 1 << 20)
                          : Zelvo_OpenStream(port, header.data(), kMediaHeaderSize, 1 << 20));
    Zelvo_SetDisplayBuf(port, 1);
    player.Collect(1);
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    for (const writers::ByteString& packet : packets) {
      // One call for each packet: RTP packets don't carry their own length, so their borders would
      // be lost if they were joined.
      ASSERT_TRUE(Zelvo_InputData(port, packet.data(), static_cast<unsigned>(packet.size())));
    }
    Zelvo_InputData(port, nullptr, 0xFFFFFFFF);
    EXPECT_TRUE(player.WaitForEnd());
    // Header or description, the same packets must give the same pictures.
    EXPECT_EQ(player.Checksums(), ExpectedPictures("h264"));
  }
}

}  // namespace
