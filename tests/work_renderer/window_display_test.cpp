// A display and its window, as they are seen on the screen.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "common/IntelInfo.h"
#include "src/WorkModule/Renderer/IDisplay.h"
#include "src/WorkModule/Renderer/OverlayView.h"
#include "tests/support/VirtualScreen.h"

namespace {

// These tests draw a picture through a real display into a window and read the window's pixels
// back. The picture is black with one white box, and the analysis data marks the same box, so the
// place of the white and that of the coloured marks can be compared. Positions are measured as
// shares of the window, which keeps the expected values independent of its size. The fixture opens
// the window and sets up the display; a test changes the node or the analysis data, calls Show and
// searches the screenshot.
constexpr int kWidth = 320, kHeight = 192;
// Something white in a black picture. An analysing camera found it.
constexpr int kLeft = 64, kTop = 48, kRight = 128, kBottom = 96;

// In shares of the window.
struct Box {
  double left, top, right, bottom;
};

// Returns the smallest box around the pixels that is_part accepts, wherever they lie. A single
// stray pixel of that colour widens it.
template <typename IsPart>
Box Find(const VirtualScreen::Screenshot& shot, IsPart is_part) {
  // The start values lie outside the window, so the first match replaces all four. If nothing
  // matches, right stays at -1, which the tests use to tell that nothing was drawn.
  Box box = {2, 2, -1, -1};
  for (int y = 0; y < shot.height; ++y) {
    for (int x = 0; x < shot.width; ++x) {
      const uint32_t rgb = shot.Rgb(x, y);
      // The shifts bind tighter than the &, so green is (rgb >> 8) & 255. Red has no mask and
      // relies on the bits above it being 0.
      if (!is_part(rgb >> 16, rgb >> 8 & 255, rgb & 255)) continue;
      const double across = double(x) / shot.width, down = double(y) / shot.height;
      box = {std::min(box.left, across), std::min(box.top, down), std::max(box.right, across),
             std::max(box.bottom, down)};
    }
  }
  return box;
}
bool IsWhite(uint32_t red, uint32_t green, uint32_t blue) {
  return red > 127 && green > 127 && blue > 127;
}
// Red and blue must be low as well, or the white box would pass for a green mark.
bool IsGreen(uint32_t red, uint32_t green, uint32_t blue) {
  return red < 64 && green > 127 && blue < 64;
}

void ExpectNear(const Box& found, const Box& expected) {
  constexpr double kTolerance = 0.012;  // 3 to 5 pixels
  EXPECT_NEAR(found.left, expected.left, kTolerance);
  EXPECT_NEAR(found.top, expected.top, kTolerance);
  EXPECT_NEAR(found.right, expected.right, kTolerance);
  EXPECT_NEAR(found.bottom, expected.bottom, kTolerance);
}

class WindowDisplay : public testing::Test {
 protected:
  WindowDisplay() : picture_(kWidth * kHeight * 3 / 2, 128), info_(std::make_unique<_INTEL_INFO>()) {
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        const bool white = x >= kLeft && x < kRight && y >= kTop && y < kBottom;
        // 235 and 16 are white and black in video range; the colour samples behind the luma keep
        // their 128 and add no tint.
        picture_[size_t(y * kWidth + x)] = white ? 235 : 16;
      }
    }
    node_.data = picture_.data();
    node_.data_length = uint32_t(picture_.size());
    node_.frame.type = kRenderYv12;
    node_.frame.width = kWidth;
    node_.frame.height = kHeight;
    node_.frame.time_stamp = 1000;
    info_->sections = ZELVO_HAS_TARGETS;
    info_->targets.count = 1;
    // The target is given as left, top, width and height in shares of the picture: 0.2, 0.25, 0.2
    // and 0.25. The last two are not the right and bottom edge.
    info_->targets.target[0].rect = {float(kLeft) / kWidth, float(kTop) / kHeight, float(kRight - kLeft) / kWidth,
                                     float(kBottom - kTop) / kHeight};
  }
  // The check stands here and not in the constructor because ASSERT_EQ returns from its function,
  // which a constructor doesn't allow.
  void SetUp() override { ASSERT_EQ(display_->InitDisplay(window_, 3), MP_OK); }
  // The body runs before the members are destroyed, so the display is released after its window is
  // gone.
  ~WindowDisplay() override { screen_.Close(window_); }

  void Analyse(bool on) {
    // The node points at info_ itself, so later changes to info_ show at the next Show without
    // another call of this method.
    node_.extra = on ? reinterpret_cast<uint8_t*>(info_.get()) : nullptr;
    node_.extra_length = on ? sizeof(*info_) : 0;
  }
  // The default part is all zeros and stands for the whole picture.
  uint32_t Show(const _MP_RECT_& part = {}) { return display_->DisplayFrame(&node_, &part); }

  // Members are initialised in the order they are declared: window_ is opened through screen_, so
  // it has to stay below it.
  VirtualScreen& screen_ = VirtualScreen::Shared();
  void* window_ = screen_.Open(10, 10, 400, 300);
  std::unique_ptr<IDisplay> display_ = CreateDisplay(0);
  std::vector<uint8_t> picture_;
  std::unique_ptr<_INTEL_INFO> info_;
  DATA_NODE node_ = {};
};

