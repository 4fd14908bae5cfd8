// acts SECONDS [SEED]: an operator who plays, pauses, steps, seeks and turns round at random, in recordings whose
// pictures are known. Behind each act the right one has to be on screen.

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "tests/player/KnownRecording.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kLast = KnownRecording::kLast;
constexpr int kActs = 30;
constexpr int kMostSpeed = 4;  // 16 times, as a power of 2

// The names below stand in the same order. kKinds is their count, not an act.
enum Act { kPlay, kPause, kGoOn, kStep, kStepBack, kSeek, kReversePlay, kFaster, kSlower, kStartAgain, kWait, kKinds };
constexpr const char* kNames[] = {"play",         "pause",  "go on",  "step",        "step back", "seek",
                                  "reverse play", "faster", "slower", "start again", "wait"};

std::array<std::atomic<int>, kKinds> done;

// Keeps its own account of what the player should be doing (state, direction, speed, picture) and
// compares it with the answers and the pictures at each act. A fault ends the run, and acts_ then
// tells the way to it.
class Operator {
 public:
  Operator(KnownRecording& recording, unsigned seed) : recording_(recording), random_(seed) {}

  bool Passes() {
    // Brings the player to where the members start: paused, forward, at picture 10. What came on
    // screen on the way is thrown away.
    Zelvo_Play(Port(), nullptr);
    Zelvo_Pause(Port(), 1);
    Zelvo_SetCurrentFrameNum(Port(), recording_.NumberOf(at_));
    recording_.TakeShown();
    for (int i = 0; i < kActs && fault_.empty(); ++i) Do(static_cast<Act>(Random(kKinds - 1)));
    if (!fault_.empty()) std::printf("%s:%s: %s\n", recording_.Name().c_str(), acts_.c_str(), fault_.c_str());
    return fault_.empty();
  }

 private:
  // kSteps stands still like kPaused, but going on is expected to be refused from it.
  enum class State { kPlays, kPaused, kSteps };

  int Port() const { return recording_.Port(); }
  int Random(int most) { return std::uniform_int_distribution(0, most)(random_); }
  // The last picture in the direction of play; kLast - End() is the first.
  int End() const { return reverse_ ? 0 : kLast; }

  // The pictures that came on screen follow each other. Where play turned round, one may come again.
  void Follow(std::vector<int> shown) {
    for (const int picture : shown) {
      acts_ += " [" + std::to_string(picture) + "]";
      // At 10 and just turned to reverse, 10 or 9 is right; once 9 has come, only 8 is.
      const bool is_next = picture == at_ + (reverse_ ? -1 : 1) || (picture == at_ && has_turned_);
      if (!is_next) fault_ = "not the next picture";
      at_ = picture;
      has_turned_ = false;
    }
  }

  // Play may have come to it by itself while the call was on its way, and may go on from there.
  void Reach(int picture, std::vector<int> shown) {
    // Looks from the back, so that only what came behind the picture's last showing has to follow
    // on. For 40 in 11, 12, 40, 41, the 11 and 12 are passed over and 41 is checked.
    const auto found = std::find(shown.rbegin(), shown.rend(), picture);
    if (found == shown.rend()) {
      fault_ = "not " + std::to_string(picture);
      return;
    }
    at_ = picture;
    has_turned_ = false;
    Follow({found.base(), shown.end()});
  }

  void Expect(bool answer, bool expected) {
    if (answer != expected) fault_ = answer ? "isn't refused" : "is refused";
  }

