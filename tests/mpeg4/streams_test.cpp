/*
 * Plays stored streams and compares the pictures with known hashes, with each other or with those
 * of an undisturbed decoder. The streams are decoded with narrowed CPU features as well, damaged
 * at random, and entered at a later key frame. The watermark is followed through whole, cut and
 * unmarked frames.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "common/CpuFeatures.h"
#include "tests/mpeg4/mpeg4_player.h"
#include "tests/support/Md5.h"

namespace mpeg4_test {
namespace {

// The parameter is the name that the .m4v and the .md5 file share.
class Streams : public testing::TestWithParam<const char*> {};

TEST_P(Streams, GiveTheJudgesPictures) {
  const std::vector<std::string> expected = ReadHashes(GetParam());
  ASSERT_FALSE(expected.empty());
  // With SSE2 alone the quarter-sample passes are the portable ones.
  for (const unsigned features : {CpuFeatures(), unsigned{kCpuMmx | kCpuSse | kCpuSse2}}) {
    // Has to be in force before Play makes its decoder and until the last picture.
    const NarrowedCpu cpu(features);
    std::vector<std::string> hashes;
    for (const Bytes& picture : Play(ReadFrames(GetParam()))) hashes.push_back(Md5(picture));
    EXPECT_EQ(hashes, expected);
  }
}

TEST_P(Streams, AreExactAgainFromTheKeyFrameBehindDamage) {
  // Counts on over all streams and repetitions in one process. Each run of the body gets another
  // seed, yet the same sequence of tests always damages the same bytes.
  static unsigned repetition = 0;
  std::mt19937 random(repetition++);
  const std::vector<Bytes> frames = ReadFrames(GetParam());
  Decoder intact = Decoder::For(frames[0]), decoder = Decoder::For(frames[0]);
  ASSERT_EQ(intact.Decode(frames[0]), kCodecOk);
  // The search for a watermark is on so that it meets the damaged frames too.
  MP4DEC_SetDetectWatermark(decoder.handle, 1);
  int refused = 0, taken = 0;
  for (int round = 0; round < 30; ++round) {
    // Taken by value: the damage must not reach the frames of the next round.
    for (Bytes frame : frames) {
      const size_t at = random() % frame.size();
      switch (random() % 4) {
        case 0:
          // At position 0 nothing is left, so empty input is tried as well.
          frame = Bytes(frame.begin(), frame.begin() + static_cast<ptrdiff_t>(at));
          break;
        case 1:
          std::generate_n(&frame[at], std::min<size_t>(frame.size() - at, 8), [&] { return random(); });
          break;
        default:
          frame[at] ^= static_cast<uint8_t>(1 << random() % 8);
      }
      ++(decoder.Decode(frame) == kCodecOk ? taken : refused);
    }
    // The first frame brings its headers along, so it also has to undo whatever a damaged header
    // has set.
    ASSERT_EQ(decoder.Decode(frames[0]), kCodecOk);
    ASSERT_EQ(decoder.picture, intact.picture) << "round " << round;
  }
  // Both outcomes must occur, or the damage was too heavy or too light to try anything.
  EXPECT_GT(refused, 0);
  EXPECT_GT(taken, 0);
}

INSTANTIATE_TEST_SUITE_P(, Streams,
                         testing::Values("four_vectors", "quarter_samples", "top_field_first", "bottom_field_first",
                                         "changing_quantiser", "own_matrices", "long_codes", "cut_macroblocks",
                                         "skipped", "whole_seconds", "other_encoder", "random_0", "random_3",
                                         "random_5", "random_6", "random_9", "random_14", "watermark"),
                         [](const auto& stream) { return std::string(stream.param); });

TEST(IntegerTransform, StaysNearTheOther) {
  const std::vector<Bytes> frames = ReadFrames("four_vectors"), exact = Play(frames);
  // Declared after the exact pictures were made, so it narrows just the second run.
  const NarrowedCpu cpu(0);
  const std::vector<Bytes> portable = Play(frames);
  EXPECT_NE(portable, exact);
  for (size_t i = 0; i < exact.size(); ++i) {
    // The key picture may be off by 1. Later ones are predicted from pictures that are already
    // off, so they get 3.
    EXPECT_TRUE(std::ranges::equal(portable[i], exact[i], [&](int a, int b) { return std::abs(a - b) <= (i ? 3 : 1); }))
        << i;
  }
}

// The first B-VOPs behind the key frame lack a reference, and their times say nothing about the length of a frame.
TEST(Fields, AreExactFromALaterKeyFrameOn) {
  std::vector<Bytes> frames = ReadFrames("top_field_first");
  const std::vector<Bytes> all = Play(frames);
  frames.erase(frames.begin(),
               std::find_if(frames.begin() + 1, frames.end(), [](auto& f) { return TypeOf(f) == 'I'; }));
  const std::vector<Bytes> later = Play(frames);
  ASSERT_EQ(std::string({TypeOf(frames[1]), TypeOf(frames[2]), TypeOf(frames[3]), TypeOf(frames[4])}), "BBPB");
  // Compared from the back. The two B-VOPs behind the key frame are shown in front of it, so
  // leaving out the last two of the reversed list skips exactly those.
  EXPECT_TRUE(std::equal(later.rbegin(), later.rend() - 2, all.rbegin()));
}

TEST(Watermark, IsHandedOutOnlyWhenWhole) {
  const std::vector<Bytes> frames = ReadFrames("watermark");
  Decoder decoder = Decoder::For(frames[0]);
  ASSERT_EQ(decoder.Decode(frames[0]), kCodecOk);
  MP4DEC_SetDetectWatermark(decoder.handle, 1);
  EXPECT_EQ(decoder.Watermark(), "");
  // Two thirds of the frame: enough for part of the mark, but the part must not be handed out.
  EXPECT_EQ(decoder.Decode({frames[0].begin(), frames[0].begin() + std::ssize(frames[0]) * 2 / 3}), kCodecDamagedData);
  EXPECT_EQ(decoder.Watermark(), "");
  for (const Bytes& frame : frames) {
    ASSERT_EQ(decoder.Decode(frame), kCodecOk);
    EXPECT_EQ(decoder.Watermark(), "camera 7");
  }
  MP4DEC_SetDetectWatermark(decoder.handle, 0);
  EXPECT_EQ(decoder.Watermark(), "");

  // A stream without a mark must not yield one even with the search on.
  Decoder unmarked(96, 64);
  MP4DEC_SetDetectWatermark(unmarked.handle, 1);
  Play(unmarked, ReadFrames("four_vectors"));
  EXPECT_EQ(unmarked.Watermark(), "");
}

}  // namespace
}  // namespace mpeg4_test
