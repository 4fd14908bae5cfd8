#include <array>

#include "codecs/avc/avc_residual.h"
#include "codecs/avc/avc_scan.h"
#include "codecs/h264_private/h264_mb_layer.h"

// The levels of the JM2.0 syntax: one Exp-Golomb code for each level and the zeros before it, code 0 at the end.

namespace {

struct LevelRun {
  int16_t level;
  uint8_t run;
  uint8_t length;
};

// Codes count from 1, two for each size: the positive one, then the negative. Behind those that are listed, the lowest
// bits hold the run and the others how far the level lies above the largest listed for that run.
struct Mapping {
  static constexpr unsigned kFastBits = 9;

  struct Pair {
    uint8_t level, run;
  };
  std::array<Pair, 15> listed;
  unsigned listed_zeros;
  unsigned run_bits;
  std::array<uint8_t, 16> largest = {};
  std::array<LevelRun, 1 << kFastBits> fast = {};

  constexpr Mapping(std::array<Pair, 15> pairs, unsigned zeros, unsigned bits)
      : listed(pairs), listed_zeros(zeros), run_bits(bits) {
    for (const Pair& pair : listed) largest[pair.run] = std::max(largest[pair.run], pair.level);
    for (unsigned next = 16; next < fast.size(); ++next) {
      const unsigned length = 2 * (kFastBits - static_cast<unsigned>(std::bit_width(next))) + 1;
      fast[next] = of_code((next >> (kFastBits - length)) - 1);
      fast[next].length = static_cast<uint8_t>(length);
    }
  }

