// A few bytes that claim much: they cost little, and come to an end.
#include <gtest/gtest.h>

#include <ctime>
#include <fstream>

#include "common/MediaTypes.h"
#include "common/Sanitizers.h"
#include "tests/player/BadTables.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/writers/Avi.h"
#include "tests/writers/Mp4.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using writers::ByteString;

const std::string kData = TEST_DATA_DIR "/hostile/";

// What the process spends while the object lives.
class Cost {
 public:
  Cost() {
    // The temporary stream closes at the end of this statement, so the reset has happened before
    // the next line reads the peak as the baseline.
    std::ofstream("/proc/self/clear_refs") << 5;  // the peak starts anew
    peak_ = Mebibytes("VmHWM:");
  }

  // Processor time of the whole process: the player's threads count, waiting doesn't.
  double Spent() const { return Seconds() - seconds_; }
  void ExpectBelow(double seconds, long mebibytes) const {
#if ZELVO_ADDRESS_SANITIZER || ZELVO_THREAD_SANITIZER
    constexpr int kFactor = 8;
#else
    constexpr int kFactor = 1;
#endif
    EXPECT_LT(Spent(), seconds * kFactor);
    EXPECT_LT(Mebibytes("VmHWM:") - peak_, mebibytes * kFactor);
  }