TEST_F(WindowDisplay, TargetsLieOnWhatTheyMarkHoweverItIsShown) {
  struct Case {
    const char* name;
    uint32_t angle;
    int size;  // 2: half
    _MP_RECT_ part;
    Box expected;
  };
  constexpr _MP_RECT_ kPart = {32, 24, 192, 120};
  // The part is in pixels of the picture before turning. For kPart, 160 by 96 pixels, the box
  // starts at (64 - 32) / 160 = 0.2 and ends at (128 - 32) / 160 = 0.6. Turned to the left, a
  // point x, y moves to y, 1 - x, so 0.2 to 0.6 across becomes 0.4 to 0.8 down. A part under 16
  // pixels or beyond the picture is not refused; the whole picture is shown.
  const Case cases[] = {
      {"whole", kNotRotated, 1, {}, {0.2, 0.25, 0.4, 0.5}},
      {"to the left", 0, 1, {}, {0.25, 0.6, 0.5, 0.8}},
      {"to the right", 1, 1, {}, {0.5, 0.2, 0.75, 0.4}},
      {"half a turn", 2, 1, {}, {0.6, 0.5, 0.8, 0.75}},
      {"part", kNotRotated, 1, kPart, {0.2, 0.25, 0.6, 0.75}},
      {"part to the left", 0, 1, kPart, {0.25, 0.4, 0.75, 0.8}},
      {"part to the right", 1, 1, kPart, {0.25, 0.2, 0.75, 0.6}},
      {"part, half a turn", 2, 1, kPart, {0.4, 0.25, 0.8, 0.75}},
      {"half the size", kNotRotated, 2, kPart, {0.2, 0.25, 0.6, 0.75}},
      {"half the size, to the left", 0, 2, kPart, {0.25, 0.4, 0.75, 0.8}},
      {"too small a part", kNotRotated, 1, {0, 0, 15, 100}, {0.2, 0.25, 0.4, 0.5}},
      {"beyond the picture", kNotRotated, 1, {0, 0, 321, 100}, {0.2, 0.25, 0.4, 0.5}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // The display keeps its settings between pictures, so each row sets both the angle and the
    // size.
    EXPECT_EQ(display_->SetRotateAngle(c.angle), MP_OK);
    EXPECT_EQ(display_->SetVideoEffect(MP_EFFECT_PICTURE_SIZE, c.size), MP_OK);
    // The white box is measured without marks first, so nothing is drawn over its edges. The green
    // marks must then lie in the same place.
    Analyse(false);
    ASSERT_EQ(Show(c.part), MP_OK);
    ExpectNear(Find(screen_.Look(window_), IsWhite), c.expected);
    Analyse(true);
    ASSERT_EQ(Show(c.part), MP_OK);
    ExpectNear(Find(screen_.Look(window_), IsGreen), c.expected);
  }
  EXPECT_EQ(display_->SetRotateAngle(3), MP_E_NOT_SUPPORTED);
}

// The part that is chosen stays the same in pixels.
TEST_F(WindowDisplay, AChosenPartFollowsThePicturesSize) {
  constexpr _MP_RECT_ kPart = {32, 24, 192, 120};
  // Shows the smaller picture first, so that the size changes on a display already in use.
  ASSERT_EQ(Show(kPart), MP_OK);
  // The same scene from further away: it fills the upper left quarter.
  std::vector<uint8_t> wide(picture_.size() * 4, 128);
  std::fill_n(wide.begin(), 4 * kWidth * kHeight, uint8_t{16});
  // Copies row by row, because a row of the new picture is twice as long.
  for (int y = 0; y < kHeight; ++y) std::copy_n(&picture_[size_t(y * kWidth)], kWidth, &wide[size_t(y * 2 * kWidth)]);
  node_.data = wide.data();
  node_.data_length = uint32_t(wide.size());
  node_.frame.width = 2 * kWidth;
  node_.frame.height = 2 * kHeight;
  ASSERT_EQ(Show(kPart), MP_OK);
  // The box has the same pixels as before, so its shares of the part are the same. Had the part
  // grown with the picture to {64, 48, 384, 240}, the box would start at 0, 0.
  ExpectNear(Find(screen_.Look(window_), IsWhite), {0.2, 0.25, 0.6, 0.75});
}

// One sample for each pixel of the window would miss most of them.
TEST_F(WindowDisplay, ThinLinesStayInASmallWindow) {
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) picture_[size_t(y * kWidth + x)] = x % 32 == 1 ? 235 : 16;
  }
  ASSERT_EQ(Show(), MP_OK);
  // The window becomes 40 by 24, so one of its pixels stands for 8 by 8 of the picture.
  screen_.Resize(window_, kWidth / 8, kHeight / 8);
  ASSERT_EQ(Show(), MP_OK);
  const auto shot = screen_.Look(window_);
  for (int x = 0; x < shot.width; ++x) {
    // The lines at columns 1, 33, 65 fall into window pixels 0, 4, 8. One white column of eight,
    // averaged, gives 255 / 8 = 31; the pixels between must stay black.
    EXPECT_NEAR(int(shot.Rgb(x, shot.height / 2) & 255), x % 4 == 0 ? 255 / 8 : 0, 2) << x;
  }
}

