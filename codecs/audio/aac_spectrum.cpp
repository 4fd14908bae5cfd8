// The coefficients of a channel: Huffman codes, then powers of 4/3.

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdlib>

#include "codecs/audio/aac_syntax.h"

namespace aac {

namespace {

constexpr int kMostEscape = 8;  // ones in front of a value of 13 bits

// Flipping the sign bit and subtracting it maps the upper half to negatives: 7 in 3 bits becomes 3
// - 4 = -1, while 3 becomes 7 - 4 = 3.
int SignExtend(int value, int bits) {
  const int sign = 1 << (bits - 1);
  return (value ^ sign) - sign;
}

// A zero has no sign bit in the stream, so none may be read for it.
int ApplySign(zelvo::BitReader& in, int value) {
  return value && in.Flag() ? -value : value;
}

// False for an escape of more than 13 bits.
bool ReadEscape(zelvo::BitReader& in, int32_t& value) {
  // The ones give the size: none leaves 4 more bits for 16 to 31, one leaves 5 for 32 to 63, eight
  // leave 12 for 4,096 to 8,191. The sign is already on the 16 that called for the escape.
  unsigned ones = 0;
  while (in.Flag()) {
    if (++ones > kMostEscape) return false;
  }
  const auto magnitude = static_cast<int32_t>((16u << ones) + in.Read(ones + 4));
  value = value < 0 ? -magnitude : magnitude;
  return true;
}

// Whole symbols are written, so width has to be a multiple of 4 for quads and of 2 for pairs.
bool UnpackBand(zelvo::BitReader& in, int codebook, int32_t* out, uint32_t width) {
  const RaacHuffInfo& book = aac_codebooks[codebook];
  const bool is_quad = codebook <= 4;
  const bool is_signed = codebook == 1 || codebook == 2 || codebook == 5 || codebook == 6;
  const int bits = is_quad ? 3 : codebook == kEscape ? 6 : 5;
  const int values = is_quad ? 4 : 2;
  for (uint32_t i = 0; i < width; i += static_cast<uint32_t>(values)) {
    const int symbol = raac_DecodeHuffmanScalar(in, book);
    for (int v = 0; v < values; ++v) {
      // The first value sits in the highest bits: the quad 000 111 001 000 of a signed book gives
      // 0, -1, 1, 0.
      const int field = symbol >> (bits * (values - 1 - v)) & ((1 << bits) - 1);
      out[v] = is_signed ? SignExtend(field, bits) : ApplySign(in, field);
    }
    // A loop of its own, as the sign bits of both values come before the first escape.
    if (codebook == kEscape) {
      for (int v = 0; v < values; ++v) {
        if (std::abs(out[v]) == 16 && !ReadEscape(in, out[v])) return false;
      }
    }
    out += values;
  }
  return true;
}

// Works on the quantised integers, so it has to run before raac_Dequantize. Pulses push values
// away from zero, and a zero goes down: with amplitude 2, -3 becomes -5 and 0 becomes -2.
uint32_t ApplyPulse(uint32_t rate_index, Channel& channel) {
  const Pulse& pulse = channel.pulse;
  if (!pulse.count || channel.ics.IsShort()) return kDone;
  const AacBands& bands = channel.ics.Bands(rate_index);
  if (pulse.start_sfb >= bands.count) return kInconsistent;
  // The final position is worked out first, so a refused pulse leaves the coefficients untouched.
  uint32_t last = bands.edges[pulse.start_sfb];
  for (int i = 0; i < pulse.count; ++i) last += pulse.offset[i];
  if (last >= kFrame) return kInconsistent;
  uint32_t position = bands.edges[pulse.start_sfb];
  for (int i = 0; i < pulse.count; ++i) {
    position += pulse.offset[i];
    int32_t& value = channel.coefficients[position];
    value += value > 0 ? pulse.amplitude[i] : -pulse.amplitude[i];
  }
  return kDone;
}

// --- Powers of 4/3 in fixed point

constexpr int32_t kQuarterPowers[] = {0x40000000, 0x4C1BF829, 0x5A82799A, 0x6BA27E65};  // of 2, times 2^30

// The scales are as large as int32_t allows: 3 with the highest quarter power is about 7.3, just
// under 8 at 2^28, and 15 gives about 62, just under 64 at 2^25.
struct Powers {
  std::array<std::array<int32_t, 16>, 4> small;  // with a quarter power; times 2^28 up to 3, then times 2^25
  std::array<int32_t, 64> middle;                // times 2^23, from 16 on
  Powers() {
    for (size_t quarter = 0; quarter < 4; ++quarter) {
      for (size_t i = 0; i < 16; ++i) {
        const double value = std::pow(2.0, double(quarter) / 4) * std::pow(double(i), 4.0 / 3);
        small[quarter][i] = static_cast<int32_t>(std::lround(std::ldexp(value, i < 4 ? 28 : 25)));
      }
    }
    for (size_t i = 16; i < 64; ++i) {
      middle[i] = static_cast<int32_t>(std::lround(std::ldexp(std::pow(double(i), 4.0 / 3), 23)));
    }
  }
};

// For values from zero up. A shift to the left stops at INT32_MAX instead of overflowing, which
// keeps a sign bit free for raac_Dequantize.
int32_t Shift(int32_t value, int right) {
  if (right > 0) return value >> std::min(right, 31);
  const int left = std::min(-right, 31);
  return value > INT32_MAX >> left ? INT32_MAX : value << left;
}

// For magnitudes from 64 up: a polynomial over the mantissa. right is how far the result is to be shifted down.
int32_t LargePower(int32_t magnitude, int& right) {
  constexpr uint32_t kLow[] = {0x29A0BDA9, 0xB02E4828, 0x5957AA1B, 0x236C498D, 0xFF581859};
  constexpr uint32_t kHigh[] = {0x10852163, 0xD333F6A4, 0x46E9408B, 0x27C2CEF0, 0xFEF577B4};
  constexpr int32_t kFractions[] = {0x6597FA94, 0x50A28BE6, 0x7FFFFFFF};
  constexpr int kExponents[] = {14, 13, 11, 10, 9, 7, 6, 5};
  auto mantissa = static_cast<uint32_t>(magnitude) << 17;
  // Brings the mantissa to between 2^30 and 2^31: 64 needs 7 shifts, 8,191 needs 1 and 8,192 none.
  // A magnitude below 64 would run past kExponents.
  const int normalised = std::countl_zero(mantissa) - 1;
  mantissa <<= normalised;
  const auto m = static_cast<int32_t>(mantissa);
  const uint32_t* c = mantissa < 0x5A82799A ? kLow : kHigh;
  auto y = static_cast<int32_t>(c[0]);
  for (int i = 1; i < 5; ++i) y = mulhi(y, m) + static_cast<int32_t>(c[i]);
  right -= kExponents[normalised];
  // Each shift changes the power by 2^(4/3), so the fractional part of the exponent repeats every
  // three shifts.
  return mulhi(y, kFractions[normalised % 3]) * 8;
}

class Dequantiser {
 public:
  // The gain is 2^((scale - 100) / 4), and the 5 adds the factor of 32. Scale 98 gives -2, hence
  // quarter 2 and exponent -1 + 5 = 4: 2^(1/2 - 1) times 32. With scale 100, magnitude 8 becomes
  // 16 * 32 = 512.
  explicit Dequantiser(int scale)
      : quarter_(static_cast<size_t>((scale - 100) & 3)), exponent_(((scale - 100) >> 2) + 5) {}

