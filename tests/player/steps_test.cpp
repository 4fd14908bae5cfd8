// Steps and pauses: which picture stays on screen, and what is refused.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <ctime>
#include <fstream>
#include <future>
#include <thread>

#include "tests/player/KnownRecording.h"

namespace {

constexpr int kLast = KnownRecording::kLast;
const std::string kContainers[] = {"plain.own", "plain.mp4", "plain.avi", "reordered.ps", "open.ts"};

// With Pause and GoOn it brings calls that take more arguments into the shape int(int port), so
// that they can stand in a table beside Zelvo_OneByOne.
int Play(int port) {
  return Zelvo_Play(port, nullptr);
}
int Pause(int port) {
  return Zelvo_Pause(port, 1);
}
int GoOn(int port) {
  return Zelvo_Pause(port, 0);
}

// The index tells of one more picture.
writers::ByteString WithoutLastChunk(writers::ByteString avi) {
  constexpr char kIndex[] = {'i', 'd', 'x', '1'}, kPicture[] = {'0', '0', 'd', 'c'};
  // The picture's tag also stands before the picture data, so the search starts at the index. The
  // last match there is the last picture's entry: tag, flags, offset and size, four bytes each.
  // Clearing bytes 12 to 15 sets its size to 0 while the entry itself remains. The file must have
  // an index with at least one such entry.
  const auto index = std::ranges::search(avi, kIndex).begin();
  const auto entry = std::find_end(index, avi.end(), std::begin(kPicture), std::end(kPicture));
  std::fill_n(entry + 12, 4, 0);
  return avi;
}

writers::ByteString CutOff(writers::ByteString mp4) {
  // The file must be longer than 1800 bytes, or the unsigned difference wraps round.
  mp4.resize(mp4.size() - 1800);
  return mp4;
}

// An application opens a recording ready to start.
TEST(Steps, TheFirstPictureComesThoughPlayPausesAtOnce) {
  for (const std::string& name : kContainers) {
    for (const auto clock : {KnownRecording::Clock::kSteady, KnownRecording::Clock::kByTime}) {
      SCOPED_TRACE(name);
      KnownRecording recording(name, clock);
      const int port = recording.Port();
      for (int i = 0; i < 10; ++i) {
        ASSERT_TRUE(Zelvo_Stop(port) && Play(port) && Pause(port));
        const int first = recording.OnScreen();
        ASSERT_GE(first, 0);
        // Odd rounds step onward. Even rounds play in reverse, which may be refused only if
        // picture 0 is on screen, since nothing lies before it.
        EXPECT_TRUE(i % 2 ? Zelvo_OneByOne(port) : Zelvo_ReversePlay(port) || first == 0) << Zelvo_GetLastError(port);
      }
    }
  }
}

// Some recordings have fewer pictures than they tell.
TEST(Steps, WhatIsRefusedLeavesThePlayerAsItWas) {
  constexpr int kAny = -100;
  struct Act {
    const char* name;
    int (*call)(int port);
    bool answer;
    int picture;  // on screen behind it; from -1 down those at the end
  };
  const auto to_start = [](int port) { return Zelvo_SetPlayPos(port, 0); };
  const auto to_end = [](int port) { return Zelvo_SetPlayPos(port, 1); };
  // The rows are one sequence and not single cases: each act starts from what the rows above it
  // left behind, so none can be moved or taken out alone. In reverse play the steps change sides:
  // Zelvo_OneByOne goes from -1 to -2, and Zelvo_OneByOneBack is refused at the last picture.
  const Act kActs[] = {
      {"to the start", to_start, true, 0},
      {"step back at the start", Zelvo_OneByOneBack, false, 0},
      {"to the end", to_end, true, -1},
      {"step at the end", Zelvo_OneByOne, false, -1},
      {"go on at the end", GoOn, true, -1},
      {"step in play at the end", Zelvo_OneByOne, false, -1},
      {"pause at the end", Pause, true, -1},
      {"step back", Zelvo_OneByOneBack, true, -2},
      {"pause behind a step", Pause, false, -2},
      {"go on behind a step", GoOn, false, -2},
      {"step", Zelvo_OneByOne, true, -1},
      {"step behind steps", Zelvo_OneByOne, false, -1},
      {"reverse play", Zelvo_ReversePlay, true, kAny},
      {"pause in reverse play", Pause, true, kAny},
      {"to the end in reverse play", to_end, true, -1},
      {"step back in reverse play", Zelvo_OneByOneBack, false, -1},
      {"step in reverse play", Zelvo_OneByOne, true, -2},
      {"play", Play, true, kAny},
      {"pause in play", Pause, true, kAny},
  };
  std::vector<std::pair<std::string, writers::ByteString>> files = {
      {"plain.avi", WithoutLastChunk(ReadRecording("plain.avi"))}, {"plain.mp4", CutOff(ReadRecording("plain.mp4"))}};
  for (const std::string& name : kContainers) files.emplace_back(name, ReadRecording(name));
  for (const auto& [name, file] : files) {
    KnownRecording recording(name, file, KnownRecording::Clock::kByTime);
    const int pictures = static_cast<int>(recording.Checksums().size());
    for (const Act& act : kActs) {
      SCOPED_TRACE(name + " of " + std::to_string(pictures) + ": " + act.name);
      // The expected answer becomes 1 or 0 in this comparison, so a call that succeeds must return
      // exactly 1.
      EXPECT_EQ(act.call(recording.Port()), act.answer);
      if (!act.answer) {
        EXPECT_EQ(Zelvo_GetLastError(recording.Port()), ZELVO_ORDER_ERROR);
      }
      if (act.picture != kAny) {
        // With 50 pictures, -1 stands for picture 49 and -2 for picture 48.
        EXPECT_EQ(recording.OnScreen(), act.picture + (act.picture < 0 ? pictures : 0));
      }
    }
  }
}

TEST(Steps, KeyFramesFollowEachOtherInReversePlay) {
  for (const std::string name : {"plain.own", "plain.mp4", "plain.avi", "plain.ps", "plain.ts"}) {
    SCOPED_TRACE(name);
    KnownRecording recording(name);
    const int port = recording.Port();
    ASSERT_TRUE(Zelvo_SetDecodeFrameType(port, ZELVO_DECODE_KEY_FRAMES));
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, recording.NumberOf(12)) && Zelvo_ReversePlay(port));
    // Reverse play may have left picture 12 before the pause, so the position is set once more.
    ASSERT_TRUE(Pause(port) && Zelvo_SetCurrentFrameNum(port, recording.NumberOf(12)));
    for (const int key : {24, 36, 48}) {
      // Back means against the direction of play, so this goes to later pictures: from 12 to 24,
      // 36 and 48.
      ASSERT_TRUE(Zelvo_OneByOneBack(port));
      EXPECT_EQ(recording.OnScreen(), key);
    }
    // No key frame follows 48. The refused step must not move anything, so the next one leads from
    // 48 to 36.
    EXPECT_FALSE(Zelvo_OneByOneBack(port));
    ASSERT_TRUE(Zelvo_OneByOne(port));
    EXPECT_EQ(recording.OnScreen(), 36);
  }
}

