/*
 * Runs the four real stages, source, splitter, decoder and renderer, linked in a row, with fake
 * modules behind them that record the calls they get. Push plays the part of one stage and hands a
 * type and data to the next, which makes a module to match through g_factories, passes on the
 * settings it has kept and then delivers the data. The tests compare the records, the results and
 * what reaches the fake player. Some of the later ones change settings or replace modules in the
 * middle of other calls. g_factories is global and its lambdas point to the fixture, which
 * therefore empties it at the end.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <thread>

#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"
#include "tests/manage_module/FakeModules.h"

namespace {

using ::testing::Test;
using Lines = std::vector<std::string>;

struct FakePlayer : IPlayerServices {
  void* GetPlayHandle() override { return this; }
  uint32_t SetTimePerFrame(uint32_t ms) override { return time_per_frame = ms, 0; }
  uint32_t SwitchDecodeEngine(uint32_t engine) override { return switched_to = engine, 0; }
  uint32_t ReturnVsubSurfaceFlag(uint32_t) override { return 0; }

  uint32_t time_per_frame = 0;
  // 77 is no engine that a test asks for, so it still means that no switch was requested, even
  // where the engine would be 0.
  std::atomic<uint32_t> switched_to = 77;
};

// Refuses every engine but 0, which makes the stage turn to the player for a switch.
struct SoftwareDecoder : FakeDecoder {
  uint32_t SetDecodeEngine(uint32_t engine) override { return engine == 0 ? MP_OK : MP_E_ORDER; }
};

// Four linked stages whose factories make recording modules, the last of each kind kept here.
class Stages : public Test {
 protected:
  // The factories store each module they make in the fixture, so a test reads the record of the
  // last one made. The file source takes file_format at that moment, so a test has to set it
  // before opening.
  Stages() {
    source.SetNextModule(&splitter);
    splitter.SetNextModule(&decoder);
    decoder.SetNextModule(&renderer);
    g_factories.file_source = [this](ISourceStage*) {
      source_module = std::make_shared<FakeSource>();
      source_module->is_file = true;
      source_module->system_format = file_format;
      return source_module;
    };
    g_factories.stream_source = [this](ISourceStage*) { return source_module = std::make_shared<FakeSource>(); };
    g_factories.splitter = [this](ISplitterStage*, uint32_t format) {
      return splitter_module = format == 6 ? nullptr : std::make_shared<FakeSplitter>();
    };
    g_factories.decoder = [this](IDecoderStage*, uint32_t codec, uint32_t channel) {
      decoder_module[channel] =
          codec == kCodecMpeg2 ? std::make_shared<SoftwareDecoder>() : std::make_shared<FakeDecoder>();
      return decoder_module[channel];
    };
    g_factories.renderer = [this](IRendererStage*, uint32_t kind, void*) {
      return renderer_module[kind == kPinVideo ? 0 : 1] = std::make_shared<FakeRenderer>();
    };
  }
  ~Stages() override { g_factories = {}; }

  // Announces the type first and delivers only if that is accepted, so a refusal of either step is
  // the result. Only one byte lies behind the pointer whatever the length says, so a module that
  // reads its input needs a length of at most 1.
  uint32_t Push(IModule& stage, int pin, uint32_t type, void* info, uint32_t length = 1) {
    const _PIN_PROP_ property = {type};
    if (const uint32_t result = stage.ConnectPin(pin, &property)) return result;
    return stage.DoOutput(pin, &byte, length, info);
  }

  FakePlayer player;
  CSource source{&player, 0};
  CSplitter splitter{&player, 0};
  CDecoder decoder{&player, 0};
  CRenderer renderer{&player, 0};
  std::shared_ptr<FakeSource> source_module;
  std::shared_ptr<FakeSplitter> splitter_module;
  std::shared_ptr<FakeDecoder> decoder_module[kStageChannels];
  std::shared_ptr<FakeRenderer> renderer_module[2];
  uint32_t file_format = kFormatOwn;
  uint8_t byte = 0;
  uint32_t left = 0;
  VIDEO_DEC_PARA record = {};  // large enough for any frame
};

// Everything is set before a splitter exists. The stage has to keep it and repeat it to each
// splitter it makes, ahead of the first data.
TEST_F(Stages, ASplitterMadeLaterGetsEverythingThatWasSet) {
  const uint8_t key[16] = {1, 0, 3};
  // The length counts bits: 128 matches the 16 bytes of the key, 136 would need 17.
  EXPECT_EQ(splitter.SetDecryptKey({1, 136, key}, 0), MP_E_PARAMETER);
  EXPECT_EQ(splitter.SetDecryptKey({1, 128, key}, 0), MP_OK);
  splitter.SetSkipType(MP_SKIP_AUDIO, 1);
  splitter.RegisterDecryptCallBack([](void*, const _MP_FRAME_INFO_*, void*, int) {}, nullptr, 0);
  splitter.RegisterAdditionDataCB(
      0x804, [](void*, const MP_ADDITION_DATA*, void*, int) {}, nullptr, 0);
  splitter.SetStreamMode(1);
  splitter.SetAimFrameTime(4, 10, 20, 0);
  _RTP_SESSION_IF_ session = {};
  session.stream_count = 2;
  // The session is kept in spite of the error: SetRTPSessionInfo 2 1 is among the calls below.
  EXPECT_EQ(splitter.SetRTPSessionInfo(&session, 1, nullptr), MP_E_PARAMETER);

  ASSERT_EQ(Push(source, 0, kFormatMp4, &left), MP_OK);
  const Lines calls = {"RegisterDecryptCallBack 1", "RegisterAdditionDataCallBack 2052",
                       "SetSkipType 2 1",           "SetDcryptKey 1 128",
                       "SetPreRecordFlag 0",        "RegisterPreRecordCallBack 0",
                       "SetAimFrameTime 4 0 0",     "SetRTPSessionInfo 2 1",
                       "SetStreamMode 1",           "SplitData 1"};
  EXPECT_EQ(splitter_module->Calls(), calls);
  EXPECT_EQ(splitter_module->decrypt_key, std::vector<uint8_t>(key, key + 16));

  // Another format, another splitter, the same settings.
  const auto first = splitter_module;
  // first keeps the old splitter alive, so the new one cannot get the same address and pass for
  // it.
  ASSERT_EQ(Push(source, 0, kFormatProgramStream, &left), MP_OK);
  EXPECT_NE(splitter_module, first);
  EXPECT_EQ(splitter_module->Calls(), calls);
  EXPECT_EQ(Push(source, 0, 6, &left), MP_E_ORDER);
}

TEST_F(Stages, UnknownDecodeTypesAreRefused) {
  EXPECT_EQ(decoder.SetDecodeType(18, 0), MP_OK);
  EXPECT_EQ(decoder.SetDecodeType(19, 0), MP_E_PARAMETER);
  EXPECT_EQ(decoder.SetDecodeType(0, static_cast<uint32_t>(-1)), MP_E_PARAMETER);
}

TEST_F(Stages, TheCodecChoosesTheDecoder) {
  EXPECT_EQ(Push(splitter, 1, 0x7220, &record), MP_E_ORDER);
  EXPECT_EQ(Push(splitter, 1, 0x2002, &record), MP_E_ORDER);
  EXPECT_EQ(Push(splitter, 1, kCodecG711A, &record), MP_OK);
  EXPECT_EQ(Push(splitter, 2, kCodecPrivateData, nullptr, 0), MP_OK);
  EXPECT_EQ(decoder_module[2]->Calls(), Lines{"SendOut"});

  // The whole player goes back to software.
  decoder.SetDecodeEngine(1);
  // Only a decoder that refuses engine 1 makes the stage ask the player for engine 0. The fake for
  // HEVC leaves the 77 in place; the one for MPEG-2 refuses and brings the switch.
  EXPECT_EQ(Push(splitter, 0, kCodecHevc, &record), MP_OK);
  EXPECT_EQ(player.switched_to, 77u);
  EXPECT_EQ(Push(splitter, 0, kCodecMpeg2, &record), MP_OK);
  EXPECT_EQ(player.switched_to, 0u);

  EXPECT_EQ(decoder.StopFlag(1, 1), MP_E_ORDER) << "only one of the paired modules is there";
  EXPECT_EQ(decoder_module[0]->Calls().back(), "StopFlag 1");
}

TEST_F(Stages, VideoWithoutADecoderIsToldOnce) {
  constexpr uint32_t kUnknown = 0x200;
  std::vector<uint32_t> reasons;
  const auto keep = [](void*, const MP_RUNTIME_INFO* info, void* user, int) {
    static_cast<std::vector<uint32_t>*>(user)->push_back(info->reason);
  };
  decoder.RegisterRunTimeInfoCB(keep, &reasons, 0);
  // The second unknown codec in a row is silent. H264 finds a decoder and ends that, so the last
  // one is told again: two reports from four pushes.
  for (const uint32_t codec : {kUnknown, kUnknown, uint32_t{kCodecH264}, kUnknown}) Push(splitter, 0, codec, &record);
  EXPECT_EQ(reasons, (std::vector<uint32_t>{1, 1}));
}

TEST_F(Stages, PicturesNeedAWindowAndReachItFromBothVideoChannels) {
  struct Screen : FakeRenderer {
    uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value, int) override { return look[effect] = value, 0; }
    uint32_t SetDisplayRegion(const _MP_RECT_* rect, int) override { return width = rect->right + 1, 0; }
    uint32_t SetBufferValue(_MP_BUFFER_, uint32_t value) override { return waiting = value, 0; }
    uint32_t RegisterDrawCB(MP_DrawCB, void*, int region, int) override { return drawn_on.push_back(region), 0; }
    uint32_t InputData(uint8_t*, uint32_t length, void*) override { return pictures.push_back(length), 0; }
    uint32_t InputPrivateData(uint8_t*, uint32_t, PRIVATE_DIS* record) override {
      return records.push_back(record->time_stamp), 0;
    }
    std::map<uint32_t, int> look;
    int width = 0;
    uint32_t waiting = 0;
    std::vector<int> drawn_on;
    std::vector<uint32_t> pictures, records;
  };
  const auto screen = std::make_shared<Screen>();
  g_factories.renderer = [&](auto...) { return screen; };
  RENDER_PARA picture = {};
  picture.type = kRenderYv12;
  // No window has been set yet, so there is no renderer to take the picture.
  EXPECT_EQ(Push(decoder, 0, kPinVideo, &picture), MP_E_ORDER);

  renderer.SetVideoEffect(MP_EFFECT_BRIGHTNESS, 200, 0, 0);
  renderer.SetVideoEffect(MP_EFFECT_SHARPEN, 3, 1, 0);
  const _MP_RECT_ part = {0, 0, 99, 50};
  renderer.SetDisplayRegion(&part, 0, 0);
  renderer.SetBufferValue(MP_BUFFER_VIDEO, 60, 0);
  const auto draw = [](void*, void*, void*, int, int) {};
  for (const uint32_t region : {0u, 2u, 3u}) renderer.RegisterDrawCB(draw, nullptr, region, 0);
  renderer.RegisterDrawCB(nullptr, nullptr, 2, 0);
  ASSERT_EQ(renderer.SetVideoWindow(nullptr, 0, 0), MP_OK);
  EXPECT_EQ(screen->look, (std::map<uint32_t, int>{{MP_EFFECT_SHARPEN, 3}})) << "200 is no brightness";
  EXPECT_EQ(screen->width, 100);
  EXPECT_EQ(screen->waiting, 6u);
  EXPECT_EQ(screen->drawn_on, (std::vector<int>{0, 3}));

  EXPECT_EQ(Push(decoder, 0, kPinVideo, &picture, 5), MP_OK);
  // Pin 3 is the second video channel and leads to the same screen as pin 0.
  EXPECT_EQ(Push(decoder, 3, kPinVideo, &picture, 6), MP_OK);
  picture.type = 5;
  EXPECT_EQ(Push(decoder, 0, kPinVideo, &picture, 7), MP_OK) << "a picture of no known kind is dropped";
  EXPECT_EQ(screen->pictures, (std::vector<uint32_t>{5, 6}));
  PRIVATE_DIS analysis = {kRenderPrivate, 20, 40};
  EXPECT_EQ(Push(decoder, 0, kPinVideo, &analysis, 8), MP_OK);
  EXPECT_EQ(renderer.InputAnalysis(&byte, 10, 1234, 0), MP_OK);
  EXPECT_EQ(screen->records, (std::vector<uint32_t>{40, 1234}));
}

TEST_F(Stages, TheRendererTellsThePlayerANewFrameInterval) {
  ASSERT_EQ(renderer.SetVideoWindow(nullptr, 0, 0), MP_OK);
  EXPECT_EQ(renderer.SetInnerFrameRateCB(0), MP_E_PARAMETER);
  EXPECT_EQ(renderer.SetInnerFrameRateCB(1), MP_OK);
  ASSERT_TRUE(renderer_module[0]->frame_rate);
  // Called by hand in place of a real renderer: the 33 goes through the stage's callback to
  // SetTimePerFrame of the player.
  renderer_module[0]->frame_rate(&player, renderer_module[0]->frame_rate_user, 0, 33);
  EXPECT_EQ(player.time_per_frame, 33u);
}

TEST_F(Stages, WindowlessRenderersComeForThoseWhoNeedOne) {
  tagFECParam param = {};
  EXPECT_EQ(renderer.FEC_SetParam(0, &param), 0x501u);
  // Makes the video renderer without a window. From then on the video engine is refused, while the
  // audio engine can still be set, as no audio renderer exists.
  renderer.FEC_Enable();
  EXPECT_TRUE(renderer_module[0]);
  EXPECT_EQ(renderer.SetVideoEngine(1), MP_E_ORDER);
  EXPECT_EQ(renderer.SetAudioEngine(1), MP_OK);
  renderer.Close();
  _AUDIO_ENGINE_ engine = 0;
  renderer.GetAudioEngine(&engine);
  EXPECT_EQ(engine, 1u) << "engines outlive a close";
}

TEST_F(Stages, RingBuffersFitWhatIsRead) {
  int channels = 0;
  // For the 60000 wanted, the own format gets 1 MiB, a transport stream gets whole packets (768 *
  // 188 = 144384) and MP4 gets the size as given. The last case sets none, and its 2 MiB show that
  // Close forgets the 60000 of the case before.
  const struct {
    uint32_t format, wanted, size;
  } cases[] = {{kFormatOwn, 60000, 0x100000},
               {kFormatTransportStream, 60000, 144384},
               {kFormatMp4, 60000, 60000},
               {kFormatMp4, 0, 0x200000}};
  for (const auto& c : cases) {
    source.Close();
    file_format = c.format;
    if (c.wanted) {
      EXPECT_EQ(source.SetBufferValue(MP_BUFFER_SOURCE, c.wanted, 0), MP_OK);
    }
    ASSERT_EQ(source.OpenFile("film", &channels), MP_OK);
    ASSERT_TRUE(source.GetCycleBuf(0));
    EXPECT_EQ(source.GetCycleBuf(0)->GetCapacity(), c.size);
  }
  source.Close();
  EXPECT_EQ(source.SetBufferValue(MP_BUFFER_SOURCE, 51199, 0), MP_E_PARAMETER);
  EXPECT_EQ(source.SetBufferValue(MP_BUFFER_SOURCE, 102400001, 0), MP_E_PARAMETER);
  EXPECT_EQ(source.SetBufferValue(MP_BUFFER_VIDEO, 60000, 0), MP_E_ORDER);
}

TEST_F(Stages, AStreamIsNotOpenedForWhomWantsAFileIndex) {
  int channels = 0;
  const _MP_STREAM_DATA_ header = {};
  source.RegisterFileIndexCB([](void*, int, void*) {}, nullptr);
  EXPECT_EQ(source.OpenStream(&header, &channels), MP_E_FILE_INDEX_CB);
  source.Close();
  // Close has dropped the index callback, so the stream opens below. The buffer callback is passed
  // on to the module even though its size is refused.
  EXPECT_EQ(source.RegisterSourceBufCB(
                102400001, [](void*, unsigned long, void*) {}, nullptr),
            MP_E_PARAMETER);
  EXPECT_EQ(source.OpenStream(&header, &channels), MP_OK);
  EXPECT_EQ(source_module->Calls(), (Lines{"RegisterSourceBufCB 102400001", "OpenStream"}));
  EXPECT_EQ(source.OpenFile("film", &channels), MP_OK) << "the module that is there decides";
}

TEST_F(Stages, ASettingMadeWhileAModuleIsBeingMadeIsNotLost) {
  decoder.RegisterDecodeCB([](void*, const _MP_FRAME_INFO_*, void*, int) {}, nullptr, 0);
  const auto make = g_factories.decoder;
  int made = 0;
  g_factories.decoder = [&](IDecoderStage* stage, uint32_t codec, uint32_t channel) {
    // The limit ends the test even with a stage that starts over after every change; made would
    // then be 100 instead of 1.
    if (++made < 100) {  // the application, meanwhile, and every time
      decoder.SetDecodeType(11, 0);
      decoder.RegisterDecodeCB(nullptr, nullptr, 0);
    }
    return make(stage, codec, channel);
  };
  Push(splitter, 0, kCodecH264, &record);
  const Lines calls = decoder_module[0]->Calls();
  // Decode type 11 reaches a module as 163.
  EXPECT_NE(std::find(calls.begin(), calls.end(), "SetDecodeType 163"), calls.end());
  EXPECT_EQ(std::count(calls.begin(), calls.end(), "RegisterDecodeCB"), 0) << "a callback that was taken back";
  EXPECT_EQ(made, 1);
}

TEST_F(Stages, ACallbackTakenBackJustAfterAModuleGotItStaysRemoved) {
  struct Overtaken : FakeDecoder {
    explicit Overtaken(CDecoder& its_stage) : stage(its_stage) {}
    // The stage's callback is removed first and the old function is handed to the fake after that,
    // so the module gets the outdated one last and the stage has to put it right.
    uint32_t RegisterDecodeCB(MP_DecodeCB function, void* user) override {
      stage.RegisterDecodeCB(nullptr, nullptr, 0);  // the application, meanwhile
      return FakeDecoder::RegisterDecodeCB(function, user);
    }
    CDecoder& stage;
  };
  decoder.RegisterDecodeCB([](void*, const _MP_FRAME_INFO_*, void*, int) {}, nullptr, 0);
  g_factories.decoder = [&](auto...) { return decoder_module[0] = std::make_shared<Overtaken>(decoder); };
  Push(splitter, 0, kCodecH264, &record);
  const Lines calls = decoder_module[0]->Calls();
  EXPECT_EQ(std::count(calls.begin(), calls.end(), "DecodeFrame 1"), 1);
  EXPECT_EQ(std::count(calls.begin(), calls.end(), "RegisterDecodeCB"), 0);
}

TEST_F(Stages, RegionsAndChannelsThatDontExistAreRefused) {
  ASSERT_EQ(renderer.SetVideoWindow(nullptr, 0, 0), MP_OK);
  // Each pair puts one number out of range and leaves the other at 0. As uint32_t, -1 becomes the
  // largest value, while Refresh and the two GetPicture calls get the region signed.
  for (const auto& [index, number] : {std::pair{4, 0}, {-1, 0}, {0, 8}, {0, -1}}) {
    SCOPED_TRACE(testing::Message() << "region " << index << ", channel " << number);
    const auto region = static_cast<uint32_t>(index);
    const auto channel = static_cast<uint32_t>(number);
    int value = 0;
    EXPECT_EQ(renderer.SetVideoWindow(nullptr, region, channel), MP_E_PARAMETER);
    EXPECT_EQ(renderer.SetDisplayRegion(nullptr, region, channel), MP_E_PARAMETER);
    EXPECT_EQ(renderer.SetVideoEffect(MP_EFFECT_HUE, 1, region, channel), MP_E_PARAMETER);
    EXPECT_EQ(renderer.GetVideoEffect(MP_EFFECT_HUE, &value, region, channel), MP_E_PARAMETER);
    EXPECT_EQ(renderer.RegisterDrawCB(nullptr, nullptr, region, channel), MP_E_PARAMETER);
    EXPECT_EQ(renderer.Refresh(index, channel), MP_E_PARAMETER);
    EXPECT_EQ(renderer.GetPictureData(nullptr, index, channel), MP_E_PARAMETER);
    EXPECT_EQ(renderer.GetPictureFile(nullptr, index, channel), MP_E_PARAMETER);
  }
}

// The reading thread replaces decoders while the display and the application ask and set.
TEST_F(Stages, AReplacedModuleLivesUntilItsCallsReturn) {
  // Its destructor clears alive, so a call that goes on after its module is gone gives 0 instead
  // of 40. The yield makes it likelier that a replacement falls into the middle of the call.
  struct Slow : FakeDecoder {
    ~Slow() override { alive = false; }
    uint32_t GetTimePerFrame(uint32_t* ms) override {
      std::this_thread::yield();
      return *ms = alive ? 40 : 0, 0;
    }
    std::atomic<bool> alive = true;
  };
  // The module is not stored in the fixture, so nothing in the test keeps it alive but the stage
  // and the calls in progress.
  g_factories.decoder = [&](IDecoderStage*, uint32_t, uint32_t) { return std::make_shared<Slow>(); };
  std::atomic<bool> stop = false;
  std::thread display([&] {
    while (!stop) {
      // Starts at 40, so a call that leaves it untouched, as before the first decoder, passes too.
      uint32_t ms = 40;
      decoder.GetTimePerFrame(&ms, 0);
      EXPECT_EQ(ms, 40u);
    }
  });
  std::thread application([&] {
    for (uint32_t i = 0; !stop; ++i) decoder.SetDecodeType(i % 2 ? 11 : 12, 0);
  });
  // The codec changes with each push, so each one replaces the decoder while the other two threads
  // are calling.
  for (int i = 0; i < 5000; ++i) Push(splitter, 0, i % 2 ? kCodecH264 : kCodecHevc, &record);
  stop = true;
  display.join();
  application.join();
}

}  // namespace
