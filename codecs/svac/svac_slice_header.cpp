/*
 * Parses the header of one slice into an SvacSlice and prepares the frame or field that the slice
 * belongs to. The parameter sets come first, because they decide which later elements are in the
 * stream; the helpers share one reader, so their calls must keep this order. A refused header
 * gives nullopt, but by then the context may already hold its sequence, distance or slice type.
 * The map of done macroblocks and the list of references change only once the whole header has
 * been accepted.
 */
#include "codecs/svac/svac_context.h"
#include "codecs/svac/svac_regions.h"
#include "codecs/svac/svac_tables.h"

namespace {

bool SVACDEC_get_sps_pps(SVACDEC_CONTEXT& ctx, uint32_t pps_id, SvacSlice& slice) {
  slice.pps = ctx.parameter_sets.find(pps_id);
  // Without a picture set the sequence stays null, so the one test below covers both lookups.
  slice.sequence = slice.pps ? ctx.sequence_headers.find(slice.pps->sequence_id) : nullptr;
  if (!slice.sequence || slice.sequence->chroma_format == 2) return false;
  ctx.unit.sequence = slice.sequence;
  return true;
}

SvacContent content_of(const SvacSlice& slice) {
  return slice.field_picture ? SvacContent::kFields : SvacContent::kFrame;
}

void add_reference(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, int slot, bool second_field) {
  SvacPlanes& planes = ctx.slots[slot].layers[slice.layer];
  SvacReference& reference = slice.part->references[slice.part->reference_count++];
  reference.view = SvacView(planes, slice.field_picture, second_field);
  // Counted in fields and modulo 512, so it survives the wrap of the 8-bit number in the header:
  // slot 0 at 2 and a reference at 510 are 4 apart.
  reference.distance = (ctx.slots[0].distance + slice.second_field - ctx.slots[slot].distance - second_field) & 511;
  // Integer division: distance 3 gives 170. For distance 0 it is skipped and the reciprocal is 0.
  reference.reciprocal = reference.distance ? 512 / reference.distance : 0;
  // Slot 0 is the first field of this same picture and must be padded before the second may use
  // it; an older slot must have the same structure or be blank.
  reference.usable = slot == 0 ? ctx.unit.parts[slice.layer][0].padded
                               : planes.content == content_of(slice) || planes.content == SvacContent::kBlank;
  reference.ready = reference.usable && reference.view.reached(reference.view.height + kSvacBorderRows);
}

// Nearest first.
void set_up_references(SVACDEC_CONTEXT& ctx, const SvacSlice& slice) {
  slice.part->reference_count = 0;
  if (slice.second_field) add_reference(ctx, slice, 0, false);
  if (slice.type != kSvacP) return;
  for (int slot = 1; slot <= 2; ++slot) {
    if (slice.field_picture) add_reference(ctx, slice, slot, true);
    // The second field of a P picture has its own first field in the list already, so slot 2 gives
    // only its second field and the count stops at 4.
    if (slice.part->reference_count < 4) add_reference(ctx, slice, slot, false);
  }
}

void begin_part(SVACDEC_CONTEXT& ctx, const SvacSlice& slice) {
  SvacPart& part = *slice.part;
  SvacPlanes& planes = ctx.slots[0].layers[slice.layer];
  planes.content = content_of(slice);
  part.view = SvacView(planes, slice.field_picture, slice.second_field);
  const int count = part.mb_width * part.mb_height;
  // The second field's map follows the first's: with 45 x 18 macroblocks it starts at 810.
  part.done = ctx.done[slice.layer] + slice.second_field * count;
  std::fill_n(part.done, count, uint8_t{0});
}

bool read_structure(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM& bits, SvacSlice& slice) {
  SvacPart(&parts)[2] = ctx.unit.parts[slice.layer];
  const SvacPlanes& planes = ctx.slots[0].layers[slice.layer];
  slice.field_picture = !slice.sequence->progressive && bits.get_flag();
  // The flag is read even when the first field is complete, which by itself makes this the second.
  slice.second_field = slice.field_picture && (bits.get_flag() || parts[0].complete());
  if (ctx.unit.begun(slice.layer) && planes.content != content_of(slice)) return false;
  slice.part = &parts[slice.second_field];
  slice.part->mb_width = planes.width / 16;
  slice.part->mb_height = planes.height / 16 >> slice.field_picture;
  return true;
}

void read_first_macroblock(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM& bits, SvacSlice& slice) {
  const SvacPart& part = *slice.part;
  const uint32_t address = bits.get_ue();
  // An address outside doesn't refuse the header: the remaining elements are still read, and the
  // position and region keep their initial values. With 45 macroblocks in a row, address 100 is x
  // 10, y 2.
  slice.inside = address < static_cast<uint32_t>(part.mb_width * part.mb_height);
  if (!slice.inside) return;
  slice.first_x = static_cast<int>(address) % part.mb_width;
  slice.first_y = static_cast<int>(address) / part.mb_width;
  slice.region = svac_region_row(ctx, slice, slice.first_y)[slice.first_x];
}

bool read_quantiser(SVACDEC_BITSTREAM& bits, SvacSlice& slice) {
  // 64 bits wide, so that a huge difference from the stream can't overflow before the range check.
  int64_t qp = slice.region ? slice.pps->region_qp : slice.pps->picture_qp;
  slice.fixed_qp = slice.pps->fixed_qp || bits.get_flag();
  if (!slice.pps->fixed_qp) qp += bits.get_se();
  if (qp < 0 || qp > kSvacMaxQp) return false;
  slice.qp = static_cast<int>(qp);
  return true;
}

// Beyond these, every index lies outside the tables already.
int read_filter_offset(SVACDEC_BITSTREAM& bits) {
  return static_cast<int>(std::clamp<int64_t>(bits.get_se(), -128, 128));
}

}  // namespace

SvacSliceType svac_slice_type(uint32_t code) {
  return code == 2 || code == 5 ? kSvacI : code == 0 || code == 3 ? kSvacP : kSvacB;
}

std::optional<SvacSlice> SVACDEC_decode_slice_header(SVACDEC_CONTEXT& ctx, SVACDEC_BITSTREAM& bits, int unit_type) {
  SvacSlice slice = {};
  slice.layer = unit_type >= kSvacEnhancementSlice;
  if (!SVACDEC_get_sps_pps(ctx, bits.get_ue(), slice)) return std::nullopt;

  ctx.slots[0].distance = 2 * static_cast<int>(bits.get_bits(8));
  // The value isn't used, but the code must be taken for the next element to start at the right
  // bit.
  if (unit_type == kSvacIdrSlice || unit_type == kSvacEnhancementIdrSlice) bits.get_ue();
  if (!read_structure(ctx, bits, slice) || !svac_regions_valid(slice)) return std::nullopt;
  read_first_macroblock(ctx, bits, slice);
  slice.type = ctx.unit.last_type = svac_slice_type(bits.get_ue());
  if (slice.type == kSvacB) return std::nullopt;
  if (slice.type == kSvacI && !slice.second_field) ctx.unit.backgrounds_coded = true;
  slice.one_reference = slice.type == kSvacP && bits.get_flag();
  if (!read_quantiser(bits, slice)) return std::nullopt;
  if (!slice.pps->loop_filter_disabled && bits.get_flag()) {
    slice.alpha_offset = read_filter_offset(bits);
    slice.beta_offset = read_filter_offset(bits);
  }

  if (!slice.part->begun()) begin_part(ctx, slice);
  // An I slice in a second field goes on with the references of a P slice before it.
  if (slice.type == kSvacP || slice.part->decoded == 0) set_up_references(ctx, slice);
  return slice;
}
