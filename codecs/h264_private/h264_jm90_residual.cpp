/*
 * Reads the CAVLC levels of one JM9.0 macroblock into the decoder's level arrays. The number of
 * levels in each luma and chroma AC block is kept in lines of counts, and the counts to the left
 * and above choose the code table for the next block, so blocks must be read in stream order.
 * Short blocks come whole from a table built on first use; the others go to the standard decoder's
 * reader. A negative total means damage and ends the macroblock.
 */
#include <algorithm>
#include <cstring>

#include "codecs/avc/avc_cavlc_block.h"
#include "codecs/avc/avc_residual.h"
#include "codecs/avc/avc_scan.h"
#include "codecs/h264_private/h264_decoder.h"

namespace {

// Of the lines of counts: the one above each component's blocks.
constexpr int kLineY = 0, kLineCb = 5, kLineCr = 8;

uint8_t* first_count(const H264DEC_INSTANCE& d, int line, int blocks) {
  return d.count_lines + (line + 1) * d.line_pitch + blocks * d.mb_x;
}

const uint8_t* scan_of(const H264DEC_INSTANCE& d) {
  return AVCDEC_ZIGSCAN_TAB[d.interlace != 0];
}

// Most blocks are empty or have a few small levels, and which of these comes next is what the processor guesses worst.
// So a whole block of up to kBits bits is looked up at once, and its levels are placed without a branch.
class ShortBlocks {
 public:
  static const ShortBlocks& Get() {
    static const ShortBlocks tables;
    return tables;
  }

  // As AVCDEC_cavld_cof4x4.
  template <int MAX>
  [[gnu::always_inline]] int Read(zelvo::BitReader& bits, TokenTable table, const uint8_t* scan,
                                  int16_t* levels) const {
    const Entry& entry = entries_[table][bits.Peek(kBits)];
    // Longer blocks, larger levels and damaged codes were never entered in the table, so the full
    // reader deals with them.
    if (entry.length == 0) return AVCDEC_cavld_cof4x4<MAX, true>(bits, table, scan, levels);
    bits.Skip(entry.length);
    // All slots are written whatever the total. Repeats store the same level again, and an empty
    // block stores 0 at its first scan place. A slot of -43 is level -3 at position 5, as -43 >> 4
    // is -3 and -43 & 15 is 5.
    for (const int8_t slot : entry.slots) levels[scan[slot & 15]] = static_cast<int16_t>(slot >> 4);
    return entry.total;
  }

 private:
  static constexpr unsigned kBits = 11;
  static constexpr int kSlots = 3;

  struct Entry {
    uint8_t length : 4;  // 0: no whole block
    uint8_t total : 4;
    int8_t slots[kSlots];  // level << 4 | scan position; those not needed repeat the last
  };

