#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

// For the inner loops of entropy decoding, where BitReader's load for every code is too slow: the next bits lie in a
// register, and the caller says when to fill it. A local copy of the window stays in registers as a whole.
// Past the end there are zeros, and Ok() turns false.
class BitWindow {
 public:
  // What may be taken after a Refill() before the next.
  static constexpr unsigned kBits = 56;

  BitWindow() = default;
  explicit BitWindow(std::span<const uint8_t> data, uint64_t position = 0)
      : end_(data.data() + data.size()),
        next_(static_cast<ptrdiff_t>(position / 8) - static_cast<ptrdiff_t>(data.size())),
        size_(data.size()) {
    Refill();
    Skip(position % 8);
    Refill();
  }

  [[gnu::always_inline]] void Refill() {
    uint64_t word;
    if (next_ <= -8) [[likely]] {
      std::memcpy(&word, end_ + next_, 8);
      word = __builtin_bswap64(word);
    } else {
      word = LastBytes(end_, next_);
    }
    bits_ |= word >> count_;
    next_ += (63 - count_) >> 3;
    count_ |= kBits;
  }

  // The next bits, in the highest places.
  [[gnu::always_inline]] uint64_t Window() const { return bits_; }
  // 1 to 32 bits.
  [[gnu::always_inline]] uint32_t Peek(unsigned count) const { return static_cast<uint32_t>(bits_ >> (64 - count)); }
  [[gnu::always_inline]] void Skip(unsigned count) {
    bits_ <<= count;
    count_ -= count;
  }
  // 0 to 32 bits.
  [[gnu::always_inline]] uint32_t Read(unsigned count) {
    const auto value = static_cast<uint32_t>(bits_ >> 1 >> (63 - count));
    Skip(count);
    return value;
  }
  [[gnu::always_inline]] bool Flag() { return Read(1) != 0; }

  [[gnu::always_inline]] uint64_t Position() const { return (size_ + static_cast<uint64_t>(next_)) * 8 - count_; }
  [[gnu::always_inline]] bool Ok() const { return next_ * 8 <= static_cast<ptrdiff_t>(count_); }

 private:
  [[gnu::always_inline]] static uint64_t LastBytes(const uint8_t* end, ptrdiff_t next) {
    uint64_t word = 0;
#pragma GCC unroll 1
    for (int shift = 56; next < 0; ++next, shift -= 8) word |= uint64_t{end[next]} << shift;
    return word;
  }

  uint64_t bits_ = 0;
  unsigned count_ = 0;
  const uint8_t* end_ = nullptr;
  ptrdiff_t next_ = 0;  // the first byte not yet counted, from the end
  size_t size_ = 0;
};
