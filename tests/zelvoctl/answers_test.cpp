// What functions answer, and the reason that they leave.
#include <Zelvoctl.h>
#include <gtest/gtest.h>

#include <atomic>

#include "tests/support/WaitFor.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/PacketList.h"
#include "tests/zelvoctl/PortFunctions.h"

namespace {

// Runs the C functions on a port and compares both the answer and the error code that the port
// keeps. The fixture takes a port before a test and frees it afterwards, so a test may end with a
// file or stream still open. Registered callbacks serve as probes: whether a second registration
// is refused shows whether an earlier one is still in force. The order of calls therefore matters,
// since opening, closing and a new stream header change what the next call may do.
constexpr unsigned kSourceBuffer = 1 << 20;

class Answers : public testing::Test {
 protected:
  Answers() { Zelvo_GetPort(&port_); }
  ~Answers() override { Zelvo_FreePort(port_); }

  // An ASSERT in a helper returns from the helper alone, so after a failure here the test itself
  // goes on and reports its later checks as well.
  void Play() {
    ASSERT_TRUE(Zelvo_OpenFile(port_, kRecording));
    ASSERT_TRUE(Zelvo_Play(port_, nullptr));
  }
  int OpenStream(const writers::ByteString& header) {
    return Zelvo_OpenStream(port_, header.data(), static_cast<unsigned>(header.size()), kSourceBuffer);
  }
  int Push(const writers::ByteString& data) {
    return Zelvo_InputData(port_, data.data(), static_cast<unsigned>(data.size()));
  }
  // The reason set beforehand has to be replaced by the refused call. Without it, a function that
  // returns 0 but sets no error would pass whenever the row before it expected the same code.
  // Answers of 0 and below count as refusals.
  template <class Call>
  void ExpectRefused(unsigned error, const char* text, Call call) {
    Zelvo_FEC_DelPort(port_, 0);  // leaves a reason that nothing else has
    EXPECT_LE(call(), 0) << text;
    EXPECT_EQ(Zelvo_GetLastError(port_), error) << text;
  }
  // Steps until there are no more.
  int Count(int (*step)(int)) {
    // The step that is refused ends the loop and is not counted.
    int steps = 0;
    while (step(port_)) ++steps;
    return steps;
  }

  int port_ = -1;
};

TEST_F(Answers, RefuseWithAReason) {
  Play();
  // Fills the place of the display callback, as line by line below the draw function does for its
  // own. The ORDER_ERROR expected from Zelvo_SetDisplayCallBackEx and Zelvo_RegisterIVSDrawFunCB
  // rests on these two registrations.
  Zelvo_SetDisplayCallBack(port_, [](int, char*, int, int, int, int, int, int) {});
  FRAME_POS position;
  float rate;
  unsigned size;
  unsigned char byte;
  const auto on_display = [](DISPLAY_INFO*) {};
  const auto on_encrypted = [](int, ENCRYPT_INFO*, void*, int) {};
  const auto on_draw = [](int, void*, void*) {};
  const auto on_analysis = [](int, void*, FRAME_INFO*, SYNCDATA_INFO*, void*) {};
  ASSERT_TRUE(Zelvo_RegisterDrawFun(port_, on_draw, nullptr));

// The text of the call goes into the failure message, and the cast brings answers of different
// types to the int that the helper compares with 0.
#define REFUSED(error, call) ExpectRefused(error, #call, [&] { return static_cast<int>(call); })
  REFUSED(ZELVO_PARA_OVER, Zelvo_Pause(port_, 2));
  REFUSED(ZELVO_PARA_OVER, Zelvo_SetTimerType(port_, 3));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetTimerType(port_, nullptr));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetKeyFramePos(port_, 0, 3, &position));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetNextKeyFramePos(port_, 0, 1, nullptr));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetFileTimeEx(port_, &size, nullptr));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetPictureSize(port_, nullptr, nullptr));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetCurrentFrameRateEx(port_, nullptr));
  // Values out of range and values without support have different reasons: 5 is the first kind, 2
  // the second.
  REFUSED(ZELVO_PARA_OVER, Zelvo_ResetBuffer(port_, 5));
  REFUSED(ZELVO_NOT_SUPPORTED, Zelvo_ResetBuffer(port_, 2));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetBufferValue(port_, 7));
  REFUSED(ZELVO_ORDER_ERROR, Zelvo_StopSoundShare(port_));
  REFUSED(ZELVO_PARA_OVER, Zelvo_ThrowBFrameNum(port_, 3));
  REFUSED(ZELVO_PARA_OVER, Zelvo_SetDecodeFrameType(port_, 7));
  REFUSED(ZELVO_PARA_OVER, Zelvo_SetDisplayEngine(port_, 8));
  REFUSED(ZELVO_NOT_SUPPORTED, Zelvo_RenderPrivateData(port_, 0, 1));
  REFUSED(ZELVO_PARA_OVER, Zelvo_SetVideoWindow(port_, 1, &rate));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetBMP(port_, nullptr, 0, &size));
  REFUSED(ZELVO_PARA_OVER, Zelvo_GetJPEG(port_, &byte, 1, nullptr));
  // Four values of 128 pass the range check and meet NOT_SUPPORTED. With one of them at 129 the
  // answer is PARA_OVER, so the range is judged first.
  REFUSED(ZELVO_NOT_SUPPORTED, Zelvo_SetColor(port_, 0, 128, 128, 128, 128));
  REFUSED(ZELVO_PARA_OVER, Zelvo_SetColor(port_, 0, 129, 128, 128, 128));
  REFUSED(ZELVO_NOT_SUPPORTED, Zelvo_GetLastKeyDataSize(port_));
  REFUSED(ZELVO_PARA_OVER, Zelvo_SetDecCBStream(port_, 4));
  REFUSED(ZELVO_PARA_OVER, Zelvo_RegisterDrawFunEx(port_, 4, on_draw, nullptr));
  REFUSED(ZELVO_ORDER_ERROR, Zelvo_RegisterIVSDrawFunCB(port_, on_analysis, nullptr));
  REFUSED(ZELVO_ORDER_ERROR, Zelvo_SetDisplayCallBackEx(port_, on_display, nullptr));
  REFUSED(ZELVO_ORDER_ERROR, Zelvo_SetEncryptTypeCallBack(port_, 0, on_encrypted, nullptr));
  REFUSED(ZELVO_NOT_SUPPORTED, Zelvo_SetAdditionDataCallBack(port_, 8, nullptr, nullptr));
  Zelvo_FEC_DelPort(port_, 1);
  EXPECT_EQ(Zelvo_GetLastError(port_), ZELVO_FISHEYE_ERROR + 1u);
