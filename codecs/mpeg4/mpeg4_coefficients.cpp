/*
 * Reads the DC differences and the runs and levels of MPEG-4 blocks. read_event takes one event
 * from the bits, including the three kinds of escape; the block readers place events along the
 * scan until one is marked as the last. Inter blocks are dequantised on the way, while intra
 * levels are stored as read. The block readers work on a copy of the bit window and write it back
 * only on success, so after a failure the caller's window hasn't moved.
 */
#include "codecs/mpeg4/mpeg4_coefficients.h"

#include <algorithm>
#include <cstdlib>

#include "codecs/mpeg4/mpeg4_tables.h"

namespace {

struct Event {
  int last;
  int run;
  int magnitude;
  int sign;  // -1 or 0

  // Bit 14 upwards is last, then come 6 bits of run and 8 of magnitude.
  static constexpr Event of(int code) { return {code >> 14, code >> 8 & 63, code & 255, 0}; }
  // With sign -1 this negates: 5 ^ -1 is -6, and -6 + 1 is -5. With 0 nothing changes.
  int with_sign(int value) const { return (value ^ sign) - sign; }
};

// How far the table of codes reaches; escapes go on from there.
struct Limits {
  uint8_t level[2][64];  // by last and run
  uint8_t run[2][32];    // by last and level
};
template <const auto& CODES>
constexpr Limits kLimits = [] {
  Limits limits = {};
  for (const vlc::Code& code : CODES) {
    if (code.value == kMpeg4Escape) continue;
    const Event event = Event::of(code.value);
    uint8_t &level = limits.level[event.last][event.run], &run = limits.run[event.last][event.magnitude];
    level = std::max(level, static_cast<uint8_t>(event.magnitude));
    run = std::max(run, static_cast<uint8_t>(event.run));
  }
  return limits;
}();

template <const auto& CODES>
[[gnu::always_inline]] inline bool read_event(BitWindow& bits, Event& event) {
  using Table = vlc::Table<CODES, 10>;
  const auto take = [&](vlc::Entry entry) {
    event = Event::of(entry.value);
    // Shifts the bit behind the code to the top and spreads it over the word: -1 for a set bit,
    // else 0.
    event.sign = static_cast<int>(static_cast<int64_t>(bits.Window() << entry.length) >> 63);
    bits.Skip(static_cast<unsigned>(entry.length) + 1);
  };
  // The longest event leaves enough for this look-up, which so needn't wait for the refill.
  vlc::Entry entry = Table::Find(bits.Window());
  bits.Refill();
  if (entry.value >= 0) [[likely]] {
    take(entry);
    return true;
  }
  if (entry.value != kMpeg4Escape) return false;

  bits.Skip(static_cast<unsigned>(entry.length));
  const bool larger_level = !bits.Flag();
  if (!larger_level && bits.Flag()) {
    event.last = bits.Flag();
    event.run = static_cast<int>(bits.Read(6 + 1) >> 1);
    // The 13 bits are 12 of level and a marker. Moved to the top of the word, they come back with
    // the sign extended and the marker dropped.
    const int level = static_cast<int32_t>(bits.Read(12 + 1) << 19) >> 20;
    event.magnitude = std::abs(level);
    event.sign = level >> 31;
    return true;
  }
  entry = Table::Find(bits.Window());
  if (entry.value < 0) return false;
  take(entry);
  if (larger_level) {
    event.magnitude += kLimits<CODES>.level[event.last][event.run];
  } else {
    // A run may be 0 while a level starts at 1, hence the extra 1: with a limit of 6, a run of 0
    // means 7.
    event.run += kLimits<CODES>.run[event.last][event.magnitude] + 1;
  }
  return true;
}

template <bool MPEG>
bool read_inter_blocks(BitWindow& shared_bits, int16_t* block, int count, int scan, int quant, const uint16_t* matrix) {
  BitWindow bits = shared_bits;
  bits.Refill();
  const uint8_t* const order = MP4DEC_SCAN[scan].data();
  // The offset is quant if that is odd, else one less: for quant 4 it is 3, and level 2 gives 2 *
  // 8 + 3 = 19.
  const int step = 2 * quant, offset = (quant - 1) | 1;
  for (; count > 0; --count, block += 64) {
    int parity = 0;
    Event event = {};
    for (int place = 0; !event.last; ++place) {
      if (!read_event<MP4DEC_INTER_VLD_CODE>(bits, event)) return false;
      place += event.run;
      if (place > 63) break;
      const int at = order[place];
      const int scaled = MPEG ? (2 * event.magnitude + 1) * quant * matrix[at] >> 4 : event.magnitude * step + offset;
      // Limits to 2047 upwards and, as the sign is -1 there, to 2048 downwards.
      const int value = event.with_sign(std::min(scaled, 2047 - event.sign));
      block[at] = static_cast<int16_t>(value);
      parity ^= value;
    }
    // Mismatch control: the sum is made odd.
    if (MPEG) block[63] = static_cast<int16_t>(block[63] ^ (~parity & 1));
  }
  shared_bits = bits;
  return true;
}

int MP4DEC_get_dc_size_lum(BitWindow& bits) {
  return vlc::Table<MP4DEC_DC_LUMA, 8>::Read(bits);
}

int MP4DEC_get_dc_size_chrom(BitWindow& bits) {
  return vlc::Table<MP4DEC_DC_CHROMA, 8>::Read(bits);
}

}  // namespace

bool MP4DEC_get_dc_difference(BitWindow& bits, bool luma, int16_t& difference) {
  bits.Refill();
  const int size = luma ? MP4DEC_get_dc_size_lum(bits) : MP4DEC_get_dc_size_chrom(bits);
  if (size < 0) return false;
  const bool positive = bits.Peek(1);
  const auto value = static_cast<int>(bits.Read(static_cast<unsigned>(size)));
  // A leading 0 means negative: with size 3, 010 gives 2 + 1 - 8 = -5. Size 0 gives 0 whatever bit
  // comes next.
  difference = static_cast<int16_t>(positive ? value : value + 1 - (1 << size));
  bits.Skip(size > 8);  // marker
  return true;
}

bool MP4DEC_intra_block_vld(BitWindow& shared_bits, int16_t* block, int scan, int start) {
  BitWindow bits = shared_bits;
  bits.Refill();
  const uint8_t* const order = MP4DEC_SCAN[scan].data();
  Event event = {};
  for (int place = start; !event.last; ++place) {
    if (!read_event<MP4DEC_INTRA_VLD_CODE>(bits, event)) return false;
    place += event.run;
    // A run can carry place beyond 63; the remainder keeps the write inside the block before the
    // next line ends it.
    block[order[place % 64]] = static_cast<int16_t>(event.with_sign(event.magnitude));
    if (place > 63) break;
  }
  shared_bits = bits;
  return true;
}

// Takes a matrix without using it, so that both inter readers have the same signature.
bool MP4DEC_inter_block_h263_vld(BitWindow& bits, int16_t* blocks, int count, int scan, int quant, const uint16_t*) {
  return read_inter_blocks<false>(bits, blocks, count, scan, quant, nullptr);
}

bool MP4DEC_inter_block_mpeg_vld(BitWindow& bits, int16_t* blocks, int count, int scan, int quant,
                                 const uint16_t* matrix) {
  return read_inter_blocks<true>(bits, blocks, count, scan, quant, matrix);
}
