// Codes of levels, bit by bit, where they are long or odd.
#include <gtest/gtest.h>

#include <map>

#include "codecs/h264_private/h264_decoder.h"
#include "tests/h264_private/Bits.h"
#include "tests/h264_private/Decoder.h"

namespace {

using Levels = std::map<int, int>;  // by their place in the macroblock's buffer

struct Case {
  H264MbType type;
  int cbp;
  uint32_t flags;
  std::string bits;
  Levels levels;
  uint16_t mask;
};

void Check(const Case& c, bool cavlc) {
  SCOPED_TRACE(c.bits);
  const Decoder decoder(16, 16, false);
  H264DEC_INSTANCE& d = *static_cast<H264DEC_INSTANCE*>(decoder.Handle());
  H264DEC_MB mb = {c.type, 0};
  const ByteString bytes = BytesOf(c.bits);
  d.mb = &mb;
  d.cbp = c.cbp;
  d.flags = c.flags;
  d.qp = 23;
  d.bits = zelvo::BitReader(bytes);
  if (cavlc) {
    H264_reset_nz_coeff(d);
    EXPECT_TRUE(H264_JM90_readCoeffsFromNAL(d));
  } else {
    H264_JM20_read_residual(d);
  }
  Levels found;
  for (int i = 0; i < 384; ++i) {
    if (d.coef[i] != 0) found[i] = d.coef[i];
  }
  EXPECT_EQ(found, c.levels);
  EXPECT_EQ(mb.mask, c.mask);
  EXPECT_EQ(d.bits.Position(), c.bits.size() - std::ranges::count(c.bits, ' '));
}

TEST(Levels, OfRunLevelCodes) {
  constexpr H264MbType kInter = kH264MbInter, kIntra = kH264MbIntra4x4;
  const std::string end4 = " 1111", end8 = end4 + end4;
  Levels sixteen;
  for (int i = 0; i < 16; ++i) sixteen[i] = 1;
  const Case cases[] = {
      {kInter, 1, 0, "010 011 00100" + end4, {{0, 1}, {4, -1}, {2, 1}}, 1},
      {kInter, 1, 0, "00000100000 00000100011" + end4, {{0, 5}, {1, -3}}, 1},
      // The code behind the sixteenth level ends the block, whatever it says.
      {kInter, 1, 0, Times(16, "010") + "00100 111", sixteen, 1},
      // A level whose low 16 bits are 0 is no end.
      {kInter, 1, 0, Ue(((65536 - 4) << 5) - 1) + "010" + end4, {{0, 32767}, {4, 1}}, 1},
      {kIntra, 1, 0, "00000100000 00000110000 0000001000000" + end8, {{0, 10}, {4, 11}, {8, 12}}, 1},
      // Places 7 and 8: the first scan runs on into the second one's places, but wraps in an 8x8 block.
      {kIntra, 1, 0, "00000101110 010" + end8, {{14, 1}, {1, 1}}, 1},
      {kIntra, 1, kH264FlagTransform8x8, "00000101110 010" + end8, {{53, 1}, {0, 1}}, 0},
      {kInter, 1, kH264FlagTransform8x8, end4, {}, 0x33},
      {kInter, 16, 0, "011 0001000 010 010 011  1", {{256, -1}, {272, 3}, {288, 1}, {304, 1}}, 0},
      // An AC run past the end reaches the DC level.
      {kInter, 32, 0, "010 1 1  00000111110" + end8, {{256, 1}}, 0},
      {kInter, 32, 0, "010 1 1  00000111111" + end8, {{256, -1}}, 0},
  };
  for (const Case& c : cases) Check(c, false);
}

TEST(Levels, OfCavlcWhereZerosGoOn) {
  const Case cases[] = {
      // Sixteen zeros are the prefix 15.
      {kH264MbInter, 1, 0, "000101 0000000000000000 000000000010 1  111", {{0, 18}}, 1},
      // Eleven zeros are the run 14.
      {kH264MbInter, 1, 0, "001 00 000000 00000000000  11 11 1", {{15, 1}, {0, 1}}, 1},
  };
  for (const Case& c : cases) Check(c, true);
}

// One level, and zeros where the longest code of those in front of it has its 1.
TEST(Levels, BehindNineZerosThereIsNoCode) {
  const Decoder decoder(16, 16, false);
  H264DEC_INSTANCE& d = *static_cast<H264DEC_INSTANCE*>(decoder.Handle());
  H264DEC_MB mb = {kH264MbInter, 0};
  d.mb = &mb;
  d.cbp = 1;
  for (const auto& [zeros, is_code] : {std::pair{8, true}, {9, false}, {12, false}}) {
    const ByteString bytes = BytesOf("01 0" + Times(zeros, "0") + "1 111 1111111");
    d.bits = zelvo::BitReader(bytes);
    H264_reset_nz_coeff(d);
    EXPECT_EQ(H264_JM90_readCoeffsFromNAL(d), is_code) << zeros;
  }
}

}  // namespace
