// Analysis data on its way to the pictures that it belongs to.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/work_renderer/Screen.h"

namespace {

// All other fields are zero, so a count that arrives can only come from here.
_INTEL_INFO Rules(uint32_t count) {
  _INTEL_INFO info = {};
  info.sections = ZELVO_HAS_RULES;
  info.rules.count = count;
  return info;
}

_INTEL_INFO Targets(uint8_t count) {
  _INTEL_INFO info = {};
  info.sections = ZELVO_HAS_TARGETS;
  info.targets.count = count;
  return info;
}

// The two lists grow together: frames[i] is the number of the picture that came with records[i].
struct Received {
  std::vector<_INTEL_INFO> records;
  std::vector<uint32_t> frames;
};

// Gets the record of every picture shown; a picture without one gives an empty one.
void Listen(VideoRenderer& renderer, Received* received) {
  renderer.module->RegisterDisplayInnerCB(
      [](void*, const _MP_FRAME_INFO_* frame, const uint8_t* extra, uint32_t length, void* user, int, int) {
        _INTEL_INFO info = {};
        // A picture without a record has length 0, and info then keeps sections 0.
        if (length) std::memcpy(&info, extra, sizeof(info));
        static_cast<Received*>(user)->records.push_back(info);
        static_cast<Received*>(user)->frames.push_back(frame->frame_number);
      },
      received, 0);
}

TEST(AnalysisData, ReachesItsPictureBeforeOrAfterIt) {
  const auto renderer = VideoRenderer::WithWindow();
  Received received;
  Listen(*renderer, &received);
  const uint32_t first = 100;  // 4,000 ms
  ASSERT_EQ(renderer->InputAnalysis(Rules(3), first * 40), MP_OK);
  ASSERT_EQ(renderer->InputAnalysis(Targets(2), first * 40), MP_OK) << "joins the other of its time";
  renderer->Input(first);
  renderer->Input(first + 1);
  renderer->Input(first + 2);
  // Picture 101 is already in the module but not yet shown, so its data must still find it at
  // 4,040 ms.
  ASSERT_EQ(renderer->InputAnalysis(Targets(7), (first + 1) * 40), MP_OK);
  for (int i = 0; i < 3; ++i) renderer->module->RenderData(0);
  ASSERT_EQ(received.records.size(), 3u);
  EXPECT_EQ(received.records[0].sections, uint32_t{ZELVO_HAS_RULES} | ZELVO_HAS_TARGETS);
  EXPECT_EQ(received.records[0].rules.count, 3u);
  EXPECT_EQ(received.records[0].targets.count, 2);
  EXPECT_EQ(received.records[1].sections, uint32_t{ZELVO_HAS_TARGETS});
  EXPECT_EQ(received.records[1].targets.count, 7);
  // Picture 102 had no data, and it doesn't get those of the picture before it.
  EXPECT_EQ(received.records[2].sections, 0u);
}

// Of more records than can wait.
TEST(AnalysisData, ASeekBringsTheRulesThatItPassedOver) {
  constexpr uint32_t kFirst = 100, kSought = 160;
  const auto renderer = VideoRenderer::WithWindow();
  Received received;
  Listen(*renderer, &received);
  renderer->InputAnalysis(Rules(3), kFirst * 40);
  // Sixty records follow the one with the rules, enough to push it out before the sought picture
  // comes.
  for (uint32_t i = kFirst + 1; i <= kSought; ++i) renderer->InputAnalysis(Targets(static_cast<uint8_t>(i)), i * 40);
  RENDER_PARA frame = VideoRenderer::Frame(kSought);
  std::vector<uint8_t> picture(kPictureSize);
  ASSERT_EQ(renderer->module->DirectPlay(picture.data(), kPictureSize, &frame), MP_OK);
  renderer->module->RenderData(0);
  ASSERT_EQ(received.records.size(), 1u);
  EXPECT_EQ(received.records[0].sections, uint32_t{ZELVO_HAS_RULES} | ZELVO_HAS_TARGETS);
  EXPECT_EQ(received.records[0].rules.count, 3u);
  // 160 is the count sent for the sought picture itself. Targets hold for one picture, so none of
  // the counts 101 to 159 may turn up.
  EXPECT_EQ(received.records[0].targets.count, kSought);
}

// The renderer is made without WithWindow on purpose: the callback has to come even if no display
// exists.
TEST(AnalysisData, FurtherDataOfAPictureNeedNoWindow) {
  VideoRenderer renderer;
  std::vector<uint8_t> told;
  const auto tell = [](void*, const MP_ADDITION_DATA* data, void* user, int) {
    static_cast<std::vector<uint8_t>*>(user)->assign(data->data, data->data + data->length);
  };
  renderer.module->RegisterAdditionDataCB(2049, tell, &told, 0, 0);
  _INTEL_INFO info = {};
  info.sections = ZELVO_HAS_ADDITION;
  info.addition = {{5, 6, 7}, 0xFFFF};  // of a damaged record
  renderer.InputAnalysis(info, 4000);
  renderer.Input(100);
  renderer.module->RenderData(0);
  // The record claims 0xFFFF bytes, far more than its array has. Exactly the array must arrive, so
  // the length has to be cut before anything is read.
  EXPECT_EQ(told, std::vector<uint8_t>(std::begin(info.addition.data), std::end(info.addition.data)));
}

// Of pictures that fast play leaves out the next ones tell all alarms, one each. A seek shows those that still last.
TEST(AnalysisData, NoAlarmIsLostWithItsPicture) {
  // The alarms lie at 4,000, 6,800 and 8,040 ms. The picture at 8,000 ms has two of them behind it
  // and one still ahead.
  constexpr uint32_t kFirst = 100, kSecond = 170, kNext = 200;
  for (const bool is_sought : {false, true}) {
    const auto renderer = VideoRenderer::WithWindow();
    Received received;
    Listen(*renderer, &received);
    for (const uint32_t picture : {kFirst, kSecond, kNext + 1}) {
      _INTEL_INFO info = {};
      info.sections = ZELVO_HAS_EVENT;
      info.event.rule_id = static_cast<uint8_t>(picture);
      renderer->InputAnalysis(info, picture * 40);
    }
    RENDER_PARA frame = VideoRenderer::Frame(kNext);
    std::vector<uint8_t> picture(kPictureSize);
    // The same picture comes once by a seek and once by normal play; all the differences below
    // follow from this line.
    is_sought ? renderer->module->DirectPlay(picture.data(), kPictureSize, &frame) : renderer->Input(frame);
    renderer->screen.TakeTold();
    renderer->module->RenderData(0);
    // In normal play both alarms are raised at the time of the picture that tells them, 8,000 ms.
    // After a seek they keep their own times, so the display can judge whether they still last.
    EXPECT_EQ(renderer->screen.TakeTold(), is_sought
                                               ? (std::vector<std::string>{"alarm 100 at 4000", "alarm 170 at 6800"})
                                               : (std::vector<std::string>{"alarm 100 at 8000", "alarm 170 at 8000"}));
    for (const uint32_t later : {kNext + 1, kNext + 2, kNext + 3}) {
      renderer->Input(later);
      renderer->module->RenderData(0);
    }
    std::vector<uint32_t> told;
    for (const _INTEL_INFO& info : received.records) {
      told.push_back(info.sections & ZELVO_HAS_EVENT ? info.event.rule_id : 0);
    }
    // A record has room for one alarm. In play picture 200 thus tells 100, picture 201 tells 170,
    // picture 202 tells 201 and picture 203 none. After a seek only alarm 201 is told, with its
    // own picture.
    EXPECT_EQ(told, is_sought ? (std::vector<uint32_t>{0, kNext + 1, 0, 0})
                              : (std::vector<uint32_t>{kFirst, kSecond, kNext + 1, 0}));
  }
}

// A camera begins anew behind the picture of two alarms.
TEST(AnalysisData, AnAlarmThatWaitsOutlivesTheClockOfItsCamera) {
  VideoRenderer renderer;
  Received received;
  Listen(renderer, &received);
  _INTEL_INFO info = {};
  info.sections = ZELVO_HAS_EVENT;
  // The field of the record is the counter itself, so rules 1 and 2 alarm at the same 4,000 ms.
  for (info.event.rule_id = 1; info.event.rule_id <= 2; ++info.event.rule_id) renderer.InputAnalysis(info, 4000);
  // The first picture takes alarm 1. Then the time falls from 4,000 to 0, and alarm 2 still has to
  // come with the next picture, although its time now seems to lie ahead. The second picture 100
  // must not bring it again.
  for (const uint32_t picture : {100, 0, 1, 99, 100}) {
    renderer.Input(picture);
    renderer.module->RenderData(0);
  }
  std::vector<uint32_t> told;
  for (const _INTEL_INFO& record : received.records) {
    told.push_back(record.sections & ZELVO_HAS_EVENT ? record.event.rule_id : 0);
  }
  EXPECT_EQ(told, (std::vector<uint32_t>{1, 2, 0, 0, 0}));
}

TEST(AnalysisData, BackwardsAnAlarmComesWithItsPictureOrTheNextOne) {
  VideoRenderer renderer;
  Received received;
  Listen(renderer, &received);
  renderer.module->NotifyUseBacSample(1);
  _INTEL_INFO info = {};
  info.sections = ZELVO_HAS_EVENT;
  for (const uint32_t picture : {100, 101, 102, 103}) {
    info.event.rule_id = static_cast<uint8_t>(picture);
    // Only the odd pictures 101 and 103 have an alarm.
    if (picture % 2 == 1) renderer.InputAnalysis(info, picture * 40);
    renderer.Input(picture);
  }
  renderer.module->PushRemainData();
  renderer.module->ThrowOneFrameData();
  for (int i = 0; i < 3; ++i) renderer.module->RenderData(0);
  std::vector<uint32_t> told;
  for (const _INTEL_INFO& record : received.records) {
    told.push_back(record.sections & ZELVO_HAS_EVENT ? record.event.rule_id : 0);
  }
  // Four pictures go in, one is thrown out and three are shown, the latest first. The one next in
  // turn is thrown out, here 103, so picture 102 brings its alarm, picture 101 has its own and
  // picture 100 has none.
  EXPECT_EQ(told, (std::vector<uint32_t>{103, 101, 0}));
}

TEST(AnalysisData, RulesThatAlarmAllTheTimeHideNoOther) {
  constexpr uint32_t kFirst = 100, kPictures = 60, kOther = 110;
  VideoRenderer renderer;
  Received received;
  Listen(renderer, &received);
  for (uint32_t picture = kFirst; picture < kFirst + kPictures; ++picture) {
    _INTEL_INFO info = {};
    info.sections = ZELVO_HAS_EVENT;
    // Rules 1 to 40 alarm with each of the 60 pictures, which makes 2,400 alarms for 60 records.
    // Rule 0 alarms once, with picture 110, and has to get its turn among them.
    for (uint8_t rule = picture == kOther ? 0 : 1; rule <= 40; ++rule) {
      info.event.rule_id = rule;
      renderer.InputAnalysis(info, picture * 40);
    }
    renderer.Input(picture);
    renderer.module->RenderData(0);
  }
  const auto is_other = [](const _INTEL_INFO& record) {
    // An empty record also has rule_id 0, so the flag has to be checked too.
    return record.sections & ZELVO_HAS_EVENT && record.event.rule_id == 0;
  };
  EXPECT_EQ(std::ranges::count_if(received.records, is_other), 1);
}

TEST(AnalysisData, OfAPictureThatIsLeftOutTheNextOneHasWhatStillHolds) {
  const auto renderer = VideoRenderer::WithWindow();
  Received received;
  Listen(*renderer, &received);
  _INTEL_INFO info = Rules(3);
  info.sections |= ZELVO_HAS_EVENT | ZELVO_HAS_TARGETS;
  renderer->InputAnalysis(info, 4000);
  renderer->Input(100);
  renderer->Input(101);
  // Removes picture 100, the next in turn, before it was shown.
  renderer->module->ThrowOneFrameData();
  renderer->module->RenderData(0);
  ASSERT_EQ(received.frames, std::vector<uint32_t>{101});
  // Rules stay valid and an alarm must not be lost, so both pass to picture 101. Targets are
  // places in picture 100 alone and go with it.
  EXPECT_EQ(received.records[0].sections, uint32_t{ZELVO_HAS_RULES} | ZELVO_HAS_EVENT);
  EXPECT_EQ(received.records[0].rules.count, 3u);
}

TEST(AnalysisData, AnAlarmThatNobodyWatchedIsNotToldLater) {
  VideoRenderer renderer;
  _INTEL_INFO info = {};
  info.sections = ZELVO_HAS_EVENT;
  renderer.InputAnalysis(info, 4000);
  renderer.Input(100);
  // Picture 100 is shown with neither a window nor a callback, and its alarm ends there instead of
  // waiting for a listener.
  renderer.module->RenderData(0);
  Received received;
  Listen(renderer, &received);
  renderer.Input(101);
  renderer.module->RenderData(0);
  ASSERT_EQ(received.frames, std::vector<uint32_t>{101});
  EXPECT_EQ(received.records[0].sections, 0u);
}

TEST(AnalysisData, ClearedRulesLeaveEveryPictureAtOnce) {
  const auto renderer = VideoRenderer::WithWindow();
  Received received;
  Listen(*renderer, &received);
  // Each of the three waiting pictures has its own record with five rules, so all of them have to
  // be changed, not just the latest.
  for (uint32_t i = 100; i < 103; ++i) {
    renderer->InputAnalysis(Rules(5), i * 40);
    renderer->Input(i);
  }
  renderer->screen.TakeTold();
  // The top byte names a part of the rules and says nothing about their number.
  renderer->InputAnalysis(Rules(0x05000000), 100000);
  // The low 24 bits of 0x05000000 are 0, so the record says that there are no rules. It goes to
  // the window at once, although 100,000 ms lies far beyond the waiting pictures at 4,000 to 4,080
  // ms.
  EXPECT_EQ(renderer->screen.TakeTold(), (std::vector<std::string>{"data 4 at 100000"}));
  for (int i = 0; i < 3; ++i) renderer->module->RenderData(0);
  ASSERT_EQ(received.records.size(), 3u);
  for (const _INTEL_INFO& info : received.records) EXPECT_EQ(info.rules.count, 0u);
}

TEST(AnalysisData, GoesStraightToTheWindowWhenItIsAboutThePicture) {
  const auto renderer = VideoRenderer::WithWindow();
  _INTEL_INFO info = {};
  info.sections = ZELVO_HAS_PICTURE_INFO | ZELVO_HAS_EAGLE_EYE;
  EXPECT_EQ(renderer->InputAnalysis(info, 7, kIntelKindPictureInfo), MP_OK);
  EXPECT_EQ(renderer->InputAnalysis(info, 8, kIntelKindEagleEye), MP_OK);
  EXPECT_EQ(renderer->InputAnalysis(info, 9, kIntelKindText), MP_OK);
  // 1114112 is 0x110000, the two section flags together. Nothing was rendered, so the records
  // didn't wait for a picture. The record of kind text is accepted but doesn't get to the window
  // this way.
  EXPECT_EQ(renderer->screen.TakeTold(), (std::vector<std::string>{"data 1114112 at 7", "data 1114112 at 8"}));
}

TEST(AnalysisData, ShorterThanARecordIsRefused) {
  const auto renderer = VideoRenderer::WithWindow();
  std::vector<uint8_t> data(kIntelInfoSize - 1, 0xFF);
  for (const uint32_t kind : {kIntelKindAnalysis, kIntelKindText, kIntelKindPictureInfo, kIntelKindEagleEye}) {
    PRIVATE_DIS record = {kRenderPrivate, kind, 0};
    EXPECT_EQ(renderer->module->InputPrivateData(data.data(), kIntelInfoSize - 1, &record), MP_E_PARAMETER);
  }
  PRIVATE_DIS other = {1, kIntelKindAnalysis, 0};
  // The type is wrong here, while the length is a full record. The buffer is one byte shorter than
  // that, so the refusal has to come before the data are read.
  EXPECT_EQ(renderer->module->InputPrivateData(data.data(), kIntelInfoSize, &other), MP_E_PARAMETER);
}

TEST(AnalysisData, SwitchesHoldForWindowsMadeLater) {
  const auto renderer = VideoRenderer::WithWindow();
  CVideoDisplay& module = *renderer->module;
  // The order matters: a part of a kind can be switched only once the kind itself is on, so the
  // same call fails here and succeeds two lines on.
  EXPECT_EQ(module.RenderPrivateDataEx(16, 2, 1), MP_E_ORDER) << "its kind is off";
  EXPECT_EQ(module.RenderPrivateData(16, 1), MP_OK);
  EXPECT_EQ(module.RenderPrivateDataEx(16, 2, 1), MP_OK);
  EXPECT_EQ(module.RenderPrivateDataEx(32, 8, 0), MP_E_NOT_SUPPORTED);
  module.RenderPrivateData(1 | 2, 0);
  // The kinds are bits and several may change at once. Kind 1 goes off and on again and ends on, 2
  // stays off and 8 is on; the new window has to get these final states.
  module.RenderPrivateData(1 | 8, 1);
  renderer->screen.TakeTold();
  // Calls the module directly, because OpenWindow would throw away the very list that is checked
  // next.
  module.SetVideoWindow(&renderer->window, 1);
  EXPECT_EQ(renderer->screen.TakeTold(),
            (std::vector<std::string>{"ivs on", "kind 1 on", "kind 2 off", "kind 8 on", "kind 32 off"}));
  EXPECT_EQ(module.SetOverlayPriInfoFlag(46, 1), MP_OK);
  EXPECT_EQ(module.SetOverlayPriInfoFlag(47, 1), MP_E_NOT_SUPPORTED);
}

}  // namespace
