/*
 * Plays three simulated monitors against SyncGroups, one ms at a time, and checks that the one
 * whose recording has a gap doesn't show what follows it before the others get there. Monitors
 * owns the groups, the players and the clock. Its operator's calls change a player and, except for
 * a single step, request a restart of the group. Pass then moves the clock, and each player in
 * turn reports itself idle or asks Judge whether its next picture is due. Players join and are
 * placed before any time passes.
 */
#include "src/ManageModule/SyncGroups.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

namespace {

// ms counts from midnight of one fixed day, so 70000 becomes 00:01:10.000. It must not be
// negative, which IsAtEnd keeps from getting here.
_MP_SYSTEM_TIME_ At(int64_t ms) {
  _MP_SYSTEM_TIME_ time = {};
  time.year = 2024;
  time.month = 2;
  time.day = 29;
  time.hour = static_cast<uint16_t>(ms / 3600000);
  time.minute = static_cast<uint16_t>(ms / 60000 % 60);
  time.second = static_cast<uint16_t>(ms / 1000 % 60);
  time.millisecond = static_cast<uint16_t>(ms % 1000);
  return time;
}

// Three players of a group, and an operator who does to one after the other what he does. The first camera recorded
// nothing from kStill to kMoves. All times are in ms.
class Monitors {
 public:
  static constexpr int64_t kStill = 10000, kMoves = 70000, kEnd = 100000;

  explicit Monitors(int64_t start) {
    for (size_t i = 0; i < 3; ++i) {
      groups_.Join(0, &players_[i]);
      MoveTo(i, start);
    }
    Pass(3000);
  }

  void Pass(int64_t ms) {
    for (const int64_t end = now_ + ms; now_ < end; ++now_) {
      for (size_t i = 0; i < 3; ++i) {
        // Each player looks every 4 ms, and no two in the same ms.
        if (now_ % 4 == static_cast<int64_t>(i)) Look(i);
      }
    }
  }
  void EachInTurn(const std::function<void(size_t player)>& act) {
    for (size_t i = 0; i < 3; ++i) {
      act(i);
      Pass(20);
    }
  }

  void Pause(size_t i, bool on) {
    players_[i].is_paused = on;
    groups_.RequestRestart(0, &players_[i], false);
  }
  void Play(size_t i, float speed, bool reverse = false) {
    Player& player = players_[i];
    // next is already one picture of 40 ms past the one shown: with 9000 on screen it is 9040, and
    // turning round makes it 8960.
    if (reverse != player.reverse) player.next += reverse ? -80 : 80;  // the one on screen doesn't come again
    player.speed = speed;
    player.reverse = reverse;
    Pause(i, false);
  }
  void Step(size_t i) {
    players_[i].is_paused = true;
    players_[i].next += 40;
  }
  // It takes a while until a seek has found its picture.
  void Seek(size_t i, int64_t to) {
    // Until the seek ends Look returns at once, so the group hears nothing from this player while
    // the others go on for 400 ms.
    players_[i].is_seeking = true;
    Pass(400);
    players_[i].is_seeking = false;
    MoveTo(i, to);
  }
  void MoveTo(size_t i, int64_t to) {
    players_[i].next = to;
    players_[i].shown = -1;
    groups_.RequestRestart(0, &players_[i], true);
  }

  int64_t OnScreen(size_t i) const { return players_[i].shown; }
  // Pictures of the first camera that came on screen before older ones of another.
  int TooEarly() const { return too_early_; }

 private:
  struct Player {
    int64_t next = 0;
    int64_t shown = -1;
    float speed = 1;
    bool reverse = false;
    bool is_paused = false;
    bool is_seeking = false;
  };

  int64_t NextOf(size_t i) const {
    const Player& player = players_[i];
    // Only the first camera has the gap, and both of its edges have a picture: from 10040 forward
    // the next is 70000, from 69960 backward it is 10000.
    const bool has_none = i == 0 && player.next > kStill && player.next < kMoves;
    return !has_none ? player.next : player.reverse ? kStill : kMoves;
  }
  bool IsAtEnd(size_t i) const { return NextOf(i) < 0 || NextOf(i) > kEnd; }

