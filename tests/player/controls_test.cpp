// What an application does with a recording while it plays.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>
#include <numeric>
#include <random>
#include <thread>

#include "common/Sanitizers.h"
#include "tests/player/Camera.h"
#include "tests/player/KnownRecording.h"
#include "tests/support/Measure.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"

namespace {

constexpr int kLast = KnownRecording::kLast;

// Its frames from one up to another, in the order of the stream.
Video Part(const std::string& video, ptrdiff_t from, ptrdiff_t to) {
  // The range counts frames in the order of decoding and leaves out the last index. The frames
  // keep their places in the whole, so a part that begins with frame 12 doesn't begin at time 0.
  const auto frames = writers::ReadElementaryStream(TEST_DATA_DIR "/player/" + video + ".264");
  return {{frames.begin() + from, frames.begin() + to}, 352, 288};
}

TEST(Controls, SeeksShowExactlyThatPicture) {
  for (const std::string& name : kSeekable) {
    SCOPED_TRACE(name);
    KnownRecording recording(name);
    const int port = recording.Port();
    // Numbers are asked of the recording, since they needn't be the same as the index of a
    // picture. The total must then be one more than the last number.
    const unsigned last = recording.NumberOf(kLast);
    EXPECT_EQ(Zelvo_GetFileTotalFrames(port), static_cast<int>(last + 1));
    std::mt19937 random(1);
    // Both ends, the same picture twice in a row, and near neighbours, so that a seek has to stay,
    // go one back or go a little ahead. The random ones have a fixed seed and are the same in each
    // run.
    std::vector<int> pictures = {0, kLast, kLast, 0, 1, kLast - 1, 9, 11, 12, 13};
    for (int i = 0; i < 12; ++i) pictures.push_back(static_cast<int>(random() % KnownRecording::kPictures));
    for (const int picture : pictures) {
      const unsigned number = recording.NumberOf(picture);
      const uint32_t time = recording.TimeOf(picture);
      EXPECT_TRUE(Zelvo_SetCurrentFrameNum(port, number));
      EXPECT_EQ(recording.OnScreen(), picture) << "by number";
      EXPECT_EQ(Zelvo_GetCurrentFrameNum(port), static_cast<int>(number));
      EXPECT_TRUE(Zelvo_SetPlayedTimeEx(port, time));
      EXPECT_EQ(recording.OnScreen(), picture) << "by time";
      EXPECT_EQ(Zelvo_GetPlayedTimeEx(port), static_cast<int>(time));
      // In the middle of the range of ratios that mean this picture.
      const float ratio = std::min((static_cast<float>(number) + 0.5f) / static_cast<float>(last), 1.0f);
      EXPECT_TRUE(Zelvo_SetPlayPos(port, ratio));
      EXPECT_EQ(recording.OnScreen(), picture) << "by ratio";
    }
    EXPECT_FALSE(Zelvo_SetCurrentFrameNum(port, last + 1));
    // A slider is dragged to the end, which is told to the nearest second.
    const unsigned end = static_cast<unsigned>(Zelvo_GetFileTime(port)) * 1000;
    // Rounding to a second can be off by 500 ms, and the other 40 leave room for one picture.
    EXPECT_NEAR(end, recording.TimeOf(kLast), 540);
    EXPECT_TRUE(Zelvo_SetPlayedTimeEx(port, end));
    // The picture on screen must be the one that is due at that moment: it begins no later, and
    // the next one begins after it.
    EXPECT_LE(recording.TimeOf(recording.OnScreen()), end);
    EXPECT_TRUE(recording.OnScreen() == kLast || recording.TimeOf(recording.OnScreen() + 1) > end);
    // MP4 and AVI take any time.
    if (Zelvo_SetPlayedTimeEx(port, UINT32_MAX)) {
      EXPECT_EQ(recording.OnScreen(), kLast);
    }
  }
}

// Some recorders name their private profile in the header, whatever they write.
TEST(Controls, ASeekChoosesTheDecoderByTheFrames) {
  constexpr size_t kCodecField = 10;
  KnownRecording known("plain.own");
  ASSERT_TRUE(Zelvo_SetCurrentFrameNum(known.Port(), 17));
  writers::ByteString bytes = ReadRecording("plain.own");
  // Writes 1 as two bytes, low byte first, over the codec in the header. The frames stay as they
  // were.
  std::ranges::copy(writers::ByteString().Little(1, 2), &bytes[kCodecField]);
  const writers::TemporaryFile file(bytes);
  // Repeated because it varies how far play has come when the pause and the seek reach it.
  for (int i = 0; i < 5; ++i) {
    Player player;
    ASSERT_TRUE(player.OpenIndexed(file.Path()));
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr) && Zelvo_Pause(player.Port(), 1));
    EXPECT_TRUE(Zelvo_SetCurrentFrameNum(player.Port(), 17));
    // The file with the right header is the measure: the same picture has to look the same in
    // both.
    EXPECT_EQ(player.Snapshot(), known.GetPlayer().Snapshot());
  }
}

TEST(Controls, ASeekThatShowsNothingFails) {
  Video video = Part("plain", 0, 24);
  // Without parameter sets.
  video.frames.erase(video.frames.begin(), video.frames.begin() + 12);
  constexpr uint8_t kKeySlice[] = {0, 0, 1, 0x65};
  writers::ByteString& key = video.frames[0].data;
  // Cuts out what lies between the first byte and the slice. The first byte is a zero and is kept,
  // so that the slice begins with 0, 0, 0, 1, 0x65 again.
  key.erase(key.begin() + 1, std::ranges::search(key, kKeySlice).begin());
  const writers::TemporaryFile file(Record(".own", video));
  Player player;
  ASSERT_TRUE(player.OpenIndexed(file.Path()));
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr) && Zelvo_Pause(player.Port(), 1));
  // Frame 5 lies in a group that can't be decoded. The call has to say so, rather than succeed
  // with nothing shown.
  EXPECT_FALSE(Zelvo_SetCurrentFrameNum(player.Port(), 5));
}

