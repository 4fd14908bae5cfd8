/*
 * Drives FisheyeViews with a recording library in place of the real one. Each player has four
 * handles, and a view is drawn by the handle that suits its correction, while outlines of movable
 * views go onto the others. The library notes its calls as short texts, which the tests compare in
 * order, so they check which handle got what and when. The fixture turns one player on before each
 * test, and Open adds a view and drops the notes of opening it.
 */
#include "src/WorkModule/Renderer/FisheyeViews.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <thread>
#include <vector>

#include "common/CallbackMark.h"

namespace {

// A library that notes what it is told. Its handles are 1 to 4 in the order they were made, so the first draws movable
// views and the last uncorrected ones.
struct Library {
  // Counts up and never down, so a handle is also its serial number. It starts from 0 in each
  // test.
  uintptr_t made = 0;
  int alive = 0;
  bool refuses = false;
  std::vector<std::string> calls;
  IntelCircle circle = {};
  GR_DrawCallback callback = nullptr;
  void* user = nullptr;

  // The text is the call, the place of the handle in its group of four, and the port. Handle 3 and
  // port 1 with "draw" give "draw2:1". The place is right as long as handles are made in full
  // groups. Here 1 is success and 0 is failure.
  int Note(const char* what, void* handle, uint32_t port) {
    calls.push_back(what + std::to_string((reinterpret_cast<uintptr_t>(handle) - 1) % 4) + ":" + std::to_string(port));
    return refuses ? 0 : 1;
  }
  // Empties the list too, so each comparison sees just the calls since the last one.
  std::vector<std::string> Take() { return std::exchange(calls, {}); }
} g_library;

// The table is built once and has no state of its own; its functions work on g_library, which
// tests may reset at will.
const FisheyeLibrary* Load() {
  static const FisheyeLibrary library = [] {
    FisheyeLibrary made{};
    made.GR_CreateHandle = [] {
      ++g_library.alive;
      return reinterpret_cast<void*>(++g_library.made);
    };
    made.GR_DestroyHandle = [](void*) { return --g_library.alive; };
    // Refusing here, after the handle exists, gives a start that fails halfway and has something
    // to give back.
    made.GR_Init = [](void*, int, int) { return g_library.refuses ? 0 : 1; };
    made.GR_SetConfig = [](void*, int, void*) { return 1; };
    made.GR_UpdateFrameData = [](void* h, const uint8_t*, uint32_t, uint32_t) {
      return g_library.Note("picture", h, 0);
    };
    made.GR_AddSubPort = [](void* h, uint32_t port, int) { return g_library.Note("add", h, port); };
    made.GR_AddSubPortEx = [](void* h, void*, uint32_t port, int) { return g_library.Note("window", h, port); };
    made.GR_DelSubPort = [](void* h, uint32_t port) { return g_library.Note("delete", h, port); };
    made.GR_Display = [](void* h, uint32_t port, void*, int, int) {
      // Calls back on the drawing thread, before the draw is noted and before GR_Display returns.
      // One callback serves all handles and ports.
      if (g_library.callback) g_library.callback(g_library.user, port, 0, nullptr, 64, 48);
      return g_library.Note("draw", h, port);
    };
    made.GR_SetDisplayRect = [](void*, uint32_t, const uint32_t*, int) { return 1; };
    made.GR_SetCallBack = [](void*, uint32_t, int, GR_DrawCallback function, void* user) {
      g_library.callback = function;
      g_library.user = user;
      return 1;
    };
    made.GR_FEC_UpDatePTZPosition = [](void* h, uint32_t port, float, float) {
      return g_library.Note("move", h, port);
    };
    made.GR_FEC_UpDateRangeParam = [](void* h, uint32_t port, float) { return g_library.Note("zoom", h, port); };
    made.GR_FEC_UpDateWideScanAngle = [](void* h, uint32_t port, float) { return g_library.Note("turn", h, port); };
    made.GR_FEC_UpDateCircyeParam = [](void*, uint32_t, float left, float right, float top, float bottom) {
      // Keeps the last circle, whichever handle it was for.
      g_library.circle = {left, right, top, bottom, 0, 0};
      return 1;
    };
    made.GR_FEC_UpDatePTZandRangeParam = [](void* h, uint32_t port, float, float, float) {
      return g_library.Note("aim", h, port);
    };
    // The points are made up from the port; the tests look at which port and handle they are
    // passed on for, not at their values.
    made.GR_GetRangePoints = [](void*, uint32_t port, uintptr_t* first, uintptr_t* second) {
      *first = *second = port;
      return 1;
    };
    made.GR_SetRangePoints = [](void* h, uint32_t port, uintptr_t, uintptr_t) {
      return g_library.Note("outline", h, port);
    };
    made.GR_GetCurrentPTZPort = [](void*, float, float, uint32_t* port) {
      *port = 9;
      return 1;
    };
    made.GR_SetCurrentPTZPort = [](void* h, uint32_t port) { return g_library.Note("current", h, port); };
    made.GR_SetPTZOutLineShowMode = [](void*, uint32_t) { return 1; };
    made.GR_SetCurrentPTZColor = [](void* h, uint32_t port, const uint8_t*) {
      return g_library.Note("colour", h, port);
    };
    return made;
  }();
  return &library;
}

using Calls = std::vector<std::string>;

class Fisheye : public testing::Test {
 protected:
  void SetUp() override {
    // Must come before FEC_Enable: the handles made there are counted in alive and numbered from
    // 1.
    g_library = {};
    ASSERT_EQ(views_.FEC_Enable(3), MP_OK);
  }
  int Open(uint32_t place, uint32_t correction) {
    int port = 0;
    EXPECT_EQ(views_.FEC_GetPort(place, correction, &port), MP_OK);
    // Any pointer that isn't null will do as a window, since the library here doesn't use it.
    EXPECT_EQ(views_.FEC_SetWnd(port, this), MP_OK);
    g_library.calls.clear();
    return port;
  }

