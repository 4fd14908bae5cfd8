/*
 * Decodes sample JPEG images and checks the pictures against stored hashes, between instruction
 * sets and after deliberate edits. Image loads a file, an Edit changes a copy of it, and
 * JpegPlayer decodes the result into planes that it fills with a new byte value before each call.
 * A picture is compared as one string of its three planes, which is empty when the decoder refuses
 * the image. Where NarrowedCpu is used it is made before the player, so that creation and decoding
 * both run with the narrowed features.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <random>

#include "common/CpuFeatures.h"
#include "tests/jpeg_decoder/jpeg_player.h"
#include "tests/support/Md5.h"
#include "tests/support/kernel_check.h"

namespace {

// Reads pairs of name and hash separated by white space. An absent or empty list throws, because
// the loops over it would otherwise pass without having tested an image.
std::vector<std::pair<std::string, std::string>> Judged() {
  std::ifstream list(TEST_DATA_DIR "/jpeg/images.txt");
  std::vector<std::pair<std::string, std::string>> images;
  for (std::string name, hash; list >> name >> hash;) images.emplace_back(name, hash);
  if (images.empty()) throw std::runtime_error("no images");
  return images;
}

TEST(JpegImages, ThePortableSetEqualsAnotherDecoder) {
  // No feature is left, which selects the portable kernels.
  const NarrowedCpu cpu(0);
  for (const auto& [name, hash] : Judged()) {
    JpegPlayer player(Image(name));
    EXPECT_EQ(Md5(player.Picture(Image(name))), hash) << name;
    EXPECT_EQ(Md5(player.Picture(Image(name))), hash) << name << ", again";
  }
}

// They average chroma before they clip it, so only luma is comparable in every sampling.
TEST(JpegImages, TheVectorSetsAgreeAndStayWithinOneOfIt) {
  for (const auto& judged : Judged()) {
    const ByteString image = Image(judged.first);
    // Made before the features are narrowed, so this is the picture of the full set of this
    // processor.
    const ByteString expected = JpegPlayer(image).Picture(image);
    for (const auto& [name, features] : kernel_check::feature_sets()) {
      const NarrowedCpu cpu(features);
      JpegPlayer player(image);
      const ByteString picture = player.Picture(image);
      // Picture puts luma first, so the start of the expected bytes lines up with plane 0 and the
      // chroma behind it is left out.
      const bool is_near = std::equal(player.planes[0].begin(), player.planes[0].end(), expected.begin(),
                                      [](int a, int b) { return std::abs(a - b) <= 1; });
      // Sets with SSE2 must give the same bytes in all three planes. For the others a luma sample
      // of 100 may be 99 to 101.
      EXPECT_TRUE(features & kCpuSse2 ? picture == expected : is_near) << judged.first << ", " << name;
    }
  }
}

TEST(JpegImages, MixedSamplingsHaveThePlanesOfThePlainOnes) {
  const auto planes = [](const char* name) {
    JpegPlayer player(Image(name));
    EXPECT_EQ(player.Decode(Image(name)), kCodecOk) << name;
    // Copies the planes, as the player ends with the lambda.
    return std::vector(player.planes, player.planes + 3);
  };
  // Each mixed image is put together from these two: "mixed_cb_tall" must have the Cb plane of
  // "422" and the Cr plane of "440", and the other one the reverse.
  const auto tall = planes("422"), wide = planes("440");
  EXPECT_EQ(planes("mixed_cb_tall"), (std::vector{tall[0], tall[1], wide[2]}));
  EXPECT_EQ(planes("mixed_cb_wide"), (std::vector{tall[0], wide[1], tall[2]}));
}

using Edit = std::function<void(ByteString&)>;

Edit Insert(uint8_t before, const ByteString& bytes) {
  // The capture copies the bytes, since the argument is often a temporary that is gone when the
  // edit runs. They go in front of the first marker with that code.
  return [=](ByteString& image) { image.insert(image.begin() + PlaceOf(image, before), bytes.begin(), bytes.end()); };
}
// Counted from the marker's 0xFF.
Edit Set(uint8_t marker, ptrdiff_t offset, const ByteString& bytes, int nth = 0) {
  // Overwrites in place and keeps the length, so offset and bytes must fit in the image. Offset 0
  // is the 0xFF, 1 the code, 2 and 3 the segment length, and 4 the first byte after it.
  return [=](ByteString& image) { std::ranges::copy(bytes, image.begin() + PlaceOf(image, marker, nth) + offset); };
}
// The marker named by "to" stays. It is the first of its code in the whole image, so it has to lie
// behind the one named by "from".
Edit Erase(uint8_t from, uint8_t to, int nth = 0) {
  return [=](ByteString& image) {
    image.erase(image.begin() + PlaceOf(image, from, nth), image.begin() + PlaceOf(image, to));
  };
}
// The last two bytes, the end marker, survive the cut, and the padding goes behind them.
// CutScan(200, 1000) thus makes an image 800 bytes longer, although its scan is short.
Edit CutScan(ptrdiff_t bytes, size_t padding) {
  return [=](ByteString& image) {
    image.erase(image.end() - 2 - bytes, image.end() - 2);
    image.Fill(0, padding);
  };
}
// So many times more.
Edit RepeatLastScan(int times) {
  return [=](ByteString& image) {
    constexpr uint8_t kScan[] = {0xFF, 0xDA};
    // A copy, because inserting may move the bytes of the image. It runs from the last scan marker
    // up to the end marker.
    const ByteString scan(std::ranges::find_end(image, kScan).begin(), image.end() - 2);
    for (int i = 0; i < times; ++i) image.insert(image.end() - 2, scan.begin(), scan.end());
  };
}
// A Huffman table segment. Its length counts itself (2), the name (1), 16 counts and the symbols,
// so three symbols give 22. Counts not given are 0: {3} means three codes of one bit, more than
// one bit can tell apart. The high half of the name is 0 for DC and 1 for AC, the low half the
// table number.
ByteString Table(uint8_t name, const ByteString& counts, const ByteString& symbols) {
  ByteString segment = ByteString{0xFF, 0xC4}.Big(19 + symbols.size(), 2).Big(name, 1).Add(counts);
  return segment.Fill(0, 16 - counts.size()).Add(symbols);
}
// The length of 14 is 2 for itself, 5 letters, 6 bytes of version and flags, and the transform at
// the end: 1 for YCbCr, 0 for RGB.
ByteString Colours(uint8_t transform) {
  return {0xFF, 0xEE, 0, 14, 'A', 'd', 'o', 'b', 'e', 0, 100, 0, 0, 0, 0, transform};
}

// Where the answer is success, the picture is that of the image unchanged; and so it is for that image afterwards.
TEST(JpegImages, OdditiesAreTakenAndDamageIsTold) {
  // The offsets in the edits follow the segment layout. Behind 0xC0, 4 is the precision, 5 the
  // height, 7 the width and 14 the sampling factors of the second component. Behind 0xDA with
  // three components, 6 holds the tables of the first, 9 is the name of the third, and 11 and 12
  // are the ends of the band; with one component the band's end is at 8, where 64 is one more than
  // the last coefficient.
  const struct {
    const char* what;
    const char* image;
    Edit edit;
    uint32_t result;
  } cases[] = {
      {"no codes", "standard_codes", Erase(0xC4, 0xC0), kCodecOk},
      {"no end", "420", [](ByteString& image) { image.resize(image.size() - 2); }, kCodecOk},
      {"no end, progressive", "progressive_low_bands", [](ByteString& image) { image.resize(image.size() - 2); },
       kCodecOk},
      {"spare bytes at a restart", "restart_rows", Insert(0xD0, {1, 2}), kCodecOk},
      {"fill bytes at a restart", "restart_rows", Insert(0xD1, {0xFF, 0xFF}), kCodecOk},
      {"a restart of another number", "restart_rows", Set(0xD0, 1, {0xD5}), kCodecOk},
      {"a short application segment", "420", Insert(0xDB, {0xFF, 0xE0, 0, 4, 1, 2, 0xFF, 0xEE, 0, 2}), kCodecOk},
      {"a comment with a marker", "420", Insert(0xDB, {0xFF, 0xFE, 0, 4, 0xFF, 0xC9}), kCodecOk},
      {"colours said to be YCbCr", "420", Insert(0xDB, Colours(1)), kCodecOk},
      {"undefined codes that aren't used", "progressive", Set(0xDA, 6, {0x03}), kCodecOk},
      {"colours said to be RGB", "420", Insert(0xDB, Colours(0)), kCodecUnsupported},
      {"12 bits", "420", Set(0xC0, 4, {12}), kCodecUnsupported},
      {"another size", "420", Set(0xC0, 7, {0, 80}), kCodecBadParameter},
      {"the height left open", "420", Set(0xC0, 5, {0, 0}), kCodecBadParameter},
      {"progressive without stores", "420", Set(0xC0, 1, {0xC2}), kCodecBadParameter},
      {"factors of 0", "420", Set(0xC0, 14, {0, 1, 3, 0}), kCodecDamagedData},
      {"a component twice", "420", Set(0xDA, 9, {2}), kCodecDamagedData},
      {"an unknown component", "420", Set(0xDA, 9, {7}), kCodecDamagedData},
      {"undefined codes", "420", Set(0xDA, 6, {0x30}), kCodecDamagedData},
      {"too many codes", "420", Insert(0xDA, Table(0x13, {3}, {1, 2, 3})), kCodecDamagedData},
      {"a DC size of 16", "420", Insert(0xDA, Table(0x00, {1}, {16})), kCodecDamagedData},
      {"runs of zeros for ever", "420", Insert(0xDA, Table(0x10, {2}, {0xF0, 0xF0})), kCodecDamagedData},
      {"no scan", "420", Erase(0xDA, 0xD9), kCodecDamagedData},
      {"a component without a scan", "three_scans", Erase(0xDA, 0xD9, 2), kCodecDamagedData},
      {"a lost DC scan", "progressive", Set(0xDA, 1, {0xDE}), kCodecDamagedData},
      {"a lost restart", "restart_rows", Erase(0xD1, 0xD9), kCodecDamagedData},
      {"a cut scan", "420", CutScan(60, 0), kCodecDamagedData},
      {"a cut scan with padding", "420", CutScan(200, 1000), kCodecDamagedData},
      {"a cut progressive scan", "progressive", CutScan(60, 0), kCodecDamagedData},
      {"a band that comes again", "progressive", RepeatLastScan(1), kCodecDamagedData},
      {"a band beyond the block", "progressive", Set(0xDA, 8, {64}, 1), kCodecDamagedData},
      {"DC and AC in one band", "progressive", Set(0xDA, 12, {5}), kCodecDamagedData},
  };
  for (const auto& [what, name, edit, result] : cases) {
    SCOPED_TRACE(what);
    const ByteString image = Image(name), expected = JpegPlayer(image).Picture(image);
    ByteString edited = image;
    edit(edited);
    // Made for the image before the edit, so an edit that changes the size or the kind of coding
    // meets a decoder that wasn't set up for it.
    JpegPlayer player(image);
    EXPECT_EQ(player.Decode(edited), result);
    // A refused image has no picture to compare, so this check applies to successes.
    EXPECT_TRUE(result != kCodecOk || player.Picture(edited) == expected);
    EXPECT_EQ(player.Picture(image), expected);
  }
}

TEST(JpegImages, OtherKindsAreRefused) {
  const struct {
    const char* image;
    uint32_t described;
    uint32_t decoded;
  } cases[] = {{"refused_411", kCodecDamagedData, kCodecUnsupported},
               {"refused_rgb", kCodecOk, kCodecUnsupported},
               {"refused_arithmetic", kCodecDamagedData, kCodecUnsupported},
               {"refused_wide_tables", kCodecOk, kCodecDamagedData}};
  // The description and the decoding are judged apart, as some of these images can be described
  // but not decoded.
  for (const auto& [name, described, decoded] : cases) {
    const ByteString image = Image(name);
    uint32_t words[3];
    _VEK_VIDEO_INFORMATION_STRU info = {0, 0, words};
    EXPECT_EQ(JPGDEC_GetImageInfo(image.data(), static_cast<uint32_t>(image.size()), &info), int32_t(described))
        << name;
    // The player is made for "420", because its constructor throws for an image that can't be
    // described.
    EXPECT_EQ(JpegPlayer(Image("420")).Decode(image), decoded) << name;
  }
}

// The planes hold other bytes at each call, so what stays unwritten shows.
TEST(JpegImages, DamageLeavesNothingUnwrittenAndNothingBehind) {
  // A fixed seed gives the same damage in each run, so a failure can be repeated from the position
  // it prints.
  std::mt19937 random(1);
  int taken = 0, refused = 0;
  for (const char* name :
       {"420_odd", "doubled_444", "grey_doubled", "three_scans", "progressive", "progressive_doubled"}) {
    const ByteString image = Image(name);
    JpegPlayer player(image);
    const ByteString expected = player.Picture(image);
    // Compares two decodings of the same damage over different filler, which differ if a sample
    // was left unwritten; a refusal has to come twice as well. The intact image is decoded last,
    // on the same player, to show state that the damage left behind.
    const auto attempt = [&](const ByteString& damaged) {
      // The first call loads the tables that a later one may find.
      player.Decode(damaged);
      const ByteString picture = player.Picture(damaged);
      ++(picture.empty() ? refused : taken);
      return picture == player.Picture(damaged) && player.Picture(image) == expected;
    };
    for (size_t at = 0; at < image.size(); ++at) {
      ByteString damaged = image;
      // Flips one bit, and the loop does so once for each byte of the file.
      damaged[at] ^= static_cast<uint8_t>(1 << random() % 8);
      ASSERT_TRUE(attempt(damaged)) << name << " changed at " << at;
      // Cuts are tried behind each 0xFF, which splits a marker, and at multiples of 16. The byte
      // at the position is kept, so a cut at 16 leaves 17 bytes.
      if (image[at] != 0xFF && at % 16 != 0) continue;
      ASSERT_TRUE(attempt({image.begin(), image.begin() + static_cast<ptrdiff_t>(at) + 1})) << name << " cut at " << at;
    }
  }
  // Both outcomes must be common, or the loop would have tested little.
  EXPECT_GT(taken, 1000);
  EXPECT_GT(refused, 1000);
}

TEST(JpegImages, ASmallerImageOrAnotherSamplingFillsThePicture) {
  ByteString larger = Image("three_scans");
  // Changes height and width in the header to 48 and 64. The image is used to size the player and
  // isn't decoded itself.
  Set(0xC0, 5, {0, 48, 0, 64})(larger);
  JpegPlayer player(larger);
  for (const char* name : {"three_scans", "420_odd", "mixed_cb_tall"}) {
    const ByteString picture = player.Picture(Image(name));
    EXPECT_FALSE(picture.empty()) << name;
    // The filler has changed since the first call, so equal pictures mean that no filler shows at
    // the edges.
    EXPECT_EQ(player.Picture(Image(name)), picture) << name;
  }
}

}  // namespace
