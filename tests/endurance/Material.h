#pragma once

#include <random>
#include <string>
#include <vector>

#include "tests/writers/ByteString.h"

// Seeds that follow each other give numbers that have nothing in common.
class Random {
 public:
  explicit Random(unsigned seed) : engine_(seed) {}
  unsigned Below(size_t limit) { return static_cast<unsigned>(engine_() % limit); }
  bool OneIn(unsigned count) { return Below(count) == 0; }
  template <class List>
  auto& Pick(List& list) {
    return list[Below(std::size(list))];
  }

 private:
  std::mt19937 engine_;
};

// A recording, and what an application has to know to play it.
struct Material {
  std::string name;
  writers::ByteString bytes;            // RTP: packets behind their lengths
  writers::ByteString header = {};      // empty: no stream
  writers::ByteString session = {};     // the SDP text of RTP, which is no file
  std::vector<uint32_t> pictures = {};  // checksums by another decoder, where they are known
  bool is_large = false;                // costs several times what the others do

  bool IsFile() const { return session.empty(); }
  bool IsStream() const { return !header.empty(); }
};

// Every container, with and without sound, B pictures, analysis data and encipherment.
const std::vector<Material>& AllMaterial();
const Material& PickMaterial(Random& random, unsigned large_one_in);
extern const uint8_t kKey[16];

// What is pushed at a time: packets, or pieces of random size.
std::vector<writers::ByteString> Pieces(const Material& material, Random& random);

// Opens a stream in one of the ways there are: behind its header, by its session text, or by its data alone.
enum class Opening { kAnyWay, kByHeader };
bool OpenStream(int port, const Material& material, Opening opening, Random& random);