 private:
  static double Seconds() {
    return static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
  }
  static long Mebibytes(const std::string& name) {
    std::ifstream status("/proc/self/status");
    long kibibytes = 0;
    // Goes word by word up to the label, behind which the number stands. Without the label the
    // last read fails and leaves 0.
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
  // The header is handed over apart from the data, so the stream must be at least kMediaHeaderSize
  // bytes long.
  EXPECT_TRUE(Zelvo_OpenStream(player.Port(), stream.data(), kMediaHeaderSize, 1 << 20));
  player.Collect(1, false);
  EXPECT_TRUE(Zelvo_Play(player.Port(), nullptr));
  player.Push({stream.begin() + kMediaHeaderSize, stream.end()}, 1);
  EXPECT_TRUE(player.WaitForEnd());
  return player.Checksums();
}

// Exp-Golomb code: value + 1 in binary, behind one zero fewer than it has digits, so 5 becomes 110
// and then 00110. The largest uint32_t would wrap to 0 and leave no digits.
std::string Ue(uint32_t value) {
  std::string bits;
  for (uint32_t rest = value + 1; rest != 0; rest >>= 1) bits.insert(bits.begin(), rest & 1 ? '1' : '0');
  return std::string(bits.size() - 1, '0') + bits;
}

// Closes the bits with a stop bit and fills the last byte with zeros: 13 bits, stop bit included,
// get 3 more, as -13 % 8 is 3 for unsigned numbers.
ByteString Unit(uint8_t header, std::string bits) {
  ByteString unit = {0, 0, 0, 1, header};
  bits += '1';
  bits.append(-bits.size() % 8, '0');
  for (size_t at = 0; at < bits.size(); at += 8) {
    const auto byte = static_cast<uint8_t>(std::stoul(bits.substr(at, 8), nullptr, 2));
    // Behind two zero bytes a value up to 3 could be read as part of a start code, so a 3 goes in
    // between: 0 0 1 becomes 0 0 3 1.
    if (byte <= 3 && unit.back() == 0 && unit.end()[-2] == 0) unit.push_back(3);
    unit.push_back(byte);
  }
  return unit;
}

// An H.264 key frame 8192 samples wide, with five reference frames: one macroblock, then skips up to the last but one.
std::vector<ByteString> UnitsThatFail(uint32_t rows) {
  // Sizes are counted in macroblocks of 16 samples, less one: 512 across are 8192 samples, 272
  // rows are 4352.
  const std::string size = Ue(511) + Ue(rows - 1);
  // The last unit begins at macroblock 1 and skips 512 * rows - 2 of them: with 272 rows it
  // reaches number 139262, and 139263, the last, is missing.
  return {Unit(0x67, "010011010000000000011110" + Ue(0) + Ue(0) + Ue(2) + Ue(5) + "0" + size + "1100"),
          Unit(0x68, "1100111000111000"), Unit(0x61, Ue(0) + Ue(2) + "1000001" + Ue(3) + "111"),
          Unit(0x61, Ue(1) + Ue(0) + "100000001" + Ue(512 * rows - 2))};
}

ByteString FailsAtItsEnd(uint32_t rows) {
  ByteString frame;
  for (const ByteString& unit : UnitsThatFail(rows)) frame.Add(unit);
  return frame;
}

// With as much padding as makes it worth decoding.
const ByteString kPadding = ByteString{0, 0, 0, 1, 0x0C}.Fill(0xFF, 2275);

// All samples are the same bytes.
ByteString SharedSamples(uint32_t count) {
  const std::vector<ByteString> units = UnitsThatFail(272);
  const auto without_code = [](const ByteString& unit) { return ByteString(unit.begin() + 4, unit.end()); };
  writers::SharedSamples movie{.samples = count, .time_scale = 25, .keys = {}, .data = {}};
  // The parameter sets go into the sample description, so the sample holds just the two slices and
  // the padding, each behind a length of 4 bytes that replaces its start code.
  for (const ByteString& unit : {units[2], units[3], kPadding}) {
    movie.data.Big(unit.size() - 4, 4).Add(without_code(unit));
  }
  movie.sample_size = static_cast<uint32_t>(movie.data.size());
  const writers::VideoEntry entry{.width = 8192, .height = 4352};
  movie.descriptions = writers::Table("stsd", 1, entry.WriteH264(without_code(units[0]), without_code(units[1])));
  // From chunk 1 on there is one sample a chunk, with description 1; this single entry covers
  // every chunk.
  movie.runs = writers::Table("stsc", 1, ByteString().Big(1, 4).Big(1, 4).Big(1, 4));
  ByteString places;
  // Each entry points at the same data, so another sample adds 4 bytes to this table and no
  // picture data.
  for (uint32_t i = 0; i < count; ++i) places.Big(writers::SharedSamples::kData, 4);
  movie.chunks = writers::Table("stco", count, places);
  return movie.File();
}

// So are all chunks.
ByteString SharedChunk(uint32_t count) {
  return writers::WriteSharedChunk(8192, 4352, FailsAtItsEnd(272).Add(kPadding), count);
}

TEST(Hostile, ReferencesBeyondEveryLevelCostNothing) {
  for (const char* name : {"huge_picture.ps", "huge_pictures_in_turn.ps"}) {
    // Begun anew for each file, before the file is read, so its bytes count too.
    const Cost cost;
    EXPECT_TRUE(PlayStream(writers::ReadFile(kData + name)).empty());
    cost.ExpectBelow(0.5, 32);
  }
}

TEST(Hostile, HugePicturesThatFailAtTheirEndAreNotTriedAgainAndAgain) {
  const Clip& clip = Clips().front();
  Camera camera = {.width = clip.width, .height = clip.height};
  // The height alternates between 272 and 271 rows, so each picture differs in size from the one
  // before.
  for (uint32_t i = 0; i < 30; ++i) camera.video.push_back({FailsAtItsEnd(272 - i % 2), 'I', i});
  for (writers::ElementaryFrame frame : clip.Read().frames) {
    frame.place += 30;
    camera.video.push_back(frame);
  }
  const Cost cost;
  EXPECT_EQ(PlayStream(camera.File()), clip.Pictures());
  // A 4:2:0 picture of 8192 by 4352 takes 51 MiB, so the limit leaves room for five of them at
  // most.
  cost.ExpectBelow(5, 256);
}

TEST(Hostile, FramesThatShareTheirBytesPayOnce) {
  for (const auto make : {SharedSamples, SharedChunk}) {
    // Both counts have the same limit, so a cost for each frame would show with 900.
    for (const uint32_t frames : {300, 900}) {
      const writers::TemporaryFile file(make(frames));
      // Starts once the file is written, so making it isn't counted.
      const Cost cost;
      Player player;
      ASSERT_TRUE(Zelvo_OpenFile(player.Port(), file.Path()));
      player.Collect(1, false);
      ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
      EXPECT_TRUE(player.WaitForEnd());
      EXPECT_TRUE(player.Pictures().empty());
      cost.ExpectBelow(5, 256);
    }
  }
}

TEST(Hostile, SeeksDecodeFewKeyFramesThatAreLate) {
  const writers::TemporaryFile file(LateKeyFrames(600));
  const Cost cost;
  Player player;
  ASSERT_TRUE(player.OpenIndexed(file.Path()));
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  EXPECT_TRUE(Zelvo_SetPlayedTimeEx(player.Port(), 20'000));
  cost.ExpectBelow(1, 256);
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

// Answers the processor time that it takes, in seconds.
double PlayBadTables(const BadTables& tables, uint32_t times) {
  constexpr size_t kMebibyte = 1 << 20;
  const ByteString bytes = tables.make(times * tables.count);
  const writers::TemporaryFile file(bytes);
  const Cost cost;
  Player player;
  player.Collect(1, false);
  if (tables.way == BadTables::kFile) {
    // A refusal to open is fine too; then just the cost is checked.
    if (player.OpenIndexed(file.Path())) {
      EXPECT_TRUE(Zelvo_Play(player.Port(), nullptr));
      EXPECT_TRUE(player.WaitForEnd());
      Zelvo_SetPlayPos(player.Port(), 0.9f);
      if (Zelvo_ReversePlay(player.Port())) std::this_thread::sleep_for(std::chrono::milliseconds(20));
      Zelvo_Stop(player.Port());
      uint32_t index_size = 0;
      Zelvo_GetRefValue(player.Port(), nullptr, &index_size);
    }
  } else {
    const bool has_header = tables.way == BadTables::kStream;
    const std::span<const uint8_t> header = std::span(bytes).first(has_header ? kMediaHeaderSize : 0);
    EXPECT_TRUE(Zelvo_OpenStream(player.Port(), header.data(), static_cast<uint32_t>(header.size()), 4 * kMebibyte));
    Zelvo_SetDisplayBuf(player.Port(), 1);  // pictures are shown as they come
    EXPECT_EQ(Zelvo_Play(player.Port(), nullptr), 1);
    for (std::span<const uint8_t> rest = std::span(bytes).subspan(header.size()); !rest.empty();) {
      const auto piece = rest.first(std::min(rest.size(), kMebibyte));
      const auto size = static_cast<uint32_t>(piece.size());
      // A piece that is refused for lack of room is offered again. The span moves on even after a
      // failed wait, so the loop ends.
      EXPECT_TRUE(WaitFor([&] { return Zelvo_InputData(player.Port(), piece.data(), size) == 1; }));
      rest = rest.subspan(size);
    }
    EXPECT_TRUE(Zelvo_InputData(player.Port(), nullptr, ZELVO_END_OF_STREAM));
    EXPECT_TRUE(!has_header || player.WaitForEnd());
  }
  const double mebibytes = static_cast<double>(bytes.size()) / kMebibyte;
  // One second for each MiB, but at least 1 and at most 3: 2.5 MiB may take 2.5 s, 10 MiB 3 s.
  cost.ExpectBelow(std::clamp(mebibytes, 1.0, 3.0), 128);
  return cost.Spent();
}

TEST(Hostile, BadTablesCostInStepWithTheirSize) {
  for (const BadTables& tables : AllBadTables()) {
    SCOPED_TRACE(tables.what);
    constexpr double kNothing = 0.1;
    // Starting at 1 lets the loop run at least once. Three times the size costs about 3 times as
    // much if the cost is linear and 9 times if it is quadratic; the limit of 5 lies between.
    double once = 0, thrice = 1;
    // A busy machine spoils a measurement now and then.
    for (int attempt = 0; attempt < 10 && thrice > std::max(5 * once, kNothing); ++attempt) {
      once = PlayBadTables(tables, 1);
      thrice = PlayBadTables(tables, 3);
    }
    EXPECT_LE(thrice, std::max(5 * once, kNothing));
  }
}

// As a recorder leaves it that has reserved room, but has nothing to record yet.
TEST(Hostile, ReservedRoomIsNotSearchedForPictures) {
  for (const uint16_t format : {kFormatOwn, kFormatProgramStream, kFormatTransportStream}) {
    const ByteString bytes = writers::WriteMediaHeader({format, kCodecH264}).Fill(0, 1);
    const writers::TemporaryFile file({bytes, kMediaHeaderSize, uint64_t{3} << 30});
    const Cost cost;
    // The Player is a temporary, gone before the cost is read, so closing it counts as well.
    EXPECT_FALSE(Zelvo_OpenFile(Player().Port(), file.Path()));
    cost.ExpectBelow(2, 32);
  }
}

}  // namespace
