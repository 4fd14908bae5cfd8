// Twice the frame rate, which only the functions by handle offer.
#include <ZelvoPlayer.h>
#include <gtest/gtest.h>

#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using Times = std::vector<int>;

// The calendar times, in ms, of what comes on screen.
Times PlayDoubled(const std::function<void(void* player)>& prepare) {
  const writers::TemporaryFile file(ReadRecording("large.ps"));
  Times times;
  std::atomic<bool> ended = false;
  void* player = nullptr;
  EXPECT_EQ(MP_CreateHandle(&player, 1, 0), MP_OK);
  EXPECT_EQ(MP_OpenFile(player, file.Path()), MP_OK);
  MP_SetVideoWindow(player, nullptr, 0, 0);
  MP_RegisterDisplayCB(
      player,
      [](void*, const _MP_FRAME_INFO_* frame, void* user, int, int) {
        static_cast<Times*>(user)->push_back(frame->system_time.millisecond);
      },
      &times, 0, 0);
  MP_RegisterPlayEndCB(
      player, [](void*, void* user, int) { *static_cast<std::atomic<bool>*>(user) = true; }, &ended);
  prepare(player);
  EXPECT_EQ(MP_MotionFlow(player, 1), MP_OK);
  EXPECT_EQ(MP_Play(player), MP_OK);
  EXPECT_TRUE(WaitFor([&] { return ended.load(); }));
  MP_DestroyHandle(player);
  return times;
}

// The clock of a group leaves no picture out, however busy the machine.
TEST(Doubling, PutsPicturesHalfwayWithAnyDisplayBuffer) {
  for (const uint32_t buffer : {1, 6}) {
    const Times times = PlayDoubled([=](void* player) {
      EXPECT_EQ(MP_SetSyncGroup(player, 0), MP_OK);
      EXPECT_EQ(MP_SetBufferValue(player, MP_BUFFER_VIDEO, buffer, 0), MP_OK);
    });
    EXPECT_EQ(times, (Times{0, 20, 40, 60, 80, 100, 120, 140, 160})) << buffer;
  }
}

TEST(Doubling, WorksAtASteadyFrameRate) {
  EXPECT_EQ(PlayDoubled([](void* player) { MP_SetDisplayMode(player, 0); }),
            (Times{0, 20, 40, 60, 80, 100, 120, 140, 160}));
}

}  // namespace