#undef REFUSED
}

// Four steps up from normal reach the top, and eight down from there reach the bottom. After the
// return to normal, four more lead down again: 4 + 1 + 4 = 9 speeds.
TEST_F(Answers, SpeedHasNineSteps) {
  EXPECT_FALSE(Zelvo_Play(port_, nullptr));
  EXPECT_EQ(Zelvo_GetLastError(port_), unsigned{ZELVO_ORDER_ERROR});
  Play();
  EXPECT_EQ(Count(Zelvo_Fast), 4);
  EXPECT_EQ(Count(Zelvo_Slow), 8);
  EXPECT_TRUE(Zelvo_SpeedNormal(port_));
  EXPECT_EQ(Count(Zelvo_Slow), 4);
}

TEST_F(Answers, ClosingForgetsSettings) {
  Play();
  EXPECT_TRUE(Zelvo_RegisterDrawFun(
      port_, [](int, void*, void*) {}, nullptr));
  // The refusal must leave the file open, or Zelvo_CloseFile below would have nothing to close.
  EXPECT_FALSE(Zelvo_CloseStream(port_)) << "a file is open";
  EXPECT_EQ(Zelvo_GetLastError(port_), unsigned{ZELVO_ORDER_ERROR});
  EXPECT_TRUE(Zelvo_CloseFile(port_));
  // RefuseWithAReason expects this call to fail while a draw function is registered. It succeeds
  // here because closing the file dropped that function.
  EXPECT_TRUE(Zelvo_RegisterIVSDrawFunCB(
      port_, [](int, void*, FRAME_INFO*, SYNCDATA_INFO*, void*) {}, nullptr));

  ASSERT_TRUE(Zelvo_OpenFile(port_, kRecording));
  // The call accepts 10, but 6 is read back while the file is open. The 15 set next is read after
  // the close, so this setting outlives the file.
  EXPECT_TRUE(Zelvo_SetDisplayBuf(port_, 10));
  EXPECT_EQ(Zelvo_GetDisplayBuf(port_), 6);
  EXPECT_TRUE(Zelvo_SetDisplayBuf(port_, 15));
  EXPECT_TRUE(Zelvo_CloseFile(port_));
  EXPECT_EQ(Zelvo_GetDisplayBuf(port_), 15);
}

TEST_F(Answers, OnePortOwnsTheSound) {
  EXPECT_FALSE(Zelvo_StopSound());
  Play();
  int other = -1;
  ASSERT_TRUE(Zelvo_GetPort(&other));
  ASSERT_TRUE(Zelvo_OpenFile(other, kRecording));
  EXPECT_TRUE(Zelvo_PlaySound(port_));
  // Zelvo_PlaySound takes the sound away from the port that had it, which is why port_ has nothing
  // left to stop.
  EXPECT_TRUE(Zelvo_PlaySound(other));
  EXPECT_FALSE(Zelvo_StopSoundShare(port_)) << "it ended with the other's";
  // Sharing adds port_ beside the owner. Zelvo_StopSound then ends the owner's sound and leaves
  // the shared one, as the two answers after it show.
  EXPECT_TRUE(Zelvo_PlaySoundShare(port_));
  EXPECT_TRUE(Zelvo_StopSound());
  EXPECT_FALSE(Zelvo_StopSoundShare(other));
  EXPECT_TRUE(Zelvo_StopSoundShare(port_));
  EXPECT_TRUE(Zelvo_PlaySound(other));
  // Freeing the port that owns the sound gives the sound up too, so the last stop finds no owner.
  EXPECT_TRUE(Zelvo_FreePort(other));
  EXPECT_FALSE(Zelvo_StopSound());
}

