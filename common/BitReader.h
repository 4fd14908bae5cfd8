#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace zelvo {

// Reads bits from the highest of a byte to the lowest. Past the end there are zeros, and Ok() turns false.
class BitReader {
 public:
  BitReader() = default;
  explicit BitReader(std::span<const uint8_t> data) : data_(data.data()), bits_(uint64_t{data.size()} * 8) {}
  BitReader(const void* data, size_t size)
      : BitReader(std::span<const uint8_t>(static_cast<const uint8_t*>(data), data ? size : 0)) {}

  // missing: so many bits at the end may have been read as zeros.
  bool Ok(unsigned missing = 0) const { return position_ <= bits_ + missing && ok_; }
  uint64_t Position() const { return position_; }
  uint64_t Left() const { return position_ < bits_ ? bits_ - position_ : 0; }
  void Align() { position_ = (position_ + 7) & ~uint64_t{7}; }

  // The next count bits (0 to 32) without taking them.
  uint32_t Peek(unsigned count) const { return count == 0 ? 0 : static_cast<uint32_t>(Window() >> (64 - count)); }
  void Skip(uint64_t count) { position_ += count; }
  uint32_t Read(unsigned count) {
    uint32_t value = Peek(count);
    position_ += count;
    return value;
  }
  bool Flag() { return Read(1) != 0; }

  // Exp-Golomb codes; one with more than 32 leading zeros is no code and fails the reader.
  uint32_t ReadUe() {
    unsigned zeros = static_cast<unsigned>(std::countl_zero(Window()));
    if (zeros < 16) {
      uint32_t value = Peek(2 * zeros + 1) - 1;
      position_ += 2 * zeros + 1;
      return value;
    }
    if (zeros > 32) {
      ok_ = false;
      return 0;
    }
    position_ += zeros + 1;
    return static_cast<uint32_t>((uint64_t{1} << zeros) - 1 + Read(zeros));
  }
  int32_t ReadSe() {
    uint64_t code = ReadUe();
    auto half = static_cast<int64_t>((code + 1) / 2);
    return static_cast<int32_t>(code & 1 ? half : -half);
  }

  // At least 57 bits from the position on, in the highest places.
  uint64_t Window() const {
    if (position_ >= bits_) return 0;
    const uint8_t* from = data_ + position_ / 8;
    uint64_t available = (bits_ - position_ + 7) / 8;
    uint64_t word = 0;
    if (available >= 8) {
      std::memcpy(&word, from, 8);
      word = __builtin_bswap64(word);
    } else {
      for (unsigned i = 0; i < available; ++i) word |= uint64_t{from[i]} << (56 - 8 * i);
    }
    return word << (position_ & 7);
  }

 private:
  const uint8_t* data_ = nullptr;
  uint64_t bits_ = 0;
  uint64_t position_ = 0;
  bool ok_ = true;
};

}  // namespace zelvo
