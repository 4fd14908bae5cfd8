// Many ports, many threads, and callbacks that call back.
#include <ZelvoPlayer.h>
#include <Zelvoctl.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <climits>
#include <cstdlib>
#include <fstream>
#include <random>
#include <string>
#include <thread>

#include "common/Sanitizers.h"
#include "tests/support/WaitFor.h"
#include "tests/zelvoctl/PortFunctions.h"

namespace {

using namespace std::chrono_literals;

// Loads the player with ports and threads, and checks that calls return, that closing waits for
// callbacks, and that threads and memory are given back. The table of port functions lets the
// tests call the whole interface with a port of their choice: from outside, from inside a
// callback, or with a number that doesn't exist. The constant is also the limit that the tests
// expect, since one port more is refused and the number itself is no port. Counts of threads and
// memory come from the process's own status, so they include whatever else runs in it.
constexpr int kPorts = 500;
#if ZELVO_ADDRESS_SANITIZER || ZELVO_THREAD_SANITIZER
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

// A line of the process's status, memory in KB.
long Status(const std::string& field) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with(field)) return std::stol(line.substr(line.find_first_of("0123456789")));
  }
  return 0;
}

TEST(Ports, FiveHundredAtOnce) {
  constexpr int kPlaying = 100;
  static std::atomic<int> pictures;
  // Measured before the first port is taken, as the level to which the process has to return.
  const long threads = Status("Threads");
  const long memory = Status("VmRSS");
  pictures = 0;
  for (int i = 0; i < kPorts; ++i) {
    int port = -1;
    ASSERT_TRUE(Zelvo_GetPort(&port));
    // Numbers are given out from 0 upwards, so this also fails if an earlier test kept a port.
    // Below, the freed 7 is the one free number and must come back.
    ASSERT_EQ(port, i);
    ASSERT_TRUE(Zelvo_OpenFile(port, kRecording));
  }
  int port = -1;
  EXPECT_FALSE(Zelvo_GetPort(&port));
  ASSERT_TRUE(Zelvo_FreePort(7));
  ASSERT_TRUE(Zelvo_GetPort(&port));
  EXPECT_EQ(port, 7);

  for (int i = kPorts - kPlaying; i < kPorts; ++i) {
    Zelvo_SetDecodeFrameType(i, 1);
    Zelvo_SetDecCallBack(i, [](int, char*, int, FRAME_INFO* frame, void*, int) {
      // A port adds one for its picture number 0, so the sum reaches kPlaying when all the playing
      // ports have decoded.
      if (frame->type == 3 && frame->frame_number == 0) ++pictures;
    });
    ASSERT_TRUE(Zelvo_Play(i, nullptr));
  }
  EXPECT_TRUE(WaitFor([] { return pictures == kPlaying; })) << pictures;
  for (int i = 0; i < kPorts; ++i) EXPECT_TRUE(Zelvo_FreePort(i)) << i;
  if (kIsSanitized) return;  // sanitizers have threads of their own and keep memory
  // A thread that was waited for is still counted for a moment.
  EXPECT_TRUE(WaitFor([&] { return Status("Threads") <= threads; }))
      << Status("Threads") << ", " << threads << " before";
  // They took several hundred megabytes.
  EXPECT_LT(Status("VmRSS"), memory + (100 << 10));
}

TEST(Threads, ClosingEndsFrameDoublingThatBeganAfterTheStop) {
  void* player = nullptr;
  ASSERT_EQ(MP_CreateHandle(&player, 1, 0), MP_OK);
  ASSERT_EQ(MP_OpenFile(player, kRecording), MP_OK);
  ASSERT_EQ(MP_SetVideoWindow(player, nullptr, 0, 0), MP_OK);
  ASSERT_EQ(MP_Play(player), MP_OK);
  // Asked again until it is accepted, so that the thread count taken next includes the doubling.
  ASSERT_TRUE(WaitFor([&] { return MP_MotionFlow(player, 1) == MP_OK; }));
  const long playing = Status("Threads");
  ASSERT_EQ(MP_Stop(player), MP_OK);
  // This doubling starts when playback has already stopped, so the stop can't end it. Closing has
  // to.
  ASSERT_EQ(MP_MotionFlow(player, 1), MP_OK);
  ASSERT_EQ(MP_Close(player), MP_OK);
  // One read, one showed, one doubled.
  ASSERT_TRUE(WaitFor([&] { return Status("Threads") <= playing - 3; }));
  EXPECT_EQ(MP_DestroyHandle(player), MP_OK);
}

// An application may end without a word to its players: they go on while the process is torn down.
TEST(PortsDeathTest, PlayUntilTheProcessEnds) {
  // This style starts the test program anew for the child, instead of going on in a fork that has
  // lost the threads of earlier tests.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto play_and_exit = [] {
    // Runs behind all that the players have left to be done at the end.
    std::atexit([] { std::this_thread::sleep_for(300ms); });
    int port = -1;
    for (int i = 0; i < 10 && Zelvo_GetPort(&port); ++i) {
      Zelvo_OpenFile(port, kRecording);
      Zelvo_PlaySoundShare(port);
      Zelvo_Play(port, nullptr);
    }
    std::this_thread::sleep_for(100ms);
    std::exit(0);
  };
  EXPECT_EXIT(play_and_exit(), testing::ExitedWithCode(0), "");
}

