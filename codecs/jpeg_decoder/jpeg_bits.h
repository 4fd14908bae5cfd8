#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// The code of the next marker, with *at behind it; or -1, with *at at the end.
int JPGDEC_search_marker(const uint8_t** at, const uint8_t* end);

// Reads the entropy-coded data of a scan: takes the stuffed zeros out, and stops at a marker. Zeros follow.
class JPGDEC_BITSTREAM {
 public:
  JPGDEC_BITSTREAM() = default;
  JPGDEC_BITSTREAM(const uint8_t* data, const uint8_t* end) : at_(data), plain_(data), end_(end) {}

  // Makes sure of 48 bits: a code and its value, and the code behind them.
  [[gnu::always_inline]] void Fill() {
    if (plain_ - at_ >= 8) [[likely]] {
      uint64_t next;
      std::memcpy(&next, at_, 8);
      window_ |= __builtin_bswap64(next) >> count_;
      at_ += (63 - count_) >> 3;
      count_ |= 56;
    } else if (count_ < 48) {
      *this = FilledByBytes(*this);  // by value, so that a reader can live in registers
    }
  }
  // The next bits, from the highest place on.
  uint64_t Window() const { return window_; }
  void Skip(unsigned count) {
    window_ <<= count;
    count_ -= count;
  }
  // 1 to 32 bits.
  uint32_t Read(unsigned count) {
    Fill();
    const auto value = static_cast<uint32_t>(window_ >> (64 - count));
    Skip(count);
    return value;
  }

  // Some encoders leave out the last bits of an image, and decoders run that far into the marker behind it.
  bool IsExhausted() const { return zeros_ > count_ + (at_marker_ ? 16 : 0); }
  // Goes on behind the next marker; false unless it is a restart marker, and all that was read lay before it.
  bool Restart();
  // Not behind the marker that ends the scan.
  const uint8_t* Position() const { return at_; }

 private:
  static JPGDEC_BITSTREAM FilledByBytes(JPGDEC_BITSTREAM bs);

  uint64_t window_ = 0;
  const uint8_t* at_ = nullptr;
  const uint8_t* plain_ = nullptr;  // no byte from at_ up to here is 0xFF
  const uint8_t* end_ = nullptr;
  unsigned count_ = 0;
  unsigned zeros_ = 0;  // bits that were made up
  bool at_marker_ = false;
};

// The value of size bits (1 to 15) at the top of a window: those that begin with 0 are negative.
inline int32_t JPGDEC_extend(uint64_t window, unsigned size) {
  const auto negative = static_cast<uint64_t>(static_cast<int64_t>(~window) >> 63);
  return static_cast<int32_t>((((window ^ negative) >> (64 - size)) ^ negative) - negative);
}
