// A recording in the application's windows, as its user sees it, against the colours that ffmpeg shows.
#include <ZelvoAnalysis.h>
#include <ZelvoPlayer.h>
#include <Zelvoctl.h>
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <fstream>
#include <functional>
#include <iterator>
#include <thread>

#include "tests/support/Measure.h"
#include "tests/support/VirtualScreen.h"
#include "tests/support/WaitFor.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/TemporaryFile.h"

namespace {

const char* const kRecording = TEST_DATA_DIR "/player/plain.mp4";
// The recording's size in pixels. Most tests open windows of this size, so that one pixel of the
// window stands for one of the picture.
constexpr int kWidth = 352, kHeight = 288;
// The picture that the stored colours belong to. ShowPicture seeks to it, and the stream test
// feeds pictures 0 to 30 so that this one is left standing at the end.
constexpr unsigned kPicture = 30;

struct Point {
  double x, y;
};
// Where a point of the picture lies in the window, both from 0 to 1.
using Place = std::function<Point(Point)>;
const Place kWhole = [](Point p) { return p; };

using Colour = std::array<double, 3>;

// Mean red, green and blue of a rectangle whose corners are given from 0 to 1. A place that turns
// the picture swaps the corners, so the smaller coordinate is picked for each axis. The right and
// bottom edges are left out and both ends are rounded alike, so neighbouring squares share no
// pixel: in a window 352 wide, column 1 of 22 covers x from 16 to 31.
Colour Average(const VirtualScreen::Screenshot& shot, Point a, Point b) {
  const auto column = [&](double x) { return static_cast<int>(std::lround(x * shot.width)); };
  const auto row = [&](double y) { return static_cast<int>(std::lround(y * shot.height)); };
  Colour sum = {};
  int count = 0;
  for (int y = row(std::min(a.y, b.y)); y < row(std::max(a.y, b.y)); ++y) {
    for (int x = column(std::min(a.x, b.x)); x < column(std::max(a.x, b.x)); ++x, ++count) {
      // Shifts of 16, 8 and 0 bring red, green and blue down in turn, and the shift is done before
      // the mask.
      for (int i = 0; i < 3; ++i) sum[static_cast<size_t>(i)] += shot.Rgb(x, y) >> (16 - 8 * i) & 255;
    }
  }
  // A rectangle that is rounded down to no pixels gives black instead of a division by zero.
  for (double& part : sum) part /= std::max(count, 1);
  return sum;
}

// How far the window is from ffmpeg's picture, in levels, over all squares that it shows; 255 when it shows none.
double Difference(const VirtualScreen::Screenshot& shot, const Place& place) {
  // Squares of 16 by 16 pixels: 352 / 22 and 288 / 18. Averages over them hide the small
  // differences between two scalers.
  constexpr int kColumns = 22, kRows = 18;
  // Read once, at the first call: three bytes for each square, row by row, 22 * 18 * 3 = 1188 in
  // all. Any other size counts as the largest difference.
  static const std::vector<uint8_t> expected = [] {
    std::ifstream file(TEST_DATA_DIR "/window/picture.rgb", std::ios::binary);
    return std::vector<uint8_t>{std::istreambuf_iterator<char>(file), {}};
  }();
  if (expected.size() != kColumns * kRows * 3) return 255;
  // Stays negative when no square lies in the window, so that an empty comparison can't pass for a
  // perfect one.
  double worst = -1;
  for (int row = 0; row < kRows; ++row) {
    for (int column = 0; column < kColumns; ++column) {
      const Point from = place({double(column) / kColumns, double(row) / kRows});
      const Point to = place({double(column + 1) / kColumns, double(row + 1) / kRows});
      // The places divide, so a corner that belongs exactly on the border may come out a hair
      // outside. Without this margin the squares along the border could be left out.
      constexpr double kEdge = 1e-9;
      // A square that is cut by the window's border is skipped as a whole, because its stored
      // average holds for all of it.
      if (std::min({from.x, from.y, to.x, to.y}) < -kEdge || std::max({from.x, from.y, to.x, to.y}) > 1 + kEdge) {
        continue;
      }
      const Colour colour = Average(shot, from, to);
      for (size_t i = 0; i < 3; ++i) {
        // The worst channel of the worst square counts, not a mean, so a fault in one corner isn't
        // averaged away. Row 1, column 0 begins at byte 22 * 3 = 66.
        worst = std::max(worst, std::abs(colour[i] - expected[size_t(row * kColumns + column) * 3 + i]));
      }
    }
  }
  return worst < 0 ? 255 : worst;
}

// Gives each test a port with the recording open and indexed, and a window of the picture's size
// on the shared virtual screen. Nothing plays yet: a test starts with ShowPicture or calls
// Zelvo_Play itself.
class Window : public testing::Test {
 protected:
  static constexpr double kClose = 5;  // levels: filters differ at edges

