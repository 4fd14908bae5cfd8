// What counts as a picture, and what becomes a reference.
#include <gtest/gtest.h>

#include "tests/svac/Decoder.h"
#include "tests/svac/Syntax.h"

namespace svac_test {
namespace {

using Units = std::vector<Bytes>;
// The small picture has four macroblocks. The layered one has sixteen, above a base of four.
constexpr Format kSmall = {32, 32}, kLayered = {64, 64, true};
const Sequence kLayers = {.scalable = true}, kRegions = {.regions = true};
const ParameterSet kSet;

// The samples in the middle of each macroblock's first block.
std::vector<int> Marks(const Decoder& decoder) {
  // Read in raster order at row 4, column 4 of each macroblock, so a 32x32 picture gives four
  // values.
  std::vector<int> marks;
  for (uint32_t y = 4; y < decoder.height; y += 16) {
    for (uint32_t x = 4; x < decoder.width; x += 16) marks.push_back(decoder.y[y * decoder.width + x]);
  }
  return marks;
}

// A slice for each macroblock, so that all of them are 128 + 4 * level.
Bytes Marked(int level, Sequence sequence = {}) {
  // The headers come along each time, so these pictures can start a decoder or follow any other
  // picture.
  Units units = {sequence, kSet};
  for (uint64_t mb = 0; mb < 4; ++mb) units.push_back(Slice{.first = mb}().Intra(1, level));
  return Join(units);
}

TEST(Pictures, AreGoodOnlyWhenWhole) {
  const Sequence plain;
  // Macroblocks 0 and 1 are the upper half and 2 and 3 the lower one. In a field picture each
  // field has two macroblocks of its own, so both fields together again make four.
  const Bytes whole = Slice{}().Intra(4), upper = Slice{}().Intra(2), lower = Slice{.first = 2}().Intra(2);
  const Bytes first = Slice{kI, 0, kFirstField}().Intra(2), second = Slice{kI, 0, kSecondField}().Skip(2);
  const Bytes full = Slice{kI, 1}().Intra(16), full_first = Slice{kI, 1, kFirstField}().FromBase(8);
  const Bytes full_second = Slice{kI, 1, kSecondField}().Skip(8);
  // Completeness goes by which macroblocks were decoded, not by how many: the upper half sent
  // twice is still damaged, while a surplus slice outside does no harm. The slice at 2^32 + 2
  // would pass for the missing lower half if its address were cut to 32 bits. Regions take two
  // corners each, so 34 corners make 17 regions, one more than is accepted.
  const struct {
    const char* name;
    Format format;
    Units units;
    uint32_t result;
  } cases[] = {
      {"nothing", kSmall, {}, kCodecUnsupported},
      {"headers alone", kSmall, {plain, kSet}, kCodecDamagedData},
      {"slices out of order", kSmall, {plain, kSet, lower, upper}, kCodecOk},
      {"a slice lost", kSmall, {plain, kSet, lower}, kCodecDamagedData},
      {"one lost, one twice", kSmall, {plain, kSet, upper, upper}, kCodecDamagedData},
      {"a slice outside besides", kSmall, {plain, kSet, whole, Slice{.first = 4}().Intra(1)}, kCodecOk},
      {"a slice far outside instead",
       kSmall,
       {plain, kSet, upper, Slice{.first = (1ull << 32) + 2}().Intra(2)},
       kCodecDamagedData},
      {"no refresh picture yet", kSmall, {plain, kSet, Slice{kP}().Skip(4)}, kCodecDamagedData},
      {"a type that is no code", kSmall, {plain, kSet, Slice{}().Intra(3).U(40, 0)}, kCodecDamagedData},
      {"vertical without a row above",
       kSmall,
       {plain, kSet, Slice{}().Ue(5).U(6, 7).Ue(0).Intra(3)},
       kCodecDamagedData},
      {"run 63",
       kSmall,
       {plain, kSet, Slice{}().Intra(3).Ue(17).U(4, 15).Ue(0).Ue(185, 2).Ue(0, 1).Ue(8, 2)},
       kCodecOk},
      {"run 64",
       kSmall,
       {plain, kSet, Slice{}().Intra(3).Ue(17).U(4, 15).Ue(0).Ue(187, 2).Ue(0, 1).Ue(8, 2)},
       kCodecDamagedData},
      {"quantiser 55", kSmall, {plain, ParameterSet{.qp = 55}, whole}, kCodecOk},
      {"quantiser 56", kSmall, {plain, ParameterSet{.qp = 56}, whole}, kCodecDamagedData},
      {"15 bits", kSmall, {Sequence{.extra_luma_bits = 7}, ParameterSet{.qp = 49, .qp_bits = 7}, whole}, kCodecOk},
      {"negative chroma quantiser",
       kSmall,
       {Sequence{.extra_luma_bits = 7}, ParameterSet{.qp = 48, .qp_bits = 7}, whole},
       kCodecDamagedData},
      {"16 bits", kSmall, {Sequence{.extra_luma_bits = 8}}, kCodecUnsupported},
      {"4:2:2", kSmall, {Sequence{.chroma_format = 2}, kSet, whole}, kCodecDamagedData},
      {"HRD parameters", kSmall, {plain.Head().U(3, 5), kSet, whole}, kCodecUnsupported},
      {"another size", kSmall, {Sequence{.mb_width = 3}, kSet, whole}, kCodecUnsupported},
      {"the full size as one layer",
       kLayered,
       {Sequence{.mb_width = 4, .mb_height = 4}, kSet, full},
       kCodecUnsupported},
      {"a layer too many", kSmall, {plain, kSet, whole, full}, kCodecFatal},
      {"a security unit", kSmall, {plain, kSet, Bits(9).U(2, 3).U(16, 1).U(16, 0x1234), whole}, kCodecOk},
      {"one that is cut", kSmall, {plain, kSet, Bits(9).U(2, 3).U(16, 1).U(8, 0x12), whole}, kCodecDamagedData},
      {"a region outside", kSmall, {kRegions, ParameterSet{.corners = {0, 4}}, whole}, kCodecDamagedData},
      {"17 regions", kSmall, {kRegions, ParameterSet{.corners = std::vector(34, 0u)}, whole}, kCodecDamagedData},
      {"16 regions",
       kSmall,
       {kRegions, ParameterSet{.corners = std::vector(32, 0u)}, Slice{}().Intra(1), Slice{.first = 1}().Intra(3)},
       kCodecOk},
      {"an odd region in fields",
       kSmall,
       {kRegions, ParameterSet{.corners = {3, 3}}, first, second},
       kCodecDamagedData},
      {"two fields", kSmall, {plain, kSet, first, second}, kCodecOk},
      {"a second field that doesn't say so",
       kSmall,
       {plain, kSet, first, Slice{kI, 0, kFirstField}().Skip(2)},
       kCodecOk},
      {"one field", kSmall, {plain, kSet, first}, kCodecDamagedData},
      {"a reference that an I picture hasn't",
       kSmall,
       {plain, kSet, first, Slice{kI, 0, kSecondField}().Inter(1, 1).Skip(1)},
       kCodecDamagedData},
      {"fields of an odd height", {32, 48}, {Sequence{.mb_height = 3}, kSet, first, second}, kCodecDamagedData},
      {"such fields under a layer",
       {64, 96, true},
       {Sequence{.mb_height = 3, .scalable = true}, kSet, first, Slice{kI, 1, kFirstField}().FromBase(12), second,
        Slice{kI, 1, kSecondField}().Skip(12)},
       kCodecOk},
      {"two layers", kLayered, {kLayers, kSet, whole, full}, kCodecOk},
      {"a base slice lost", kLayered, {kLayers, kSet, lower, full}, kCodecDamagedData},
      {"the base lost and used", kLayered, {kLayers, kSet, Slice{kI, 1}().FromBase(16)}, kCodecDamagedData},
      {"a faulty header above the base",
       kLayered,
       {kLayers, kSet, whole, Slice{.layer = 1, .set = 9}().Intra(16)},
       kCodecDamagedData},
      {"fields layer by layer", kLayered, {kLayers, kSet, first, second, full_first, full_second}, kCodecOk},
      {"a slice of the first full field lost",
       kLayered,
       {kLayers, kSet, first, Slice{kI, 1, kFirstField, 4}().FromBase(4), second,
        Slice{kI, 1, kSecondField}().Intra(8, 1, 4)},
       kCodecDamagedData},
  };
  // Each case gets a decoder of its own, so no reference or parameter set from an earlier case can
  // help it.
  for (const auto& c : cases) EXPECT_EQ(Decoder(c.format).Decode(Join(c.units)), c.result) << c.name;
}

TEST(Pictures, OnlyDecodedSlicesMoveTheReferences) {
  Decoder decoder(kSmall);
  ASSERT_EQ(decoder.Decode(Marked(1)), kCodecOk);
  ASSERT_EQ(decoder.Decode(Marked(2)), kCodecOk);
  // Neither this picture without slices nor the B picture after it may enter the reference list.
  // Otherwise the levels 2 and 1 would no longer be the first and second reference of the P
  // picture below.
  EXPECT_EQ(decoder.Decode(Join({Sequence{}, kSet})), kCodecDamagedData);
  EXPECT_EQ(decoder.Decode(Slice{kB}().Skip(4)), kCodecDamagedData);
  // The skipped macroblocks copy the newest picture and show 136. The third one is written out by
  // hand and selects the older reference, hence 132.
  ASSERT_EQ(decoder.Decode(Slice{kP}().Skip(2).Ue(0).U(1, 1).Se(0).Se(0).Ue(0).Skip(1)), kCodecOk);
  EXPECT_EQ(Marks(decoder), (std::vector{136, 136, 132, 136}));
}

TEST(Pictures, APSliceBehindAnISliceHasItsOwnReferencesAndAnUnwrittenOneIsBlack) {
  Decoder decoder(kSmall);
  ASSERT_EQ(decoder.Decode(Marked(2)), kCodecOk);
  // Only one picture was decoded before, so reference 0 gives 136 and reference 1 has never been
  // written. The vectors of 999 and -999 also point far outside the picture, and still the result
  // is 0.
  ASSERT_EQ(
      decoder.Decode(Join({Slice{}().Intra(1),
                           Slice{.code = kP, .first = 1}().Inter(1, 0).Inter(1, 1, 999, 999).Inter(1, 1, -999, -999)})),
      kCodecOk);
  EXPECT_EQ(Marks(decoder), (std::vector{132, 136, 0, 0}));
}

TEST(Pictures, FramesAndFieldsDontPredictFromEachOther) {
  const Bytes fields = Join({Slice{kP, 0, kFirstField}().Skip(2), Slice{kP, 0, kSecondField}().Skip(2)});
  Decoder decoder(kSmall);
  ASSERT_EQ(decoder.Decode(Marked(1)), kCodecOk);
  // The first field is intra, so this picture needs nothing from the frame before it. Its second
  // field can then copy the first.
  EXPECT_EQ(decoder.Decode(Join({Slice{kP, 0, kFirstField}().Intra(2, 1, 4), Slice{kP, 0, kSecondField}().Skip(2)})),
            kCodecOk);
  EXPECT_EQ(decoder.Decode(fields), kCodecOk) << "a frame in the list does no harm";
  // The newest reference is now a pair of fields, which a frame can't use. After a new frame the
  // same holds the other way round for the fields.
  EXPECT_EQ(decoder.Decode(Slice{kP}().Skip(4)), kCodecDamagedData);
  ASSERT_EQ(decoder.Decode(Marked(1)), kCodecOk);
  EXPECT_EQ(decoder.Decode(fields), kCodecDamagedData);
}

TEST(Pictures, TheSecondFieldGetsItsBackgroundThoughARegionEndsTheFirst) {
  Decoder decoder(kSmall);
  // Corners 1 and 3 span the right column of macroblocks. Within a field that leaves macroblock 1
  // in the region and macroblock 0 as background.
  Units units = {kRegions, ParameterSet{.corners = {1, 3}}};
  // The region's slice comes before that of the background, in both fields.
  for (const uint64_t mb : {1, 0}) units.push_back(Slice{kI, 0, kFirstField, mb}().Intra(1, 1));
  for (const uint64_t mb : {1, 0}) units.push_back(Slice{kI, 0, kSecondField, mb}().Intra(1, 2, 4));
  ASSERT_EQ(decoder.Decode(Join(units)), kCodecOk);
  // The first field fills the upper half of the output and the second the lower half, so the marks
  // come field by field.
  ASSERT_EQ(Marks(decoder), (std::vector{132, 132, 136, 136}));
  // Only the region is sent, and yet the picture is whole. Macroblock 0 of each field keeps what
  // the same field showed before, 132 and 136, while the region takes its new levels.
  ASSERT_EQ(decoder.Decode(
                Join({Slice{kP, 0, kFirstField, 1}().Intra(1, 2, 4), Slice{kP, 0, kSecondField, 1}().Intra(1, 1, 4)})),
            kCodecOk);
  EXPECT_EQ(Marks(decoder), (std::vector{132, 136, 136, 132}));
  EXPECT_EQ(decoder.fields, 1u);

  EXPECT_EQ(decoder.Decode(Marked(1)), kCodecOk) << "a sequence without regions forgets them";
  EXPECT_EQ(decoder.Decode(Slice{kP}().Skip(4)), kCodecOk);
}

TEST(Pictures, VectorsReachBeyondColumn8160) {
  Decoder decoder({16384, 16});
  // The last macroblock has a slice of its own, so that its level of 136 doesn't depend on its
  // neighbours.
  ASSERT_EQ(decoder.Decode(Join({Sequence{.mb_width = 1024, .mb_height = 1}, kSet, Slice{}().Intra(1023),
                                 Slice{.first = 1023}().Intra(1, 2)})),
            kCodecOk);
  // A vector of 64 quarter samples is one macroblock, so macroblock 1022 copies 1023. Its column
  // 16352 is 65408 in quarter samples, more than a signed 16-bit number holds.
  ASSERT_EQ(decoder.Decode(Join({Slice{kP}().Skip(1022), Slice{.code = kP, .first = 1022}().Inter(1, 0, 64).Skip(1)})),
            kCodecOk);
  EXPECT_EQ(Marks(decoder)[1022], 136);
}

TEST(Pictures, ABaseLayerAloneIsHalfTheSizeAndNoReferenceForTheFullOne) {
  const Stream stream("layers");
  Decoder both(stream.format), alone(stream.format);
  for (const Bytes& access_unit : stream.units) {
    Units units = Split(access_unit);
    // Without the units of types 3 and 4 only the base layer is left in the access unit.
    std::erase_if(units, [](const Bytes& unit) { return TypeOf(unit) == 3 || TypeOf(unit) == 4; });
    ASSERT_EQ(alone.Decode(Join(units)), kCodecOk);
    EXPECT_EQ(alone.width, stream.format.width / 2);
    EXPECT_EQ(alone.height, stream.format.height / 2);

    ASSERT_EQ(both.Decode(access_unit), kCodecOk);
    const size_t area = size_t{alone.width} * alone.height;
    // Luma takes area bytes and each chroma plane a quarter of that, so the planes start at 0,
    // area and area * 5 / 4. That is the layout Picture() is compared with.
    Bytes base(area * 3 / 2);
    ASSERT_EQ(SVAC_GetBasicPic(both.handle, &base[0], &base[area], &base[area * 5 / 4], 0), 1);
    EXPECT_EQ(alone.Picture(), base);
  }
  // This decoder has seen only base pictures. The second access unit, now with its upper layer,
  // needs a full-size reference that was never made.
  EXPECT_EQ(alone.Decode(stream.units[1]), kCodecDamagedData);
}

TEST(Pictures, ComeInterleavedOnRequestAndCutToTheCallersSize) {
  const Stream stream("fields_vlc");
  const Format cut = {stream.format.width - 6, stream.format.height - 8};
  Decoder planar(stream.format), interleaved(cut);
  ASSERT_EQ(planar.Decode(stream.units[0]), kCodecOk);
  ASSERT_EQ(interleaved.Decode(stream.units[0], true), kCodecOk);
  ASSERT_EQ(interleaved.fields, 1u);
  // The fields lie one above the other, and each loses its own last rows. A height cut by 8 takes
  // 4 rows from each field, so rows of the second field lie 4 further down in the uncut picture.
  // For chroma it is 2.
  const auto row_of = [&](uint32_t row, uint32_t rows, uint32_t gap) { return row < rows / 2 ? row : row + gap; };
  for (uint32_t y = 0; y < cut.height; ++y) {
    for (uint32_t x = 0; x < cut.width; ++x) {
      ASSERT_EQ(interleaved.y[y * cut.width + x], planar.y[row_of(y, cut.height, 4) * planar.width + x]);
      // The interleaved picture has both components in cb, even bytes from cb and odd ones from
      // cr.
      const Bytes& plane = x % 2 ? planar.cr : planar.cb;
      ASSERT_EQ(interleaved.cb[y / 2 * cut.width + x],
                plane[row_of(y / 2, cut.height / 2, 2) * planar.width / 2 + x / 2]);
    }
  }
}

TEST(Pictures, WithoutChromaAreGrey) {
  Bits slice = Slice{}();
  for (int mb = 0; mb < 4; ++mb) slice.Ue(2).U(4, 15);
  for (const bool nv12 : {false, true}) {
    Decoder decoder(kSmall);
    ASSERT_EQ(decoder.Decode(Join({Sequence{.chroma_format = 0}, kSet, slice}), nv12), kCodecOk);
    // Interleaved output puts 512 bytes of 128 into cb and must leave cr untouched. Planar output
    // has 256 bytes in each plane.
    EXPECT_EQ(decoder.cb, Bytes(nv12 ? 512 : 256, 128));
    EXPECT_EQ(decoder.cr, Bytes(256, nv12 ? Decoder::kUnwritten : 128));
  }
}

}  // namespace
}  // namespace svac_test
