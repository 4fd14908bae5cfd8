/*
 * Holds the kernels that MP4DEC_x86_simd_switch picks for this CPU against their portable forms on
 * random input, and then against values worked out by hand. The hand-made cases fix what a
 * comparison of two forms can't: that the shared result is the wanted one.
 */
#include <gtest/gtest.h>

#include "codecs/mpeg4/mpeg4.h"
#include "tests/mpeg4/kernel_cases.h"

namespace mpeg4_check {
namespace {

TEST(Kernels, EqualTheirPortableForms) {
  // The text returned is empty when nothing differed, and otherwise ends up in the failure
  // message.
  EXPECT_EQ(difference(prediction_cases(), MP4DEC_x86_simd_switch, 60), "");
  EXPECT_EQ(difference(other_cases(), MP4DEC_x86_simd_switch, 1000), "");
}

// No other decoder saturates here, and none has the filters below; the values are worked out by hand.
TEST(Kernels, DequantisationSaturates) {
  const MP4DEC_KERNELS table = MP4DEC_x86_simd_switch();
  std::array<uint16_t, 64> matrix;
  matrix.fill(255);
  const uint32_t scalers[2] = {8, 8};
  for (const MP4DEC_DEQUANT_INTRA dequantise : {table.dequant_h263_intra_MB, table.dequant_mpeg_intra_MB}) {
    // The first value is the DC: 300 * 8 = 2400 is held at 2047. In the H.263 form 33 becomes 2 *
    // 31 * 33 + 31 = 2077, just over the limit, and -33 falls below -2048. The last two give
    // products that don't fit 16 bits and would change sign if they wrapped.
    int16_t blocks[6 * 64] = {300, 33, -33, 0, 2047, -2048};
    dequantise(blocks, 31, scalers, matrix.data());
    EXPECT_EQ(std::vector(blocks, blocks + 6), (std::vector<int16_t>{2047, 2047, -2048, 0, 2047, -2048}));
  }
}

TEST(Kernels, DeblockingChoosesItsMode) {
  using Line = std::array<uint8_t, 10>;
  // The edge lies between the fifth and the sixth sample. The flat step of 16 is smoothed at
  // quantiser 9 but not at 8, since it has to be less than twice the quantiser: 16 < 18, but not
  // 16 < 16.
  const struct {
    const char* what;
    int quant, dering;
    Line before, after;  // none after: unchanged
  } cases[] = {
      {"flat", 9, 0, {0, 0, 0, 0, 0, 16, 16, 16, 16, 16}, {0, 1, 2, 4, 6, 10, 12, 14, 15, 16}},
      {"flat but too high a step", 8, 1, {0, 0, 0, 0, 0, 16, 16, 16, 16, 16}, {}},
      {"flat beside an edge", 9, 0, {9, 0, 0, 0, 0, 16, 16, 16, 16, 25}, {9, 1, 2, 4, 6, 10, 12, 14, 15, 25}},
      {"edge", 31, 0, {0, 4, 8, 12, 16, 36, 40, 44, 48, 52}, {0, 4, 8, 12, 19, 33, 40, 44, 48, 52}},
      {"true edge", 20, 0, {0, 4, 8, 12, 16, 36, 40, 44, 48, 52}, {}},
      {"ringing", 6, 1, {0, 8, 0, 8, 0, 8, 0, 8, 0, 8}, {0, 4, 4, 4, 4, 4, 4, 4, 4, 8}},
      {"ringing up to a step", 6, 1, {0, 8, 0, 6, 2, 50, 58, 50, 58, 50}, {0, 4, 3, 3, 2, 50, 58, 50, 58, 50}},
  };
  const MP4DEC_KERNELS table = MP4DEC_x86_simd_switch();
  for (const auto& [what, quant, dering, before, after] : cases) {
    std::array<Line, 8> rows;
    rows.fill(before);
    table.deblock8x8_v(reinterpret_cast<uint8_t*>(rows.data()) + 5, 10, quant, dering);
    // All eight rows start out alike, so the last one shows that the kernel went the whole way. A
    // line of zeros stands for no change.
    EXPECT_EQ(rows[7], after == Line{} ? before : after) << what;
  }
}

TEST(Kernels, TheDeinterlacerFiltersTheInnerRowsOfOneField) {
  using Column = std::array<uint8_t, 8>;
  // One sample wide, with the even rows as one field and the odd rows as the other. Parity 0
  // alters row 3, and 7 alters rows 2 and 4; the two rows at either end stay in both cases.
  const Column woven = {250, 0, 16, 32, 255, 255, 160, 240};
  for (const auto& [parity, expected] :
       {std::pair{0, Column{250, 0, 16, 75, 255, 255, 160, 240}}, {7, Column{250, 0, 0, 32, 247, 255, 160, 240}}}) {
    Column column = {};
    MP4DEC_Deinterlace(&woven[0], &woven[1], column.data(), 1, 8, 2, 1, parity);
    EXPECT_EQ(column, expected);
  }
}

}  // namespace
}  // namespace mpeg4_check