// The file's beginning is read meanwhile. Pictures that are shown before their key frame come last.
TEST(Steps, ReversePlayLosesNothingBehindAStepBack) {
  for (const std::string name : {"reordered.own", "open.ps", "open.ts"}) {
    SCOPED_TRACE(name);
    KnownRecording recording(name, KnownRecording::Clock::kSteady);
    const int port = recording.Port();
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, 10) && Zelvo_ReversePlay(port) && Zelvo_OneByOneBack(port));
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    // It starts from whichever picture the step back left, as reverse play may have come some way
    // by then. With picture 8 on screen, eight steps must show 7, 6 and so on down to 0.
    for (int picture = recording.OnScreen(); picture > 0; --picture) {
      ASSERT_TRUE(Zelvo_OneByOne(port));
      ASSERT_EQ(recording.OnScreen(), picture - 1);
    }
  }
}

TEST(Steps, NothingComesOnScreenBehindAPause) {
  struct {
    std::atomic<int> begun = 0;
    std::atomic<int> done = 0;
  } pictures;
  KnownRecording recording("plain.own");
  const int port = recording.Port();
  Zelvo_SetDisplayCallBackEx(
      port,
      [](DISPLAY_INFO* picture) {
        auto& count = *static_cast<decltype(pictures)*>(picture->user);
        ++count.begun;
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        ++count.done;
      },
      &pictures);
  // Pause is called once a callback has begun, and each callback sleeps for 100 ms. If Pause came
  // back before that one ended, begun would be ahead of done.
  ASSERT_TRUE(GoOn(port) && WaitFor([&] { return pictures.begun > 0; }) && Pause(port));
  EXPECT_EQ(pictures.begun, pictures.done);
}

