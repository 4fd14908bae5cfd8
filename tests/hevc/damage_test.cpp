// Damaged streams: nothing may be read or written where it shouldn't, which the sanitizers see, nothing may hang, and
// the next intact key frame is exact. Each repetition goes on with new damage: --gtest_repeat=1000 searches for long.
#include <gtest/gtest.h>

#include <random>

#include "tests/hevc/fixtures.h"

using namespace hevc_player;

namespace {

// The parameter is a thread mode, so each test here runs with frame threads and with row threads.
class Damage : public testing::TestWithParam<Options> {};

// The fixture has four slices a picture and an IDR picture in every four.
TEST_P(Damage, FailsThePictureAndThoseThatReferToIt) {
  // Each row spoils unit 5 in place. The second argument is unit 6, from which the case with two
  // pictures borrows a first slice. The lambdas capture nothing, so they convert to plain function
  // pointers.
  const struct {
    const char* name;
    void (*spoil)(AccessUnit& unit, const AccessUnit& next);
  } kCases[] = {
      {"first slice lost", [](AccessUnit& unit, const AccessUnit&) { unit.erase(unit.begin()); }},
      {"middle slice lost", [](AccessUnit& unit, const AccessUnit&) { unit.erase(unit.begin() + 1); }},
      {"last slice lost", [](AccessUnit& unit, const AccessUnit&) { unit.pop_back(); }},
      {"slice twice", [](AccessUnit& unit, const AccessUnit&) { unit.push_back(Nal(unit.back())); }},
      {"last byte lost", [](AccessUnit& unit, const AccessUnit&) { unit.back().pop_back(); }},
      {"slice cut", [](AccessUnit& unit, const AccessUnit&) { unit[2].resize(unit[2].size() / 2); }},
      {"header cut", [](AccessUnit& unit, const AccessUnit&) { unit[0].resize(4); }},
      {"two pictures", [](AccessUnit& unit, const AccessUnit& next) { unit.push_back(next[0]); }},
      {"slices of two types", [](AccessUnit& unit, const AccessUnit&) { unit[1][0] = 0; }},
      {"forbidden bit", [](AccessUnit& unit, const AccessUnit&) { unit[3][0] |= 0x80; }},
      {"no temporal identifier", [](AccessUnit& unit, const AccessUnit&) { unit[3][1] = 0; }},
  };
  const Stream stream = fixture("slices");
  std::vector<Outcome> expected = play(stream.format, stream.units, {});
  // Key frames are units 0, 4 and 8. Damage to unit 5 must fail 5 and also 6 and 7, which depend
  // on it, while 8 and the units before 5 come out as they do without damage. A failed unit has
  // order count 0 and no MD5, the way play() records it.
  std::fill(expected.begin() + 5, expected.begin() + 8, Outcome{kFatal, 0, ""});
  for (const auto& test : kCases) {
    std::vector<AccessUnit> units = stream.units;
    test.spoil(units[5], units[6]);
    EXPECT_TRUE(play(stream.format, units, GetParam()) == expected) << test.name;
  }
}

// Damages or drops one NAL unit picked at random, or puts a stray one before it. The access unit
// must not be empty, as below() divides by its size. A NAL that stays keeps at least one byte, so
// it can be spoiled again and Join() can still read its type.
void spoil(AccessUnit& unit, const Stream& other, std::mt19937& random) {
  const auto below = [&](size_t limit) { return static_cast<ptrdiff_t>(random() % limit); };
  const auto place = unit.begin() + below(unit.size());
  Nal& nal = *place;
  const auto flip = [&](size_t among) { nal[below(std::min(among, nal.size()))] ^= 1 << below(8); };
  switch (below(8)) {
    case 0:
    case 1:
      return flip(nal.size());
    case 2:
    case 3:
      // Aims at the headers: the first 12 bytes of a slice or the first 40 of anything else, which
      // flip() lowers to the size of a shorter NAL.
      return flip(nal.IsSlice() ? 12 : 40);
    case 4:
      return nal.resize(1 + below(nal.size()));
    case 5:
      std::fill(nal.begin() + below(nal.size()), nal.end(), below(2) ? 0xFF : 0x01);
      return;
    case 6:
      unit.erase(place);
      return;
    default:  // a set or a slice of a stream with other sizes
      const AccessUnit& stray = other.units[below(2) ? 0 : below(other.units.size())];
      unit.insert(place, stray[below(stray.size())]);
  }
}

TEST_P(Damage, LeavesTheNextKeyFrameWhole) {
  static const std::vector<std::string> names = fixture_names();
  static const std::vector<Stream> streams = [] {
    std::vector<Stream> all;
    std::ranges::transform(names, std::back_inserter(all), fixture);
    return all;
  }();
  static unsigned seed = 0;
  size_t failed = 0;
  size_t altered = 0;  // pictures that came out, though not as they were
  for (size_t round = 0; round < 3 * streams.size(); ++round) {
    std::mt19937 random(++seed);
    const Stream& stream = streams[round % streams.size()];
    const auto length = std::min<ptrdiff_t>(std::ssize(stream.units), 10);
    std::vector<AccessUnit> units(stream.units.begin(), stream.units.begin() + length);
    for (unsigned count = 1 + random() % 3; count > 0; --count)
      if (AccessUnit& unit = units[random() % units.size()]; !unit.empty())
        spoil(unit, streams[random() % streams.size()], random);
    // An intact key frame and its successor close the run; both must come out right, whatever
    // happened before them.
    units.insert(units.end(), stream.units.begin(), stream.units.begin() + 2);

    // Room for others lets their sets in.
    Format format = stream.format;
    const bool roomy = random() % 3 == 0;
    // The decoder is then made larger than the stream, while Cropped() still gets the stream's own
    // format, so the MD5s stay comparable.
    if (roomy) format = {208, 208, {0, 0, 16, 1, 4}};
    std::vector<std::string> pictures;
    {
      // The inner scope ends the player, and its destructor waits for the remaining callbacks
      // before the pictures are counted.
      Player player(format, GetParam(), [&](Picture& picture) {
        failed += picture.result == kFatal;
        pictures.push_back(picture.result == kOk ? Md5(picture.Cropped(stream.format)) : "");
      });
      for (const AccessUnit& unit : units) player.Decode(unit.Join());
    }
    const std::vector<std::string> right = judged(names[round % streams.size()]);
    const auto is_right = [&](const std::string& md5) { return std::ranges::count(right, md5) > 0; };
    ASSERT_EQ(pictures.size(), units.size()) << seed;
    ASSERT_TRUE(std::all_of(pictures.end() - 2, pictures.end(), is_right))
        << names[round % streams.size()] << " " << seed;
    altered += std::ranges::count_if(pictures, [&](const std::string& md5) { return !md5.empty() && !is_right(md5); });
  }
  // These two guard the test itself: over all rounds the damage must really fail pictures and
  // change others, or the checks above would prove little.
  EXPECT_GT(failed, streams.size());
  EXPECT_GT(altered, 0u);
}

INSTANTIATE_TEST_SUITE_P(, Damage, testing::ValuesIn(kThreadModes), testing::PrintToStringParamName());

}  // namespace
