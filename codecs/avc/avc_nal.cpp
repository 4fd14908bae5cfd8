/*
 * Cuts a byte stream into NAL units at its start codes, removes emulation prevention bytes in
 * place and sets up a bit reader behind the one-byte NAL header.
 */
#include <algorithm>
#include <bit>

#include "codecs/avc/avc_syntax.h"
#include "common/StartCode.h"

namespace {

// A start code counts only with the first byte of its unit and one byte more behind it.
constexpr size_t kShortestUnit = 5;

}  // namespace

uint32_t AVCDEC_get_one_nalu(const uint8_t* data, uint32_t length, uint32_t* start, uint32_t* type) {
  const std::span<const uint8_t> stream(data, length);
  size_t code = zelvo::FindStartCode(stream);
  // A zero before the three-byte code belongs to it, so 00 00 00 01 starts one byte earlier.
  const size_t first = code > 0 && code < length && data[code - 1] == 0 ? code - 1 : code;
  if (first + kShortestUnit > length) return 0;
  *start = static_cast<uint32_t>(first);
  *type = data[code + 3] & 0x1F;

  size_t end = zelvo::FindStartCode(stream, code + 3);
  if (end + kShortestUnit - 1 > length) return static_cast<uint32_t>(length - first);
  if (end > code + 3 && data[end - 1] == 0) --end;
  return static_cast<uint32_t>(end - first);
}

// Returns how many bytes were removed, not the new length.
uint32_t AVCDEC_ebsp_to_rbsp(uint8_t* data, uint32_t length) {
  return static_cast<uint32_t>(length - zelvo::RemoveEmulation({data, length}, data));
}

void AVCDEC_init_bitstream(AVCDEC_BITSTREAM* bits, const uint8_t* data, uint32_t length) {
  const uint8_t* end = data + length;
  if (length > 0) ++data;
  bits->reader = zelvo::BitReader(data, static_cast<size_t>(end - data));
  while (end > data && end[-1] == 0) --end;
  bits->data = data;
  bits->end = end;
  // Counts the bits before the stop bit: after the header, A5 80 gives 16 - 1 - 7 = 8.
  bits->total_bits =
      end == data ? 0 : static_cast<uint64_t>(end - data) * 8 - 1 - static_cast<unsigned>(std::countr_zero(end[-1]));
}
