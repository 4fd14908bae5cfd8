/*
 * Finds units in a byte buffer, takes stuffing out in place and holds the less frequent paths of
 * the bit reader. Both removal functions leave the buffer's size alone and return only a count, by
 * which the caller has to shorten the data.
 */
#include "codecs/svac/svac_bitstream.h"

#include <algorithm>
#include <cstring>

#include "common/StartCode.h"

std::optional<SvacUnit> SVACDEC_get_one_unit(std::span<const uint8_t> data, size_t from) {
  const size_t start = zelvo::FindStartCode(data, from);
  if (data.size() - start < 4) return std::nullopt;
  size_t end = zelvo::FindStartCode(data, start + 3);
  // A start code with fewer than two bytes behind it begins no unit; this one then runs to the end
  // of the data.
  if (data.size() - end < 5) end = data.size();
  return SvacUnit{start, end - start, data[start + 3]};
}

size_t SVACDEC_demulation(std::span<uint8_t> data) {
  uint8_t *const end = data.data() + data.size(), *to = data.data();
  uint8_t* kept = to;  // the first byte behind the last one removed
  for (uint8_t* at = kept; at < end; ++at) {
    at = static_cast<uint8_t*>(std::memchr(at, 3, static_cast<size_t>(end - at)));
    if (!at) break;
    const auto before = static_cast<size_t>(at - kept);
    // Only bytes since the last removal count, so 00 00 03 00 00 03 loses both 3s, and nothing
    // before the buffer is read.
    if (before < 2 || at[-1] != 0 || at[-2] != 0 || (before > 2 && at[-3] == 0)) continue;
    std::memmove(to, kept, before);
    to += before;
    kept = at + 1;
  }
  if (to != kept) std::memmove(to, kept, static_cast<size_t>(end - kept));
  return static_cast<size_t>(kept - to);
}

size_t SVACDEC_demulation_invalid(std::span<uint8_t> data) {
  size_t removed = 0, written = 0;
  unsigned zeros = 0, held = 0, count = 0;
  for (size_t i = 0; i < data.size(); ++i) {
    const unsigned byte = data[i];
    const unsigned stuffing = byte == 2 && zeros >= 2 && i + 1 < data.size() ? 2 : 0;
    zeros = byte == 0 ? zeros + 1 : 0;
    removed += stuffing;
    // A stuffed 02 gives only its upper six bits, and all later bits move up by two. Output never
    // gets ahead of input, so working in place is possible.
    held = held << (8 - stuffing) | byte >> stuffing;
    count += 8 - stuffing;
    if (count >= 8) data[written++] = static_cast<uint8_t>(held >> (count -= 8));
  }
  if (count > 0) data[written] = static_cast<uint8_t>(held << (8 - count));
  return removed;
}

size_t SVACDEC_decode_rbsp_trailing(std::span<const uint8_t> data) {
  const auto last = std::find_if(data.rbegin(), data.rend(), [](uint8_t byte) { return byte != 0; });
  // For an end of 68 00 that is 8 + 3 + 1 = 12 bits.
  return last == data.rend() ? 0 : static_cast<size_t>(8 * (last - data.rbegin()) + std::countr_zero(*last) + 1);
}

std::span<const uint8_t> SVACDEC_BITSTREAM::aligned_rest() const {
  return payload_.subspan(std::min<size_t>((window.Position() + 7) / 8, payload_.size()));
}

uint32_t SVACDEC_BITSTREAM::long_ue(unsigned zeros) {
  window.Skip(std::min(zeros, 32u));
  // The prefix is skipped apart because 16 zeros already make a code of 33 bits, more than one
  // read gives. With 31 zeros the largest value is 2^32 - 2, so kNoCode stays distinct.
  if (zeros < 32) return get_bits(zeros + 1) - 1;
  get_bits(31);
  return kNoCode;
}
