#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

namespace zelvo::mpeg2 {

// A table's section that goes on in later packets of its pid. One is enough: their packets follow one another.
struct BegunSection {
  static constexpr size_t kHead = 3;  // up to its length

  bool IsWhole() const { return size >= kHead && size >= SizeOf(bytes); }
  void Add(std::span<const uint8_t> data) {
    data = data.first(std::min(data.size(), bytes.size() - size));
    std::ranges::copy(data, bytes.begin() + size);
    size += static_cast<uint32_t>(data.size());
  }
  static size_t SizeOf(std::span<const uint8_t> section) { return kHead + ((section[1] & 15u) << 8 | section[2]); }

  uint32_t pid;
  uint32_t size;  // 0: there is none
  std::array<uint8_t, 1024> bytes;
};

// Hands on each section that ends in the packet. False when the pointer to the first one leads out of it.
template <typename Take>
bool TakeSections(BegunSection& begun, uint32_t pid, bool unit_start, std::span<const uint8_t> payload, Take take) {
  std::span<const uint8_t> rest = payload;
  if (unit_start) {
    if (payload.empty() || payload[0] >= payload.size()) return false;
    rest = payload.subspan(1, payload[0]);
    payload = payload.subspan(1 + rest.size());
  }
  if (begun.size != 0 && begun.pid == pid) {
    begun.Add(rest);
    if (begun.IsWhole()) take(std::span<const uint8_t>(begun.bytes).first(BegunSection::SizeOf(begun.bytes)));
    if (unit_start || begun.IsWhole()) begun.size = 0;
    if (!unit_start) return true;
  }
  constexpr uint8_t kStuffing = 0xFF;
  while (!payload.empty() && payload[0] != kStuffing) {
    const size_t size = payload.size() < BegunSection::kHead ? SIZE_MAX : BegunSection::SizeOf(payload);
    if (size == BegunSection::kHead) break;  // zeros may be stuffing too
    if (size > payload.size()) {
      begun.pid = pid;
      begun.size = 0;
      begun.Add(payload);
      break;
    }
    take(payload.first(size));
    payload = payload.subspan(size);
  }
  return true;
}

}  // namespace zelvo::mpeg2
