/*
 * Finds the test streams by name, loads them together with the MD5s expected of them, and reduces
 * the outcomes of play() to bare result codes for comparison. A stream and its MD5 list share a
 * stem in one directory.
 */
#pragma once

#include <filesystem>

#include "tests/hevc/hevc_player.h"

namespace hevc_player {

inline Stream fixture(const std::string& name) {
  return Stream(TEST_DATA_DIR "/hevc/" + name + ".265");
}

// What other decoders make of it.
inline std::vector<std::string> judged(const std::string& name) {
  std::ifstream in(TEST_DATA_DIR "/hevc/" + name + ".md5");
  return {std::istream_iterator<std::string>(in), {}};
}

inline std::vector<std::string> fixture_names() {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA_DIR "/hevc"))
    if (entry.path().extension() == ".265") names.push_back(entry.path().stem());
  // Directory iteration has no fixed order; sorting makes an index mean the same stream in each
  // run.
  std::sort(names.begin(), names.end());
  return names;
}

inline std::vector<int32_t> results(const std::vector<Outcome>& outcomes) {
  std::vector<int32_t> all;
  for (const Outcome& outcome : outcomes) all.push_back(outcome.result);
  return all;
}

}  // namespace hevc_player
