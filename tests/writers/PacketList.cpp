/*
 * Reads a text list of packets with their sizes and checksums, and sums bytes in the same way so
 * that both can be compared.
 */
#include "tests/writers/PacketList.h"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <ostream>

namespace writers {

PacketList::PacketList(const std::string& path) {
  std::ifstream file(path);
  std::array<double, 2> tick = {};
  for (std::string line; std::getline(file, line);) {
    const char* text = line.c_str();
    size_t stream = 0;
    double from = 0, to = 1, dts, pts, duration;
    Packet packet;
    // Ticks become milliseconds, 40 each at 1/25. The line must stand above the packets of its
    // stream, whose times are 0 otherwise.
    if (std::sscanf(text, "#tb %zu: %lf/%lf", &stream, &from, &to) == 3) tick.at(stream) = 1000 * from / to;
    std::sscanf(text, "head %u, %x", &head.size, &head.checksum);
    // Lines without all six fields, such as comments, are no packets.
    if (std::sscanf(text, "%zu, %lf, %lf, %lf, %u, %x", &stream, &dts, &pts, &duration, &packet.data.size,
                    &packet.data.checksum) != 6) {
      continue;
    }
    packet.time = pts * tick.at(stream);
    packet.key = line.find("F=0x0") == std::string::npos && line.find("F=0x10") == std::string::npos;
    streams.at(stream).push_back(packet);
  }
}

// Adler-32, begun with 0.
Sum SumOf(std::span<const uint8_t> data) {
  constexpr uint32_t kPrime = 65521;
  constexpr size_t kRun = 5552;  // so many bytes cannot overflow the sums
  uint32_t a = 0, b = 0;
  for (size_t at = 0; at < data.size(); at += kRun) {
    for (uint8_t byte : data.subspan(at, std::min(kRun, data.size() - at))) {
      a += byte;
      b += a;
    }
    // Both sums start each run below kPrime, which is what keeps 5552 more bytes within 32 bits.
    a %= kPrime;
    b %= kPrime;
  }
  return {static_cast<uint32_t>(data.size()), b << 16 | a};
}

void PrintTo(const Sum& sum, std::ostream* out) {
  *out << sum.size << " bytes, " << std::hex << sum.checksum << std::dec;
}

}  // namespace writers