TEST(Controls, NothingIsSoughtWithoutVideo) {
  KnownRecording recording("plain.mp4");
  ASSERT_TRUE(Zelvo_SetDecodeFrameType(recording.Port(), ZELVO_DECODE_NO_VIDEO));
  ASSERT_TRUE(Zelvo_CheckDiscontinuousFrameNum(recording.Port(), 0));
  // The frame exists, so the refusal comes from the decoding of video being switched off.
  EXPECT_FALSE(Zelvo_SetCurrentFrameNum(recording.Port(), 5));
  EXPECT_EQ(Zelvo_GetLastError(recording.Port()), ZELVO_NOT_SUPPORTED);
}

// Two recordings that were joined: a time names no place in them.
TEST(Controls, AClockThatIsSetBackLeavesSeeksByPlace) {
  for (const uint32_t first_place : {2500u, 100u}) {
    SCOPED_TRACE(first_place);
    Video video = Part("plain", 0, KnownRecording::kPictures);
    // The first 36 pictures are moved ahead in time. With 100 they have the places 100 to 135, and
    // the next one has 36, so the clock jumps back there.
    for (auto& frame : video.frames) frame.place += frame.place < 36 ? first_place : 0;
    KnownRecording recording("plain.ts", WriteUnnumbered("plain.ts", video), KnownRecording::Clock::kSteady);
    const int port = recording.Port();
    ASSERT_EQ(recording.Checksums(), ExpectedPictures("plain"));
    // The times that are shown run on without a jump, though the stamps in the file have one.
    for (int picture = 0; picture <= kLast; ++picture) EXPECT_EQ(recording.TimeOf(picture), 40u * picture);
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, 0));
    // 1600 ms would be picture 40, behind the jump. It is refused by time and by number, while a
    // step and a place in the file still work.
    EXPECT_FALSE(Zelvo_SetPlayedTimeEx(port, 1600));
    EXPECT_FALSE(Zelvo_SetCurrentFrameNum(port, 40));
    EXPECT_TRUE(Zelvo_OneByOne(port));
    EXPECT_EQ(recording.OnScreen(), 1);
    EXPECT_FALSE(Zelvo_ReversePlay(port));
    EXPECT_TRUE(Zelvo_SetPlayPos(port, 0.6f));
    // The key frame that begins the second recording.
    EXPECT_EQ(recording.OnScreen(), 36);
    // With the larger shift this picture lies nearly 100 seconds before the first one by its
    // stamp, and the difference must not come out as a negative time.
    EXPECT_GE(Zelvo_GetPlayedTimeEx(port), 0);
    EXPECT_TRUE(Zelvo_SetCurrentFrameNum(port, 0));
    EXPECT_EQ(recording.OnScreen(), 0);
  }
}

// Some multiplexers stamp a B picture before the key frame that it follows.
TEST(Controls, NoPictureHasATimeBeforeTheFirst) {
  Video video = Part("reordered", 0, KnownRecording::kPictures);
  // Swaps places 0 and 1 and leaves the others alone, since the comparison gives 1 for these two
  // and 0 for the rest.
  for (auto& frame : video.frames) frame.place ^= frame.place < 2;
  for (const char* name : {"early.ts", "early.mpg"}) {
    SCOPED_TRACE(name);
    const KnownRecording recording(name, WriteUnnumbered(name, video), KnownRecording::Clock::kSteady);
    for (int picture = 1; picture <= kLast; ++picture) {
      EXPECT_LE(recording.TimeOf(picture - 1), recording.TimeOf(picture)) << picture;
    }
  }
}

TEST(Controls, SeeksFindTheirWayInAFileOfKeyFrames) {
  Player intra;
  ASSERT_TRUE(intra.OpenIndexed(TEST_DATA_DIR "/iso/intra.mp4"));
  ASSERT_TRUE(Zelvo_Play(intra.Port(), nullptr));
  // Waits for a first picture, so that the pause holds one on screen.
  ASSERT_TRUE(WaitFor([&] { return intra.Snapshot() != 0; }));
  Zelvo_Pause(intra.Port(), 1);
  for (const unsigned picture : {2u, 0u, 1u}) {
    EXPECT_TRUE(Zelvo_SetCurrentFrameNum(intra.Port(), picture));
    EXPECT_EQ(Zelvo_GetCurrentFrameNum(intra.Port()), static_cast<int>(picture));
    // Number and time go opposite ways: 2 is followed by the time 0, and 0 by 80 ms. Both seeks
    // have to move, except for the middle picture.
    EXPECT_TRUE(Zelvo_SetPlayedTimeEx(intra.Port(), 40 * (2 - picture)));
    EXPECT_EQ(Zelvo_GetCurrentFrameNum(intra.Port()), static_cast<int>(2 - picture));
  }
}

// Without an index they land anywhere, mostly within a frame, but not in room that was reserved behind the recording.
TEST(Controls, SeeksWithoutAnIndexShowTheNextKeyFrame) {
  const writers::ByteString bytes = ReadRecording("open.ts");
  for (const uint64_t room : {0, 1 << 30}) {
    SCOPED_TRACE(room);
    const writers::TemporaryFile file({writers::ByteString(bytes).Fill(0, 1), bytes.size(), room});
    Player player;
    const int port = player.Port();
    // Opened without waiting for an index, which the other seeks here rely on.
    ASSERT_TRUE(Zelvo_OpenFile(port, file.Path()));
    player.Watch();
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    ASSERT_TRUE(Zelvo_Pause(port, 1));
    constexpr uint32_t kGroup = 480;  // ms
    // The key frames lie at 1, 19, 41, 65 and 87 % of the file.
    for (const auto& [ratio, group] :
         {std::pair(0.05f, 1u), {0.5f, 3}, {0.15f, 1}, {0.4f, 2}, {0.65f, 4}, {0.45f, 3}}) {
      player.TakeShown();
      EXPECT_TRUE(Zelvo_SetPlayPos(port, ratio));
      const std::vector<Shown> shown = player.TakeShown();
      // One picture for one seek: nothing on the way to the key frame may flash up. Group 3 begins
      // at 3 x 480 = 1440 ms.
      ASSERT_EQ(shown.size(), 1u) << ratio;
      EXPECT_EQ(shown[0].time, group * kGroup) << ratio;
    }
  }
}