  void SetUp() override {
    ASSERT_TRUE(Zelvo_GetPort(&port_));
    OpenIndexed(kRecording);
  }
  // Opens a file and waits until the callback has reported its index, which the tests that seek by
  // number rely on. The flag is cleared and the callback set before the file is opened, or an
  // early report would be missed or an old one believed.
  void OpenIndexed(const char* path) {
    Zelvo_CloseFile(port_);
    indexed_ = false;
    Zelvo_SetFileRefCallBack(
        port_, [](int, void* user) { *static_cast<std::atomic<bool>*>(user) = true; }, &indexed_);
    ASSERT_TRUE(Zelvo_OpenFile(port_, path));
    ASSERT_TRUE(WaitFor([this] { return indexed_.load(); }));
  }
  // The port goes first, since it may still draw into the window.
  void TearDown() override {
    Zelvo_FreePort(port_);
    screen_.Close(window_);
  }
  // Brings picture 30 to stand still in the window: play, pause, then seek. The comparison at the
  // end makes sure that a test starts from the right picture and that any later difference is its
  // own doing.
  void ShowPicture() {
    ASSERT_TRUE(Zelvo_Play(port_, window_));
    ASSERT_TRUE(Zelvo_Pause(port_, 1));
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port_, kPicture));
    ASSERT_LT(Difference(screen_.Look(window_), kWhole), kClose);
  }

  VirtualScreen& screen_ = VirtualScreen::Shared();
  // Uses screen_, which therefore has to be declared before it.
  void* window_ = screen_.Open(10, 10, kWidth, kHeight);
  int port_ = -1;
  // Atomic, because the test polls it while the library's callback sets it.
  std::atomic<bool> indexed_ = false;
};

// The cases run one after another on the same port and window. Each sets size, angle and region
// anew, so nothing is left over from the case before it.
TEST_F(Window, ShowsThePictureTurnedCutAndResized) {
  ShowPicture();
  struct Case {
    const char* name;
    unsigned angle;
    bool cut;
    int width;
    int height;
    Place place;
  };
  // 176 by 144 pixels, half of each side. Its edges lie on multiples of 16, so it holds 11 by 9
  // whole squares.
  const tagZRRect part = {32, 64, 208, 208};
  // Stretches the part over the window: the pixel column 120 comes to (120 - 32) / 176 = 0.5.
  // Points outside the part fall below 0 or above 1, and Difference leaves their squares out.
  const auto cut = [&](Point p) {
    return Point{(p.x * kWidth - part.left) / (part.right - part.left),
                 (p.y * kHeight - part.top) / (part.bottom - part.top)};
  };
  const Case cases[] = {
      {"larger window", 0xFFFFFFFF, false, 2 * kWidth, 2 * kHeight, kWhole},
      {"to the left", 0, false, kHeight, kWidth,
       [](Point p) {
         // The picture's top left corner (0, 0) comes to the bottom left, (0, 1). For quarter
         // turns the window's sides are swapped too.
         return Point{p.y, 1 - p.x};
       }},
      {"to the right", 1, false, kHeight, kWidth,
       [](Point p) {
         // The top left corner comes to the top right, (1, 0).
         return Point{1 - p.y, p.x};
       }},
      {"half a turn", 2, false, kWidth, kHeight,
       [](Point p) {
         return Point{1 - p.x, 1 - p.y};
       }},
      {"part", 0xFFFFFFFF, true, kWidth, kHeight, cut},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    screen_.Resize(window_, static_cast<uint32_t>(c.width), static_cast<uint32_t>(c.height));
    EXPECT_TRUE(Zelvo_SetRotateAngle(port_, 0, c.angle));
    // Without a region the whole picture is shown again.
    EXPECT_TRUE(Zelvo_SetDisplayRegion(port_, 0, c.cut ? &part : nullptr, window_, 1));
    // The picture is paused, so the test asks for it to be drawn with the new settings before it
    // looks.
    EXPECT_TRUE(Zelvo_RefreshPlay(port_));
    EXPECT_LT(Difference(screen_.Look(window_), c.place), kClose);
  }
}

