#include "src/WorkModule/Renderer/ImageEnhancer.h"

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

namespace {

// A library that turns light to dark, and knows only the values that it was given.
struct Library {
  // Goes up in Load and down when the last shared pointer of that load goes, so 0 means that the
  // library was given back.
  int users = 0;
  std::map<uint32_t, int32_t> values;
  std::vector<std::string> calls;
  std::string refuses;

  // 0 is success here. A test puts the name of one step into refuses to make just that step fail.
  int Answer(const char* name) {
    calls.push_back(name);
    return refuses == name ? 1 : 0;
  }
} g_library;

// The entries go by position: memory sizes, create, read values, write values, process. Lambdas
// without captures turn into plain function pointers, which is why all state is in g_library.
const VIE_FUNCTIONS kFunctions = {
    [](const MP_VIE_CREATE_PARAM* param, MP_VIE_MEMORY* memory) {
      for (int i : {0, 1}) memory[i] = {size_t{param->width} * 2, 64, nullptr};
      return g_library.Answer("size");
    },
    [](const MP_VIE_CREATE_PARAM*, const MP_VIE_MEMORY* memory, void** instance) {
      *instance = memory[0].data;
      return g_library.Answer("create");
    },
    [](void*, uint32_t, void* list, uint32_t) {
      auto& values = *static_cast<_IPG_KEY_PARAM_LIST_*>(list);
      // A key that was never written reads as 0, since the map adds it on first use.
      for (uint32_t i = 0; i < values.count; ++i) values.param[i].value = g_library.values[values.param[i].key];
      return 0;
    },
    [](void*, uint32_t, const void* list, uint32_t) {
      const auto& values = *static_cast<const _IPG_KEY_PARAM_LIST_*>(list);
      for (uint32_t i = 0; i < values.count; ++i) g_library.values[values.param[i].key] = values.param[i].value;
      return 0;
    },
    [](void*, uint32_t, const MP_VIE_PICTURE* from, uint32_t, const MP_VIE_PICTURE* to, uint32_t) {
      for (int i = 0; i < 3; ++i) {
        // The two chroma planes have half the rows of the luma plane. The output is written with
        // the pitch of the input, so both pictures must be laid out alike.
        const uint32_t size = from->pitch[i] * from->height / (i ? 2 : 1);
        for (uint32_t k = 0; k < size; ++k) to->plane[i][k] = static_cast<uint8_t>(255 - from->plane[i][k]);
      }
      // The output has been written by now even if the answer is a refusal.
      // GivesUpWhenTheLibraryRefuses depends on this.
      return g_library.Answer("process");
    },
};

std::shared_ptr<const VIE_FUNCTIONS> Load() {
  ++g_library.users;
  return {&kFunctions, [](const VIE_FUNCTIONS*) { --g_library.users; }};
}

constexpr uint32_t kWidth = 96;
constexpr uint32_t kHeight = 64;

class Enhancer : public testing::Test {
 protected:
  // Each test begins with an empty library, as values and refusals would otherwise stay from the
  // test before.
  Enhancer() { g_library = {}; }
  uint32_t Process() {
    return enhancer.Process(picture.data(), static_cast<uint32_t>(picture.size()), kWidth, kHeight);
  }

  ImageEnhancer enhancer{Load};
  // Luma takes 96 * 64 = 6,144 bytes and each chroma plane a quarter of that, 9,216 in all.
  std::vector<uint8_t> picture = std::vector<uint8_t>(kWidth * kHeight * 3 / 2, 10);
};

TEST_F(Enhancer, ChangesPicturesWhileAnyModuleIsOn) {
  EXPECT_EQ(Process(), MP_E_ORDER);
  EXPECT_EQ(enhancer.VIE_SetModuConfig(0x100, 1), MP_E_PARAMETER);
  ASSERT_EQ(enhancer.VIE_SetModuConfig(0x03, 1), MP_OK);
  EXPECT_EQ(enhancer.Process(picture.data(), kWidth * kHeight, kWidth, kHeight), MP_E_PARAMETER) << "luma alone";
  ASSERT_EQ(Process(), MP_OK);
  EXPECT_EQ(picture, std::vector<uint8_t>(picture.size(), 245));
  // Clears one bit of 0x03. The other module stays on, so the library must be kept until that one
  // is cleared too.
  EXPECT_EQ(enhancer.VIE_SetModuConfig(0x01, 0), MP_OK);
  int modules = 0;
  EXPECT_EQ(enhancer.VIE_GetModuConfig(&modules), MP_OK);
  EXPECT_EQ(modules, 0x02);
  EXPECT_EQ(enhancer.VIE_SetModuConfig(0x02, 0), MP_OK);
  EXPECT_EQ(g_library.users, 0);
  EXPECT_EQ(Process(), MP_E_ORDER);
}

TEST_F(Enhancer, ChangesOnlyItsRegion) {
  enhancer.VIE_SetModuConfig(0x01, 1);
  struct Case {
    _MP_RECT_ rect;
    uint32_t result;
  };
  // The last row is 32 by 48 and is accepted; the third reaches to 112 in a picture 96 wide. All
  // rows go to the same enhancer, so the accepted region must come last to be the one that Process
  // uses.
  for (const Case& row : {Case{{0, 0, 40, 40}, MP_E_PARAMETER}, Case{{0, 0, 30, 64}, MP_E_PARAMETER},
                          Case{{0, 0, 112, 64}, MP_E_PARAMETER}, Case{{3, 3, 35, 51}, MP_OK}}) {
    _MP_RECT_ rect = row.rect;
    EXPECT_EQ(enhancer.VIE_SetRegion(0, &rect, kWidth, kHeight), row.result) << row.rect.right;
  }
  ASSERT_EQ(Process(), MP_OK);
  const auto expect = [&](size_t offset, int width, int height, int scale) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        // The odd edges 3, 3, 35, 51 move down to 2, 2, 34, 50, so that they fall on whole chroma
        // samples. With scale 2 the region is 1 to 17 across and 1 to 25 down, the ends not
        // included.
        const bool inside = x >= 2 / scale && x < 34 / scale && y >= 2 / scale && y < 50 / scale;
        ASSERT_EQ(picture[offset + static_cast<size_t>(y * width + x)], inside ? 245 : 10) << x << ' ' << y;
      }
    }
  };
  expect(0, kWidth, kHeight, 1);
  expect(kWidth * kHeight, kWidth / 2, kHeight / 2, 2);
  // The second chroma plane starts at 6,144 * 5 / 4 = 7,680, behind luma and the first chroma
  // plane.
  expect(kWidth * kHeight * 5 / 4, kWidth / 2, kHeight / 2, 2);
}

