#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

// What the targets share with each other and with the maker of their seeds.
namespace fuzz {

using Bytes = std::span<const uint8_t>;

// Options are an input's last bytes, so that a seed stays a recording. Any bytes are valid options.
template <class Options>
Options TakeOptions(Bytes& input) {
  static_assert(std::has_unique_object_representations_v<Options>);
  Options options = {};
  if (input.size() < sizeof options) return options;
  std::memcpy(&options, input.last(sizeof options).data(), sizeof options);
  input = input.first(input.size() - sizeof options);
  return options;
}

template <class Entry, size_t size>
const Entry& Pick(const Entry (&table)[size], uint8_t option) {
  return table[option % size];
}

// Stands between the pieces of an input. Unlike a length it stays true when bytes are put in or taken out.
constexpr uint8_t kSeparator[] = {0xA5, 'c', 'u', 't'};

inline Bytes TakePiece(Bytes& input) {
  const void* found = memmem(input.data(), input.size(), kSeparator, sizeof kSeparator);
  const Bytes piece = found ? Bytes(input.data(), static_cast<const uint8_t*>(found)) : input;
  input = input.subspan(std::min(piece.size() + sizeof kSeparator, input.size()));
  return piece;
}

// On the heap and of the exact size, so that the sanitizer sees the first byte too many.
inline std::vector<uint8_t> Copy(Bytes bytes) {
  return {bytes.begin(), bytes.end()};
}

// As whoever is handed these bytes would: the sanitizer checks that they are there.
inline void Read(const void* data, size_t size) {
  static thread_local uint8_t sink[1 << 16];
  for (size_t at = 0; at < size; at += sizeof sink) {
    std::memcpy(sink, static_cast<const uint8_t*>(data) + at, std::min(sizeof sink, size - at));
    asm volatile("" : : "r"(sink) : "memory");
  }
}

inline void Require(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "not so: %s\n", what);
  std::abort();
}

// Counts what a search is there to reach, and tells at its end. search.sh fails where that is 0.
struct Reached {
  const char* what;
  uint64_t count = 0;
  ~Reached() { std::fprintf(stderr, "reached: %llu %s\n", static_cast<unsigned long long>(count), what); }
};

}  // namespace fuzz