TEST_F(WindowDisplay, MotionLiesOnWhatMoved) {
  info_->sections = ZELVO_HAS_MOTION;
  info_->motion = {kWidth, kHeight, 16, 16, kWidth / 16, kHeight / 16, {}};
  // Blocks are 16 pixels wide, so the box covers rows 3 to 5 and columns 4 to 7. The highest bit
  // of a byte is its leftmost block, which makes 0x0F the right half of the first eight columns.
  for (int row = kTop / 16; row < kBottom / 16; ++row) info_->motion.row[row][0] = 0x0F;
  Analyse(true);
  ASSERT_EQ(Show(), MP_OK);
  ExpectNear(Find(screen_.Look(window_), IsGreen), {0.2, 0.25, 0.4, 0.5});
  ASSERT_EQ(display_->RenderPrivateData(2, 0), MP_OK);
  ASSERT_EQ(Show(), MP_OK);
  EXPECT_LT(Find(screen_.Look(window_), IsGreen).right, 0);
}

TEST_F(WindowDisplay, RulesThatCameWhileNothingWasDrawnHold) {
  const auto is_blue = [](uint32_t red, uint32_t green, uint32_t blue) { return red < 64 && green < 64 && blue > 127; };
  // It draws nothing, since registering it is enough to stop the display from drawing the rules
  // itself.
  const MP_IVSDrawCB draws_itself = [](void*, void*, const _MP_FRAME_INFO_*, void*, int, int) {};
  // Two ways to stop and resume the drawing of rules, each as a pair of off and on.
  const std::pair<std::function<void()>, std::function<void()>> ways[] = {
      {[&] { display_->RenderPrivateData(1, 0); }, [&] { display_->RenderPrivateData(1, 1); }},
      {[&] { display_->RegisterIVSDrawCB(draws_itself, nullptr, 0, 0); },
       [&] { display_->RegisterIVSDrawCB(nullptr, nullptr, 0, 0); }}};
  info_->sections = ZELVO_HAS_RULES;
  float left = 0.2f;
  for (const auto& [off, on] : ways) {
    info_->rules.count = 1;
    info_->rules.rule[0].region = {3, {{left, 0.25f}, {left + 0.2f, 0.25f}, {left + 0.2f, 0.5f}}};
    off();
    Analyse(true);
    ASSERT_EQ(Show(), MP_OK);
    EXPECT_LT(Find(screen_.Look(window_), is_blue).right, 0);
    on();
    // The picture that is drawn now brings no rules, so what appears must be the ones kept from
    // the picture shown while drawing was off.
    Analyse(false);
    ASSERT_EQ(Show(), MP_OK);
    ExpectNear(Find(screen_.Look(window_), is_blue), {left, 0.25, left + 0.2, 0.5});
    // The second way gets a rule in another place, from 0.5 to 0.7, so the one kept from the first
    // way can't pass for it.
    left += 0.3f;
  }
}