TEST(Ports, ThoseThatDontExistAreRefused) {
  // The numbers on both sides of the valid range, 0 to 499, and the two extremes of int.
  for (const int port : {-1, kPorts, INT_MAX, INT_MIN}) {
    for (const PortFunction& function : kPortFunctions) {
      const double answer = function.call(port);
      EXPECT_TRUE(answer == 0 || answer == -1) << function.name << " " << port << " " << answer;
    }
    // Even a port that doesn't exist has a last error to ask for.
    EXPECT_EQ(Zelvo_GetLastError(port), ZELVO_BAD_PORT);
  }
  EXPECT_FALSE(Zelvo_GetPort(nullptr));
}

// Calls every function from inside one callback, while the player goes on or while another thread closes it.
class CallingBack : public testing::TestWithParam<std::tuple<const char*, bool>> {
 protected:
  // One call at a time does the work; others, on whatever thread, leave at once instead of
  // waiting. That includes callbacks which the functions called here set off themselves. Done is
  // set before the flag is cleared, so that a call arriving afterwards finds it.
  static void CallEverything(int port) {
    static std::atomic_flag is_calling;
    if (is_done_ || is_calling.test_and_set()) return;
    has_begun_ = true;
    // Gives the test thread time to begin closing while this callback is still inside.
    if (std::get<1>(GetParam())) std::this_thread::sleep_for(50ms);
    for (const PortFunction& function : kPortFunctions) function.call(port);
    // Closing waits for a running callback, so from inside one it would wait for itself. It has to
    // be refused, and the port must still be there for the next attempt.
    for (const auto end : {Zelvo_FreePort, Zelvo_CloseFile, Zelvo_CloseStream}) {
      EXPECT_FALSE(end(port));
      EXPECT_EQ(Zelvo_GetLastError(port), ZELVO_ORDER_ERROR);
    }
    is_done_ = true;
    is_calling.clear();
  }
  static void Register(int port, const std::string& kind) {
    if (kind == "decode") {
      Zelvo_SetDecCallBackEx(
          port, [](int called, char*, int, FRAME_INFO*, void*, int) { CallEverything(called); }, nullptr, 0);
    } else if (kind == "display") {
      Zelvo_SetDisplayCallBackEx(
          port, [](DISPLAY_INFO* picture) { CallEverything(picture->port); }, nullptr);
    } else {
      Zelvo_SetFileEndCallback(
          port, [](int called, void*) { CallEverything(called); }, nullptr);
    }
  }

  // Shared by all the parameter cases, so the test resets both before it registers anything.
  static inline std::atomic<bool> has_begun_, is_done_;
};

INSTANTIATE_TEST_SUITE_P(Kinds, CallingBack,
                         testing::Combine(testing::Values("decode", "display", "end"), testing::Bool()));

TEST_P(CallingBack, GetsAnAnswerFromEveryFunction) {
  const auto [kind, is_closing] = GetParam();
  has_begun_ = is_done_ = false;
  int port = -1;
  ASSERT_TRUE(Zelvo_GetPort(&port));
  ASSERT_TRUE(Zelvo_OpenFile(port, kRecording));
  Register(port, kind);
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  while (Zelvo_Fast(port)) continue;
  ASSERT_TRUE(WaitFor([] { return has_begun_.load(); }));
  if (is_closing) {
    EXPECT_TRUE(Zelvo_CloseFile(port));
    // Checked without waiting: the close itself must not return before the callback does.
    EXPECT_TRUE(is_done_) << "closed before its callback had returned";
  }
  EXPECT_TRUE(WaitFor([] { return is_done_.load(); }));
  EXPECT_TRUE(Zelvo_FreePort(port));
}

TEST(Threads, CallEverythingOnTheSamePorts) {
  constexpr int kThreads = 32;
  constexpr int kShared = 8;
  const auto end = std::chrono::steady_clock::now() + 3s;
  const auto call_any = [](std::minstd_rand& random, int port) {
    kPortFunctions[random() % kPortFunctions.size()].call(port);
  };
  static const auto call_back = [](int port) {
    // One generator for each thread that runs callbacks, so they need no lock among themselves.
    static thread_local std::minstd_rand random(1);
    kPortFunctions[random() % kPortFunctions.size()].call(port);
  };
  std::vector<std::thread> threads;
  for (unsigned i = 0; i < kThreads; ++i) {
    threads.emplace_back([=] {
      // Different seeds give the threads different orders of calls.
      std::minstd_rand random(i + 1);
      while (std::chrono::steady_clock::now() < end) {
        const int port = static_cast<int>(random() % kShared);
        // About one round in eight opens and plays the port again, since the calls of other
        // threads may have ended it. Answers are ignored, as another thread can change the port
        // between two lines.
        if (random() % 8 == 0) {
          Zelvo_OpenFile(port, kRecording);
          Zelvo_SetDisplayCallBackEx(
              port, [](DISPLAY_INFO* picture) { call_back(picture->port); }, nullptr);
          Zelvo_SetDecCallBackEx(
              port, [](int called, char*, int, FRAME_INFO*, void*, int) { call_back(called); }, nullptr, 0);
          Zelvo_Play(port, nullptr);
        }
        call_any(random, port);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Reached only when all threads have come back. The ports were used by number, without
  // Zelvo_GetPort in this test, and must still be there to free.
  for (int port = 0; port < kShared; ++port) EXPECT_TRUE(Zelvo_FreePort(port));
}

}  // namespace