TEST_F(Window, ShowsItInASecondWindow) {
  ShowPicture();
  void* const second = screen_.Open(500, 300, kWidth, kHeight);
  // The upper left quarter. It fills the second window, so places are doubled, and the squares of
  // the other three quarters fall outside and aren't compared.
  const tagZRRect part = {0, 0, kWidth / 2, kHeight / 2};
  const auto difference = [&] {
    return Difference(screen_.Look(second), [](Point p) { return Point{2 * p.x, 2 * p.y}; });
  };
  EXPECT_TRUE(Zelvo_SetDisplayRegion(port_, 1, &part, second, 1));
  EXPECT_TRUE(Zelvo_RefreshPlayEx(port_, 1));
  EXPECT_LT(difference(), kClose);
  EXPECT_LT(Difference(screen_.Look(window_), kWhole), kClose);
  // The draw function may wait for the thread that switches it off.
  static std::atomic<bool> draws, is_off;
  draws = is_off = false;
  // Stays inside until is_off is set, which happens only after the call that switches the region
  // off has returned. If that call waited for the draw function, each would wait for the other
  // until WaitFor gives up.
  const auto draw = [](int port, void*, void*) {
    EXPECT_FALSE(Zelvo_OneByOne(port)) << "it draws";
    draws = true;
    EXPECT_TRUE(WaitFor([] { return is_off.load(); }));
  };
  Zelvo_RegisterDrawFunEx(port_, 1, draw, nullptr);
  EXPECT_TRUE(WaitFor([] { return draws.load(); }));
  EXPECT_TRUE(Zelvo_SetDisplayRegion(port_, 1, nullptr, nullptr, 0));
  is_off = true;
  EXPECT_TRUE(WaitFor([&] { return difference() > kClose; })) << "it is switched off";
  EXPECT_TRUE(Zelvo_SetDisplayRegion(port_, 1, &part, second, 1));
  // No refresh is called here: the paused picture has to come back because the region was set
  // again.
  EXPECT_TRUE(WaitFor([&] { return difference() < kClose; })) << "nobody asks for the picture";
  // The region still names this window when it closes, and the first window must go on being drawn
  // all the same.
  screen_.Close(second);
  EXPECT_TRUE(Zelvo_RefreshPlay(port_));
  EXPECT_LT(Difference(screen_.Look(window_), kWhole), kClose);
}

// Also while the picture is zoomed, and where drawing takes longer than a picture that stands still is left alone.
TEST_F(Window, DrawsEachPictureOnce) {
  static std::atomic<int> pictures, drawn, rest;
  // Counts the pictures, while the draw function counts how often one is drawn. The two are
  // compared below.
  Zelvo_SetDisplayCallBack(port_, [](int, char*, int, int, int, int, int, int) { ++pictures; });
  const auto draw = [](int port, void*, void*) {
    ++drawn;
    // Sets the region from inside the drawing each time. If that led to another drawing, drawn
    // would run ahead of pictures.
    Zelvo_SetDisplayRegion(port, 0, nullptr, nullptr, 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(rest));
  };
  Zelvo_RegisterDrawFun(port_, draw, nullptr);
  for (const int ms : {0, 600}) {
    rest = ms;
    pictures = drawn = 0;
    ASSERT_TRUE(Zelvo_Play(port_, window_));
    EXPECT_TRUE(WaitFor([] { return pictures >= 6; }));
    // Fewer than one and a half drawings for each picture: with 6 pictures, 8 drawings pass and 9
    // fail. The slack is for a drawing that is counted before its picture.
    EXPECT_LT(2 * drawn, 3 * pictures) << ms;
  }
}

