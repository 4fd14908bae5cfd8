/*
 * A vector of bytes with methods that append and return the object, so that calls can be chained.
 * A chain begun on a temporary must be copied within the same statement.
 */
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace writers {

// Bytes as a recorder would write them.
class ByteString : public std::vector<uint8_t> {
 public:
  using std::vector<uint8_t>::vector;

  // Lowest byte first: 40000 in four bytes gives 40 9C 00 00. Higher bytes that do not fit are
  // dropped.
  ByteString& Little(uint64_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) push_back(static_cast<uint8_t>(value >> (8 * i)));
    return *this;
  }
  ByteString& Big(uint64_t value, int bytes) {
    for (int i = bytes; i-- > 0;) push_back(static_cast<uint8_t>(value >> (8 * i)));
    return *this;
  }
  ByteString& Add(std::span<const uint8_t> bytes) {
    insert(end(), bytes.begin(), bytes.end());
    return *this;
  }
  ByteString& Fill(uint8_t value, size_t count) {
    insert(end(), count, value);
    return *this;
  }
};

inline ByteString Text(std::string_view text) {
  return {text.begin(), text.end()};
}

}  // namespace writers
