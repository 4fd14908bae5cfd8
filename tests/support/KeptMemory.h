#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>

// Memory of exactly this size, not cleared, for one thread. It serves again when it is given back: to the address
// sanitizer, a new block of megabytes costs more than what a test does with it.
inline std::shared_ptr<uint8_t[]> KeptMemory(size_t size) {
  static std::multimap<size_t, std::unique_ptr<uint8_t[]>> kept;
  const auto again = kept.extract(size);
  auto memory = again ? std::move(again.mapped()) : std::make_unique_for_overwrite<uint8_t[]>(size);
  return {memory.release(), [size](uint8_t* unused) {
            constexpr size_t kMost = 4;
            if (kept.size() == kMost) kept.erase(kept.begin());
            kept.emplace(size, unused);
          }};
}
