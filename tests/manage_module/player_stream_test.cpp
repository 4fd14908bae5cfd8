/*
 * Pushes numbered frames into a CMPManager as a stream and checks what a toy pipeline shows, and
 * when. Stream opens the player with a media header it builds, or with zeros that are no header;
 * then a test calls Play, pushes frames and may push an end mark. Without a header the format
 * comes from Stream_Inspect below, which two globals control. Pictures are shown in the
 * background, so tests wait with Toy::Until before they look at the result.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "ZelvoFile.h"
#include "common/MediaHeader.h"
#include "src/ManageModule/MPManager.h"
#include "tests/manage_module/ToyPipeline.h"
#include "tests/support/Measure.h"

namespace {

// The format that inspection recognises as soon as it sees so many bytes.
MULTIMEDIA_INFO g_format = {};
// UINT32_MAX means that the format is never found, 0 that the first look finds it. Being global,
// it keeps its value from test to test, so a test that opens without a header sets it first.
uint32_t g_bytes_needed = 0;

}  // namespace

// Stands for media inspection, which has tests of its own.
int Stream_Inspect(const uint8_t*, uint32_t length, MULTIMEDIA_INFO* info) {
  // With 40 needed and four bytes a push, lengths 4 to 36 are too short and the tenth chunk, at
  // 40, is recognised.
  if (length < g_bytes_needed) return 1;
  *info = g_format;
  return 0;
}

namespace {

struct Stream {
  // Open mode 0 is a live stream, which leaves out what is late, and 1 a recording that keeps its
  // pace.
  explicit Stream(uint32_t open_mode, Recording recording = {}) : toy(recording), player(nullptr, 0) {
    player.Init();
    player.SetStreamMode({1, open_mode});
  }
  uint32_t Open(const char* magic = "IMRZ") {
    _VEK_MEDIAINFO_ header = {};
    std::memcpy(header.magic, magic, 4);
    header.version = 0x102;
    header.system_format = static_cast<uint16_t>(toy.is.format);
    header.video_codec = kCodecH264;
    // RTP alone announces a session text, which then has to be pushed before the packets.
    header.session_text = toy.is.format == kFormatRtp ? 0x81 : 0;
    uint8_t bytes[_VEK_MEDIAINFO_::kSize];
    WriteMediaHeader(header, bytes);
    const _MP_STREAM_DATA_ record = {0, sizeof(bytes), bytes};
    const uint32_t result = player.OpenStream(&record);
    player.SetVideoWindow(nullptr, 0, 0);
    return result;
  }
  uint32_t OpenWithoutHeader() {
    uint8_t rubbish[39] = {};
    const _MP_STREAM_DATA_ record = {0, sizeof(rubbish), rubbish};
    const uint32_t result = player.OpenStream(&record);
    player.SetVideoWindow(nullptr, 0, 0);
    return result;
  }
  // The four bytes of the number are the whole frame. They lie on the stack, so the player can't
  // rely on the pointer after the call.
  uint32_t Push(uint32_t frame) {
    const _MP_STREAM_DATA_ data = {1, sizeof(frame), reinterpret_cast<uint8_t*>(&frame)};
    return player.InputData(&data, 0);
  }
  // A null pointer with length UINT32_MAX is the end mark; null with length 0 or 1 is an error.
  uint32_t PushEnd() {
    const _MP_STREAM_DATA_ data = {1, UINT32_MAX, nullptr};
    return player.InputData(&data, 0);
  }

  // Declared before the player, so it is built first and destroyed last.
  Toy toy;
  CMPManager player;
};

TEST(PlayerStream, PlaysOutAndSaysSo) {
  Stream stream(1, {.interval = 5});
  ASSERT_EQ(stream.Open(), MP_OK);
  ASSERT_EQ(stream.player.Play(), MP_OK);
  // Then none is ever too late to be shown.
  ASSERT_EQ(stream.player.SetPlaySpeed(-2), MP_OK);
  for (uint32_t i = 0; i < 20; ++i) ASSERT_EQ(stream.Push(i), MP_OK);
  uint8_t byte = 0;
  for (const _MP_STREAM_DATA_& nothing : {_MP_STREAM_DATA_{1, 0, &byte}, {1, 0, nullptr}, {1, 1, nullptr}}) {
    EXPECT_EQ(stream.player.InputData(&nothing, 0), MP_E_PARAMETER);
  }
  uint32_t waiting = 0;
  ASSERT_TRUE(Toy::Until([&] { return stream.toy.ShownCount() == 20; }));
  // 0 says that nothing is waiting but more may come; UINT32_MAX is expected only after the end
  // mark, once what was pushed has played out.
  EXPECT_EQ(stream.player.GetBufferValue(MP_BUFFER_SOURCE_WAITING, &waiting, 0), MP_OK);
  EXPECT_EQ(waiting, 0u) << "it may go on";
  ASSERT_EQ(stream.PushEnd(), MP_OK);
  EXPECT_TRUE(Toy::Until([&] {
    return stream.player.GetBufferValue(MP_BUFFER_SOURCE_WAITING, &waiting, 0) == MP_OK && waiting == UINT32_MAX;
  }));
}

// Sixteen seconds later in the recording.
TEST(PlayerStream, WhatFollowsTheEndPlaysAtOnce) {
  Stream stream(1, {.interval = 100});
  std::atomic<int> ends = 0;
  ASSERT_EQ(stream.Open(), MP_OK);
  stream.player.RegisterPlayEndCB([](void*, void* user, int) { ++*static_cast<std::atomic<int>*>(user); }, &ends);
  ASSERT_EQ(stream.player.Play(), MP_OK);
  for (const uint32_t first : {0u, 160u}) {
    const int64_t start = ZR_GetTickCount();
    // The second round starts at frame 160, which is due at 160 * 100 ms = 16 s. Waiting for that
    // moment would break the limit of 12 s, so play has to take its time anew after an end.
    for (uint32_t i = 0; i < 3; ++i) ASSERT_EQ(stream.Push(first + i), MP_OK);
    ASSERT_EQ(stream.PushEnd(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return ends == (first > 0 ? 2 : 1); }));
    const std::vector<Shown> shown = stream.toy.TakeShown();
    ASSERT_FALSE(shown.empty());
    EXPECT_EQ(shown[0].number, first);
    EXPECT_LT(shown[0].at - start, 12000);
  }
}

TEST(PlayerStream, ARecordingGoesOnAtItsPaceAfterItsDataStoppedComing) {
  for (const int ms : {100, 300, 700}) {
    SCOPED_TRACE(ms);
    Stream stream(1, {.interval = 10});
    ASSERT_EQ(stream.Open(), MP_OK);
    ASSERT_EQ(stream.player.Play(), MP_OK);
    ASSERT_EQ(stream.player.SetPlaySpeed(-2), MP_OK);
    for (uint32_t i = 0; i < 5; ++i) ASSERT_EQ(stream.Push(i), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return stream.toy.ShownCount() == 5; }));
    Toy::Until([] { return false; }, ms);
    stream.toy.TakeShown();
    for (uint32_t i = 5; i < 25; ++i) ASSERT_EQ(stream.Push(i), MP_OK);
    EXPECT_TRUE(Toy::Until([&] { return stream.toy.ShownCount() == 20; }));
    const std::vector<Shown> shown = stream.toy.TakeShown();
    // Twenty pictures of 10 ms at half speed span 19 * 20 = 380 ms. A player that made up for the
    // time without data would show them in a rush, in less than 200 ms.
    EXPECT_GT(shown.back().at - shown.front().at, 200);
  }
}

// How long the calls of a pause take.
void PushWhilePaused(bool waits_for_room, double& ms) {
  std::atomic<uint32_t> last = 0;
  Stream stream(0, {.waits_for_room = waits_for_room});
  stream.toy.on_display = [&](const Shown& shown) { last = shown.number; };
  EXPECT_EQ(stream.Open(), MP_OK);
  EXPECT_EQ(stream.player.Play(), MP_OK);
  for (uint32_t i = 0; i < 30; ++i) EXPECT_EQ(stream.Push(i), MP_OK);
  EXPECT_TRUE(Toy::Until([&] { return stream.toy.ShownCount() > 0; }));
  const int64_t start = ZR_GetTickCount();
  EXPECT_EQ(stream.player.Pause(), MP_OK);
  for (uint32_t i = 30; i < 100; ++i) EXPECT_EQ(stream.Push(i), MP_OK);
  // Drops the frames 30 to 99 pushed during the pause; otherwise they could come up after Resume,
  // and the first number shown would be below 100.
  EXPECT_EQ(stream.player.ResetBuffer(MP_BUFFER_SOURCE, 0), MP_OK);
  stream.toy.TakeShown();
  EXPECT_EQ(stream.player.Resume(), MP_OK);
  ms = static_cast<double>(ZR_GetTickCount() - start);
  for (uint32_t i = 100; i < 105; ++i) EXPECT_EQ(stream.Push(i), MP_OK);
  // A live stream leaves out what is late, but not the last one.
  EXPECT_TRUE(Toy::Until([&] { return last == 104; }));
  EXPECT_GE(stream.toy.TakeShownNumbers().front(), 100u);
}

TEST(PlayerStream, PushingGoesOnWhileThePlayerIsPaused) {
  for (const bool waits : {false, true}) {
    EXPECT_TRUE(KeepsBelow(200, [=](double& ms) { PushWhilePaused(waits, ms); })) << waits;
  }
}

// The test doesn't switch sound on, so nothing may be heard, and the last frame, 59, must still
// come through in both modes.
TEST(PlayerStream, SoundThatNobodyHearsHoldsNothingUp) {
  for (const uint32_t mode : {0u, 1u}) {
    std::atomic<uint32_t> last = 0;
    Stream stream(mode, {.interval = 5, .has_sound = true});
    stream.toy.on_display = [&](const Shown& shown) { last = shown.number; };
    ASSERT_EQ(stream.Open(), MP_OK);
    ASSERT_EQ(stream.player.Play(), MP_OK);
    for (uint32_t i = 0; i < 60; ++i) ASSERT_EQ(stream.Push(i), MP_OK);
    ASSERT_EQ(stream.PushEnd(), MP_OK);
    EXPECT_TRUE(Toy::Until([&] { return last == 59; })) << mode;
    EXPECT_TRUE(stream.toy.TakeHeard().empty());
  }
}

TEST(PlayerStream, FindsTheFormatOfAStreamWithoutAHeader) {
  struct Case {
    uint16_t format;
    uint32_t accepted;  // chunks that are answered with 0
    bool plays;         // also what was gathered
  };
  // Recognised with the tenth chunk.
  g_bytes_needed = 40;
  for (const Case& is : {Case{kFormatProgramStream, 20, true}, Case{kFormatMp4, 20, true}, Case{kFormatAvi, 9, false},
                         Case{kFormatNone, 20, false}}) {
    g_format = {};
    g_format.system_format = is.format;
    g_format.video_codec = kCodecH264;
    std::atomic<uint32_t> last = 0;
    Stream stream(1, {.group = 10, .interval = 5, .format = is.format});
    stream.toy.on_display = [&](const Shown& shown) { last = shown.number; };
    ASSERT_EQ(stream.OpenWithoutHeader(), MP_OK);
    EXPECT_EQ(stream.player.Play(), MP_OK);
    // AVI is accepted for nine chunks while it is unknown and refused from the tenth on, which
    // makes 9. With kFormatNone each chunk is accepted, but nothing is shown.
    uint32_t accepted = 0;
    for (uint32_t i = 0; i < 20; ++i) accepted += stream.Push(i) == MP_OK;
    EXPECT_EQ(accepted, is.accepted);
    EXPECT_TRUE(!is.plays || Toy::Until([&] { return last == 19; })) << is.format;
    const std::vector<uint32_t> shown = stream.toy.TakeShownNumbers();
    // A first picture 0 proves that the chunks gathered before the format was known were played
    // too; UINT32_MAX stands for an empty list.
    EXPECT_EQ(shown.empty() ? UINT32_MAX : shown[0], is.plays ? 0 : UINT32_MAX) << is.format;
  }
}

TEST(PlayerStream, EndsWhenItsFormatIsNeverFound) {
  g_bytes_needed = UINT32_MAX;
  Stream stream(1);
  ASSERT_EQ(stream.OpenWithoutHeader(), MP_OK);
  // Needs no atomic, as the callback has to run within PushEnd: the 1 is read right after it,
  // without waiting.
  int ends = 0;
  stream.player.RegisterPlayEndCB([](void*, void* count, int) { ++*static_cast<int*>(count); }, &ends);
  EXPECT_EQ(stream.player.Play(), MP_OK);
  for (uint32_t i = 0; i < 20; ++i) EXPECT_EQ(stream.Push(i), MP_OK);
  EXPECT_EQ(ends, 0);
  EXPECT_EQ(stream.PushEnd(), MP_OK);
  EXPECT_EQ(ends, 1);
}

TEST(PlayerStream, TakesTheSessionTextBeforeThePackets) {
  Stream stream(0, {.interval = 5, .format = kFormatRtp});
  ASSERT_EQ(stream.Open(), MP_OK);
  ASSERT_EQ(stream.player.Play(), MP_OK);
  // Twelve bytes go before the text, which starts at v=0. A push of just those is refused, and the
  // player still takes the whole text afterwards.
  std::string text = "123456789012v=0\r\nm=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n";
  const auto push = [&](uint32_t length) {
    const _MP_STREAM_DATA_ data = {1, length, reinterpret_cast<uint8_t*>(text.data())};
    return stream.player.InputData(&data, 0);
  };
  EXPECT_EQ(push(12), MP_E_PARAMETER);
  EXPECT_EQ(push(static_cast<uint32_t>(text.size())), MP_OK);
  EXPECT_EQ(stream.Push(0), MP_OK);
  EXPECT_TRUE(Toy::Until([&] { return stream.toy.ShownCount() == 1; }));
}

TEST(PlayerStream, OpeningClosesWhatPlaysAndKeepsTheOpenMode) {
  for (const bool paused : {false, true}) {
    std::atomic<uint32_t> last = 0;
    Stream stream(1, {.interval = 5});
    stream.toy.on_display = [&](const Shown& shown) { last = shown.number; };
    EXPECT_EQ(stream.player.SetStreamMode({9, 1}), MP_E_PARAMETER);
    // No thread count is as good as one.
    ASSERT_EQ(stream.player.SetStreamMode({0, 1}), MP_OK);
    ASSERT_EQ(stream.player.OpenFile("toy"), MP_OK);
    stream.player.SetVideoWindow(nullptr, 0, 0);
    ASSERT_EQ(stream.player.Play(), MP_OK);
    ASSERT_TRUE(Toy::Until([&] { return stream.toy.ShownCount() > 0; }));
    if (paused) stream.player.Pause();

    // Nothing closes the file first, so OpenStream has to end its play, or its pause, itself. The
    // open mode set before the file was opened must survive both openings.
    ASSERT_EQ(stream.Open(), MP_OK);
    _MP_STREAM_PARA_ para = {};
    EXPECT_EQ(stream.player.GetStreamMode(&para), MP_OK);
    EXPECT_EQ(para.open_mode, 1u);
    ASSERT_EQ(stream.player.Play(), MP_OK);
    ASSERT_EQ(stream.Push(500), MP_OK);
    EXPECT_TRUE(Toy::Until([&] { return last == 500; }));
  }
}

TEST(PlayerStream, AFilePlayerTakesNoData) {
  Stream stream(0);
  ASSERT_EQ(stream.player.OpenFile("toy"), MP_OK);
  EXPECT_EQ(stream.Push(0), MP_E_ORDER);
}

TEST(PlayerStream, AFileOpensAfterAStreamWhoseFormatWasNeverFound) {
  // Inspection answers at the first push: AVI is refused there, while kFormatNone keeps the player
  // gathering. Neither state may get in the way when a file is opened next.
  g_bytes_needed = 0;
  for (const uint16_t format : {kFormatNone, kFormatAvi}) {
    g_format = {};
    g_format.system_format = format;
    Stream stream(0);
    ASSERT_EQ(stream.OpenWithoutHeader(), MP_OK);
    EXPECT_EQ(stream.Push(0), format == kFormatAvi ? MP_E_NOT_SUPPORTED : MP_OK);
    EXPECT_EQ(stream.player.OpenFile("toy"), MP_OK) << format;
    EXPECT_EQ(stream.Push(0), MP_E_ORDER);
  }
}

}  // namespace
