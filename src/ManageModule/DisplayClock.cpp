#include "src/ManageModule/DisplayClock.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t kTolerance = 14;  // ms; a frame is on time within it
constexpr int64_t kLongestStep = 17000;
constexpr int64_t kStarved = 500;      // ms without a picture to show
constexpr int64_t kSoundAhead = 120;   // ms of sound that the device has in stock
constexpr int64_t kLateSound = 100;    // ms; later sound is cut
constexpr int64_t kEarlySound = 60;    // ms; earlier sound waits for the device to fall silent
constexpr int64_t kOtherClock = 3000;  // ms; sound so far from its time doesn't follow the pictures' clock

// Of live pictures.
constexpr int64_t kLate = 200;      // ms; later ones make way for newer ones
constexpr int64_t kReady = 40;      // ms; so long one may take from its arrival to the screen
constexpr int64_t kCatchUp = 2000;  // ms behind a pause, within which newer ones are waited for
constexpr int32_t kMostWork = 150;  // ms
constexpr int64_t kWorkFades = 40;  // ms, for each ms of it
constexpr int64_t kBehind = 1000;   // ms for which newer ones have kept coming
constexpr int64_t kLeap = 500;      // ms; a clock that is off by more is set at once
constexpr int64_t kGlide = 320;     // ms, within which it is set else: nobody sees that
constexpr int64_t kGone = 3000;     // ms without a picture, after which sound alone tells the camera's clock

int64_t ToMs(double value) {
  return static_cast<int64_t>(std::clamp(value, -1e15, 1e15));
}

// Counts wrap.
int32_t Distance(uint32_t from, uint32_t to) {
  return static_cast<int32_t>(to - from);
}

}  // namespace

void DisplayClock::Start(uint32_t time, int64_t now) {
  Follow(time, now);
  sound_end_ = 0;
}

void DisplayClock::Follow(uint32_t time, int64_t now) {
  restart_ = false;
  start_ = now;
  start_time_ = last_time_ = time;
}

void DisplayClock::GoOnFrom(uint32_t time, int64_t now) {
  Start(time, now);
  idle_since_ = 0;
  was_dry_ = true;  // the next one may still have to be decoded
}

bool DisplayClock::IsHeldBack(uint32_t time, const Mode& mode, int64_t now) const {
  return restart_ || now - DueAt(time, mode) > kLateSound;
}

void DisplayClock::Idle(int64_t now, bool is_dry) {
  if (idle_since_ == 0) idle_since_ = now;
  was_dry_ |= is_dry;
}

int64_t DisplayClock::DueAt(uint32_t time, const Mode& mode) const {
  const int32_t distance = Distance(start_time_, time);
  if (mode.live) return start_ + distance + mode.reserve;
  return start_ + ToMs((mode.reverse ? -distance : distance) / mode.speed);
}

DisplayClock::Turn DisplayClock::JudgePicture(const Picture& picture, const Mode& mode, int64_t now) {
  const int64_t idle_since = std::exchange(idle_since_, 0);
  const bool was_dry = std::exchange(was_dry_, false);
  if (mode.live) return JudgeLive(picture, mode, now);

  // A recording goes on where its data stopped coming. To catch up would leave pictures out.
  const bool is_starved = idle_since > 0 && now - idle_since > kStarved && sound_end_ <= now;
  const bool came_late = was_dry && now - DueAt(picture.time, mode) > kTolerance;
  const int32_t step = mode.reverse ? Distance(picture.time, last_time_) : Distance(last_time_, picture.time);
  const bool jumps = step < 0 || step > kLongestStep;
  if (restart_ || mode.reverse != reverse_ || is_starved || came_late || jumps) {
    reverse_ = mode.reverse;
    Start(picture.time, now);
    return {.show = true};
  }
  const int64_t early = DueAt(picture.time, mode) - now;
  if (early > 0) return {.wait = early};
  last_time_ = picture.time;
  return {.left_out = early < -kTolerance ? LeftOut(mode.speed, picture.waiting) : 0, .show = true};
}

// Of a recording that is late. At high speed more are left out, but never what the decoder can't make good.
uint32_t DisplayClock::LeftOut(double speed, uint32_t waiting) {
  struct Drop {
    double speed;
    uint32_t waiting;
  };
  constexpr Drop kDrops[] = {{1, 2}, {2, 3}, {4, 5}, {8, 7}, {16, 9}};
  uint32_t count = 0;
  for (const Drop& drop : kDrops) {
    if (speed < drop.speed || waiting < drop.waiting) break;
    ++count;
  }
  return count;
}

