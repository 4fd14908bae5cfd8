#pragma once

#include <cstdint>
#include <span>
#include <vector>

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
  std::span<const uint8_t> Head() const { return head_; }
  bool AddHead(std::span<const uint8_t> start, std::span<const uint8_t> bytes);
  // Once the head is whole. unit: without its start code.
  void SortHead();
  bool IsInHead(std::span<const uint8_t> unit) const;

 private:
  struct Place {
    uint32_t offset;
    uint32_t size;
  };
  std::span<const uint8_t> At(Place place) const { return Head().subspan(place.offset, place.size); }

  std::vector<uint8_t> head_;
  std::vector<Place> units_;  // by their bytes: samples may bring a great many to look for
};

// The descriptions of a track. Each is read once: samples may take turns with them.
class SampleDescriptions {
 public:
  SampleDescriptions() = default;
  SampleDescriptions(std::span<const uint8_t> bytes, uint32_t count) : bytes_(bytes), rest_(bytes), count_(count) {}

  uint32_t FirstType() const;
  // Puts description number (from 1; 0 counts as 1) into the entry, unless that is what it holds. A failure is kept
  // with it.
  uint32_t get_sample_description(uint32_t number, SampleEntry* entry);

 private:
  struct Description {
    std::span<const uint8_t> bytes;
    SampleEntry entry;  // once a sample has needed it
  };

  SampleEntry Read(uint32_t number);

  std::span<const uint8_t> bytes_;
  std::span<const uint8_t> rest_;   // behind those that were found
  uint32_t count_ = 0;              // as claimed
  std::vector<Description> found_;  // up to the last that was needed
};

}  // namespace zelvo::iso
