// Worth most under the sanitizers. With --gtest_repeat each round damages differently.
#include <gtest/gtest.h>

#include <random>

#include "tests/support/Md5.h"
#include "tests/svac/Decoder.h"

namespace svac_test {
namespace {

const char* const kNames[] = {"deblock_vlc", "deblock_arithmetic",   "fields_vlc", "fields_arithmetic", "regions",
                              "layers",      "layers_regions_fields"};

// The first access unit has to decode exactly, whatever the decoder went through before. A failed
// assertion leaves only this function, not the test that calls it.
void ExpectRecovery(Decoder& decoder, const Stream& stream) {
  ASSERT_EQ(decoder.Decode(stream.units[0]), kCodecOk);
  ASSERT_EQ(Md5(decoder.Picture()), stream.hashes[0]);
}

TEST(Damage, ACutPictureIsRefusedUnlessNextToNothingIsMissing) {
  for (const char* name : {"deblock_arithmetic", "fields_arithmetic", "deblock_vlc"}) {
    const Stream stream(name);
    Decoder decoder(stream.format);
    for (const Bytes& unit : {stream.units[0], stream.units[1]}) {
      for (size_t size = 0; size < unit.size(); ++size) {
        // The same decoder takes all the cuts, from an empty unit on. Of 1000 bytes, a cut to 900
        // must still be refused, while 901 or more may pass.
        const uint32_t result = decoder.Decode({unit.data(), unit.data() + size});
        // Without a checksum, a few last macroblocks of noise can't be told from good ones.
        ASSERT_TRUE(result != kCodecOk || unit.size() - size < 100)
            << name << " cut to " << size << " of " << unit.size();
      }
      ExpectRecovery(decoder, stream);
    }
  }
}

TEST(Damage, ALostSliceIsNoticed) {
  for (const char* name : kNames) {
    const Stream stream(name);
    Decoder decoder(stream.format);
    for (const Bytes& access_unit : stream.units) {
      const std::vector<Bytes> units = Split(access_unit);
      for (size_t lost = 0; lost < units.size(); ++lost) {
        // Units are of one kind if their types agree, so the slices of another layer don't count
        // as company for the lost one.
        const auto same_kind = [&](const Bytes& unit) { return TypeOf(unit) == TypeOf(units[lost]); };
        // A whole layer may be left out.
        if (!IsSlice(units[lost]) || std::ranges::count_if(units, same_kind) == 1) continue;
        // Each slice is taken from a fresh copy, so that exactly one is missing at a time.
        std::vector<Bytes> rest = units;
        rest.erase(rest.begin() + static_cast<ptrdiff_t>(lost));
        EXPECT_EQ(decoder.Decode(Join(rest)), kCodecDamagedData) << name;
      }
    }
    ExpectRecovery(decoder, stream);
  }
}

// Two decoders in differently dirty memory agree only if neither reads what it hasn't written.
TEST(Damage, LeavesNoTraceOfOldMemoryAndEndsAtARefreshPicture) {
  // Static, so that a repetition in the same process goes on with new numbers instead of starting
  // from the seed again.
  static std::mt19937 random(1);
  std::vector<Stream> streams(std::begin(kNames), std::end(kNames));
  int accepted = 0, refused = 0;
  for (int round = 0; round < 140; ++round) {
    const Stream& stream = streams[round % streams.size()];
    Decoder decoder(stream.format, 0x11), twin(stream.format, 0xFF);
    for (const Bytes& access_unit : stream.units) {
      std::vector<Bytes> units = Split(access_unit);
      Bytes& unit = units[random() % units.size()];
      const Stream& other = streams[random() % streams.size()];
      const std::vector<Bytes> foreign = Split(other.units[random() % 2]);
      // Any place from the header byte on; the start code stays whole, so the unit is still found.
      const size_t at = 3 + random() % (unit.size() - 3);
      // The seventh value, 6, has no case and leaves the access unit as it was.
      switch (random() % 7) {
        case 0:
          unit[at] ^= 1 << random() % 8;
          break;
        case 1:  // in the header
          // Folds the place into the bytes 3 to 8: 20 becomes 3 + 17 % 6 = 8. The result is never
          // beyond at, so it stays inside short units too.
          unit[3 + (at - 3) % 6] ^= 1 << random() % 8;
          break;
        case 2:
          std::fill(unit.begin() + static_cast<ptrdiff_t>(at), unit.end(), random() % 2 ? 0xFF : 0);
          break;
        case 3:
          unit = foreign[random() % foreign.size()];
          break;
        case 4:
          // Puts up to two leading units of another stream in front. The insertion may move the
          // elements, so unit must not be used after it.
          units.insert(units.begin(), foreign.begin(), foreign.begin() + std::min<ptrdiff_t>(2, std::ssize(foreign)));
          break;
        case 5:
          std::swap(unit, units[random() % units.size()]);
          break;
      }
      const uint32_t result = decoder.Decode(Join(units));
      ASSERT_EQ(twin.Decode(Join(units)), result);
      // Refused pictures are compared too, since what they leave behind must not depend on old
      // memory either.
      ASSERT_TRUE(decoder.Picture() == twin.Picture()) << "round " << round;
      ++(result == kCodecOk ? accepted : refused);
    }
    ExpectRecovery(decoder, stream);
  }
  // Guards the test itself: damage that was nearly always refused, or nearly always accepted,
  // would leave one of the paths untried.
  EXPECT_GT(accepted, 100);
  EXPECT_GT(refused, 100);
}

}  // namespace
}  // namespace svac_test