  void Look(size_t i) {
    Player& player = players_[i];
    if (player.is_seeking) return;
    if (IsAtEnd(i)) return groups_.SetIdle(0, &player, SyncGroups::Rest::kOver);
    if (player.is_paused) return groups_.SetIdle(0, &player, SyncGroups::Rest::kPaused);
    const int64_t next = NextOf(i);
    // Nothing has changed when it isn't due, so the same picture is judged again 4 ms later.
    if (groups_.Judge(0, &player, {At(next), player.speed, player.reverse}, now_) != FrameDue::kNow) return;
    for (const size_t other : {1, 2}) {
      constexpr int64_t kUnseen = 100;
      const int64_t ahead = player.reverse ? NextOf(other) - next : next - NextOf(other);
      const bool plays = !players_[other].is_paused && !players_[other].is_seeking && !IsAtEnd(other);
      // Counted for each other player that plays, in the direction of play: 70000 shown while
      // another is at 12000 is 58000 ahead, against 100 allowed at speed 1 and 400 at speed 4.
      too_early_ += i == 0 && plays && static_cast<float>(ahead) > kUnseen * player.speed;
    }
    player.shown = next;
    player.next = next + (player.reverse ? -40 : 40);
  }

  SyncGroups groups_;
  Player players_[3];
  int64_t now_ = 1000000;
  int too_early_ = 0;
};

TEST(SyncGroups, ACameraWithoutPicturesWaitsForItsNext) {
  struct Case {
    const char* act;
    std::function<void(Monitors&)> does;
    int64_t from;  // the others go on there
    int64_t pace = 1;
    // After the 3000 ms of the constructor the others are at about kWithin, inside the gap.
    int64_t start = Monitors::kStill - 1000;
  };
  constexpr int64_t kWithin = Monitors::kStill + 2000;
  const Case cases[] = {
      {"nothing", [](Monitors&) {}, kWithin},
      {"pause and go on",
       [](Monitors& all) {
         all.EachInTurn([&](size_t i) { all.Pause(i, true); });
         // Longer than the 58000 ms that the gap still lasts at kWithin, so time spent paused must
         // not count.
         all.Pass(90000);
         all.EachInTurn([&](size_t i) { all.Pause(i, false); });
       },
       kWithin},
      {"pause the others first",
       [](Monitors& all) {
         for (const size_t i : {2, 1, 0}) all.Pause(i, true), all.Pass(20);
         all.EachInTurn([&](size_t i) { all.Pause(i, false); });
       },
       kWithin},
      {"another speed", [](Monitors& all) { all.EachInTurn([&](size_t i) { all.Play(i, 4); }); }, kWithin, 4},
      {"step one, and play",
       [](Monitors& all) {
         all.Step(1);
         all.Pass(500);
         all.EachInTurn([&](size_t i) { all.Play(i, 1); });
       },
       kWithin},
      {"seek", [](Monitors& all) { all.EachInTurn([&](size_t i) { all.Seek(i, 40000); }); }, 40000},
      {"push another place", [](Monitors& all) { all.EachInTurn([&](size_t i) { all.MoveTo(i, 30000); }); }, 30000},
      {"go back", [](Monitors& all) { all.EachInTurn([&](size_t i) { all.MoveTo(i, 2000); }); }, 2000},
      {"see what came before it moved", [](Monitors& all) { all.EachInTurn([&](size_t i) { all.MoveTo(i, 40000); }); },
       40000, 1, Monitors::kMoves - 2500},
      {"seek what came before it moved", [](Monitors& all) { all.EachInTurn([&](size_t i) { all.Seek(i, 40000); }); },
       40000, 1, Monitors::kMoves - 4500},
      {"seek it in a pause",
       [](Monitors& all) {
         all.EachInTurn([&](size_t i) { all.Pause(i, true); });
         all.EachInTurn([&](size_t i) { all.Seek(i, 40000); });
         all.EachInTurn([&](size_t i) { all.Pause(i, false); });
       },
       40000, 1, Monitors::kMoves - 2500},
      {"reverse play", [](Monitors& all) { all.EachInTurn([&](size_t i) { all.Play(i, 1, true); }); }, kWithin, -1},
  };
  for (const Case& is : cases) {
    SCOPED_TRACE(is.act);
    Monitors all(is.start);
    is.does(all);
    all.Pass(1000);
    // At speed 4 that is 12000 + 4000 = 16000, give or take 2400.
    for (const size_t other : {1, 2})
      EXPECT_NEAR(all.OnScreen(other), is.from + is.pace * 1000, 600 * std::abs(is.pace));
    EXPECT_EQ(all.TooEarly(), 0);
    EXPECT_LT(all.OnScreen(0), Monitors::kMoves);
  }
}

TEST(SyncGroups, WhoGoesOnWhereItWasWaitsForNobody) {
  Monitors all(0);
  const int64_t before = all.OnScreen(1);
  all.Pause(2, true);
  // Three pictures of 40 ms fit in 120 ms, and two have to come.
  all.Pass(120);
  EXPECT_GE(all.OnScreen(1), before + 80);
}

}  // namespace