  // Runs the full reader on each of the 2048 patterns and keeps those that hold a whole block of
  // at most three levels from -8 to 7, the range of a slot's upper four bits.
  ShortBlocks() {
    constexpr uint8_t kPositions[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    for (const TokenTable table : {kToken0, kToken2, kToken4, kToken8, kTokenDc}) {
      for (unsigned next = 0; next < 1u << kBits; ++next) {
        // The pattern fills the top 11 of 16 bits. The five zeros behind it are padding, and a
        // block that reads into them is dropped by the test of the position.
        const uint8_t bytes[2] = {static_cast<uint8_t>(next >> (kBits - 8)),
                                  static_cast<uint8_t>(next << (16 - kBits))};
        zelvo::BitReader bits(bytes);
        int16_t levels[16] = {};
        // What is a block of 15 levels is the same block of 16.
        const int total = table == kTokenDc ? AVCDEC_cavld_cof4x4<4, true>(bits, table, kPositions, levels)
                                            : AVCDEC_cavld_cof4x4<15, true>(bits, table, kPositions, levels);
        const bool small = std::ranges::all_of(levels, [](int level) { return level >= -8 && level < 8; });
        if (total < 0 || total > kSlots || !small || bits.Position() > kBits) continue;
        Entry& entry = entries_[table][next];
        entry.length = bits.Position() & 15;
        for (int position = 0; position < 16; ++position) {
          if (levels[position] == 0) continue;
          // Filling to the end makes the unused slots repeat the last level: 2 at position 0 and
          // -1 at position 3 give 32, -13, -13.
          std::fill(entry.slots + entry.total++, entry.slots + kSlots,
                    static_cast<int8_t>(levels[position] * 16 + position));
        }
      }
    }
  }

  Entry entries_[kTokenDc + 1][1 << kBits] = {};
};

// Answers the number of levels, -1 for damage.
template <int MAX>
[[gnu::always_inline]] inline int readCoeff4x4_CAVLC(const ShortBlocks& blocks, zelvo::BitReader& bits,
                                                     const uint8_t* count, ptrdiff_t pitch, const uint8_t* scan,
                                                     int16_t* levels) {
  // With MAX 15 the scan starts at its second place, so the DC level stored apart isn't
  // overwritten.
  return blocks.Read<MAX>(bits, kTokenTables.by_sum[count[-1] + count[-pitch]], scan + 16 - MAX, levels);
}

template <int MAX>
[[gnu::noinline]] bool H264_readLumaCoeffs_CAVLC(H264DEC_INSTANCE& d) {
  const ShortBlocks& blocks = ShortBlocks::Get();
  zelvo::BitReader bits = d.bits;
  const ptrdiff_t pitch = d.line_pitch;
  const uint8_t* const scan = scan_of(d);
  uint8_t* const counts = first_count(d, kLineY, 4);
  unsigned mask = 0;
  // Takes the lowest set bit each time: a pattern of 5 visits quadrants 0 and 2.
  for (unsigned coded = d.cbp & 15; coded != 0; coded &= coded - 1) {
    const int quadrant = avc::quadrant_levels(std::countr_zero(coded));
    for (int b = 0; b < 4; ++b) {
      const int block = (quadrant + avc::block_levels(b)) >> 4;
      uint8_t* const count = counts + (block >> 2) * pitch + (block & 3);
      const int total = readCoeff4x4_CAVLC<MAX>(blocks, bits, count, pitch, scan, d.coef + 16 * block);
      // On damage d.bits stays where it was, though some levels and counts are already stored.
      if (total < 0) return false;
      *count = static_cast<uint8_t>(total);
      mask |= unsigned{total > 0} << block;
    }
  }
  d.mb->mask = static_cast<uint16_t>(mask);
  d.bits = bits;
  return true;
}

[[gnu::noinline]] bool readLumaDCCoeff_CAVLC(H264DEC_INSTANCE& d) {
  // The reader stores only the levels it finds, so those of an earlier macroblock must go.
  std::memset(d.luma_dc, 0, sizeof d.luma_dc);
  return readCoeff4x4_CAVLC<16>(ShortBlocks::Get(), d.bits, first_count(d, kLineY, 4), d.line_pitch, scan_of(d),
                                d.luma_dc) >= 0;
}

[[gnu::noinline]] bool H264_readChromaCoeffs_CAVLC(H264DEC_INSTANCE& d) {
  static constexpr uint8_t kDcPlaces[4] = {0, 16, 32, 48};
  const ShortBlocks& blocks = ShortBlocks::Get();
  zelvo::BitReader bits = d.bits;
  for (int c = 0; c < 2; ++c) {
    if (blocks.Read<4>(bits, kTokenDc, kDcPlaces, d.coef + 256 + 64 * c) < 0) return false;
  }
  if (d.cbp >= 32) {
    const ptrdiff_t pitch = d.line_pitch;
    const uint8_t* const scan = scan_of(d);
    uint8_t* const counts[2] = {first_count(d, kLineCb, 2), first_count(d, kLineCr, 2)};
    for (int b = 0; b < 8; ++b) {
      // Blocks 0 to 3 are Cb and 4 to 7 Cr: b = 6 is row 1, column 0 of Cr.
      uint8_t* const count = counts[b >> 2] + (b >> 1 & 1) * pitch + (b & 1);
      const int total = readCoeff4x4_CAVLC<15>(blocks, bits, count, pitch, scan, d.coef + 256 + 16 * b);
      if (total < 0) return false;
      *count = static_cast<uint8_t>(total);
    }
  }
  d.bits = bits;
  return true;
}

}  // namespace

void H264_reset_nz_coeff(H264DEC_INSTANCE& d) {
  H264_next_lines(d, d.count_lines + kLineY * d.line_pitch, 4, kNzUnavailable, 0);
  H264_next_lines(d, d.count_lines + kLineCb * d.line_pitch, 2, kNzUnavailable, 0);
  H264_next_lines(d, d.count_lines + kLineCr * d.line_pitch, 2, kNzUnavailable, 0);
}

// The order is that of the stream: luma DC, luma, chroma. When the DC levels come apart, each luma
// block has only 15 left.
bool H264_JM90_readCoeffsFromNAL(H264DEC_INSTANCE& d) {
  const bool separate_dc = d.mb->type == kH264MbIntra16x16;
  if (separate_dc && !readLumaDCCoeff_CAVLC(d)) return false;
  if ((d.cbp & 15) && !(separate_dc ? H264_readLumaCoeffs_CAVLC<15>(d) : H264_readLumaCoeffs_CAVLC<16>(d))) {
    return false;
  }
  return d.cbp < 16 || H264_readChromaCoeffs_CAVLC(d);
}