// As one that hands its picture to the thread that pauses, and waits until it was taken.
TEST(Steps, ACallbackMayWaitForWhoeverPauses) {
  struct {
    std::atomic<bool> has_come = false;
    std::atomic<bool> waits_in_vain = false;
    std::promise<void> paused;
    // Members are initialised in the order of their declaration, so the promise must stay above
    // this one.
    std::shared_future<void> is_paused = paused.get_future();
  } application;
  KnownRecording recording("plain.own");
  const int port = recording.Port();
  Zelvo_SetDisplayCallBackEx(
      port,
      [](DISPLAY_INFO* picture) {
        auto& own = *static_cast<decltype(application)*>(picture->user);
        own.has_come = true;
        // If Pause waited until this callback ended, neither could go on, and after 5 seconds the
        // flag would be set. Pause has to wait for the short callback of the test above, but must
        // give up on this one in less than 5 seconds.
        if (own.is_paused.wait_for(std::chrono::seconds(5)) != std::future_status::ready) own.waits_in_vain = true;
      },
      &application);
  ASSERT_TRUE(GoOn(port) && WaitFor([&] { return application.has_come.load(); }) && Pause(port));
  application.paused.set_value();
  EXPECT_FALSE(application.waits_in_vain);
}

TEST(Steps, ACallbackMayPauseBeforeAPictureComes) {
  const writers::TemporaryFile file(ReadRecording("reordered.mp4"));
  std::atomic<bool> is_paused = false;
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(Zelvo_OpenFile(port, file.Path()));
  Zelvo_SetDecCallBackExMend(
      port,
      [](int own, char*, int, FRAME_INFO*, void* user, int) {
        if (Pause(own)) *static_cast<std::atomic<bool>*>(user) = true;
      },
      nullptr, 0, &is_paused);
  ASSERT_TRUE(Play(port));
  EXPECT_TRUE(WaitFor([&] { return is_paused && player.Snapshot() != 0; }));
}

// There the picture that stays may lie behind the end that the file told when it was opened.
TEST(Steps, StepsBackCostNothingMoreInAFileThatGrows) {
  const writers::ByteString all = ReadRecording("plain.ts");
  writers::ByteString begun = all;
  begun.resize(all.size() / 2);
  const writers::TemporaryFile file(begun);
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(player.OpenIndexed(file.Path()));
  // The stream is a temporary that closes at the end of this statement, so the second half is
  // written out before play starts.
  std::ofstream(file.Path(), std::ios::binary | std::ios::app)
      .write(reinterpret_cast<const char*>(&all[begun.size()]),
             static_cast<std::streamsize>(all.size() - begun.size()));
  ASSERT_TRUE(Play(port) && WaitFor([&] { return Zelvo_GetPlayedTimeEx(port) > 1500; }) && Pause(port));
  ASSERT_TRUE(Zelvo_OneByOneBack(port) && Zelvo_OneByOneBack(port));
  const std::clock_t begin = std::clock();
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  // std::clock counts the processor time of the whole process, and sleeping costs none. A thread
  // that kept working through the 300 ms would use about 300 ms of it; the limit is 50 ms.
  EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC / 20);
}

// In a second, those of other tests included.
long TimesThatThreadsSleep() {
  const auto sleeps = [] {
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    // Counts how often threads of this process gave up the processor by themselves, as they do
    // when they sleep or wait.
    return usage.ru_nvcsw;
  };
  const long before = sleeps();
  std::this_thread::sleep_for(std::chrono::seconds(1));
  return sleeps() - before;
}

// Before anything was pushed. Until then it costs nothing.
TEST(Steps, AStreamThatIsPausedShowsItsFirstPicture) {
  const long others = TimesThatThreadsSleep();
  for (const int mode : {ZELVO_STREAM_LIVE, ZELVO_STREAM_LIKE_FILE}) {
    SCOPED_TRACE(mode);
    Player player;
    const int port = player.Port();
    Zelvo_SetStreamOpenMode(port, mode);
    ASSERT_TRUE(Zelvo_OpenStream(port, HeaderFor(".own").data(), kMediaHeaderSize, 1 << 20));
    player.Watch();
    ASSERT_TRUE(Play(port) && Pause(port));
    // The count taken before there was a player is subtracted. A thread that woke every 10 ms
    // would add about 100 in the second, far more than 12.
    EXPECT_LT(TimesThatThreadsSleep() - others, 12);
    const writers::ByteString stream = ReadRecording("plain.own");
    ASSERT_TRUE(Zelvo_InputData(port, stream.data() + kMediaHeaderSize, static_cast<unsigned>(stream.size()) / 2));
    EXPECT_TRUE(WaitFor([&] { return player.Snapshot() != 0; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(player.TakeShown().size(), 1u);
  }
}

}  // namespace
