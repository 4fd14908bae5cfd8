// What no encoder writes, in pictures put together bit by bit.
#include <gtest/gtest.h>

#include <bitset>

#include "tests/mpeg2/mpeg2_player.h"

namespace {

using namespace mpeg2_test;
using std::string;

// Writes the value with its highest bit first and drops what is above BITS. Negative values thus
// come out in two's complement: Field<12>(-100) is 111110011100.
template <int BITS>
string Field(int value) {
  return std::bitset<BITS>(static_cast<unsigned>(value)).to_string();
}

string Times(int count, const string& bits) {
  return count ? bits + Times(count - 1, bits) : "";
}

// Packs the bits behind a start code, the first into the highest bit of a byte. Spaces only help
// the reader, and the last byte is filled up with zeros: "0010 1" becomes 0x28. The bits must not
// contain a start code of their own, since nothing here prevents it.
Bytes Unit(int code, const string& bits = "") {
  Bytes unit = {0, 0, 1, static_cast<uint8_t>(code)};
  int count = 0;
  for (const char bit : bits) {
    if (bit == ' ') continue;
    if (count % 8 == 0) unit.push_back(0);
    unit.back() |= (bit == '1') << (7 - count++ % 8);
  }
  return unit;
}

// chroma_format 1 is 4:2:0 and 2 is 4:2:2. The upper bits of width and height, kept in this
// extension, are zero, so sizes end at 4095.
Bytes SequenceExtension(int chroma_format = 1) {
  return Unit(0xB5, "0001 01001000 1" + Field<2>(chroma_format) + "0000 000000000000 1 00000000 0 0000000");
}

// The last two zeros say that no quantiser matrices follow, so the default ones hold. The 29 ones
// are the bit rate, a marker bit and the buffer size.
Bytes Sequence(int width, int height, int chroma_format = 1) {
  return Join({Unit(0xB3, Field<12>(width) + Field<12>(height) + "0001 0011" + Times(29, "1") + "0 0 0"),
               SequenceExtension(chroma_format)});
}

// The values of the picture header, where counting starts at 1.
enum { kI = 1, kP = 2 };

Bytes PictureHeader(int type) {
  return Unit(0, Field<10>(0) + Field<3>(type) + Times(16, "1") + (type == kP ? "0111 0" : "0"));
}

// With frame prediction and frame DCT only.
Bytes Picture(int type, int f_code = 1, int structure = 3) {
  // f_code serves both forward directions; 0 is not a valid range. The 00 behind the ones sets
  // intra DC to 8 bits, which makes one DC step one grey level, as Brighter needs. Structure 3 is
  // a whole frame, and 0 is not allowed.
  return Join({PictureHeader(type), Unit(0xB5, "1000" + Times(2, Field<4>(f_code)) + "1111 1111 00" +
                                                   Field<2>(structure) + "0 1 0000 0 1 1 0")});
}

// Rows count from 0 and slice codes from 1, so row 0 becomes code 1.
Bytes Slice(int row, const string& macroblocks, int quantiser_scale_code = 1) {
  return Unit(row + 1, Field<5>(quantiser_scale_code) + "0" + macroblocks);
}

// Address increments
const string kNext = "1", kAfterOneSkipped = "011", kEscape = "0000 0001 000", kStuffing = "0000 0001 111";

// An intra macroblock whose luma is flat, and so much (16 to 31) brighter than the last of its slice or than 128.
string Brighter(int step) {
  // After the type 1, the code 1110 announces a DC difference of 5 bits. A difference with a
  // leading 1 is positive, hence the range from 16 to 31. The other three luma blocks and both
  // chroma blocks have a difference of 0, and each 10 ends a block without further coefficients.
  return "1 1110" + Field<5>(step) + "10" + Times(3, "100 10") + Times(2, "00 10");
}

// An intra macroblock has the type 00011 in a P picture. Brighter already begins with the final 1,
// so only 0001 is put in front.
string BrighterInP(int step) {
  return "0001" + Brighter(step);
}

// Of a P picture, without coefficients; the vector by its codes.
string Moved(const string& horizontal, const string& vertical) {
  return "001" + horizontal + vertical;
}
const string kZero = "1", kPlus3 = "0001 0", kMinus5 = "0000 1011";

// A sample from the middle of each macroblock.
std::vector<int> Greys(const Decoder& decoder, size_t width = 32) {
  // One value for each macroblock, row by row, so a picture of 32x32 gives upper left, upper
  // right, lower left and lower right. The width must be that of the decoder, in whole
  // macroblocks.
  std::vector<int> greys;
  for (size_t y = 8; y * width < decoder.frame.planes[0].size(); y += 16) {
    for (size_t x = 8; x < width; x += 16) greys.push_back(decoder.frame.planes[0][y * width + x]);
  }
  return greys;
}

const Bytes kUpper = Slice(0, kNext + Brighter(16) + kNext + Brighter(16));
const Bytes kLower = Slice(1, kNext + Brighter(20) + kNext + Brighter(20));
const Bytes kKey = Join({Picture(kI), kUpper, kLower});
// The DC prediction starts at 128 in each slice: 128 + 16 = 144 and 144 + 16 = 160 above, 128 + 20
// = 148 and 148 + 20 = 168 below.
const std::vector<int> kKeyGreys = {144, 160, 148, 168};

TEST(Slices, DamageCostsNoMoreThanItsSlice) {
  // The next macroblock, copied from the same place in the reference.
  const string still = kNext + Moved(kZero, kZero);
  const struct {
    const char* what;
    // In the slice over two rows, two macroblocks are copied, the third is skipped and so keeps
    // 148, and the fourth is intra, 128 + 31 = 159. The invalid type loses only the second
    // macroblock, as 144 is already decoded and the lower slice is intact. Vectors that point
    // outside are pulled back to the edge above, to the left and to the right, but one that
    // reaches below the picture ends its slice.
    std::vector<Bytes> units;  // after a key frame; what they don't cover is black
    std::vector<int> greys;
  } kCases[] = {
      {"stuffing and extra information",
       {Picture(kP), Unit(1, "00001 1 10000000 1 11111111 0" + still + kStuffing + still)},
       {144, 160, 0, 0}},
      {"a slice over two rows",
       {Picture(kP), Slice(0, still + still + kAfterOneSkipped + BrighterInP(31))},
       {144, 160, 148, 159}},
      {"slices out of order", {Picture(kI), Slice(1, kNext + Brighter(20)), kUpper}, {144, 160, 148, 0}},
      {"an invalid type", {Picture(kI), Slice(0, kNext + Brighter(16) + kNext + "001"), kLower}, {144, 0, 148, 168}},
      {"an invalid first increment", {Picture(kI), Slice(0, "0000 0001 001" + Brighter(16)), kLower}, {0, 0, 148, 168}},
      {"a slice cut in its coefficients",
       {Picture(kP), Slice(0, kNext + "01 1010 0000 01"), Slice(1, still + still)},
       {144, 0, 148, 168}},
      {"a vector without a range", {Picture(kP, 0), Slice(0, kNext + BrighterInP(16) + still)}, {144, 0, 0, 0}},
      {"slices beyond the last row", {kKey, Slice(2, kNext + Brighter(31)), Slice(3, kNext + Brighter(31))}, kKeyGreys},
      {"slices that lost their header", {kKey, Slice(0, kNext + Brighter(31))}, kKeyGreys},
      {"vectors that are pulled back",
       {Picture(kP), Slice(0, kNext + Moved(kMinus5, kMinus5)), Slice(0, kAfterOneSkipped + Moved(kPlus3, kZero))},
       {144, 160, 0, 0}},
      {"a vector below the picture", {Picture(kP), Slice(1, still + kNext + Moved(kZero, kPlus3))}, {0, 0, 148, 0}},
  };
  for (const auto& c : kCases) {
    Decoder decoder(32, 32);
    // The key frame becomes the reference from which the P pictures of the cases copy.
    ASSERT_EQ(decoder.Decode(Join({Sequence(32, 32), kKey})), kCodecOk);
    // The call succeeds in spite of the damage; only the greys tell what was lost.
    EXPECT_EQ(decoder.Decode(Join(c.units)), kCodecOk) << c.what;
    EXPECT_EQ(Greys(decoder), c.greys) << c.what;
  }
}

TEST(Slices, ThatAreLeftOverNeitherMendAPictureNorChangeTheReferences) {
  const string still = kNext + Moved(kZero, kZero);
  Decoder decoder(32, 32);
  ASSERT_EQ(decoder.Decode(Join({Sequence(32, 32), kKey})), kCodecOk);
  // Slices with no picture open are damage, even if they are well formed.
  EXPECT_EQ(decoder.Decode(kLower), kDamaged);
  // An escape adds 33, so the second macroblock is 34 behind the first, far outside the four of
  // this picture.
  EXPECT_EQ(decoder.Decode(Join({Picture(kP), Slice(0, still + kEscape + still), kLower})), kDamaged);
  // Copies all four macroblocks with zero vectors, so the picture shows what the reference holds
  // after the two refused calls.
  EXPECT_EQ(decoder.Decode(Join({Picture(kP), Slice(0, still + still + still + still)})), kCodecOk);
  EXPECT_EQ(Greys(decoder), kKeyGreys) << "the run that left the picture was copied as far as it went";
}

TEST(Slices, MayBeginInAnyColumnOfTheWidestPicture) {
  Decoder decoder(4096, 16);
  // Three escapes are 99 and the last code is 28, together 127. From the place before column 0
  // this leads to column 126, and a second time to column 253.
  const string column_126 = Times(3, kEscape) + "0000 0011 101";
  // The header has 12 bits for the width, at most 4095, which still makes 256 macroblocks. The
  // picture is a P picture with nothing before it, so the skipped macroblocks are black.
  ASSERT_EQ(decoder.Decode(Join({Sequence(4095, 16), Picture(kP),
                                 Slice(0, column_126 + BrighterInP(16) + column_126 + BrighterInP(17))})),
            kCodecOk);
  std::vector<int> expected(256);
  expected[126] = 144;
  // 128 + 17 and not 144 + 17, since skipped macroblocks set the DC prediction back to 128.
  expected[253] = 145;
  EXPECT_EQ(Greys(decoder, 4096), expected);
}

// 2047 in both first frequencies, with opposite signs, cancels on the diagonal.
TEST(Coefficients, SaturateAlikeForBothSignsAndUseTheDefaultMatricesAtFirst) {
  // Each coefficient is an escape, 0000 01, with a run of 0 and a level of 12 bits. At scale code
  // 31 the scale is 62, and with the default weight of 16 the level -100 becomes -6200, which is
  // cut to -2048. The level 2047 is cut to the other end, so both are about equally large.
  const string block = "100 0000 01 000000" + Field<12>(2047) + "0000 01 000000" + Field<12>(-100) + "10";
  Decoder decoder(16, 16);
  ASSERT_EQ(decoder.Decode(Join({Picture(kI), Slice(0, kNext + "1" + Times(4, block) + Times(2, "00 10"), 31)})),
            kCodecOk);
  const Bytes& luma = decoder.frame.planes[0];
  // A row has 16 samples, so 17 * i walks down the diagonal of the first block. Both waves are
  // dark in the upper right corner and bright in the lower left one, which gives the 0 and the 255
  // below.
  for (int i = 0; i < 8; ++i) EXPECT_NEAR(luma[17 * i], 128, 1);
  EXPECT_EQ(luma[7], 0);
  EXPECT_EQ(luma[7 * 16], 255);
}

TEST(Headers, AreRefusedOnceOrUntilTheNextGoodSequence) {
  const Bytes sequence = Sequence(32, 32);
  const struct {
    const char* what;
    std::vector<Bytes> units;
    // result is for the units themselves, next_picture for a key frame sent after them without a
    // sequence header. A fault in the sequence lasts, so both are errors; a fault in one picture
    // costs only that call. 17x30 is accepted because it fills the same 2x2 macroblocks as 32x32,
    // while 32x33 would need a third row.
    int32_t result, next_picture;
  } kCases[] = {
      {"a size in the same macroblocks", {Sequence(17, 30), kKey}, kCodecOk, kCodecOk},
      {"what is passed over",
       {sequence, Unit(0xB5, "0010 1"), Unit(0xB2, "1"), Unit(0xB8, "1"), kKey, Unit(0xB7)},
       kCodecOk,
       kCodecOk},
      {"another size", {Sequence(32, 33), kKey}, kDamaged, kDamaged},
      {"4:2:2", {Sequence(32, 32, 2), kKey}, kUnsupported, kUnsupported},
      {"a scalable sequence", {sequence, Unit(0xB5, "0101"), kKey}, kUnsupported, kUnsupported},
      {"a scalable picture", {Picture(kI), Unit(0xB5, "1001"), kUpper}, kUnsupported, kCodecOk},
      {"a slice taken for a sequence header", {Picture(kI), Unit(0xB3, Brighter(16)), kLower}, kDamaged, kCodecOk},
      {"a stray sequence extension", {PictureHeader(kI), SequenceExtension(2), kUpper}, kUnsupported, kCodecOk},
      {"a D picture", {Picture(4), kUpper}, kDamaged, kCodecOk},
      {"no coding extension", {PictureHeader(kI), kUpper}, kUnsupported, kCodecOk},
      {"no structure", {Picture(kI, 1, 0), kUpper}, kDamaged, kCodecOk},
      {"a pack header", {kKey, Unit(0xBA)}, kDamaged, kCodecOk},
  };
  for (const auto& c : kCases) {
    // The size given here lets cases without a sequence header decode at once.
    Decoder decoder(32, 32);
    EXPECT_EQ(decoder.Decode(Join(c.units)), c.result) << c.what;
    EXPECT_EQ(decoder.Decode(kKey), c.next_picture) << c.what;
    // Whatever came before, a good sequence header makes the decoder usable again.
    EXPECT_EQ(decoder.Decode(Join({sequence, kKey})), kCodecOk) << c.what;
    EXPECT_EQ(Greys(decoder), kKeyGreys) << c.what;
  }
}

}  // namespace
