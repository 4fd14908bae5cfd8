#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace zelvo::iso {

constexpr uint32_t FourCC(const char (&name)[5]) {
  uint32_t value = 0;
  for (int i = 0; i < 4; ++i) value = value << 8 | static_cast<uint8_t>(name[i]);
  return value;
}

// What a sample description tells of the codec, and what has to stand in front of its key frames.
struct SampleEntry {
  static constexpr uint32_t kNone = 0xFFFFFFFF;
  static constexpr uint32_t kMaxHead = 8192;

  uint32_t number = kNone;  // of the description that this was read from
  uint32_t result = 0;
  uint32_t codec = 0;  // IsoCodec
  uint16_t width = 0;
  uint16_t height = 0;
  uint32_t channels = 0;
  uint32_t sample_rate = 0;
  uint32_t rate_index = 0;  // AAC
  // Samples have brought other parameter sets since the last jump. The head would undo them.
  bool superseded = false;

  // Parameter sets behind start codes, or the codec's own configuration.
  std::span<const uint8_t> Head() const { return std::span(head_).first(head_length_); }
  bool AddHead(std::span<const uint8_t> start, std::span<const uint8_t> bytes);

 private:
  std::array<uint8_t, kMaxHead> head_ = {};
  uint32_t head_length_ = 0;
};

// Of the first description of a track.
uint32_t FirstEntryType(std::span<const uint8_t> descriptions);

// Reads description number (from 1; 0 counts as 1) of a track into the entry, unless that is what it holds. A
// failure is kept with it.
uint32_t get_sample_description(std::span<const uint8_t> descriptions, uint32_t count, uint32_t number,
                                SampleEntry* entry);

}  // namespace zelvo::iso
