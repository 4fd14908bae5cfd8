// Two callbacks at once, each of which wants what the other holds.
#include <ZelvoPlayer.h>
#include <Zelvoctl.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "tests/support/WaitFor.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/TemporaryFile.h"
#include "tests/zelvoctl/PortFunctions.h"

namespace {

using namespace std::chrono_literals;

// Brings two callbacks together and passes when the calls they make into the player come back.
// State lives in static atomics, because the callbacks are plain functions, and each test resets
// it at its start. Waiting for a counter serves the test thread as its end condition and the
// callbacks as a meeting point: both have to be inside before either calls across. The first test
// is different: there two callbacks of one port must never be inside together.
bool Reaches(const std::atomic<int>& count, int wanted) {
  return WaitFor([&] { return count >= wanted; });
}

// So many pictures a second are decoded on threads of the codec, and the sound beside them on the one that reads.
TEST(TwoCallbacks, ThatOfSoundKeepsThatOfPicturesOutAndReplacesIt) {
  constexpr uint32_t kSound = 101;
  constexpr int kTurns = 4;
  writers::OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
  uint32_t number = 0;
  for (const auto& frame : writers::ReadElementaryStream(TEST_DATA_DIR "/demux/h264.264")) {
    const bool key = frame.type == 'I';
    const writers::OwnBlock picture{key ? uint16_t{0x1003} : uint16_t{0x1004}, frame.data};
    writer.Group(
        {.number = number, .time = number, .type = key ? 0x1001u : 0x1003u, .blocks = {picture}, .frame_rate = 64});
    // Each picture is followed by a block of sound with the same number and time, so both kinds of
    // callback are due throughout the file.
    writer.Group({number, number, 0x1003, {{0x1001, writers::ByteString(320, 0x55)}}});
    ++number;
  }
  const writers::TemporaryFile file(writer.Bytes());
  static std::atomic<int> replaced;
  static std::atomic<bool> called, overlap;
  replaced = 0;
  called = overlap = false;
  // Static, so that the lambda can name itself without a capture when it registers itself again.
  static const ZelvoDecCB on_frame = [](int port, char*, int, FRAME_INFO* frame, void*, int) {
    // The exchange hands back the earlier value. If that is true, another call has entered and not
    // yet left.
    if (called.exchange(true)) overlap = true;
    if (frame->type == kSound && replaced != kTurns) {
      // The flag stays set during this sleep, so a picture callback that is let in meanwhile is
      // noticed as an overlap.
      std::this_thread::sleep_for(50ms);  // the picture before it gets ready
      replaced += Zelvo_SetDecCallBack(port, on_frame);
    }
    called = false;
  };
  int port = -1;
  ASSERT_TRUE(Zelvo_GetPort(&port));
  ASSERT_TRUE(Zelvo_OpenFile(port, file.Path()));
  ASSERT_TRUE(Zelvo_SetDecCallBack(port, on_frame));
  ASSERT_TRUE(Zelvo_PlaySoundShare(port));
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  ASSERT_TRUE(Reaches(replaced, kTurns));
  EXPECT_TRUE(Zelvo_FreePort(port));
  EXPECT_FALSE(overlap);
}

TEST(TwoCallbacks, OfTwoPortsCallEachOthersPort) {
  static int ports[2];
  static std::atomic<int> arrived, returned;
  arrived = returned = 0;
  static const auto call_other = [](DISPLAY_INFO* picture) {
    // Later pictures pass straight through; the first two arrivals are the ones that meet.
    if (++arrived > 2) return;
    Reaches(arrived, 2);
    // The comparison is the index: on ports[0] it is true and picks ports[1], on ports[1] it is
    // false and picks ports[0].
    Zelvo_RefreshPlay(ports[picture->port == ports[0]]);
    ++returned;
  };
  for (int& port : ports) ASSERT_TRUE(Zelvo_GetPort(&port));
  for (const int port : ports) {
    ASSERT_TRUE(Zelvo_OpenFile(port, kRecording));
    ASSERT_TRUE(Zelvo_SetDisplayCallBackEx(port, call_other, nullptr));
    ASSERT_TRUE(Zelvo_Play(port, nullptr));
  }
  ASSERT_TRUE(Reaches(returned, 2));
  for (const int port : ports) EXPECT_TRUE(Zelvo_FreePort(port));
}

// A decode callback is not taken away while it runs.
TEST(TwoCallbacks, OfTwoPlayersByHandleRemoveEachOther) {
  static void* players[2];
  static std::atomic<int> arrived, returned, obeyed;
  arrived = returned = obeyed = 0;
  const auto remove_other = [](void* player, const _MP_FRAME_INFO_*, void*, int) {
    if (++arrived > 2) return;
    Reaches(arrived, 2);
    // Picks the other player by the same kind of index, and counts the removal if it was accepted.
    obeyed += MP_RegisterDecodeCB(players[player == players[0]], nullptr, nullptr, 0) == MP_OK;
    ++returned;
  };
  for (const int i : {0, 1}) ASSERT_EQ(MP_CreateHandle(&players[i], 0, i), MP_OK);
  for (void* const player : players) {
    ASSERT_EQ(MP_OpenFile(player, kRecording), MP_OK);
    ASSERT_EQ(MP_RegisterDecodeCB(player, remove_other, nullptr, 0), MP_OK);
    ASSERT_EQ(MP_Play(player), MP_OK);
  }
  ASSERT_TRUE(Reaches(returned, 2));
  // Both callbacks are running when the removals are made, so one of them may be refused. Both
  // calls still have to return.
  EXPECT_GE(obeyed, 1);
  for (void* const player : players) {
    EXPECT_EQ(MP_Close(player), MP_OK);
    MP_DestroyHandle(player);
  }
}

}  // namespace