// Once for each frame.
void DisplayClock::FollowCamera(const Picture& picture, const Mode& mode, int64_t now) {
  const uint32_t time = picture.time;
  // What passed in reverse play is no delay. And a recording that is pushed goes on at an earlier place, where the
  // pictures of a camera would be late.
  const bool goes_back = mode.on_demand && Distance(start_time_, time) < -kLeap;
  if (std::exchange(reverse_, false) || goes_back) Restart(true);
  if (std::exchange(restart_, false)) {
    went_on_ = now;
    began_ = 0;
    if (std::exchange(takes_up_, false)) {
      taken_up_ = now;
      camera_.Restart();
    }
  }
  const bool is_first = !camera_.HasBegun();
  if (!is_first && time == start_time_) return;
  const int64_t arrived = std::max(picture.arrived, taken_up_);
  const bool is_behind = picture.newest - arrived > kBehind && now - picture.newest < kLeap;
  const int64_t step = camera_.Add(Distance(start_time_, time), arrived, mode.on_demand, is_behind, picture.by_keys);
  if (is_first) {
    work_ = static_cast<int32_t>(std::clamp<int64_t>(now - arrived, 0, kMostWork));
    began_ = now;
  }
  const int64_t work = std::max<int64_t>(work_ - (arrived - began_) / kWorkFades, 0);
  // As long as it is about right, the clock runs evenly.
  const int64_t soonest = camera_.Soonest();
  const int64_t least = std::max(soonest, camera_.Latest() + kReady - mode.reserve);
  const int64_t most = std::max(least, soonest + camera_.Stored() + work);
  const int64_t expected = is_first ? now : start_ + step;
  const int64_t off = std::clamp(expected, least, most) - expected;
  const bool is_set = std::abs(off) > kLeap || is_first || step >= kGlide;
  start_ = expected + (is_set ? off : off * std::max<int64_t>(step, 0) / kGlide + (off > 0) - (off < 0));
  start_time_ = time;
}

DisplayClock::Turn DisplayClock::JudgeLive(const Picture& picture, const Mode& mode, int64_t now) {
  FollowCamera(picture, mode, now);
  const int64_t due = DueAt(picture.time, mode);
  if (due > now) return {.wait = due - now};
  // What was late already when it came is shown all the same.
  const int64_t late = now - std::max(due, picture.arrived);
  if (late <= kLate) return {.show = true};
  // Of a camera only where nothing newer has come: else its view would stay late.
  const bool may_postpone = mode.on_demand || picture.newest - picture.arrived < late / 2;
  if (now - began_ < kCatchUp && camera_.Stored() > 0 && may_postpone) {
    // Nothing in store is lost to a slow beginning.
    camera_.Postpone(late);
    start_ += late;
    return {.show = true};
  }
  if (picture.waiting > 1) return {.left_out = 1};
  return !picture.is_last && now - went_on_ < kCatchUp ? Turn{.wait = 1} : Turn{.show = true};
}

DisplayClock::SoundTurn DisplayClock::JudgeSound(const Sound& sound, const Mode& mode, int64_t now) {
  const bool leads =
      sound.is_alone || (restart_ && sound.is_in_way) || (mode.live && idle_since_ > 0 && now - idle_since_ > kGone);
  if (restart_ && !leads) return {SoundTurn::kWait};
  if (mode.live && leads) {
    FollowCamera({.time = sound.time, .arrived = sound.arrived, .waiting = 0}, mode, now);
  } else if (restart_) {
    Start(sound.time, now);
  }
  int64_t due = DueAt(sound.time, mode);
  // Its stamps may run ahead of the pictures'. Then it goes by when it came, as they do.
  const bool starves_pictures = mode.live && sound.is_in_way && idle_since_ > 0;
  sound_is_ahead_ |= starves_pictures;
  if (mode.live && sound_is_ahead_ && camera_.Stored() < kLate) {
    due = std::min(due, start_ + sound.arrived - camera_.Soonest() + mode.reserve);
  }
  // Time stamps don't tell what the device has left: they have gaps, and it has a clock of its own.
  const int64_t late = now + sound.stock - due;
  // Live sound that is sent in long frames is always late by one of them. It plays as long as it doesn't pile up.
  const bool is_fresh = mode.live && sound.stock <= std::max(kLateSound, longest_sound_);
  // All that follows is as late as the first frame.
  if (late > (sound_end_ == 0 ? kTolerance : kLateSound) && late < kOtherClock && !is_fresh) {
    return {SoundTurn::kCut, static_cast<uint32_t>(late)};
  }
  const int64_t early = due - now;
  const bool follows_on = sound.stock > 0 && -late <= kEarlySound;
  const bool waits = early > (follows_on ? kSoundAhead : 0);
  const bool must_go = starves_pictures || (sound.is_in_way && (follows_on || early > kOtherClock));
  return {waits && !must_go ? SoundTurn::kWait : SoundTurn::kPlay};
}

void DisplayClock::Played(int64_t stock_before, int64_t stock, int64_t now) {
  longest_sound_ = std::max(longest_sound_, stock - stock_before);
  sound_end_ = now + stock;
}
