/*
 * Drives the player's C interface through its handles and checks which calls are accepted at each
 * point of a player's life. Fake sources and renderers, put in through the global g_factories, let
 * a test run its own code inside a player's Close or answer for a view. A player made with kDirect
 * is gone once destroyed, while one made with kSafe lingers until a later creation, so several
 * tests end by making and destroying one more. Tests that set g_factories must clear it again,
 * since it is shared and some of its lambdas refer to locals.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <new>
#include <set>
#include <thread>
#include <vector>

#include "ZelvoPlayer.h"
#include "common/CallbackMark.h"
#include "tests/manage_module/FakeModules.h"

namespace {

constexpr _THREAD_STATUS_ kSafe = 0;
constexpr _THREAD_STATUS_ kDirect = 1;

void* Create(_THREAD_STATUS_ mode) {
  void* handle = nullptr;
  EXPECT_EQ(MP_CreateHandle(&handle, mode, 0), MP_OK);
  return handle;
}

// Any refusal counts as dead. The address may meanwhile belong to a newer player, and then the
// answer is about that one.
bool IsAlive(void* handle) {
  uint16_t volume;
  return MP_GetVolume(handle, &volume) == MP_OK;
}

TEST(Handles, ArgumentsAreLookedAtBeforeTheHandle) {
  uint16_t volume;
  int stranger = 0xAA;
  EXPECT_EQ(MP_GetVolume(&stranger, nullptr), MP_E_PARAMETER);
  EXPECT_EQ(MP_GetVolume(&stranger, &volume), MP_E_HANDLE);
  // Here the handle is judged first: 2 is a bad argument too, as the live player below shows, yet
  // the answer is MP_E_HANDLE.
  EXPECT_EQ(MP_Pause(nullptr, 2), MP_E_HANDLE);
  EXPECT_EQ(MP_GetSystemTime(nullptr, nullptr), MP_E_PARAMETER);
  EXPECT_EQ(MP_CalculateFiletimeByGolbeTime(nullptr, nullptr, nullptr), 0u);
  EXPECT_EQ(MP_CreateHandle(nullptr, kDirect, 0), MP_E_PARAMETER);
  EXPECT_EQ(MP_DestroyHandle(nullptr), MP_E_HANDLE);

  void* const player = Create(kDirect);
  EXPECT_EQ(MP_Pause(player, 2), MP_E_PARAMETER);
  EXPECT_EQ(MP_DestroyHandle(player), MP_OK);
  EXPECT_EQ(MP_DestroyHandle(player), MP_E_HANDLE);
  EXPECT_FALSE(IsAlive(player));
}

TEST(Handles, ASafePlayerLivesUntilTheNextIsMade) {
  void* const first = Create(kSafe);
  void* const second = Create(kSafe);
  EXPECT_EQ(MP_DestroyHandle(first), MP_OK);
  // The second destruction succeeds as well, because the player is only waiting for its end and
  // its handle is still known.
  EXPECT_EQ(MP_DestroyHandle(first), MP_OK);
  EXPECT_TRUE(IsAlive(first));
  {
    // It can't be ended from inside a callback, which may be its own.
    CallbackMark mark(CallbackKind::kOther);
    // A creation would normally end first, but this thread is marked as being in a callback, so
    // first has to survive it.
    MP_DestroyHandle(Create(kSafe));
    EXPECT_TRUE(IsAlive(first));
  }
  void* const third = Create(kSafe);
  // third may have been given the address of first, and then the handle is rightly alive again.
  EXPECT_FALSE(IsAlive(first) && first != third);
  EXPECT_TRUE(IsAlive(second));
  MP_DestroyHandle(second);
  MP_DestroyHandle(third);
  MP_DestroyHandle(Create(kSafe));
}

// Runs act while its player is being closed. act must be set before that, since calling an empty
// std::function throws.
struct ActsOnClose : FakeSource {
  uint32_t Close() override {
    act();
    return MP_OK;
  }
  std::function<void()> act;
};

// A new player often gets the address of one that has just gone.
TEST(Handles, ALateDestructionHitsNoOtherPlayer) {
  void* const players[2] = {Create(kSafe), Create(kSafe)};
  const auto source = std::make_shared<ActsOnClose>();
  // Closing the first player destroys the second once more. If that one had already ended and a
  // new player had its address, the new one would be hit.
  source->act = [&] { MP_DestroyHandle(players[1]); };
  g_factories.file_source = [&](ISourceStage*) { return source; };
  ASSERT_EQ(MP_OpenFile(players[0], "film"), MP_OK);
  g_factories = {};
  for (void* const player : players) MP_DestroyHandle(player);
  std::set<void*> made;
  for (int i = 0; i < 3; ++i) made.insert(Create(kSafe));
  // The set also catches a handle given out twice: it would then hold fewer than three.
  EXPECT_EQ(std::ranges::count_if(made, IsAlive), 3);
  for (void* const player : made) MP_DestroyHandle(player);
}

TEST(Handles, LackOfMemoryIsAnAnswer) {
  void* const player = Create(kSafe);
  // The exception must not cross the C interface; it has to come out as a result code, with the
  // player still fit to be destroyed.
  g_factories.file_source = [](ISourceStage*) -> std::shared_ptr<ISource> { throw std::bad_alloc(); };
  EXPECT_EQ(MP_OpenFile(player, "film"), MP_E_NO_MEMORY);
  g_factories = {};
  MP_DestroyHandle(player);
}

TEST(Handles, ADragInAnotherViewFollowsHowThatOneHangs) {
  // A view's number is its type.
  struct Views : FakeRenderer {
    uint32_t FEC_GetParam(int view, tagFECParam* param) override { return param->type = view, MP_OK; }
  };
  g_factories.renderer = [](IRendererStage*, uint32_t, void*) { return std::make_shared<Views>(); };
  void* const player = Create(kDirect);
  MP_SetVideoWindow(player, nullptr, 0, 0);
  struct Case {
    uint32_t other;
    tagPTZParam to;
    uint32_t result;
    tagPTZParam moved;
  };
  // The drag is 0.1 each way, and the first case moves the point by half of it, from (0.6, 0.5) to
  // (0.65, 0.55). View 0x203 turns the vertical part round and gives 0.45. View 0x103 refuses an x
  // of 1.1, which the 0x20x views accept.
  for (const Case& is :
       {Case{0x201, {1.1f, 0.6f}, MP_OK, {0.65f, 0.55f}}, Case{0x202, {1.1f, 0.6f}, MP_OK, {0.53f, 0.55f}},
        Case{0x203, {1.1f, 0.6f}, MP_OK, {0.65f, 0.45f}}, Case{0x103, {0.9f, 0.6f}, MP_OK, {0.55f, 0.55f}},
        Case{0x103, {1.1f, 0.6f}, MP_E_PARAMETER, {0, 0}}}) {
    // Starts at zero, which is what the refused case expects to find afterwards.
    tagPTZParam moved = {};
    EXPECT_EQ(MP_FEC_PTZ2WindowEx(player, 0x101, is.other, {0.6f, 0.5f}, {1, 0.5f}, is.to, &moved.x, &moved.y),
              is.result);
    EXPECT_NEAR(moved.x, is.moved.x, 1e-5) << is.other;
    EXPECT_NEAR(moved.y, is.moved.y, 1e-5) << is.other;
  }
  MP_DestroyHandle(player);
  g_factories = {};
}

// Whoever closes the player waits for its callbacks, and they call the player.
TEST(Handles, ACallbackIsRefusedWhereItWouldWaitForItself) {
  struct Slow : FakeSource {
    uint32_t Close() override {
      // Close waits for this thread, so a Pause that waited for the closing player would never
      // return. It must be refused at once; the join also makes result ready to read.
      std::thread callback([this] {
        CallbackMark mark(CallbackKind::kOther);
        result = MP_Pause(player, 1);
      });
      callback.join();
      return MP_OK;
    }
    void* player = nullptr;
    // Starts as MP_OK, so the test fails if the callback never ran.
    uint32_t result = MP_OK;
  };
  const auto source = std::make_shared<Slow>();
  g_factories.file_source = [&](ISourceStage*) { return source; };
  source->player = Create(kSafe);
  ASSERT_EQ(MP_OpenFile(source->player, "film"), MP_OK);
  EXPECT_EQ(MP_Close(source->player), MP_OK);
  EXPECT_EQ(source->result, MP_E_ORDER);
  MP_DestroyHandle(source->player);
  g_factories = {};
}

TEST(Handles, ManyThreadsMakeCallAndDestroyPlayers) {
  std::vector<std::thread> threads;
  std::atomic<void*> shared = Create(kSafe);
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      for (int n = 0; n < 200; ++n) {
        void* const mine = Create(i % 2 ? kDirect : kSafe);
        EXPECT_TRUE(IsAlive(mine));
        // Thread 0 may be destroying this very player, so either answer is right and the result
        // isn't checked.
        MP_SetPlaySpeed(shared, 2);
        if (i == 0) {
          // The exchange hands each old player to exactly one destruction. Thread 0 makes only
          // kSafe players, so shared never holds a direct one.
          MP_DestroyHandle(shared.exchange(mine));
        } else {
          MP_DestroyHandle(mine);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  MP_DestroyHandle(shared);
  MP_DestroyHandle(Create(kSafe));
}

}  // namespace
