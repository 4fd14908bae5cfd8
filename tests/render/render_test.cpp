/*
 * Draws known pictures with the renderer and reads the pixels back, from windows on a virtual
 * screen or from memory when there is no display. Most checks use one picture of six coloured
 * fields, whose middles are compared with the expected colours. SR_UpdateFrameData has to hand
 * over a picture before SR_Display can draw, and the renderer keeps it, so later calls can draw it
 * again into the same window or another. Other tests disturb this path with foreign GL state,
 * vanishing windows and many threads. Those that need a process without a display, or one that
 * ends while drawing, run as death tests.
 */
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES2/gl2.h>
#include <GLES2/gl2ext.h>
#include <GLES3/gl3.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <thread>

#include "render/SR_Render.h"
#include "tests/support/VirtualScreen.h"

namespace {

// The same colour twice: as it is written into the picture, and as it should come out on screen.
struct Colour {
  uint8_t y, u, v;
  int red, green, blue;  // as ffmpeg converts it
};
// In the order of the fields, the upper row from left to right and then the lower one, so a
// field's index is row * 3 + column.
constexpr Colour kColours[] = {{235, 128, 128, 255, 255, 255}, {81, 90, 240, 254, 0, 0},
                               {145, 54, 34, 0, 255, 1},       {41, 240, 110, 0, 0, 255},
                               {126, 128, 128, 128, 128, 128}, {60, 150, 100, 7, 65, 96}};
// Must be even, or a chroma sample, which covers two by two pixels, would belong to two fields.
constexpr int kField = 32;  // pixels
constexpr int kWidth = kField * 3, kHeight = kField * 2;

// Three fields in each of two rows.
std::vector<uint8_t> MakePicture() {
  std::vector<uint8_t> picture(kWidth * kHeight * 3 / 2);
  // The V plane comes directly behind the luma and the U plane last. Swapping them would exchange
  // the colour differences in all the coloured fields.
  uint8_t* v = picture.data() + kWidth * kHeight;
  uint8_t* u = v + kWidth * kHeight / 4;
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      // For x = 70 and y = 40 this is 1 * 3 + 2 = 5, the last colour. Its chroma lies at 20 * 48 +
      // 35 = 995.
      const Colour& colour = kColours[y / kField * 3 + x / kField];
      picture[size_t(y * kWidth + x)] = colour.y;
      const int chroma = y / 2 * (kWidth / 2) + x / 2;
      v[chroma] = colour.v;
      u[chroma] = colour.u;
    }
  }
  return picture;
}

// Takes a pixel as 0xRRGGBB. Each channel may be off by 2, which leaves room for rounding in the
// conversion.
void ExpectColour(uint32_t rgb, const Colour& colour) {
  EXPECT_NEAR(int(rgb >> 16 & 255), colour.red, 2);
  EXPECT_NEAR(int(rgb >> 8 & 255), colour.green, 2);
  EXPECT_NEAR(int(rgb & 255), colour.blue, 2);
}

// The fields from first_column on fill the window.
void ExpectFields(const VirtualScreen::Screenshot& shot, int first_column) {
  const int columns = 3 - first_column;
  for (int field = 0; field < 2 * columns; ++field) {
    SCOPED_TRACE(field);
    // Looks at the middle of each field, away from borders where scaling mixes colours. In a
    // window of 300 by 200 with all three columns, field 1 is checked at x = 300 * 3 / 6 = 150 and
    // y = 50.
    const int x = shot.width * (2 * (field % columns) + 1) / (2 * columns);
    const int y = shot.height * (2 * (field / columns) + 1) / 4;
    ExpectColour(shot.Rgb(x, y), kColours[field / columns * 3 + first_column + field % columns]);
  }
}

class RenderTest : public testing::Test {
 protected:
  void SetUp() override {
    renderer_ = SR_CreateHandle();
    ASSERT_TRUE(renderer_);
  }
  void TearDown() override { SR_DestroyHandle(renderer_); }

  // One screen is shared by the tests, and TearDown closes no windows on it, while each test has a
  // renderer of its own.
  VirtualScreen* const screen_ = &VirtualScreen::Shared();
  const std::vector<uint8_t> picture_ = MakePicture();
  void* renderer_ = nullptr;
};