  FisheyeViews views_{Load};
};

TEST_F(Fisheye, FourPlayersAtATime) {
  EXPECT_EQ(views_.FEC_Enable(3), kFisheyeOnAlready);
  FisheyeViews more[3] = {FisheyeViews(Load), FisheyeViews(Load), FisheyeViews(Load)};
  g_library.refuses = true;
  // The failed start may not keep a place either. With views_ on, the loop below needs the three
  // places that are left.
  EXPECT_EQ(more[0].FEC_Enable(3), kFisheyeOff);
  EXPECT_EQ(g_library.alive, 4) << "what was made before a failure is given back";
  g_library.refuses = false;
  for (FisheyeViews& other : more) EXPECT_EQ(other.FEC_Enable(3), MP_OK);
  FisheyeViews last(Load);
  EXPECT_EQ(last.FEC_Enable(3), kFisheyeTooManyPlayers);
  // The limit counts players that are on, not objects, so turning one off makes room at once.
  EXPECT_EQ(views_.FEC_Disable(), MP_OK);
  EXPECT_EQ(last.FEC_Enable(3), MP_OK);
}

TEST_F(Fisheye, OpensOnlyViewsThatExist) {
  int port = 0;
  EXPECT_EQ(views_.FEC_GetPort(3, 0x100, nullptr), kFisheyeNullPointer);
  EXPECT_EQ(views_.FEC_GetPort(1, 0x200, &port), kFisheyeNoSuchView);
  EXPECT_EQ(views_.FEC_GetPort(4, 0x100, &port), kFisheyeType);
  EXPECT_EQ(views_.FEC_GetPort(3, 0x500, &port), kFisheyeType);
  EXPECT_EQ(views_.FEC_GetPort(3, 0x100, &port), MP_OK);
  EXPECT_EQ(port, 1);
  // One call for five attempts: the refused ones didn't reach the library.
  EXPECT_EQ(g_library.Take(), Calls{"add0:1"});
  tagFECParam param;
  EXPECT_EQ(views_.FEC_GetParam(port, &param), MP_OK);
  // The type joins the correction 0x100 and the place 3.
  EXPECT_EQ(param.type, 0x103u);
  EXPECT_EQ(param.x, 0.5f);
  EXPECT_EQ(param.zoom, 0.005f);
  EXPECT_EQ(views_.FEC_SetParam(port, &param), MP_OK) << "what it gives, it takes";
  // All open views share one place, so a view for place 2 is refused while one for place 3 is
  // open.
  EXPECT_EQ(views_.FEC_GetPort(2, 0x100, &port), kFisheyeOtherPlace);
  // Port 1 is open already, so these 30 fill the ports up to 31, the last there is.
  for (int i = 2; i < 32; ++i) EXPECT_EQ(views_.FEC_GetPort(3, 0x300, &port), MP_OK);
  EXPECT_EQ(views_.FEC_GetPort(3, 0x300, &port), kFisheyeNoFreeView);
}

TEST_F(Fisheye, ChangesWhatAViewHas) {
  // The ports are 1 and 2 in this order. Handle 0 draws the movable view and handle 2 the round
  // one.
  const int movable = Open(3, 0x100), round = Open(3, 0x200);
  struct Case {
    int port;
    tagFECParam param;
    uint32_t result;
    Calls calls;
  };
  const auto with = [](uint32_t update) {
    tagFECParam param = {};
    param.update = update;
    return param;
  };
  tagFECParam far_zoom = with(FEC_UPDATE_ZOOM), circle = with(FEC_UPDATE_CIRCLE);
  far_zoom.zoom = 1.5f;
  // Top and bottom stay 0, so the circle has a width but no height and is refused.
  circle.right = 1;
  const Case cases[] = {
      {movable, with(FEC_UPDATE_PTZ), MP_OK, {"move0:1", "draw0:1"}},
      {movable, with(FEC_UPDATE_PTZ | FEC_UPDATE_ZOOM), MP_OK, {"aim0:1", "draw0:1"}},
      {movable, far_zoom, kFisheyeZoom, {}},
      {movable, with(FEC_UPDATE_WIDE_SCAN), kFisheyeNotForThisView, {}},
      {movable, with(FEC_UPDATE_COLOUR), MP_OK, {"colour1:1", "colour2:1", "colour3:1", "draw0:1"}},
      {round, with(FEC_UPDATE_PTZ), kFisheyeNotForThisView, {}},
      {round, with(FEC_UPDATE_WIDE_SCAN), MP_OK, {"turn2:2", "draw2:2"}},
      {round, circle, kFisheyeCircle, {}},
      {3, with(0), kFisheyeNotOpen, {}},
      {32, with(0), kFisheyeViewNumber, {}},
  };
  // A change that is accepted is drawn at once, and a refused one makes no call at all. Position
  // and zoom together go out as one "aim" rather than "move" and "zoom". A colour goes to handles
  // 1 to 3, where the outline of the view is drawn, and then its own handle 0 draws.
  for (const Case& c : cases) {
    EXPECT_EQ(views_.FEC_SetParam(c.port, &c.param), c.result) << c.port << " " << c.param.update;
    EXPECT_EQ(g_library.Take(), c.calls) << c.port << " " << c.param.update;
  }
}

TEST_F(Fisheye, DrawsEveryViewAndOutlinesTheMovableOnes) {
  Open(3, 0x100);
  Open(3, 0x300);
  Open(3, 0);
  // A picture of 2 by 2 takes 4 bytes of luma and 1 for each chroma plane.
  const uint8_t picture[6] = {};
  views_.Show(picture, 2, 2);
  // All four handles get the picture first. Each view is then drawn, and behind a view that isn't
  // movable comes the outline of port 1 on the same handle.
  EXPECT_EQ(g_library.Take(), (Calls{"picture0:0", "picture1:0", "picture2:0", "picture3:0", "draw0:1", "draw1:2",
                                     "outline1:1", "draw3:3", "outline3:1"}));
  EXPECT_EQ(views_.FEC_SetPTZOutLineShowMode(1), MP_OK);
  views_.Show(picture, 2, 2);
  EXPECT_EQ(std::ranges::count(g_library.Take(), "move3:1"), 1);
  EXPECT_EQ(views_.FEC_DelPort(1), MP_OK);
  // The port goes from all four handles, as its outline was on the others.
  EXPECT_EQ(g_library.Take(), (Calls{"delete0:1", "delete1:1", "delete2:1", "delete3:1"}));
}

// A callback may wait for another thread of the application, which may be using the very views.
TEST_F(Fisheye, ACallbackHoldsUpNobody) {
  const int port = Open(3, 0x100);
  struct Application {
    FisheyeViews& views;
    int answers = 0;
  } application{views_};
  const auto draw = [](void* user, uint32_t sub_port, uint32_t, void*, uint32_t width, uint32_t) {
    auto& self = *static_cast<Application*>(user);
    EXPECT_TRUE(InCallback());
    EXPECT_EQ(width, 64u);
    // Show waits here until the thread is done. If it held a lock of the views while drawing, the
    // thread would wait for that lock and neither would go on. It has to be another thread, since
    // a recursive lock would let the drawing one in. The counter needs no lock, because the two
    // threads don't run at once.
    std::thread([&] {
      tagFECParam param;
      const int number = static_cast<int>(sub_port);
      self.answers += self.views.IsOn();
      self.answers += self.views.FEC_GetParam(number, &param) == MP_OK;
      self.answers += self.views.ProcessFishEyeInfo({0, 1, 0, 1, 64, 48}) == MP_OK;
      self.answers += self.views.FEC_DelPort(number) == MP_OK;
      // Turning off succeeds at once, but the handles live on until the drawing ends; after Show
      // there are 0.
      self.answers += self.views.FEC_Disable() == MP_OK;
      EXPECT_EQ(g_library.alive, 4) << "the handles are in use";
    }).join();
  };
  ASSERT_EQ(views_.FEC_SetCallBack(port, draw, &application), MP_OK);
  const uint8_t picture[6] = {};
  views_.Show(picture, 2, 2);
  EXPECT_EQ(application.answers, 5);
  EXPECT_EQ(g_library.alive, 0);
}

TEST_F(Fisheye, Scans) {
  const int wall = Open(1, 0x100);
  tagFECParam param = {};
  param.update = FEC_UPDATE_PTZ;
  param.x = 0.7f;
  param.y = 0.4f;
  ASSERT_EQ(views_.FEC_SetParam(wall, &param), MP_OK);
  // On a wall the view goes to and fro. From 0.9 a step would reach 1.1, past the edge, so it
  // turns round; from 0.1 it would reach -0.1 and turns again.
  for (const float expected : {0.9f, 0.7f, 0.5f, 0.3f, 0.1f, 0.3f}) {
    float x = 0, y = 0;
    EXPECT_EQ(views_.FEC_Scan(wall, 0.2f, &x, &y), MP_OK);
    EXPECT_NEAR(x, expected, 1e-5);
    EXPECT_EQ(y, 0.4f);
  }
  // Without this the ceiling view couldn't be opened, as its place is another one.
  views_.FEC_DelPort(wall);

  const int ceiling = Open(3, 0x100);
  float x = 0, y = 0;
  EXPECT_EQ(views_.FEC_Scan(ceiling, 0.2f, &x, &y), kFisheyeNullPointer) << "the centre stays the centre";
  param.x = 0.8f;
  param.y = 0.5f;
  ASSERT_EQ(views_.FEC_SetParam(ceiling, &param), MP_OK);
  // On a ceiling the step is an angle around the centre. From (0.8, 0.5) the offset (0.3, 0)
  // becomes (0, 0.3) after a quarter turn, which gives (0.5, 0.8).
  EXPECT_EQ(views_.FEC_Scan(ceiling, 3.14159265f / 2, &x, &y), MP_OK);
  EXPECT_NEAR(x, 0.5, 1e-5);
  EXPECT_NEAR(y, 0.8, 1e-5);
}

TEST_F(Fisheye, FollowsTheCircleOfTheStreamUntilOneIsChosen) {
  const int halves = Open(3, 0x300);
  EXPECT_EQ(views_.ProcessFishEyeInfo({0.5f, 0.5f, 0, 1, 1920, 1080}), kFisheyeCircle);
  EXPECT_EQ(views_.ProcessFishEyeInfo({0.1f, 0.9f, -0.2f, 0.8f, 1920, 1080}), MP_OK);
  // The box reaches above the picture, so it becomes a true circle that fits, around the same
  // centre. That is at 960, 324 pixels, so the radius can be 324: 636 / 1920 = 0.33125 on the left
  // and 648 / 1080 = 0.6 at the bottom.
  EXPECT_NEAR(g_library.circle.left, 0.33125, 1e-5);
  EXPECT_NEAR(g_library.circle.right, 0.66875, 1e-5);
  EXPECT_NEAR(g_library.circle.top, 0, 1e-5);
  EXPECT_NEAR(g_library.circle.bottom, 0.6, 1e-5);

  tagFECParam param = {};
  param.update = FEC_UPDATE_CIRCLE;
  param.right = param.bottom = 1;
  ASSERT_EQ(views_.FEC_SetParam(halves, &param), MP_OK);
  // Still answered with MP_OK, but the chosen circle stays until Reset.
  EXPECT_EQ(views_.ProcessFishEyeInfo({0.2f, 0.8f, 0.2f, 0.8f, 1920, 1080}), MP_OK);
  EXPECT_EQ(g_library.circle.right, 1);
  views_.Reset();
  EXPECT_EQ(views_.ProcessFishEyeInfo({0.2f, 0.8f, 0.2f, 0.8f, 1920, 1080}), MP_OK);
  // This box lies within the picture and is passed on as it is.
  EXPECT_EQ(g_library.circle.right, 0.8f);
}

}  // namespace
