// Hours and days of live cameras, by a clock of their own: what comes when, what a player shows of it and how late, and
// what it has no room for.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "src/ManageModule/DisplayClock.h"
#include "src/ManageModule/LiveReserve.h"

namespace {

constexpr int64_t kMinute = 60000;  // ms
constexpr int64_t kHour = 60 * kMinute;
constexpr int64_t kDay = 24 * kHour;
constexpr int64_t kFound = 2000;  // ms, within which a view has found back

// What happens every so often to a camera, its network or the player, in ms.
struct Mishap {
  int64_t every = kMinute;
  int64_t away = 0;          // no picture comes
  int64_t held = 0;          // the network keeps them back, and then lets them go at once
  int64_t leap = 0;          // by which the camera's clock is set
  bool begins_anew = false;  // its time stamps: the splitter lets them go on from those before
  int64_t pause = 0;
  int64_t lasts = 0;  // for so long it sends as a recorder may, at these steps
  double interval = 0;
  double step = 0;
  bool returns = false;  // to its newest picture then

  int64_t Length() const { return std::max(away + held, pause) + lasts; }
};

enum class Push {
  kLive,
  kUntilFull,   // as soon as there is room
  kWhenCalled,  // a second of it whenever little is left
  kAtOnce,
};

struct Camera {
  const char* name;
  int64_t length = kHour;
  double interval = 40;  // ms, from picture to picture
  double step = 40;      // ms, from stamp to stamp
  bool is_own = false;   // the own format, with a reserve that stays
  int jitter = 60;       // ms
  uint32_t b_pictures = 0;
  uint32_t at_once = 1;         // pictures that are sent together
  uint32_t missed = 0;          // of the first of those
  int key_frames = 0;           // ms that each takes longer than others
  bool ends_with_next = false;  // a picture is known to be whole when the next one comes
  Push push = Push::kLive;
  int sound_ahead = 0;  // ms, of its time stamps; 0: no sound
  int busy = 0;         // ms by which the display thread is late, at most
  int drawing = 1;      // ms for each picture
  int first = 0;        // ms that the first picture takes to be decoded
  int kept = 0;         // ms that a relay sends first, at once
  std::optional<Mishap> mishap = {};
  int64_t delay = 400;     // ms, at most
  int64_t found = kFound;  // behind a mishap; 0: nothing may be lost by it
};

struct Picture {
  int64_t taken;
  int64_t arrived;
  uint32_t time;
};

class Network {
 public:
  explicit Network(const Camera& camera)
      : is_(camera), next_mishap_(is_.mishap ? is_.mishap->every : is_.length), held_until_(is_.kept) {}

  // In the order of display.
  Picture Next() {
    if (time_ >= static_cast<double>(next_mishap_)) {
      const Mishap& mishap = *is_.mishap;
      next_mishap_ += mishap.every;
      held_until_ = static_cast<int64_t>(time_) + mishap.held;
      recorder_until_ = static_cast<int64_t>(time_) + mishap.lasts;
      time_ += static_cast<double>(mishap.away);
      if (!mishap.begins_anew) stamp_ += static_cast<double>(mishap.away + mishap.leap);
    }
    const bool is_recorder = time_ < static_cast<double>(recorder_until_);
    if (!is_recorder && is_.mishap && is_.mishap->returns) stamp_ -= std::exchange(strayed_, 0);
    const double interval = is_recorder ? is_.mishap->interval : is_.interval;
    // B pictures are sent behind the anchor that follows them on screen.
    const bool is_b = count_ % (is_.b_pictures + 1) != 0;
    const uint32_t behind = is_b ? is_.b_pictures + 1 : is_.at_once - 1 - (count_ + is_.missed) % is_.at_once;
    const int64_t jitter = random_() % static_cast<uint32_t>(is_.jitter + 1) + (count_ % 50 == 0 ? is_.key_frames : 0);
    const double whole = time_ + behind * is_.interval + (is_.ends_with_next ? interval : 0);
    const int64_t arrived = static_cast<int64_t>(whole) + jitter;
    const int64_t earliest = is_.b_pictures ? 0 : last_arrival_;
    last_arrival_ = is_.push != Push::kLive ? 0 : std::max({arrived, earliest, held_until_});
    const Picture picture = {static_cast<int64_t>(time_), last_arrival_,
                             static_cast<uint32_t>(static_cast<int64_t>(stamp_))};
    const double step = is_recorder ? is_.mishap->step : is_.step;
    time_ += interval;
    stamp_ += step;
    strayed_ += step - interval;
    ++count_;
    return picture;
  }