TEST_F(Window, ComesBackAfterItWasCovered) {
  ShowPicture();
  // Covers the window fully, then only its upper left quarter, then not at all, so it is laid bare
  // in two steps.
  void* const other = screen_.Open(10, 10, kWidth, kHeight);
  screen_.Resize(other, kWidth / 2, kHeight / 2);
  screen_.Close(other);
  EXPECT_TRUE(Zelvo_RefreshPlay(port_));
  EXPECT_LT(Difference(screen_.Look(window_), kWhole), kClose);
}

// Live view and replay, by a port each. One has its first picture only when the window isn't its own any more.
TEST_F(Window, ShowsThePortThatWasGivenItLast) {
  int late = -1;
  const writers::ByteString header = writers::WriteMediaHeader({.system_format = 5, .video_codec = 0x100});
  // This port is given the window first but has only a header, so it plays without a picture to
  // show.
  ASSERT_TRUE(Zelvo_GetPort(&late) && Zelvo_OpenStream(late, header.data(), 40, 1 << 20) && Zelvo_Play(late, window_));
  static std::atomic<int> late_pictures;
  late_pictures = 0;
  Zelvo_SetDisplayCallBack(late, [](int, char*, int, int, int, int, int, int) { ++late_pictures; });
  ShowPicture();
  int other = -1;
  ASSERT_TRUE(Zelvo_GetPort(&other) && Zelvo_OpenFile(other, kRecording) && Zelvo_Play(other, window_));
  // The other port is playing, so the window moves away from picture 30. That shows that it has
  // taken the window over from the paused port.
  EXPECT_TRUE(WaitFor([&] { return Difference(screen_.Look(window_), kWhole) > kClose; }));
  EXPECT_TRUE(Zelvo_Pause(other, 1));
  // Playing the first port again takes the window back.
  ShowPicture();
  const writers::ByteString stream = writers::ReadFile(kRecording);
  // Only now does the late port get its data. Its pictures are counted by the callback but must
  // not reach the window, which was last given to the fixture's port.
  EXPECT_TRUE(Zelvo_InputData(late, stream.data(), static_cast<unsigned>(stream.size())));
  EXPECT_TRUE(WaitFor([] { return late_pictures >= 3; }));
  EXPECT_LT(Difference(screen_.Look(window_), kWhole), kClose);
  Zelvo_FreePort(late);
  Zelvo_FreePort(other);
}

