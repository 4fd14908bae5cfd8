// Applications that push cameras and recordings into a player with a small buffer, by a clock of their own.
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <iterator>
#include <random>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "src/ManageModule/StreamOrigin.h"

namespace {

constexpr size_t kPerMs = 125;       // bytes
constexpr int64_t kLength = 60000;   // ms
constexpr int64_t kSettled = 10000;  // ms, after which a recording is known

// In ms since the first push.
struct Span {
  // Both ends default to kLength, which no test's clock reaches, so a span left out is empty and
  // Has stays false. The end itself lies outside: {8000, 18000} covers 8000 to 17999.
  int64_t from = kLength;
  int64_t until = kLength;
  bool Has(int64_t now) const { return now >= from && now < until; }
};

struct Situation {
  const char* name;
  Span stopped = {}, paused = {};
  Span held_up = {};  // by a callback
  Span away = {};     // the camera
  int64_t batch = 1;  // ms that come at once
  size_t buffer = 400000;
};

// What a player does with a live stream, as far as it matters here.
class Player {
 public:
  explicit Player(size_t capacity) : capacity_(capacity) {}

  // The origin learns of the piece whether it was taken or not, and with plays_ as the last Play
  // left it, so Play has to run first in a ms.
  bool Push(std::span<const uint8_t> piece, int64_t now) {
    const bool is_refused = waiting_ + piece.size() > capacity_;
    if (!is_refused) {
      pieces_.push_back({piece.size(), now});
      waiting_ += piece.size();
    }
    origin.Pushed({piece, kPusher, is_refused, plays_}, now);
    // Kept until Play empties the buffer for it: a paused camera view has refused a piece or is
    // more than half full, with 400000 bytes above 200000. For a recording the mark isn't set, and
    // what waits stays.
    is_flooded_ |= is_paused_ && !origin.IsRecording() && (is_refused || waiting_ > capacity_ / 2);
    return !is_refused;
  }

  // For a ms. A camera is shown 300 ms late. It is caught up with, at once or nearly so where the view stood still.
  void Play(const Situation& is, int64_t now) {
    is_paused_ = is.paused.Has(now);
    plays_ = !is_paused_ && !is.stopped.Has(now);
    const bool is_recording = origin.IsRecording();
    // Here everything that waits is read at once. The exchange stands last, so the flag is cleared
    // only when neither of the other conditions holds; else it stays set for the next ms.
    if (now == is.held_up.until || (now == is.paused.until && !is_recording) || std::exchange(is_flooded_, false)) {
      return Read(waiting_);
    }
    if (!plays_) stood_until_ = now;
    if (!plays_ || is.held_up.Has(now)) return;
    const bool is_old = waiting_ > 0 && pieces_.front().arrived <= stood_until_;
    // Bytes for this ms: 125 for a recording, which is its own pace; 375 / 2 = 187 for a camera,
    // one and a half times its pace; 5000 / 2 = 2500, twenty times, if the front piece came before
    // the view went on.
    for (size_t most = is_recording ? kPerMs : (is_old ? 40 : 3) * kPerMs / 2; most > 0 && waiting_ > 0;) {
      if (!is_recording && pieces_.front().arrived > now - 300) break;
      const size_t size = std::min(most, pieces_.front().size);
      Read(size);
      most -= size;
    }
  }

  size_t Waiting() const { return waiting_; }
  size_t Ask(std::thread::id by, int64_t now) {
    if (plays_) origin.Asked(static_cast<uint32_t>(waiting_), last_read_, by, now);
    return waiting_;
  }

  // kOther is default-constructed and so the id of no thread, which makes it differ from kPusher.
  static inline const std::thread::id kPusher = std::this_thread::get_id(), kOther;
  StreamOrigin origin;

 private:
  struct Piece {
    size_t size;
    int64_t arrived;
  };

  // size may not exceed waiting_, else waiting_ wraps and the loop runs out of pieces. A piece
  // read in part keeps its arrival time and stays in front with what is left.
  void Read(size_t size) {
    for (waiting_ -= size; size > 0;) {
      Piece& piece = pieces_.front();
      last_read_ = piece.arrived;
      const size_t read = std::min(size, piece.size);
      piece.size -= read;
      size -= read;
      if (piece.size == 0) pieces_.pop_front();
    }
  }