  constexpr LevelRun of_code(uint32_t code) const {
    if (code == 0) return {};
    const uint32_t number = (code + 1) / 2;
    uint32_t level, run;
    if (number < 1u << listed_zeros) {
      level = listed[number - 1].level;
      run = listed[number - 1].run;
    } else {
      run = number & ((1u << run_bits) - 1);
      level = largest[run] + 1 + ((number - (1u << listed_zeros)) >> run_bits);
    }
    const auto size = static_cast<int>(std::min<uint32_t>(level, INT16_MAX));
    return {static_cast<int16_t>(code & 1 ? size : -size), static_cast<uint8_t>(run), 0};
  }
};

// clang-format off
constexpr Mapping kInter({{{1, 0},
                           {1, 1}, {1, 2},
                           {2, 0}, {1, 3}, {1, 4}, {1, 5},
                           {3, 0}, {2, 1}, {2, 2}, {1, 6}, {1, 7}, {1, 8}, {1, 9}, {4, 0}}}, 4, 4);
constexpr Mapping kIntra({{{1, 0},
                           {1, 1}, {2, 0},
                           {1, 2}, {3, 0}, {4, 0}, {5, 0},
                           {1, 3}, {1, 4}, {2, 1}, {3, 1}, {6, 0}, {7, 0}, {8, 0}, {9, 0}}}, 4, 3);
constexpr Mapping kChromaDc({{{1, 0},
                              {2, 0}, {1, 1}}}, 2, 2);
// clang-format on

// Two scans of eight places each.
constexpr uint8_t H264_DBL_SCAN[16] = {0, 4, 8, 9, 10, 12, 13, 14, 1, 2, 5, 6, 3, 7, 11, 15};
constexpr uint8_t DOUBLE4_SCAN8x8[4][16] = {
    {0, 17, 40, 41, 42, 50, 44, 53, 1, 3, 12, 20, 14, 29, 31, 39},
    {8, 18, 33, 48, 35, 57, 52, 54, 2, 4, 5, 27, 7, 37, 38, 47},
    {16, 25, 26, 56, 36, 58, 59, 61, 9, 11, 6, 28, 15, 30, 45, 55},
    {24, 32, 34, 49, 43, 51, 60, 62, 10, 19, 13, 21, 22, 23, 46, 63},
};
constexpr uint8_t kChromaDcScan[4] = {0, 16, 32, 48};

// At most MOST levels from place FIRST of a scan on, and one code behind them, whatever it says. Places wrap at
// PLACES. Answers whether there was a level.
template <unsigned FIRST, unsigned MOST, unsigned PLACES>
[[gnu::always_inline]] inline bool read_scan(zelvo::BitReader& bits, const Mapping& mapping, const uint8_t* scan,
                                             int16_t* levels) {
  unsigned place = FIRST;
  for (unsigned count = 0;; ++count) {
    LevelRun pair = mapping.fast[bits.Peek(Mapping::kFastBits)];
    bits.Skip(pair.length);
    if (pair.length == 0) [[unlikely]]
      pair = mapping.of_code(H264_read_linfo(bits));
    if (pair.level == 0 || count == MOST) return count > 0;
    place += pair.run;
    levels[scan[place++ % PLACES]] = pair.level;
  }
}

uint16_t H264_readLumaCoeffs(H264DEC_INSTANCE& d, bool double_scan) {
  zelvo::BitReader bits = d.bits;
  unsigned mask = 0;
  for (int q = 0; q < 4; ++q) {
    if (!(d.cbp >> q & 1)) continue;
    for (int b = 0; b < 4; ++b) {
      const int first = avc::quadrant_levels(q) + avc::block_levels(b);
      bool any;
      if (double_scan) {
        any = read_scan<0, 8, 16>(bits, kIntra, H264_DBL_SCAN, d.coef + first);
        any |= read_scan<8, 8, 16>(bits, kIntra, H264_DBL_SCAN, d.coef + first);
      } else {
        any = read_scan<0, 16, 16>(bits, kInter, AVCDEC_ZIGSCAN_TAB[0], d.coef + first);
      }
      mask |= unsigned{any} << first / 16;
    }
  }
  d.bits = bits;
  return static_cast<uint16_t>(mask);
}

uint16_t H264_readLumaCoeffs_8x8(H264DEC_INSTANCE& d, bool double_scan) {
  zelvo::BitReader bits = d.bits;
  unsigned mask = 0;
  for (int q = 0; q < 4; ++q) {
    if (!(d.cbp >> q & 1)) continue;
    int16_t* const levels = d.coef + 64 * q;
    for (int group = 0; group < 4; ++group) {
      if (double_scan) {
        read_scan<0, 8, 8>(bits, kIntra, DOUBLE4_SCAN8x8[group], levels);
        read_scan<8, 8, 16>(bits, kIntra, DOUBLE4_SCAN8x8[group], levels);
      } else {
        read_scan<0, 16, 16>(bits, kInter, AVCDEC_ZIGZAG_8x8[0][group], levels);
      }
    }
    // For the loop filter a coded block counts, with or without levels.
    if (!double_scan) mask |= 0x33u << avc::quadrant_levels(q) / 16;
  }
  d.bits = bits;
  return static_cast<uint16_t>(mask);
}

void H264_readChromaCoeffs(H264DEC_INSTANCE& d) {
  zelvo::BitReader bits = d.bits;
  for (int c = 0; c < 2; ++c) read_scan<0, 4, 4>(bits, kChromaDc, kChromaDcScan, d.coef + 256 + 64 * c);
  if (d.cbp >= 32) {
    for (int b = 0; b < 8; ++b) read_scan<1, 15, 16>(bits, kInter, AVCDEC_ZIGSCAN_TAB[0], d.coef + 256 + 16 * b);
  }
  d.bits = bits;
}

}  // namespace

void H264_JM20_read_residual(H264DEC_INSTANCE& d) {
  const bool double_scan = d.mb->type == kH264MbIntra4x4 && d.qp < 24;
  d.mb->mask =
      d.flags & kH264FlagTransform8x8 ? H264_readLumaCoeffs_8x8(d, double_scan) : H264_readLumaCoeffs(d, double_scan);
  if (d.cbp >= 16) H264_readChromaCoeffs(d);
}
