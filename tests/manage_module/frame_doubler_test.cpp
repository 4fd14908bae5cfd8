/*
 * Tests FrameDoubler between two queues: a test puts pictures of even brightness into the aside
 * queue, the doubler works on its own, and the test reads from the display queue what it made of
 * them. Time and brightness together tell an original from a picture put in between. Reading has
 * to wait for the expected count, since the doubler does not answer within the call.
 */
#include <gtest/gtest.h>

#include "src/ManageModule/FrameDoubler.h"
#include "src/ManageModule/Renderer.h"
#include "src/ToolModule/DataCtrl.h"
#include "tests/manage_module/ToyPipeline.h"

namespace {

constexpr uint32_t kWidth = 368;
constexpr uint32_t kHeight = 256;
constexpr uint32_t kSize = kWidth * kHeight * 3 / 2;

// A video renderer that sets pictures aside.
struct AsideRenderer : FakeRenderer {
  uint32_t GetBackUpList(std::shared_ptr<CDataCtrl>* list) override { return *list = aside, 0; }
  uint32_t GetDataList(std::shared_ptr<CDataCtrl>* list) override { return *list = display, 0; }
  std::shared_ptr<CDataCtrl> aside = std::make_shared<CDataCtrl>(20, kSize, 0, 0, 0);
  std::shared_ptr<CDataCtrl> display = std::make_shared<CDataCtrl>(20, kSize, 0, 0, 0);
};

class Doubler : public ::testing::Test {
 protected:
  Doubler() {
    module->aside->Init();
    module->display->Init();
    g_factories.renderer = [this](IRendererStage*, uint32_t, void*) { return module; };
    stage.SetVideoWindow(nullptr, 0, 0);
    EXPECT_TRUE(doubler.Start());
  }
  ~Doubler() override { g_factories = {}; }

  void Decode(uint32_t number, uint8_t brightness, uint32_t width = kWidth, bool numbered = true) {
    RENDER_PARA picture = {};
    picture.type = kRenderYv12;
    picture.width = width;
    picture.height = kHeight;
    // Without numbers the frame number just alternates between 0 and 1 and the container's is 0,
    // so only the time tells which pictures are neighbours.
    picture.frame_number = numbered ? number : number % 2;
    picture.container_frame_number = numbered ? number : 0;
    picture.time_stamp = number * 40;
    picture.frame_rate = 25;
    // The data has the size for kWidth whatever width is declared, so a wider picture is shorter
    // than its description.
    std::vector<uint8_t> data(kSize, brightness);
    EXPECT_EQ(module->aside->InputMainData(data.data(), kSize, nullptr, 0, 0, &picture), MP_OK);
  }
  // Time and brightness of what comes to the screen.
  std::vector<std::pair<uint32_t, int>> Displayed(uint32_t count) {
    std::vector<std::pair<uint32_t, int>> pictures;
    Toy::Until([&] { return module->display->GetDataNodeCount() >= count; });
    while (DATA_NODE* const node = module->display->GetDataNode()) {
      // First and last byte lie in different planes, so a picture that was only partly blended
      // shows up here.
      EXPECT_EQ(node->data[0], node->data[kSize - 1]);
      pictures.emplace_back(node->frame.time_stamp, node->data[0]);
      frame_rate = node->frame.frame_rate;
      module->display->CommitRead();
    }
    return pictures;
  }
  using Pictures = std::vector<std::pair<uint32_t, int>>;

  CRenderer stage{nullptr, 0};
  std::shared_ptr<AsideRenderer> module = std::make_shared<AsideRenderer>();
  std::atomic<bool> plays_normally = true;
  float frame_rate = 0;
  std::atomic<int> rooms_made = 0;
  // Declared last, so it is destroyed first, while the stage and the members its callbacks use
  // still exist.
  FrameDoubler doubler{stage, [this] { return plays_normally.load(); }, [this] { ++rooms_made; }};
};

TEST_F(Doubler, PutsAPictureBetweenTwoThatFollowEachOther) {
  Decode(7, 100);
  Decode(8, 110);
  Decode(10, 50);
  Decode(11, 70);
  // Between 7 and 8 comes time 300 with brightness (100 + 110) / 2 = 105. Number 9 is absent, so
  // nothing is put between 8 and 10.
  EXPECT_EQ(Displayed(6), (Pictures{{280, 100}, {300, 105}, {320, 110}, {400, 50}, {420, 60}, {440, 70}}));
  EXPECT_EQ(frame_rate, 50);
  EXPECT_TRUE(Toy::Until([&] { return rooms_made == 4; })) << "the decoder sleeps until it is told";
}

TEST_F(Doubler, GoesByTimeWhenFramesHaveNoNumbers) {
  for (const uint32_t number : {1, 2, 4}) Decode(number, 10, kWidth, false);
  // At 25 frames a second neighbours are 40 ms apart: 40 and 80 get a picture at 60, while 80 and
  // 160 are too far apart.
  EXPECT_EQ(Displayed(4), (Pictures{{40, 10}, {60, 10}, {80, 10}, {160, 10}}));
}

TEST_F(Doubler, PassesOnWhatItCanNotDouble) {
  Decode(1, 10, kWidth + 8);
  Decode(2, 20, kWidth + 8);
  EXPECT_EQ(Displayed(2), (Pictures{{40, 10}, {80, 20}}));
  plays_normally = false;
  Decode(3, 10);
  Decode(4, 20);
  EXPECT_EQ(Displayed(2), (Pictures{{120, 10}, {160, 20}}));
  EXPECT_EQ(frame_rate, 25);
}

TEST_F(Doubler, LeavesAPictureAloneThatIsShorterThanItsSize) {
  // The width of 384 is a multiple of 16 like 368, but needs 147456 bytes where 141312 are given.
  Decode(1, 10, kWidth + 16);
  Decode(2, 20, kWidth + 16);
  EXPECT_EQ(Displayed(2), (Pictures{{40, 10}, {80, 20}}));
}

TEST_F(Doubler, QueuesNothingFromBeforeAClearing) {
  // A full screen keeps the doubler at it.
  for (uint32_t i = 0; i < 16; ++i) Decode(i, 1);
  // Sixteen pictures with those in between are more than the 20 places of the display queue.
  ASSERT_TRUE(Toy::Until([&] { return module->display->GetSpareNodeCount() == 0; }));
  {
    // The hold must live until both queues are cleared.
    const auto hold = doubler.Forget();
    module->aside->ClearBufferList();
    module->display->ClearBufferList();
  }
  Decode(50, 2);
  // A leftover would show up with brightness 1.
  EXPECT_EQ(Displayed(1), (Pictures{{2000, 2}}));
}

}  // namespace
