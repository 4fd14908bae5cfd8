/*
 * Decodes intra macroblocks: each block gets its DC, and on request its first row or column of AC
 * levels, predicted from neighbouring blocks before it is dequantised and transformed into the
 * picture. The I-VOP loop reads the macroblock headers and hands each macroblock to
 * MP4DEC_mb_intra. The finished levels are kept in the decoder's ACDC rows, from which later
 * blocks predict, so blocks have to be handled in coding order.
 */
#include <algorithm>
#include <cstdlib>

#include "codecs/mpeg4/mpeg4_coefficients.h"
#include "codecs/mpeg4/mpeg4_macroblock.h"

namespace {

using Entries = std::array<MP4DEC_ACDC_ENTRY, 6>;

// Stands in for a neighbour that cannot be used. With a scaler of 8 its DC predicts (1024 + 4) / 8
// = 128, and its zero AC levels add nothing.
constexpr MP4DEC_ACDC_ENTRY MP4DEC_DEFAULT_ACDC = {1024, {}, {}};
constexpr Entries kMissing = {MP4DEC_DEFAULT_ACDC, MP4DEC_DEFAULT_ACDC, MP4DEC_DEFAULT_ACDC,
                              MP4DEC_DEFAULT_ACDC, MP4DEC_DEFAULT_ACDC, MP4DEC_DEFAULT_ACDC};

// Replaces a division by a multiplication and a shift. For quant 3 the entry is 21846, and 10 *
// 21846 >> 16 is 3, as 10 / 3 would be. Entry 0 is unused, since quantisers start at 1.
constexpr auto MP4DEC_DIVIDER = [] {
  std::array<uint32_t, 32> reciprocals = {};
  for (uint32_t quant = 1; quant < 32; ++quant) reciprocals[quant] = 65536 / quant + 1;
  return reciprocals;
}();

// Piecewise linear: quant 4 gives 8, 5 gives 10, 9 gives 17 and 25 gives 34.
int luma_dc_scaler(int quant) {
  return quant < 5 ? 8 : quant < 9 ? 2 * quant : quant < 25 ? quant + 8 : 2 * quant - 16;
}

int chroma_dc_scaler(int quant) {
  return quant < 5 ? 8 : quant < 25 ? (quant + 13) / 2 : quant - 6;
}

// A macroblock to predict from.
struct Neighbour {
  const Entries* entries;
  // The quantiser its levels were coded with, from which rescaled converts them.
  int quant;
};
// These values index the array that neighbours_of builds, so both must keep the same order.
enum Place : uint8_t { kHere, kLeft, kAbove, kAboveLeft };
using Neighbours = std::array<Neighbour, 4>;

Neighbours neighbours_of(const MP4DEC_WALK& walk) {
  const MP4DEC_DECODER& dec = walk.dec;
  const auto at = [&](const Entries* row, int x, int number) -> Neighbour {
    // x and number are tested before mb_info is read, because above is negative in the first row.
    // Neighbours from before the current packet do not count, so a packet decodes without the one
    // before it.
    if (x < 0 || number < walk.packet_start || !dec.mb_info[number].intra()) return {&kMissing, walk.quant};
    return {row + x, dec.mb_info[number].quant};
  };
  const int above = walk.number - dec.mb_width;
  return {Neighbour{dec.acdc_row + walk.x, walk.quant}, at(dec.acdc_row, walk.x - 1, walk.number - 1),
          at(dec.acdc_prev_row, walk.x, above), at(dec.acdc_prev_row, walk.x - 1, above - 1)};
}

struct Source {
  const MP4DEC_ACDC_ENTRY* entry;
  int quant;
  bool above;
};

// From the side along which the DC changes least.
Source MP4DEC_predict_acdc(const Neighbours& neighbours, int block) {
  struct Block {
    Place macroblock;
    uint8_t number;
  };
  // Blocks 0 to 3 are luma in reading order, 4 and 5 chroma. Block 3 looks only at blocks 2, 0 and
  // 1 of its own macroblock, which must therefore be finished first.
  static constexpr struct {
    Block left, corner, above;
  } kAround[6] = {
      {{kLeft, 1}, {kAboveLeft, 3}, {kAbove, 2}}, {{kHere, 0}, {kAbove, 2}, {kAbove, 3}},
      {{kLeft, 3}, {kLeft, 1}, {kHere, 0}},       {{kHere, 2}, {kHere, 0}, {kHere, 1}},
      {{kLeft, 4}, {kAboveLeft, 4}, {kAbove, 4}}, {{kLeft, 5}, {kAboveLeft, 5}, {kAbove, 5}},
  };
  const auto entry = [&](Block b) { return &(*neighbours[b.macroblock].entries)[b.number]; };
  const auto [left, corner, above] = kAround[block];
  // With left 1000, corner 1010 and above 1100 the differences are 10 and 90, so the block above
  // is used. A tie goes to the left.
  const bool vertical = std::abs(entry(left)->dc - entry(corner)->dc) < std::abs(entry(above)->dc - entry(corner)->dc);
  return {vertical ? entry(above) : entry(left), neighbours[vertical ? above.macroblock : left.macroblock].quant,
          vertical};
}

// Computes level * from_quant / to_quant, rounded on the magnitude so that both signs behave
// alike: 5 from quant 6 to 4 is (30 + 2) / 4 = 8, and -5 gives -8.
int rescaled(int level, int from_quant, int to_quant) {
  const auto numerator = static_cast<uint32_t>(std::abs(level * from_quant) + to_quant / 2);
  const auto magnitude = static_cast<int>(numerator * MP4DEC_DIVIDER[to_quant] >> 16);
  return level < 0 ? -magnitude : magnitude;
}

void MP4DEC_add_acdc(MP4DEC_ACDC_ENTRY& entry, int16_t* block, int scaler, int quant, Source source, bool ac_pred) {
  block[0] = static_cast<int16_t>(block[0] + (source.entry->dc + scaler / 2) / scaler);
  // The DC is stored multiplied by its scaler, so that a neighbour with another quantiser can
  // divide it by its own.
  entry.dc = std::clamp<int16_t>(static_cast<int16_t>(block[0] * scaler), -2048, 2047);
  if (ac_pred) {
    const int16_t* const levels = source.above ? source.entry->row : source.entry->column;
    const int step = source.above ? 1 : 8;
    for (int k = 1; k < 8; ++k) {
      block[k * step] = static_cast<int16_t>(block[k * step] + rescaled(levels[k - 1], source.quant, quant));
    }
  }
  // Kept even without AC prediction, as a later macroblock may predict from this one. Index 0
  // holds the first AC level, hence k - 1.
  for (int k = 1; k < 8; ++k) {
    entry.row[k - 1] = block[k];
    entry.column[k - 1] = block[8 * k];
  }
}

}  // namespace

