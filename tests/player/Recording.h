#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tests/writers/ByteString.h"
#include "tests/writers/ElementaryStream.h"

// What another decoder finds in a recording.
std::vector<uint32_t> ExpectedPictures(const std::string& video);
size_t ExpectedSound(const std::string& name);

// A recording of the test data, or one that a recorder would make of a stream there: "VIDEO.own" with G.711 sound,
// "VIDEO.ps" with AAC.
writers::ByteString ReadRecording(const std::string& name);

struct Video {
  std::vector<writers::ElementaryFrame> frames;
  uint32_t width;
  uint32_t height;
};
// What a recorder makes of it, at 25 pictures a second. name: ends in ".own" or ".ps".
writers::ByteString Record(const std::string& name, const Video& video);

constexpr size_t kMediaHeaderSize = 40;
// The header that tells a stream's format.
writers::ByteString HeaderFor(const std::string& name);