TEST_F(RenderTest, FillsItsWindow) {
  void* window = screen_->Open(100, 50, 300, 200);
  ASSERT_TRUE(SR_AddSubPort(renderer_, window, 0, 0));
  // Must come before the first SR_UpdateFrameData, as it checks that a renderer without a picture
  // refuses to draw.
  EXPECT_FALSE(SR_Display(renderer_, 0, window));  // no picture
  ASSERT_TRUE(SR_UpdateFrameData(renderer_, picture_.data(), kWidth, kHeight, nullptr));
  ASSERT_TRUE(SR_Display(renderer_, 0, window));
  ExpectFields(screen_->Look(window), 0);

  // The last picture again, after the window has grown.
  screen_->Resize(window, 480, 260);
  uint32_t width = 0, height = 0;
  EXPECT_TRUE(SR_GetWindowSize(window, &width, &height));
  EXPECT_EQ(width, 480u);
  EXPECT_EQ(height, 260u);
  ASSERT_TRUE(SR_Display(renderer_, 0, window));
  ExpectFields(screen_->Look(window), 0);

  // The order is top, bottom, left, right. Starting at a third of the width cuts off the first
  // column, so two columns fill the window.
  const tagSRRectF right_part{0, 1, 1 / 3.0f, 1};
  EXPECT_TRUE(SR_SetDisplayRect(renderer_, 0, &right_part, nullptr));
  ASSERT_TRUE(SR_Display(renderer_, 0, window));
  ExpectFields(screen_->Look(window), 1);

  // Another window, and the first one is given back.
  void* other = screen_->Open(700, 50, 90, 90);
  ASSERT_TRUE(SR_Display(renderer_, 0, other));
  // The part set above belongs to the port and not to the window, so it holds here too.
  ExpectFields(screen_->Look(other), 1);
}

TEST_F(RenderTest, CallbackDrawsOnThePicture) {
  struct Drawing {
    void* renderer;
    int calls = 0;
  } drawing{renderer_};
  auto draw = [](void* user, uint32_t, uint32_t, void* context, uint32_t, uint32_t) {
    auto& self = *static_cast<Drawing*>(user);
    ++self.calls;
    EXPECT_FALSE(context);
    // Whoever sets something from inside must not wait for himself.
    EXPECT_TRUE(SR_SetVerticalSyncPeriod(self.renderer, 0, 0));
    // A level line through the middle of the 200 by 200 window. The checks below expect red on it
    // at (100, 100), and black just above, just below and left of its start at x = 20.
    const tagSRPointF points[] = {{20, 100}, {180, 100}};
    const tagSRPointF* const ends[] = {&points[0], &points[1]};
    const tagSRColor red{1, 0, 0, 1};
    EXPECT_TRUE(SR_DrawLines(self.renderer, ends, 2, 0, &red, 2));
  };
  void* window = screen_->Open(0, 300, 200, 200);
  const std::vector<uint8_t> black = [] {
    std::vector<uint8_t> picture(64 * 64 * 3 / 2, 128);
    std::fill_n(picture.begin(), 64 * 64, uint8_t{16});
    return picture;
  }();
  SR_SetCallBack(renderer_, 0, 0, draw, &drawing);
  ASSERT_TRUE(SR_UpdateFrameData(renderer_, black.data(), 64, 64, nullptr));
  ASSERT_TRUE(SR_Display(renderer_, 0, window));
  // One SR_Display must call back exactly once.
  EXPECT_EQ(drawing.calls, 1);
  const auto shot = screen_->Look(window);
  EXPECT_EQ(shot.Rgb(100, 100), 0xFF0000u);
  EXPECT_EQ(shot.Rgb(100, 96), 0u);
  EXPECT_EQ(shot.Rgb(100, 103), 0u);
  EXPECT_EQ(shot.Rgb(10, 100), 0u);
  const tagSRColor red{1, 0, 0, 1};
  EXPECT_FALSE(SR_DrawLines(renderer_, nullptr, 2, 0, &red, 2));
}

