/*
 * Lets tests drive a CVideoDisplay without a real window and see what it does. VideoRenderer owns
 * the module and a Screen, and the module makes a FakeDisplay for a window through the function it
 * was given. Pictures and private data go in by Input and InputAnalysis, pass through the module
 * when a test calls it, and end as entries in the Screen. The function can't capture anything and
 * finds the Screen through g_screen, so windows opened later belong to the VideoRenderer made
 * last.
 */
#pragma once

#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "common/IntelInfo.h"
#include "src/WorkModule/Renderer/VideoDisplay.h"

// Displays that write down what they were told, and a video renderer that uses them.

inline constexpr uint32_t kWidth = 96;
inline constexpr uint32_t kHeight = 64;
// One byte of luma for each pixel and two chroma planes of a quarter each: 6,144 + 2 * 1,536 =
// 9,216.
inline constexpr uint32_t kPictureSize = kWidth * kHeight * 3 / 2;

struct Shown {
  int window;
  uint32_t frame_number;
  // The first sample only. Pictures from Input have one value throughout, so it tells which
  // picture came.
  uint8_t luma;
  _MP_RECT_ part;
  uint32_t sections;  // of the analysis data that came with it
};

// The mutex guards the two lists. Taking a list also empties it, so a test sees only what came
// since it last took it.
struct Screen {
  std::mutex mutex;
  std::vector<Shown> shown;
  std::vector<std::string> told;  // alarms and switches, as they came
  int displays = 0;
  // What InitDisplay returns; another value makes the opening of a window fail.
  uint32_t answer = MP_OK;

  std::vector<Shown> TakeShown() {
    std::lock_guard lock(mutex);
    return std::exchange(shown, {});
  }
  std::vector<std::string> TakeTold() {
    std::lock_guard lock(mutex);
    return std::exchange(told, {});
  }
  // Locks by itself, so it must not be called with the mutex held.
  void Tell(std::string text) {
    std::lock_guard lock(mutex);
    told.push_back(std::move(text));
  }
};
inline Screen* g_screen = nullptr;

class FakeDisplay final : public IDisplay {
 public:
  // Windows are numbered from 0 in the order they are made, and a number isn't used again.
  explicit FakeDisplay(Screen& screen) : screen_(screen), number_(screen.displays++) {}

  uint32_t InitDisplay(void*, int) override { return screen_.answer; }
  uint32_t ReleaseDisplay() override {
    screen_.Tell("release");
    return MP_OK;
  }
  uint32_t DisplayFrame(DATA_NODE* node, const _MP_RECT_* part) override {
    return DisplayFrameEx(node, node->data, part);
  }
  uint32_t DisplayFrameEx(DATA_NODE* node, const uint8_t* picture, const _MP_RECT_* part) override {
    uint32_t sections = 0;
    // The analysis record begins with its sections, so the first four bytes are enough. They are
    // copied since the bytes may not be aligned.
    if (node->extra_length) std::memcpy(&sections, node->extra, sizeof(sections));
    std::lock_guard lock(screen_.mutex);
    screen_.shown.push_back({number_, node->frame.frame_number, picture[0], *part, sections});
    return MP_OK;
  }
  uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_, int) override { return MP_OK; }
  uint32_t RegisterDrawCB(MP_DrawCB function, void*, int, int) override {
    screen_.Tell(function ? "draw on" : "draw off");
    return MP_OK;
  }
  uint32_t RegisterIVSDrawCB(MP_IVSDrawCB, void*, int, int) override { return MP_OK; }
  uint32_t SetRotateAngle(uint32_t) override { return MP_OK; }
  uint32_t RenderPrivateData(uint32_t kind, int on) override {
    screen_.Tell("kind " + std::to_string(kind) + (on ? " on" : " off"));
    return MP_OK;
  }
  uint32_t EnableIVS() override {
    screen_.Tell("ivs on");
    return MP_OK;
  }
  uint32_t DisableIVS() override {
    screen_.Tell("ivs off");
    return MP_OK;
  }
  uint32_t UpdatePrivateData(const uint8_t* data, uint32_t, uint32_t time_stamp) override {
    uint32_t sections;
    std::memcpy(&sections, data, sizeof(sections));
    screen_.Tell("data " + std::to_string(sections) + " at " + std::to_string(time_stamp));
    return MP_OK;
  }
  void RaiseAlarm(const IntelEvent& event, uint32_t time_stamp) override {
    screen_.Tell("alarm " + std::to_string(event.rule_id) + " at " + std::to_string(time_stamp));
  }
  void GoTo(uint32_t time_stamp) override { screen_.Tell("go to " + std::to_string(time_stamp)); }
  uint32_t SetOpenGLLayer(uint32_t) override { return MP_OK; }
  void CopyAlarms(IDisplay&) override {}

 private:
  Screen& screen_;
  const int number_;
};

struct VideoRenderer {
  // Declared before the module and so destroyed after it, because displays still write "release"
  // here when the module lets go of them.
  Screen screen;
  std::unique_ptr<CVideoDisplay> module;
  // Only its address is used, as the handle of a window.
  int window = 0;  // stands for one

  VideoRenderer() {
    g_screen = &screen;
    module = std::make_unique<CVideoDisplay>(
        nullptr, nullptr, 0, [](int) -> std::unique_ptr<IDisplay> { return std::make_unique<FakeDisplay>(*g_screen); });
  }
  // With a window, as a playing player has it.
  static std::unique_ptr<VideoRenderer> WithWindow() {
    auto renderer = std::make_unique<VideoRenderer>();
    renderer->OpenWindow(0);
    return renderer;
  }
  void OpenWindow(int region) {
    module->SetVideoWindow(&window, region);
    module->SetNeedDisplay(region, 1);
    // Drops what the opening itself wrote, so a test begins with an empty list.
    screen.TakeTold();
  }

  static RENDER_PARA Frame(uint32_t number) {
    RENDER_PARA frame = {};
    frame.type = kRenderYv12;
    frame.width = kWidth;
    frame.height = kHeight;
    frame.frame_number = number;
    frame.time_stamp = number * 40;
    frame.frame_rate = 25.0f;
    return frame;
  }
  // A picture whose samples all have its frame number as their value.
  uint32_t Input(const RENDER_PARA& frame) {
    // Only the low byte fits: picture 300 has samples of 44.
    std::vector<uint8_t> picture(size_t{frame.width} * frame.height * 3 / 2, static_cast<uint8_t>(frame.frame_number));
    RENDER_PARA copy = frame;
    return module->InputData(picture.data(), static_cast<uint32_t>(picture.size()), &copy);
  }
  uint32_t Input(uint32_t number) { return Input(Frame(number)); }

  uint32_t InputAnalysis(const _INTEL_INFO& info, uint32_t time_stamp, uint32_t kind = kIntelKindAnalysis) {
    PRIVATE_DIS record = {kRenderPrivate, kind, time_stamp};
    // The module gets bytes that it may change, so it works on a copy. The copy is gone after the
    // call, like the picture in Input.
    auto copy = std::make_unique<_INTEL_INFO>(info);
    return module->InputPrivateData(reinterpret_cast<uint8_t*>(copy.get()), sizeof(info), &record);
  }
};