  int32_t operator()(int32_t magnitude) const {
    static const Powers powers;
    if (magnitude < 4) {
      const int shift = 28 - exponent_;
      return shift > 31 ? 0 : Shift(powers.small[quarter_][static_cast<size_t>(magnitude)], shift);
    }
    if (magnitude < 16) return Shift(powers.small[quarter_][static_cast<size_t>(magnitude)], 25 - exponent_);
    int shift = (magnitude < 64 ? 21 : 24) - exponent_;
    // LargePower changes shift, so it has to run before the shift is used below.
    const int32_t power = magnitude < 64 ? powers.middle[static_cast<size_t>(magnitude)] : LargePower(magnitude, shift);
    return Shift(mulhi(power, kQuarterPowers[quarter_]), shift);
  }

 private:
  size_t quarter_;
  int exponent_;
};

}  // namespace

// Codes of one length are consecutive numbers, so counts and symbols suffice. With counts 1, 1, 2
// the codes are 0, 10, 110 and 111; for 110, length 3 has start 6 and symbols moved on by 2, so
// symbols[2] is returned. Only the bits of the code found are consumed.
int32_t raac_DecodeHuffmanScalar(zelvo::BitReader& in, const RaacHuffInfo& book) {
  const uint32_t bits = in.Peek(book.longest);
  uint32_t start = 0, count = 0;
  const int16_t* symbols = book.symbols;
  for (unsigned length = 1; length <= book.longest; ++length) {
    start = (start + count) * 2;
    symbols += count;
    count = book.counts[length - 1];
    const uint32_t at = (bits >> (book.longest - length)) - start;
    if (at < count) {
      in.Skip(length);
      return symbols[at];
    }
  }
  return 0;  // never: the codes are complete
}

// Bands without codes stay zero from the fill. In a group the stream holds one band for all its
// windows before the next band, while the output keeps each window in its own 128 places. max_sfb
// must have been checked, as edges[band + 1] is read.
uint32_t DecodeSpectrum(zelvo::BitReader& in, uint32_t rate_index, Channel& channel) {
  std::ranges::fill(channel.coefficients, 0);
  const IcsInfo& ics = channel.ics;
  const AacBands& bands = ics.Bands(rate_index);
  uint32_t first_window = 0;
  for (uint32_t group = 0; group < ics.groups; ++group) {
    for (uint32_t band = 0; band < ics.max_sfb; ++band) {
      const int codebook = channel.codebook[group * ics.max_sfb + band];
      if (codebook == kZero || codebook > kEscape) continue;
      for (uint32_t i = 0; i < ics.group_length[group]; ++i) {
        int32_t* out = channel.coefficients + (first_window + i) * kShort + bands.edges[band];
        if (!UnpackBand(in, codebook, out, bands.edges[band + 1] - bands.edges[band])) return kInconsistent;
      }
    }
    first_window += ics.group_length[group];
  }
  return ApplyPulse(rate_index, channel);
}

void raac_Dequantize(uint32_t rate_index, Channel& channel) {
  channel.has_noise = channel.has_intensity = false;
  uint32_t all = 0;
  ForEachBand(channel.ics, rate_index, [&](uint32_t band, uint32_t first, uint32_t width) {
    const uint8_t codebook = channel.codebook[band];
    channel.has_noise |= codebook == kNoise;
    channel.has_intensity |= codebook == kIntensity || codebook == kInPhase;
    if (codebook > kEscape) return;
    const Dequantiser dequantise(channel.scale[band]);
    for (uint32_t i = first; i < first + width; ++i) {
      const int32_t value = channel.coefficients[i];
      if (!value) continue;
      const int32_t magnitude = dequantise(std::abs(value));
      // The highest bit set in any magnitude survives the OR, so one count of leading zeros covers
      // the channel. One of them is the sign: 15 leading zeros make 14 guard bits, and a silent
      // channel gets 31.
      all |= static_cast<uint32_t>(magnitude);
      channel.coefficients[i] = value < 0 ? -magnitude : magnitude;
    }
  });
  channel.guard_bits = std::countl_zero(all) - 1;
}

}  // namespace aac