// Only the B frames that lead it follow it in the file.
TEST(Controls, SeeksReachALastPictureThatIsAKeyFrame) {
  KnownRecording whole("open.ps");
  // Frame 33 of the stream is a key frame that is shown as picture 36. The three frames behind it
  // are the B pictures 33 to 35, and there the file ends, so no later frame pushes the key frame
  // out of the decoder.
  const writers::TemporaryFile file(Record(".ps", Part("open", 0, 37)));
  Player player;
  ASSERT_TRUE(player.OpenIndexed(file.Path()));
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(Zelvo_Pause(player.Port(), 1));
  for (const unsigned picture : {36u, 33u, 35u}) {
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(whole.Port(), picture));
    EXPECT_TRUE(Zelvo_SetCurrentFrameNum(player.Port(), picture));
    EXPECT_EQ(player.Snapshot(), whole.GetPlayer().Snapshot()) << picture;
  }
}

// Some files list pictures as key frames that none can begin with, as where a picture is refreshed bit by bit.
TEST(Controls, SeeksAndReversePlayPassFalseKeyFrames) {
  writers::ByteString bytes = ReadRecording("plain.mp4");
  // The head of the table of key frames in an MP4 file: its name, four bytes of version and flags,
  // the count 5 and the first two entries, 1 and 13, which count from 1.
  constexpr uint8_t kList[] = {'s', 't', 's', 's', 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 1, 0, 0, 0, 13};
  const auto list = std::ranges::search(bytes, kList);
  ASSERT_FALSE(list.empty());
  // All but the first.
  for (int i = 1; i < 5; ++i) ++list[15 + 4 * i];
  KnownRecording recording("plain.mp4", bytes, KnownRecording::Clock::kSteady);
  ASSERT_EQ(recording.Checksums(), ExpectedPictures("plain"));
  // Some of these lie shortly behind a wrong entry, so the search has to go back to a key frame
  // that can be decoded. The step afterwards shows that decoding goes on properly from there.
  for (const int picture : {30, 13, kLast, 5}) {
    EXPECT_TRUE(Zelvo_SetCurrentFrameNum(recording.Port(), static_cast<unsigned>(picture)));
    EXPECT_EQ(recording.OnScreen(), picture);
    if (picture == kLast) continue;
    EXPECT_TRUE(Zelvo_OneByOne(recording.Port()));
    EXPECT_EQ(recording.OnScreen(), picture + 1);
  }
  ASSERT_TRUE(Zelvo_SetCurrentFrameNum(recording.Port(), 40));
  recording.TakeShown();
  const int ends = recording.GetPlayer().Ends();
  ASSERT_TRUE(Zelvo_ReversePlay(recording.Port()));
  EXPECT_TRUE(recording.GetPlayer().WaitForEnd(ends + 1));
  // Picture 40 is on screen already, so reverse play shows 39 down to 0.
  std::vector<int> back(40);
  std::iota(back.rbegin(), back.rend(), 0);
  EXPECT_EQ(recording.TakeShown(), back);
}

// Play has hardly begun, and mostly hasn't read the first frame yet.
TEST(Controls, ASeekMayComeAtOnce) {
  for (const char* name : {"open.mp4", "plain.avi", "open.ts", "open.ps", "plain.own"}) {
    SCOPED_TRACE(name);
    KnownRecording known(name);
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(known.Port(), known.NumberOf(30)));
    // The picture and its time come from a recording that was sought at leisure, and every early
    // seek is measured against them.
    const size_t expected = known.GetPlayer().TakeShown().back().planes;
    const writers::TemporaryFile file(ReadRecording(name));
    for (int i = 0; i < 5; ++i) {
      Player player;
      ASSERT_TRUE(player.OpenIndexed(file.Path()));
      player.Watch();
      // Also after a stop.
      for (int start = 0; start < 3; ++start) {
        ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
        // The first two starts go on playing and the third one is paused, so the seek meets both
        // states.
        Zelvo_Pause(player.Port(), start == 2);
        ASSERT_TRUE(Zelvo_SetCurrentFrameNum(player.Port(), known.NumberOf(30))) << start;
        // Play may show pictures before the seek and after it, so the one sought only has to be
        // among them.
        EXPECT_TRUE(std::ranges::any_of(player.TakeShown(), [&](const Shown& shown) {
          return shown.planes == expected && shown.time == known.TimeOf(30);
        })) << start;
        ASSERT_TRUE(Zelvo_Stop(player.Port()));
      }
    }
  }
}

// Though the search for it has read further.
TEST(Controls, SoundGoesOnFromThePictureSought) {
  constexpr uint32_t kNone = UINT32_MAX;
  std::atomic<uint32_t> first = kNone;
  KnownRecording recording("reordered.mp4");
  const int port = recording.Port();
  Zelvo_SetDecCBStream(port, 2);
  Zelvo_SetDecCallBackExMend(
      port,
      [](int, char*, int, FRAME_INFO* sound, void* user, int) {
        uint32_t none = kNone;
        // Only the first sound is stored, as the exchange succeeds while the value is still kNone.
        // A failed exchange writes to its first argument, which is why that is a copy of its own.
        static_cast<std::atomic<uint32_t>*>(user)->compare_exchange_strong(none, sound->time_stamp);
      },
      nullptr, 0, &first);
  ASSERT_TRUE(Zelvo_PlaySoundShare(port));
  // The seek comes while the recording is paused, and the sound starts with the call after it. The
  // first sound heard must then belong to the new place.
  ASSERT_TRUE(Zelvo_SetPlayedTimeEx(port, recording.TimeOf(20)));
  ASSERT_TRUE(Zelvo_Pause(port, 0));
  ASSERT_TRUE(WaitFor([&] { return first != kNone; }));
  EXPECT_NEAR(first, recording.TimeOf(20), 70);
}

