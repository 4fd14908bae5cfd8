// What no encoder writes, by hand, in a picture of one column and four rows of macroblocks.
#include <gtest/gtest.h>

#include "tests/mpeg4/mpeg4_player.h"

namespace mpeg4_test {
namespace {

// A layer header as printed bits; the defaults describe one that is taken. Width and height have
// 13 bits, here 16 and 64. The clock has 16 ticks a second, which is why the times in the VOP
// headers below are 4 bits long.
struct Layer {
  std::string shape = "00";
  std::string width = "0000000010000";
  std::string sprite = "00";
  std::string depth = "0";
  // complexity_estimation_disable, resync_marker_disable, data_partitioned, newpred, reduced resolution, scalability
  std::string tools = "1 0 0 0 0 0";

  Bytes Write() const {
    return Unit(0x20, "0 00000001 1 0010 001 0001 0" + shape + "1 0000000000010000 1 0 1" + width +
                          "1 0000001000000 1 0 1" + sprite + depth + "0 0" + tools);
  }
};

// At times 0, 2 and 1, with quantiser 4 and f_codes 1.
const std::string kI = "00 0 1 0000 1 1 000 00100", kP = "01 0 1 0010 1 1 0 000 00100 001",
                  kB = "10 0 1 0001 1 1 000 00100 001 001";
// Each adds 3 to the samples of the one above.
const std::string kBrighter = "1 0 0011 1011 011 011 011 11 11";
// The first samples of the four macroblocks come out as 131, 134, 137 and 140, counted up from a
// middle grey of 128.
const std::string kKey = kI + kBrighter + kBrighter + kBrighter + kBrighter;
// Of a P-VOP: no motion, and the coefficients of one chroma block follow.
const std::string kResidual = "0 0011 11 1 1";

std::string Packet(const std::string& number, const std::string& extension = "0") {
  // Stuffing up to the byte, sixteen zeros and a one as the marker, the number of the next
  // macroblock, and the quantiser. Two bits are enough for the number because the picture has four
  // macroblocks.
  return "| 0000000000000000 1" + number + "00100" + extension;
}

class Syntax : public testing::Test {
 protected:
  // The call reports damage for want of a VOP but keeps the layer, so the tests can send bare VOPs
  // afterwards.
  void SetUp() override { ASSERT_EQ(decoder.Decode(Layer().Write()), kCodecDamagedData) << "it has no VOP"; }
  uint32_t Decode(const std::string& vop) { return decoder.Decode(Unit(0xB6, vop)); }
  // The first sample of each macroblock.
  Bytes Corners() const {
    // The picture is 16 samples wide, so a macroblock takes 16 * 16 = 256 bytes of luma.
    return {decoder.picture[0], decoder.picture[256], decoder.picture[512], decoder.picture[768]};
  }

