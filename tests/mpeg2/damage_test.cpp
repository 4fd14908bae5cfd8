/*
 * Gives the decoder streams it must refuse, fields with parts missing and pictures damaged at
 * random. The damage tests take intact pictures from a Stream, alter copies of them and pass these
 * to a Decoder, whose state carries over from call to call. What counts is often what follows the
 * damage: later frames, or a playing of the intact stream, must match the stored sums again.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "tests/mpeg2/mpeg2_player.h"

namespace {

using namespace mpeg2_test;

TEST(Refused, StreamsGiveNoPicture) {
  for (const char* name : {"chroma422", "mpeg1"}) {
    const Stream stream(name);
    ASSERT_EQ(stream.pictures.size(), 3u);
    Decoder decoder(stream);
    for (const Bytes& picture : stream.pictures) EXPECT_EQ(decoder.Decode(picture), kUnsupported) << name;
  }
}

// The frames from number 9 on, an I frame, need none before it.
constexpr int kKeyField = 14;

Sums LastFrames(const Sums& sums) {
  return Sums(sums.end() - 4, sums.end());
}

TEST(DamagedFields, AreNotPairedWithThoseOfOtherFrames) {
  const Stream stream("fields");
  for (int lost = 1; lost < kKeyField; ++lost) {
    std::vector<Bytes> pictures = stream.pictures;
    // Only matrices that the field loads are kept, since later pictures need them.
    std::vector<Bytes> units = Cut(pictures[lost], [](int, int) { return true; });
    // unit[3] is the code behind 0 0 1: 0xB5 marks an extension, and 3 in the upper half of the
    // next byte a quantiser matrix one. A field without such a unit becomes empty.
    std::erase_if(units, [](const Bytes& unit) { return unit[3] != 0xB5 || unit[4] >> 4 != 3; });
    pictures[lost] = Join(units);
    const Sums shown = Decoder(stream).Play(pictures).ToSums();
    // The frame of the lost field is missing as a whole: its other field must not be shown with
    // one of a neighbour.
    ASSERT_EQ(shown.size(), stream.sums.size() - 1) << lost;
    EXPECT_EQ(LastFrames(shown), LastFrames(stream.sums)) << lost;
  }
}

TEST(DamagedFields, DoNotSwallowTheHeaderBehindThem) {
  const Stream stream("fields");
  for (size_t cut = 1; cut < 40; ++cut) {
    Bytes first = stream.pictures[0];
    first.resize(first.size() - cut);
    EXPECT_EQ(Decoder(stream).Decode(Join({first, stream.pictures[1]})), kCodecOk) << cut;
  }
}

void Damage(Bytes& picture, const Stream& stream, std::mt19937& random) {
  const size_t at = random() % picture.size();
  switch (random() % 6) {
    case 0:
      // Keeps at least one byte, so the picture never becomes empty.
      picture.resize(at + 1);
      break;
    case 1:  // headers, and with them the range of vectors
      // at % 20 is never above at, so the index also holds in pictures shorter than 20 bytes.
      picture[at % 20] ^= static_cast<uint8_t>(1 << random() % 8);
      break;
    case 2: {
      const Bytes& other = stream.pictures[random() % stream.pictures.size()];
      picture.resize(at + 1);
      // The tail starts at any byte of the other picture, so it may begin in the middle of a
      // slice.
      picture.insert(picture.end(), other.begin() + static_cast<ptrdiff_t>(random() % other.size()), other.end());
      break;
    }
    case 3:
      std::generate(picture.begin() + static_cast<ptrdiff_t>(at), picture.end(), [&] { return random() | random(); });
      break;
    default:
      for (int i = 0; i < 8; ++i) picture[random() % picture.size()] ^= static_cast<uint8_t>(1 << random() % 8);
  }
}

// Each repetition (--gtest_repeat) tries other damage.
TEST(DamagedStreams, LeaveADecoderThatIsExactAgain) {
  // Static, so that repetitions within one process go on in the sequence instead of starting it
  // again. It has the default seed, so each new process begins with the same damage.
  static std::mt19937 random;
  std::map<int32_t, int> results;
  for (const char* name : {"cropped", "interlaced", "dual_prime", "random0", "random1", "fields", "wide"}) {
    const Stream stream(name);
    Decoder decoder(stream);
    for (int round = 0; round < 30; ++round) {
      for (Bytes picture : stream.pictures) {
        Damage(picture, stream, random);
        ++results[decoder.Decode(picture)];
      }
      // The same decoder plays the whole intact stream after each round, so references or matrices
      // left by damaged pictures would show up in the sums.
      ASSERT_EQ(decoder.Play(stream.pictures).ToSums(), stream.sums) << name << ", round " << round;
    }
  }
  // Guards the test itself: each of the three outcomes must have come up at least once.
  for (const int32_t result : {int32_t{kCodecOk}, kDamaged, kUnsupported}) EXPECT_GT(results[result], 0);
}

}  // namespace