TEST(Controls, AKeptIndexServesAgain) {
  for (const char* name : {"plain.mp4", "reordered.ts", "uneven.ts", "uneven.mpg", "days.ts"}) {
    SCOPED_TRACE(name);
    KnownRecording recording(name);
    unsigned size = 0;
    // Without a buffer the call fails, but it tells the size that the index needs. The second call
    // fills it.
    EXPECT_FALSE(Zelvo_GetRefValue(recording.Port(), nullptr, &size));
    std::vector<uint8_t> index(size);
    ASSERT_TRUE(Zelvo_GetRefValue(recording.Port(), index.data(), &size));
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(recording.Port(), 30));

    const writers::TemporaryFile file(ReadRecording(name));
    for (const bool by_ratio : {false, true}) {
      Player again;
      const int port = again.Port();
      ASSERT_TRUE(Zelvo_OpenFile(port, file.Path()));
      // The kept index takes the place of one that the player would have to build, so the file is
      // opened plainly. Total and length must be known at once.
      ASSERT_TRUE(Zelvo_SetRefValue(port, index.data(), size));
      EXPECT_EQ(Zelvo_GetFileTotalFrames(port), KnownRecording::kPictures);
      EXPECT_EQ(Zelvo_GetFileTime(port), Zelvo_GetFileTime(recording.Port()));
      // Before there is a picture.
      ASSERT_TRUE(Zelvo_Play(port, nullptr) && Zelvo_Pause(port, 1));
      // The ratio is the middle of what means picture 30, so that both ways have to end at the
      // same one.
      ASSERT_TRUE(by_ratio ? Zelvo_SetPlayPos(port, 30.5f / kLast) : Zelvo_SetCurrentFrameNum(port, 30));
      EXPECT_EQ(again.Snapshot(), recording.GetPlayer().Snapshot());
      EXPECT_EQ(Zelvo_GetCurrentFrameNum(port), 30);
    }
  }
}

TEST(Controls, StepsGoForwardAndBack) {
  for (const std::string& name : kSeekable) {
    SCOPED_TRACE(name);
    KnownRecording recording(name);
    const int port = recording.Port();
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, recording.NumberOf(7))) << Zelvo_GetLastError(port);
    // From picture 7, twenty steps lead to 27, and 27 steps lead back to 0.
    for (int i = 1; i <= 20; ++i) {
      ASSERT_TRUE(Zelvo_OneByOne(port)) << i;
      ASSERT_EQ(recording.OnScreen(), 7 + i);
    }
    for (int i = 1; i <= 27; ++i) {
      ASSERT_TRUE(Zelvo_OneByOneBack(port)) << i;
      ASSERT_EQ(recording.OnScreen(), 27 - i);
    }
    // Before the first picture there is none, so the step fails. It must not move anything either:
    // the next step forward shows picture 1.
    EXPECT_FALSE(Zelvo_OneByOneBack(port));
    ASSERT_TRUE(Zelvo_OneByOne(port));
    EXPECT_EQ(recording.OnScreen(), 1);
  }
}

// Steps back show pictures that were decoded with the first of them.
TEST(Controls, WhatFollowsStepsBackGoesOnFromThePictureOnScreen) {
  const struct {
    const char* name;
    int (*act)(int port);
    // Five steps back from 20 leave 15 on screen, so the next is 16 forwards and 14 backwards.
    // Going on from where the decoder stands would give another picture.
    int next;
  } cases[] = {{"step", Zelvo_OneByOne, 16},
               {"play", [](int port) { return Zelvo_Play(port, nullptr); }, 16},
               {"faster", Zelvo_Fast, 16},
               {"reverse play", Zelvo_ReversePlay, 14}};
  for (const std::string name : {"reordered.mp4", "plain.avi", "open.ts", "reordered.own"}) {
    KnownRecording recording(name, KnownRecording::Clock::kSteady);
    const int port = recording.Port();
    for (const auto& c : cases) {
      SCOPED_TRACE(name + ", " + c.name);
      // The case before has left the recording playing, and the seek needs it to stand still.
      Zelvo_Pause(port, 1);
      ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, recording.NumberOf(20)));
      for (int i = 0; i < 5; ++i) ASSERT_TRUE(Zelvo_OneByOneBack(port));
      recording.TakeShown();
      ASSERT_TRUE(c.act(port));
      std::vector<int> shown;
      // The first picture decides, as those after it depend on how long the wait takes.
      EXPECT_TRUE(WaitFor([&] { return !(shown = recording.TakeShown()).empty(); }));
      EXPECT_EQ(shown.at(0), c.next);
      Zelvo_Play(port, nullptr);
    }
  }
}

std::vector<std::unique_ptr<KnownRecording>> OpenAll(KnownRecording::Clock clock) {
  std::vector<std::unique_ptr<KnownRecording>> recordings;
  // Held by pointer, so that the list can grow without moving a recording that is already open.
  for (const std::string& name : kSeekable) recordings.push_back(std::make_unique<KnownRecording>(name, clock));
  return recordings;
}

// The pictures from one to another, both included.
std::vector<int> Sequence(int from, int to) {
  std::vector<int> pictures;
  // Counts up or down, as the two ends demand: 3 and 0 give 3, 2, 1, 0. Where both are the same,
  // the list has that one picture.
  for (int picture = from; picture != to; picture += from < to ? 1 : -1) pictures.push_back(picture);
  pictures.push_back(to);
  return pictures;
}

TEST(Controls, ReversePlayGoesBackToTheFirstPicture) {
  // All recordings run side by side: each loop starts them all before the next one waits, so the
  // test takes about as long as the slowest.
  const auto recordings = OpenAll(KnownRecording::Clock::kSteady);
  for (const auto& recording : recordings) {
    const int port = recording->Port();
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, recording->NumberOf(kLast - 5)));
    recording->TakeShown();
    ASSERT_TRUE(Zelvo_ReversePlay(port)) << recording->Name();
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(Zelvo_Fast(port));
  }
  for (const auto& recording : recordings) {
    SCOPED_TRACE(recording->Name());
    EXPECT_TRUE(recording->GetPlayer().WaitForEnd());
    // The picture on screen, kLast - 5, isn't shown a second time.
    EXPECT_EQ(recording->TakeShown(), Sequence(kLast - 6, 0));
    EXPECT_EQ(Zelvo_GetPlayPos(recording->Port()), 0);
    // And on again, to the end.
    EXPECT_TRUE(Zelvo_Play(recording->Port(), nullptr));
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(Zelvo_Fast(recording->Port()));
  }
  for (const auto& recording : recordings) {
    SCOPED_TRACE(recording->Name());
    // The ends are counted from the beginning, so the second one is that of the way forward.
    // Unlike the turn to reverse play, this one shows the picture on screen again, here picture 0.
    EXPECT_TRUE(recording->GetPlayer().WaitForEnd(2));
    EXPECT_EQ(recording->TakeShown(), Sequence(0, kLast));
    EXPECT_EQ(Zelvo_GetPlayPos(recording->Port()), 1);
  }
}

