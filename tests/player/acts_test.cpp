// Play goes on where it should, whatever was done to it.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <cmath>
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <thread>

#include "common/Sanitizers.h"
#include "tests/player/Camera.h"
#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/support/Measure.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/TemporaryFile.h"

namespace {

constexpr int kGroup = 12;     // pictures
constexpr int kInterval = 40;  // ms

// The first pictures of a video, which are whole groups, again and again.
Video LongVideo(const char* name, size_t first, uint32_t pictures) {
  const bool large = std::string(name) == "walk";
  Video video = {{}, large ? 1920u : 352u, large ? 1080u : 288u};
  const auto frames = writers::ReadElementaryStream(TEST_DATA_DIR "/player/" + std::string(name) + ".264");
  for (uint32_t i = 0; i < pictures; ++i) {
    // Starts over with the key frame at 0, so `first` must be a count of whole groups, as 48 is
    // with 12 a group.
    video.frames.push_back(frames[i % first]);
    // New places keep the times rising through each repeat. They equal the order in the file, so
    // no picture is reordered.
    video.frames.back().place = i;
  }
  return video;
}

// One thing to do to a player that runs. `before` brings it into the state that the act is to
// change, and `speed` is the pace expected behind it, as a multiple of normal play.
struct Act {
  const char* name;
  double speed;  // behind it
  void (*act)(int port);
  void (*before)(int port) = [](int) {};
};

void Wait(int ms) {
  std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

void StandStill(int port) {
  Zelvo_Pause(port, 1);
  Wait(1000);
}

void PlayFast(int port) {
  for (int i = 0; i < 2; ++i) Zelvo_Fast(port);
}

const Act kActs[] = {
    {"a seek ahead", 1, [](int port) { Zelvo_SetPlayedTimeEx(port, 10000); }},
    {"a pause", 1, [](int port) { StandStill(port), Zelvo_Pause(port, 0); }},
    {"a pause, then fast play", 4, [](int port) { StandStill(port), PlayFast(port); }},
    {"a step, then play", 1, [](int port) { StandStill(port), Zelvo_OneByOne(port), Zelvo_Play(port, nullptr); }},
    {"faster", 4, PlayFast},
    {"as fast as before", 1, [](int port) { Zelvo_SpeedNormal(port); }, PlayFast},
};

// By how many ms play misses its place one second later.
double MissesBy(const Act& act, const char* path) {
  using Clock = std::chrono::steady_clock;
  Player player;
  const int port = player.Port();
  EXPECT_TRUE(player.OpenIndexed(path) && Zelvo_Play(port, nullptr));
  act.before(port);
  Wait(1000);
  act.act(port);
  // Read behind the act, so the second that a pause takes isn't counted. A seek must show in the
  // position at once: if it did only later, the jump would count as a miss of several seconds.
  const int from = Zelvo_GetPlayedTimeEx(port);
  const Clock::time_point start = Clock::now();
  Wait(1000);
  const std::chrono::duration<double, std::milli> passed = Clock::now() - start;
  // Scaled back to normal speed: 3,600 ms further on at speed 4 make 900, which misses a second by
  // 100.
  return std::abs((Zelvo_GetPlayedTimeEx(port) - from) / act.speed - passed.count());
}

TEST(Acts, PlayIsAsMuchFurtherOnAsTimePasses) {
  // 24 s of video, enough for the seek to 10 s and for fast play until the second reading.
  const writers::TemporaryFile file(Record(".own", LongVideo("plain", 48, 600)));
  const char* worst = "";
  EXPECT_TRUE(KeepsBelow(200,
                         [&](double& ms) {
                           std::vector<std::future<double>> misses;
                           for (const Act& act : kActs)
                             misses.push_back(std::async(std::launch::async, MissesBy, act, file.Path()));
                           ms = 0;
                           for (size_t i = 0; i < misses.size(); ++i) {
                             const double by = misses[i].get();
                             if (by > ms) worst = kActs[i].name;
                             ms = std::max(ms, by);
                           }
                         }))
      << "behind " << worst;
}

// As many players at once as it takes to meet the thread that reads in the midst of the change.
TEST(Acts, SoundComesBackWhereThePicturesAre) {
  constexpr int kPlayers = 16;
  constexpr int kAway = 1000;  // ms
  struct Listener {
    std::atomic<int> heard = -1;  // ms; the first sound behind fast play
    int from = 0;
    // Declared last and so destroyed first, while `heard`, which the callback writes to, still
    // exists.
    Player player;
  };
  const writers::TemporaryFile file(Record(".own", LongVideo("plain", 48, 1200)));
  std::vector<std::unique_ptr<Listener>> listeners;
  for (int i = 0; i < kPlayers; ++i) {
    Listener& listener = *listeners.emplace_back(std::make_unique<Listener>());
    const int port = listener.player.Port();
    ASSERT_TRUE(Zelvo_SetDecCBStream(port, 2));
    const auto on_sound = [](int, char*, int, FRAME_INFO* frame, void* user, int) {
      int none = -1;
      // Takes the place of -1 only, so later sounds leave the first one's time alone.
      static_cast<Listener*>(user)->heard.compare_exchange_strong(none, static_cast<int>(frame->time_stamp));
    };
    ASSERT_TRUE(Zelvo_SetDecCallBackMend(port, on_sound, &listener));
    ASSERT_TRUE(listener.player.OpenIndexed(file.Path()) && Zelvo_PlaySoundShare(port));
  }
  // Fast play is at the end after three seconds: nothing slow may come between.
  for (const auto& listener : listeners) {
    ASSERT_TRUE(Zelvo_Play(listener->player.Port(), nullptr));
    PlayFast(listener->player.Port());
  }
  Wait(300);
  for (const auto& listener : listeners) {
    const int port = listener->player.Port();
    // Cleared before the speed changes; afterwards, the sound that is waited for could be wiped
    // out.
    listener->heard = -1;
    listener->from = Zelvo_GetPlayedTimeEx(port);
    Zelvo_SpeedNormal(port);
  }
  for (const auto& listener : listeners) {
    EXPECT_TRUE(WaitFor([&] { return listener->heard >= 0; }));
    EXPECT_NEAR(listener->heard, listener->from, kAway);
  }
}

// An application that pushes a recording as fast as it is taken, and what came on screen of it.
class Download {
 public:
  enum Format : uint16_t { kOwn = 1, kProgram = 2, kTransport = 3, kRtp = 4 };

  // The buffer is so small that it is full soon.
  Download(const Video& video, uint16_t format, unsigned mode, int group = kGroup)
      : video_(video), format_(format), in_group_(group) {
    constexpr unsigned kBuffer = 51200;
    const writers::ByteString header = Header();
    Zelvo_SetStreamOpenMode(Port(), mode);
    EXPECT_TRUE(Zelvo_OpenStream(Port(), header.data(), kMediaHeaderSize, kBuffer));
    // Watched before play, so the first picture is in the list. The thread starts last, as it uses
    // all the rest.
    player_.Watch();
    EXPECT_TRUE(Zelvo_Play(Port(), nullptr));
    thread_ = std::thread([this] { Push(); });
  }
  ~Download() {
    // The thread has to be gone before the members are, above all the port that it pushes to.
    ends_ = true;
    thread_.join();
  }
  int Port() const { return player_.Port(); }
  int Ends() const { return player_.Ends(); }
  int OnScreen() const { return NumberAt(Zelvo_GetPlayedTimeEx(Port())); }

  void Stall(int ms) {
    const std::lock_guard lock(mutex_);
    Wait(ms);
  }
  void PushHeader() {
    const std::lock_guard lock(mutex_);
    // Ahead of the pieces that wait, but never inside one: a piece that was refused is still
    // whole.
    pieces_.push_front(Header());
  }
  void GoTo(int picture, bool resets) {
    // Held over the reset and the clearing, or a piece from before the jump could slip in between
    // and be played behind it.
    const std::lock_guard lock(mutex_);
    EXPECT_TRUE(!resets || Zelvo_ResetSourceBuffer(Port()));
    pieces_.clear();
    // Picture 600 is in group 50. A picture within a group brings the whole group.
    group_ = picture / in_group_;
  }
  // Each group comes so much later than it is wanted.
  void TurnRound(int late) {
    const std::lock_guard lock(mutex_);
    EXPECT_TRUE(Zelvo_ReversePlay(Port()));
    pieces_.clear();
    // Begins with the group of the picture on screen, then goes towards group 0.
    group_ = OnScreen() / in_group_;
    step_ = -1;
    late_ = late;
  }
  // The numbers of the pictures that came on screen since the last call.
  std::vector<int> Take() {
    std::vector<int> pictures;
    // The time is rounded to the nearest picture: picture 1, stamped 2/64 s, is at 31 ms, and (31
    // + 20) / 40 = 1, where 31 / 40 would give 0.
    for (const Shown& shown : player_.TakeShown()) pictures.push_back(NumberAt(static_cast<int>(shown.time)));
    return pictures;
  }

 private:
  // Some formats count in 1/64 s.
  static int NumberAt(int ms) { return (ms + kInterval / 2) / kInterval; }

  writers::ByteString Header() const {
    return writers::WriteMediaHeader({.system_format = format_, .video_codec = 0x100});
  }
  void TakeGroup() {
    // Past the last group, or before the first in reverse. The end is told once, and not again
    // after a later jump.
    if (group_ < 0 || group_ * in_group_ >= std::ssize(video_.frames)) {
      if (!std::exchange(is_whole_, true)) Zelvo_InputData(Port(), nullptr, ZELVO_END_OF_STREAM);
      return;
    }
    Wait(late_);
    // Whole groups only: the number of pictures must be a multiple of in_group_, or the last range
    // would reach past the end.
    const auto first = video_.frames.begin() + group_ * in_group_;
    const Video part = {{first, first + in_group_}, video_.width, video_.height};
    if (format_ == kOwn) {
      pieces_.push_back(Record(".own", part));
    } else {
      const auto pieces = Camera::Of(part, Camera::Format{format_}).Pieces();
      pieces_.insert(pieces_.end(), pieces.begin(), pieces.end());
    }
    group_ += step_;
  }
  void Push() {
    while (!ends_) {
      // Outside the lock, so that the test's thread can take it between rounds.
      Wait(2);
      const std::lock_guard lock(mutex_);
      if (pieces_.empty()) TakeGroup();
      // Until the buffer is full. What is refused stays in front for the next round, which keeps
      // the order.
      while (!pieces_.empty() &&
             Zelvo_InputData(Port(), pieces_.front().data(), static_cast<unsigned>(pieces_.front().size()))) {
        pieces_.pop_front();
      }
    }
  }

  const Video& video_;
  const uint16_t format_;
  const int in_group_;
  Player player_;
  std::mutex mutex_;
  std::deque<writers::ByteString> pieces_;
  int group_ = 0;
  int step_ = 1;
  int late_ = 0;
  bool is_whole_ = false;
  std::atomic<bool> ends_ = false;
  std::thread thread_;
};

constexpr int kPictures = 720;
// All three are the first of their group, so a jump begins with exactly the picture asked for.
constexpr int kAhead = 600, kBack = 12, kLastGroup = kPictures - kGroup;

struct PushedAct {
  const char* name;
  void (*act)(Download& download);
  // The one picture that may follow any other without a fault.
  int jumps_to = -1;  // a picture
  bool turns = false;
};

const PushedAct kPushedActs[] = {
    {"a pause", [](Download& download) { StandStill(download.Port()), Zelvo_Pause(download.Port(), 0); }},
    {"a short stall", [](Download& download) { download.Stall(300); }},
    {"a long stall", [](Download& download) { download.Stall(4000); }},
    {"fast play",
     [](Download& download) { Zelvo_Fast(download.Port()), Wait(500), Zelvo_SpeedNormal(download.Port()); }},
    {"slow play",
     [](Download& download) { Zelvo_Slow(download.Port()), Wait(500), Zelvo_SpeedNormal(download.Port()); }},
    {"steps",
     [](Download& download) {
       StandStill(download.Port());
       for (int i = 0; i < 5; ++i) {
         // A step can fail until the next picture is there, so each is tried until it succeeds.
         EXPECT_TRUE(WaitFor([&] { return Zelvo_OneByOne(download.Port()) != 0; }));
       }
       Zelvo_Play(download.Port(), nullptr);
     }},
    {"the header again", [](Download& download) { download.PushHeader(); }},
    {"a jump ahead", [](Download& download) { download.GoTo(kAhead, true); }, kAhead},
    {"a jump back", [](Download& download) { download.GoTo(kBack, true); }, kBack},
    {"a jump ahead behind what was pushed", [](Download& download) { download.GoTo(kAhead, false), Wait(4000); },
     kAhead},
    {"a jump back behind what was pushed", [](Download& download) { download.GoTo(kBack, false), Wait(4000); }, kBack},
    {"a jump in a pause",
     [](Download& download) {
       StandStill(download.Port());
       download.GoTo(kAhead, true);
       EXPECT_TRUE(WaitFor([&] { return Zelvo_OneByOne(download.Port()) != 0; }));
       EXPECT_EQ(download.OnScreen(), kAhead);
       Zelvo_Play(download.Port(), nullptr);
     },
     kAhead},
    {"the end",
     [](Download& download) {
       download.GoTo(kLastGroup, true);
       EXPECT_TRUE(WaitFor([&] { return download.Ends() > 0; }));
       EXPECT_EQ(download.OnScreen(), kPictures - 1);
       Wait(300);
       EXPECT_EQ(download.Ends(), 1);
       download.GoTo(kLastGroup, false);
     },
     kLastGroup},
    {"reverse play", [](Download& download) { download.TurnRound(0); }, -1, true},
    {"reverse play of late groups", [](Download& download) { download.TurnRound(800), Wait(3000); }, -1, true},
    {"reverse play, a pause and reverse play",
     [](Download& download) {
       download.TurnRound(0);
       Wait(300);
       StandStill(download.Port());
       EXPECT_TRUE(Zelvo_ReversePlay(download.Port()));
     },
     -1, true},
};

// How many pictures are missing, or come where they don't belong.
int FaultsOf(const PushedAct& act, const Video& video, uint16_t format, unsigned mode) {
  constexpr int kEnd = 1500;    // ms
  constexpr size_t kLeast = 9;  // pictures that come until then
  Download download(video, format, mode);
  // A busy machine may leave some out until its decoder has got ahead.
  std::vector<int> shown = {0};
  // The last picture before the act becomes the start of the comparison. Reverse play needs more
  // behind it: 1.5 s go back some 37 pictures, which fit into 55 but not into 20.
  EXPECT_TRUE(WaitFor([&] {
    for (const int picture : download.Take()) shown[0] = picture;
    return shown[0] >= (act.turns ? 55 : 20);
  }));
  act.act(download);
  Wait(kEnd);
  for (const int picture : download.Take()) shown.push_back(picture);
  // A standstill has no wrong step to count, so too few pictures weigh as a whole group.
  int faults = shown.size() < kLeast ? kGroup : 0;
  int step = 1;
  for (size_t i = 1; i < shown.size(); ++i) {
    const int from = shown[i - 1], to = shown[i];
    // Forward pictures may still come until play turns; the first repeat or step back by one marks
    // it.
    if (act.turns && (to == from || to == from - 1)) step = -1;
    // From 20 to 23 counts 2, the pictures left out; from 20 back to 19 in forward play also
    // counts 2. The same picture twice is no fault, nor is the step to the jump's target.
    if (to != act.jumps_to && to != from) faults += std::abs(to - from - step);
  }
  return faults;
}

// In both modes of Zelvo_SetStreamOpenMode.
TEST(Acts, PushedPicturesAllComeInTheirOrder) {
  struct Case {
    const PushedAct* act;
    uint16_t format;
    unsigned mode;
  };
  const Video video = LongVideo("plain", 48, kPictures);
  std::vector<Case> cases;
  for (const PushedAct& act : kPushedActs) {
    for (const uint16_t format : {Download::kOwn, Download::kProgram, Download::kTransport, Download::kRtp}) {
      // 16 acts, 4 formats and 2 modes: 128 players in the first round.
      for (const unsigned mode : {0u, 1u}) cases.push_back({&act, format, mode});
    }
  }
  std::string wrong;
  EXPECT_TRUE(KeepsBelow(3 * kInterval, [&](double& ms) {
    std::vector<std::future<int>> faults;
    for (const Case& is : cases) {
      // The video is passed by reference, not copied for each case. That holds because every
      // future is waited for below, within the video's life.
      faults.push_back(std::async(std::launch::async, FaultsOf, *is.act, std::cref(video), is.format, is.mode));
    }
    // Those that were right needn't be so again.
    std::vector<Case> left;
    wrong.clear();
    ms = 0;
    for (size_t i = 0; i < cases.size(); ++i) {
      const Case& is = cases[i];
      const int count = faults[i].get();
      // Up to two faults pass. Three make 120 ms, which is the limit.
      if (count < 3) continue;
      ms = std::max<double>(ms, count * kInterval);
      left.push_back(is);
      wrong += std::string(is.act->name) + ", format " + std::to_string(is.format) + ", mode " +
               std::to_string(is.mode) + ": " + std::to_string(count) + " pictures\n";
    }
    cases = left;
  })) << wrong;
}

// Fresh memory costs as much as decoding. The next key frame is read ahead each time.
TEST(Acts, StepsBackAndForthTakeNoFreshMemory) {
#if ZELVO_ADDRESS_SANITIZER || ZELVO_THREAD_SANITIZER
  GTEST_SKIP() << "sanitizers keep what is given back";
#endif
  // A picture of 4:2:0 has 3,110,400 bytes, or 759 pages of 4,096.
  constexpr int kRounds = 5, kPagesPerPicture = 1920 * 1080 * 3 / 2 / 4096;
  const writers::TemporaryFile file(Record(".own", LongVideo("walk", 200, 100)));
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(player.OpenIndexed(file.Path()) && Zelvo_Play(port, nullptr) && Zelvo_Pause(port, 1));
  ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, 45));
  const auto step_for_and_back = [port](int rounds) {
    for (int i = 0; i < rounds; ++i) {
      EXPECT_TRUE(Zelvo_OneByOneBack(port) && Zelvo_OneByOne(port));
      Wait(100);
    }
  };
  const auto fresh_pages = [] {
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_minflt;
  };
  step_for_and_back(6);  // until each thread has had its own
  const long before = fresh_pages();
  step_for_and_back(kRounds);
  // Ten steps together must touch less new memory than a single picture fills.
  EXPECT_LT(fresh_pages() - before, kPagesPerPicture);
}

// Only key frames are decoded of large pictures, and what has been read of a stream doesn't come again.
TEST(Acts, FastPlayOfAStreamLeavesTheNextPictures) {
  constexpr int kWalkGroup = 25;
  const Video video = LongVideo("walk", 200, 2000);
  Download download(video, Download::kProgram, ZELVO_STREAM_LIKE_FILE, kWalkGroup);
  for (int i = 0; i < 3; ++i) ASSERT_TRUE(Zelvo_Fast(download.Port()));
  ASSERT_TRUE(WaitFor([&] { return download.OnScreen() >= 8 * kWalkGroup; }));
  ASSERT_TRUE(Zelvo_SpeedNormal(download.Port()));
  const int from = download.OnScreen();
  // Fast play shows only key frames here, whose numbers are divisible by 25, so a picture further
  // inside a group tells that normal play is back.
  ASSERT_TRUE(WaitFor([&] { return download.OnScreen() % kWalkGroup > 1; }));
  // Three groups are 75 pictures: normal play that goes on from 200 has to be within 275, or too
  // much of what was read ahead has been lost.
  EXPECT_LE(download.OnScreen(), from + 3 * kWalkGroup);
}

}  // namespace
