// Every stream in tests/data/svac/ and the folders below it, against the pictures of the writer that made it.
#include <gtest/gtest.h>

#include <algorithm>

#include "codecs/svac/svac_kernels.h"
#include "tests/support/Md5.h"
#include "tests/support/kernel_check.h"
#include "tests/svac/Decoder.h"

namespace svac_test {
namespace {

std::vector<std::string> StreamNames() {
  const std::filesystem::path folder = TEST_DATA_DIR "/svac";
  std::vector<std::string> names;
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder)) {
    // Names are relative to the folder and have no extension, so streams in subfolders keep their
    // path as part of the name.
    if (file.path().extension() == ".au") names.push_back(file.path().lexically_relative(folder).replace_extension());
  }
  // A directory is listed in no fixed order, so sorting keeps the order of the tests stable.
  std::ranges::sort(names);
  return names;
}

class Streams : public testing::TestWithParam<std::string> {};

TEST_P(Streams, GiveTheWritersPicturesOnEveryProcessor) {
  const Stream stream(GetParam());
  // Without a hash for each unit the loop below would read past the end of the hashes.
  ASSERT_EQ(stream.units.size(), stream.hashes.size());
  kernel_check::for_each_table(
      SVACDEC_init_simd_funcs, [&](const kernel_check::FeatureSet& set, const SVACDEC_simd_funcs&) {
        // The table passed in isn't used, since the decoder as a whole runs under each feature
        // set. A new one for each set starts without references from the previous run.
        Decoder decoder(stream.format);
        for (size_t i = 0; i < stream.units.size(); ++i) {
          ASSERT_EQ(decoder.Decode(stream.units[i]), kCodecOk) << set.name << ", picture " << i;
          ASSERT_EQ(Md5(decoder.Picture()), stream.hashes[i]) << set.name << ", picture " << i;
        }
      });
}

INSTANTIATE_TEST_SUITE_P(, Streams, testing::ValuesIn(StreamNames()),
                         [](const testing::TestParamInfo<std::string>& stream) {
                           // Test names may hold only letters, digits and underscores, so a path
                           // like a/b-c becomes a_b_c. Two streams whose names differ only in such
                           // characters would clash.
                           std::string name = stream.param;
                           std::ranges::replace_if(
                               name, [](char c) { return !std::isalnum(c); }, '_');
                           return name;
                         });

}  // namespace
}  // namespace svac_test
