// record CODEC WIDTH HEIGHT STREAM OUT: puts a bare stream, with the list of its frames beside it, into a container
// that ffmpeg doesn't write. CODEC is the number of the media header; OUT ends in .ps or .own.
// Judge such a program stream by the bare one: ffmpeg takes the recorders' frame number in a pack header for a start
// code where it holds 00 00 01, and loses that frame.

#include <cstdio>
#include <fstream>

#include "tests/player/Camera.h"

int main(int argc, char** argv) try {
  if (argc != 6) throw std::runtime_error("usage: record CODEC WIDTH HEIGHT STREAM OUT");
  const auto number = [&](int i) { return static_cast<uint16_t>(std::stoul(argv[i], nullptr, 0)); };
  const Video video = {writers::ReadElementaryStream(argv[4]), number(2), number(3), number(1)};
  const writers::ByteString recording =
      std::string(argv[5]).ends_with(".own") ? Record(".own", video) : Camera::Of(video, Camera::kProgram).File();
  std::ofstream out(argv[5], std::ios::binary);
  out.write(reinterpret_cast<const char*>(recording.data()), static_cast<std::streamsize>(recording.size()));
  if (!out.flush()) throw std::runtime_error("cannot write");
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
