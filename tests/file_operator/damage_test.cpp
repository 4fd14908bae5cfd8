// Under the sanitizers these find whatever trusts a number of the file. Each --gtest_random_seed damages other places.
#include <random>

#include "tests/file_operator/Analysis.h"
#include "tests/file_operator/Recordings.h"

namespace {

uint32_t Seed() {
  return uint32_t(GTEST_FLAG_GET(random_seed));  // known once the tests run
}

// Everything that may be asked of a file. Whatever it holds, the walk over it ends.
void Use(const ByteString& bytes) {
  const TemporaryFile file(bytes);
  Analysis analysis(file.Path());
  if (analysis.Result() != 0) return;
  // A file that ends too early may never get an index.
  FILEOP_RegisterCallBack(
      analysis.Handle(), 1, [](void*, const char*, void*) {}, nullptr);
  FILEANA_KEYFRAME_NODE key{};
  for (int i = 0; i < 20 && FILEOP_GetFileIndex(analysis.Handle(), &key, nullptr) != 0; ++i) usleep(200);
  FILEOP_GetFilePosBy(analysis.Handle(), 1, nullptr, 0, 0, 0, 300, &key);
  PACKET_INFO_EX packet{};
  uint64_t sum = 0;
  while (FILEOP_GetPacket(analysis.Handle(), &packet) == 0) {
    for (uint32_t i = 0; i < packet.length; i += 64) sum += packet.data[i];
  }
  EXPECT_LT(sum, UINT64_MAX);  // reads all that the packets claim to have
  const TemporaryFile output((ByteString()));
  Operator merger;
  if (FILEOP_AddToFilePool(merger, file.Path(), nullptr) == 0) merger.Merge(output.Path());
}

struct Sample {
  const char* name;
  ByteString bytes;
};

std::vector<Sample> Samples() {
  std::vector<Sample> samples = {{"own format", OwnHeader().Add(Record(OwnPictureAndData, {500, 6400}))},
                                 {"program stream", Record(RecorderPicture, {100, 900000})},
                                 {"other program stream", Record(OtherPicture, {100, 900000})}};
  for (const char* file : {"demux/h264.ts", "demux/mpeg2.ts", "iso/h264.mp4", "iso/mpeg4.mp4", "avi/h264.avi"}) {
    samples.push_back({file, writers::ReadFile(kData + file)});
  }
  return samples;
}

TEST(DamagedFiles, MayEndAnywhere) {
  for (const Sample& sample : Samples()) {
    SCOPED_TRACE(sample.name);
    for (size_t size = 1024 + Seed() % 211; size < sample.bytes.size(); size += 211) {
      Use(ByteString(sample.bytes.begin(), sample.bytes.begin() + long(size)));
    }
  }
}

TEST(DamagedFiles, MayHoldAnything) {
  std::mt19937 random(Seed());
  for (const Sample& sample : Samples()) {
    SCOPED_TRACE(sample.name);
    for (int run = 0; run < 60; ++run) {
      ByteString bytes = sample.bytes;
      const size_t range = run % 2 ? bytes.size() : 700;  // most numbers lie in the first bytes
      for (int i = 0; i < 4; ++i) {
        const uint8_t extremes[] = {0, 1, 0x7F, 0x80, 0xFF, uint8_t(random())};
        bytes[random() % range] = extremes[random() % std::size(extremes)];
      }
      Use(bytes);
    }
  }
}

}  // namespace