TEST_F(Window, StaysWhenANewHeaderOpensTheStreamAgain) {
  ASSERT_TRUE(Zelvo_CloseFile(port_));
  const auto header = [](uint16_t format) {
    return writers::WriteMediaHeader({.system_format = format, .video_codec = 0x100});
  };
  Zelvo_SetStreamOpenMode(port_, 1);
  // Opened with one format. The header that follows as data names another, and the window given to
  // Zelvo_Play in between has to outlast the change, as Play isn't called again.
  ASSERT_TRUE(Zelvo_OpenStream(port_, header(2).data(), 40, 1 << 20));
  ASSERT_TRUE(Zelvo_Play(port_, window_));
  ASSERT_TRUE(Zelvo_InputData(port_, header(1).data(), 40));
  // There is no picture yet to show a part of.
  const tagZRRect part = {32, 64, 208, 208};
  EXPECT_FALSE(Zelvo_SetDisplayRegion(port_, 0, &part, nullptr, 1));
  const auto frames = writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264");
  for (uint32_t i = 0; i <= kPicture; ++i) {
    const bool key = frames[i].type == 'I';
    const uint16_t block = key ? 0x1003 : 0x1004;
    // The second member grows by 64 for every 25 pictures, rounded down: picture 1 gets 2, picture
    // 25 gets 64 and picture 30 gets 76.
    writers::OwnGroup group{i, i * 64 / 25, key ? 0x1001u : 0x1003u, {{block, frames[i].data}}};
    group.width = kWidth;
    group.height = kHeight;
    const writers::ByteString bytes = writers::WriteOwnGroup(group);
    ASSERT_TRUE(Zelvo_InputData(port_, bytes.data(), static_cast<unsigned>(bytes.size())));
  }
  // Also when the window changes while nothing more comes, and behind the end.
  for (const uint32_t scale : {1u, 2u, 1u}) {
    screen_.Resize(window_, scale * kWidth, scale * kHeight);
    double difference = 255;
    // Looks again until the picture is there, as it is drawn at some time after the data or the
    // new size. No refresh is asked for.
    for (int i = 0; i < 600 && difference >= kClose; ++i) difference = Difference(screen_.Look(window_), kWhole);
    EXPECT_LT(difference, kClose) << scale;
    // The end is told after the second size, so the third size is tried behind it.
    if (scale == 2) Zelvo_InputData(port_, nullptr, 0xFFFFFFFF);
  }
}

// Each is drawing when it asks for the other's picture.
TEST_F(Window, DrawFunctionsMayRefreshEachOthersPorts) {
  struct Pair {
    int ports[2];
    std::atomic<int> drawing = 0;
    std::atomic<int> answered = 0;
  } pair = {{port_, -1}};
  ASSERT_TRUE(Zelvo_GetPort(&pair.ports[1]));
  ASSERT_TRUE(Zelvo_OpenFile(pair.ports[1], kRecording));
  void* const windows[] = {window_, screen_.Open(400, 10, kWidth, kHeight)};
  const auto draw = [](int port, void*, void* user) {
    Pair& both = *static_cast<Pair*>(user);
    // Only the first two drawings take part. The refreshes below cause more of them, and those
    // return at once instead of asking for yet another. The first waits for the second, so both
    // are inside when they ask.
    if (++both.drawing > 2) return;
    while (both.drawing < 2) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // The comparison is the index: 1 for the first port and 0 for the second, always the other
    // one.
    Zelvo_RefreshPlay(both.ports[port == both.ports[0]]);
    ++both.answered;
  };
  for (const int i : {0, 1}) {
    Zelvo_RegisterDrawFun(pair.ports[i], draw, &pair);
    ASSERT_TRUE(Zelvo_Play(pair.ports[i], windows[i]));
  }
  while (pair.answered < 2) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // Both ports are closed before pair goes out of scope, because their draw functions hold a
  // pointer to it.
  Zelvo_CloseFile(port_);
  Zelvo_FreePort(pair.ports[1]);
  screen_.Close(windows[1]);
}