  const size_t capacity_;
  bool plays_ = false;
  bool is_paused_ = false;
  bool is_flooded_ = false;
  int64_t stood_until_ = -1;
  std::deque<Piece> pieces_;
  size_t waiting_ = 0;
  int64_t last_read_ = 0;  // when that came
};

const std::vector<uint8_t>& Bytes() {
  static const std::vector<uint8_t> bytes = [] {
    // A fixed seed gives the same bytes in each run, and random ones keep two stretches from being
    // alike by chance. A minute at kPerMs takes 7500000 of the 16777216.
    std::mt19937 random(1);
    std::vector<uint8_t> all(16 << 20);
    std::ranges::generate(all, [&] { return static_cast<uint8_t>(random()); });
    return all;
  }();
  return bytes;
}

TEST(StreamOrigin, KnowsACamera) {
  constexpr int64_t kPicture = 80;  // ms
  enum class Asks { kNever, kBeforeEach, kForADisplay, kWhileItWaits };
  struct Application {
    const char* name;
    bool pushes_again = false;  // what was refused
    Asks asks = Asks::kNever;
  };
  constexpr Application kApplications[] = {
      {"drops what is refused"},
      {"pushes it again", true},
      {"asks before each push", false, Asks::kBeforeEach},
      {"asks for a display", false, Asks::kForADisplay},
      {"asks for a display, and pushes again", true, Asks::kForADisplay},
      {"asks while it waits", false, Asks::kWhileItWaits},
  };
  constexpr Situation kSituations[] = {
      {.name = "paused for 10 s", .paused = {8000, 18000}},
      {.name = "paused for 10 s, sent by three seconds", .paused = {7000, 17000}, .batch = 3000},
      {.name = "paused behind an outage", .paused = {13000, 19000}, .away = {6000, 11000}},
      {.name = "paused behind a stall", .paused = {11000, 19000}, .held_up = {4000, 9000}},
      {.name = "played 15 s after the first push", .stopped = {0, 15000}},
      {.name = "stopped for 15 s", .stopped = {5000, 20000}},
      {.name = "played 30 s after the first push, with a large buffer", .stopped = {0, 30000}, .buffer = 4000000},
  };
  for (const Application& application : kApplications) {
    for (const Situation& is : kSituations) {
      // Whoever keeps what had no room has a recording of it, and whoever asks while much waits can't be told from one.
      const bool is_stored = is.stopped.from < kLength;
      if (is_stored && application.pushes_again) continue;
      if (is.batch > 1 && application.asks == Asks::kWhileItWaits) continue;
      SCOPED_TRACE(std::string(application.name) + ", " + is.name);
      Player player(is.buffer);
      std::deque<std::span<const uint8_t>> sent, here;
      int64_t mistaken = 0;
      for (int64_t now = 0; now < kLength; ++now) {
        player.Play(is, now);
        if (now % kPicture == 0 && !is.away.Has(now)) {
          // Cut by the clock, not by what was sent before: a picture is 10000 bytes, and those of
          // an outage are skipped rather than sent later.
          sent.push_back(std::span(Bytes()).subspan(static_cast<size_t>(now) * kPerMs, kPicture * kPerMs));
        }
        if (application.asks == Asks::kForADisplay && now % 50 == 0) player.Ask(Player::kOther, now);
        if (application.asks == Asks::kWhileItWaits && now % 10 == 5) player.Ask(Player::kPusher, now);
        // sent holds what is under way, here what the application has. With a batch of 3000 ms
        // some 37 pictures, or 370000 bytes, arrive together and nearly fill a buffer of 400000.
        if (now % is.batch == 0) std::ranges::move(std::exchange(sent, {}), std::back_inserter(here));
        for (; !here.empty() && now % 10 == 0; here.pop_front()) {
          if (application.asks == Asks::kBeforeEach) player.Ask(Player::kPusher, now);
          // Breaking skips the pop, so the refused picture stays in front and is tried again 10 ms
          // later; without pushes_again it is popped and lost.
          if (!player.Push(here.front(), now) && application.pushes_again) break;
        }
        // A stall may pass for a recording while it lasts and for 1500 ms after: held_up {4000,
        // 9000} excuses 4000 to 10499. The default span excuses nothing.
        mistaken += player.origin.IsRecording() && !Span{is.held_up.from, is.held_up.until + 1500}.Has(now);
      }
      EXPECT_EQ(mistaken, 0);
    }
  }
}

TEST(StreamOrigin, TakesNoNullPacketForTheOneBefore) {
  std::vector<uint8_t> packet(188, 0xFF);
  packet[0] = 0x47;
  packet[1] = 0x1F;
  StreamOrigin origin;
  // The same 188 bytes are refused five times and then taken five times, which would look like a
  // refused piece pushed again. Null packets, with PID 0x1FFF, are alike anyway, so that proves
  // nothing.
  for (int64_t now = 0; now < 100; now += 10) origin.Pushed({packet, Player::kPusher, now < 50, true}, now);
  EXPECT_FALSE(origin.IsRecording());
}

TEST(StreamOrigin, KnowsARecording) {
  constexpr size_t kPiece = 8000;  // bytes
  enum class Pushed {
    kAgainWhole,
    kAgainInParts,
    kAgainWithNext,
    kWhenCalled,
    kWhenLittleIsLeft,
    kAsItIsFetched,
    kByThePiece
  };
  struct Recording {
    const char* name;
    Pushed pushed;
  };
  constexpr Recording kRecordings[] = {
      {"refused, and again whole", Pushed::kAgainWhole},
      {"refused, and again in parts", Pushed::kAgainInParts},
      {"refused, and again with what follows", Pushed::kAgainWithNext},
      {"when the player calls", Pushed::kWhenCalled},
      {"when little is left", Pushed::kWhenLittleIsLeft},
      {"when little is left, as it is fetched", Pushed::kAsItIsFetched},
      {"a piece whenever less is left", Pushed::kByThePiece},
  };
  for (const Recording& is : kRecordings) {
    for (const size_t capacity : {400000, 2000000}) {
      SCOPED_TRACE(std::string(is.name) + ", " + std::to_string(capacity));
      Player player(capacity);
      std::span<const uint8_t> rest = Bytes();
      size_t next = kPiece;
      size_t fetched = 0;
      int64_t mistaken = 0;
      for (int64_t now = 0; now < kLength; ++now) {
        player.Play({.name = is.name, .paused = {30000, 40000}}, now);
        mistaken += now >= kSettled && !player.origin.IsRecording();
        if (now % 20 != 0) continue;
        const auto push = [&](size_t bytes) {
          // Stops at the first refusal with rest unmoved, so the next call starts at the same
          // byte. A size set in next serves one taken piece, then kPiece applies again. The last
          // piece may go past the amount: 135000 bytes become 17 pieces, or 136000.
          for (const size_t end = rest.size() - bytes; rest.size() > end; rest = rest.subspan(next), next = kPiece) {
            if (!player.Push(rest.first(next), now)) return false;
          }
          return true;
        };
        switch (is.pushed) {
          case Pushed::kAgainWhole:
            push(capacity);
            break;
          case Pushed::kAgainInParts:
            if (!push(capacity)) next = kPiece / 4;
            break;
          case Pushed::kAgainWithNext:
            if (!push(capacity)) next = std::min(next + kPiece, 8 * kPiece);
            break;
          case Pushed::kWhenCalled:
            if (player.Waiting() > capacity / 3) break;
            push((capacity - player.Ask(Player::kPusher, now)) / 2);
            player.origin.WantsCall();
            break;
          case Pushed::kWhenLittleIsLeft:
            if (player.Ask(Player::kPusher, now) < capacity / 4) push(capacity / 2);
            break;
          case Pushed::kAsItIsFetched:
            // Half of 400000 is 25 pieces, pushed one every 20 ms, so a refill takes half a
            // second, and the player isn't asked meanwhile.
            if (fetched == 0 && player.Ask(Player::kPusher, now) < capacity / 4) fetched = capacity / 2 / kPiece;
            if (fetched > 0 && push(kPiece)) --fetched;
            break;
          case Pushed::kByThePiece:
            while (player.Ask(Player::kPusher, now) < capacity / 2) push(kPiece);
            break;
        }
      }
      EXPECT_EQ(mistaken, 0);
    }
  }
}

// What was pushed before may last for long.
TEST(StreamOrigin, KnowsARecordingThatIsPlayedLate) {
  StreamOrigin origin;
  const auto push = [&](bool is_playing, int64_t now) {
    origin.Pushed({Bytes(), Player::kPusher, false, is_playing}, now);
  };
  const auto hold_back = [&](uint32_t from, uint32_t until) {
    // Asks as the pusher every 20 ms without pushing, while the level sinks and the time last read
    // stays 0, so that what came first is still being read.
    for (uint32_t now = from; now < until; now += 20) origin.Asked(1000000 - now, 0, Player::kPusher, now);
  };
  for (int64_t now = 0; now <= 10000; now += 20) push(false, now);
  hold_back(10020, 12000);
  push(true, 12000);
  EXPECT_TRUE(origin.IsRecording());
  // A minute pushed while nothing plays, then 6 s while it plays, with no rest in between: the
  // earlier verdict has to go.
  for (int64_t now = 12020; now <= 72000; now += 20) push(false, now);
  for (int64_t now = 72020; now <= 78000; now += 20) push(true, now);
  EXPECT_FALSE(origin.IsRecording()) << "it comes without a rest";
  hold_back(78020, 78500);
  push(true, 78500);
  EXPECT_TRUE(origin.IsRecording());
  // With the fifth field set, 11 s of pushes without a rest have to leave the verdict as it was.
  for (int64_t now = 78520; now <= 90000; now += 20) origin.Pushed({Bytes(), Player::kPusher, false, false, true}, now);
  push(true, 90020);
  EXPECT_TRUE(origin.IsRecording()) << "it was played backwards";
}

}  // namespace
