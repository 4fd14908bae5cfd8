// Whole recordings against the pictures of their writers and judges.
#include <random>

#include "tests/h264_private/Decoder.h"
#include "tests/h264_private/kernel_cases.h"

namespace {

class Streams : public testing::TestWithParam<PrivateFixture> {
 protected:
  // Read anew for each test, so a test can't see what another did to it.
  const PrivateRecording recording{GetParam().Path()};
  const std::vector<std::string> expected = GetParam().Hashes();
};

TEST_P(Streams, AreExactWithEverySettingOnEveryProcessor) {
  ASSERT_FALSE(expected.empty());
  // A null setter stands for the decoder as it is created. The suffix picks the hashes that belong
  // to the setting.
  const std::pair<const char*, decltype(&H264_SetDeflash)> settings[] = {
      {".md5", nullptr}, {".b_deblock.md5", H264_SetBDeblock}, {".de_noise.md5", H264_SetDeflash}};
  kernel_check::for_each_table(h264_check::current_table, [&](const kernel_check::FeatureSet& set, const auto&) {
    for (const auto& [suffix, setting] : settings) {
      const std::vector<std::string> hashes = GetParam().Hashes(suffix);
      // A recording without hashes for a setting is passed over.
      if (hashes.empty()) continue;
      Decoder decoder(recording);
      if (setting) setting(decoder.Handle(), 1);
      EXPECT_EQ(decoder.Hashes(recording), hashes) << set.name << suffix;
    }
  });
}

TEST_P(Streams, CarryTheirWatermarksAndNoOthers) {
  Decoder decoder(recording);
  // Keyed by the index of the group's first picture in the whole recording, which is why number
  // grows by the pictures of a group and not by one.
  std::map<size_t, ByteString> found;
  size_t number = 0;
  for (const auto& group : recording.groups) {
    decoder.Decode(group);
    if (!decoder.Watermark().empty()) found[number] = decoder.Watermark();
    number += group.pictures.size();
  }
  EXPECT_EQ(found, GetParam().Watermarks());
}

TEST_P(Streams, DoNotDependOnTheirBPictures) {
  for (const int wanted : {-3, 1, 2}) {
    Decoder decoder(recording);
    H264_SetBDecodeNum(decoder.Handle(), wanted);
    size_t first = 0;
    for (PrivateRecording::Group group : recording.groups) {
      // A negative number counts as 0, so -3 leaves just the first picture of a group; 1 leaves
      // two and 2 leaves three.
      const size_t coded = group.pictures.size(), count = std::min<size_t>(coded, std::max(wanted, 0) + 1);
      // Those that are left out aren't read; of those that are wanted here, the first is lost.
      const bool lost = wanted == 2 && coded > 1;
      group.pictures.resize(lost ? 1 : count);
      const std::vector<Planes> pictures = decoder.Decode(group);
      ASSERT_EQ(pictures.size(), lost ? 0 : count);
      for (size_t i = 0; i < pictures.size(); ++i) {
        // The picture coded first in a group is shown last. With 3 coded and 1 wanted, the two
        // results are compared with hashes 0 and 2 of the group. A group that lost its pictures
        // yields none, yet the next must still match, so its first picture has to be decoded all
        // the same.
        EXPECT_EQ(decoder.Hash(pictures[i]), expected.at(first + (i + 1 < count ? i : coded - 1))) << wanted;
      }
      first += coded;
    }
  }
}

// Needs whole pictures, so it is called once on a fresh copy of a group: a picture may be left
// empty here, and the remainders by its size would then divide by zero.
void Damage(PrivateRecording::Group& group, std::mt19937& random) {
  constexpr size_t kHeader = PrivateRecording::kHeaderSize, kLength = 16;
  ByteString& picture = group.pictures[random() % group.pictures.size()];
  switch (random() % 6) {
    case 0:  // cut, and says so
      // The header stays whole, and the new size may be anything from no data to all of it.
      picture.resize(kHeader + random() % (picture.size() - kHeader + 1));
      zelvo::ByteWriter(std::span(picture).subspan(kLength, 4)).U32Le(static_cast<uint32_t>(picture.size() - kHeader));
      break;
    case 1:
      picture.resize(random() % picture.size());
      break;
    case 2:
      picture[random() % kHeader] ^= static_cast<uint8_t>(1 << random() % 8);
      break;
    case 3:  // flags, quantiser or filter
      picture[std::array{8, 12, 13}[random() % 3]] ^= static_cast<uint8_t>(1 << random() % 8);
      break;
    case 4:  // long codes
      // Up to four bytes of zeros, which is 32 zero bits in front of the next code.
      for (size_t at = random() % picture.size(), n = random() % 5; n-- > 0 && at < picture.size();) picture[at++] = 0;
      break;
    default:
      for (int i = 0; i < 3; ++i) picture[random() % picture.size()] = static_cast<uint8_t>(random());
  }
}

// With --gtest_shuffle and --gtest_repeat this is a search.
TEST_P(Streams, DamagedLeaveNothingUnwrittenAndPlayAgain) {
  // Without shuffling the seed is fixed, so a plain run does the same damage each time.
  std::mt19937 random(GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed() : 1);
  // Both decoders get the same input, but their picture buffers start out with different bytes. A
  // sample that is never written would therefore differ between them.
  Decoder one(recording, 0x00), other(recording, 0xFF);
  size_t refused = 0;
  for (unsigned round = 0; round < 8; ++round) {
    for (const Decoder* decoder : {&one, &other}) {
      // Bits 0 and 1 of the round go through all four combinations of the two filters, twice in
      // eight rounds.
      H264_SetBDeblock(decoder->Handle(), round & 1);
      H264_SetDeflash(decoder->Handle(), round & 2);
    }
    for (PrivateRecording::Group group : recording.groups) {
      // Some groups are left out altogether, and of the rest about a quarter is played undamaged,
      // so that decoding also has to go on across gaps.
      if (random() % 8 == 0) continue;
      if (random() % 4 != 0) Damage(group, random);
      const std::vector<Planes> pictures = one.Decode(group);
      ASSERT_TRUE(pictures == other.Decode(group));
      ASSERT_EQ(one.Watermark(), other.Watermark());
      refused += pictures.empty();
    }
  }
  // Proves that the damage was enough for at least one group to be refused.
  EXPECT_GT(refused, 0u);
  H264_SetBDeblock(one.Handle(), 0);
  H264_SetDeflash(one.Handle(), 0);
  // B pictures behind an I picture look at what came before it.
  const auto before_key = static_cast<ptrdiff_t>(recording.groups[0].pictures.size() - 1);
  // Both filters are off again, as expected holds the hashes of plain decoding. If the first group
  // has 3 pictures, 2 are shown before its key frame, and the comparison starts at index 2.
  const std::vector<std::string> again = one.Hashes(recording);
  ASSERT_EQ(again.size(), expected.size());
  EXPECT_TRUE(std::equal(again.begin() + before_key, again.end(), expected.begin() + before_key));
}

INSTANTIATE_TEST_SUITE_P(, Streams, testing::ValuesIn(PrivateFixture::All()), testing::PrintToStringParamName());

}  // namespace
