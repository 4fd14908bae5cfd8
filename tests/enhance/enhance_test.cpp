/*
 * Runs the picture enhancement modules of the MP_VIE interface one at a time on a made-up picture
 * and checks that each moves one measured property in the expected direction. The fixture asks the
 * library how much memory it needs, provides the blocks and creates an instance in them; a setting
 * then goes in before a picture is processed. Source and result start out equal, so a change
 * between them comes from the module. A second test checks that settings and sizes out of range
 * are refused.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <vector>

#include "enhance/Enhalo.h"

namespace {

constexpr uint32_t kWidth = 64, kHeight = 48;
constexpr uint32_t kLuma = kWidth * kHeight;

// A dull picture: a step between two grey fields, a little noise, and one wrong pixel.
struct Pictures {
  std::vector<uint8_t> bytes = std::vector<uint8_t>(kLuma * 3 / 2, 120);
  MP_VIE_PICTURE view = {2, kWidth, kHeight, {kWidth, kWidth / 2, kWidth / 2}, {}, {}};

  // The planes point into bytes, so a copied object would still show the pixels of the first;
  // build each picture anew instead. Luma takes 64 * 48 = 3072 bytes, and the two chroma planes of
  // 768 bytes begin at 3072 and 3840.
  Pictures() {
    view.plane[0] = bytes.data();
    view.plane[1] = view.plane[0] + kLuma;
    view.plane[2] = view.plane[1] + kLuma / 4;
    for (uint32_t i = 0; i < kLuma; ++i) {
      bytes[i] = static_cast<uint8_t>((i % kWidth < kWidth / 2 ? 80 : 160) + (i * 7 + i / kWidth) % 3);
    }
    bytes[kSpeck] = 255;
  }
  static constexpr uint32_t kSpeck = 10 * kWidth + 10;

  double Mean(uint32_t from, uint32_t count) const {
    return std::accumulate(bytes.begin() + from, bytes.begin() + from + count, 0.0) / count;
  }
  double Luma() const { return Mean(0, kLuma); }
  double Red() const { return Mean(kLuma, kLuma / 4); }
  double Blue() const { return Mean(kLuma * 5 / 4, kLuma / 4); }
  // Between the two fields, away from their border.
  double Step() const { return Mean(30 * kWidth + 40, 20) - Mean(30 * kWidth + 4, 20); }
  double BorderStep() const { return bytes[30 * kWidth + 32] - bytes[30 * kWidth + 31]; }
  // Twenty differences between neighbours in the left field. The noise runs 0, 1, 2 along this
  // row, so the untouched sum is 13 * 1 + 7 * 2 = 27.
  double Noise() const {
    double sum = 0;
    for (uint32_t x = 4; x < 24; ++x) sum += std::abs(bytes[30 * kWidth + x] - bytes[30 * kWidth + x + 1]);
    return sum;
  }
  double Speck() const { return bytes[kSpeck]; }
};

class Enhance : public testing::Test {
 protected:
  void SetUp() override {
    const MP_VIE_CREATE_PARAM size = {kWidth, kHeight, 255};
    MP_VIE_MEMORY memory[2];
    ASSERT_EQ(MP_VIE_GetMemSize(&size, memory), 0);
    for (int i = 0; i < 2; ++i) {
      blocks_[i].resize(memory[i].size);
      memory[i].data = blocks_[i].data();
    }
    ASSERT_EQ(MP_VIE_Create(&size, memory, &instance_), 0);
  }

  int Set(uint32_t key, int value) {
    _IPG_KEY_PARAM_LIST_ list = {};
    list.count = 1;
    list.param[0] = {key, value};
    return MP_VIE_SetConfig(instance_, 2, &list, sizeof list);
  }

  void* instance_ = nullptr;
  std::vector<uint8_t> blocks_[2];
};

TEST_F(Enhance, EveryModuleDoesWhatItsLineSays) {
  struct Case {
    uint32_t module, key;
    int value;
    double (Pictures::*measure)() const;
    int direction;
  };
  const Case cases[] = {
      {0x01, 1, 40, &Pictures::Luma, 1},          {0x01, 2, 128, &Pictures::Step, 1},
      {0x01, 3, -256, &Pictures::Red, 1},         {0x02, 257, 100, &Pictures::Step, 1},
      {0x04, 513, 170, &Pictures::Step, 1},       {0x04, 514, 200, &Pictures::Luma, 1},
      {0x08, 769, 200, &Pictures::BorderStep, 1}, {0x10, 1281, 255, &Pictures::Noise, -1},
      {0x20, 1025, 100, &Pictures::Luma, -1},     {0x40, 0, 0, &Pictures::Speck, -1},
      {0x80, 1537, 100, &Pictures::Blue, 1},      {0x80, 1538, 100, &Pictures::Red, 1},
  };
  for (const Case& c : cases) {
    // gtest has called this once before the test; here it creates another instance in the same
    // blocks, so each case sets its key on a new one.
    SetUp();
    if (c.key) {
      ASSERT_EQ(Set(c.key, c.value), 0) << c.key;
    }
    const Pictures source;
    const Pictures result;
    ASSERT_EQ(MP_VIE_Process(instance_, c.module, &source.view, sizeof source.view, &result.view, sizeof result.view),
              0);
    const double change = (result.*c.measure)() - (source.*c.measure)();
    // A wanted fall has direction -1, which turns a change of -20 into 20, so one comparison
    // serves both directions.
    EXPECT_GT(change * c.direction, 3) << "module " << c.module << " key " << c.key;
  }
}

TEST_F(Enhance, RefusesWhatItCannotDo) {
  EXPECT_NE(Set(257, 101), 0);
  EXPECT_NE(Set(1282, 0), 0);
  EXPECT_NE(Set(5, 0), 0);
  Pictures large;
  // Two columns more than the instance was created for.
  large.view.width = kWidth + 2;
  EXPECT_NE(MP_VIE_Process(instance_, 1, &large.view, sizeof large.view, &large.view, sizeof large.view), 0);
}

}  // namespace
