/*
 * Tests the calendar arithmetic on frame times, and the players that share a sync group and
 * therefore show their pictures by a common clock. The first tests compare MillisecondsBetween,
 * DayInYear and CompareSystemTime with dates from the standard library. The others run CMPManager
 * objects on a Toy stream, or ask SyncGroups directly when the exact order of judgements matters.
 * The Toy is built before the players that open it, and a player opens its file before it joins a
 * group.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <optional>
#include <random>

#include "common/MediaTypes.h"
#include "src/ManageModule/CalendarTime.h"
#include "src/ManageModule/MPManager.h"
#include "src/ManageModule/SyncGroups.h"
#include "tests/manage_module/ToyPipeline.h"
#include "tests/support/Measure.h"

namespace {

using std::chrono::milliseconds;
using std::chrono::sys_days;
using std::chrono::sys_time;

// Rounds down to the day first, so that the rest is a time of day from 0:00 to 23:59:59.999 that
// hh_mm_ss can split into fields.
_MP_SYSTEM_TIME_ Calendar(sys_time<milliseconds> time) {
  const auto day = std::chrono::floor<std::chrono::days>(time);
  const std::chrono::year_month_day date(day);
  const std::chrono::hh_mm_ss clock(time - day);
  _MP_SYSTEM_TIME_ is = {};
  is.year = static_cast<uint16_t>(static_cast<int>(date.year()));
  is.month = static_cast<uint16_t>(static_cast<unsigned>(date.month()));
  is.day = static_cast<uint16_t>(static_cast<unsigned>(date.day()));
  is.hour = static_cast<uint16_t>(clock.hours().count());
  is.minute = static_cast<uint16_t>(clock.minutes().count());
  is.second = static_cast<uint16_t>(clock.seconds().count());
  is.millisecond = static_cast<uint16_t>(clock.subseconds().count());
  return is;
}

TEST(CalendarTime, AgreesWithTheStandardCalendar) {
  const sys_days first = std::chrono::year(2000) / 1 / 1;
  std::mt19937 random(1);
  const auto any = [&](int64_t from, int64_t to) { return std::uniform_int_distribution<int64_t>(from, to)(random); };
  // The years 2000 to 2100 have 101 * 365 days and 25 leap days, which makes 36890.
  constexpr int64_t kCentury = 36890LL * 24 * 3600 * 1000;  // with 2100, which is no leap year
  for (int i = 0; i < 20000; ++i) {
    const sys_time<milliseconds> start = first + milliseconds(any(0, kCentury));
    // Years apart, or around the next midnight.
    const int64_t ms = i % 2 ? any(1000, UINT32_MAX) : any(1000, 100000000);
    EXPECT_EQ(MillisecondsBetween(Calendar(start), Calendar(start + milliseconds(ms))), ms);
    // With the later time first the result is 0, not a negative number or one that has wrapped
    // around.
    EXPECT_EQ(MillisecondsBetween(Calendar(start + milliseconds(ms)), Calendar(start)), 0u);
  }
  // Of damaged streams.
  _MP_SYSTEM_TIME_ late = Calendar(first);
  // The hour is counted as it stands: 1000 * 3600000 ms are 3600000000, which still fits into 32
  // bits.
  late.hour = 1000;
  EXPECT_EQ(MillisecondsBetween(Calendar(first), late), 3600000000u);
  EXPECT_EQ(DayInYear(2024, 12, 31), 366);
  EXPECT_EQ(DayInYear(1900, 2, 29), 0);
  EXPECT_EQ(DayInYear(2024, 13, 1), 0);
}

TEST(CalendarTime, TellsWhatToDoWithTheNextFrame) {
  const sys_days day = std::chrono::year(2023) / 12 / 31;
  // One second before midnight on New Year's Eve, so a frame 2000 ms later lies in another day,
  // month and year.
  const sys_time<milliseconds> reference = day + milliseconds(86399000);
  struct Case {
    int64_t ms;  // from the reference to the frame
    int64_t elapsed;
    float speed;
    bool reverse;
    bool more_waiting;
    FrameDue due;
  };
  // A frame is due after ms / speed: 2000 ms take 1000 at speed 2 and 4000 at speed 0.5, where
  // 3990 is already near enough for kNow. If it is 100 ms late and more frames wait, speed 1
  // rebases the clock, whereas speed 4 drops the frame (8000 / 4 = 2000, against 2100 elapsed). In
  // reverse play the signs swap: an earlier frame is the next one, and a later frame makes the
  // clock start anew.
  for (const Case& is : {
           Case{2000, 1990, 1, false, false, FrameDue::kNow}, Case{2000, 1000, 1, false, false, FrameDue::kWait},
           Case{2000, 1000, 2, false, false, FrameDue::kNow}, Case{2000, 3990, 0.5, false, false, FrameDue::kNow},
           Case{2000, 2100, 1, false, true, FrameDue::kRebase}, Case{8000, 2100, 4, false, true, FrameDue::kDrop},
           Case{8000, 2100, 4, false, false, FrameDue::kRebase}, Case{31000, 500, 1, false, false, FrameDue::kFar},
           Case{-500, 0, 1, false, false, FrameDue::kRebase}, Case{-1000, 1000, 1, true, false, FrameDue::kNow},
           Case{500, 0, 1, true, false, FrameDue::kRebase},
           Case{2000, 0, 1, true, false, FrameDue::kRebase},  // in the next year
       }) {
    EXPECT_EQ(CompareSystemTime(Calendar(reference), is.elapsed, Calendar(reference + milliseconds(is.ms)), is.speed,
                                is.reverse, is.more_waiting),
              is.due)
        << is.ms << ' ' << is.elapsed;
  }
  // Reverse play across the new year: the reference is now one second past midnight and the frame
  // lies 2000 ms before it, with none of that time elapsed.
  EXPECT_EQ(CompareSystemTime(Calendar(reference + milliseconds(2000)), 0, Calendar(reference), 1, true, false),
            FrameDue::kWait);
}

// How far the pictures of two players are usually apart.
void PlayTogether(double& ms) {
  Toy toy({.frames = 25});
  std::atomic<int> ends = 0;
  CMPManager players[2] = {{nullptr, 0}, {nullptr, 1}};
  std::mutex mutex;
  std::map<uint32_t, std::vector<int64_t>> times;  // by frame
  // Both players report here, so the lock guards the map; a frame that both have shown ends up
  // with two times.
  toy.on_display = [&](const Shown& shown) {
    std::lock_guard lock(mutex);
    times[shown.number].push_back(shown.at);
  };
  for (CMPManager& player : players) {
    ASSERT_EQ(player.Init(), MP_OK);
    ASSERT_EQ(player.OpenFile("toy"), MP_OK);
    player.SetVideoWindow(nullptr, 0, 0);
    player.RegisterPlayEndCB([](void*, void* user, int) { ++*static_cast<std::atomic<int>*>(user); }, &ends);
    ASSERT_EQ(player.SetSyncGroup(0), MP_OK);
    ASSERT_EQ(player.Play(), MP_OK);
    // The second one starts late.
    Toy::Until([] { return false; }, 70);
  }
  ASSERT_TRUE(Toy::Until([&] { return ends == 2; }));
  std::lock_guard lock(mutex);
  std::vector<int64_t> apart;
  for (const auto& [frame, at] : times) {
    // Frames up to number 5 are left out, since the second player starts late, and so are those
    // that only one player showed.
    if (frame > 5 && at.size() == 2) apart.push_back(std::abs(at[0] - at[1]));
  }
  // With ten pairs or fewer ms keeps the value that the caller gave it, as a median of so few
  // would say little.
  if (apart.size() <= 10) return;
  std::sort(apart.begin(), apart.end());
  // The median, so that a few pictures delayed by a busy machine don't decide the result: of 19
  // distances it is the tenth smallest.
  ms = static_cast<double>(apart[apart.size() / 2]);
}

TEST(PlayerGroup, ShowsPicturesOfTheSameMomentTogether) {
  EXPECT_TRUE(KeepsBelow(20, PlayTogether));
}

TEST(PlayerGroup, NobodyWaitsForAMemberThatDoesNotPlay) {
  Toy toy({.frames = 5, .interval = 40000});
  CMPManager players[2] = {{nullptr, 0}, {nullptr, 1}};
  for (CMPManager& player : players) {
    ASSERT_EQ(player.Init(), MP_OK);
    ASSERT_EQ(player.OpenFile("toy"), MP_OK);
    player.SetVideoWindow(nullptr, 0, 0);
    ASSERT_EQ(player.SetSyncGroup(1), MP_OK);
  }
  // Its pictures lie so far apart that it doesn't wait for them either.
  ASSERT_EQ(players[0].Play(), MP_OK);
  EXPECT_TRUE(Toy::Until([&] { return toy.ShownCount() == 5; }));
}

struct Member : CMPManager {
  Member() : CMPManager(nullptr, 0) {
    Init();
    OpenFile("toy");
    SetVideoWindow(nullptr, 0, 0);
    EXPECT_EQ(SetSyncGroup(2), MP_OK);
  }
  // -1 before the first picture.
  int64_t OnScreen() {
    _MP_FRAME_INFO_ frame = {};
    // Frame number 0 is valid, so the number alone can't tell whether a picture was shown;
    // time_per_frame stays 0 until then.
    return GetCurrentFrameInfo(&frame, 0) == MP_OK && frame.time_per_frame > 0 ? int64_t{frame.frame_number} : -1;
  }
};

// Shorter than the waits that these tests are about.
constexpr int kSoon = 15000;

// Stopping, closing and leaving the group must each release the other member. The pictures lie
// 29000 apart and the limit is 15000, so a player that sat out the gap would fail.
TEST(PlayerGroup, GoesOnAtOnceWhenAMemberEnds) {
  const std::function<uint32_t(Member&)> ends[] = {&Member::Stop, &Member::Close,
                                                   [](Member& member) { return member.SetSyncGroup(UINT32_MAX); }};
  for (const auto& end : ends) {
    Toy toy({.frames = 5, .interval = 29000});
    Member one;
    Member other;
    ASSERT_EQ(one.Play(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return one.OnScreen() >= 0; }));
    ASSERT_EQ(other.Play(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return other.OnScreen() >= 0; }));
    const int64_t before = other.OnScreen();
    ASSERT_EQ(end(one), MP_OK);
    EXPECT_TRUE(Toy::Until([&] { return other.OnScreen() > before; }, kSoon));
  }
}

TEST(PlayerGroup, NobodyWaitsForAMemberAtItsEnd) {
  const sys_days day = std::chrono::year(2024) / 2 / 29;
  SyncGroups groups;
  // The group knows its players just by address, so three plain variables can stand for them.
  const int early = 0, late = 0, later = 0;
  const auto judge = [&](const int* player, int ms) {
    return groups.Judge(3, player, {Calendar(day + milliseconds(ms))}, 0);
  };
  for (const int* player : {&early, &late, &later}) ASSERT_TRUE(groups.Join(3, player));
  EXPECT_EQ(judge(&early, 0), FrameDue::kNow);
  EXPECT_EQ(judge(&late, 20000), FrameDue::kWait);
  EXPECT_EQ(judge(&later, 21000), FrameDue::kWait);
  // Once the earliest member is over, the next moment is 20000. The member at 21000 is asked first
  // and must still wait, because the one at 20000 comes before it.
  groups.SetIdle(3, &early, SyncGroups::Rest::kOver);
  EXPECT_EQ(judge(&later, 21000), FrameDue::kWait);
  EXPECT_EQ(judge(&late, 20000), FrameDue::kNow);
}

TEST(PlayerGroup, NobodyWaitsForAMemberThatItsCallbackStopped) {
  Toy toy({.frames = 5, .interval = 50000});
  Member stopped;
  Member other;
  std::atomic<int> shown = 0;
  toy.on_display = [&](const Shown&) {
    // The first picture belongs to the player that is stopped here, from within its own display
    // callback, since the other one starts only when shown is 1. That picture and the five of the
    // other make the 6 awaited below.
    if (shown == 0) stopped.Stop();
    ++shown;
  };
  ASSERT_EQ(stopped.Play(), MP_OK);
  ASSERT_TRUE(Toy::Until([&] { return shown == 1; }));
  ASSERT_EQ(other.Play(), MP_OK);
  EXPECT_TRUE(Toy::Until([&] { return shown == 6; }, kSoon));
}

TEST(PlayerGroup, ReversePlayGoesOnAtNormalSpeed) {
  Toy toy({.frames = 100, .interval = 1000});
  Member member;
  ASSERT_EQ(member.Play(), MP_OK);
  ASSERT_EQ(member.SetPlayPosition(MP_POS_FRAME, {.number = 99}), MP_OK);
  ASSERT_EQ(member.BackPlay(), MP_OK);
  ASSERT_EQ(member.SetPlaySpeed(16), MP_OK);
  ASSERT_TRUE(Toy::Until([&] { return member.OnScreen() < 78; }));
  ASSERT_EQ(member.SetPlaySpeed(1), MP_OK);
  // From frame 99 to 77 are 22 s of stream, played in under 2 s at speed 16. If the clock still
  // counted from frame 99 at speed 1, the next picture would be about 20 s away, beyond kSoon;
  // going on from here, two frames take about 2 s.
  const int64_t before = member.OnScreen();
  EXPECT_TRUE(Toy::Until([&] { return member.OnScreen() + 1 < before; }, kSoon));
}

TEST(PlayerGroup, SoundHoldsNoMemberUp) {
  Toy toy({.frames = 60, .interval = 10, .has_sound = true});
  Member member;
  ASSERT_EQ(member.SetSkipType(MP_SKIP_AUDIO, 0, 1), MP_OK);
  // It asks for its own clock, and stays a member, being stopped.
  member.Stop();
  // Success shows that Stop left it in the group, because leaving without being a member gives
  // MP_E_ORDER.
  ASSERT_EQ(member.SetSyncGroup(UINT32_MAX), MP_OK);
  ASSERT_EQ(member.Play(), MP_OK);
  EXPECT_TRUE(Toy::Until([&] { return toy.ShownCount() == 60; }, kSoon));
  EXPECT_FALSE(toy.TakeHeard().empty());
}

TEST(PlayerGroup, HoldsSixteenPlayersThatComeAndGo) {
  Toy toy({});
  std::optional<CMPManager> players[17];
  int port = 0;
  for (auto& player : players) {
    player.emplace(nullptr, port);  // direct players may share a port
    player->Init();
    // Without an open file a player can't join a group yet.
    EXPECT_EQ(player->SetSyncGroup(3), MP_E_ORDER);
    player->OpenFile("toy");
  }
  EXPECT_EQ(players[0]->SetSyncGroup(4), MP_E_PARAMETER);
  for (int i = 0; i < 16; ++i) EXPECT_EQ(players[i]->SetSyncGroup(3), MP_OK);
  // Sixteen places are taken, so the seventeenth player is turned away until one is free.
  EXPECT_EQ(players[16]->SetSyncGroup(3), MP_E_NOT_SUPPORTED);
  // Moving to another group, leaving and closing each free a place.
  EXPECT_EQ(players[0]->SetSyncGroup(2), MP_OK);
  // Group 3 goes from 16 members to 15 and back each time: player 0 moves out and 16 comes in, 1
  // leaves and 0 returns, 2 closes and 1 returns. A place that wasn't freed would make the next
  // join fail.
  EXPECT_EQ(players[16]->SetSyncGroup(3), MP_OK);
  EXPECT_EQ(players[1]->SetSyncGroup(UINT32_MAX), MP_OK);
  EXPECT_EQ(players[1]->SetSyncGroup(UINT32_MAX), MP_E_ORDER);
  EXPECT_EQ(players[0]->SetSyncGroup(3), MP_OK);
  players[2]->Close();
  EXPECT_EQ(players[1]->SetSyncGroup(3), MP_OK);
}

}  // namespace