// Also from a key frame and the pictures around it.
TEST(Controls, ReversePlayStepsOnFromAnyPicture) {
  for (const std::string& name : kSeekable) {
    SCOPED_TRACE(name);
    KnownRecording recording(name, KnownRecording::Clock::kSteady);
    const int port = recording.Port();
    for (const int from : {22, 23, 24, 25}) {
      ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, recording.NumberOf(from)));
      recording.TakeShown();
      ASSERT_TRUE(Zelvo_ReversePlay(port));
      for (int i = 0; i < 3; ++i) ASSERT_TRUE(Zelvo_OneByOne(port));
      const std::vector<int> shown = recording.TakeShown();
      // Reverse play may show some pictures before the first step stops it, so their number isn't
      // fixed. They must have no gap: from 22, four pictures are 21, 20, 19 and 18.
      ASSERT_EQ(shown, Sequence(from - 1, from - static_cast<int>(shown.size())));
      // In reverse play a step back leads forwards in time, to the picture after the last one
      // shown.
      ASSERT_TRUE(Zelvo_OneByOneBack(port));
      EXPECT_EQ(recording.OnScreen(), shown.back() + 1);
    }
  }
}

// The application pushes the groups from the last to the first, and then forwards again. The stream's time begins anew
// with the last one, so that all others lie before it.
TEST(Controls, AStreamPlaysBackwardsAndTurnsRound) {
  for (const std::string suffix : {".ps", ".own"}) {
    SCOPED_TRACE(suffix);
    Player player;
    const int port = player.Port();
    // The groups begin with these frames.
    const auto play = [&](const std::vector<ptrdiff_t>& groups) {
      Video video = Part("open", 0, 0);
      for (const ptrdiff_t first : groups) {
        // The first group has 9 frames and the later ones up to 12, because the B pictures that
        // lead a key frame lie behind it in the stream. The last group ends with the recording.
        const Video group = Part("open", first, first == 0 ? 9 : std::min<ptrdiff_t>(first + 12, kLast + 1));
        video.frames.insert(video.frames.end(), group.frames.begin(), group.frames.end());
      }
      for (int i = 0; i < 2; ++i) EXPECT_TRUE(Zelvo_Fast(port));
      player.Push(Record(suffix, video), 1);
      std::vector<size_t> pictures;
      EXPECT_TRUE(WaitFor([&] {
        for (const Shown& shown : player.TakeShown()) pictures.push_back(shown.planes);
        // As many pictures must come as frames were pushed. A decoder that held back the last ones
        // would let the wait run out.
        return pictures.size() >= video.frames.size();
      }));
      return pictures;
    };
    Zelvo_SetStreamOpenMode(port, 1);
    ASSERT_TRUE(Zelvo_OpenStream(port, HeaderFor(suffix).data(), kMediaHeaderSize, 1 << 20));
    ASSERT_TRUE(Zelvo_SetDisplayMode(port, static_cast<int>(KnownRecording::Clock::kSteady)));
    player.Watch();
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    // The first run forwards is the measure for the other two.
    const std::vector<size_t> forwards = play({0, 9, 21, 33, 45});
    ASSERT_EQ(forwards.size(), size_t{KnownRecording::kPictures});
    ASSERT_TRUE(Zelvo_ReversePlay(port));
    // The groups go in from last to first, but the frames within each keep their order. The player
    // has to turn the pictures round itself.
    EXPECT_EQ(play({45, 33, 21, 9, 0}), std::vector(forwards.rbegin(), forwards.rend()));
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
    EXPECT_EQ(play({0, 9, 21, 33, 45}), forwards);
  }
}

// An application that downloads groups of pictures and pushes them: they begin with every twelfth.
class Download {
 public:
  static constexpr int kGroup = 12;

  // The pictures known beforehand let Take turn a checksum into an index.
  explicit Download(uint16_t format) : format_(format), known_(ExpectedPictures("plain")) {
    Zelvo_SetStreamOpenMode(Port(), ZELVO_STREAM_LIKE_FILE);
    const writers::ByteString header = HeaderFor(format, {{}, 0, 0x7111});
    EXPECT_TRUE(Zelvo_OpenStream(Port(), header.data(), kMediaHeaderSize, 1 << 20));
    EXPECT_TRUE(Zelvo_SetDisplayMode(Port(), static_cast<int>(KnownRecording::Clock::kSteady)));
    player_.Watch();
  }
  int Port() const { return player_.Port(); }
  void Push(const std::vector<int>& pictures) {
    for (const int picture : pictures) {
      // Any picture stands for its whole group: 14 gives 12 and so the frames 12 to 23.
      const int first = picture / kGroup * kGroup;
      const Video group = Part("plain", first, first + kGroup);
      writers::ByteString data;
      if (format_ == 1) {
        // With the sound of its time.
        const writers::ByteString until = Record(".own", Part("plain", 0, first + kGroup));
        // Writes the recording up to the end of the group and cuts off what a recording up to its
        // beginning takes. This needs the longer one to begin with the same bytes as the shorter
        // one.
        data.Add(std::span(until).subspan(Record(".own", Part("plain", 0, first)).size()));
      } else {
        for (const auto& piece : Camera::Of(group, Camera::Format{format_}).Pieces()) data.Add(piece);
      }
      EXPECT_TRUE(Zelvo_InputData(Port(), data.data(), static_cast<unsigned>(data.size())));
    }
  }
  // The pictures up to the end are thrown away, so that the next Take sees only what is pushed
  // afterwards.
  void End() {
    Zelvo_InputData(Port(), nullptr, ZELVO_END_OF_STREAM);
    EXPECT_TRUE(player_.WaitForEnd());
    player_.TakeShown();
  }
  // What has been shown since the last call, at least so many. Each has the time that it has in the recording.
  std::vector<int> Take(size_t count) {
    std::vector<int> pictures;
    EXPECT_TRUE(WaitFor([&] {
      for (const Shown& shown : player_.TakeShown()) {
        // A picture that isn't known gets the index behind the last, which fits neither its time
        // nor the sequences that the test expects.
        const auto found = std::ranges::find(known_, shown.checksum);
        pictures.push_back(static_cast<int>(found - known_.begin()));
        // In whole numbers the limit is 16 ms, less than half the distance of two pictures, so
        // that a neighbour's time doesn't pass.
        EXPECT_NEAR(static_cast<int>(shown.time), pictures.back() * 40, 1000 / 64 + 1);
      }
      return pictures.size() >= count;
    }));
    return pictures;
  }

