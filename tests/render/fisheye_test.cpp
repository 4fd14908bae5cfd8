#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "render/GR_Fisheye.h"
#include "tests/support/VirtualScreen.h"

namespace {

constexpr uint32_t kSide = 256;
// The levels of the quarters of the lens: right below, left below, left above, right above, as the angle grows.
constexpr int kLevel[] = {60, 110, 160, 210};

std::vector<uint8_t> MakePicture() {
  std::vector<uint8_t> picture(kSide * kSide * 3 / 2, 128);
  for (uint32_t y = 0; y < kSide; ++y) {
    for (uint32_t x = 0; x < kSide; ++x) {
      const bool left = x < kSide / 2, above = y < kSide / 2;
      picture[y * kSide + x] = static_cast<uint8_t>(kLevel[above ? (left ? 2 : 3) : (left ? 1 : 0)]);
    }
  }
  return picture;
}

class FisheyeTest : public testing::Test {
 protected:
  void SetUp() override {
    fisheye_ = GR_CreateHandle();
    ASSERT_TRUE(fisheye_);
    const std::vector<uint8_t> picture = MakePicture();
    ASSERT_TRUE(GR_UpdateFrameData(fisheye_, picture.data(), kSide, kSide));
    window_ = screen_->Open(100, 50, 400, 200);
  }
  void TearDown() override { GR_DestroyHandle(fisheye_); }

  // The quarter of the lens that the window shows at a point, from 0 to 1; -1 for a colour that is in none.
  int Quarter(const VirtualScreen::Screenshot& shot, double x, double y) {
    const uint32_t rgb = shot.Rgb(static_cast<int>(x * shot.width), static_cast<int>(y * shot.height));
    for (int quarter = 0; quarter < 4; ++quarter) {
      const int grey = (kLevel[quarter] - 16) * 255 / 219;
      if (std::abs(static_cast<int>(rgb & 255) - grey) < 4 && (rgb >> 16) == (rgb & 255)) return quarter;
    }
    return -1;
  }