  Decoder decoder{16, 64};
};

TEST_F(Syntax, ALayerWithOtherToolsIsRefusedAndSoAreItsVops) {
  const Layer refused[] = {
      {.shape = "01"},          {.width = "0000000010001"}, {.sprite = "01"},         {.sprite = "10"},
      {.depth = "1 0101 1010"}, {.tools = "0 0 0 0 0 0"},   {.tools = "1 0 1 0 0 0"}, {.tools = "1 0 0 1 0 0"},
      {.tools = "1 0 0 0 1 0"}, {.tools = "1 0 0 0 0 1"},
  };
  for (const Layer& layer : refused) {
    SCOPED_TRACE(&layer - refused);
    EXPECT_EQ(decoder.Decode(layer.Write()), kCodecUnsupported);
    // A refused layer also puts the earlier one out of force: the same VOP was fine before it.
    EXPECT_EQ(Decode(kKey), kCodecDamagedData);
    // A width of 9 still makes one column of macroblocks, so the key VOP fits. With 8 bits a
    // sample this depth is taken, unlike the 10 bits above, and so is sprite 11, unlike 01 and 10.
    decoder.Decode(Layer{.width = "0000000001001", .sprite = "11", .depth = "1 0101 1000"}.Write());
    EXPECT_EQ(Decode(kKey), kCodecOk);
  }
  // A decoder that has seen no layer at all refuses the VOP too.
  EXPECT_EQ(Decoder(16, 64).Decode(Unit(0xB6, kKey)), kCodecDamagedData);
}

TEST_F(Syntax, DamageEndsTheVopAndLeavesNothingBehind) {
  // The extension repeats time and type of the VOP, here 2 and P, and lacks the f_code, which the
  // cases add.
  const std::string extension = "1 0 1 0010 1 01 000", coefficient = "10 0";
  // Each sound VOP is the damaged one without its flaw. As it is taken, the refusal must be due to
  // the flaw and not to the bits around it.
  const struct {
    const char* what;
    std::string damaged, sound;
  } cases[] = {
      {"sprite", "11" + kP.substr(2) + "1111", kP + "1111"},
      {"f_code", "01 0 1 0010 1 1 0 000 00100 000 1111", kP + "1111"},
      {"f_code of a packet", kP + "1" + Packet("01", extension + "000") + "111",
       kP + "1" + Packet("01", extension + "001") + "111"},
      {"packet that goes back", kP + "11" + Packet("01") + "111", kP + "11" + Packet("00") + "11"},
      {"MCBPC", kP + "111 0 000000000 1111111", kP + "111 0 000000001 1"},
      {"CBPY", kP + "111 0 1 000001 1111111", kP + "111 0 1 11 1 1"},
      {"motion code", kP + "111 0 1 11 00000000000 11 1", kP + "111 0 1 11 00000000001 11 1"},
      {"coefficient", kP + "111" + kResidual + coefficient + "000000000 1111 0111 0",
       kP + "111" + kResidual + coefficient + "0111 0"},
      {"escape in an escape", kP + "111" + kResidual + coefficient + "0000011 0 0000011 0 0111 0",
       kP + "111" + kResidual + coefficient + "0000011 0 0111 0"},
      {"DC size", kI + "1 0 0011 00000000000 1" + std::string(200, '1'), kKey},
      {"mb_type", kB + "111 01 00001 11", kB + "111 01 0001 11"},
  };
  ASSERT_EQ(Decode(kKey), kCodecOk);
  const Bytes key = decoder.picture;
  for (const auto& [what, damaged, sound] : cases) {
    SCOPED_TRACE(what);
    EXPECT_EQ(Decode(damaged), kCodecDamagedData);
    // Four skipped macroblocks copy the reference. The key picture shows again, so nothing of the
    // damaged VOP was kept as one.
    EXPECT_EQ(Decode(kP + "1111"), kCodecOk);
    EXPECT_EQ(decoder.picture, key);
    EXPECT_EQ(Decode(kKey), kCodecOk);
    EXPECT_EQ(decoder.picture, key);
    EXPECT_EQ(Decode(sound), kCodecOk);
    // A sound P-VOP may have changed the reference, so the next case gets a fresh one.
    Decode(kKey);
  }
}

TEST_F(Syntax, AVopCutInItsLastMacroblockIsDamaged) {
  // The level of the escape would be read on from the next unit, or from zeros.
  Bytes frame = Unit(0xB6, kP + "111" + kResidual + "0000011 11 1 000000 1 000100000000 1");
  ASSERT_EQ(decoder.Decode(frame), kCodecOk);
  // The VOP has 64 bits and a byte of stuffing. Without the last two bytes 56 bits remain, and the
  // cut falls behind the fifth of the twelve bits of the level.
  frame.resize(frame.size() - 2);
  frame.insert(frame.end(), {0, 0, 1, 0xB2, 0xFF});
  EXPECT_EQ(decoder.Decode(frame), kCodecDamagedData);
}

TEST_F(Syntax, ACoefficientBeyondTheBlockIsDropped) {
  ASSERT_EQ(Decode(kKey), kCodecOk);
  ASSERT_EQ(Decode(kP + kResidual + "0111 0 111"), kCodecOk);
  const Bytes alone = decoder.picture;
  Decode(kKey);
  // The first coefficient takes position 0. The escape then skips 63, which leads to position 64,
  // one past the end of the block. Nothing but the first may remain, as in the VOP above.
  ASSERT_EQ(Decode(kP + kResidual + "10 0 0000011 11 0 111111 1 000001000000 1 111"), kCodecOk);
  EXPECT_EQ(decoder.picture, alone);
}

TEST_F(Syntax, AVopThatIsNotCodedRepeatsThePast) {
  ASSERT_EQ(Decode(kKey), kCodecOk);
  const Bytes key = decoder.picture;
  ASSERT_EQ(Decode(kP + "0 00011 0 0011 1011 011 011 011 11 11 1 0 1 11 01 0 0001 0 1"), kCodecOk);
  const Bytes moved = decoder.picture;
  // A B-VOP that isn't coded shows the earlier of the two references, the key picture, and not the
  // P-VOP decoded last.
  EXPECT_EQ(Decode("10 0 1 0001 1 0"), kCodecOk);
  EXPECT_EQ(decoder.picture, key);
  EXPECT_NE(moved, key);
  // An I- or P-VOP that isn't coded repeats the latest reference and becomes one itself, with all
  // macroblocks skipped. The B-VOP behind it then has no bits for macroblocks and still decodes.
  for (const std::string type : {"00", "01"}) {
    EXPECT_EQ(Decode(type + "0 1 0100 1 0"), kCodecOk);
    EXPECT_EQ(decoder.picture, moved);
    EXPECT_EQ(Decode(kB), kCodecOk) << "all its macroblocks are skipped";
    EXPECT_EQ(decoder.picture, moved);
  }
}

TEST_F(Syntax, LostPacketsShowThePastAndNeverUnwrittenMemory) {
  // The packet goes on at macroblock 3, so 1 and 2 are lost. Prediction starts afresh in a packet,
  // hence 131 again and not 134.
  const std::string lossy = kI + kBrighter + Packet("11") + kBrighter;
  ASSERT_EQ(Decode(lossy), kCodecOk);
  EXPECT_EQ(Corners(), (Bytes{131, 0, 0, 131}));
  ASSERT_EQ(Decode(kKey), kCodecOk);
  ASSERT_EQ(Corners(), (Bytes{131, 134, 137, 140}));
  ASSERT_EQ(Decode(lossy), kCodecOk);
  // Now there is a past: the lost macroblocks keep 134 and 137 from the key picture, where they
  // were 0 without one.
  EXPECT_EQ(Corners(), (Bytes{131, 134, 137, 131}));
  ASSERT_EQ(Decode(kP + "1" + Packet("11") + "1"), kCodecOk);
  EXPECT_EQ(Corners(), (Bytes{131, 134, 137, 131}));
}

TEST_F(Syntax, ReferencesThatNeverCameAreZero) {
  const std::string interpolated = "01 01 11 11";
  // The B-VOP asks for both references and the P-VOP for one, and the decoder has had nothing but
  // a layer. The memory was filled with 0xA5, so zeros can't be there by chance.
  for (const std::string& vop : {kB + interpolated + interpolated + interpolated + interpolated, kP + "1111"}) {
    ASSERT_EQ(Decode(vop), kCodecOk);
    EXPECT_EQ(decoder.picture, Bytes(decoder.picture.size()));
  }
}

TEST_F(Syntax, DirectModeNeedsTimeBetweenTheReferences) {
  ASSERT_EQ(Decode(kKey), kCodecOk);
  // Direct mode divides by the time between the two references. After a single key VOP at time 0
  // there is no such distance.
  EXPECT_EQ(Decode(kB + "1111"), kCodecDamagedData);
}

TEST(Call, EndsWhenItsVopsCostFarMoreThanTheirBits) {
  const auto decode = [](int not_coded) {
    // 8191 by 64 samples are 512 * 4 = 2048 macroblocks, while a VOP that isn't coded takes 6
    // bytes. 600 of them would ask for over a million macroblocks with 3600 bytes; the 30 are
    // still accepted.
    Bytes frame = Layer{.width = "1111111111111"}.Write();
    const Bytes vop = Unit(0xB6, "01 0 1 0100 1 0");
    for (int i = 0; i < not_coded; ++i) frame.insert(frame.end(), vop.begin(), vop.end());
    return Decoder(8191, 64).Decode(frame);
  };
  EXPECT_EQ(decode(30), kCodecOk);
  EXPECT_EQ(decode(600), kCodecDamagedData);
}

}  // namespace
}  // namespace mpeg4_test