 private:
  const uint16_t format_;
  const std::vector<uint32_t> known_;
  Player player_;
};

TEST(Controls, AStreamTurnsRoundAtThePictureOnScreen) {
  static std::atomic<int> sound_from;  // ms
  const auto hear = [](int, char*, int, FRAME_INFO* sound, void*, int) {
    // Holds the first sound since the variable was last set to -1, and later ones don't change it.
    // It is static because the callback has no captures and gets no user pointer.
    int none = -1;
    sound_from.compare_exchange_strong(none, static_cast<int>(sound->time_stamp));
  };
  for (const uint16_t format : {1, 2, 3}) {
    SCOPED_TRACE(format);
    Download download(format);
    const int port = download.Port();
    Zelvo_SetDecCBStream(port, ZELVO_CALLBACK_SOUND);
    ASSERT_TRUE(Zelvo_SetDecCallBackExMend(port, hear, nullptr, 0, nullptr));
    // The direction may be chosen before anything comes.
    ASSERT_TRUE(Zelvo_Play(port, nullptr) && Zelvo_ReversePlay(port) && Zelvo_Play(port, nullptr));
    ASSERT_TRUE(Zelvo_PlaySoundShare(port));
    download.Push({0});
    download.Take(1);
    ASSERT_TRUE(Zelvo_SetPlayedTimeEx(port, 36 * 40));
    // With a count of 0 this takes what is there without waiting. What group 0 has shown is out of
    // the way before the next group is pushed.
    download.Take(0);
    download.Push({36});
    std::vector<int> shown = download.Take(4);
    ASSERT_EQ(shown.front(), 36);
    // Pictures come on screen until the call returns.
    const auto turn = [&](int (*play)(int)) {
      EXPECT_TRUE(play(port));
      const std::vector<int> more = download.Take(0);
      return more.empty() ? shown.back() : more.back();
    };

    int from = turn(Zelvo_ReversePlay);
    // The group of the turn has to be pushed again, as its earlier pictures are wanted now.
    download.Push({36, 24, 12, 0});
    shown = download.Take(8);
    // In a stream the picture on screen at the turn is shown once more, and then those before it
    // without a gap.
    ASSERT_EQ(shown, Sequence(from, shown.back()));
    from = turn([](int is) { return Zelvo_Play(is, nullptr); });
    sound_from = -1;
    // Push rounds down to the beginning of a group. From 30 the loop gives 30 and 42, so the
    // groups of 24 and 36 are pushed, and 54 ends it.
    for (int group = from; group < 48; group += Download::kGroup) download.Push({group});
    shown = download.Take(static_cast<size_t>(47 - from));
    EXPECT_EQ(shown, Sequence(from, shown.back()));
    if (format == 1) {
      EXPECT_NEAR(sound_from, from * 40, 70) << "pictures would wait for sound in front of them";
    }
    // Where it turned says nothing of another part.
    for (const bool ends : {true, false}) {
      // Turning twice leaves a place behind from which the player would go on. An end of the
      // stream or an emptied buffer must make it forget that place, or the group of 0 would be
      // taken for pictures that have been seen.
      turn(Zelvo_ReversePlay);
      turn([](int is) { return Zelvo_Play(is, nullptr); });
      if (ends) download.End();
      // The buffer is emptied only in the second round, because the first operand decides the
      // other one.
      EXPECT_TRUE(ends || Zelvo_ResetBuffer(port, ZELVO_BUFFER_PICTURES));
      sound_from = -1;
      download.Push({0, 12});
      EXPECT_EQ(download.Take(20).front(), 0);
      if (format == 1) {
        EXPECT_NEAR(sound_from, 0, 70) << "it stays silent";
      }
    }
  }
}

// Behind the picture that reverse play starts from, so that later pictures seem earlier.
TEST(Controls, ReversePlayIsNotMisledByAClockThatWasSetBack) {
  Video video = Part("plain", 0, 36);
  // Pictures 0 to 24 get the places 15 to 39 and picture 25 keeps 25. Counted from the first,
  // pictures 25 to 35 have the times of 10 to 20, which lie before picture 22.
  for (size_t i = 0; i < 25; ++i) video.frames[i].place += 15;
  const writers::TemporaryFile file(Record(".ps", video));
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(player.OpenIndexed(file.Path()));
  ASSERT_TRUE(Zelvo_SetDisplayMode(port, static_cast<int>(KnownRecording::Clock::kSteady)));
  player.Watch();
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  ASSERT_TRUE(Zelvo_Pause(port, 1));
  ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, 22));
  player.TakeShown();
  ASSERT_TRUE(Zelvo_ReversePlay(port));
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(Zelvo_Fast(port));
  ASSERT_TRUE(player.WaitForEnd());
  std::vector<int> pictures;
  // The time divided by 40 gives the index for these pictures. One from behind the jump would
  // appear as a second number between 10 and 20.
  for (const Shown& shown : player.TakeShown()) pictures.push_back(static_cast<int>(shown.time) / 40);
  EXPECT_EQ(pictures, Sequence(21, 0));
}

TEST(Controls, PlaysAgainAfterASeekBack) {
  const auto recordings = OpenAll(KnownRecording::Clock::kSteady);
  for (int ends = 1; ends <= 2; ++ends) {
    for (const auto& recording : recordings) {
      const int port = recording->Port();
      // Emptied before the seek, so that picture 0, which the seek shows, is in the list below. It
      // must be there just once, with play going on after it.
      recording->TakeShown();
      ASSERT_TRUE(Zelvo_SetPlayPos(port, 0));
      for (int i = 0; i < 3; ++i) ASSERT_TRUE(Zelvo_Fast(port));
    }
    for (const auto& recording : recordings) {
      SCOPED_TRACE(recording->Name());
      EXPECT_TRUE(recording->GetPlayer().WaitForEnd(ends));
      EXPECT_EQ(recording->TakeShown(), Sequence(0, kLast));
      // Neither the seek nor the new start may tell of the old end again.
      EXPECT_EQ(recording->GetPlayer().Ends(), ends);
      // The next round asks for three more steps of speed. From 8 they would lead past 16 and be
      // refused.
      ASSERT_TRUE(Zelvo_SpeedNormal(recording->Port()));
    }
  }
}

