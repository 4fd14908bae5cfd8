/*
 * Handles regions of interest: checks their corners, maps them onto the macroblock rows of a layer
 * or field, and fills a skipped background once the regions are complete. The done flags of the
 * part tell which macroblocks still need filling. The row map is a single buffer in the context,
 * so filling the background may overwrite a row that a caller still holds.
 */
#include "codecs/svac/svac_regions.h"

#include "codecs/svac/svac_upsample.h"

namespace {

std::span<const SvacRegion> regions_of(const SvacSlice& slice) {
  // The sequence header has the last word: with its flag clear, regions held by the parameter set
  // don't count.
  return {slice.pps->regions, slice.sequence->regions ? slice.pps->region_count : 0};
}

// With 40 macroblocks in a row, corners 45 and 130 give left 5, top 1, 6 columns and 3 rows.
// Corners in order by address may still be reversed by column, which leaves no columns.
struct Rectangle {
  Rectangle(const SvacRegion& region, const SvacSlice& slice) {
    const auto width = static_cast<uint32_t>(slice.sequence->mb_width);
    left = static_cast<int>(region.top_left % width);
    top = static_cast<int>(region.top_left / width);
    columns = std::max(static_cast<int>(region.bottom_right % width) - left + 1, 0);
    rows = static_cast<int>(region.bottom_right / width) - top + 1;
  }
  int left, top, columns, rows;
};

bool regions_done(SVACDEC_CONTEXT& ctx, const SvacSlice& slice) {
  const SvacPart& part = *slice.part;
  for (int y = part.mb_height - 1; y >= 0; --y) {
    const uint8_t *regions = svac_region_row(ctx, slice, y), *done = part.done + y * part.mb_width;
    uint8_t open = 0;
    // Background has number 0, so only unfinished macroblocks of a region leave a bit set.
    for (int x = 0; x < part.mb_width; ++x) open |= done[x] ? 0 : regions[x];
    if (open) return false;
  }
  return true;
}

bool SVACDEC_roi_skip_mb(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, int mb_x, int mb_y) {
  const SvacPart& part = *slice.part;
  if (slice.layer == 1 && !slice.field_picture) return svac_predict_from_base(ctx, slice, mb_x, mb_y);
  // Of fields, the second in the list has the same parity.
  const SvacReference& source = part.references[slice.field_picture];
  if (!source.prepare(16 * mb_y + 16)) return false;
  svac_copy_mbs(part.view, source.view, mb_x, mb_y, 1);
  return true;
}

}  // namespace

bool svac_regions_valid(const SvacSlice& slice) {
  const uint64_t count = slice.sequence->mb_width * slice.sequence->mb_height;
  if (slice.sequence->regions && slice.field_picture && count % 2 != 0) return false;
  return std::ranges::all_of(regions_of(slice), [&](const SvacRegion& region) {
    // Must precede the rectangle, whose conversions to int rely on addresses within the picture.
    if (region.top_left > region.bottom_right || region.bottom_right >= count) return false;
    const Rectangle rectangle(region, slice);
    return !slice.field_picture || rectangle.columns * rectangle.rows % 2 == 0;
  });
}

const uint8_t* svac_region_row(SVACDEC_CONTEXT& ctx, const SvacSlice& slice, int mb_y) {
  // Row 3 maps to base row 6 in a field of the base layer, to 1 in an enhancement frame and to 3
  // in an enhancement field.
  const int base_y = mb_y << slice.field_picture >> slice.layer;
  std::fill_n(ctx.region_row, slice.part->mb_width, uint8_t{0});
  uint8_t number = 0;
  for (const SvacRegion& region : regions_of(slice)) {
    // Counted before the row test, so that regions which miss this row still use up their number.
    ++number;
    const Rectangle rectangle(region, slice);
    if (base_y < rectangle.top || base_y >= rectangle.top + rectangle.rows) continue;
    std::fill_n(ctx.region_row + (rectangle.left << slice.layer), rectangle.columns << slice.layer, number);
  }
  return ctx.region_row;
}

bool svac_fill_background(SVACDEC_CONTEXT& ctx, const SvacSlice& slice) {
  // The scan of the whole part comes last, after the cheap tests. Having nothing to fill counts as
  // success.
  if (slice.type != kSvacP || slice.region == 0 || !slice.pps->skip_background[slice.layer] ||
      ctx.unit.backgrounds_coded || !regions_done(ctx, slice)) {
    return true;
  }
  SvacPart& part = *slice.part;
  for (int y = 0; y < part.mb_height; ++y) {
    // Without this, a later reach could zero the macroblocks copied here.
    part.view.reach(16 * y + 16);
    uint8_t* done = part.done + y * part.mb_width;
    for (int x = 0; x < part.mb_width; ++x) {
      if (done[x]) continue;
      if (!SVACDEC_roi_skip_mb(ctx, slice, x, y)) return false;
      // Marked and counted only after the copy succeeded, and once for each macroblock.
      done[x] = 1;
      ++part.decoded;
    }
  }
  return true;
}