TEST_F(WindowDisplay, TheApplicationDrawsInstead) {
  struct Application {
    int draws = 0;
    uint32_t rules = 0;
  } application;
  display_->RegisterDrawCB([](void*, void*, void* user, int, int) { ++static_cast<Application*>(user)->draws; },
                           &application, 0, 0);
  Analyse(true);
  ASSERT_EQ(Show(), MP_OK);
  EXPECT_EQ(application.draws, 1);
  EXPECT_GT(Find(screen_.Look(window_), IsGreen).right, 0) << "its own drawing goes on top";

  display_->RegisterIVSDrawCB(
      [](void*, void*, const _MP_FRAME_INFO_* frame, void* user, int, int) {
        // The record that came in with the node is handed on whole, so its length must be that of
        // the struct.
        ASSERT_EQ(frame->sync_length, sizeof(_INTEL_INFO));
        const auto* record = reinterpret_cast<const _INTEL_INFO*>(frame->sync_data);
        static_cast<Application*>(user)->rules = record->rules.count;
      },
      &application, 0, 0);
  info_->sections |= ZELVO_HAS_RULES;
  // The count comes with the data and may be far larger than the array. The application must be
  // told 8, or it would read past the end of the record.
  info_->rules.count = 0x05000040;
  ASSERT_EQ(Show(), MP_OK);
  EXPECT_EQ(application.rules, 8u) << "as many as an application has room for";
  // While this function is registered the display leaves its own marks out; taking it away below
  // brings them back.
  EXPECT_LT(Find(screen_.Look(window_), IsGreen).right, 0);

  display_->RegisterIVSDrawCB(nullptr, nullptr, 0, 0);
  ASSERT_EQ(Show(), MP_OK);
  EXPECT_GT(Find(screen_.Look(window_), IsGreen).right, 0);
  // The drawing function ran at all three calls of Show, whoever drew the marks.
  EXPECT_EQ(application.draws, 3);
}

TEST_F(WindowDisplay, MovesToAnotherWindowAndOutlivesIt) {
  ASSERT_EQ(Show(), MP_OK);
  void* const other = screen_.Open(600, 100, 200, 200);
  // The display is moved by a second InitDisplay without a release in between.
  ASSERT_EQ(display_->InitDisplay(other, 3), MP_OK);
  ASSERT_EQ(Show(), MP_OK);
  ExpectNear(Find(screen_.Look(other), IsWhite), {0.2, 0.25, 0.4, 0.5});
  screen_.Close(other);
  // A window that was closed and a display that was released give different answers, and
  // InitDisplay makes the display usable again after either.
  EXPECT_EQ(Show(), MP_E_PARAMETER);
  ASSERT_EQ(display_->InitDisplay(window_, 3), MP_OK);
  ASSERT_EQ(display_->ReleaseDisplay(), MP_OK);
  EXPECT_EQ(Show(), MP_E_ORDER);
  ASSERT_EQ(display_->InitDisplay(window_, 3), MP_OK);
  ASSERT_EQ(Show(), MP_OK);
  ExpectNear(Find(screen_.Look(window_), IsWhite), {0.2, 0.25, 0.4, 0.5});

  // A picture that isn't as large as it says.
  --node_.data_length;
  EXPECT_EQ(Show(), MP_E_PARAMETER);
}

}  // namespace
