/*
 * Turns parameter units into the records by which slices are decoded. A sequence header is
 * accepted if it fits the planes the context already has; a picture parameter set is read with the
 * help of the sequence header it names, which must have been stored before. Both end up in rings
 * of the context, found by id. The unit parsers take the bit reader by value and leave the
 * caller's position alone, while the plain header reader moves it on, so that its caller can still
 * ask about an overrun.
 */
#include "codecs/svac/svac_params.h"

#include "codecs/svac/svac_context.h"

namespace {

enum ExtensionBlock : uint32_t { kEntryLists = 1, kByteGroups = 2, kShortEntries = 3, kTime = 4 };

}  // namespace

SVACDEC_SEQUENCE_HDR svac_read_sequence_hdr(SVACDEC_BITSTREAM& bits) {
  SVACDEC_SEQUENCE_HDR header = {};
  bits.skip_bytes(2);
  header.id = bits.get_ue();
  header.chroma_format = bits.get_bits(2);
  header.extra_luma_bits = bits.get_ue();
  header.extra_chroma_bits = bits.get_ue();
  // Widened before the addition, so that the largest 32-bit code gives 2^32 and not zero.
  header.mb_width = uint64_t{bits.get_ue()} + 1;
  header.mb_height = uint64_t{bits.get_ue()} + 1;
  header.progressive = bits.get_flag();
  header.regions = bits.get_flag();
  header.scalable = bits.get_flag();
  if (!bits.get_flag()) return header;
  if (bits.get_flag()) {
    const uint32_t units = bits.get_bits(32), time_scale = bits.get_bits(32);
    // Zero units give a rate of zero instead of a division by zero. Fractions are dropped: 60000
    // over 1001 gives 59.
    header.frame_rate = units ? time_scale / units : 0;
    bits.get_flag();
  }
  header.hrd = bits.get_flag();
  if (!header.hrd) bits.get_ue();
  return header;
}

bool SVACDEC_parse_sequence_hdr(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM bits) {
  const SVACDEC_SEQUENCE_HDR header = svac_read_sequence_hdr(bits);
  const SvacPlanes& full = ctx.slots[0].layers[ctx.scalable];
  if (header.hrd || header.scalable != ctx.scalable || header.full_width() != static_cast<uint64_t>(full.width) ||
      header.full_height() != static_cast<uint64_t>(full.height) || header.extra_luma_bits > kSvacMaxExtraBits ||
      header.extra_chroma_bits > kSvacMaxExtraBits) {
    return false;
  }
  ctx.unit.sequence = ctx.sequence_headers.store(header);
  return !bits.overran();
}

bool SVACDEC_parse_pps_hdr(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM bits) {
  SVACDEC_PPS_HDR set = {};
  set.id = bits.get_ue();
  set.sequence_id = bits.get_ue();
  const SVACDEC_SEQUENCE_HDR* sequence = ctx.sequence_headers.find(set.sequence_id);
  if (!sequence) return false;
  const unsigned qp_bits = sequence->extra_luma_bits ? 7 : 6;
  set.arithmetic = bits.get_flag();
  set.picture_qp = static_cast<int>(bits.get_bits(qp_bits));
  set.region_count = sequence->regions ? bits.get_ue() : 0;
  // Keeps the loop below within the array of regions.
  if (set.region_count > kSvacMaxRegions) return false;
  if (set.region_count > 0) {
    set.skip_background[0] = bits.get_flag();
    // The second flag is read only if the first is clear and there are two layers; skipping the
    // base background implies skipping that of the enhancement layer.
    set.skip_background[1] = set.skip_background[0] || (sequence->scalable && bits.get_flag());
    set.region_qp = static_cast<int>(bits.get_bits(qp_bits));
    for (uint32_t i = 0; i < set.region_count; ++i) set.regions[i] = {bits.get_ue(), bits.get_ue()};
  }
  set.fixed_qp = bits.get_flag();
  bits.get_flag();  // weighted prediction, for which no slice has weights
  set.loop_filter_disabled = bits.get_flag();
  // Checked before the store, so that a set cut short can't replace an earlier one of the same id.
  if (bits.overran()) return false;
  ctx.parameter_sets.store(set);
  return true;
}

// The values are dropped; walking over them shows whether the unit is long enough.
bool SVACDEC_parse_secure_hdr(SVACDEC_BITSTREAM bits) {
  const bool first_part = bits.get_flag(), second_part = bits.get_flag();
  if (first_part) bits.get_bits(4);
  if (second_part) {
    bits.get_bits(8);
    if (bits.get_bits(4) > 0) bits.skip_bytes(2);
  }
  return !bits.overran();
}

void SVACDEC_surveillance_ext(SVACDEC_BITSTREAM bits, SVAC_SURVEILLANCE_INFO& info) {
  for (;;) {
    const uint32_t type = bits.get_bits(8);
    // Time needs 72 bits: 32 skipped, 31 of time, a flag and a closing byte. The others need the
    // 32 and a count byte. An unknown type ends the loop, as its length can't be told.
    if (type < kEntryLists || type > kTime || bits.left() < (type == kTime ? 72 : 40)) return;
    bits.skip_bytes(4);
    if (type == kEntryLists) {
      const uint32_t claimed = bits.get_bits(8) >> 4;
      // With 5 entries claimed and 100 bits left, 3 are read, and the count covers just those.
      info.count = static_cast<uint32_t>(std::min<int64_t>(claimed, bits.left() / 32));
      for (uint32_t i = 0; i < info.count; ++i) {
        for (auto& list : info.lists) list[i] = bits.get_bits(8);
      }
      if (info.count < claimed) return;
    } else if (type == kByteGroups) {
      // The upper four bits hold one less than the number of groups: 0x20 stands for three, each
      // led by its length in bytes.
      for (uint32_t groups = (bits.get_bits(8) >> 4) + 1; groups > 0; --groups) bits.skip_bytes(bits.get_bits(8));
    } else if (type == kShortEntries) {
      // The upper six bits count entries of three bytes, so 0x0B skips 6 bytes.
      bits.skip_bytes(3 * (bits.get_bits(8) >> 2));
    } else {
      uint32_t* time = info.time;
      for (const unsigned length : {5u, 6u, 6u, 14u}) *time++ = bits.get_bits(length);
      if (bits.get_flag()) {
        if (bits.left() < 16) return;
        uint32_t* field = info.fields;
        for (const unsigned length : {7u, 4u, 5u}) *field++ = bits.get_bits(length);
      }
      bits.skip_bytes(1);
    }
  }
}
