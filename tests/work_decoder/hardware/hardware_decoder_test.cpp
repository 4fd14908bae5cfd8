#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <future>
#include <numeric>
#include <thread>
#include <utility>

#include "ZR_CrossPlatformLib/ZR_Library.h"
#include "ZelvoPlayer.h"
#include "common/CallbackMark.h"
#include "tests/support/WaitFor.h"
#include "tests/work_decoder/h264_file.h"
#include "tests/work_decoder/hardware/library/standin.h"
#include "tests/work_decoder/recording_stage.h"

namespace {

using Calls = std::vector<std::string>;

const std::filesystem::path kFolder = std::filesystem::read_symlink("/proc/self/exe").parent_path();

// Puts a stand-in where the library is looked for.
class HardwareDecoder : public testing::Test {
 protected:
  // The decoder goes first, as it may still call into the library. The link is removed so that the
  // next test begins without one.
  ~HardwareDecoder() override {
    decoder.reset();
    if (library_) dlclose(library_);
    std::filesystem::remove(kFolder / kHardwareDecodeLibrary);
  }

  void Install(const char* name) {
    std::filesystem::remove(kFolder / kHardwareDecodeLibrary);
    std::filesystem::create_symlink(kFolder / name, kFolder / kHardwareDecodeLibrary);
    // Opened by its own name, yet it is the same file as behind the link, so the loader gives both
    // users one copy and the script set here is the one that the decoder meets.
    library_ = dlopen((kFolder / name).c_str(), RTLD_NOW);
    ASSERT_TRUE(library_) << dlerror();
    script = reinterpret_cast<HardwareScript* (*)()>(dlsym(library_, "GetScript"))();
    *script = {};
  }
  // As the player does when the decoder asks for another engine.
  void Make(uint32_t codec, uint32_t channel = 0) {
    decoder = CreateDecoder(&stage, codec, channel, 0);
    // Called from within decoding. The decoder is reset before the engine changes, and the calls
    // are counted so that tests can tell one switch from several.
    stage.switch_engine = [this](uint32_t engine) {
      ++switches;
      decoder->ResetDecode();
      return decoder->SetDecodeEngine(engine);
    };
    decoder->RegisterRunTimeInfoCB([](void*, const MP_RUNTIME_INFO* info, void* user,
                                      int) { static_cast<std::vector<uint32_t>*>(user)->push_back(info->reason); },
                                   &reasons);
  }
  uint32_t Push(H264File::Frame& frame) {
    return decoder->DecodeFrame(frame.data.data(), static_cast<uint32_t>(frame.data.size()), &frame.record);
  }
  // Empties the list as well, so that the next check sees only newer calls.
  Calls TakeCalls() { return std::exchange(script->calls, {}); }
  // Only pictures decoded by software count. Surfaces and notices of missing pictures have another
  // type.
  std::vector<uint32_t> Checksums() {
    std::vector<uint32_t> sums;
    for (const auto& output : stage.Outputs()) {
      if (output.description.type == kRenderYv12) sums.push_back(Checksum(output.data));
    }
    return sums;
  }

  RecordingStage stage;
  std::shared_ptr<IDecoder> decoder;
  HardwareScript* script = nullptr;
  int switches = 0;
  std::vector<uint32_t> reasons;

