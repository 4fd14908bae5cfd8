#pragma once

#include <bit>
#include <cstdint>
#include <vector>

// Small variable-length streams by hand: without a loop filter, at one quantiser.
namespace svac_test {

using Bytes = std::vector<uint8_t>;

class Bits {
 public:
  Bits& U(int count, uint64_t value) {
    while (count--) bits_.push_back(value >> count & 1);
    return *this;
  }
  Bits& Ue(uint64_t value, int order = 0) {
    value += uint64_t{1} << order;
    const auto length = static_cast<int>(std::bit_width(value));
    return U(length - 1 - order, 0).U(length, value);
  }
  Bits& Align() { return U(static_cast<int>(-bits_.size() % 8), 0); }
  Bits& Se(int64_t value) { return Ue(static_cast<uint64_t>(value > 0 ? 2 * value - 1 : -2 * value)); }

  // Intra macroblocks in the predicted modes, whose first block is brighter by 4 * level (1 or 2); first_type: 4 in P
  // slices.
  Bits& Intra(int count, int level = 1, int first_type = 0) {
    while (count--) {
      if (first_type) Skip(0);
      Ue(first_type + 17).U(enhancement ? 5 : 4, 15).Ue(0);
      Ue(level == 1 ? 0 : 22, 2).Ue(8, 2);
    }
    return *this;
  }
  Bits& FromBase(int count) {
    while (count--) Ue(5).U(1, 1);
    return *this;
  }
  Bits& Skip(uint64_t count) { return Ue(count); }
  // One vector, no residual.
  Bits& Inter(int reference_bits, int reference, int dx = 0, int dy = 0) {
    return Skip(0).Ue(0).U(reference_bits, reference).Se(dx).Se(dy).Ue(0);
  }

  // With its stop bit; slices and extensions with emulation prevention bytes.
  operator Bytes() const {
    Bits whole = *this;
    whole.U(1, 1).Align();
    Bytes unit = {0, 0, 1, static_cast<uint8_t>(0x40 | type << 2)};
    for (size_t i = 0; i < whole.bits_.size(); i += 8) {
      uint8_t byte = 0;
      for (size_t bit = i; bit < i + 8; ++bit) byte = static_cast<uint8_t>(2 * byte + whole.bits_[bit]);
      if (type <= 5 && byte <= 3 && unit.end()[-1] == 0 && unit.end()[-2] == 0) unit.push_back(3);
      unit.push_back(byte);
    }
    return unit;
  }

  explicit Bits(int unit_type) : type(unit_type), enhancement(type == 3 || type == 4) {}
  int type;
  bool enhancement;

 private:
  std::vector<uint8_t> bits_;
};

struct Sequence {
  uint32_t id = 0;
  uint32_t chroma_format = 1;
  uint32_t extra_luma_bits = 0;
  uint32_t mb_width = 2;
  uint32_t mb_height = 2;
  bool regions = false;
  bool scalable = false;

  // Up to the flag for timing and HRD. It is never progressive.
  Bits Head() const {
    return Bits(7)
        .U(16, 0x1140)
        .Ue(id)
        .U(2, chroma_format)
        .Ue(extra_luma_bits)
        .Ue(0)
        .Ue(mb_width - 1)
        .Ue(mb_height - 1)
        .U(1, 0)
        .U(1, regions)
        .U(1, scalable);
  }
  operator Bytes() const { return Head().U(1, 0); }
};

struct ParameterSet {
  uint32_t id = 0;
  uint32_t sequence_id = 0;
  int qp = 35;
  int qp_bits = 6;
  std::vector<uint32_t> corners = {};  // of the regions, for a sequence that has some; their background is skipped
  bool arithmetic = false;

  operator Bytes() const {
    Bits bits = Bits(8).Ue(id).Ue(sequence_id).U(1, arithmetic).U(qp_bits, qp);
    if (!corners.empty()) bits.Ue(corners.size() / 2).U(1, 1).U(qp_bits, qp);
    for (const uint32_t corner : corners) bits.Ue(corner);
    return bits.U(3, 5);
  }
};

enum SliceCode { kP = 0, kB = 1, kI = 2 };
enum Structure { kFrame, kFirstField, kSecondField };

struct Slice {
  SliceCode code = kI;
  int layer = 0;
  Structure structure = kFrame;
  uint64_t first = 0;
  uint32_t set = 0;

  // I slices refresh. P slices code their references.
  Bits operator()() const {
    Bits bits = Bits(1 + 2 * layer + (code == kI)).Ue(set).U(8, 0);
    if (code == kI) bits.Ue(0);
    bits.U(structure == kFrame ? 1 : 2, structure == kFrame ? 0 : 1 + structure).Ue(first).Ue(code);
    return code == kP ? bits.U(1, 0) : bits;
  }
};

}  // namespace svac_test
