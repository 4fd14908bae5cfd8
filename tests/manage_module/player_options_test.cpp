/*
 * Sets options on a CMPManager and checks the codes it returns and the calls that arrive at fake
 * modules, which write them down. The fixture puts its factories into the global g_factories
 * before Init, then opens a file and sets a window, so each test starts with an opened player that
 * doesn't play yet. After Play the fake source feeds single bytes to the splitter.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "src/ManageModule/MPManager.h"
#include "tests/manage_module/FakeModules.h"

namespace {

using Lines = std::vector<std::string>;

struct FileWithSound : FakeSource {
  uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info) override {
    *info = {};
    info->system_format = kFormatOwn;
    info->audio_count = audio_count;
    return MP_OK;
  }
  // Never reports an end, so play goes on until the test is done with it.
  uint32_t OutputData(int) override {
    // As pushed data does, this makes the splitter.
    uint8_t byte = 0;
    uint32_t left = 0;
    const _PIN_PROP_ property = {kFormatOwn};
    stage->ConnectPin(0, &property);
    stage->DoOutput(0, &byte, 1, &left);
    return MP_E_NEED_MORE_DATA;
  }
  ISourceStage* stage = nullptr;
  // Atomic because a test changes it while the player may be reading it in another thread.
  std::atomic<uint32_t> audio_count = 1;
};

struct EitherEngine : FakeRenderer {
  uint32_t SetDecodeEngine(uint32_t engine) override { return Note("SetDecodeEngine", engine); }
};

// A player over modules that write down how they are called.
class PlayerOptions : public ::testing::Test {
 protected:
  PlayerOptions() {
    g_factories.file_source = [this](ISourceStage* stage) {
      source->stage = stage;
      return source;
    };
    g_factories.splitter = [this](ISplitterStage*, uint32_t) { return splitter; };
    g_factories.renderer = [this](IRendererStage*, uint32_t, void*) { return video; };
    player.Init();
    player.OpenFile("file");
    player.SetVideoWindow(nullptr, 0, 0);
  }
  ~PlayerOptions() override {
    player.Close();
    g_factories = {};
  }

  std::shared_ptr<FileWithSound> source = std::make_shared<FileWithSound>();
  std::shared_ptr<FakeSplitter> splitter = std::make_shared<FakeSplitter>();
  std::shared_ptr<FakeRenderer> video = std::make_shared<EitherEngine>();
  // Declared last and so destroyed first, while the modules it was given still exist.
  CMPManager player{nullptr, 0};
};

TEST_F(PlayerOptions, SoundReturnsWithNormalSpeed) {
  ASSERT_EQ(player.Play(), MP_OK);
  const auto now_skips_sound = [this] {
    // Calls has to hand over its lines and forget them: "unchanged" couldn't come out below if
    // older SetSkipType lines stayed in the list.
    const Lines calls = splitter->Calls();
    const auto last = std::find_if(calls.rbegin(), calls.rend(),
                                   [](const std::string& call) { return call.starts_with("SetSkipType 2"); });
    return last == calls.rend() ? std::string("unchanged") : *last;
  };
  source->audio_count = 0;
  EXPECT_EQ(player.SetSkipType(MP_SKIP_AUDIO, 0, 1), MP_E_NOT_READY);
  source->audio_count = 1;
  while (std::ranges::count(splitter->Calls(), "SplitData 1") == 0) continue;
  EXPECT_EQ(player.SetSkipType(MP_SKIP_AUDIO, 0, 1), MP_OK);
  EXPECT_EQ(now_skips_sound(), "SetSkipType 2 0");
  // Sound is skipped at speed 4 although it was asked for. The wish is kept, so speed 1 brings it
  // back with a 0.
  EXPECT_EQ(player.SetPlaySpeed(4), MP_OK);
  EXPECT_EQ(now_skips_sound(), "SetSkipType 2 1");
  // Other things that are skipped don't touch the sound, and a choice made meanwhile waits.
  EXPECT_EQ(player.SetSkipType(MP_SKIP_DAMAGED, 1, 1), MP_OK);
  EXPECT_EQ(player.SetSkipType(MP_SKIP_AUDIO, 0, 1), MP_OK);
  EXPECT_EQ(now_skips_sound(), "unchanged");
  EXPECT_EQ(player.SetPlaySpeed(1), MP_OK);
  EXPECT_EQ(now_skips_sound(), "SetSkipType 2 0");
}

TEST_F(PlayerOptions, KeepsTheBytesOfTheKeyUntilItCloses) {
  uint8_t bytes[16] = {7, 0, 9};
  ASSERT_EQ(player.SetDecryptKey({1, 128, bytes}, 0), MP_OK);
  // Spoils the caller's array, so the 7 and 9 expected below can only come from a copy in the
  // player.
  std::fill(std::begin(bytes), std::end(bytes), 1);
  _MP_DECRYPT_KEY_ key = {};
  player.GetDecryptKey(&key, 0);
  // The key read back points into the player's own copy, so this sets a buffer from itself;
  // clearing it before copying would lose the 7 and 9.
  EXPECT_EQ(player.SetDecryptKey(key, 0), MP_OK);
  EXPECT_EQ(key.length, 128u);
  EXPECT_EQ(Lines({std::to_string(key.key[0]), std::to_string(key.key[2])}), (Lines{"7", "9"}));
  EXPECT_EQ(player.SetDecryptKey({1, 256, bytes}, 0), MP_E_PARAMETER);
  const uint8_t* const kept = key.key;
  player.Close();
  // Close wipes the copy, so this byte goes from 7 to 0. The storage itself has to outlive Close,
  // as it is read here.
  EXPECT_EQ(kept[0], 0);
  player.GetDecryptKey(&key, 0);
  EXPECT_EQ(key.key, nullptr);
}

TEST_F(PlayerOptions, DisplayTypesBecomeEffects) {
  struct Case {
    long flags;
    uint32_t result;
    long kept;
  };
  // Before play only the last filter can be chosen.
  EXPECT_EQ(player.SetDisplayType(1), MP_E_ORDER);
  EXPECT_EQ(player.SetDisplayType(16), MP_OK);
  ASSERT_EQ(player.Play(), MP_OK);
  // The order counts, as a refused value leaves what was there. The 16 chosen before play reads
  // back as 17, and 0, 3, 17 and 4 keep it; then 2 and 9 read back as given.
  for (const Case& is : {Case{0, MP_E_PARAMETER, 17}, Case{3, MP_E_PARAMETER, 17}, Case{17, MP_E_PARAMETER, 17},
                         Case{4, MP_E_NOT_SUPPORTED, 17}, Case{2, MP_OK, 2}, Case{9, MP_OK, 9}, Case{16, MP_OK, 17}}) {
    EXPECT_EQ(player.SetDisplayType(is.flags), is.result) << is.flags;
    long kept = 0;
    EXPECT_EQ(player.GetDisplayType(&kept), MP_OK);
    EXPECT_EQ(kept, is.kept) << is.flags;
  }
}

TEST_F(PlayerOptions, HardwareDecodingIsChosenBeforePlayOnly) {
  uint32_t engine = 0;
  EXPECT_EQ(player.SetDecodeEngine(2, 0), MP_E_PARAMETER);
  // With engine 1 chosen, the video buffer size, the frame rate adjustment and reverse play answer
  // MP_E_NOT_SUPPORTED.
  EXPECT_EQ(player.SetDecodeEngine(1, 0), MP_OK);
  EXPECT_EQ(player.SetBufferValue(MP_BUFFER_VIDEO, 15, 0), MP_E_NOT_SUPPORTED);
  EXPECT_EQ(player.AdjustFrameRate(1), MP_E_NOT_SUPPORTED);
  ASSERT_EQ(player.Play(), MP_OK);
  EXPECT_EQ(player.BackPlay(), MP_E_NOT_SUPPORTED);
  EXPECT_EQ(player.SetDecodeEngine(0, 0), MP_E_ORDER);
  // A decoder that can't do it takes the whole player back.
  EXPECT_EQ(player.SwitchDecodeEngine(0), MP_OK);
  EXPECT_EQ(player.GetDecodeEngine(&engine), MP_OK);
  EXPECT_EQ(engine, 0u);
}

}  // namespace