// As an application's may that draws on the pictures.
TEST_F(RenderTest, DrawsWhateverTheCallbackLeft) {
  // Each entry leaves one piece of GL state changed, which would spoil later drawing if it were
  // taken over. With a buffer bound, for instance, GL reads pointers as offsets into it, and a
  // clip of 5 by 5 pixels would keep most of the window from being drawn. The last one leaves an
  // error pending, since GL_RGBA is nothing that can be enabled.
  const std::pair<const char*, void (*)()> leftovers[] = {
      {"buffer",
       [] {
         GLuint buffer;
         glGenBuffers(1, &buffer);
         glBindBuffer(GL_ARRAY_BUFFER, buffer);
         glBufferData(GL_ARRAY_BUFFER, 256, nullptr, GL_STATIC_DRAW);
       }},
      {"vertex array",
       [] {
         GLuint array;
         // The OES functions are an extension, so their addresses are asked for at run time.
         reinterpret_cast<PFNGLGENVERTEXARRAYSOESPROC>(eglGetProcAddress("glGenVertexArraysOES"))(1, &array);
         reinterpret_cast<PFNGLBINDVERTEXARRAYOESPROC>(eglGetProcAddress("glBindVertexArrayOES"))(array);
       }},
      {"frame buffer",
       [] {
         GLuint buffer;
         glGenFramebuffers(1, &buffer);
         glBindFramebuffer(GL_FRAMEBUFFER, buffer);
       }},
      {"blending",
       [] {
         glEnable(GL_BLEND);
         glBlendFunc(GL_ONE, GL_ONE);
       }},
      {"clip",
       [] {
         glEnable(GL_SCISSOR_TEST);
         glScissor(0, 0, 5, 5);
       }},
      {"rows", [] { glPixelStorei(GL_UNPACK_ROW_LENGTH, 100); }},
      {"pixel buffer",
       [] {
         GLuint buffer;
         glGenBuffers(1, &buffer);
         glBindBuffer(GL_PIXEL_UNPACK_BUFFER, buffer);
       }},
      {"sampler",
       [] {
         GLuint sampler;
         glGenSamplers(1, &sampler);
         glBindSampler(0, sampler);
       }},
      {"divisor", [] { glVertexAttribDivisor(0, 1); }},
      {"mask", [] { glColorMask(GL_FALSE, GL_TRUE, GL_TRUE, GL_TRUE); }},
      {"error", [] { glEnable(GL_RGBA); }}};
  void* const window = screen_->Open(0, 300, 200, 200);
  // White shows up wherever the next picture fails to cover it, and with additive blending it
  // would turn every field white.
  const std::vector<uint8_t> white = [] {
    std::vector<uint8_t> picture(64 * 64 * 3 / 2, 128);
    std::fill_n(picture.begin(), 64 * 64, uint8_t{235});
    return picture;
  }();
  for (const auto& [name, leave] : leftovers) {
    SCOPED_TRACE(name);
    // The user pointer is the address of the table's function pointer, which stays valid for the
    // whole loop. The lambda reads it back and calls it.
    SR_SetCallBack(
        renderer_, 0, 0, [](void* user, auto...) { (*static_cast<void (*const*)()>(user))(); },
        const_cast<void (**)()>(&leave));
    ASSERT_TRUE(SR_UpdateFrameData(renderer_, white.data(), 64, 64, nullptr));
    ASSERT_TRUE(SR_Display(renderer_, 0, window));
    // Without this the second drawing would change the state again. Now it meets just what the
    // first one left, in the upload as well as in the drawing.
    SR_SetCallBack(renderer_, 0, 0, nullptr, nullptr);
    EXPECT_TRUE(SR_UpdateFrameData(renderer_, picture_.data(), kWidth, kHeight, nullptr));
    EXPECT_TRUE(SR_Display(renderer_, 0, window));
    ExpectFields(screen_->Look(window), 0);
  }
}

// Which may lie on a display of its own.
TEST_F(RenderTest, LeavesTheCallersContextCurrent) {
  // This display needs no window system, and the context is made current without a surface, so it
  // shares nothing with the renderer's windows.
  const EGLDisplay display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, nullptr, nullptr);
  ASSERT_TRUE(eglInitialize(display, nullptr, nullptr));
  const EGLint version[] = {EGL_CONTEXT_CLIENT_VERSION, 2, EGL_NONE};
  const EGLContext context = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, version);
  ASSERT_TRUE(eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context));
  void* const window = screen_->Open(0, 300, 200, 200);
  EXPECT_TRUE(SR_UpdateFrameData(renderer_, picture_.data(), kWidth, kHeight, nullptr));
  EXPECT_TRUE(SR_Display(renderer_, 0, window));
  ExpectFields(screen_->Look(window), 0);
  EXPECT_EQ(eglGetCurrentContext(), context);
  // A context that is still current would only be marked for deletion, so it is released first.
  eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
  eglDestroyContext(display, context);
}

