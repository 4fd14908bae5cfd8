// Pictures for the application, and what a window changes before it shows one.
#include <gtest/gtest.h>

#include "tests/work_renderer/Screen.h"

namespace {

// These tests check the picture files an application can ask for and the changes a window makes to
// what it shows. A known grey pattern is put on screen, fetched whole or in part, and compared
// pixel by pixel; a picture must have been rendered first, as snapshots are taken from the one on
// screen. The window tests read the screen's record instead, to see the brightness and the part of
// the picture each window received. Cropping and choosing a part use different rectangles: the
// right and bottom edges belong to the first but not to the second.
constexpr uint32_t kBmpHeader = 54;
constexpr uint32_t kBmpSize = kWidth * kHeight * 4 + kBmpHeader;

// Grey; a sample tells its place.
uint8_t Luma(uint32_t x, uint32_t y) {
  // The largest value is 95 + 2 * 63 = 221, so nothing wraps round in a byte. A shift by one
  // column or one row changes the sample and is noticed.
  return static_cast<uint8_t>(x + 2 * y);
}

std::unique_ptr<VideoRenderer> WithPictureOnScreen() {
  auto renderer = VideoRenderer::WithWindow();
  // Just the luma is overwritten below. The colour samples stay at 128, which is neutral, so red,
  // green and blue come out equal.
  std::vector<uint8_t> picture(kPictureSize, 128);
  for (uint32_t i = 0; i < kWidth * kHeight; ++i) picture[i] = Luma(i % kWidth, i / kWidth);
  RENDER_PARA frame = VideoRenderer::Frame(1);
  EXPECT_EQ(renderer->module->InputData(picture.data(), kPictureSize, &frame), MP_OK);
  EXPECT_EQ(renderer->module->RenderData(0), MP_OK);
  return renderer;
}

// Reads rows from the top down, four bytes a pixel, and leaves the fourth byte unchecked. The
// position inside the part is moved by left and top to find the sample of the whole picture.
// ASSERT_TRUE stops at the first wrong pixel but leaves just this function.
void ExpectGrey(const std::vector<uint8_t>& bmp, uint32_t left, uint32_t top, uint32_t width, uint32_t height) {
  for (uint32_t i = 0; i < width * height; ++i) {
    const uint8_t* const pixel = &bmp[kBmpHeader + size_t{i} * 4];
    const uint8_t grey = Luma(left + i % width, top + i / width);
    ASSERT_TRUE(pixel[0] == grey && pixel[1] == grey && pixel[2] == grey) << "pixel " << i;
  }
}

TEST(Snapshots, HoldThePictureOnScreen) {
  const auto renderer = WithPictureOnScreen();
  std::vector<uint8_t> buffer(kBmpSize);
  // The size goes both ways: on the way in it is the room in the buffer, on the way out the length
  // of the file. It therefore has to be set again before each call.
  uint32_t size = kBmpSize - 1;
  _MP_PICDATA_INFO_ info = {MP_PICTURE_BMP, 24, buffer.data(), &size};
  EXPECT_EQ(renderer->module->GetPictureData(&info, 0), MP_E_SMALL_BUFFER);
  size = kBmpSize;
  ASSERT_EQ(renderer->module->GetPictureData(&info, 0), MP_OK);
  EXPECT_EQ(size, kBmpSize);
  ExpectGrey(buffer, 0, 0, kWidth, kHeight);

  // A JPEG needs room for the whole raw picture beforehand, although the file turns out smaller.
  size = kPictureSize - 1;
  info = {MP_PICTURE_JPEG, 90, buffer.data(), &size};
  EXPECT_EQ(renderer->module->GetPictureData(&info, 0), MP_E_SMALL_BUFFER);
  size = kPictureSize;
  ASSERT_EQ(renderer->module->GetPictureData(&info, 0), MP_OK);
  // A JPEG file starts with FF D8 and ends with FF D9, so the last byte also proves that the size
  // is exact.
  EXPECT_TRUE(size < kPictureSize && buffer[0] == 0xFF && buffer[1] == 0xD8 && buffer[size - 1] == 0xD9);
  info.format = 2;
  EXPECT_EQ(renderer->module->GetPictureData(&info, 0), MP_E_NOT_SUPPORTED);
  VideoRenderer empty;
  // The format is still the unsupported one, so a missing picture is reported ahead of a wrong
  // format.
  EXPECT_EQ(empty.module->GetPictureData(&info, 0), MP_E_NO_PICTURE);
}

TEST(Snapshots, HoldAPartOfThePicture) {
  struct Case {
    // Right and bottom are the last column and row inside, so 0 to 95 is 96 wide.
    _MP_RECT_ rect;
    uint32_t result;
    uint32_t left, top, width, height;
  };
  // In the second row the corner 3, 5 moves to the even 2, 4, because YV12 shares a colour sample
  // between two columns and two rows. Its 58 by 46 pixels shrink to 48 by 32, multiples of 16. By
  // the same rule the six columns of the last row shrink to nothing.
  constexpr Case kCases[] = {
      {{0, 0, 95, 63}, MP_OK, 0, 0, 96, 64},
      {{3, 5, 60, 50}, MP_OK, 2, 4, 48, 32},
      {{48, 32, 95, 63}, MP_OK, 48, 32, 48, 32},
      {{0, 0, 96, 63}, MP_E_PARAMETER, 0, 0, 0, 0},   // past the right edge
      {{50, 0, 40, 63}, MP_E_PARAMETER, 0, 0, 0, 0},  // turned round
      {{-1, 0, 40, 63}, MP_E_PARAMETER, 0, 0, 0, 0},
      {{90, 0, 95, 63}, MP_E_PARAMETER, 0, 0, 0, 0},  // too narrow for a file
  };
  const auto renderer = WithPictureOnScreen();
  for (const Case& row : kCases) {
    SCOPED_TRACE(testing::Message() << row.rect.left << ' ' << row.rect.top);
    std::vector<uint8_t> buffer(kBmpSize);
    MP_CROP_PIC_INFO info = {};
    info.buffer = buffer.data();
    info.buffer_size = kBmpSize;
    info.crop = &row.rect;
    ASSERT_EQ(renderer->module->GetCropPictureData(MP_PICTURE_BMP, 24, &info), row.result);
    // A refused part has no size or pixels to compare.
    if (row.result != MP_OK) continue;
    ASSERT_EQ(info.width, row.width);
    ASSERT_EQ(info.height, row.height);
    EXPECT_EQ(info.size, row.width * row.height * 4 + kBmpHeader);
    ExpectGrey(buffer, row.left, row.top, row.width, row.height);
  }
}

// A part isn't one because it has the size of one.
TEST(Snapshots, AreTwiceAsHighWhenThePictureIsAField) {
  struct Case {
    uint32_t width, height;
    _MP_RECT_ rect;
    uint32_t part_width, part_height;
  };
  // The height of the picture decides, not that of the part. A part of 288 rows from a picture of
  // 576 keeps its height, while the same 288 rows from a picture of 288 are doubled to 576.
  for (const Case& row : {Case{704, 576, {0, 0, 703, 287}, 704, 288},
                          {704, 480, {0, 200, 703, 439}, 704, 240},
                          {704, 288, {0, 0, 351, 287}, 352, 576},
                          {704, 240, {0, 0, 703, 239}, 704, 480}}) {
    SCOPED_TRACE(row.height);
    const auto renderer = VideoRenderer::WithWindow();
    RENDER_PARA frame = VideoRenderer::Frame(1);
    frame.width = row.width;
    frame.height = row.height;
    ASSERT_EQ(renderer->Input(frame), MP_OK);
    ASSERT_EQ(renderer->module->RenderData(0), MP_OK);
    // Large enough for the biggest result of the table, so no row can fail for want of room.
    std::vector<uint8_t> buffer(size_t{704} * 576 * 4 + kBmpHeader);
    MP_CROP_PIC_INFO info = {buffer.data(), 0, static_cast<uint32_t>(buffer.size()), 0, 0, 0, &row.rect};
    ASSERT_EQ(renderer->module->GetCropPictureData(MP_PICTURE_BMP, 24, &info), MP_OK);
    EXPECT_EQ(info.width, row.part_width);
    EXPECT_EQ(info.height, row.part_height);
    EXPECT_EQ(info.size, row.part_width * row.part_height * 4 + kBmpHeader);
  }
}

TEST(Windows, ChangeOnlyTheirOwnPictures) {
  const auto renderer = VideoRenderer::WithWindow();
  for (const int region : {1, 2}) renderer->OpenWindow(region);
  EXPECT_EQ(renderer->module->SetVideoEffect(MP_EFFECT_BRIGHTNESS, 100, 1), MP_OK);
  renderer->Input(100);
  renderer->module->RenderData(0);
  auto shown = renderer->screen.TakeShown();
  ASSERT_EQ(shown.size(), 3u);
  // Pictures are filled with their own number, so 100 is the unchanged luma. The windows are
  // recorded in the order of their regions, and just region 1 was made brighter.
  EXPECT_EQ(shown[0].luma, 100);
  EXPECT_GT(shown[1].luma, 110);
  EXPECT_EQ(shown[2].luma, 100);

  EXPECT_EQ(renderer->module->SetVideoEffect(MP_EFFECT_BRIGHTNESS, 1000, 1), MP_OK) << "stands for neutral";
  renderer->module->SetVideoWindow(nullptr, 2);
  renderer->Input(101);
  renderer->module->RenderData(0);
  shown = renderer->screen.TakeShown();
  ASSERT_EQ(shown.size(), 2u) << "one has no window any more";
  // Region 1 shows 101 unchanged, so the value out of range has replaced the earlier brightness of
  // 100.
  EXPECT_EQ(shown[1].luma, 101);
  EXPECT_EQ(renderer->module->SetVideoEffect(9, 1, 0), MP_E_NOT_SUPPORTED);
}

TEST(Windows, ShowThePartThatWasChosen) {
  struct Case {
    uint32_t angle;
    _MP_RECT_ chosen;
    uint32_t result;
    _MP_RECT_ part;
  };
  constexpr uint32_t kNone = 0xFFFFFFFF;
  // Here right and bottom lie just outside the part, so 96 is allowed and 97 is not, and a part
  // needs at least 16 columns. The chosen part is given as the viewer sees it, after turning. With
  // angle 0 the picture stands 64 wide and 96 high, and {0, 0, 32, 48} becomes columns 96 - 48 to
  // 96 and rows 0 to 32 of the picture. A width of 65 is then too much.
  constexpr Case kCases[] = {
      {kNone, {0, 0, 96, 64}, MP_OK, {0, 0, 96, 64}}, {kNone, {0, 0, 97, 64}, MP_E_PARAMETER, {}},
      {kNone, {0, 0, 15, 64}, MP_E_PARAMETER, {}},    {kNone, {0, 0, 16, 64}, MP_OK, {0, 0, 16, 64}},
      {2, {0, 0, 48, 32}, MP_OK, {48, 32, 96, 64}},   {0, {0, 0, 32, 48}, MP_OK, {48, 0, 96, 32}},
      {1, {0, 0, 32, 48}, MP_OK, {0, 32, 48, 64}},    {0, {0, 0, 64, 96}, MP_OK, {0, 0, 96, 64}},
      {0, {0, 0, 65, 64}, MP_E_PARAMETER, {}},
  };
  const auto renderer = VideoRenderer::WithWindow();
  constexpr _MP_RECT_ kEarly = {16, 16, 48, 48};
  // The call is refused, yet the part is remembered and applied to the first picture that is
  // drawn.
  EXPECT_EQ(renderer->module->SetDisplayRegion(&kEarly, 0), MP_E_PARAMETER) << "no picture yet";
  renderer->Input(1);
  renderer->module->RenderData(0);
  EXPECT_EQ(renderer->screen.TakeShown().at(0).part.right, 48) << "but it holds from the first one on";
  for (const Case& row : kCases) {
    SCOPED_TRACE(testing::Message() << "angle " << row.angle << " right " << row.chosen.right);
    // Empties the record, so that the entry read below doesn't come from an earlier row.
    renderer->screen.TakeShown();
    // The angle has to be set first, because the part is checked against the size of the turned
    // picture.
    EXPECT_EQ(renderer->module->SetRotateAngle(0, row.angle), MP_OK);
    ASSERT_EQ(renderer->module->SetDisplayRegion(&row.chosen, 0), row.result);
    if (row.result != MP_OK) continue;
    ASSERT_EQ(renderer->module->Refresh(0), MP_OK);
    const _MP_RECT_ part = renderer->screen.TakeShown().at(0).part;
    EXPECT_EQ(part.left, row.part.left);
    EXPECT_EQ(part.top, row.part.top);
    EXPECT_EQ(part.right, row.part.right);
    EXPECT_EQ(part.bottom, row.part.bottom);
  }
  EXPECT_EQ(renderer->module->SetRotateAngle(0, 3), MP_E_PARAMETER);
}

// A display that can't be made is reported, and pictures go on without it.
TEST(Windows, ReportShortMemory) {
  VideoRenderer renderer;
  MP_RUNTIME_INFO heard = {};
  renderer.module->RegisterRunTimeInfoCB(
      [](void*, const MP_RUNTIME_INFO* info, void* user, int) { *static_cast<MP_RUNTIME_INFO*>(user) = *info; },
      &heard);
  // Set before the first window is given, so that making its display is what fails.
  renderer.screen.answer = MP_E_NO_MEMORY;
  EXPECT_EQ(renderer.module->SetVideoWindow(&renderer.window, 0), MP_E_NO_MEMORY);
  EXPECT_EQ(heard.stage, 3u);
  EXPECT_EQ(heard.reason, 4u);
}

}  // namespace