// At speed 8 only the key frames of large pictures are decoded, and the next ones wait already.
TEST(Controls, FastPlayKeepsItsPlace) {
  struct Case {
    const char* name;
    int (*act)(int port);
    // The 0 of play after reverse play means that the picture on screen is shown again, as the
    // first one of the new direction.
    int forwards;  // from the picture on screen to the next one
    int backwards;
  };
  const auto play = [](int port) { return Zelvo_Play(port, nullptr); };
  const Case cases[] = {{"step", Zelvo_OneByOne, 1, -1},
                        {"step back", Zelvo_OneByOneBack, -1, 1},
                        {"slower", Zelvo_Slow, 1, -1},
                        {"normal speed", Zelvo_SpeedNormal, 1, -1},
                        {"reverse play", Zelvo_ReversePlay, -1, -1},
                        {"play", play, 1, 0}};
  for (const char* name : {"walk.mp4", "walk.ps"}) {
    KnownRecording recording(name, ReadRecording(name), KnownRecording::Clock::kByTime);
    ASSERT_EQ(recording.Checksums(), ExpectedPictures("walk"));
    const int port = recording.Port();
    const auto hurry = [&](bool backwards) {
      play(port);
      Zelvo_Pause(port, 1);
      // Starts far enough from the end it runs to for leaps between key frames to come about.
      Zelvo_SetCurrentFrameNum(port, backwards ? 199 : 0);
      if (backwards) Zelvo_ReversePlay(port);
      for (int i = 0; i < 3; ++i) Zelvo_Fast(port);
      recording.TakeShown();
      int last = -1;
      bool leaps = false;
      EXPECT_TRUE(WaitFor([&] {
        // Key frames are 25 pictures apart, so a difference of 25 shows that the ones between are
        // left out. The exchange keeps the last picture for the next comparison.
        for (const int picture : recording.TakeShown()) leaps |= std::abs(picture - std::exchange(last, picture)) == 25;
        return leaps;
      }));
      // Pictures may still come on screen until the pause holds, so the place is read afterwards.
      Zelvo_Pause(port, 1);
      recording.TakeShown();
      return recording.OnScreen();
    };
    for (const bool backwards : {false, true}) {
      for (const Case& c : cases) {
        SCOPED_TRACE(std::string(name) + ", " + c.name + (backwards ? " backwards" : ""));
        // Backwards the run may have reached the first picture, which has none before it to
        // compare with, so it is run again until it stops elsewhere.
        int from = 0;
        while (from == 0) from = hurry(backwards);
        ASSERT_TRUE(c.act(port));
        std::vector<int> shown;
        ASSERT_TRUE(WaitFor([&] { return !(shown = recording.TakeShown()).empty(); }));
        EXPECT_EQ(shown[0], from + (backwards ? c.backwards : c.forwards));
      }
    }
  }
}

TEST(Controls, FastPlayKeepsItsPlaceWithoutAnIndex) {
  const std::vector<uint32_t> expected = ExpectedPictures("walk");
  const Video walk = {writers::ReadElementaryStream(TEST_DATA_DIR "/player/walk.264"), 1920, 1080};
  const std::pair<const char*, writers::ByteString> recordings[] = {{"MP4", ReadRecording("walk.mp4")},
                                                                    {"own format", ReadRecording("walk.own")},
                                                                    {"program stream", ReadRecording("walk.ps")},
                                                                    {"transport stream", WriteUnnumbered(".ts", walk)}};
  const auto play = [](int port) { return Zelvo_Play(port, nullptr); };
  for (const auto& [name, bytes] : recordings) {
    const writers::TemporaryFile file(bytes);
    // The plus turns the lambda into a plain function pointer, so that all three entries have the
    // same type.
    for (int (*const act)(int) : {Zelvo_OneByOne, Zelvo_SpeedNormal, +play}) {
      SCOPED_TRACE(name);
      Player player;
      const int port = player.Port();
      ASSERT_TRUE(Zelvo_OpenFile(port, file.Path()));
      player.Watch();
      ASSERT_TRUE(Zelvo_Play(port, nullptr));
      for (int i = 0; i < 3; ++i) Zelvo_Fast(port);
      uint32_t time = 0;  // of the last picture
      const auto leaps = [&] {
        bool is_far = false;
        // 1000 ms are the 25 pictures from one key frame to the next. The last time is kept across
        // calls, as two neighbours may be taken by different ones.
        for (const Shown& shown : player.TakeShown()) is_far |= shown.time - std::exchange(time, shown.time) == 1000;
        return is_far;
      };
      ASSERT_TRUE(WaitFor(leaps));
      Zelvo_Pause(port, 1);
      Zelvo_RefreshPlay(port);  // behind a picture that is on its way to the screen
      // Called for what it stores, the time of the last picture on screen, and not for its result.
      leaps();
      ASSERT_TRUE(act(port));
      std::vector<Shown> shown;
      ASSERT_TRUE(WaitFor([&] { return !(shown = player.TakeShown()).empty(); }));
      // Adding 20 rounds to the nearest picture, as some formats tell times less exactly: 1000 and
      // 1016 ms both give 25, so picture 26 must come next.
      EXPECT_EQ(shown[0].checksum, expected.at((time + 20) / 40 + 1));
    }
  }
}

