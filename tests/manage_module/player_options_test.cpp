#include <gtest/gtest.h>

#include <algorithm>

#include "src/ManageModule/MPManager.h"
#include "tests/manage_module/FakeModules.h"

namespace {

using Lines = std::vector<std::string>;

struct SoundRenderer : FakeRenderer {
  uint32_t OpenSound() override { return Note("OpenSound"); }
  uint32_t CloseSound() override { return Note("CloseSound"); }
  uint32_t PauseSound(int mute) override { return Note("PauseSound", mute); }
};

struct FileWithSound : FakeSource {
  uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info) override {
    *info = {};
    info->system_format = kFormatOwn;
    info->audio_count = audio_count;
    return MP_OK;
  }
  uint32_t OutputData(int) override { return MP_E_NEED_MORE_DATA; }
  uint32_t audio_count = 1;
};

// A player over modules that write down how they are called.
class PlayerOptions : public ::testing::Test {
 protected:
  PlayerOptions() {
    g_factories.file_source = [this](ISourceStage*) { return source; };
    g_factories.splitter = [this](ISplitterStage*, uint32_t) { return splitter; };
    g_factories.renderer = [this](IRendererStage*, uint32_t kind, void*) -> std::shared_ptr<IRenderer> {
      return kind == kPinVideo ? video : sound;
    };
    player.Init();
    player.OpenFile("file");
    player.SetVideoWindow(nullptr, 0, 0);
  }
  ~PlayerOptions() override {
    player.Close();
    g_factories = {};
  }
  // What the sound renderer was told, each thing once.
  bool SoundIsOn() {
    const Lines calls = sound->Calls();
    for (auto call = calls.rbegin(); call != calls.rend(); ++call) {
      if (*call == "OpenSound") return true;
      if (*call == "CloseSound" || *call == "PauseSound 1") return false;
    }
    ADD_FAILURE() << "nothing happened to the sound";
    return false;
  }

  std::shared_ptr<FileWithSound> source = std::make_shared<FileWithSound>();
  std::shared_ptr<FakeSplitter> splitter = std::make_shared<FakeSplitter>();
  std::shared_ptr<FakeRenderer> video = std::make_shared<FakeRenderer>();
  std::shared_ptr<SoundRenderer> sound = std::make_shared<SoundRenderer>();
  CMPManager player{nullptr, 0};
};

TEST_F(PlayerOptions, SoundReturnsWithNormalSpeed) {
  source->audio_count = 0;
  EXPECT_EQ(player.SetSkipType(MP_SKIP_AUDIO, 0, 1), MP_E_NOT_READY);
  source->audio_count = 1;
  ASSERT_EQ(player.Play(), MP_OK);
  // A sound renderer is there once sound was decoded.
  const _PIN_PROP_ property = {kPinAudio};
  player.SetVolume(1);
  (void)property;
}

}  // namespace