 private:
  void* library_ = nullptr;
};

TEST_F(HardwareDecoder, NeedsAWholeLibrary) {
  H264File file("cropped", 180, 120);
  Make(kCodecH264);
  EXPECT_EQ(decoder->SetDecodeEngine(1), MP_E_ORDER);
  Install("libstandin_partial.so");
  EXPECT_EQ(decoder->SetDecodeEngine(1), MP_E_ORDER);
  // The second try must fail like the first: a library that lacks functions mustn't be kept as if
  // it had loaded. The pictures that follow show that software decoding still works.
  EXPECT_EQ(decoder->SetDecodeEngine(1), MP_E_ORDER);
  for (auto& frame : file.frames) EXPECT_EQ(Push(frame), MP_OK);
  EXPECT_EQ(Checksums(), file.checksums);
}

TEST_F(HardwareDecoder, TakesTwoCodecs) {
  Install("libstandin_whole.so");
  for (const uint32_t codec :
       {kCodecH264, kCodecHevc, kCodecPrivateH264, kCodecMpeg2, kCodecMpeg4, kCodecMjpeg, kCodecSvac}) {
    Make(codec);
    EXPECT_EQ(decoder->SetDecodeEngine(1), codec == kCodecH264 || codec == kCodecHevc ? MP_OK : MP_E_ORDER) << codec;
  }
}

TEST_F(HardwareDecoder, HandsSurfacesToTheRenderer) {
  Install("libstandin_whole.so");
  H264File file("cropped", 180, 120);
  Make(kCodecH264);
  ASSERT_EQ(decoder->SetDecodeEngine(1), MP_OK);
  EXPECT_EQ(Push(file.frames[0]), MP_OK);
  // The decoder is created with the first frame and not when the engine is chosen. The height of
  // 120 is asked for as 128.
  EXPECT_EQ(TakeCalls(), (Calls{"capability", "create 180 128 1", "window", "decode"}));
  auto outputs = stage.Outputs();
  ASSERT_EQ(outputs.size(), 1u);
  EXPECT_EQ(outputs[0].description.type, kRenderSurface);
  EXPECT_EQ(decoder->ReturnSurface(outputs[0].pointer), MP_OK);
  // An address that was never handed out as a surface is refused.
  EXPECT_EQ(decoder->ReturnSurface(&outputs), MP_E_NO_ROOM);
  TakeCalls();

  // Two answers are scripted, so the third attempt succeeds: three calls for one frame and one
  // more output.
  script->answers = {17, 20};  // busy: the frame comes again
  EXPECT_EQ(Push(file.frames[1]), MP_OK);
  EXPECT_EQ(TakeCalls(), (Calls{"decode", "decode", "decode"}));
  EXPECT_EQ(stage.Outputs().size(), 2u);

  // The frame is accepted but brings only a notice. Frame 3 fails without a call to the library,
  // and frame 10, a key frame, is decoded again. That makes four outputs: frames 0 and 1, the
  // notice and frame 10.
  script->answers = {7};  // lost: nothing before the next key frame
  EXPECT_EQ(Push(file.frames[2]), MP_OK);
  EXPECT_EQ(Push(file.frames[3]), MP_E_DECODE);
  EXPECT_EQ(TakeCalls(), (Calls{"decode", "reset"}));
  EXPECT_EQ(Push(file.frames[10]), MP_OK);
  outputs = stage.Outputs();
  ASSERT_EQ(outputs.size(), 4u);
  EXPECT_FALSE(outputs[2].pointer);  // the notice that a picture is missing
  EXPECT_TRUE(outputs[3].pointer);
  EXPECT_EQ(switches, 0);

  // A new size makes the decoder ask for the capability again and replace the old instance before
  // it decodes.
  file.frames[20].record.frame.width = 192;
  EXPECT_EQ(Push(file.frames[20]), MP_OK);
  EXPECT_EQ(TakeCalls(), (Calls{"decode", "capability", "destroy", "create 192 128 1", "window", "decode"}));
}

TEST_F(HardwareDecoder, GivesUpABusyFrameOfTheSecondStream) {
  Install("libstandin_whole.so");
  H264File file("cropped", 180, 120);
  Make(kCodecH264, kChannelSubVideo);
  ASSERT_EQ(decoder->SetDecodeEngine(1), MP_OK);
  decoder->ReturnSurfaceFlag(1);
  script->answers = {17, 17};
  EXPECT_EQ(Push(file.frames[0]), MP_OK);
  // One of the two busy answers is left, so the frame was tried once and not repeated as on the
  // main channel.
  EXPECT_EQ(script->answers.size(), 1u);
}

// No picture is lost when the hardware refuses a stream.
TEST_F(HardwareDecoder, LeavesToSoftwareWhatItCanNotDecode) {
  Install("libstandin_whole.so");
  H264File file("cropped", 180, 120);
  Make(kCodecH264);
  ASSERT_EQ(decoder->SetDecodeEngine(1), MP_OK);
  // Set after the engine was accepted, so the refusal comes with the first frame. That frame has
  // to reach the software too, or the first checksum would be missing.
  script->capable = 0;
  for (auto& frame : file.frames) EXPECT_EQ(Push(frame), MP_OK);
  EXPECT_EQ(switches, 1);
  EXPECT_EQ(reasons, std::vector<uint32_t>{3});
  EXPECT_EQ(Checksums(), file.checksums);
}

TEST_F(HardwareDecoder, IsNotTriedAgainAfterAnError) {
  Install("libstandin_whole.so");
  H264File file("cropped", 180, 120);
  Make(kCodecH264);
  ASSERT_EQ(decoder->SetDecodeEngine(1), MP_OK);
  script->answers = {1, 1, 1, 5};
  for (auto& frame : file.frames) Push(frame);
  EXPECT_EQ(switches, 1);
  EXPECT_EQ(reasons, (std::vector<uint32_t>{0, 3}));
  // The software can only begin at a key frame, here frame 10, so the first ten pictures are
  // missing.
  EXPECT_EQ(Checksums(), std::vector<uint32_t>(file.checksums.begin() + 10, file.checksums.end()));
  EXPECT_EQ(decoder->SetDecodeEngine(1), MP_E_ORDER);
}

// To leave the hardware the player waits for the picture that is being shown, whose callback may be seeking.
TEST_F(HardwareDecoder, IsNotWaitedForByACallbackWhileItLeavesTheHardware) {
  Install("libstandin_whole.so");
  H264File file("cropped", 180, 120);
  Make(kCodecH264);
  ASSERT_EQ(decoder->SetDecodeEngine(1), MP_OK);
  script->answers = {5};
  std::future<uint32_t> seek;
  stage.switch_engine = [&](uint32_t engine) {
    // Seeks from another thread that is marked as a callback, while Push is still inside the
    // decoder. The reset has to return with an error at once. If it waited for the decoder, which
    // is waiting here, neither would go on.
    seek = std::async(std::launch::async, [this] {
      const CallbackMark mark(CallbackKind::kOther);
      return decoder->ResetDecode();
    });
    EXPECT_TRUE(WaitFor([&] { return seek.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
    return decoder->SetDecodeEngine(engine);
  };
  Push(file.frames[0]);
  EXPECT_EQ(seek.get(), MP_E_ORDER);
}

// The card has only a few. The application makes pictures late by keeping one for longer than the queue lasts.
TEST_F(HardwareDecoder, APlayerGivesEverySurfaceBackOnceItHasLeftTheScreen) {
  constexpr int kPictures = 50;
  Install("libstandin_whole.so");
  struct Screen {
    // For each picture, how many surfaces the library had got back when it was shown.
    std::vector<size_t> returned;  // when each picture was shown
    HardwareScript* script;
    std::atomic<bool> has_ended;
  } screen = {{}, script, false};
  void* player = nullptr;
  ASSERT_EQ(MP_CreateHandle(&player, 1, 0), MP_OK);
  EXPECT_EQ(MP_OpenFile(player, TEST_DATA_DIR "/player/plain.mp4"), MP_OK);
  EXPECT_EQ(MP_SetDecodeEngine(player, 1), MP_OK);
  const auto on_picture = [](void*, const _MP_FRAME_INFO_*, void* user, int, int) {
    Screen& self = *static_cast<Screen*>(user);
    self.returned.push_back(self.script->returned.size());
    // Holds up the fifth picture for 200 ms at fourfold speed, so that the ones behind it come
    // late.
    if (self.returned.size() == 5) std::this_thread::sleep_for(std::chrono::milliseconds(200));
  };
  MP_RegisterDisplayCB(player, on_picture, &screen, 0, 0);
  MP_RegisterPlayEndCB(
      player, [](void*, void* user, int) { static_cast<Screen*>(user)->has_ended = true; }, &screen);
  MP_SetVideoWindow(player, nullptr, 0, 0);
  EXPECT_EQ(MP_Play(player), MP_OK);
  EXPECT_EQ(MP_SetPlaySpeed(player, 4), MP_OK);
  EXPECT_TRUE(WaitFor([&] { return screen.has_ended.load(); }));
  uint32_t engine = 0;
  MP_GetDecodeEngine(player, &engine);
  // Destroyed before the script is read, so that no more surfaces are lent or returned meanwhile.
  MP_DestroyHandle(player);
  EXPECT_EQ(engine, 1u);
  EXPECT_EQ(script->lent, kPictures);
  // The last picture stays on the screen and nothing follows to replace it. All others must come
  // back once each, in the order they were lent.
  std::vector<int> all_but_the_last(kPictures - 1);
  std::iota(all_but_the_last.begin(), all_but_the_last.end(), 0);
  EXPECT_EQ(script->returned, all_but_the_last);
  // When a picture is shown, the one before it is still out: at picture 3, surfaces 0 and 1 are
  // back, which is 3 - 1 = 2. Picture 0 has none before it and is left out.
  for (size_t i = 1; i < screen.returned.size(); ++i) EXPECT_EQ(screen.returned[i], i - 1);
}

}  // namespace