TEST(Controls, AllPicturesFollowTheKeyFrameOnScreen) {
  KnownRecording recording("plain.ps");
  ASSERT_TRUE(Zelvo_SetDecodeFrameType(recording.Port(), ZELVO_DECODE_KEY_FRAMES));
  ASSERT_TRUE(Zelvo_SetCurrentFrameNum(recording.Port(), 0) && Zelvo_Play(recording.Port(), nullptr));
  // Picture 12 is the second key frame, so by then the player is passing over the pictures between
  // them.
  ASSERT_TRUE(WaitFor([&] { return recording.OnScreen() >= 12; }));
  ASSERT_TRUE(Zelvo_Pause(recording.Port(), 1));
  const int key_frame = recording.OnScreen();  // a busy machine may be one further
  ASSERT_TRUE(Zelvo_SetDecodeFrameType(recording.Port(), ZELVO_DECODE_ALL));
  recording.TakeShown();
  ASSERT_TRUE(Zelvo_OneByOne(recording.Port()));
  // The pictures behind the key frame were left out before. The step has to bring the very next
  // one and not the next key frame.
  EXPECT_EQ(recording.TakeShown(), std::vector{key_frame + 1});
}

// Five seconds pass between these two.
TEST(Controls, ThePictureSoughtStaysForItsTime) {
  KnownRecording recording("uneven.ts");
  ASSERT_TRUE(Zelvo_Play(recording.Port(), nullptr));
  ASSERT_TRUE(Zelvo_SetPlayedTimeEx(recording.Port(), recording.TimeOf(34)));
  // Takes away the picture that the seek itself has shown. For the 300 ms that follow nothing else
  // is due, though play is running.
  recording.TakeShown();
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(recording.TakeShown(), std::vector<int>());
}

// They wait for the screen when play slows down.
TEST(Controls, PicturesOfFastPlayAreNotRushedPast) {
  constexpr size_t kPictures = 8;
  constexpr int kInterval = 40;
  KnownRecording recording("walk.own", ReadRecording("walk.own"), KnownRecording::Clock::kByTime);
  int ends = 0;
  const auto watch = [&](size_t pictures) {
    std::vector<Shown> shown;
    EXPECT_TRUE(WaitFor([&] {
      for (const Shown& picture : recording.GetPlayer().TakeShown()) shown.push_back(picture);
      // Also stops at the end of the recording, or a run that was too fast would wait for pictures
      // that can't come.
      return shown.size() >= pictures || recording.GetPlayer().Ends() > ends;
    }));
    return shown;
  };
  // How much sooner than at normal speed the last of them comes.
  EXPECT_TRUE(KeepsBelow(2 * kInterval, [&](double& ms) {
    ends = recording.GetPlayer().Ends();
    ASSERT_TRUE(Zelvo_SetPlayPos(recording.Port(), 0) && Zelvo_Play(recording.Port(), nullptr));
    for (int i = 0; i < 2; ++i) ASSERT_TRUE(Zelvo_Fast(recording.Port()));
    watch(20);
    ASSERT_TRUE(Zelvo_SpeedNormal(recording.Port()));
    const std::vector<Shown> shown = watch(kPictures);
    if (shown.size() < kPictures) return;  // it was over before it slowed down
    const std::chrono::duration<double, std::milli> took = shown[kPictures - 1].at - shown[0].at;
    // Eight pictures have seven intervals, 280 ms at normal speed. If they took 250 ms, the last
    // came 30 ms too soon. Pictures from fast play that are hurried out push this over the limit.
    ms = (kPictures - 1) * kInterval - took.count();
  }));
}

double Median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  // Of an even number of values this is the upper one of the middle two: 3 for 1, 2, 3, 4. There
  // must be at least one.
  return values[values.size() / 2];
}

// How far pictures are usually from their time, in ms, at the worst speed.
void PlayAtEverySpeed(double& ms) {
  constexpr double kSpeeds[] = {1.0 / 16, 1.0 / 8, 1.0 / 4, 1.0 / 2, 1, 2, 4, 8, 16};
  std::vector<std::unique_ptr<KnownRecording>> recordings;
  for (size_t i = 0; i < std::size(kSpeeds); ++i) {
    recordings.push_back(std::make_unique<KnownRecording>("reordered.mp4"));
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(recordings[i]->Port(), 0));
  }
  for (size_t i = 0; i < std::size(kSpeeds); ++i) {
    const int port = recordings[i]->Port();
    recordings[i]->TakeShown();
    ASSERT_TRUE(Zelvo_SpeedNormal(port));
    // Each call doubles or halves the speed, so 4 takes two calls. The speeds are powers of two,
    // which a double holds exactly, and the loops end right at them.
    for (double speed = 1; speed < kSpeeds[i]; speed *= 2) ASSERT_TRUE(Zelvo_Fast(port));
    for (double speed = 1; speed > kSpeeds[i]; speed /= 2) ASSERT_TRUE(Zelvo_Slow(port));
  }
  // The first and the last recording stand at the limits, where a further step must be refused.
  EXPECT_FALSE(Zelvo_Slow(recordings.front()->Port()));
  EXPECT_FALSE(Zelvo_Fast(recordings.back()->Port()));
  // At a sixteenth of the speed a picture of 40 ms stays for 640 ms, so this is time for three
  // changes, enough for the check below.
  std::this_thread::sleep_for(std::chrono::milliseconds(2100));
  double worst = 0;
  for (size_t i = 0; i < std::size(kSpeeds); ++i) {
    SCOPED_TRACE(kSpeeds[i]);
#if ZELVO_THREAD_SANITIZER
    if (kSpeeds[i] > 1) break;  // it leaves a processor less than a hundred of these pictures a second
#endif
    const std::vector<Shown> shown = recordings[i]->GetPlayer().TakeShown();
    if (shown.size() < 3) return;
    std::vector<double> late;
    for (const Shown& picture : shown) {
      // At half speed a picture that lies 80 ms behind the first in the recording is due after 160
      // ms.
      const double due = (picture.time - shown[0].time) / kSpeeds[i];
      late.push_back(std::chrono::duration<double, std::milli>(picture.at - shown[0].at).count() - due);
    }
    // The first picture may itself have been late, which shifts all the others alike, so the usual
    // lateness is taken off. For 0, 5, 5, 6 and 40 ms it is 5, the distances are 5, 0, 0, 1 and
    // 35, and their median is 1. A single delay doesn't count.
    const double usual = Median(late);
    for (double& by : late) by = std::abs(by - usual);
    worst = std::max(worst, Median(late));
  }
  ms = worst;
}

TEST(Controls, EverySpeedKeepsTime) {
  EXPECT_TRUE(KeepsBelow(15, PlayAtEverySpeed));
}

}  // namespace
