/*
 * Turns the units of one picture into samples in the caller's planes. SVACDEC_decode_raw walks the
 * buffer in stream order, cuts each unit to its payload and hands it on by type; slices pass
 * through header, entropy decoding and background fill into slots[0]. What the call has seen
 * gathers in ctx.unit, which starts empty each time, while the slots and idr_seen outlast the
 * call. Output and the completeness test read slots[0], so both must come before the rotation that
 * makes the picture a reference.
 */
#include "codecs/svac/svac_context.h"
#include "codecs/svac/svac_regions.h"

namespace {

using Bytes = std::span<uint8_t>;

// Nothing for a unit that is passed over. Authentication data is cut off, not verified.
std::optional<Bytes> payload_of(Bytes stream, const SvacUnit& unit) {
  if (unit.encrypted() || unit.type() == 0) return std::nullopt;
  Bytes bytes = stream.subspan(unit.start, unit.length);
  size_t before = 4, behind = 0;
  // Cutting zeros ends at the header byte at the latest: type 0 has been turned away, so that byte
  // isn't 0.
  if (unit.authenticated()) {
    while (bytes.back() == 0) bytes = bytes.first(bytes.size() - 1);
    if (bytes.size() <= before || bytes.back() != 0x80) return std::nullopt;
    // The byte behind the header tells how much goes at the end: a 15 there cuts 17 bytes, the
    // closing 0x80 among them.
    behind = bytes[before++] + 2u;
  }
  // Removal moves the data forward and leaves as many stale bytes at the end, so its count joins
  // what is cut there.
  if (unit.slice() || unit.type() == kSvacSurveillance) behind += SVACDEC_demulation(bytes);
  if (unit.authenticated() && bytes.size() <= before + behind) return std::nullopt;
  return bytes.subspan(before, bytes.size() - before - behind);
}

void pad(SvacPart& part) {
  // Runs once for a part: as soon as its last macroblock is there, or else when the picture is
  // kept.
  if (part.padded || !part.begun()) return;
  // A base field may end in half a row of macroblocks, which no slice codes.
  if (part.complete()) part.view.reach(part.view.height);
  SVACDEC_expand_ref(part.view);
  part.padded = true;
}

bool SVACDEC_decode_one_slice(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM bits, int unit_type) {
  const std::optional<SvacSlice> slice = SVACDEC_decode_slice_header(ctx, bits, unit_type);
  if (!slice) return false;
  // A good header that points outside the picture is no fault; its slice is just passed over.
  if (!slice->inside) return true;
  const auto decode = slice->pps->arithmetic ? svac_decode_arithmetic_slice : svac_decode_vlc_slice;
  if (!decode(ctx, *slice, bits) || !svac_fill_background(ctx, *slice)) return false;
  if (slice->part->complete()) pad(*slice->part);
  return true;
}

// Other answers than kCodecOk end the call at once.
uint32_t decode_unit(SVACDEC_CONTEXT& ctx, const SvacUnit& unit, Bytes payload, SVAC_SURVEILLANCE_INFO& surveillance) {
  const SVACDEC_BITSTREAM bits(payload);
  const int type = unit.type();
  bool good = true;
  if (unit.slice()) {
    if (type == kSvacIdrSlice || type == kSvacEnhancementIdrSlice) ctx.idr_seen = true;
    if (!ctx.idr_seen) return kCodecDamagedData;
    if (type >= kSvacEnhancementSlice && !ctx.scalable) return kCodecFatal;
    ctx.unit.layer_seen[type >= kSvacEnhancementSlice] = true;
    good = SVACDEC_decode_one_slice(ctx, bits, type);
  } else if (type == kSvacSequenceHeader) {
    good = SVACDEC_parse_sequence_hdr(ctx, bits);
  } else if (type == kSvacParameterSet) {
    good = SVACDEC_parse_pps_hdr(ctx, bits);
  } else if (type == kSvacSecurity) {
    good = SVACDEC_parse_secure_hdr(bits);
  } else if (type == kSvacSurveillance) {
    SVACDEC_surveillance_ext(bits, surveillance);
  }
  // A failed unit doesn't stop the walk, so later slices still fill their macroblocks; the flag
  // makes the final answer kCodecDamagedData.
  if (!good) ctx.unit.faulty = true;
  return kCodecOk;
}

bool layer_complete(const SVACDEC_CONTEXT& ctx, int layer) {
  const SvacPart(&parts)[2] = ctx.unit.parts[layer];
  // A frame has only the first part; a pair of fields needs both.
  return parts[0].complete() && (ctx.slots[0].layers[layer].content == SvacContent::kFrame || parts[1].complete());
}

bool picture_complete(const SVACDEC_CONTEXT& ctx, int shown_layer) {
  const SvacPlanes& shown = ctx.slots[0].layers[shown_layer];
  // With 272 rows, each field has 136, or eight and a half rows of macroblocks. The half row is
  // never coded, so such a picture can't count as complete when shown.
  if (shown.content == SvacContent::kFields && shown.height % 32 != 0) return false;
  return layer_complete(ctx, shown_layer) && (!ctx.unit.layer_seen[0] || layer_complete(ctx, 0));
}

void SVACDEC_get_display_frame(SVACDEC_CONTEXT& ctx, int layer, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record) {
  SvacPlanes& planes = ctx.slots[0].layers[layer];
  const int halved = ctx.scalable && layer == 0;
  const SvacOutput output = {record.picture[0], ctx.width >> halved, ctx.height >> halved, record.nv12 != 0,
                             ctx.unit.sequence->chroma_format == 0};
  record.width = static_cast<uint32_t>(output.width);
  record.height = static_cast<uint32_t>(output.height);
  if (record.frame_info) record.frame_info[0] = planes.content == SvacContent::kFields;
  svac_copy_out(ctx.simd_funcs, planes, output);
}

// Every picture is a reference, a damaged one too.
void keep_as_reference(SVACDEC_CONTEXT& ctx) {
  for (int layer = 0; layer < 2; ++layer) {
    // Else the layer would still carry the mark of the older picture that had this slot.
    if (!ctx.unit.begun(layer)) ctx.slots[0].layers[layer].content = SvacContent::kMissing;
    for (SvacPart& part : ctx.unit.parts[layer]) pad(part);
  }
  ctx.grey = ctx.unit.sequence->chroma_format == 0;
  // Current, latest, older become older, current, latest: the oldest slot is the one the next
  // picture overwrites.
  std::rotate(ctx.slots, ctx.slots + 2, ctx.slots + 3);
}

}  // namespace