// A viewer that starts again may get the ids that it had.
TEST_F(RenderTest, FillsANewWindowWithTheIdOfADeadOne) {
  ASSERT_TRUE(SR_UpdateFrameData(renderer_, picture_.data(), kWidth, kHeight, nullptr));
  void* const window = screen_->Open(0, 300, 200, 200);
  ASSERT_TRUE(SR_Display(renderer_, 0, window));
  screen_->Close(window);
  // The last argument asks for the id of the window just closed. What the renderer kept for that
  // id belongs to the dead window and must not be used for this one.
  screen_->Open(300, 300, 200, 200, window);
  ASSERT_TRUE(SR_Display(renderer_, 0, window));
  ExpectFields(screen_->Look(window), 0);
}

TEST_F(RenderTest, SurvivesAWindowThatIsGone) {
  ASSERT_TRUE(SR_UpdateFrameData(renderer_, picture_.data(), kWidth, kHeight, nullptr));
  for (int i = 0; i < 3; ++i) {
    void* window = screen_->Open(500, 400, 100, 100);
    // Drawing once makes the renderer take up the window before it disappears.
    ASSERT_TRUE(SR_Display(renderer_, 0, window));
    screen_->Close(window);
    // Asks several times, since a refusal must not leave the renderer in a state in which the next
    // call goes wrong.
    for (int again = 0; again < 3; ++again) EXPECT_FALSE(SR_Display(renderer_, 0, window));
    uint32_t width, height;
    EXPECT_FALSE(SR_GetWindowSize(window, &width, &height));
  }
  void* window = screen_->Open(500, 400, 100, 100);
  ASSERT_TRUE(SR_Display(renderer_, 0, window));
  ExpectFields(screen_->Look(window), 0);
}

TEST_F(RenderTest, SurvivesWindowsThatGoWhileItDraws) {
  // Shared by the main thread, which replaces the ids, and the drawing threads, which read them at
  // any moment, hence atomic.
  std::atomic<void*> windows[4] = {};
  std::atomic<bool> run = true;
  std::atomic<int> drawn = 0;
  std::vector<std::thread> players;
  for (auto& window : windows) {
    window = screen_->Open(0, 0, 100, 100);
    players.emplace_back([&] {
      while (run) {
        void* const renderer = SR_CreateHandle();
        SR_AddSubPort(renderer, window, 0, 0);
        SR_UpdateFrameData(renderer, picture_.data(), kWidth, kHeight, nullptr);
        // A refusal is no failure here, as the window may be gone at any time. Only successes are
        // counted.
        for (int i = 0; i < 6; ++i) drawn += SR_Display(renderer, 0, window);
        SR_DestroyHandle(renderer);
      }
    });
  }
  for (int i = 0; i < 2000; ++i) {
    auto& window = windows[i % 4];
    screen_->Close(window);
    // For up to 499 microseconds the threads still find the closed window's id. The pause after
    // opening is up to 899, and both change from round to round, so that windows vanish at
    // different points of the drawing.
    usleep(static_cast<useconds_t>(i * 37 % 500));
    window = screen_->Open(i % 500, i % 300, 60, 60);
    usleep(static_cast<useconds_t>(i * 91 % 900));
  }
  run = false;
  for (std::thread& player : players) player.join();
  // Shows that the threads did draw and were not just refused all the time.
  EXPECT_GT(drawn, 0);
}

