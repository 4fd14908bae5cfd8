// The three threads of a player at once. Worth most under the thread sanitizer.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "tests/work_renderer/Screen.h"

namespace {

// Three threads work on one renderer: one feeds pictures with analysis data, one draws them, and
// the test's own thread plays the application and calls a different function on each turn.
// Application is shared between them through the registered function, which counts pictures on the
// drawing side while the test thread reads the count, hence the atomic. The run ends after enough
// pictures or when time is up.
struct Application {
  CVideoDisplay* module;
  std::atomic<uint32_t> pictures = 0;
};

// Looks at all of the picture, then calls back into the renderer.
void OnPicture(void*, const _MP_FRAME_INFO_* frame, const uint8_t* extra, uint32_t length, void* user, int, int) {
  auto& application = *static_cast<Application*>(user);
  // The pictures are filled with a single value, so one differing byte shows that the storage was
  // written to during the call.
  const uint8_t value = frame->data[0];
  for (uint32_t i = 0; i < frame->data_length; ++i) {
    if (frame->data[i] != value) ADD_FAILURE() << "a picture changed while it was shown";
  }
  uint32_t sections = 0;
  // The bytes are copied because the pointer need not be aligned for a 32-bit value. Pictures
  // without analysis data come with length 0.
  if (length) std::memcpy(&sections, extra, sizeof(sections));
  uint32_t time_stamp = 0;
  application.module->GetTimeStamp(time_stamp);
  application.module->SetVideoEffect(MP_EFFECT_CONTRAST, static_cast<int>(frame->frame_number % 128), 1);
  // The increment returns the new count, so the queue is cleared from inside the function at 50,
  // 100, 150 and so on.
  if (++application.pictures % 50 == 0) application.module->ClearBuffer(MP_BUFFER_VIDEO);
}

// Eight kinds of call take turns, and their answers are ignored because each depends on what the
// other threads have just done. Between case 5 and the next case 4 no function is registered, so
// pictures shown then are not counted.
void Use(CVideoDisplay& module, int* window, Application* application, uint32_t turn) {
  switch (turn % 8) {
    case 0: {
      std::vector<uint8_t> buffer(kWidth * kHeight * 5);
      auto size = static_cast<uint32_t>(buffer.size());
      _MP_PICDATA_INFO_ info = {turn % 2, 80, buffer.data(), &size};
      module.GetPictureData(&info, 0);
      break;
    }
    case 1:
      module.Refresh(0);
      break;
    case 2:
      module.ClearBuffer(MP_BUFFER_VIDEO);
      break;
    case 3:
      // Turns 3, 19 and 35 give region 1 a window; turns 11, 27 and 43 take it away.
      module.SetVideoWindow(turn % 16 == 3 ? window : nullptr, 1);
      module.SetNeedDisplay(1, 1);
      break;
    case 4:
      module.RegisterDisplayInnerCB(OnPicture, application, 0);
      break;
    case 5:
      module.RegisterDisplayInnerCB(nullptr, nullptr, 0);
      break;
    case 6:
      module.ThrowOneFrameData();
      break;
    default:
      // Turns 7, 71 and 135 reset the renderer. That drops its windows, so region 0 gets its own
      // back at once or no picture would be shown again.
      if (turn % 64 == 7) {
        module.ResetModual();
        module.SetVideoWindow(window, 0);
      } else {
        module.ClearHandNode();
      }
  }
}

TEST(Threads, PlayRefreshSnapshotAndClearAtOnce) {
  const auto renderer = VideoRenderer::WithWindow();
  CVideoDisplay& module = *renderer->module;
  Application application{&module};
  module.RegisterDisplayInnerCB(OnPicture, &application, 0);
  std::atomic<bool> run = true;

  std::thread decoder([&] {
    for (uint32_t i = 0; run; ++i) {
      _INTEL_INFO info = {};
      info.sections = ZELVO_HAS_TARGETS | (i % 5 ? 0u : uint32_t{ZELVO_HAS_RULES});
      renderer->InputAnalysis(info, i * 40);
      while (run && renderer->Input(i) == MP_E_NO_ROOM) std::this_thread::yield();
    }
  });
  std::thread display([&] {
    while (run) {
      if (module.GetOneFrameNeedDisplay() == 1) module.RenderData(0);
      // Emptied on each round so that the record doesn't grow during the run.
      renderer->screen.TakeShown();
      std::this_thread::yield();
    }
  });
  constexpr uint32_t kPictures = 300;
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(5);
  // The time limit turns a standstill into a failed check at the end instead of a test that hangs.
  for (uint32_t turn = 0; application.pictures < kPictures && std::chrono::steady_clock::now() < end; ++turn) {
    Use(module, &renderer->window, &application, turn);
    std::this_thread::yield();
  }
  // Has to come before the joins, since both threads loop until it is false. Leaving the test
  // without joining would end the program, which is why nothing above returns early.
  run = false;
  decoder.join();
  display.join();
  EXPECT_GE(application.pictures, kPictures);
}

}  // namespace
