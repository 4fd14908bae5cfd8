// A few bytes that claim much: they cost little, and come to an end.
#include <gtest/gtest.h>

#include <ctime>
#include <fstream>

#include "common/Sanitizers.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"

namespace {

using writers::ByteString;

const std::string kData = TEST_DATA_DIR "/hostile/";

// What the process spends while the object lives.
class Cost {
 public:
  Cost() {
    std::ofstream("/proc/self/clear_refs") << 5;  // the peak starts anew
    peak_ = Mebibytes("VmHWM:");
  }

  void ExpectBelow(double seconds, long mebibytes) const {
#if ZELVO_ADDRESS_SANITIZER || ZELVO_THREAD_SANITIZER
    constexpr int kFactor = 8;
#else
    constexpr int kFactor = 1;
#endif
    EXPECT_LT(Seconds() - seconds_, seconds * kFactor);
    EXPECT_LT(Mebibytes("VmHWM:") - peak_, mebibytes * kFactor);
  }

 private:
  static double Seconds() {
    return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
  }
  static long Mebibytes(const std::string& name) {
    std::ifstream status("/proc/self/status");
    long kibibytes = 0;
    for (std::string word; status >> word && word != name;) {
    }
    status >> kibibytes;
    return kibibytes >> 10;
  }

  const double seconds_ = Seconds();
  long peak_ = 0;
};

// Answers the pictures, once the end has come.
std::vector<uint32_t> PlayStream(const ByteString& stream) {
  Player player;
  EXPECT_TRUE(Zelvo_OpenStream(player.Port(), stream.data(), kMediaHeaderSize, 1 << 20));
  player.Collect(1, false);
  EXPECT_TRUE(Zelvo_Play(player.Port(), nullptr));
  player.Push({stream.begin() + kMediaHeaderSize, stream.end()}, 1);
  EXPECT_TRUE(player.WaitForEnd());
  return player.Checksums();
}

std::string Ue(uint32_t value) {
  std::string bits;
  for (uint32_t rest = value + 1; rest != 0; rest >>= 1) bits.insert(bits.begin(), rest & 1 ? '1' : '0');
  return std::string(bits.size() - 1, '0') + bits;
}

ByteString Unit(uint8_t header, std::string bits) {
  ByteString unit = {0, 0, 0, 1, header};
  bits += '1';
  bits.append(-bits.size() % 8, '0');
  for (size_t at = 0; at < bits.size(); at += 8) {
    const auto byte = static_cast<uint8_t>(std::stoul(bits.substr(at, 8), nullptr, 2));
    if (byte <= 3 && unit.back() == 0 && unit.end()[-2] == 0) unit.push_back(3);
    unit.push_back(byte);
  }
  return unit;
}

// An H.264 key frame 8192 samples wide, with five reference frames: one macroblock, then skips up to the last but one.
ByteString FailsAtItsEnd(uint32_t rows) {
  return Unit(0x67, "010011010000000000011110" + Ue(0) + Ue(0) + Ue(2) + Ue(5) + "0" + Ue(511) + Ue(rows - 1) + "1100")
      .Add(Unit(0x68, "1100111000111000"))
      .Add(Unit(0x61, Ue(0) + Ue(2) + "1000001" + Ue(3) + "111"))
      .Add(Unit(0x61, Ue(1) + Ue(0) + "100000001" + Ue(512 * rows - 2)));
}

TEST(Hostile, ReferencesBeyondEveryLevelCostNothing) {
  for (const char* name : {"huge_picture.ps", "huge_pictures_in_turn.ps"}) {
    const Cost cost;
    EXPECT_TRUE(PlayStream(writers::ReadFile(kData + name)).empty());
    cost.ExpectBelow(0.5, 32);
  }
}

TEST(Hostile, HugePicturesThatFailAtTheirEndAreNotTriedAgainAndAgain) {
  const Clip& clip = Clips().front();
  Camera camera = {.width = clip.width, .height = clip.height};
  for (uint32_t i = 0; i < 30; ++i) camera.video.push_back({FailsAtItsEnd(272 - i % 2), 'I', i});
  for (writers::ElementaryFrame frame : clip.Read().frames) {
    frame.place += 30;
    camera.video.push_back(frame);
  }
  const Cost cost;
  EXPECT_EQ(PlayStream(camera.File()), clip.Pictures());
  cost.ExpectBelow(5, 256);
}

TEST(Hostile, StreamOfAnUnknownContainerEnds) {
  constexpr size_t kContainerAt = 8;
  ByteString stream = writers::ReadFile(kData + "unknown_container.bin");
  for (const uint8_t container : {uint8_t{9}, uint8_t{0}, uint8_t{6}}) {
    stream[kContainerAt] = container;
    EXPECT_TRUE(PlayStream(stream).empty());
  }
  // More than the buffer holds.
  EXPECT_TRUE(PlayStream(stream.Fill(0, 3 << 20)).empty());
}

TEST(Hostile, SamplesBehindTheEndOfAFileCostNothing) {
  const Cost cost;
  Player player;
  player.Collect(1, false);
  ASSERT_TRUE(player.OpenIndexed((kData + "samples_behind_end.mp4").c_str()));
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  EXPECT_TRUE(player.WaitForEnd());
  EXPECT_EQ(player.Pictures().size(), 1u);
  cost.ExpectBelow(0.5, 32);
}

}  // namespace