bool MP4DEC_mb_intra(MP4DEC_WALK& walk, const MP4DEC_MB_INFO& mb, MP4DEC_INTRA_HEADER header) {
  MP4DEC_DECODER& dec = walk.dec;
  const Neighbours neighbours = neighbours_of(walk);
  const uint32_t scalers[2] = {static_cast<uint32_t>(luma_dc_scaler(mb.quant)),
                               static_cast<uint32_t>(chroma_dc_scaler(mb.quant))};
#pragma GCC unroll 6
  for (int i = 0; i < 6; ++i) {
    int16_t* const block = dec.blocks + 64 * i;
    // The source must be known before the coefficients are read, because with AC prediction its
    // direction selects the scan.
    const Source source = MP4DEC_predict_acdc(neighbours, i);
    if (header.dc_has_code && !MP4DEC_get_dc_difference(walk.bits, i < 4, block[0])) return false;
    // The highest of the six bits belongs to block 0. A block without coefficients still goes
    // through the prediction below.
    if (mb.cbp >> (5 - i) & 1) {
      int scan = !header.ac_pred ? kMpeg4Zigzag : source.above ? kMpeg4AlternateHorizontal : kMpeg4AlternateVertical;
      if (dec.alternate_scan) scan = kMpeg4AlternateVertical;
      if (!MP4DEC_intra_block_vld(walk.bits, block, scan, header.dc_has_code)) return false;
    }
    MP4DEC_add_acdc(dec.acdc_row[walk.x][i], block, static_cast<int>(scalers[i / 4]), mb.quant, source, header.ac_pred);
  }
  // Has to come before dequantisation, while the chroma blocks still hold levels.
  if (dec.coding_type == kMpeg4IVop) MP4DEC_gather_watermark(dec.wm, dec.blocks[4 * 64], dec.blocks[5 * 64]);

  dec.dequant_intra(dec.blocks, mb.quant, scalers, dec.quant_matrices.intra);
  uint8_t* dst[6];
  uint32_t stride[6];
  walk.locate_blocks(mb.field_dct, dst, stride);
  dec.kernels.idct_intra(dec.blocks, dst, stride, 6);
  return true;
}

bool MP4DEC_iframe(MP4DEC_WALK& walk) {
  MP4DEC_restart_watermark(walk.dec.wm);
  while (!walk.done()) {
    if (!walk.look_for_packet()) return false;
    const int mcbpc = vlc::Table<MP4DEC_MCBPC_INTRA, 6>::Read(walk.bits);
    // Stuffing is no macroblock: the position stays, and the loop looks for a packet again.
    if (mcbpc == kMpeg4Stuffing) continue;
    MP4DEC_MB_INFO& mb = walk.dec.mb_info[walk.number] = {};
    MP4DEC_INTRA_HEADER header;
    if (!MP4DEC_read_mb_header(walk, mcbpc, mb, header) || !MP4DEC_mb_intra(walk, mb, header)) return false;
    walk.advance();
  }
  return true;
}
