#pragma once

#include <cstdint>
#include <span>

namespace zelvo::avi {

constexpr uint32_t FourCC(const char (&name)[5]) {
  uint32_t value = 0;
  for (int i = 0; i < 4; ++i) value |= static_cast<uint32_t>(static_cast<uint8_t>(name[i])) << (8 * i);
  return value;
}

// How long each chunk of a kind plays, as a fraction, so that long files don't drift.
struct Interval {
  uint32_t scale = 0;
  uint32_t rate = 0;  // scale / rate seconds

  uint32_t TimeOf(uint32_t chunk) const;             // ms
  bool ChunkAt(uint32_t ms, uint32_t* chunk) const;  // false when chunks take no time
};

struct Header {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t video_codec = 0;
  Interval video;
  uint32_t audio_codec = 0;
  Interval audio;
  uint32_t channels = 0;
  uint32_t bits_per_sample = 0;
  uint32_t sample_rate = 0;
  uint64_t movi = 0;      // position of the data list's name, from which the index counts
  uint64_t data_end = 0;  // of that list
};

// Reads the lists at the start of a file, of which head has the first bytes. Answers an AviResult.
uint32_t ReadAviHeader(std::span<const uint8_t> head, uint64_t file_size, Header* header);

}  // namespace zelvo::avi
