#pragma once

#include <bit>
#include <cstdint>
#include <optional>
#include <span>

#include "codecs/support/bit_window.h"

enum SvacUnitType {
  kSvacSlice = 1,
  kSvacIdrSlice = 2,
  kSvacEnhancementSlice = 3,
  kSvacEnhancementIdrSlice = 4,
  kSvacSurveillance = 5,
  kSvacSequenceHeader = 7,
  kSvacParameterSet = 8,
  kSvacSecurity = 9
};

// Where a NAL unit lies in a buffer, its start code included.
struct SvacUnit {
  size_t start;
  size_t length;
  uint8_t header;

  bool authenticated() const { return header & 1; }
  bool encrypted() const { return header & 2; }
  int type() const { return header >> 2 & 15; }
  bool slice() const { return type() >= kSvacSlice && type() <= kSvacEnhancementIdrSlice; }
};

// The first unit at or after from.
std::optional<SvacUnit> SVACDEC_get_one_unit(std::span<const uint8_t> data, size_t from);

// Removes emulation prevention bytes in place and counts them. Unlike in H.264, a 3 behind three zeros stays.
size_t SVACDEC_demulation(std::span<uint8_t> data);

// Removes the two stuffing bits of every 00 00 02 in place and counts the bits.
size_t SVACDEC_demulation_invalid(std::span<uint8_t> data);

// The stop bit and the zeros behind it; 0 where no bit is set.
size_t SVACDEC_decode_rbsp_trailing(std::span<const uint8_t> data);

// Reads a payload. Past its bytes there are zeros.
class SVACDEC_BITSTREAM {
 public:
  // What an Exp-Golomb code of more than 32 bits' worth reads as: beyond every range.
  static constexpr uint32_t kNoCode = UINT32_MAX;

  explicit SVACDEC_BITSTREAM(std::span<const uint8_t> payload)
      : window(payload),
        payload_(payload),
        end_(static_cast<int64_t>(8 * payload.size() - SVACDEC_decode_rbsp_trailing(payload))) {}

  // Up to 32 bits.
  [[gnu::always_inline]] uint32_t get_bits(unsigned count) {
    window.Refill();
    return window.Read(count);
  }
  [[gnu::always_inline]] bool get_flag() { return get_bits(1) != 0; }
  [[gnu::always_inline]] uint32_t get_ue() {
    window.Refill();
    const auto zeros = static_cast<unsigned>(std::countl_zero(window.Window() | 1));
    if (zeros > 15) [[unlikely]]
      return long_ue(zeros);
    return window.Read(2 * zeros + 1) - 1;
  }
  // kNoCode gives 2^31.
  [[gnu::always_inline]] int64_t get_se() {
    const int64_t code = get_ue(), half = (code + 1) >> 1;
    return code & 1 ? half : -half;
  }
  void skip_bytes(uint32_t count) {
    while (count--) get_bits(8);
  }

  // Bits up to the stop bit; negative behind it.
  int64_t left() const { return end_ - static_cast<int64_t>(window.Position()); }
  bool overran() const { return left() < 0; }
  // The payload from the next byte boundary on.
  std::span<const uint8_t> aligned_rest() const;

  BitWindow window;

 private:
  uint32_t long_ue(unsigned zeros);

  std::span<const uint8_t> payload_;
  int64_t end_;
};

constexpr int64_t kSvacNoSignedCode = int64_t{1} << 31;
// A slice's last macroblock may read that many bits beyond its data.
constexpr int kSvacOverrunBits = 64;
