#include <gtest/gtest.h>

#include <atomic>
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

bool IsAlive(void* handle) {
  uint16_t volume;
  return MP_GetVolume(handle, &volume) == MP_OK;
}

TEST(Handles, ArgumentsAreLookedAtBeforeTheHandle) {
  uint16_t volume;
  int stranger = 0xAA;
  EXPECT_EQ(MP_GetVolume(&stranger, nullptr), MP_E_PARAMETER);
  EXPECT_EQ(MP_GetVolume(&stranger, &volume), MP_E_HANDLE);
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
  EXPECT_EQ(MP_DestroyHandle(first), MP_OK);
  EXPECT_TRUE(IsAlive(first));
  {
    // It can't be ended from inside a callback, which may be its own.
    CallbackMark mark(CallbackKind::kOther);
    MP_DestroyHandle(Create(kSafe));
    EXPECT_TRUE(IsAlive(first));
  }
  void* const third = Create(kSafe);
  EXPECT_FALSE(IsAlive(first) && first != third);
  EXPECT_TRUE(IsAlive(second));
  MP_DestroyHandle(second);
  MP_DestroyHandle(third);
  MP_DestroyHandle(Create(kSafe));
}

// Whoever closes the player waits for its callbacks, and they call the player.
TEST(Handles, ACallbackIsRefusedWhereItWouldWaitForItself) {
  struct Slow : FakeSource {
    uint32_t Close() override {
      std::thread callback([this] {
        CallbackMark mark(CallbackKind::kOther);
        result = MP_Pause(player, 1);
      });
      callback.join();
      return MP_OK;
    }
    void* player = nullptr;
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
        MP_SetPlaySpeed(shared, 2);
        if (i == 0) {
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