TEST_F(Answers, KeyFramesTellWhereTheyLie) {
  // Static because a lambda passed as a plain function pointer can't capture. It is reset by
  // assignment, since the initial value would not come back if the test were repeated in one
  // process.
  static std::atomic<bool> indexed;
  indexed = false;
  // Registered before the file is opened, so that the end of indexing can't be missed.
  ASSERT_TRUE(Zelvo_SetFileRefCallBack(
      port_, [](int, void*) { indexed = true; }, nullptr));
  ASSERT_TRUE(Zelvo_OpenFile(port_, TEST_DATA_DIR "/player/plain.ts"));
  ASSERT_TRUE(WaitFor([] { return indexed.load(); }));
  FRAME_POS key;
  ASSERT_TRUE(Zelvo_GetNextKeyFramePos(port_, 0, ZELVO_BY_TIME, &key));
  // 14476 - 376 = 14100 = 75 * 188: the position lies on a packet boundary, two transport stream
  // packets before the picture.
  EXPECT_EQ(key.file_position, 14476u - 2 * 188);  // as ffprobe has it, with the tables in front
  EXPECT_EQ(key.file_position_high, 0u);
  EXPECT_EQ(key.time_stamp, 480u);
}

TEST_F(Answers, AStreamOpensAfterAFileThatDoesNot) {
  // After each failed open the same port has to accept a stream and close it again, so nothing of
  // the failed file may stay behind.
  for (const char* path : {"/no/such/file", "/dev/null", ""}) {
    EXPECT_FALSE(Zelvo_OpenFile(port_, path));
    EXPECT_TRUE(OpenStream(writers::WriteMediaHeader({.system_format = 1, .video_codec = 0x100}))) << path;
    EXPECT_TRUE(Zelvo_CloseStream(port_));
  }
}

// A camera that changes its coding sends another header.
TEST_F(Answers, ANewHeaderOpensTheStreamAgain) {
  const auto header = writers::WriteMediaHeader({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
  const auto changed = writers::WriteMediaHeader({.system_format = 1, .video_codec = 3, .audio_codec = 0x7111});
  // What an earlier stream was opened with means nothing for the next.
  for (const int mode : {1, 0}) {
    // Mode 1 comes first on purpose. The second round sets no mode and expects to read 0, which
    // holds only if closing the stream put it back.
    if (mode) {
      ASSERT_TRUE(Zelvo_SetStreamOpenMode(port_, 1));
    }
    ASSERT_TRUE(OpenStream(header));
    ASSERT_TRUE(Zelvo_Play(port_, nullptr));
    ASSERT_TRUE(Zelvo_SetDisplayCallBack(port_, [](int, char*, int, int, int, int, int, int) {}));
    ASSERT_TRUE(Zelvo_RegisterDrawFun(
        port_, [](int, void*, void*) {}, nullptr));
    // Three of the four steps above normal speed, so that one is left to count below if the speed
    // survives the new header.
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(Zelvo_Fast(port_));

    EXPECT_TRUE(Push(header));
    // Refused because the display callback is still registered. The same call with the same
    // arguments succeeds after the changed header, which shows that the stream was opened anew.
    EXPECT_FALSE(Zelvo_SetDisplayInnerCB(port_, nullptr, nullptr)) << "the same header opens nothing";
    EXPECT_TRUE(Push(changed));
    EXPECT_TRUE(Zelvo_SetDisplayInnerCB(port_, nullptr, nullptr)) << "callbacks are forgotten";
    // Refused because the draw function still holds its place, unlike the display callback.
    EXPECT_FALSE(Zelvo_RegisterIVSDrawFunCB(port_, nullptr, nullptr)) << "but the draw function";
    EXPECT_EQ(Zelvo_GetStreamOpenMode(port_), mode);
    if (mode) {
      EXPECT_EQ(Count(Zelvo_Fast), 1) << "from speed 8";
    }
    // The stream opened by the header keeps the buffer size that the application gave to
    // Zelvo_OpenStream.
    EXPECT_EQ(Zelvo_GetBufferValue(port_, 1), static_cast<int>(kSourceBuffer));
    EXPECT_TRUE(Zelvo_CloseStream(port_));
  }
}

}  // namespace
