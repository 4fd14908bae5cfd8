// Play goes on where it should, whatever was done to it.
#include <gtest/gtest.h>

#include <cmath>
#include <future>
#include <thread>

#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/support/Measure.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using std::chrono::milliseconds;

constexpr int kGroup = 12;  // pictures

// Of the same few groups, again and again.
Video LongVideo(uint32_t groups) {
  const auto frames = writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264");
  Video video = {{}, 352, 288};
  for (uint32_t i = 0; i < groups * kGroup; ++i) {
    video.frames.push_back(frames[i % (4 * kGroup)]);
    video.frames.back().place = i;
  }
  return video;
}

struct Act {
  const char* name;
  double speed;  // behind it
  void (*act)(int port);
  void (*before)(int port) = [](int) {};
};

void StandStill(int port) {
  Zelvo_Pause(port, 1);
  std::this_thread::sleep_for(milliseconds(1000));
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
  std::this_thread::sleep_for(milliseconds(1000));
  act.act(port);
  const int from = Zelvo_GetPlayedTimeEx(port);
  const Clock::time_point start = Clock::now();
  std::this_thread::sleep_for(milliseconds(1000));
  const std::chrono::duration<double, std::milli> passed = Clock::now() - start;
  return std::abs((Zelvo_GetPlayedTimeEx(port) - from) / act.speed - passed.count());
}

TEST(Acts, PlayIsAsMuchFurtherOnAsTimePasses) {
  const writers::TemporaryFile file(Record(".own", LongVideo(50)));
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

}  // namespace
