/*
 * Plays toy recordings through a CMPManager and checks which frames reach the screen, in which
 * order and at what time, through seeks, steps, pauses, reverse play, speed changes and sound.
 * Player joins the toy pipeline to the player under test; PlayFile opens, registers a callback
 * that counts ends, and plays, at half speed unless told otherwise. Pictures are shown in the
 * background, so tests wait with Toy::Until and then take the list of shown frames, which empties
 * it. Timing tests give KeepsBelow a function that writes its measurement through a reference.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <map>
#include <numeric>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "ZelvoFile.h"
#include "common/CallbackMark.h"
#include "src/ManageModule/MPManager.h"
#include "tests/manage_module/ToyPipeline.h"
#include "tests/support/Measure.h"
#include "tests/support/Position.h"

namespace {

using Numbers = std::vector<uint32_t>;

// Builds the list a test expects: From(25, 5) is 25, 26, 27, 28, 29.
Numbers From(uint32_t first, uint32_t count) {
  Numbers numbers(count);
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

// Takes the upper of the two middle values if their count is even: of 10, 20, 30, 40 it returns
// 30. An empty list makes at() throw.
int64_t Median(std::vector<int64_t> values) {
  std::sort(values.begin(), values.end());
  return values.at(values.size() / 2);
}

// A player over a toy recording.
struct Player {
  explicit Player(Recording recording = {}) : toy(recording), is(nullptr, 0) {
    is.Init();
    is.SetVideoWindow(nullptr, 0, 0);
  }
  // At half speed no frame is ever too late to be shown.
  uint32_t Slowly(uint32_t (CMPManager::*play)(), int speed = -2) {
    // Play starts at normal speed and the slower one can be set only afterwards, so only_from
    // names this thread for both calls and is emptied once the speed holds.
    toy.only_from = std::this_thread::get_id();
    const uint32_t result = (is.*play)();
    const uint32_t slowed = is.SetPlaySpeed(speed);
    toy.only_from = std::thread::id();
    // Success is zero, so the OR is MP_OK only if both calls gave it. Two failures may mix into
    // another code, so compare the result with MP_OK alone.
    return result | slowed;
  }
  // The end callback is registered before Play, or the end of a short recording could be missed.
  // If opening fails, its code is returned and nothing is played.
  uint32_t PlayFile(int speed = -2) {
    const uint32_t result = is.OpenFile("toy");
    is.RegisterPlayEndCB([](void*, void* user, int) { ++*static_cast<std::atomic<int>*>(user); }, &ends);
    is.SetVideoWindow(nullptr, 0, 0);
    return result ? result : Slowly(&CMPManager::Play, speed);
  }
  // Works the number out from the time stamp: 2000 ms at an interval of 40 is frame 50. Without a
  // picture it gives UINT32_MAX, which no comparison in these tests takes for a frame.
  uint32_t OnScreen() {
    _MP_FRAME_INFO_ frame = {};
    return is.GetCurrentFrameInfo(&frame, 0) == MP_OK ? frame.time_stamp / toy.is.interval : UINT32_MAX;
  }
  // Counts from the construction of the player, so a test that plays to the end twice waits for 2
  // the second time.
  bool Ends(int count = 1) {
    return Toy::Until([=, this] { return ends >= count; });
  }

  // The player stands below the toy and the counter and is destroyed before them, so a late
  // callback still finds both.
  Toy toy;
  std::atomic<int> ends = 0;
  CMPManager is;
};

TEST(Player, ShowsAFileOnceInOrderAndReportsItsEndOnce) {
  Player player({.frames = 30, .interval = 5});
  ASSERT_EQ(player.PlayFile(), MP_OK);
  ASSERT_TRUE(player.Ends());
  EXPECT_EQ(player.toy.TakeShownNumbers(), From(0, 30));
  EXPECT_FALSE(Toy::Until([&] { return player.ends > 1; }, 300));
  // And again after a seek back.
  EXPECT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(25)), MP_OK);
  ASSERT_TRUE(player.Ends(2));
  EXPECT_EQ(player.toy.TakeShownNumbers(), From(25, 5));
  EXPECT_EQ(player.toy.broken_references, 0);
}

TEST(Player, EndsWhenTheLastPictureWasShown) {
  // Starts at -1, so that a callback that never came for the last picture can't pass for one that
  // saw no end.
  std::atomic<int> ends_before = -1;
  Player player({.frames = 5, .interval = 5});
  player.toy.on_display = [&](const Shown& shown) {
    if (shown.number != 4) return;
    // The reading thread has nothing left to do but to report the end.
    Toy::Until([&] { return player.ends > 0; }, 200);
    // Read while frame 4 is still being displayed. An end reported in the 200 ms before would make
    // this 1.
    ends_before = player.ends.load();
  };
  ASSERT_EQ(player.PlayFile(), MP_OK);
  ASSERT_TRUE(player.Ends());
  EXPECT_EQ(ends_before, 0);
}

// The reading thread waits for room on the screen in the decoder, with the player's locks held, or outside it.
class FullQueue : public ::testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Waits, FullQueue, ::testing::Bool());

TEST_P(FullQueue, ARefusedStepBackLosesNoPicture) {
  // At 16 s a picture the second one isn't due while the test runs, so the queue behind the first
  // can fill up and stay full.
  Player player({.frames = 30, .interval = 16000, .waits_for_room = GetParam()});
  ASSERT_EQ(player.PlayFile(1), MP_OK);  // another speed may bring the second picture at once
  ASSERT_TRUE(Toy::Until([&] { return player.toy.ShownCount() > 0; }));
  Toy::Until([] { return false; }, 100);  // the queue fills
  EXPECT_EQ(player.is.FrameBackward(), MP_E_NOT_READY);
  // The refused step must not have thrown away what was queued: each step has to bring the very
  // next frame, 1 to 19, with no hole.
  for (uint32_t frame = 1; frame < 20; ++frame) {
    ASSERT_EQ(player.is.FrameForward(), MP_OK);
    ASSERT_EQ(player.OnScreen(), frame);
  }
}

// The longest call.
void CallWhilePaused(bool waits_for_room, double& ms) {
  int64_t longest = 0;
  Player player({.frames = 100, .waits_for_room = waits_for_room});
  EXPECT_EQ(player.PlayFile(), MP_OK);
  EXPECT_TRUE(Toy::Until([&] { return player.toy.ShownCount() > 2; }));
  // Keeps the longest time of the calls rather than their sum, so that one call that hangs is seen
  // and many quick ones don't add up to a failure.
  const auto at_once = [&](auto call) {
    const int64_t start = ZR_GetTickCount();
    EXPECT_EQ(call(), MP_OK);
    longest = std::max(longest, ZR_GetTickCount() - start);
  };
  at_once([&] { return player.is.Pause(); });
  // Jumps forwards, back, to the last frame, to the first and into the middle. In a pause the
  // picture has to be on screen when the call returns, as OnScreen is read without waiting.
  for (const uint32_t frame : {50u, 10u, 99u, 0u, 33u}) {
    at_once([&] { return player.is.SetPlayPosition(MP_POS_FRAME, Number(frame)); });
    EXPECT_EQ(player.OnScreen(), frame);
  }
  at_once([&] { return player.is.FrameBackward(); });
  EXPECT_EQ(player.OnScreen(), 32u);
  at_once([&] { return player.is.FrameForward(); });
  EXPECT_EQ(player.OnScreen(), 33u);
  // Reverse play and play are both started from a pause here, so the change of direction with full
  // queues is timed as well.
  at_once([&] { return player.is.BackPlay(); });
  at_once([&] { return player.is.Pause(); });
  at_once([&] { return player.is.Play(); });
  at_once([&] { return player.is.ResetBuffer(MP_BUFFER_VIDEO, 0); });
  at_once([&] { return player.is.Stop(); });
  EXPECT_EQ(player.toy.broken_references, 0);
  ms = static_cast<double>(longest);
}

TEST_P(FullQueue, APausedPlayerAnswersEveryCallAtOnce) {
  EXPECT_TRUE(KeepsBelow(200, [](double& ms) { CallWhilePaused(GetParam(), ms); }));
}

// A pause soon behind the start waits for the first picture, but not each of them.
TEST(Player, PausesAtOnceWhereNothingDecodes) {
  EXPECT_TRUE(KeepsBelow(200, [](double& ms) {
    // No picture ever decodes, so a pause that waits for one waits in vain, and five million
    // frames keep the end of the file far away. The clock starts only after the first pause, which
    // may wait.
    Player player({.frames = 5'000'000, .decodes = false});
    ASSERT_EQ(player.PlayFile(), MP_OK);
    EXPECT_EQ(player.is.Pause(), MP_OK);
    EXPECT_EQ(player.is.Resume(), MP_OK);
    const int64_t start = ZR_GetTickCount();
    EXPECT_EQ(player.is.Pause(), MP_OK);
    ms = static_cast<double>(ZR_GetTickCount() - start);
  }));
}

TEST(Player, FindsEveryFrameByNumberTimeAndRatio) {
  for (const bool numbered : {true, false}) {
    Player player({.frames = 101, .group = 12, .numbered = numbered});
    ASSERT_EQ(player.PlayFile(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return player.toy.ShownCount() > 1; }));
    ASSERT_EQ(player.is.Pause(), MP_OK);
    // With groups of 12 frames, 11 ends the first group and 12 starts the second; 0 and 100 are
    // the two ends of the recording.
    for (const uint32_t frame : {0u, 1u, 11u, 12u, 50u, 99u, 100u}) {
      EXPECT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(frame)), MP_OK);
      EXPECT_EQ(player.OnScreen(), frame) << numbered;
      // The picture of a moment is the one on screen at that moment.
      const uint32_t time = std::min(frame * 40 + 39, 4000u);
      // Asks for the last millisecond of the frame: 11 * 40 + 39 = 479 still belongs to frame 11,
      // and 480 would be frame 12. Frame 100 begins at 4000, the latest time that is accepted,
      // hence the limit.
      EXPECT_EQ(player.is.SetPlayPosition(MP_POS_TIME, Number(time)), MP_OK);
      EXPECT_EQ(player.OnScreen(), frame) << numbered;
    }
    EXPECT_EQ(player.is.SetPlayPosition(MP_POS_RATIO, Ratio(0.5f)), MP_OK);
    EXPECT_EQ(player.OnScreen(), 50u) << numbered;
    _MP_POS_INFO_ position;
    EXPECT_EQ(player.is.GetPlayPosition(MP_POS_FRAME, &position), MP_OK);
    EXPECT_EQ(position.number, 50u);
    EXPECT_EQ(player.is.GetPlayPosition(MP_POS_RATIO, &position), MP_OK);
    EXPECT_FLOAT_EQ(position.ratio, 0.5f);

    EXPECT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(101)), MP_E_PARAMETER);
    EXPECT_EQ(player.is.SetPlayPosition(MP_POS_TIME, Number(4001)), MP_E_PARAMETER);
    // NaN is neither below 0 nor above 1, so a plain range check would let it through. After these
    // refusals frame 50 must still be on screen.
    for (const float ratio : {-0.1f, 1.1f, std::nanf("")}) {
      EXPECT_EQ(player.is.SetPlayPosition(MP_POS_RATIO, Ratio(ratio)), MP_E_PARAMETER);
    }
    EXPECT_EQ(player.OnScreen(), 50u);
  }
}

TEST(Player, SeeksRoughlyWithoutAnIndex) {
  for (const bool smart : {false, true}) {
    Player player({.has_index = false, .smart = smart});
    ASSERT_EQ(player.PlayFile(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return player.toy.ShownCount() > 0; }));
    ASSERT_EQ(player.is.Pause(), MP_OK);
    EXPECT_EQ(player.is.SetPlayPosition(MP_POS_RATIO, Ratio(0.5f)), MP_OK);
    EXPECT_EQ(player.OnScreen(), 50u);
    // To the next picture that decodes.
    EXPECT_EQ(player.is.SetPlayPosition(MP_POS_TIME, Number(25 * 40)), MP_OK);
    // Frame 25 can't be decoded by itself, so without an index the picture is 30, which comes
    // after the moment asked for and not before it.
    EXPECT_EQ(player.OnScreen(), 30u);
    EXPECT_EQ(player.is.FrameBackward(), MP_E_ORDER);
  }
}

TEST(Player, FindsPicturesThatStayForSeconds) {
  for (const bool numbered : {true, false}) {
    Player player({.frames = 20, .group = 5, .interval = 2000, .numbered = numbered});
    ASSERT_EQ(player.PlayFile(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return player.toy.ShownCount() > 0; }));
    ASSERT_EQ(player.is.Pause(), MP_OK);
    for (const uint32_t frame : {0u, 4u, 5u, 17u}) {
      // Again the last moment of a picture: frame 17 lasts from 34000 to 35999 ms and has to be
      // found at 35999.
      EXPECT_EQ(player.is.SetPlayPosition(MP_POS_TIME, Number(frame * 2000 + 1999)), MP_OK);
      EXPECT_EQ(player.OnScreen(), frame) << numbered;
    }
    // The body sees 16 down to 8, as the count drops before it runs. With groups of 5 the steps
    // cross into earlier groups at 14 and at 9.
    for (uint32_t frame = 17; frame-- > 8;) {
      EXPECT_EQ(player.is.FrameBackward(), MP_OK);
      EXPECT_EQ(player.OnScreen(), frame) << numbered;
    }
  }
}

TEST(Player, StepsToEachFrameInBothDirections) {
  for (const bool numbered : {true, false}) {
    Player player({.frames = 40, .group = 7, .numbered = numbered});
    ASSERT_EQ(player.PlayFile(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return player.toy.ShownCount() > 0; }));
    ASSERT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(5)), MP_OK);
    ASSERT_EQ(player.is.FrameForward(), MP_OK);
    // Read from the screen, since play may have gone on between the seek to 5 and the step that
    // stops it.
    const uint32_t start = player.OnScreen();
    for (uint32_t i = 1; i <= 20; ++i) {
      ASSERT_EQ(player.is.FrameForward(), MP_OK);
      ASSERT_EQ(player.OnScreen(), start + i);
    }
    for (uint32_t i = 20; i-- > 0;) {
      ASSERT_EQ(player.is.FrameBackward(), MP_OK);
      ASSERT_EQ(player.OnScreen(), start + i);
    }
    ASSERT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(0)), MP_OK);
    EXPECT_EQ(player.is.FrameBackward(), MP_E_NOT_READY);
    ASSERT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(39)), MP_OK);
    // There is nothing after frame 39, so the step is refused and the picture stays. The same
    // holds for a step back from frame 0.
    EXPECT_EQ(player.is.FrameForward(), MP_E_NOT_READY);
    EXPECT_EQ(player.OnScreen(), 39u);
  }
}

TEST(Player, StepsBackOverMissingPictures) {
  for (const bool numbered : {true, false}) {
    Player player({.frames = 40, .numbered = numbered, .gap = 50});
    ASSERT_EQ(player.PlayFile(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return player.toy.ShownCount() > 0; }));
    ASSERT_EQ(player.is.Pause(), MP_OK);
    ASSERT_EQ(player.is.SetPlayPosition(MP_POS_TIME, Number(71 * 40)), MP_OK);
    // Fifty pictures, 20 to 69, are missing. From 71 the steps go to 70, then over the whole gap
    // to 19, and on to 18.
    for (const uint32_t number : {70u, 19u, 18u}) {
      EXPECT_EQ(player.is.FrameBackward(), MP_OK);
      EXPECT_EQ(player.OnScreen(), number) << numbered;
    }
  }
}

TEST(Player, PlaysBackwardsWithoutShowingAFrameTwice) {
  Player player({.frames = 60, .interval = 5});
  ASSERT_EQ(player.PlayFile(), MP_OK);
  ASSERT_EQ(player.is.Pause(), MP_OK);
  ASSERT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(34)), MP_OK);
  player.toy.TakeShown();
  ASSERT_EQ(player.Slowly(&CMPManager::BackPlay), MP_OK);
  ASSERT_TRUE(player.Ends());
  Numbers back = player.toy.TakeShownNumbers();
  std::reverse(back.begin(), back.end());
  // Frame 34 was on screen already and must not come again, so reverse play shows 33 down to 0,
  // which is 34 pictures.
  EXPECT_EQ(back, From(0, 34));
  // Forwards again, from there.
  ASSERT_EQ(player.Slowly(&CMPManager::Play), MP_OK);
  ASSERT_TRUE(player.Ends(2));
  EXPECT_EQ(player.toy.TakeShownNumbers(), From(0, 60));
}

TEST(Player, StepsWithinReversePlay) {
  Player player({.frames = 60, .interval = 10});
  ASSERT_EQ(player.PlayFile(), MP_OK);
  ASSERT_EQ(player.is.Pause(), MP_OK);
  ASSERT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(34)), MP_OK);
  // The steps need pictures that play has left over.
  ASSERT_EQ(player.Slowly(&CMPManager::BackPlay, -16), MP_OK);
  ASSERT_TRUE(Toy::Until([&] { return player.OnScreen() < 33; }));
  ASSERT_EQ(player.is.FrameForward(), MP_OK);
  const uint32_t start = player.OnScreen();
  // In reverse play a step forward follows the direction of play, so the number falls: from 30 it
  // goes to 29. FrameBackward below raises it again, back to start.
  for (uint32_t i = 1; i < 15; ++i) {
    ASSERT_EQ(player.is.FrameForward(), MP_OK);
    ASSERT_EQ(player.OnScreen(), start - i);
  }
  for (uint32_t i = 14; i-- > 0;) {
    ASSERT_EQ(player.is.FrameBackward(), MP_OK);
    ASSERT_EQ(player.OnScreen(), start - i);
  }
  player.toy.TakeShown();
  ASSERT_EQ(player.Slowly(&CMPManager::BackPlay), MP_OK);
  ASSERT_TRUE(player.Ends());
  Numbers back = player.toy.TakeShownNumbers();
  std::reverse(back.begin(), back.end());
  // The steps ended on start itself, so reverse play goes on with start - 1 and shows that many
  // pictures down to 0.
  EXPECT_EQ(back, From(0, start));
}

TEST(Player, ShowsEachFrameAtItsTime) {
  // A positive speed multiplies and a negative one divides: -4 is a quarter. The intervals keep
  // the pictures 25, 40 and 20 ms apart on screen, as in 10 / 0.25 = 40.
  struct Case {
    int speed;
    double factor;
    uint32_t interval;
  };
  for (const Case& is : {Case{1, 1, 25}, Case{-4, 0.25, 10}, Case{4, 4, 80}}) {
    const auto lateness = [&](double& ms) {
      Player player({.frames = 24, .interval = is.interval});
      EXPECT_EQ(player.PlayFile(is.speed), MP_OK);
      EXPECT_TRUE(player.Ends());
      std::vector<Shown> shown = player.toy.TakeShown();
      // With too few pictures there is no fair median, so ms stays as the caller left it.
      if (shown.size() < 15) return;
      // The first ones came at normal speed.
      shown.erase(shown.begin(), shown.begin() + 3);
      std::vector<double> late;
      for (const Shown& frame : shown) {
        // Counted from the first picture that was kept: at speed 4, a frame stamped 160 ms later
        // is due 160 / 4 = 40 ms later. Taking the middle value at the end lets a single stall
        // pass.
        const double due = (frame.time_stamp - shown[0].time_stamp) / is.factor;
        late.push_back(std::abs(static_cast<double>(frame.at - shown[0].at) - due));
      }
      std::sort(late.begin(), late.end());
      ms = late[late.size() / 2];
    };
    EXPECT_TRUE(KeepsBelow(10, lateness)) << is.speed;
  }
}

TEST(Player, ASpeedThatEndsAPauseGoesOnWhereItStopped) {
  Player player({.frames = 30, .interval = 10});
  ASSERT_EQ(player.PlayFile(), MP_OK);
  ASSERT_TRUE(Toy::Until([&] { return player.toy.ShownCount() > 2; }));
  ASSERT_EQ(player.is.Pause(), MP_OK);
  // Longer than all the rest takes.
  Toy::Until([] { return false; }, 700);
  // A frame of 10 ms takes 20 at half speed. From frame 3 to 29 there are 26 steps, and one is
  // left out because the next picture may be due at once: 25 * 20 = 500 ms. The signed type keeps
  // 28 - 29 from wrapping round.
  const int64_t rest = (28 - int64_t{player.OnScreen()}) * 20;
  const int64_t start = ZR_GetTickCount();
  ASSERT_EQ(player.is.SetPlaySpeed(-2), MP_OK);
  ASSERT_TRUE(Toy::Until([&] { return player.OnScreen() == 29; }));
  // Had the player's clock run on through the pause, the remaining pictures would all be late and
  // frame 29 would be there almost at once.
  EXPECT_GE(ZR_GetTickCount() - start, rest);
}

// How far the time from picture to picture usually is from the right one. told: a frame's time, in ms.
void PlayByTicks(uint32_t told, int64_t right, double& ms) {
  Player player({.frames = 40, .interval = 40});
  // Has to come before Play, which is after that refused with MP_E_ORDER.
  ASSERT_EQ(player.is.SetDisplayMode(0), MP_OK);
  ASSERT_EQ(player.is.OpenFile("toy"), MP_OK);
  player.is.SetVideoWindow(nullptr, 0, 0);
  ASSERT_EQ(player.is.Play(), MP_OK);
  ASSERT_EQ(player.is.SetPlaySpeed(4), MP_OK);
  ASSERT_EQ(player.is.SetTimePerFrame(told), MP_OK);
  ASSERT_TRUE(Toy::Until([&] { return player.toy.ShownCount() == 40; }));
  const std::vector<Shown> shown = player.toy.TakeShown();
  std::vector<int64_t> apart;
  // Leaves out the first pictures, which may have been shown before the speed and the time per
  // frame were set, and the last few.
  for (size_t i = 5; i < 35; ++i) apart.push_back(shown[i + 1].at - shown[i].at);
  ms = std::abs(static_cast<double>(Median(apart) - right));
  ASSERT_EQ(player.is.Pause(), MP_OK);
  EXPECT_TRUE(Toy::Until([&] { return player.toy.refreshes > 0; }));
}

TEST(Player, ShowsAFrameATickWhenItsTimesDoNotCount) {
  // At speed 4, 80 ms a frame make 80 / 4 = 20 ms, where the time stamps would give 40 / 4 = 10.
  // In the second case a frame takes 8 / 4 = 2 ms and each picture, 40 ms long, covers five: 10
  // ms.
  EXPECT_TRUE(KeepsBelow(5, [](double& ms) { PlayByTicks(80, 20, ms); }));
  // There is a picture for every fifth frame only.
  EXPECT_TRUE(KeepsBelow(5, [](double& ms) { PlayByTicks(8, 10, ms); }));
}

TEST(Player, RefusesWhatItsStateDoesNotAllow) {
  Player player;
  int speed = 0;
  uint32_t value = 0;
  _MP_FRAME_INFO_ frame = {};
  // Used before opening, after opening, after a refused Stop and after Close, so that these four
  // states have to refuse the same calls with the same code.
  const auto refuses_outside_play = [&] {
    EXPECT_EQ(player.is.Pause(), MP_E_ORDER);
    EXPECT_EQ(player.is.Resume(), MP_E_ORDER);
    EXPECT_EQ(player.is.SetPlaySpeed(2), MP_E_ORDER);
    EXPECT_EQ(player.is.FrameForward(), MP_E_ORDER);
    EXPECT_EQ(player.is.BackPlay(), MP_E_ORDER);
    EXPECT_EQ(player.is.SetPlayPosition(MP_POS_TIME, Number(0)), MP_E_ORDER);
    EXPECT_EQ(player.is.GetCurrentFrameInfo(&frame, 0), MP_E_ORDER);
  };
  refuses_outside_play();
  // A missing file gives another code than a wrong order: Play might be called here, but there is
  // nothing to play.
  EXPECT_EQ(player.is.Play(), MP_E_NOT_READY);
  EXPECT_EQ(player.is.Stop(), MP_E_ORDER);
  ASSERT_EQ(player.is.OpenFile("toy"), MP_OK);
  refuses_outside_play();
  EXPECT_EQ(player.is.SetBufferValue(MP_BUFFER_VIDEO, 10, 0), MP_OK);
  EXPECT_EQ(player.is.SetTimerType(2), MP_E_ORDER);
  // Stopped before it played: it starts from the beginning all the same.
  EXPECT_EQ(player.is.Stop(), MP_E_ORDER);
  refuses_outside_play();
  player.is.SetVideoWindow(nullptr, 0, 0);
  ASSERT_EQ(player.is.Play(), MP_OK);
  EXPECT_EQ(player.is.Play(), MP_OK);
  EXPECT_EQ(player.is.SetBufferValue(MP_BUFFER_VIDEO, 10, 0), MP_E_ORDER);
  EXPECT_EQ(player.is.SetDisplayMode(0), MP_E_ORDER);
  // Only a stream can wait for its source, so the value isn't supported for a file.
  EXPECT_EQ(player.is.GetBufferValue(MP_BUFFER_SOURCE_WAITING, &value, 0), MP_E_NOT_SUPPORTED);
  ASSERT_EQ(player.is.Pause(), MP_OK);
  // Refused, though it ends the pause.
  EXPECT_EQ(player.is.SetPlaySpeed(3), MP_E_PARAMETER);
  EXPECT_EQ(player.is.Pause(), MP_OK);
  EXPECT_EQ(player.is.SetPlaySpeed(-16), MP_OK);
  EXPECT_EQ(player.is.GetPlaySpeed(&speed), MP_OK);
  EXPECT_EQ(speed, -16);
  EXPECT_EQ(player.is.Close(), MP_OK);
  refuses_outside_play();
}

TEST(Player, ACallbackMayCallThePlayer) {
  Player player({.frames = 60, .interval = 5});
  std::atomic<int> calls = 0;
  player.toy.on_display = [&](const Shown& shown) {
    // Round and round between two frames.
    if (shown.number != 20) return;
    // Play shows 0 to 20 and then, after each seek, 10 to 20 again. Frame 10 thus comes once at
    // first and once for each of three seeks, four times in all, and 21 never.
    EXPECT_EQ(player.is.SetPlayPosition(MP_POS_FRAME, Number(10)), MP_OK);
    if (++calls == 3) {
      // From within a display callback Close and OpenFile are refused, while a seek and Stop work.
      // After Stop, Play is refused too until the callback has returned.
      EXPECT_EQ(player.is.Close(), MP_E_ORDER);
      EXPECT_EQ(player.is.OpenFile("toy"), MP_E_ORDER);
      EXPECT_EQ(player.is.Stop(), MP_OK);
      EXPECT_EQ(player.is.Play(), MP_E_ORDER);
      // Goes from 3 to 4 only after the last call here, so the test below doesn't go on while the
      // callback is still at work.
      ++calls;
    }
  };
  ASSERT_EQ(player.PlayFile(), MP_OK);
  ASSERT_TRUE(Toy::Until([&] { return calls > 3; }));
  // Without this, frame 20 would seek back again in the replay and the sixty frames would never
  // come out in order.
  player.toy.on_display = nullptr;
  const Numbers shown = player.toy.TakeShownNumbers();
  EXPECT_EQ(std::count(shown.begin(), shown.end(), 10), 4);
  EXPECT_EQ(std::count(shown.begin(), shown.end(), 21), 0);
  EXPECT_EQ(player.Slowly(&CMPManager::Play), MP_OK);
  ASSERT_TRUE(player.Ends());
  EXPECT_EQ(player.toy.TakeShownNumbers(), From(0, 60));
}

TEST(Player, TheEndCallbackMayStopOrStartAgain) {
  Player player({.frames = 10, .interval = 5});
  struct Loop {
    CMPManager* player;
    std::atomic<int> rounds = 0;
  } loop = {&player.is};
  ASSERT_EQ(player.is.OpenFile("toy"), MP_OK);
  player.is.SetVideoWindow(nullptr, 0, 0);
  player.is.RegisterPlayEndCB(
      [](void*, void* user, int) {
        // Held for the whole callback, as the calls into the player below are made from within it.
        CallbackMark mark(CallbackKind::kOther);
        Loop& is = *static_cast<Loop*>(user);
        if (++is.rounds < 3) {
          EXPECT_EQ(is.player->SetPlayPosition(MP_POS_FRAME, Number(0)), MP_OK);
        } else {
          EXPECT_EQ(is.player->Stop(), MP_OK);
        }
      },
      &loop);
  ASSERT_EQ(player.Slowly(&CMPManager::Play), MP_OK);
  ASSERT_TRUE(Toy::Until([&] { return loop.rounds == 3; }));
  EXPECT_EQ(player.is.Close(), MP_OK);
  // Two seeks to the start and then a stop make three rounds of 10 frames.
  EXPECT_EQ(player.toy.ShownCount(), 30u);
}

// How far sound and pictures are usually apart.
void PlayWithSound(bool in_group, double& ms) {
  Player player({.frames = 30, .interval = 50, .has_sound = true});
  EXPECT_EQ(player.is.OpenFile("toy"), MP_OK);
  // Sound has to be asked for, or the toy would hear nothing and there would be nothing to
  // compare.
  EXPECT_EQ(player.is.SetSkipType(MP_SKIP_AUDIO, 0, 1), MP_OK);
  player.is.RegisterPlayEndCB([](void*, void* user, int) { ++*static_cast<std::atomic<int>*>(user); }, &player.ends);
  player.is.SetVideoWindow(nullptr, 0, 0);
  if (in_group) {
    EXPECT_EQ(player.is.SetSyncGroup(0), MP_OK);
  }
  EXPECT_EQ(player.is.Play(), MP_OK);
  // The device plays on what it has.
  EXPECT_TRUE(Toy::Until([&] { return player.toy.ShownCount() >= 5; }));
  EXPECT_EQ(player.is.Pause(), MP_OK);
  Toy::Until([] { return false; }, 500);
  // Throws away what was heard up to here, including what the device still played during the
  // pause; it would not match the time of any picture.
  player.toy.TakeHeard();
  EXPECT_EQ(player.is.Resume(), MP_OK);
  EXPECT_TRUE(player.Ends());
  std::map<uint32_t, int64_t> shown;
  for (const Shown& picture : player.toy.TakeShown()) shown[picture.number] = picture.at;
  std::vector<int64_t> apart;
  // Pairs a sound with the picture of the same number and skips it if that picture wasn't shown.
  // With fewer than ten pairs ms is left alone, as a median of so few says little.
  for (const Shown& sound : player.toy.TakeHeard()) {
    const auto picture = shown.find(sound.number);
    if (picture != shown.end()) apart.push_back(std::abs(sound.at - picture->second));
  }
  // What is late is left out.
  if (apart.size() >= 10) ms = static_cast<double>(Median(apart));
}

TEST(Player, SoundStaysWithThePictures) {
  // After a stall it may stay that far behind.
  for (const bool in_group : {false, true}) {
    // The limit of 100 ms is the length of two pictures, and it holds for the middle value, with
    // and without a sync group.
    EXPECT_TRUE(KeepsBelow(100, [=](double& ms) { PlayWithSound(in_group, ms); })) << in_group;
  }
}

}  // namespace
