#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "tests/writers/ByteString.h"

// A recording or stream whose tables are in the worst order that somebody could think of.
struct BadTables {
  enum Way { kFile, kStream, kStreamWithoutHeader };

  const char* what;
  Way way;         // in which it is played
  uint32_t count;  // of entries, enough to measure
  std::function<writers::ByteString(uint32_t count)> make;
};

const std::vector<BadTables>& AllBadTables();

// An MP4 file of 4096 x 2304 samples whose first picture is shown at once, and those listed as key frames long behind.
writers::ByteString LateKeyFrames(uint32_t count);