  VirtualScreen* const screen_ = &VirtualScreen::Shared();
  void* fisheye_ = nullptr;
  void* window_ = nullptr;
};

TEST_F(FisheyeTest, EveryEffectShowsItsPartOfTheWorld) {
  struct Case {
    int effect;
    float x, y, angle;  // of the movable view, of the panorama
    int quarters[4];    // left above, right above, left below, right below
  };
  constexpr float kQuarterTurn = 1.5707963f;
  const Case cases[] = {
      {0, 0, 0, 0, {2, 3, 1, 0}},
      // Straight ahead and to the side; on the wall, left stays left.
      {3, 0.5f, 0.5f, 0, {2, 3, 1, 0}},
      {3, 0.8f, 0.8f, 0, {0, 0, 0, 0}},
      {8, 0, 0, 0, {2, 3, 1, 0}},
      {1, 0.2f, 0.8f, 0, {1, 1, 1, 1}},
      {2, 0.2f, 0.8f, 0, {1, 1, 1, 1}},
      // To the right of the camera, where the lower quarter is on the right seen from the ceiling, and on the left
      // from the floor.
      {1, 0.9f, 0.5f, 0, {3, 0, 3, 0}},
      {2, 0.9f, 0.5f, 0, {0, 3, 0, 3}},
      // Quarters of the panorama are passed in turn.
      {5, 0, 0, 0, {0, 2, 0, 2}},
      {5, 0, 0, kQuarterTurn, {1, 3, 1, 3}},
      {7, 0, 0, 0, {3, 1, 3, 1}},
      {4, 0, 0, 0, {0, 1, 2, 3}},
      {6, 0, 0, 0, {3, 2, 1, 0}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "effect " << c.effect << " at " << c.x << " angle " << c.angle);
    ASSERT_TRUE(GR_AddSubPort(fisheye_, 1, c.effect));
    ASSERT_TRUE(GR_FEC_UpDatePTZandRangeParam(fisheye_, 1, c.x, c.y, 0.5f));
    ASSERT_TRUE(GR_FEC_UpDateWideScanAngle(fisheye_, 1, c.angle));
    ASSERT_TRUE(GR_Display(fisheye_, 1, window_, 0, 0));
    const auto shot = screen_->Look(window_);
    // A little to the left of the middle of each part, so that no border of quarters is met.
    const double left = c.effect == 5 || c.effect == 7 ? 0.12 : 0.25, right = left + 0.5;
    EXPECT_EQ(Quarter(shot, left, 0.25), c.quarters[0]);
    EXPECT_EQ(Quarter(shot, right, 0.25), c.quarters[1]);
    EXPECT_EQ(Quarter(shot, left, 0.75), c.quarters[2]);
    EXPECT_EQ(Quarter(shot, right, 0.75), c.quarters[3]);
    EXPECT_TRUE(GR_DelSubPort(fisheye_, 1));
    EXPECT_FALSE(GR_Display(fisheye_, 1, window_, 0, 0));
  }
}

TEST_F(FisheyeTest, SettingsDontWaitForACallback) {
  const auto draw = [](void* fisheye, uint32_t port, uint32_t, void*, uint32_t, uint32_t) {
    std::thread([=] {
      const uint32_t black[] = {0, 0, 0, 255};
      EXPECT_TRUE(GR_FEC_UpDatePTZPosition(fisheye, port, 0.1f, 0.1f));
      EXPECT_TRUE(GR_SetDisplayRect(fisheye, port, black, 0));
    }).join();
  };
  ASSERT_TRUE(GR_AddSubPort(fisheye_, 1, 3));
  ASSERT_TRUE(GR_SetCallBack(fisheye_, 1, 1, draw, fisheye_));
  ASSERT_TRUE(GR_Display(fisheye_, 1, window_, 0, 0));
  const auto shot = screen_->Look(window_);
  EXPECT_EQ(shot.Rgb(100, 100), 0u) << "filled once the view was drawn";
}

TEST_F(FisheyeTest, OutlinesTheViewsOfAnotherHandle) {
  void* const movable = GR_CreateHandle();
  ASSERT_TRUE(GR_AddSubPort(movable, 7, 3));
  ASSERT_TRUE(GR_FEC_UpDatePTZandRangeParam(movable, 7, 0.25f, 0.5f, 0.2f));
  uintptr_t first = 0, second = 0;
  ASSERT_TRUE(GR_GetRangePoints(movable, 7, &first, &second));
  EXPECT_NE(first, 0u);
  GR_DestroyHandle(movable);

  ASSERT_TRUE(GR_AddSubPort(fisheye_, 1, 0));
  ASSERT_TRUE(GR_SetRangePoints(fisheye_, 7, first, second));
  uint32_t port = 0;
  EXPECT_TRUE(GR_GetCurrentPTZPort(fisheye_, 0.25f, 0.5f, &port));
  EXPECT_EQ(port, 7u);
  EXPECT_TRUE(GR_GetCurrentPTZPort(fisheye_, 0.75f, 0.5f, &port));
  EXPECT_EQ(port, 0u);
  // With the circle in the picture's right half, the view is there too.
  ASSERT_TRUE(GR_FEC_UpDateCircyeParam(fisheye_, 1, 0.6f, 1, 0, 1));
  EXPECT_TRUE(GR_GetCurrentPTZPort(fisheye_, 0.7f, 0.5f, &port));
  EXPECT_EQ(port, 7u);
  ASSERT_TRUE(GR_FEC_UpDateCircyeParam(fisheye_, 1, 0, 1, 0, 1));

  const auto red_pixels = [&] {
    EXPECT_TRUE(GR_Display(fisheye_, 1, window_, 0, 0));
    const auto shot = screen_->Look(window_);
    int count = 0;
    for (int x = 0; x < shot.width; ++x) count += shot.Rgb(x, shot.height / 2) == 0xFF0000;
    return count;
  };
  const uint8_t red[] = {255, 0, 0, 255};
  ASSERT_TRUE(GR_SetCurrentPTZColor(fisheye_, 7, red));
  const int outline = red_pixels();
  EXPECT_GT(outline, 2);
  EXPECT_TRUE(GR_SetCurrentPTZPort(fisheye_, 7));
  EXPECT_GT(red_pixels(), outline);
  EXPECT_TRUE(GR_SetPTZOutLineShowMode(fisheye_, 0));
  EXPECT_EQ(red_pixels(), 0);
}

}  // namespace
