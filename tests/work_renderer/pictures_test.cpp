// Pictures on their way through the queues to the windows and the application's functions.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/work_renderer/Screen.h"

namespace {

// These tests push numbered pictures into a video renderer, draw them, and compare the numbers
// that reach a recording screen or the functions the application registers. DrawAll is the usual
// path out: it renders while a picture is due and then empties the screen's record, so a later
// check sees just what was drawn since. Input comes before drawing, and settings such as reverse
// play or the frame doubler are switched between the two to see which pictures are kept, dropped
// or reordered. Heard collects what the registered functions are told, because they get their
// state through a user pointer.
std::vector<uint32_t> Numbers(const std::vector<Shown>& shown) {
  std::vector<uint32_t> numbers;
  for (const Shown& one : shown) numbers.push_back(one.frame_number);
  return numbers;
}

// Taking the record also empties it, so two calls in a row don't report a picture twice. Pictures
// that are held back, in an unfinished reverse group or by the frame doubler, are not due and so
// are missing from the result.
std::vector<uint32_t> DrawAll(VideoRenderer& renderer) {
  while (renderer.module->GetOneFrameNeedDisplay() == 1) EXPECT_EQ(renderer.module->RenderData(0), MP_OK);
  return Numbers(renderer.screen.TakeShown());
}

TEST(Pictures, AreDrawnOnceInOrderAndStayOnScreen) {
  const auto renderer = VideoRenderer::WithWindow();
  CVideoDisplay& module = *renderer->module;
  uint32_t time = 0;
  EXPECT_EQ(module.GetTimeStamp(time), MP_E_NOT_READY);
  for (uint32_t i = 1; i <= 6; ++i) ASSERT_EQ(renderer->Input(i), MP_OK);
  // The queue takes six pictures by default, and the seventh is refused without disturbing those
  // that wait.
  EXPECT_EQ(renderer->Input(7), MP_E_NO_ROOM);
  EXPECT_EQ(module.GetTimeStamp(time), MP_OK);
  // With pictures waiting, the time is that of the next one to be drawn: picture 1 stands for 40
  // ms, so picture 6 gives the 240 below.
  EXPECT_EQ(time, 40u);
  EXPECT_EQ(DrawAll(*renderer), (std::vector<uint32_t>{1, 2, 3, 4, 5, 6}));

  // The answer and the value are separate here: the call reports that nothing waits but still
  // fills in the time of the picture on screen.
  EXPECT_EQ(module.GetTimeStamp(time), MP_E_NO_ROOM) << "none waits";
  EXPECT_EQ(time, 240u) << "but one is on screen";
  _MP_FRAME_INFO_ info = {};
  ASSERT_EQ(module.GetCurrentFrameInfo(&info), MP_OK);
  EXPECT_EQ(info.frame_number, 6u);
  EXPECT_EQ(info.time_per_frame, 40u);
  EXPECT_EQ(info.data[0], 6);
  EXPECT_EQ(module.Refresh(0), MP_OK);
  // Clearing the queue must leave the picture on screen alone, so the Refresh after it shows
  // picture 6 a second time.
  EXPECT_EQ(module.ClearBuffer(MP_BUFFER_VIDEO), MP_OK);
  EXPECT_EQ(module.Refresh(0), MP_OK);
  EXPECT_EQ(Numbers(renderer->screen.TakeShown()), (std::vector<uint32_t>{6, 6}));
}

TEST(Pictures, OfLiveStreamsAreDroppedRatherThanHeldBack) {
  struct Case {
    uint32_t buffer;
    int stream_mode;
    uint32_t second;  // answer to a picture that finds no place
  };
  // Both rows have a queue of one place, so the second picture finds it full. Mode 0 answers MP_OK
  // and drops it, while mode 1 refuses it so that the caller can try again. The screen gets
  // picture 1 in both.
  for (const Case& row : {Case{1, 0, MP_OK}, Case{1, 1, MP_E_NO_ROOM}}) {
    const auto renderer = VideoRenderer::WithWindow();
    renderer->module->SetBufferValue(MP_BUFFER_VIDEO, row.buffer);
    renderer->module->SetStreamMode(row.stream_mode);
    EXPECT_EQ(renderer->Input(1), MP_OK);
    EXPECT_EQ(renderer->Input(2), row.second);
    EXPECT_EQ(DrawAll(*renderer), (std::vector<uint32_t>{1}));
  }
}

TEST(Pictures, ThatAreNoneAreRefused) {
  const auto renderer = VideoRenderer::WithWindow();
  std::vector<uint8_t> bytes(kPictureSize);
  // Builds a valid frame and changes just the arguments under test. The last call of the test uses
  // the same helper with good values, which shows that the refusals come from those arguments.
  const auto answer = [&](uint32_t type, uint32_t width, uint32_t length) {
    RENDER_PARA frame = VideoRenderer::Frame(1);
    frame.type = type;
    frame.width = width;
    return renderer->module->InputData(bytes.data(), length, &frame);
  };
  EXPECT_EQ(answer(5, kWidth, kPictureSize), MP_E_PARAMETER);
  EXPECT_EQ(answer(kRenderYv12, kWidth, kPictureSize - 1), MP_E_PARAMETER);
  // 0x80000000 times a height of 64 is 2^37, whose lower 32 bits are 0. A size worked out in 32
  // bits would therefore seem to fit any buffer.
  EXPECT_EQ(answer(kRenderYv12, 0x80000000, kPictureSize), MP_E_PARAMETER) << "size past 32 bits";
  EXPECT_EQ(answer(kRenderYv12, kWidth, 0), MP_E_PARAMETER);
  EXPECT_EQ(renderer->module->InputData(bytes.data(), kPictureSize, nullptr), MP_E_PARAMETER);
  EXPECT_EQ(DrawAll(*renderer), (std::vector<uint32_t>{}));
  EXPECT_EQ(answer(kRenderYv12, kWidth, kPictureSize), MP_OK);
}

TEST(Pictures, ComeBackwardsInReversePlay) {
  const auto renderer = VideoRenderer::WithWindow();
  CVideoDisplay& module = *renderer->module;
  module.NotifyUseBacSample(1);
  std::vector<uint32_t> shown;
  // Two groups of four pictures, the later one first.
  for (const uint32_t group : {20u, 10u}) {
    for (uint32_t i = 0; i < 4; ++i) {
      RENDER_PARA frame = VideoRenderer::Frame(group + i);
      // A key frame starts a group and thereby completes the one before it. When picture 10
      // arrives, 20 to 23 can be turned round and come out as 23 to 20.
      frame.key_frame = i == 0;
      ASSERT_EQ(renderer->Input(frame), MP_OK);
      for (const uint32_t number : DrawAll(*renderer)) shown.push_back(number);
    }
  }
  // No key frame follows the last group, so it has to be pushed out by hand; otherwise 13 to 10
  // would stay behind.
  module.PushRemainData();
  for (const uint32_t number : DrawAll(*renderer)) shown.push_back(number);
  EXPECT_EQ(shown, (std::vector<uint32_t>{23, 22, 21, 20, 13, 12, 11, 10}));

  // A group longer than the queue is thinned out, not lost.
  uint32_t taken = 0;
  for (uint32_t i = 0; i < 1000; ++i) {
    RENDER_PARA frame = VideoRenderer::Frame(1000 + i);
    // One key frame for 1000 pictures makes them a single group that can't be handed on before its
    // end.
    frame.key_frame = i == 0;
    while (renderer->Input(frame) != MP_OK) ASSERT_LT(++taken, 10u);
  }
  module.PushRemainData();
  shown.clear();
  // The group may need several rounds to get through: each round draws what is due and then pushes
  // again to bring up more.
  while (module.GetOneFrameNeedDisplay() == 1) {
    for (const uint32_t number : DrawAll(*renderer)) shown.push_back(number);
    module.PushRemainData();
  }
  EXPECT_GT(shown.size(), 100u);
  // Read from the back the numbers must rise, which means that they fell while being drawn.
  EXPECT_TRUE(std::is_sorted(shown.rbegin(), shown.rend()));
  // Thinning must keep the key frame at the start of the group and reach close to its end, not cut
  // off one side.
  EXPECT_EQ(shown.back(), 1000u);
  EXPECT_GT(shown.front(), 1990u);
}

// The application of a stream may push no further group for a while.
TEST(Pictures, ThatWereTurnedRoundFollowThoseThatAreDropped) {
  const auto renderer = VideoRenderer::WithWindow();
  CVideoDisplay& module = *renderer->module;
  module.NotifyUseBacSample(1);
  for (const uint32_t number : {20, 21, 22, 23, 24, 25, 26, 27, 10}) {
    RENDER_PARA frame = VideoRenderer::Frame(number);
    // Pictures 20 and 10 are the key frames. Picture 10 closes the group of eight but its own
    // group stays open, so it isn't drawn.
    frame.key_frame = number % 10 == 0;
    ASSERT_EQ(renderer->Input(frame), MP_OK);
  }
  // The group comes out as 27 down to 20, and six throws drop 27 to 22. The last two must then
  // still reach the display, although neither input nor a push follows.
  for (int i = 0; i < 6; ++i) module.ThrowOneFrameData();
  EXPECT_EQ(DrawAll(*renderer), (std::vector<uint32_t>{21, 20}));
}

// Transport streams have 0 on every frame.
TEST(Pictures, AreThinnedOutEvenlyWithoutNumbersAndOnlyInReversePlay) {
  const auto renderer = VideoRenderer::WithWindow();
  CVideoDisplay& module = *renderer->module;
  module.NotifyUseBacSample(1);
  // The refusals are counted over all 1000 pictures, not for each one, so fewer than ten are
  // allowed in total.
  for (uint32_t i = 0, refused = 0; i < 1000; ++i) {
    RENDER_PARA frame = VideoRenderer::Frame(i);
    frame.frame_number = 0;
    frame.key_frame = i == 0;
    while (renderer->Input(frame) != MP_OK) ASSERT_LT(++refused, 10u);
  }
  uint32_t waiting = 0;
  module.GetBufferValue(MP_BUFFER_VIDEO_WAITING, &waiting);
  // One picture in four is left, 250 of 1000. The numbers are all 0 here, so the choice can't be
  // based on them.
  EXPECT_EQ(waiting, 1000u / 4);

  // Leaving reverse play discards the 250 that still wait, as the three new pictures are the first
  // and last to be drawn.
  module.NotifyUseBacSample(0);
  for (uint32_t i = 1; i <= 3; ++i) ASSERT_EQ(renderer->Input(i), MP_OK);
  EXPECT_EQ(DrawAll(*renderer), (std::vector<uint32_t>{1, 2, 3}));
}

TEST(Pictures, WaitForTheFrameDoublerAndComeBackWhenItEnds) {
  const auto renderer = VideoRenderer::WithWindow();
  CVideoDisplay& module = *renderer->module;
  module.SetMotionFlowType(1);
  for (uint32_t i = 1; i <= 3; ++i) ASSERT_EQ(renderer->Input(i), MP_OK);
  // With the doubler on, three pictures are taken and none becomes due, so the fourth finds no
  // place. Switching it off hands the three back ahead of the fourth.
  EXPECT_EQ(renderer->Input(4), MP_E_NO_ROOM);
  EXPECT_EQ(DrawAll(*renderer), (std::vector<uint32_t>{}));
  module.SetMotionFlowType(0);
  EXPECT_EQ(renderer->Input(4), MP_OK);
  EXPECT_EQ(DrawAll(*renderer), (std::vector<uint32_t>{1, 2, 3, 4}));

  // The last ones of a file, behind a queue that is empty or full.
  for (const uint32_t queued : {0, 6}) {
    for (uint32_t i = 0; i < queued; ++i) ASSERT_EQ(renderer->Input(i), MP_OK);
    module.SetMotionFlowType(1);
    // These three are accepted even behind a full queue, since they go to the doubler. Ending it
    // must bring them back although the queue's six places are taken, which gives 6 + 3 = 9
    // pictures.
    for (uint32_t i = 0; i < 3; ++i) ASSERT_EQ(renderer->Input(queued + i), MP_OK);
    module.SetMotionFlowType(0);
    EXPECT_EQ(DrawAll(*renderer).size(), queued + 3);
  }
}

struct Heard {
  // Set just by the test whose function calls back into the renderer.
  CVideoDisplay* module = nullptr;
  std::vector<uint32_t> frames;
  std::vector<uint32_t> intervals;
  std::vector<std::pair<uint32_t, uint32_t>> sizes;
  std::vector<uint8_t> watermark;
  std::vector<uint32_t> answers;
};

TEST(Pictures, AreReportedToTheApplication) {
  const auto renderer = VideoRenderer::WithWindow();
  CVideoDisplay& module = *renderer->module;
  Heard heard;
  module.RegisterDisplayCB(
      [](void*, const _MP_FRAME_INFO_* frame, void* user, int region, int) {
        // The function was registered for region 1 and must be told that number, although drawing
        // is started with RenderData(0).
        EXPECT_EQ(region, 1);
        EXPECT_EQ(frame->data_length, kPictureSize);
        EXPECT_EQ(frame->data[kPictureSize - 1], frame->frame_number);
        static_cast<Heard*>(user)->frames.push_back(frame->frame_number);
      },
      &heard, 1);
  module.RegisterInnerFrameRateCB(
      [](void*, void* user, int, uint32_t ms) {
        static_cast<Heard*>(user)->intervals.push_back(ms);
        return MP_OK;
      },
      &heard, 0);
  module.RegisterVideoDimensionCB([](void*, void* user, uint32_t width, uint32_t height,
                                     int) { static_cast<Heard*>(user)->sizes.emplace_back(width, height); },
                                  &heard, 0);
  module.RegisterWatermarkCB(
      [](void*, const _MP_FRAME_INFO_* frame, void* user, int) {
        auto& watermark = static_cast<Heard*>(user)->watermark;
        // The bytes are copied out, so the check at the end of the test doesn't depend on a frame
        // that was lent for the call.
        if (frame->watermark_present) watermark.assign(frame->watermark, frame->watermark + frame->watermark_length);
      },
      &heard);

  // Rates that are zero or not finite must not spoil the interval; they fall back to 40 ms.
  const float rates[] = {240.0f, 12.5f, 0.0f, NAN, INFINITY, 24.5f};
  for (uint32_t i = 0; i < std::size(rates); ++i) {
    RENDER_PARA frame = VideoRenderer::Frame(i);
    frame.frame_rate = rates[i];
    ASSERT_EQ(renderer->Input(frame), MP_OK);
  }
  PRIVATE_DIS user_data = {kRenderPrivate, kIntelKindCodec, 80};
  uint8_t mark[] = {1, 2, 3};
  // This comes in after all six pictures but before the first is drawn, and its three bytes must
  // still reach the watermark function with a picture.
  module.InputPrivateData(mark, sizeof(mark), &user_data);
  DrawAll(*renderer);
  EXPECT_EQ(heard.frames, (std::vector<uint32_t>{0, 1, 2, 3, 4, 5}));
  // 1000 / 240 gives 4 and 1000 / 12.5 gives 80. The other four rates all give 40, 24.5 by cutting
  // off 40.8, and an interval is reported just when it changes.
  EXPECT_EQ(heard.intervals, (std::vector<uint32_t>{4, 80, 40}));
  EXPECT_EQ(heard.sizes, (std::vector<std::pair<uint32_t, uint32_t>>{{kWidth, kHeight}}));
  EXPECT_EQ(heard.watermark, (std::vector<uint8_t>{1, 2, 3}));
}

// One that is announced without bytes shows none of an earlier picture's.
TEST(Pictures, WithoutWatermarkBytesHandOutNone) {
  const auto renderer = VideoRenderer::WithWindow();
  std::vector<uint8_t> marks;
  renderer->module->RegisterWatermarkCB(
      [](void*, const _MP_FRAME_INFO_* frame, void* user, int) {
        ASSERT_EQ(frame->watermark_length, 2u);
        static_cast<std::vector<uint8_t>*>(user)->push_back(frame->watermark[1]);
      },
      &marks);
  const uint8_t bytes[] = {7, 7};
  std::vector<uint8_t> expected;
  // Twenty pictures are drawn one at a time, so storage that held the 7s has every chance to be
  // used again for the ten without bytes.
  for (uint32_t i = 0; i < 20; ++i) {
    const bool has_bytes = i < 10;
    RENDER_PARA frame = VideoRenderer::Frame(i);
    frame.watermark = has_bytes ? bytes : nullptr;
    frame.watermark_length = 2;
    frame.watermark_present = 1;
    ASSERT_EQ(renderer->Input(frame), MP_OK);
    DrawAll(*renderer);
    expected.push_back(has_bytes ? 7 : 0);
  }
  EXPECT_EQ(marks, expected);
}

// The application may call anything from its function, also what throws the picture away that it looks at.
TEST(Pictures, SurviveWhatTheApplicationDoesWithThem) {
  const auto renderer = VideoRenderer::WithWindow();
  Heard heard;
  heard.module = renderer->module.get();
  const auto misbehave = [](void*, const _MP_FRAME_INFO_* frame, void* user, int, int) {
    auto& all = *static_cast<Heard*>(user);
    CVideoDisplay& module = *all.module;
    // The elements of a braced list are evaluated from left to right. All three calls would draw
    // or drop a picture while one is being shown, so they are answered with MP_E_ORDER.
    all.answers = {module.RenderData(0), module.Refresh(0), module.ThrowOneFrameData()};
    EXPECT_EQ(module.ClearBuffer(MP_BUFFER_VIDEO), MP_OK);
    EXPECT_EQ(module.SetVideoWindow(&all, 2), MP_OK);
    EXPECT_EQ(module.ResetModual(), MP_OK);
    // A picture of twice the width and height needs four times the bytes, so it can't just fit
    // into the space of the one being shown.
    std::vector<uint8_t> picture(kPictureSize * 4, 99);
    RENDER_PARA next = VideoRenderer::Frame(99);
    next.width *= 2;
    next.height *= 2;
    EXPECT_EQ(module.InputData(picture.data(), kPictureSize * 4, &next), MP_OK);
    EXPECT_EQ(frame->data[kPictureSize - 1], frame->frame_number) << "still whole";
    all.frames.push_back(frame->frame_number);
  };
  renderer->module->RegisterDisplayCB(misbehave, &heard, 0);
  renderer->Input(1);
  renderer->Input(2);
  EXPECT_EQ(renderer->module->RenderData(0), MP_OK);
  EXPECT_EQ(heard.answers, (std::vector<uint32_t>{MP_E_ORDER, MP_E_ORDER, MP_E_ORDER}));
  // Picture 2 was waiting when the function cleared the queue, so it is not reported.
  EXPECT_EQ(heard.frames, (std::vector<uint32_t>{1}));
  // The reset inside the function took the window away. It must have taken the function too: still
  // registered, it would queue another 99 at each drawing and DrawAll would not end.
  renderer->OpenWindow(0);
  renderer->screen.TakeShown();
  EXPECT_EQ(DrawAll(*renderer), (std::vector<uint32_t>{99}));
}

}  // namespace