TEST_F(Enhancer, KeepsValuesForTheNextPictureAndChecksThem) {
  _ZELVO_VIE_DYNPARAM_ param = {};
  EXPECT_EQ(enhancer.VIE_SetParaConfig(&param), MP_E_ORDER);
  enhancer.VIE_SetModuConfig(0x12, 1);
  ASSERT_EQ(enhancer.VIE_GetParaConfig(&param), MP_OK);
  EXPECT_EQ(param.modules, 0x12u);
  EXPECT_EQ(param.value[3], 25);
  EXPECT_EQ(param.value[12], 2);
  struct Case {
    int place;
    int32_t value;
    uint32_t result;
  };
  // Place 3 takes 100 but not 101, and place 12 takes 1 to 15 at most, as 0 and 16 are refused.
  // Accepted values are carried on in param, so a later row doesn't undo an earlier one.
  for (const Case& row : {Case{3, 101, MP_E_PARAMETER}, Case{3, 100, MP_OK}, Case{12, 0, MP_E_PARAMETER},
                          Case{12, 16, MP_E_PARAMETER}, Case{12, 15, MP_OK}}) {
    _ZELVO_VIE_DYNPARAM_ changed = param;
    changed.value[row.place] = row.value;
    EXPECT_EQ(enhancer.VIE_SetParaConfig(&changed), row.result) << row.place << ' ' << row.value;
    if (row.result == MP_OK) param = changed;
  }
  // The first picture makes the instance, and the values kept until then reach the library: place
  // 3 under key 257 and place 12 under key 1282.
  ASSERT_EQ(Process(), MP_OK);
  EXPECT_EQ(g_library.values[257], 100);
  EXPECT_EQ(g_library.values[1282], 15);

  // With an instance, values go to it and come from it.
  param.value[3] = 50;
  EXPECT_EQ(enhancer.VIE_SetParaConfig(&param), MP_OK);
  EXPECT_EQ(g_library.values[257], 50);
  g_library.values[257] = 51;
  EXPECT_EQ(enhancer.VIE_GetParaConfig(&param), MP_OK);
  EXPECT_EQ(param.value[3], 51);
  // Another size starts again with the usual values.
  picture.resize(kWidth * kHeight * 3);
  EXPECT_EQ(enhancer.Process(picture.data(), static_cast<uint32_t>(picture.size()), kWidth, kHeight * 2), MP_OK);
  EXPECT_EQ(g_library.values[257], 25);
}

TEST_F(Enhancer, GivesUpWhenTheLibraryRefuses) {
  ImageEnhancer none([]() -> std::shared_ptr<const VIE_FUNCTIONS> { return nullptr; });
  EXPECT_EQ(none.VIE_SetModuConfig(0x01, 1), MP_E_NOT_SUPPORTED);
  enhancer.VIE_SetModuConfig(0x01, 1);
  g_library.refuses = "process";
  EXPECT_EQ(Process(), MP_E_NOT_SUPPORTED);
  // The library had already written its output, so the old samples show that a failed result isn't
  // copied into the picture.
  EXPECT_EQ(picture, std::vector<uint8_t>(picture.size(), 10));
  g_library.refuses = "create";
  // A new height forces a new instance, and with it the create step. The answer isn't MP_E_ORDER,
  // so the refused picture before had left the module on; a refused create turns it off, as the
  // next call shows.
  EXPECT_EQ(enhancer.Process(picture.data(), static_cast<uint32_t>(picture.size()), kWidth, kHeight - 2),
            MP_E_NOT_SUPPORTED);
  EXPECT_EQ(Process(), MP_E_ORDER) << "it is off";
}

}  // namespace
