#include <algorithm>

#include "codecs/hevc/hevc_syntax.h"
#include "common/StartCode.h"

namespace {

std::optional<HevcNalUnit> next_unit(std::span<const uint8_t>* stream) {
  size_t start;
  size_t next = zelvo::FindStartCode(*stream);
  do {  // Packers put a start code in front of units that have one.
    start = next + 3;
    if (start + HevcNalHeader::kSize > stream->size()) return std::nullopt;
    next = zelvo::FindStartCode(*stream, start);
  } while (next == start || (next == start + 1 && (*stream)[start] == 0));
  // No unit ends in a zero byte: those belong to the byte stream.
  size_t end = next;
  while (end > start && (*stream)[end - 1] == 0) --end;

  HevcNalUnit unit;
  zelvo::BitReader bits(stream->subspan(start, end - start));
  const bool forbidden = bits.Flag();
  unit.header.type = static_cast<int>(bits.Read(6));
  unit.header.layer_id = static_cast<int>(bits.Read(6));
  unit.header.temporal_id = static_cast<int>(bits.Read(3)) - 1;
  unit.header.valid = bits.Ok() && !forbidden && unit.header.temporal_id >= 0;
  if (bits.Ok()) unit.payload = stream->subspan(start + HevcNalHeader::kSize, end - start - HevcNalHeader::kSize);
  *stream = stream->subspan(next);
  return unit;
}

}  // namespace

// The second view of a stereoscopic recording is a layer too.
std::optional<HevcNalUnit> HEVCDEC_get_one_nalu(std::span<const uint8_t>* stream) {
  std::optional<HevcNalUnit> unit;
  do unit = next_unit(stream);
  while (unit && unit->header.layer_id > 0);
  return unit;
}

std::span<const uint8_t> HEVCDEC_ebsp_to_rbsp(std::span<const uint8_t> payload) {
  return payload.first(zelvo::RemoveEmulation(payload, const_cast<uint8_t*>(payload.data())));
}

// The encoder had no choice where to put such bytes, so their places need not be remembered.
size_t HEVCDEC_skip_escaped(std::span<const uint8_t> rbsp, size_t from, uint64_t escaped_bytes) {
  int zeros = 0;
  for (; escaped_bytes > 0 && from < rbsp.size(); --escaped_bytes) {
    if (zeros == 2 && rbsp[from] <= 3) {
      zeros = 0;
    } else {
      zeros = rbsp[from++] == 0 ? zeros + 1 : 0;
    }
  }
  return from;
}

HevcSetReader::HevcSetReader(std::span<const uint8_t> payload) {
  const size_t size = zelvo::RemoveEmulation(payload.first(std::min(payload.size(), sizeof(rbsp_))), rbsp_);
  bits = zelvo::BitReader(rbsp_, size);
}