uint32_t SVACDEC_decode_raw(SVACDEC_CONTEXT& ctx, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU& record,
                            SVAC_SURVEILLANCE_INFO& surveillance) {
  // The interface gives this buffer up to us; its emulation prevention bytes go.
  const Bytes stream(const_cast<uint8_t*>(record.stream), record.stream_length);
  ctx.unit = {};
  for (auto unit = SVACDEC_get_one_unit(stream, 0); unit;
       unit = SVACDEC_get_one_unit(stream, unit->start + unit->length)) {
    const std::optional<Bytes> payload = payload_of(stream, *unit);
    if (!payload) continue;
    if (const uint32_t result = decode_unit(ctx, *unit, *payload, surveillance); result != kCodecOk) return result;
  }
  if (!ctx.unit.sequence) return kCodecUnsupported;

  // One slice of the enhancement layer is enough to show that layer, even if the slice failed.
  const int shown_layer = ctx.unit.layer_seen[1];
  SVACDEC_get_display_frame(ctx, shown_layer, record);
  const bool good = !ctx.unit.faulty && picture_complete(ctx, shown_layer);
  if ((ctx.unit.begun(0) || ctx.unit.begun(1)) && ctx.unit.last_type != kSvacB) keep_as_reference(ctx);
  return good ? kCodecOk : kCodecDamagedData;
}
