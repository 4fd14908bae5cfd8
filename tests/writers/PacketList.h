#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace writers {

// Bytes as ffmpeg's framecrc format names them.
struct Sum {
  uint32_t size = 0;
  uint32_t checksum = 0;
  bool operator==(const Sum&) const = default;
};
Sum SumOf(std::span<const uint8_t> data);
void PrintTo(const Sum& sum, std::ostream* out);

struct Packet {
  Sum data;         // of video the picture only
  double time = 0;  // ms, at which it is shown
  bool key = true;
};

// The packets of a file's first two streams, each in file order, and what goes in front of key frames.
struct PacketList {
  explicit PacketList(const std::string& path);

  Sum head;
  std::array<std::vector<Packet>, 2> streams;
};

}  // namespace writers
