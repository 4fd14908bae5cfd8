#include "src/WorkModule/Decoder/FailureDebt.h"

#include <cstring>

// Looks at some places only, picked by what stands there, so that they are the same wherever a frame begins.
int64_t FailureDebt::CountNew(std::span<const uint8_t> frame) {
  constexpr uint64_t kBytesPerPlace = 16;
  if (known_.count() > known_.size() / 2) known_.reset();
  int64_t bytes = 0;
  for (size_t at = 0; at + sizeof(uint64_t) <= frame.size(); ++at) {
    uint64_t word;
    std::memcpy(&word, frame.data() + at, sizeof word);
    const uint64_t hash = word * 0x9E3779B97F4A7C15;
    if ((hash >> 32) % kBytesPerPlace != 0) continue;
    auto place = known_[hash >> (64 - kPlaceBits)];
    if (!place) bytes += kBytesPerPlace;
    place = true;
  }
  return bytes;
}