  void Do(Act act) {
    ++done[act];
    // What play showed since the last act is judged by the old direction, before the act changes
    // it.
    Follow(recording_.TakeShown());
    acts_ += std::string(", ") + kNames[act];
    switch (act) {
      case kPlay:
      case kReversePlay:
        Expect(act == kPlay ? Zelvo_Play(Port(), nullptr) : Zelvo_ReversePlay(Port()), true);
        // Until the call returns they come in the old direction.
        for (const int picture : recording_.TakeShown()) at_ = picture;
        has_turned_ = reverse_ != (act == kReversePlay);
        reverse_ = act == kReversePlay;
        state_ = State::kPlays;
        speed_ = 0;
        break;
      case kPause:
        Expect(Zelvo_Pause(Port(), 1), state_ == State::kPlays);
        if (state_ == State::kPlays) state_ = State::kPaused;
        break;
      case kGoOn:
        Expect(Zelvo_Pause(Port(), 0), state_ == State::kPaused);
        if (state_ == State::kPaused) state_ = State::kPlays;
        break;
      case kStep: {
        const bool has_stepped = Zelvo_OneByOne(Port());
        Follow(recording_.TakeShown());
        if (has_stepped) state_ = State::kSteps;
        // A refusal is right only on the last picture of the direction.
        if (!has_stepped) Expect(false, at_ != End());
        break;
      }
      case kStepBack: {
        const bool has_stepped = Zelvo_OneByOneBack(Port());
        std::vector<int> shown = recording_.TakeShown();
        const int to = shown.empty() ? -1 : shown.back();
        // Play may have gone on before the step took hold, so only the last picture is the step's.
        // At 10, with 11, 12, 11 shown in forward play, 11 and 12 must follow on, and the step
        // must lead from 12 to 11.
        if (has_stepped && !shown.empty()) shown.pop_back();
        Follow(shown);
        if (has_stepped) state_ = State::kSteps;
        if (has_stepped) Reach(at_ + (reverse_ ? 1 : -1), {to});
        if (!has_stepped) Expect(false, at_ != kLast - End());
        break;
      }
      case kSeek: {
        const int picture = Random(3) == 0 ? kLast : Random(kLast);
        acts_ += " " + std::to_string(picture);
        Expect(Random(1) ? Zelvo_SetCurrentFrameNum(Port(), recording_.NumberOf(picture))
                         : Zelvo_SetPlayedTimeEx(Port(), recording_.TimeOf(picture)),
               true);
        Reach(picture, recording_.TakeShown());
        break;
      }
      case kFaster:
      case kSlower: {
        const int speed = speed_ + (act == kFaster ? 1 : -1);
        // At speed 4, kFaster gives 5 and has to be refused, with speed and state left as they
        // are.
        const bool is_there = std::abs(speed) <= kMostSpeed;
        Expect((act == kFaster ? Zelvo_Fast : Zelvo_Slow)(Port()), is_there);
        if (!is_there) break;
        speed_ = speed;
        // A change of speed sets a paused or stepping player going.
        state_ = State::kPlays;
        break;
      }
      case kStartAgain:
        // Play runs for a moment before the pause, so pictures behind 0 may already have come;
        // Reach lets them follow.
        Expect(Zelvo_Stop(Port()) && Zelvo_Play(Port(), nullptr) && Zelvo_Pause(Port(), 1), true);
        reverse_ = false;
        state_ = State::kPaused;
        speed_ = 0;
        Reach(0, recording_.TakeShown());
        break;
      default:
        std::this_thread::sleep_for(std::chrono::milliseconds(Random(200)));
    }
    // While it plays, the next picture may come at any time, so the screen is compared only when
    // it stands still.
    if (state_ == State::kPlays || !fault_.empty()) return;
    Follow(recording_.TakeShown());
    if (recording_.OnScreen() != at_) fault_ = "another picture on screen";
  }

  KnownRecording& recording_;
  std::mt19937 random_;
  std::string acts_;
  std::string fault_;
  State state_ = State::kPaused;
  bool reverse_ = false;
  bool has_turned_ = false;
  int speed_ = 0;
  int at_ = 10;
};

}  // namespace

int main(int count, char** arguments) {
  if (count < 2) return std::fputs("usage: acts SECONDS [SEED]\n", stderr), 2;
  const auto end = Clock::now() + std::chrono::seconds(std::atoi(arguments[1]));
  std::atomic<unsigned> seed = count > 2 ? static_cast<unsigned>(std::atoi(arguments[2])) : 1;
  std::atomic<size_t> next = 0;
  std::atomic<int> faults = 0;
  std::vector<std::thread> operators(std::max(std::thread::hardware_concurrency(), 1u));
  for (std::thread& one : operators) {
    one = std::thread([&] {
      while (Clock::now() < end) {
        // The counters are shared, so the threads take the recordings in turn, and each operator
        // gets the next seed.
        KnownRecording recording(kSeekable[next++ % kSeekable.size()], KnownRecording::Clock::kSteady);
        for (int i = 0; i < 10 && Clock::now() < end; ++i) faults += !Operator(recording, seed++).Passes();
      }
    });
  }
  for (std::thread& one : operators) one.join();
  int acts = 0;
  for (const auto& kind : done) acts += kind;
  std::printf("%d acts, %d faults\n", acts, faults.load());
  // A run too short to have had every kind of act fails too.
  const bool had_all = std::ranges::all_of(done, [](int times) { return times > 0; });
  return faults == 0 && had_all ? 0 : 1;
}
