/*
 * Decodes the run-level pairs of a block and starts the slice decoder with SvacVlcReader as its
 * source. The table in use sets the order of the next Exp-Golomb code, and each level may move on
 * to a later table, so the codes can only be read in sequence.
 */
#include "codecs/svac/svac_vlc.h"

#include "codecs/svac/svac_mb_layer.h"

namespace {

// An Exp-Golomb code of some order, or kNoCode.
[[gnu::always_inline]] inline uint32_t SVACDEC_get_ue_code(BitWindow& window, unsigned order) {
  window.Refill();
  const auto zeros = static_cast<unsigned>(std::countl_zero(window.Window() | 1));
  if (zeros > 15) [[unlikely]]
    return SVACDEC_BITSTREAM::kNoCode;
  const unsigned length = 2 * zeros + 1 + order;
  // With order 1 the bits 0101 have one leading zero and length 4, and give 5 - 2 = 3.
  const auto code = static_cast<uint32_t>(window.Window() >> (64 - length)) - (1u << order);
  window.Skip(length);
  return code;
}

}  // namespace

bool SvacVlcReader::read_block(const SvacRunLevelTable* table, unsigned escape_order, int room, SvacRunLevels& list) {
  // A local copy, written back only on success, so a failed block doesn't move the reader.
  BitWindow window = bits_.window;
  unsigned order = table->order;
  int count = 0, positions = 0;
  for (;; ++count) {
    const uint32_t code = SVACDEC_get_ue_code(window, order);
    int level, advance;
    if (code < kSvacCodes) [[likely]] {
      const SvacRunLevelTable::Code entry = table->codes[code];
      if (entry.level == 0) break;
      level = entry.level;
      advance = entry.advance;
      order = entry.order;
      table += entry.onward;
    } else {
      // Escapes hold the run and, in the lowest bit, the sign: 59 is run 0 and negative, 62 is run
      // 1 and positive. The magnitude follows in a code of its own.
      const uint32_t run = (code - kSvacCodes) >> 1;
      if (run > 63) return false;
      const uint32_t excess = SVACDEC_get_ue_code(window, escape_order);
      if (excess == SVACDEC_BITSTREAM::kNoCode) return false;
      const uint32_t magnitude = excess + table->ref_abs_level[run];
      while (magnitude > table->threshold) ++table;
      level = code & 1 ? -static_cast<int>(magnitude) : static_cast<int>(magnitude);
      advance = static_cast<int>(run) + 1;
      order = table->order;
    }
    positions += advance;
    // Checked before the pair is stored, so that no accepted list covers more positions than the
    // block has.
    if (positions > room) return false;
    list.levels[count] = static_cast<int16_t>(level);
    list.advances[count] = static_cast<uint8_t>(advance);
  }
  list.count = count;
  list.positions = positions;
  bits_.window = window;
  return true;
}

bool svac_decode_vlc_slice(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, const SVACDEC_BITSTREAM& bits) {
  return SvacSliceDecoder<SvacVlcReader>(ctx, slice, bits).decode();
}