 private:
  const Camera is_;
  std::mt19937 random_{1};
  double time_ = 0;
  double stamp_ = 4294000000.0;  // they wrap soon
  uint32_t count_ = 0;
  int64_t next_mishap_;
  int64_t held_until_;
  int64_t recorder_until_ = 0;
  double strayed_ = 0;  // ms by which its stamps are ahead of live ones
  int64_t last_arrival_ = 0;
};

struct View {
  double pictures = 0;
  double shown = 0;
  double uneven = 0;  // of those shown
  int refused = 0;
  int64_t delay = 0;  // the longest
  int64_t least_delay = 0;
};

// Plays sound in frames of 40 ms, one behind the other.
class Speaker {
 public:
  bool HasRoom() const { return queue_.size() < 15; }
  void Push(const Picture& frame) { queue_.push_back(frame); }

  // heard: what was played, and when; what was cut, -1.
  template <class Heard>
  void Play(DisplayClock& clock, const DisplayClock::Mode& mode, bool is_alone, int64_t now, Heard heard) {
    constexpr int64_t kFrame = 40, kDevice = 500;  // ms
    while (!queue_.empty()) {
      const Picture frame = queue_.front();
      const int64_t stock = std::max<int64_t>(played_until_ - now, 0);
      const DisplayClock::SoundTurn turn = clock.JudgeSound(
          {.time = frame.time, .arrived = frame.arrived, .stock = stock, .is_alone = is_alone, .is_in_way = !HasRoom()},
          mode, now);
      if (turn.act == DisplayClock::SoundTurn::kWait) return;
      queue_.pop_front();
      const bool plays = turn.act == DisplayClock::SoundTurn::kPlay && stock <= kDevice;
      heard(frame, plays ? now + stock : -1);
      if (!plays) continue;
      played_until_ = now + stock + kFrame;
      clock.Played(stock, stock + kFrame, now);
    }
  }

