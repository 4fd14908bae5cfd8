// Pictures written by hand: what is refused, what damage leaves, odd sizes, single fields.
#include "tests/h264_private/Bits.h"
#include "tests/h264_private/Decoder.h"

namespace {

constexpr uint16_t kI = 0x1003, kP = 0x1004, kB = 0x1005;
constexpr uint32_t kSixTaps = 1, kStandardScales = 4, kTransform8x8 = 8, kJm90 = 0x10, kFields = 0x20, kEFrame = 0x40,
                   kSingleField = 0x80;

struct Coded {
  uint16_t type;
  std::string bits;
  uint32_t flags = 0;
  int qp = 20;
  int deblock_mode = 7;
  std::string second_field = {};

  // The header takes 20 bytes: type at 0, the size of the first field at 4, flags at 8, quantiser
  // at 12, filter at 13 and the size of all data at 16. Tests below patch recorded pictures at
  // these offsets. Without a second field the size at 4 is 0xFFFFFFFF. Negative quantisers and
  // filters go in as one byte, -1 as 0xFF.
  ByteString Bytes() const {
    const ByteString first = BytesOf(bits), second = BytesOf(second_field);
    ByteString out;
    out.Little(type, 2).Little(7, 2).Little(second.empty() ? 0xFFFFFFFF : first.size(), 4).Little(flags, 4);
    out.Little(qp, 1).Little(deblock_mode, 1).Fill(0, 2).Little(first.size() + second.size(), 4);
    return out.Add(first).Add(second);
  }
};

// Empty when it is refused.
Planes Decode(Decoder& decoder, const Coded& picture) {
  // The frame type given here is kFrameP for all pictures, also for key frames; the picture's own
  // type is in its header.
  const std::vector<Planes> pictures = decoder.Decode(kFrameP, picture.Bytes());
  return pictures.empty() ? Planes() : pictures[0];
}

// Macroblocks of JM2.0: intra 16x16 DC without levels; a vector without levels, behind a run of none.
const std::string kGrey = Ue(3) + Ue(3);
std::string Moved(int64_t x, int64_t y) {
  return Ue(0) + Ue(0) + Se(x) + Se(y) + Ue(0);
}

// Of JM9.0: a slice header, and the same grey macroblock.
std::string Slice(int type, int poc, int64_t qp_delta = 0, const std::string& field = "") {
  // The width of the last fixed field depends on the slice type: 3 bits for type 0, 4 for type 1
  // and 1 for type 2. Type 7 is 2 again after % 5, and type 3 is 0 after % 3. The delta counts
  // from 26, so 25 makes a slice QP of 51.
  return "1" + Ue(type) + "1" + Fixed(1, 11) + field + Fixed(poc, 14) + Fixed(0, std::array{3, 4, 1}[type % 5 % 3]) +
         Se(qp_delta);
}
// Behind the macroblock type come the chroma mode, the QP delta and a single bit for a DC block
// without levels.
const std::string kGrey90 = Ue(3) + Ue(0) + Se(0) + "1";

const PrivateRecording kPlain(PrivateFixture{"random/jm20_plain"}.Path());
const PrivateRecording kInterlaced(PrivateFixture{"random/jm20_fields"}.Path());
// 11 by 9 macroblocks in a plain picture, and 6 by 11 in one field. A run of this length skips the
// whole picture or field.
constexpr int kPlainMacroblocks = 99, kFieldMacroblocks = 66;

TEST(Pictures, AreTakenOrRefused) {
  const Coded key = {kI, kGrey}, key90 = {kI, Slice(2, 10) + kGrey90, kJm90};
  // Only the last picture of a case has the result in taken; those before it set the scene.
  // Missing bits read as zeros: Ue(127) has 15 bits, and its first 8 still make a run of at least
  // 127. The huge values are chosen for what they'd become if cut: 2^32 + 1 would be a run of 1,
  // 2^16 + 3 the valid type 3.
  const struct {
    const char* what;
    std::vector<Coded> pictures;
    bool taken;
  } cases[] = {
      {"no stop bit", {{kI, Ue(1) + Ue(3)}}, true},
      {"no data", {{kI, ""}}, false},
      {"two bits short", {{kI, kGrey.substr(0, 8)}}, true},
      {"seven bits short", {key, {kP, Ue(127).substr(0, 8)}}, true},
      {"zeros", {{kI, Times(80, "0")}}, false},
      {"a run at the end", {key, {kP, Ue(1000)}}, true},
      {"a run of 2^31", {key, {kP, Ue(1u << 31)}}, false},
      {"a run of 2^32 + 1", {key, {kP, Ue((uint64_t{1} << 32) + 1)}}, false},
      {"a type of 2^16 + 3", {{kI, Ue(65536 + 3) + Ue(3)}}, false},
      {"I_PCM", {{kI, Ue(25) + Ue(3)}}, false},
      {"intra modes 36", {{kI, Ue(0) + Ue(36) + Times(7, "1") + Ue(3)}}, false},
      {"pattern 48", {{kI, Ue(3) + Ue(48) + Times(40, "1")}}, false},
      {"B type 3", {key, {kB, Ue(0) + Ue(3) + "1111 1"}}, true},
      {"B type 4", {key, {kB, Ue(0) + Ue(4) + "1111 1"}}, false},
      {"direct without a distance", {{kB, Ue(1)}}, false},
      {"picture type", {{0x1001, kGrey}}, false},
      {"fields", {{kI, kGrey, kFields}}, false},
      {"one field", {{kI, kGrey, kSingleField}}, true},
      {"filter 8", {{kI, kGrey, 0, 20, 8}}, false},
      {"filter -1", {{kI, kGrey, 0, 20, -1}}, true},
      {"QP -1", {{kI, kGrey, 0, -1}}, false},
      {"QP 40", {{kI, kGrey, 0, 40}}, false},
      {"QP -6", {{kI, kGrey, kStandardScales, -6, 1}}, true},
      {"QP -7", {{kI, kGrey, kStandardScales, -7}}, false},
      {"QP -1, 8x8", {{kI, kGrey, kStandardScales | kTransform8x8, -1}}, false},
      {"slice type 7", {{kI, Slice(7, 0) + kGrey90, kJm90}}, true},
      {"slice type 3", {{kI, Slice(3, 0) + Ue(1), kJm90}}, false},
      {"slice QP 51", {key90, {kP, Slice(0, 11, 25) + Ue(1), kStandardScales, 0, 0}}, true},
      {"slice QP 2^16 + 26", {{kI, Slice(2, 0, 65536) + kGrey90, kJm90}}, false},
      {"order count goes back", {key90, {kP, Slice(0, 6) + Ue(1)}}, false},
      {"chroma mode 4", {{kI, Slice(2, 0) + Ue(3) + Ue(4) + "11", kJm90}}, false},
      {"JM9.0 with 8x8", {{kI, key90.bits, kJm90 | kTransform8x8}}, false},
  };
  for (const auto& c : cases) {
    Decoder decoder(16, 16, false);
    for (const Coded& picture : c.pictures) {
      // The right side is true for each picture but the last, so a case also fails when one of its
      // preparing pictures is refused.
      EXPECT_EQ(!Decode(decoder, picture).empty(), c.taken || &picture != &c.pictures.back()) << c.what;
    }
  }
}

TEST(Pictures, NeedBothFields) {
  const std::string top = Slice(2, 0, 0, "10") + Times(kFieldMacroblocks, kGrey90);
  // The second field is taken when it is marked as the other one ("11") and skips all its
  // macroblocks. A repeat of the first field, still marked "10", is refused, and so is a picture
  // with no second field.
  for (const auto& [second, taken] :
       {std::pair{Slice(0, 0, 0, "11") + Ue(kFieldMacroblocks), true}, {top, false}, {"", false}}) {
    Decoder decoder(kInterlaced);
    EXPECT_EQ(!Decode(decoder, {kI, top, kJm90 | kFields, 0, 0, second}).empty(), taken);
  }
}

TEST(Pictures, BeforeTheFirstKeyFrameArePredictedFromZeros) {
  Decoder decoder(32, 16, false);
  // Planes of 32x16 and twice 16x8 samples. The first macroblock is interpolated at a fractional
  // vector and the second skipped, and both must come out as zeros.
  const Planes zeros = {ByteString(512), ByteString(128), ByteString(128)};
  EXPECT_EQ(Decode(decoder, {kP, Moved(-7, 5) + Ue(1), kSixTaps}), zeros);
}

TEST(Pictures, VectorsAreLimitedByTheirWholeValue) {
  for (const int sign : {-1, 1}) {
    Decoder decoder(kPlain);
    const Planes key = decoder.Decode(kPlain.groups[0]).at(0);
    // The low 16 bits of 2^30 are zero, so a vector cut to 16 bits would leave the block where it
    // is. Taken whole, it points far beyond a corner, and the first sample must equal the corner
    // of the key frame: the first sample of a plane for -1, the last for 1.
    const int64_t far = sign * (int64_t{1} << 30);
    const Planes moved = Decode(decoder, {kP, Moved(far, far) + Ue(kPlainMacroblocks), kSixTaps});
    for (size_t plane = 0; plane < 3; ++plane)
      EXPECT_EQ(moved.at(plane)[0], sign < 0 ? key[plane].front() : key[plane].back());
  }
}

TEST(Pictures, BehindDamageTheReferenceIsThePictureBefore) {
  for (const uint16_t type : {kI, kP}) {
    Decoder decoder(kPlain);
    Planes expected = decoder.Decode(kPlain.groups[0]).at(0);
    // One grey macroblock, then zeros that never form a code. In the second form it stands behind
    // a run of none and its type is 8, which is 5 more than in the first.
    EXPECT_TRUE(Decode(decoder, {type, (type == kI ? kGrey : Ue(0) + Ue(8) + Ue(3)) + Times(70, "0")}).empty());
    for (size_t plane = 0; plane < 3; ++plane) {
      const int size = plane ? 8 : 16;
      // What was decoded before the damage stays: the first macroblock is grey, the rest is still
      // the picture before. Rows are 11 macroblocks wide, hence the 11 * size. The skipped picture
      // below then shows this reference as it is.
      for (int y = 0; y < size; ++y) std::fill_n(expected[plane].begin() + y * 11 * size, size, 128);
    }
    EXPECT_EQ(Decode(decoder, {kP, Ue(kPlainMacroblocks)}), expected);
  }
}

TEST(Pictures, ADamagedEFrameIsKeptLikeAnother) {
  Decoder decoder(16, 16, false);
  const std::string skipped = Ue(1), brighter = Ue(0) + Ue(0) + "11" + Ue(2) + Se(0) + Ue(31) + "1111";
  const Planes key = Decode(decoder, {kI, kGrey, kEFrame});
  // The residual lifts the samples of whatever is the reference. If this picture were the
  // reference later on, the same bits would lift them twice and the result would differ from
  // second.
  const Planes second = Decode(decoder, {kP, brighter});
  ASSERT_NE(second, key);
  EXPECT_TRUE(Decode(decoder, {kP, "", kEFrame}).empty());
  // From the E-frame, which repeats the key frame.
  EXPECT_EQ(Decode(decoder, {kP, brighter}), second);
  EXPECT_EQ(Decode(decoder, {kP, skipped, kEFrame}), key);
}

// The first field of the recording's key frame alone.
ByteString SingleField() {
  ByteString picture = kInterlaced.groups[0].pictures[0];
  // Byte 8 is the lowest of the flags. The data of the second field stay in the picture and have
  // to be ignored.
  picture[8] |= kSingleField;
  return picture;
}

TEST(Pictures, FieldsOfAnyHeightAreCutAndFilledUpEachOnItsOwn) {
  const Planes whole = Decoder(kInterlaced).Decode(kInterlaced.groups[0]).at(0);
  // Each has the 11 macroblock rows of the recording.
  for (const uint32_t height : {350, 351, 352, 356, 368}) {
    Decoder decoder(96, height, true);
    // The filter is switched on for one height only, with the same samples expected, as it must
    // leave the key frame alone.
    H264_SetDeflash(decoder.Handle(), height == 356);
    const Planes key = decoder.Decode(kFrameI, SingleField()).at(0);
    for (size_t plane = 0; plane < 3; ++plane) {
      const size_t width = plane ? 48 : 96, rows = key[plane].size() / width, coded = plane ? 88 : 176;
      // Rows behind the last coded one repeat it: at height 368 a field has 184 rows, and rows 176
      // to 183 are copies of row 175.
      const auto at = [&](size_t y, size_t x) { return whole[plane][std::min(y, coded - 1) * width + x]; };
      std::vector<uint8_t> expected;
      for (size_t i = 0; i < rows * width; ++i) {
        // The upper half is the field itself. Each row of the lower half is the rounded average of
        // two neighbouring field rows, so its row 0 comes from rows 0 and 1. In the upper half
        // second wraps round, but isn't used there.
        const size_t y = i / width, x = i % width, second = y - rows / 2;
        expected.push_back(y < rows / 2 ? at(y, x) : static_cast<uint8_t>((at(second, x) + at(second + 1, x) + 1) / 2));
      }
      EXPECT_EQ(key[plane], expected) << height;
    }
    H264_SetDeflash(decoder.Handle(), 0);
    // The pictures behind it have one field too, whether they say so or not.
    EXPECT_EQ(Decode(decoder, {kP, Ue(kFieldMacroblocks), kFields}), key) << height;

    // A second field that repeats the first.
    ByteString pair = kInterlaced.groups[0].pictures[0];
    // Cuts the picture behind its first field, whose size is at offset 4, and adds a field that
    // skips everything. The total at offset 16 must then be written anew, while the size at 4
    // still holds.
    pair.resize(PrivateRecording::kHeaderSize + zelvo::ByteReader(std::span(pair).subspan(4)).U32Le());
    pair.Add(BytesOf(Ue(kFieldMacroblocks)));
    zelvo::ByteWriter(std::span(pair).subspan(16))
        .U32Le(static_cast<uint32_t>(pair.size() - PrivateRecording::kHeaderSize));
    const std::vector<uint8_t> luma = decoder.Decode(kFrameI, pair).at(0)[0];
    const ptrdiff_t half = height / 2 * 96;
    EXPECT_TRUE(std::equal(luma.begin(), luma.begin() + half, key[0].begin())) << height;
    EXPECT_TRUE(std::equal(luma.begin(), luma.begin() + half, luma.begin() + half)) << height;
  }
}

TEST(Pictures, ACallerMayWantSingleFieldsAsTheyAre) {
  Decoder decoder(kInterlaced, 0x5A);
  H264_SetInterlace(decoder.Handle(), 1);
  std::vector<uint8_t> expected = Decoder(kInterlaced).Decode(kInterlaced.groups[0]).at(0)[0];
  // The first field ends after 176 rows of 96 samples. Below it the decoder must leave the 0x5A
  // that the buffer was filled with.
  std::fill(expected.begin() + 96 * 176, expected.end(), 0x5A);
  EXPECT_EQ(decoder.Decode(kFrameI, SingleField()).at(0)[0], expected);
  // Then a key frame doesn't bring the second field back.
  EXPECT_EQ(decoder.Decode(kInterlaced.groups[0]).at(0)[0], expected);
}

// A macroblock whose chroma blocks each have a level of 1 at the place that a half of these bytes names.
std::string Marked(const ByteString& four) {
  // Turns the place of a coefficient in its block into its position in the scan, since the codes
  // can only be written in scan order.
  constexpr int kPositionOf[16] = {0, 2, 3, 9, 1, 4, 8, 10, 5, 7, 11, 14, 6, 12, 13, 15};
  std::string bits = Ue(3) + Ue(41) + Se(0) + "11";
  for (int i = 0; i < 8; ++i) {
    // Levels of 2, which don't count, lead there.
    const int position = kPositionOf[four[i / 2] >> (i % 2 * 4) & 15];
    // Position 0 needs no level at all. For 'U', 0x55, both halves are 5, which is position 4:
    // three levels of 2, the level of 1, then the end of the block. The low half of each byte
    // comes first.
    bits += (position ? Times(position - 1, "0001000") + "010" : "") + "1";
  }
  return bits;
}

TEST(Pictures, AWatermarkCountsOnlyWhenAllOfItCame) {
  Decoder decoder(16, 64, false);
  const std::string magic = Marked({'U', 'W', 'M', 'I'}), head = magic + Marked({6, 0, 1, 2}),
                    rest = Marked({3, 4, 5, 6});
  // The picture has four macroblocks of four bytes each: the magic, then a length in two bytes,
  // low byte first, and the payload. With length 6 and only two payload bytes there is no
  // watermark. Length 8 is filled from the last two macroblocks, but 9 is refused although ten
  // bytes came.
  const std::pair<std::string, ByteString> cases[] = {
      {head + rest + kGrey, {1, 2, 3, 4, 5, 6}},
      {head + kGrey + kGrey, {}},
      {magic + Marked({8, 0, 1, 2}) + rest + rest, {1, 2, 3, 4, 5, 6, 3, 4}},
      {magic + Marked({9, 0, 1, 2}) + rest + rest, {}},
  };
  for (const auto& [bits, payload] : cases) {
    ASSERT_FALSE(Decode(decoder, {kI, bits}).empty());
    EXPECT_EQ(decoder.Watermark(), payload);
  }
  Decode(decoder, {kI, cases[0].first});
  // Switching detection off must also drop the watermark that was already found, without another
  // picture being decoded.
  H264_SetDetectWatermark(decoder.Handle(), 0);
  EXPECT_TRUE(decoder.Watermark().empty());
}

}  // namespace
