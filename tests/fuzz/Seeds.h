#pragma once

#include <filesystem>
#include <string>

#include "tests/fuzz/Input.h"
#include "tests/writers/ByteString.h"

namespace fuzz {

constexpr size_t kLargestSeed = 30 << 10;

inline uint8_t IndexOf(std::span<const uint32_t> table, uint32_t value) {
  return static_cast<uint8_t>(std::ranges::find(table, value) - table.begin());
}

// Writes a seed into the folder of a search, with its options behind it.
void WriteSeed(const std::string& search, writers::ByteString seed, Bytes options);
template <class Options>
void WriteSeed(const std::string& search, writers::ByteString seed, const Options& options) {
  WriteSeed(search, std::move(seed), Bytes(reinterpret_cast<const uint8_t*>(&options), sizeof options));
}

// Each knows its files by their suffix, and passes over the others.
void WriteVideoSeeds(const std::filesystem::path& file);
void WriteAudioSeeds(const std::filesystem::path& file);
void WriteContainerSeeds(const std::filesystem::path& file);

// What cameras and recorders would make of the test data.
void WriteRecordedSeeds();
void WriteAnalysisSeeds();

}  // namespace fuzz
