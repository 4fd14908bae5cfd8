// Whole streams through the decoder, judged by the hashes that another decoder gave their pictures.
#include <gtest/gtest.h>

#include <filesystem>

#include "codecs/avc/avc_kernels.h"
#include "tests/avc/avc_player.h"
#include "tests/support/kernel_check.h"

using namespace avc_player;

namespace {

const std::filesystem::path kFolder = TEST_DATA_DIR "/avc";
constexpr char kSpared[] = ".spared";  // unused B pictures aren't deblocked

std::vector<std::string> hash_files() {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(kFolder))
    if (entry.path().extension() == ".crc") names.push_back(entry.path().stem());
  // The order of a directory is unspecified; sorting keeps the order of the tests the same
  // everywhere.
  std::sort(names.begin(), names.end());
  return names;
}

// One test per hash file. A file holds a hexadecimal CRC on each line, one per picture, and
// ".spared" in its name selects the same stream decoded with deblock_b off.
class Streams : public testing::TestWithParam<std::string> {
 protected:
  void SetUp() override {
    std::string name = GetParam();
    std::ifstream file(kFolder / (name + ".crc"));
    for (std::string line; std::getline(file, line);)
      expected_.push_back(static_cast<uint32_t>(std::stoul(line, nullptr, 16)));
    options_.deblock_b = !name.ends_with(kSpared);
    // std::size counts the closing zero too, so 8 - 1 = 7 characters go: "b.spared" becomes "b",
    // the name of the stream.
    if (!options_.deblock_b) name.resize(name.size() - std::size(kSpared) + 1);
    stream_ = split(read_file(kFolder / (name + ".264")));
  }

  Stream stream_;
  std::vector<uint32_t> expected_;
  Options options_;
};

TEST_P(Streams, DecodeAlikeWithAnyNumberOfThreads) {
  // Doubling gives 1, 2, 4 and 8 threads.
  for (options_.threads = 1; options_.threads <= 8; options_.threads *= 2)
    EXPECT_EQ(hashes(stream_, options_), expected_) << options_.threads << " threads";
}

TEST_P(Streams, DecodeAlikeOnAnyProcessor) {
  for (const auto& [name, features] : kernel_check::feature_sets()) {
    // The restriction has to be in place before hashes makes its decoder, and it lasts for one
    // turn of the loop.
    const NarrowedCpu cpu(features);
    EXPECT_EQ(hashes(stream_, options_), expected_) << name;
  }
}

std::string test_name(const testing::TestParamInfo<std::string>& info) {
  std::string name = info.param;
  // gtest allows only letters, digits and underscores in these names.
  std::replace(name.begin(), name.end(), '.', '_');
  return name;
}
INSTANTIATE_TEST_SUITE_P(, Streams, testing::ValuesIn(hash_files()), test_name);

}  // namespace
