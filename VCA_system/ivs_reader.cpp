/*
 * Adds the fields of analysis records to the bit reader. The constructor looks for a version
 * preamble and starts reading behind it; the version then decides how long ids are and how Values
 * spreads its words. The other methods consume bits in record order and build on Ratio, Ue or
 * Bits.
 */
#include "VCA_system/ivs_reader.h"

#include <algorithm>
#include <bit>

namespace {

constexpr uint32_t kPreamble = 4;  // 0xFFFF and the version

bool HasPreamble(const INTEL_RECORD& record) {
  return record.length >= kPreamble && record.data[0] == 0xFF && record.data[1] == 0xFF;
}

}  // namespace

IvsReader::IvsReader(const INTEL_RECORD& record, uint32_t headers)
    : IvsReader(record, headers, HasPreamble(record) ? kPreamble : 0) {}

// The total length still counts the preamble and the headers, though reading starts behind them.
IvsReader::IvsReader(const INTEL_RECORD& record, uint32_t headers, uint32_t preamble)
    : IntelReader({record.data + preamble, record.length - preamble}, size_t{record.length} + headers) {
  if (preamble) version_ = static_cast<uint32_t>(record.data[2] << 8 | record.data[3]);
}

// An Exp-Golomb code: 00101 has two zeros, so 3 plus the last two bits, 01, makes 4.
uint32_t IvsReader::Ue() {
  constexpr unsigned kMostZeros = 16;
  unsigned zeros = 0;
  while (zeros < kMostZeros && Bits(1) == 0) ++zeros;
  // After sixteen zeros the loop ends before it has read the one bit that closes them.
  if (zeros == kMostZeros) SkipBits(1);
  return (1u << zeros) - 1 + Bits(zeros);
}

// Codes 1, 2, 3, 4 stand for 1, -1, 2, -2.
int32_t IvsReader::Se() {
  const uint32_t code = Ue();
  const auto half = static_cast<int32_t>((code + 1) / 2);
  return code & 1 ? half : -half;
}

IntelRect IvsReader::Rect() {
  IntelRect rect;
  rect.x = Ratio();
  rect.y = Ratio();
  rect.width = Ratio();
  rect.height = Ratio();
  return rect;
}

void IvsReader::Polygon(IntelPolygon* polygon, uint32_t count) {
  polygon->count = count > ZELVO_MOST_POINTS ? 0 : count;
  for (uint32_t i = 0; i < polygon->count; ++i) {
    polygon->point[i].x = Ratio();
    polygon->point[i].y = Ratio();
  }
}

void IvsReader::Values(IntelValue* value, uint32_t type, uint32_t count) {
  uint32_t field[4] = {};
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t bits = Bits(16) & 0x7FFF;
    // The count may be as high as 7. Words beyond the fourth are read and dropped to keep the
    // position; missing ones count as 0.
    if (i < 4) field[i] = bits;
  }
  const auto ratio = [&](uint32_t i) { return static_cast<float>(field[i]) / 32767.0f; };
  const bool has_more = version_ == 0x202;
  switch (type) {
    case 0x1:
    case 0x8:
    case 0x10:
    case 0x20:
    case 0x40:
    case 0x400:
    case 0x1000:
    case 0x2000:
    case 0x20000000:
    case 0x40000000:
    case 0x80000000:
      value[0].number = field[0];
      break;
    case 0x4000:
      value[0].number = field[0];
      if (has_more) value[1].number = field[1];
      break;
    case 0x20000:
      value[1].number = field[0];
      value[2].number = field[1];
      break;
    case 0x80:
      value[0].ratio = ratio(0);
      if (has_more) value[1].number = field[1];
      // Other versions have no word for value[1], so the second word belongs here.
      value[2].number = has_more ? field[2] : field[1];
      break;
    case 0x100:
      value[0].ratio = ratio(0);
      value[1].number = field[1];
      break;
    case 0x200:
      for (uint32_t i = 0; i < 4; ++i) value[i].ratio = ratio(i);
      break;
    default:
      break;
  }
}
