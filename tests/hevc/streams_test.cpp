// Sound streams give the pictures that other decoders find.
#include <gtest/gtest.h>

#include "common/CpuFeatures.h"
#include "tests/hevc/fixtures.h"

using namespace hevc_player;

namespace {

// The fixture's name is the parameter. Both members are loaded anew for each test, so a body may
// count on the stream and its expected hashes belonging together.
class Streams : public testing::TestWithParam<std::string> {
 protected:
  const Stream stream_ = fixture(GetParam());
  const std::vector<std::string> expected_ = judged(GetParam());
};

TEST_P(Streams, AreExactWithAnyThreads) {
  // With an empty list, a decoder that gives no pictures at all would pass the comparisons below.
  ASSERT_FALSE(expected_.empty());
  // The first element has to name its type, as the element type of the list is deduced from it and
  // the bare braces then convert to it.
  for (const Options options : {Options{1, 0}, {2, 0}, {4, 0}, {8, 0}, {2, 1}, {4, 1}, {8, 1}})
    EXPECT_EQ(hashes(stream_, options), expected_) << testing::PrintToString(options);
}

TEST_P(Streams, AreExactOnOlderProcessors) {
  for (const unsigned features : {0u, ~unsigned{kCpuAvx | kCpuAvx2}}) {
    // It has to live while hashes() runs, so it is made first and goes at the end of each pass.
    const NarrowedCpu cpu(features);
    EXPECT_EQ(hashes(stream_, {}), expected_) << features;
  }
}

// The fixture's name becomes the test's name, so it may hold only letters, digits and underscores
// and must not come twice.
INSTANTIATE_TEST_SUITE_P(, Streams, testing::ValuesIn(fixture_names()), [](const auto& test) { return test.param; });

// ---- The same pictures in other company ----

class Sequences : public testing::TestWithParam<Options> {};

// Its units: an IDR picture, then three times a CRA picture with the sets and three pictures that lead it.
const char kOpenGroups[] = "open_groups";

// Drops the half-open range: from 5 to 8 takes out pictures 5, 6 and 7. The list comes by value,
// so the caller's own stays whole.
std::vector<std::string> without(std::vector<std::string> pictures, ptrdiff_t from, ptrdiff_t to) {
  pictures.erase(pictures.begin() + from, pictures.begin() + to);
  return pictures;
}

TEST_P(Sequences, BeginAtEveryCraPicture) {
  // Units are in decoding order, hashes in output order. Entering at unit 5 loses the five
  // pictures before it and the three that lead it, so the first hash left is number 8, the CRA
  // picture itself.
  for (const ptrdiff_t entry : {1, 5, 9}) {
    Stream stream = fixture(kOpenGroups);
    ASSERT_EQ(stream.units[entry].PictureType(), kCra);
    stream.units.erase(stream.units.begin(), stream.units.begin() + entry);
    EXPECT_EQ(hashes(stream, GetParam()), without(judged(kOpenGroups), 0, entry + 3)) << entry;
  }
}

TEST_P(Sequences, BeginAnewAtABrokenLink) {
  Stream stream = fixture(kOpenGroups);
  // The type stands above the lowest bit of a unit's first byte, hence the shift. back() passes
  // over the sets and reaches the picture. Its leading pictures, 5 to 7 in output order, are then
  // not given, while those before the link stay.
  stream.units[5].back().front() = kBla << 1;
  EXPECT_EQ(hashes(stream, GetParam()), without(judged(kOpenGroups), 5, 8));
}

// The same order counts come again, and what leads the second CRA picture must not find the first one's references.
TEST_P(Sequences, BeginAnewBehindTheirEnd) {
  Stream stream = fixture(kOpenGroups);
  // Copied before the end of sequence is added, or the repeated part would end with one too. It
  // also keeps insert() from reading the vector that it is changing.
  const std::vector<AccessUnit> again(stream.units.begin() + 9, stream.units.end());
  stream.units.back().push_back({{kEndOfSequence << 1, 1}});
  stream.units.insert(stream.units.end(), again.begin(), again.end());
  std::vector<std::string> expected = judged(kOpenGroups);
  // Of the four units that come again only the CRA picture is given, so the list grows by one
  // hash.
  expected.push_back(expected.back());
  EXPECT_EQ(hashes(stream, GetParam()), expected);
}

TEST_P(Sequences, GoOnOverUnitsWithoutAPicture) {
  const Stream whole = fixture("slices");
  Stream stream = whole;
  stream.units.clear();
  const AccessUnit sets = {{whole.units[0].begin(), whole.units[0].begin() + 3}};
  // Each unit becomes three: the sets alone, nothing at all, then the unit as it was.
  for (const AccessUnit& unit : whole.units) stream.units.insert(stream.units.end(), {sets, AccessUnit{}, unit});
  EXPECT_EQ(hashes(stream, GetParam()), judged("slices"));
}

TEST_P(Sequences, TakeSetsBetweenSlicesForLaterPictures) {
  Stream stream = fixture("slices");
  const AccessUnit other = fixture("small_blocks").units[0];
  stream.format.words[4] = 4;
  // They go in before the third unit of this picture. The expected hashes are those of the plain
  // stream, so the slices behind them must not change.
  stream.units[3].insert(stream.units[3].begin() + 2, other.begin(), other.begin() + 3);
  EXPECT_EQ(hashes(stream, GetParam()), judged("slices"));
}

TEST_P(Sequences, PassOverWhatStandsBetweenSlices) {
  const std::vector<Nal> others = {
      {{39 << 1, 1, 5, 1, 7, 0x80}},  // SEI
      {{38 << 1, 1, 0xFF, 0x80}},     // filler
      {{62 << 1, 1, 7, 0, 0}},        // unspecified, with zeros of the byte stream behind it
      {{10 << 1, 1, 0x80}},           // reserved for pictures
      {{kSps << 1, 9, 0x0F, 0x80}},   // another view's set, written in another way
      {{1 << 1, 9, 0x80, 0x80}},      // and its picture
      {{0, 0, 1, 38 << 1, 1, 0x80}},  // its start code twice
      {{0, 0, 0, 1, 38 << 1, 1, 0x80}},
  };
  Stream stream = fixture("slices");
  // Before the last unit, so that a slice still has to be decoded after all of them.
  for (AccessUnit& unit : stream.units) unit.insert(unit.end() - 1, others.begin(), others.end());
  EXPECT_EQ(hashes(stream, GetParam()), judged("slices"));
}

TEST_P(Sequences, BearAnyNumberOfEmulationPreventionBytes) {
  // Each picture's last unit grows by 2000 times three bytes, and its hash must stay the same.
  Stream stream = fixture("default");
  for (AccessUnit& unit : stream.units)
    for (int i = 0; i < 2000; ++i) unit.back().insert(unit.back().end(), {0, 0, 3});  // cabac_zero_word
  EXPECT_EQ(hashes(stream, GetParam()), judged("default"));
}

// One decoder, made for the most of everything.
TEST_P(Sequences, ChangeTheirSizesAndDepth) {
  const Format most = {200, 200, {0, 0, 16, 1, 4}};
  std::vector<std::string> pictures;
  std::vector<std::string> expected;
  // The callback reads this through its reference, so it has to describe the stream whose pictures
  // are coming out.
  Format format;
  Player player(most, GetParam(), [&](Picture& picture) {
    // On failure this leaves only the callback; the test itself goes on and fails at the end.
    ASSERT_EQ(picture.result, kOk);
    EXPECT_EQ(picture.record.width, most.width << format.words[3]);
    pictures.push_back(Md5(picture.Cropped(format)));
    EXPECT_EQ(picture.planes[0][picture.record.width * most.height - 1], 0);
  });
  for (const char* name : {"default", "ten_bits", "small_blocks", "nine_bits", "random_9", "lossless"}) {
    const Stream stream = fixture(name);
    format = stream.format;
    for (const AccessUnit& unit : stream.units) player.Decode(unit.Join());
    // Brings out the pictures still held before the next pass changes the format by which they are
    // cropped.
    player.Flush();
    std::ranges::copy(judged(name), std::back_inserter(expected));
  }
  // Compares without regard to order, but every hash must come as often as expected.
  EXPECT_TRUE(std::ranges::is_permutation(pictures, expected));
}

INSTANTIATE_TEST_SUITE_P(, Sequences, testing::ValuesIn(kThreadModes), testing::PrintToStringParamName());

}  // namespace
