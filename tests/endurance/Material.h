#pragma once

#include <random>
#include <string>
#include <vector>

#include "common/MediaTypes.h"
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
  writers::ByteString session = {};     // the SDP text of RTP, where there is one
  std::vector<uint32_t> pictures = {};  // checksums by another decoder, where they are known
  bool is_large = false;                // costs several times what the others do
  uint16_t codec = kCodecH264;
  bool is_pushed_only = false;
  bool has_extras = false;  // a recorder's analysis data or encipherment

  bool IsRtp() const { return IsStream() && header[8] == kFormatRtp; }
  bool IsFile() const { return !IsRtp() && !is_pushed_only; }
  bool IsStream() const { return !header.empty(); }
};

struct NamedCodec {
  uint16_t number;
  const char* name;
};
inline constexpr NamedCodec kCodecs[] = {{kCodecH264, "H.264"},
                                         {kCodecHevc, "H.265"},
                                         {kCodecMpeg2, "MPEG-2"},
                                         {kCodecMpeg4, "MPEG-4"},
                                         {kCodecMjpeg, "Motion JPEG"},
                                         {kCodecSvac, "SVAC"},
                                         {kCodecPrivateH264, "private H.264"}};

// Every codec in every container that carries it; with and without sound, B pictures, analysis data and encipherment.
const std::vector<Material>& AllMaterial();
const Material& PickMaterial(Random& random, unsigned large_one_in);
extern const uint8_t kKey[16];

// What is pushed at a time: packets, or pieces of random size.
std::vector<writers::ByteString> Pieces(const Material& material, Random& random);

// Opens a stream in one of the ways there are: behind its header, by its session text, or by its data alone.
enum class Opening { kAnyWay, kByHeader };
bool OpenStream(int port, const Material& material, Opening opening, Random& random);
