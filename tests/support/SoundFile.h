#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

// Lets the sound system write what it plays into a file. It reads its settings once, so a program has one such suite.
class SoundFile : public testing::Test {
 public:
  static constexpr uint32_t kRate = 8000;

  static void SetUpTestSuite() {
    folder_ = std::filesystem::temp_directory_path() / ("sound_file." + std::to_string(getpid()));
    std::filesystem::create_directories(folder_);
    std::ofstream(folder_ / "conf") << "[general]\nfrequency=8000\nchannels=mono\nsample-type=int16\n"
                                       "period_size=80\n[wave]\nfile="
                                    << (folder_ / "played").string() << "\n";
    setenv("ALSOFT_DRIVERS", "wave", 1);
    setenv("ALSOFT_CONF", (folder_ / "conf").c_str(), 1);
  }
  static void TearDownTestSuite() { std::filesystem::remove_all(folder_); }

  // Since the device was opened, silence too.
  static std::vector<int16_t> Played() {
    std::ifstream file(folder_ / "played", std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    const size_t chunk = bytes.find("data");
    if (chunk == std::string::npos || bytes.size() < chunk + 10) return {};
    std::vector<int16_t> samples((bytes.size() - chunk - 8) / 2);
    std::memcpy(samples.data(), &bytes[chunk + 8], samples.size() * 2);
    return samples;
  }

 protected:
  static inline std::filesystem::path folder_;
};