 private:
  std::deque<Picture> queue_;
  int64_t played_until_ = 0;
};

// A player with its source buffer, its decoder and six display buffers. What happens until a view has found back from a
// mishap doesn't count.
View Watch(const Camera& is) {
  constexpr size_t kScreen = 6;
  constexpr int64_t kDecoding = 5;  // ms
  constexpr uint32_t kStampsPerMs = 45;
  const size_t room = is.push == Push::kAtOnce ? SIZE_MAX : 100;  // pictures
  const Mishap mishap = is.mishap.value_or(Mishap{.every = is.length});
  const auto counts = [&](int64_t time) {
    const int64_t since = time % mishap.every;
    return since >= mishap.Length() + is.found && since < mishap.every - is.found / 2;
  };
  const auto is_paused = [&](int64_t time) { return time >= mishap.every && time % mishap.every < mishap.pause; };

  Network network(is);
  LiveReserve reserve;
  DisplayClock clock;
  Speaker speaker;
  std::deque<Picture> source, screen;
  std::optional<Picture> decoded;
  std::mt19937 random(2);
  View view;
  int64_t done = 0, look = 0, last_shown = 0, last_come = 0, last_look = 0, first = is.first;
  uint32_t called = 0;  // pictures that are still to be pushed
  Picture next = network.Next();
  for (int64_t now = 0; now < is.length + is.delay;) {
    const auto is_full = [&] { return source.size() >= room; };
    if (is.push == Push::kWhenCalled && source.size() < 2 && called == 0) called = 25;
    const auto comes = [&] {
      switch (is.push) {
        case Push::kLive:
          return true;
        case Push::kWhenCalled:
          return called > 0;
        default:
          return !is_full();
      }
    };
    for (; next.arrived <= now && next.taken < is.length && comes(); next = network.Next()) {
      if (is.push != Push::kLive) next.arrived = now;
      if (called > 0) --called;
      last_come = now;
      view.pictures += counts(next.taken);
      is.is_own ? reserve.Fix(300) : reserve.Arrived(next.time * kStampsPerMs, kStampsPerMs, now);
      if (!is_full()) {
        source.push_back(next);
      } else {
        view.refused += counts(next.taken);
      }
    }
    int64_t then = next.arrived;
    if (is_paused(now)) {
      now = std::min(std::max(then, now + 1), now + 10);
      if (!is_paused(now)) clock.Restart(last_come <= last_look);
      continue;
    }
    last_look = now;
    if (decoded && done <= now && screen.size() < kScreen) {
      screen.push_back(*decoded);
      decoded.reset();
    }
    if (!decoded && !source.empty() && speaker.HasRoom()) {
      decoded = source.front();
      source.pop_front();
      done = now + kDecoding + std::exchange(first, 0);
      if (is.sound_ahead) {
        speaker.Push({decoded->taken, decoded->arrived, decoded->time + static_cast<uint32_t>(is.sound_ahead)});
      }
    }
    if (decoded && screen.size() < kScreen) then = std::min(then, done);

    const int reorder_delay = static_cast<int>(is.b_pictures) * 40;
    const DisplayClock::Mode mode = {.live = true,
                                     .reserve = reserve.Ms(reorder_delay),
                                     .on_demand = is.push == Push::kUntilFull || is.push == Push::kWhenCalled};
    if (!screen.empty() && look <= now) {
      const Picture picture = screen.front();
      const DisplayClock::Turn turn = clock.JudgePicture({.time = picture.time,
                                                          .arrived = picture.arrived,
                                                          .waiting = static_cast<uint32_t>(screen.size()),
                                                          .newest = last_come,
                                                          .by_keys = std::max<double>(is.step, mishap.step) > 400},
                                                         mode, now);
      look = now + std::clamp<int64_t>(turn.wait, turn.show ? is.drawing : 1, 50);
      if (is.busy) look += random() % static_cast<uint32_t>(is.busy + 1);
      if (turn.wait == 0) screen.pop_front();
      if (turn.show) {
        const auto waiting = static_cast<uint32_t>(screen.size());
        reserve.Shown(waiting, kScreen - waiting);
        if (counts(picture.taken)) {
          ++view.shown;
          view.uneven += std::abs(static_cast<double>(now - last_shown) - is.interval) > 25;
          view.delay = std::max(view.delay, now - picture.taken);
          view.least_delay = std::min(view.least_delay, now - picture.taken);
        }
        last_shown = now;
      }
    }
    if (!screen.empty()) then = std::min(then, look);
    if (is.sound_ahead) {
      if (screen.empty()) clock.Idle(now, false);
      speaker.Play(clock, mode, false, now, [](const Picture&, int64_t) {});
      then = std::min(then, now + 5);
    }
    now = std::max(then, now + 1);
  }
  return view;
}

// The same of sound. Its camera shows nothing, or only its first picture.
View Listen(const Camera& is, bool has_picture) {
  const Mishap mishap = is.mishap.value_or(Mishap{.every = is.length});
  Network network(is);
  DisplayClock clock;
  const DisplayClock::Mode mode = {.live = true, .reserve = 300};
  std::deque<Picture> source;
  Speaker speaker;
  View view;
  Picture next = network.Next();
  if (has_picture) clock.JudgePicture({next.time, next.arrived, 1}, mode, next.arrived);
  for (int64_t now = 1; now < is.length; now += 5) {
    for (; next.arrived <= now; next = network.Next()) source.push_back(next);
    const int64_t since = now % mishap.every;
    if (now >= mishap.every && since < mishap.pause) {
      clock.Restart();
      continue;
    }
    for (; !source.empty() && speaker.HasRoom(); source.pop_front()) speaker.Push(source.front());
    clock.Idle(now, false);
    const bool counts = since > mishap.pause + mishap.away + 2 * kFound && since < mishap.every - 1000;
    speaker.Play(clock, mode, !has_picture, now, [&](const Picture& frame, int64_t at) {
      view.pictures += counts;
      if (!counts || at < 0) return;
      ++view.shown;
      view.delay = std::max(view.delay, at - frame.taken);
    });
  }
  return view;
}

TEST(LiveClock, ShowsEveryCameraInTimeForDays) {
  constexpr Camera kCameras[] = {
      {.name = "even", .length = kDay, .jitter = 5},
      {.name = "uneven", .length = kDay},
      {.name = "own format, even", .is_own = true, .jitter = 5},
      {.name = "clock 0.1 % fast", .length = kDay, .step = 40.04},
      {.name = "clock 1 % slow", .step = 39.6},
      {.name = "own format, clock 0.1 % fast", .length = kDay, .step = 40.04, .is_own = true},
      {.name = "own format, clock 0.1 % slow", .length = kDay, .step = 39.96, .is_own = true},
      {.name = "30 pictures a second, stamped as 25", .interval = 1000 / 30.0},
      {.name = "own format, stamped as 25", .interval = 1000 / 30.0, .is_own = true, .delay = 600},
      {.name = "20 pictures a second, stamped as 25", .interval = 50},
      {.name = "away", .mishap = Mishap{.away = 10000}},
      {.name = "begins anew", .mishap = Mishap{.away = 10000, .begins_anew = true}},
      {.name = "own format, begins anew", .is_own = true, .mishap = Mishap{.away = 10000, .begins_anew = true}},
      {.name = "set ahead by 300 ms", .mishap = Mishap{.leap = 300}},
      {.name = "set ahead by 5 s", .mishap = Mishap{.leap = 5000}},
      {.name = "own format, set ahead by an hour", .is_own = true, .mishap = Mishap{.leap = kHour}},
      {.name = "set back by 5 s", .mishap = Mishap{.leap = -5000}},
      {.name = "held up for 3 s", .mishap = Mishap{.held = 3000}},
      {.name = "the same, on a slow display", .drawing = 35, .mishap = Mishap{.held = 3000}},
      {.name = "paused for 3 s", .mishap = Mishap{.pause = 3000}},
      {.name = "own format, paused for 15 s", .is_own = true, .mishap = Mishap{.pause = 15000}},
      {.name = "B pictures", .b_pictures = 2, .delay = 450},
      {.name = "a busy machine", .busy = 30},
      {.name = "ten pictures at a time", .at_once = 10, .delay = 600},
      {.name = "key frames that take 0.6 s", .key_frames = 600, .delay = 750},
      {.name = "two seconds at a time, joined in their midst", .at_once = 50, .missed = 30, .delay = 2200},
      {.name = "key frames on a narrow line, own format", .is_own = true, .key_frames = 600, .delay = 950},
      {.name = "30 pictures a second, stamped as 25, held up for 3 s",
       .interval = 1000 / 30.0,
       .mishap = Mishap{.held = 3000}},
      {.name = "a slow beginning", .length = kMinute, .first = 1000, .kept = 300},
      {.name = "behind a relay that has kept 4 s", .length = kMinute, .kept = 4000, .found = 8000},
      {.name = "a recording", .length = 5 * kMinute, .push = Push::kUntilFull},
      {.name = "a recording, a second of it whenever the player calls",
       .length = 5 * kMinute,
       .push = Push::kWhenCalled},
      {.name = "a recording with a picture a second",
       .length = 5 * kMinute,
       .interval = 1000,
       .step = 1000,
       .push = Push::kUntilFull},
      {.name = "a recording with gaps",
       .length = 5 * kMinute,
       .push = Push::kUntilFull,
       .mishap = Mishap{.leap = kMinute}},
      {.name = "the same, whenever the player calls",
       .length = 5 * kMinute,
       .push = Push::kWhenCalled,
       .mishap = Mishap{.leap = kMinute},
       .found = 0},
      {.name = "a recording that rests for a second again and again",
       .length = 5 * kMinute,
       .push = Push::kUntilFull,
       .mishap = Mishap{.every = 2000, .away = 1000},
       .found = 0},
      {.name = "a recording, at once", .length = 5 * kMinute, .push = Push::kAtOnce},
      {.name = "the same, by a player that begins slowly",
       .length = 10000,
       .push = Push::kAtOnce,
       .first = 800,
       .delay = 1000,
       .found = 0},
      {.name = "paused, and its recorder too",
       .mishap = Mishap{.away = 5000, .leap = -5000, .pause = 5000},
       .delay = 5600,
       .found = 0},
      {.name = "behind that", .mishap = Mishap{.away = 5000, .leap = -5000, .pause = 5000}},
      {.name = "half the speed for a while", .mishap = Mishap{.lasts = 10000, .interval = 80, .step = 40}},
      {.name = "4 times the speed for a while", .mishap = Mishap{.lasts = 10000, .interval = 10, .step = 40}},
      {.name = "key frames only, at 8 times the speed", .interval = 250, .step = 2000, .jitter = 20},
      {.name = "the same for a while", .mishap = Mishap{.lasts = 10000, .interval = 250, .step = 2000}},
      {.name = "the same in a program stream",
       .ends_with_next = true,
       .mishap = Mishap{.lasts = 10000, .interval = 250, .step = 2000}},
      {.name = "key frames only, at 32 times the speed", .interval = 62.5, .step = 2000, .jitter = 20},
      {.name = "key frames only, at 32 times the speed for a while",
       .mishap = Mishap{.lasts = 10000, .interval = 62.5, .step = 2000}},
      {.name = "key frames only of short groups, at 16 times the speed for a while",
       .jitter = 20,
       .mishap = Mishap{.lasts = 10000, .interval = 30, .step = 480}},
      {.name = "backwards", .interval = 250, .step = -2000, .jitter = 20},
      {.name = "backwards for a while", .mishap = Mishap{.lasts = 10000, .interval = 250, .step = -2000}},
      {.name = "backwards for a while, and then live",
       .mishap = Mishap{.lasts = 10000, .interval = 250, .step = -2000, .returns = true}},
      {.name = "sound that is stamped 1.5 s ahead", .sound_ahead = 1500},
      {.name = "a picture a second", .interval = 1000, .step = 1000},
      {.name = "a picture a second, set ahead by 300 ms",
       .interval = 1000,
       .step = 1000,
       .mishap = Mishap{.leap = 300},
       .delay = 250},
      {.name = "all at once",
       .step = 40.4,
       .b_pictures = 2,
       .busy = 30,
       .mishap = Mishap{.away = 3000, .leap = 7000, .pause = 2000},
       .delay = 500},
  };
  for (const Camera& camera : kCameras) {
    SCOPED_TRACE(camera.name);
    const View view = Watch(camera);
    EXPECT_LT(view.delay, camera.delay);
    EXPECT_GT(view.least_delay, -camera.length / 50);
    EXPECT_GT(view.shown, 0.97 * view.pictures);
    EXPECT_LT(view.uneven, 0.05 * view.shown);
    EXPECT_EQ(view.refused, 0);
  }
}

// Of a view that was paused one old picture may still wait.
TEST(LiveClock, GoesOnWithTheNewestBehindAnOldPicture) {
  DisplayClock clock;
  const DisplayClock::Mode mode = {.live = true, .reserve = 300};
  clock.JudgePicture({.time = 1000, .arrived = 0, .waiting = 2}, mode, 300);
  EXPECT_LT(clock.JudgePicture({.time = 4000, .arrived = 200, .waiting = 1}, mode, 300).wait, 500);
}

// Of a recording that fills the buffer 3 s before it is played, and then follows when there is room.
TEST(LiveClock, PassesOverAGapOfARecordingThatHadToWait) {
  constexpr size_t kRoom = 100, kPictures = 300, kGap = 200;
  DisplayClock clock;
  std::vector<int64_t> shown;
  for (int64_t now = 3000; shown.size() < kPictures;) {
    const size_t i = shown.size();
    const DisplayClock::Turn turn =
        clock.JudgePicture({.time = static_cast<uint32_t>(i * 40 + (i < kGap ? 0 : kMinute)),
                            .arrived = i < kRoom ? 0 : shown[i - kRoom],
                            .waiting = 6,
                            .newest = shown.empty() ? 0 : shown.back()},
                           {.live = true, .reserve = 300, .on_demand = !shown.empty()}, now);
    now += turn.wait;
    if (turn.wait == 0) shown.push_back(now);
  }
  EXPECT_LT(shown.back() - shown.front(), kPictures * 40 + 500);
}

// Before it is known as one. Of a recorder's fast play only key frames alone come at such a speed, but not so many.
TEST(LiveClock, KeepsThePaceOfARecordingWithAPictureASecond) {
  constexpr uint32_t kPictures = 40;
  for (const bool by_keys : {false, true}) {  // behind others
    SCOPED_TRACE(by_keys);
    const uint32_t fetched = by_keys ? 20 : 30;  // ms
    DisplayClock clock;
    int64_t now = 0;
    for (uint32_t shown = 0; shown < kPictures;) {
      const DisplayClock::Turn turn = clock.JudgePicture(
          {.time = shown * 1000, .arrived = shown * fetched, .waiting = 6, .by_keys = by_keys}, {.live = true}, now);
      now = std::max<int64_t>(now + turn.wait, shown * fetched);
      if (turn.wait == 0) ++shown;
    }
    EXPECT_GT(now, kPictures * 1000 / 5);
  }
}

TEST(LiveClock, PlaysSoundWithoutPicturesInTimeForHours) {
  constexpr Camera kCameras[] = {
      {.name = "uneven"},
      {.name = "1 % too much", .interval = 39.6, .jitter = 20},
      {.name = "1 % too little", .interval = 40.4, .jitter = 20},
      {.name = "begins anew", .mishap = Mishap{.away = 10000, .begins_anew = true}},
      {.name = "set ahead by 2 s", .mishap = Mishap{.leap = 2000}},
      {.name = "set back by 5 s", .mishap = Mishap{.leap = -5000}},
      {.name = "paused for 2 s", .mishap = Mishap{.pause = 2000}},
  };
  for (const Camera& camera : kCameras) {
    for (const bool has_picture : {false, true}) {
      SCOPED_TRACE(std::string(camera.name) + (has_picture ? ", after a picture" : ""));
      const View view = Listen(camera, has_picture);
      EXPECT_LT(view.delay, 600);
      EXPECT_GT(view.shown, 0.97 * view.pictures);
    }
  }
}

// Of a player that is opened again.
TEST(LiveReserve, StartsAnewWithAnotherStream) {
  LiveReserve reserve;
  for (const int first : {50, 400}) {
    if (first != 50) reserve.Set(first, 15);
    reserve.Fix(300);
    reserve.Restart();
    EXPECT_EQ(reserve.Ms(), first);
  }
}

}  // namespace