// Each is drawing its paused picture again when it asks for the other's queue to be emptied.
TEST_F(Window, DrawFunctionsOfFisheyeViewsMayResetEachOthersPorts) {
  static std::atomic<int> drawing, answered;
  drawing = answered = 0;
  // The user pointer leads to the number of the other port. As in the test above, the first two
  // drawings wait for each other and later ones return at once.
  const auto draw = [](void* other, uint32_t, uint32_t, void*, uint32_t, uint32_t) {
    if (++drawing > 2) return;
    while (drawing < 2) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    Zelvo_ResetBuffer(*static_cast<int*>(other), ZELVO_BUFFER_PICTURES);
    ++answered;
  };
  int ports[] = {port_, -1};
  ASSERT_TRUE(Zelvo_GetPort(&ports[1]));
  ASSERT_TRUE(Zelvo_OpenFile(ports[1], kRecording));
  void* const windows[] = {window_, screen_.Open(400, 10, kWidth, kHeight)};
  unsigned views[2];
  for (const int i : {0, 1}) {
    // No window here: the fisheye view gets it below. The port is paused only after its first
    // picture, so that there is one to draw again.
    ASSERT_TRUE(Zelvo_Play(ports[i], nullptr));
    while (Zelvo_GetCurrentFrameNum(ports[i]) < 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ASSERT_TRUE(Zelvo_Pause(ports[i], 1));
    ASSERT_TRUE(Zelvo_FEC_Enable(ports[i]));
    ASSERT_TRUE(Zelvo_FEC_GetPort(ports[i], &views[i], FEC_PLACE_CEILING, FEC_CORRECT_PTZ));
    ASSERT_TRUE(Zelvo_FEC_SetWnd(ports[i], views[i], windows[i]));
  }
  // Set only when both views are ready, since each drawing waits for one of the other port.
  for (const int i : {0, 1}) ASSERT_TRUE(Zelvo_FEC_SetCallBack(ports[i], views[i], draw, &ports[1 - i]));
  while (answered < 2) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // Closed before ports goes out of scope, as the callbacks point into it.
  Zelvo_CloseFile(port_);
  Zelvo_FreePort(ports[1]);
  screen_.Close(windows[1]);
}

// Opening the window takes longer than a picture lasts, and late pictures are left out.
TEST_F(Window, TheFirstPicturesAreAllShown) {
  struct Shown {
    std::atomic<int> second = 0;
    std::atomic<int> all = 0;
  } shown;
  // Each round opens the file afresh and reports 0, below the limit, if the second picture was
  // shown. Only all is set back, so second counts over all rounds and the check at the end finds a
  // picture that was shown twice.
  EXPECT_TRUE(KeepsBelow(1, [&](double& ms) {
    ASSERT_TRUE(Zelvo_OpenFile(port_, kRecording));
    shown.all = 0;
    Zelvo_SetDisplayCallBackEx(
        port_,
        [](DISPLAY_INFO* picture) {
          auto& self = *static_cast<Shown*>(picture->user);
          ++self.all;
          // Pictures last 40 ms and the first has the time 0, so this is the second one, the first
          // to be late when the window opens slowly.
          if (picture->time_stamp == 40) ++self.second;
        },
        &shown);
    ASSERT_TRUE(Zelvo_Play(port_, window_));
    // With four pictures shown, the second has either come or been left out.
    ASSERT_TRUE(WaitFor([&] { return shown.all >= 4; }));
    Zelvo_CloseFile(port_);
    if (shown.second > 0) ms = 0;
  }));
  EXPECT_LE(shown.second, 1);
}

// found: behind each picture, with its type and length, or nothing.
writers::ByteString AnalysedRecording(const std::function<writers::ByteString(uint32_t)>& found) {
  // In ticks of the 90 kHz clock: the stream starts at one second, and a picture lasts 3600 /
  // 90000 s = 40 ms.
  constexpr uint64_t kStart = 90000, kFrame = 3600;
  writers::MakerInfo info;
  info.width = kWidth;
  info.height = kHeight;
  const writers::ByteString map = writers::WriteProgramMap(
      writers::DeviceDescriptors(info), {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)}, {0xBD, 0xBD, 0, {}}});
  writers::ByteString out;
  uint32_t number = 0;
  for (const auto& frame : writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264")) {
    const uint64_t time = kStart + number * kFrame;
    out.Add(writers::WritePack(time, number));
    if (frame.type == 'I') out.Add(map);
    out.Add(writers::WritePes(0xE0, frame.data, {.pts = time, .frame_end = true}));
    const writers::ByteString data = found(number++);
    if (!data.empty()) out.Add(writers::WritePes(0xBD, data, {.pts = time, .frame_end = true}));
  }
  return out;
}