// The software renderer stumbles over what a new context has not yet filled in, unless that happens to be zeros.
TEST_F(RenderTest, PlayersStartWhileOthersTakePictures) {
  // Makes glibc fill fresh memory from malloc with 0x55, the complement of this value, so that it
  // doesn't happen to be zero. The setting holds for the whole process and is taken back at the
  // end.
  mallopt(M_PERTURB, 0xAA);
  std::atomic<int> started = 0;
  constexpr int kStarts = 60;
  std::vector<std::thread> players;
  for (int i = 0; i < 4; ++i) {
    players.emplace_back([&] {
      void* const renderer = SR_CreateHandle();
      while (started < kStarts) EXPECT_TRUE(SR_UpdateFrameData(renderer, picture_.data(), 16, 16, nullptr));
      SR_DestroyHandle(renderer);
    });
    players.emplace_back([&] {
      // The four starting threads share the counter, so together they make 60 starts. Each adds
      // one more when it finds the limit reached, which leaves 64. The uploading threads stop at
      // 60.
      while (started++ < kStarts) {
        void* const renderer = SR_CreateHandle();
        for (int picture = 0; picture < 3; ++picture) {
          EXPECT_TRUE(SR_UpdateFrameData(renderer, picture_.data(), 16, 16, nullptr));
          EXPECT_TRUE(SR_Display(renderer, 0, nullptr));
        }
        SR_DestroyHandle(renderer);
      }
    });
  }
  for (std::thread& player : players) player.join();
  mallopt(M_PERTURB, 0);
}

// Draws the lower row of fields off screen.
bool DrawsWithoutDisplay() {
  // Has to come before the first renderer of the process is created.
  unsetenv("DISPLAY");
  void* renderer = SR_CreateHandle();
  const std::vector<uint8_t> picture = MakePicture();
  const tagSRRectF lower_part{0.5f, 1, 0, 1};
  SR_SetDisplayRect(renderer, 0, &lower_part, nullptr);
  std::vector<uint8_t> pixels(kWidth * kHeight * 4);
  uint32_t width = 0, height = 0;
  if (!SR_UpdateFrameData(renderer, picture.data(), kWidth, kHeight, nullptr) || !SR_Display(renderer, 0, nullptr) ||
      !SR_ReadPixels(renderer, pixels.data(), uint32_t(pixels.size()), &width, &height)) {
    return false;
  }
  SR_DestroyHandle(renderer);
  // Four bytes for each pixel, red first. Row 10, column 10 begins at byte (10 * 96 + 10) * 4 =
  // 3880 and lies in the blue field, the first of the lower row.
  const uint8_t* blue = &pixels[size_t(10 * kWidth + 10) * 4];
  return width == kWidth && height == kHeight / 2 && blue[0] < 3 && blue[1] < 3 && blue[2] > 252;
}

// In a process of its own, since a process finds its display once.
TEST(RenderDeathTest, DrawsOffScreenWithoutADisplay) {
  // In this style the child runs the test program anew instead of going on from a fork, so no
  // display found by earlier tests is carried over.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(_exit(DrawsWithoutDisplay() ? 0 : 1), testing::ExitedWithCode(0), "");
}

// There is no moment at which none of them draws.
void EndWhilePlayersDraw() {
  unsetenv("DISPLAY");
  // Runs after the driver was torn down.
  std::atexit([] { _exit(SR_CreateHandle() ? 1 : 0); });
  // Static, so that the callbacks of detached threads can use it without a capture and after this
  // function's own variables are gone.
  static std::atomic<int> drawing = 0;
  constexpr int kPlayers = 4;
  for (int i = 0; i < kPlayers; ++i) {
    std::thread([] {
      void* const renderer = SR_CreateHandle();
      SR_UpdateFrameData(renderer, MakePicture().data(), kWidth, kHeight, nullptr);
      SR_Display(renderer, 0, nullptr);
      SR_SetCallBack(
          renderer, 0, 0, [](auto...) { usleep(static_cast<useconds_t>(50000 + ++drawing % 7 * 10000)); }, nullptr);
      while (SR_Display(renderer, 0, nullptr)) continue;
    }).detach();
  }
  while (drawing < 4 * kPlayers) usleep(1000);
  // Handlers run in reverse order of registration, so the one set above, before any renderer
  // existed, runs behind those added later. It replaces the status 2: with 0 if no renderer can be
  // created any more, with 1 if one still can.
  std::exit(2);
}

TEST(RenderDeathTest, DrawingStopsBeforeTheProcessEnds) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Just the handler's 0 passes. A crash of a thread that still draws, or a status of 1 or 2,
  // fails the test.
  EXPECT_EXIT(EndWhilePlayersDraw(), testing::ExitedWithCode(0), "");
}

}  // namespace
