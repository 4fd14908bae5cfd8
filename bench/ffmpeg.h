#pragma once

#include <optional>
#include <string>

struct Took {
  double clock;
  double processor;
};

// The seconds that ffmpeg takes to decode a file's pictures and write them out, without what it needs to start.
// Nothing where it isn't installed or doesn't know the codec, or the file is too short to tell.
std::optional<Took> TimeFfmpeg(const std::string& path, unsigned threads);