// What a camera found in every picture: the targets are written as they come out of it, in 1/65535 of the picture.
writers::ByteString RecordingWithATarget() {
  constexpr uint32_t kQuarter = 0x4000, kHalf = 0x8000;
  writers::ByteString target;
  // The length counts words of 4 bytes behind itself: 2 + 6 bytes here, 7 in the next line and 9
  // in the last make 24, which is 6 words.
  target.Big(4, 2).Big(6, 2).Big(1, 2).Fill(0, 6);  // traffic analysis, its length, targets
  target.Big(0, 1).Big(1, 1).Big(7, 4).Big(1, 1);   // one, with its number and type
  // Left, top, width and height: a box over the middle half of the picture in both directions.
  target.Big(kQuarter, 2).Big(kQuarter, 2).Big(kHalf, 2).Big(kHalf, 2).Fill(0, 1);
  return AnalysedRecording([&](uint32_t) { return target; });
}

TEST_F(Window, DrawsWhatTheCameraFound) {
  const writers::TemporaryFile file(RecordingWithATarget());
  ASSERT_TRUE(Zelvo_OpenFile(port_, file.Path()));
  ASSERT_TRUE(Zelvo_Play(port_, window_));
  // Counts pure green pixels of one row over the box's width, x from 88 to 263, which is 176 at
  // most.
  const auto green = [&](int row) {
    const auto shot = screen_.Look(window_);
    int count = 0;
    for (int x = kWidth / 4; x < kWidth * 3 / 4; ++x) count += shot.Rgb(x, row) == 0x00FF00;
    return count;
  };
  int most = 0;
  // The top edge of the box lies in row 288 / 4 = 72. The picture is moving, so the best of up to
  // 600 looks counts, with 4 pixels allowed for the corners.
  for (int i = 0; i < 600 && most < kWidth / 2 - 4; ++i) most = std::max(most, green(kHeight / 4));
  EXPECT_GE(most, kWidth / 2 - 4);
  // Four rows higher there must be no line, so the green belongs to the edge and not to the whole
  // picture.
  EXPECT_LT(green(kHeight / 4 - 4), kWidth / 4);
  ASSERT_TRUE(Zelvo_RenderPrivateData(port_, 1, 0));
  for (int i = 0; i < 600 && most > kWidth / 4; ++i) {
    Zelvo_RefreshPlay(port_);  // it may have played to its end
    most = green(kHeight / 4);
  }
  EXPECT_LE(most, kWidth / 4);
}

// The camera sends a line that nobody may cross with each key frame. Somebody crosses it in picture 20.
TEST_F(Window, ALineIsRedFromItsAlarmOnWhereverItIsSought) {
  writers::ByteString rule, event;
  rule.Big(3, 2).Big(8, 2).Big(3, 2).Fill(0, 6).Big(0x01008A10, 4).Big(9, 1);
  // The ends of the line. Unlike the target above, 0x8000 is the whole side here: it runs from a
  // quarter to three quarters of the width at half the height, where is_red looks for it.
  rule.Big(0x2000, 2).Big(0x4000, 2).Big(0x6000, 2).Big(0x4000, 2).Fill(0, 11);
  event.Big(3, 2).Big(8, 2).Big(2, 2).Fill(0, 6).Big(0x604100, 3).Big(9, 1).Fill(0, 20);
  const writers::TemporaryFile file(AnalysedRecording([&](uint32_t picture) {
    // Numbers count from 0, so the rule comes with 0, 12, 24 and so on, and never together with
    // the event in 20.
    return picture % 12 == 0 ? rule : picture == 20 ? event : writers::ByteString();
  }));
  OpenIndexed(file.Path());
  ASSERT_TRUE(Zelvo_Play(port_, window_) && Zelvo_Pause(port_, 1));
  // Counts pure red and pure blue in five rows around the middle, 142 to 146. The line must be
  // there in either colour, with more than 172 pixels, before its colour is told.
  const auto is_red = [&] {
    const auto shot = screen_.Look(window_);
    int red = 0, blue = 0;
    for (int x = 0; x < kWidth; ++x) {
      for (int y = kHeight / 2 - 2; y <= kHeight / 2 + 2; ++y) {
        red += shot.Rgb(x, y) == 0xFF0000;
        blue += shot.Rgb(x, y) == 0x0000FF;
      }
    }
    EXPECT_GT(red + blue, kWidth / 2 - 4);
    return red > blue;
  };
  // Jumps forwards and backwards, so the colour must follow from the picture sought and not from
  // the one shown before. At 30 the line stays red although the rule was sent again with picture
  // 24.
  for (const unsigned picture : {30u, 12u, 20u, 49u, 14u, 21u}) {
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port_, picture));
    EXPECT_EQ(is_red(), picture >= 20) << picture;
  }
  // From picture 21 back to 20, which is the alarm itself, then to 19 before it, and forward to 20
  // again.
  ASSERT_TRUE(Zelvo_OneByOneBack(port_));
  EXPECT_TRUE(is_red());
  ASSERT_TRUE(Zelvo_OneByOneBack(port_));
  EXPECT_FALSE(is_red());
  ASSERT_TRUE(Zelvo_OneByOne(port_));
  EXPECT_TRUE(is_red());
}

