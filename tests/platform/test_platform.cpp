/*
 * Checks the platform layer against the real system: files, aligned memory, recursive locks,
 * threads, timers and library loading. Each test makes its own handles, and what they return for
 * misuse is checked along with normal use. Success isn't the same number everywhere: closing a
 * file or destroying a timer gives 0, while loading a library gives 1. Callbacks share a struct on
 * the test's stack, so a test must see its thread or timer ended before it returns.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <thread>

#include "ZR_CrossPlatformLib/ZR_IO.h"
#include "ZR_CrossPlatformLib/ZR_Library.h"
#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "tests/support/Measure.h"

namespace {

using namespace std::chrono_literals;

TEST(Files, PositionsBeyondFourGigabytes) {
  std::string path = testing::TempDir() + "zelvo_big_file." + std::to_string(getpid());
  ZR_FILE file = ZR_OpenFile(path.c_str(), kOpenWriteRead);
  ASSERT_TRUE(file);
  // More than 2^32, so a position cut to 32 bits would come back as another number.
  constexpr int64_t kFar = 5'000'000'000;
  EXPECT_EQ(ZR_Seek(file, kFar, kSeekStart), kFar);
  EXPECT_EQ(ZR_WriteFile(file, 3, "end"), 3u);
  EXPECT_EQ(ZR_Seek(file, 100, kSeekStart), 100);
  EXPECT_EQ(ZR_GetFileSize(file), kFar + 3);
  // An unknown mode gives 4294967295 as a positive 64-bit number, unlike the -1 of a seek to
  // before the start. Neither moves the position, which is still 100 two lines on.
  EXPECT_EQ(ZR_Seek(file, 0, static_cast<ZR_IO_SEEK_MODE>(3)), 0xFFFFFFFF);
  EXPECT_EQ(ZR_Seek(file, -101, kSeekCurrent), -1);
  EXPECT_EQ(ZR_Seek(file, 0, kSeekCurrent), 100);
  EXPECT_EQ(ZR_Seek(file, -3, kSeekEnd), kFar);
  char text[8] = {};
  EXPECT_EQ(ZR_ReadFile(file, 8, text), 3u);
  EXPECT_STREQ(text, "end");
  EXPECT_EQ(ZR_CloseFile(file), 0);
  std::remove(path.c_str());
  for (uint32_t mode : {0u, 7u}) EXPECT_FALSE(ZR_OpenFile(path.c_str(), static_cast<ZR_IO_OPEN_MODE>(mode)));
  // The file was removed above, so opening it for reading fails unless one of the refused modes
  // created it anew.
  EXPECT_FALSE(ZR_OpenFile(path.c_str(), kOpenRead)) << "an unknown mode must create no file";
}

TEST(Memory, AlignedBlocks) {
  for (size_t alignment : {0, 1, 2, 4, 8, 16, 64, 4096}) {
    void* block = ZR_Aligned_Malloc(100, alignment);
    ASSERT_TRUE(block);
    // Alignments below 8, even 0, still have to give a multiple of 8.
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % std::max<size_t>(alignment, 8), 0u) << alignment;
    ZR_MemorySet(block, 0xFF, 100);
    ZR_Aligned_Free(block);
  }
  // 48 is not a power of two. The sizes after it are so near the limit that adding room for the
  // alignment would wrap around to a small block.
  EXPECT_FALSE(ZR_Aligned_Malloc(100, 48));
  for (size_t size : {SIZE_MAX, SIZE_MAX - 64, SIZE_MAX - 71}) EXPECT_FALSE(ZR_Aligned_Malloc(size, 64)) << size;
}

TEST(Threads, MutexIsFreeAfterAsManyLeaves) {
  CMPMutex mutex;
  // Tries from another thread, because the mutex lets its owner in again and a try from this one
  // would succeed.
  auto other_gets_it = [&] {
    bool got = false;
    std::thread([&] {
      got = mutex.try_lock();
      if (got) mutex.unlock();
    }).join();
    return got;
  };
  {
    CMPLock outer(mutex);
    {
      CMPLock inner(mutex);
      EXPECT_FALSE(other_gets_it());
    }
    EXPECT_FALSE(other_gets_it());
    // Leaving early must also keep the destructor from leaving a second time.
    outer.Leave();
    EXPECT_TRUE(other_gets_it());
  }
  EXPECT_TRUE(other_gets_it());
}

TEST(Threads, WaitingForItselfFails) {
  struct Shared {
    std::atomic<ZR_THREAD> self{};
    int result = 0;
  } shared;
  shared.self = ZR_CreateThread(
      nullptr,
      [](void* argument) -> void* {
        // The new thread may run before its handle has been stored, so it waits for the handle
        // first.
        auto& data = *static_cast<Shared*>(argument);
        while (!data.self) std::this_thread::sleep_for(1ms);
        data.result = ZR_WaitForThreadEnd(data.self);
        return nullptr;
      },
      &shared);
  ASSERT_EQ(ZR_WaitForThreadEnd(shared.self), 0);
  EXPECT_NE(shared.result, 0);
  EXPECT_EQ(ZR_DestroyThread(shared.self), 0);
  EXPECT_EQ(ZR_DestroyThread(nullptr), 1);
  EXPECT_EQ(ZR_WaitForThreadEnd(nullptr), 0);
}

// How far the calls are behind the clock.
void CallEveryTenth(double& ms) {
  // Ten ms periods over 500 ms should give about 50 calls. If the callback's 4 ms were added,
  // there would be about 35, which is 150 ms behind and over the limit of 50.
  struct Calls {
    std::atomic<int> count{0};
  } calls;
  auto start = std::chrono::steady_clock::now();
  ZR_TIMER timer = ZR_CreateTimer(
      kTimerPeriodic, 10,
      [](void* user) {
        ++static_cast<Calls*>(user)->count;
        std::this_thread::sleep_for(4ms);  // a callback's own time doesn't lengthen the period
      },
      &calls);
  ASSERT_TRUE(timer);
  uint32_t walked;
  EXPECT_EQ(ZR_GetTimerWalked(timer, &walked), 1);
  // A periodic timer runs from its creation, and starting it gives 1, where a stopwatch gives 0.
  EXPECT_EQ(ZR_StartTimer(timer), 1);
  std::this_thread::sleep_for(500ms);
  EXPECT_EQ(ZR_ChangeInterval(timer, 60'000), 0);
  auto before_end = std::chrono::steady_clock::now();
  int count = calls.count;
  ms = std::abs(std::chrono::duration<double, std::milli>(before_end - start).count() - count * 10);
  EXPECT_EQ(ZR_DestroyTimer(timer), 0);
  EXPECT_LT(std::chrono::steady_clock::now() - before_end, 50s) << "destroying must not wait for the period's end";
}

TEST(Timers, PeriodDoesNotDrift) {
  EXPECT_TRUE(KeepsBelow(50, CallEveryTenth));
}

TEST(Timers, MayDestroyItselfAndNeverSpins) {
  struct Shared {
    std::atomic<ZR_TIMER> timer{};
    std::atomic<int> calls{0};
    std::atomic<bool> destroyed{false};
  } shared;
  auto start = std::chrono::steady_clock::now();
  shared.timer = ZR_CreateTimer(
      kTimerPeriodic, 0,
      [](void* user) {
        auto& data = *static_cast<Shared*>(user);
        // The timer may call before its handle is stored, so the callback keeps counting until
        // there is one to destroy.
        if (++data.calls < 20 || !data.timer) return;
        EXPECT_EQ(ZR_DestroyTimer(data.timer), 0);
        data.destroyed = true;
      },
      &shared);
  while (!shared.destroyed) std::this_thread::sleep_for(1ms);
  // Twenty calls with a period of 0 must still take 15 ms, which a busy loop would not.
  EXPECT_GE(std::chrono::steady_clock::now() - start, 15ms);
  int calls = shared.calls;
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(shared.calls, calls);
}

TEST(Timers, Stopwatch) {
  ZR_TIMER watch = ZR_CreateTimer(kTimerStopwatch, 0, nullptr, nullptr);
  EXPECT_EQ(ZR_StartTimer(watch), 0);
  std::this_thread::sleep_for(100ms);
  uint32_t ms = 0;
  EXPECT_EQ(ZR_GetTimerWalked(watch, &ms), 0);
  EXPECT_GE(ms, 100u);
  EXPECT_LT(ms, 60000u);
  EXPECT_TRUE(KeepsBelow(100, [&](double& since_reset) {
    EXPECT_EQ(ZR_ResetTimer(watch), 0);
    EXPECT_EQ(ZR_GetTimerWalked(watch, &ms), 0);
    since_reset = ms;
  }));
  EXPECT_EQ(ZR_GetTimerWalked(watch, nullptr), 1);
  EXPECT_EQ(ZR_DestroyTimer(watch), 0);
}

TEST(Libraries, OnlyFromTheOwnFolder) {
  void* library = nullptr;
  // The system's loader would find this name, but a library from elsewhere is refused and the
  // handle stays null.
  EXPECT_EQ(ZR_LoadLibrary(&library, "libm.so.6"), 0) << "found by search path";
  EXPECT_FALSE(library);
  ASSERT_EQ(ZR_LoadLibrary(&library, "libplatform_sibling.so"), 1);
  auto answer = reinterpret_cast<int (*)()>(ZR_GetFunction(library, "Answer"));
  ASSERT_TRUE(answer);
  EXPECT_EQ(answer(), 42);
  EXPECT_FALSE(ZR_GetFunction(library, "NoSuchFunction"));
  EXPECT_EQ(ZR_LoadLibrary(&library, "no such file"), 1) << "a loaded library stays";
  EXPECT_EQ(ZR_FreeLibrary(library), 1);
}

}  // namespace
