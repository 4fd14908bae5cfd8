// Under the sanitizers these find whatever trusts a number of the file. Each --gtest_random_seed damages other places.
#include <gtest/gtest.h>

#include <random>

#include "ZelvoFile.h"
#include "tests/media_inspect/Samples.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using samples::kData;
using writers::ByteString;

void Inspect(const ByteString& bytes) {
  static ByteString work(1 << 20);
  const writers::TemporaryFile file(bytes);
  MULTIMEDIA_INFO_V10 extended{};
  File_Inspect_v10(file.Path(), &extended, work.data(), uint32_t(work.size()));
  // A block of its own, so that a read past its end shows.
  const std::vector<uint8_t> sample(bytes.begin(), bytes.end());
  Stream_Inspect_v10(sample.data(), uint32_t(sample.size()), &extended);
}

struct Sample {
  const char* name;
  ByteString bytes;
};

std::vector<Sample> Samples() {
  using samples::OwnFormat;
  using samples::ProgramStream;
  const writers::MakerInfo recorder;
  std::vector<Sample> samples = {{"own format", OwnFormat("h264.264", {.system_format = 1, .video_codec = 0x100}, 320)},
                                 {"program stream", ProgramStream("h264.264", 0x1B, 0x90, &recorder)}};
  for (const char* file : {"demux/h264.ts", "demux/h264.rtp", "iso/h264.mp4", "iso/start.mp4", "avi/h264.avi",
                           "media_inspect/wmv1.wmv", "media_inspect/tagged.mp3", "media_inspect/picture.jpg"}) {
    samples.push_back({file, writers::ReadFile(kData + file)});
  }
  return samples;
}

// Everything that inspection reads lies at either end of a file.
constexpr size_t kHead = 1000;

TEST(InspectionOfDamagedFiles, AFileMayEndAnywhere) {
  for (const Sample& sample : Samples()) {
    SCOPED_TRACE(sample.name);
    for (size_t size = 0; size < sample.bytes.size(); size += size < kHead ? 1 : 211) {
      Inspect(ByteString(sample.bytes.begin(), sample.bytes.begin() + ptrdiff_t(size)));
    }
  }
}

TEST(InspectionOfDamagedFiles, AnyBytesMayBeWrong) {
  std::mt19937 random(static_cast<uint32_t>(GTEST_FLAG_GET(random_seed)));
  for (const Sample& sample : Samples()) {
    SCOPED_TRACE(sample.name);
    for (int run = 0; run < 500; ++run) {
      ByteString bytes = sample.bytes;
      for (int i = 0; i < 3; ++i) {
        const size_t at = random() % std::min(kHead, bytes.size());
        const uint8_t extremes[] = {0, 1, 0x7F, 0x80, 0xFF, uint8_t(random())};
        bytes[random() % 2 ? at : bytes.size() - 1 - at] = extremes[random() % std::size(extremes)];
      }
      Inspect(bytes);
    }
  }
}

// Else inspecting it would take as long as reading all of it.
TEST(InspectionOfDamagedFiles, ReservedRoomEndsASound) {
  const ByteString sound = writers::ReadFile(kData + "media_inspect/tagged.mp3");
  ByteString work(1 << 20), twice(sound);
  const writers::TemporaryFile alone(sound), with_more({twice.Add(sound), sound.size(), 16 << 20});
  MULTIMEDIA_INFO_V10 expected{}, found{};
  ASSERT_EQ(File_Inspect_v10(alone.Path(), &expected, work.data(), uint32_t(work.size())), 0);
  ASSERT_EQ(File_Inspect_v10(with_more.Path(), &found, work.data(), uint32_t(work.size())), 0);
  EXPECT_EQ(found.audio[0].duration, expected.audio[0].duration);
}

// Sizes that lead back to where they stand, or past everything.
TEST(InspectionOfDamagedFiles, NoSizeLeadsInACircle) {
  for (const uint64_t size : {0ull, 1ull, 7ull, 0xFFFFFFFFull, 0x100000000ull, ~0ull}) {
    SCOPED_TRACE(size);
    const ByteString type{'f', 'r', 'e', 'e'};
    Inspect(ByteString().Big(size, 4).Add(type).Fill(0, 3000));
    Inspect(ByteString().Big(1, 4).Add(type).Big(size, 8).Fill(0, 3000));
    ByteString asf = writers::ReadFile(kData + "media_inspect/wmv1.wmv");
    const ByteString lie = ByteString().Little(size, 8);
    std::ranges::copy(lie, &asf[30 + 16]);  // of the header's first object
    Inspect(asf);
  }
}

}  // namespace