TEST_F(Window, HandsTheApplicationWhatTheCameraFound) {
  const writers::TemporaryFile file(RecordingWithATarget());
  ASSERT_TRUE(Zelvo_OpenFile(port_, file.Path()));
  std::atomic<uint32_t> found = 0;
  const auto draw = [](int, void*, FRAME_INFO*, SYNCDATA_INFO* analysis, void* user) {
    const auto* record = static_cast<const _INTEL_INFO*>(analysis->data);
    // A picture may come without analysis, and the targets are read only if the record says that
    // it has them.
    if (!record || !(record->sections & ZELVO_HAS_TARGETS) || record->targets.count != 1) return;
    *static_cast<std::atomic<uint32_t>*>(user) = record->targets.target[0].id;
  };
  ASSERT_TRUE(Zelvo_RegisterIVSDrawFunCB(port_, draw, &found));
  ASSERT_TRUE(Zelvo_Play(port_, window_));
  WaitFor([&] { return found != 0; });
  // Stopped before found is compared and goes out of scope, as the callback writes to it.
  Zelvo_Stop(port_);
  // The number that RecordingWithATarget gave its only target.
  EXPECT_EQ(found, 7u);
}

TEST(WindowByHandle, BrightnessChangesWhatIsSeen) {
  VirtualScreen& screen = VirtualScreen::Shared();
  void* const window = screen.Open(10, 10, kWidth, kHeight);
  void* player = nullptr;
  ASSERT_EQ(MP_CreateHandle(&player, 0, 499), 0u);
  ASSERT_EQ(MP_OpenFile(player, kRecording), 0u);
  ASSERT_EQ(MP_SetVideoWindow(player, window, 0, 0), 0u);
  ASSERT_EQ(MP_Play(player), 0u);
  // Sum of the three mean colours of the whole window, from 0 for black to 765 for white.
  const auto light = [&] {
    const Colour colour = Average(screen.Look(window), {0, 0}, {1, 1});
    return colour[0] + colour[1] + colour[2];
  };
  // Waits for a picture that isn't dark, then pauses, so that all three levels are measured on the
  // same one.
  for (int i = 0; i < 1000 && light() < 30; ++i) continue;
  ASSERT_EQ(MP_Pause(player, 1), 0u);
  std::array<double, 3> levels = {};
  for (size_t i = 0; i < 3; ++i) {
    // Sets 32, 64 and 96 in turn. Each step has to add more than 30 to the sum, about 10 levels
    // for each colour.
    EXPECT_EQ(MP_SetVideoEffect(player, MP_EFFECT_BRIGHTNESS, 32 + 32 * static_cast<int>(i), 0, 0), 0u);
    EXPECT_EQ(MP_RefreshPlay(player, 0), 0u);
    levels[i] = light();
  }
  EXPECT_GT(levels[0], 60);
  EXPECT_GT(levels[1], levels[0] + 30);
  EXPECT_GT(levels[2], levels[1] + 30);
  MP_DestroyHandle(player);
  screen.Close(window);
}

}  // namespace
