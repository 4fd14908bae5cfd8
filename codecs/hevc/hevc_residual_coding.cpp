/*
 * Reads the coefficients of one transform block from the CABAC stream, scales each as soon as its
 * level and sign are known, and hands the block to the kernel for its kind of residual.
 * HEVCDEC_hls_residual_coding takes the factors from scaling_for, lets read_coefficients fill
 * lc.coeffs, and passes the OR of the places written on to the inverse transform as a bound on
 * rows and columns. Places without a coefficient are not written, so lc.coeffs has to hold zeros
 * there beforehand. Each read moves the shared CABAC state on, so the order of the reads is the
 * order of the syntax and can't be changed.
 */
#include <algorithm>
#include <bit>

#include "codecs/hevc/hevc_decoder.h"
#include "codecs/hevc/hevc_scan.h"

// Most of a stream's bins are read here. Within a sub-block they are counted and collected rather than branched on:
// the processor can't foresee them.

namespace {

// ---- Scans ----

constexpr uint8_t ctx_idx_map[5][16] = {
    {2, 1, 1, 0, 1, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0},  // by prevCsbf
    {2, 2, 2, 2, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0},  //
    {2, 1, 0, 0, 2, 1, 0, 0, 2, 1, 0, 0, 2, 1, 0, 0},  //
    {2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2},  //
    {0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8, 8},  // of a 4 x 4 block
};

// A scan of a block of one size.
struct Scan {
  // For a block of 4 x 4 the four rows are alike, since its contexts depend on the place alone.
  uint8_t sig_ctx[4][16];       // [prevCsbf][index in the sub-block]
  // The largest is 3 * 32 + 3 = 99, in a block of 32 x 32, so a byte is enough.
  uint8_t offset[16];           // of an index in the array of coefficients, from its sub-block on
  uint8_t index[16];            // [4 * y + x]
  // The row length is 8 at every block size, so the number also serves as a bit position in a
  // 64-bit map.
  uint8_t sub_block[64];        // 8 * y + x
  uint8_t sub_block_index[64];  // the reverse
};

constexpr Scan make_scan(HevcScan kind, int log2_size) {
  Scan scan{};
  const auto inner = hevc_scan_order(kind, 4);
  for (uint8_t i = 0; i < 16; ++i) {
    const int place = 4 * inner[i].y + inner[i].x;
    for (int around = 0; around < 4; ++around)
      scan.sig_ctx[around][i] = ctx_idx_map[log2_size == 2 ? 4 : around][place];
    scan.offset[i] = static_cast<uint8_t>((inner[i].y << log2_size) + inner[i].x);
    scan.index[place] = i;
  }
  const int side = 1 << (log2_size - 2);
  const auto outer = hevc_scan_order(kind, side);
  for (uint8_t i = 0; i < side * side; ++i) {
    scan.sub_block[i] = static_cast<uint8_t>(8 * outer[i].y + outer[i].x);
    scan.sub_block_index[scan.sub_block[i]] = i;
  }
  return scan;
}

// Indexed by the kind of scan, then by log2_size - 2.
constexpr auto kScans = [] {
  std::array<std::array<Scan, 4>, 3> scans{};
  for (size_t kind = 0; kind < 3; ++kind)
    for (size_t size = 0; size < 4; ++size)
      scans[kind][size] = make_scan(static_cast<HevcScan>(kind), static_cast<int>(size) + 2);
  return scans;
}();

// ---- Scaling ----

constexpr int kFlat = 16;

// levelScale[qP % 6] << qP / 6
constexpr auto kLevelScale = [] {
  constexpr int level_scale[] = {40, 45, 51, 57, 64, 72};
  std::array<int32_t, 64> scale{};
  // Six steps of qp double the scale. For qp 28, 28 % 6 = 4 and 28 / 6 = 4 give 64 << 4 = 1024.
  for (size_t qp = 0; qp < scale.size(); ++qp) scale[qp] = level_scale[qp % 6] << qp / 6;
  return scale;
}();

struct Scaling {
  // A level of -3 becomes -6, and (-6 + 1) >> 1 is -3 again. Lossless blocks thus run through the
  // same arithmetic as the others.
  int64_t scale = 2;  // with this shift: as it is
  int shift = 1;
  const uint8_t* matrix = nullptr;  // without one, scale holds the flat factor
  int dc = 0;

  // The matrix has at most 8 x 8 entries, so larger blocks share one among 2 x 2 or 4 x 4 places.
  // In a block of 16 x 16, row 5, column 9 is place 89: row 89 >> 4 >> 1 = 2 and column 89 >> 1 &
  // 7 = 4 give entry 20. Place 0 has a factor of its own.
  int Factor(unsigned at, int log2_size) const {
    if (at == 0) return dc;
    if (log2_size <= 3) return matrix[at];
    const int coarse = log2_size - 3;
    return matrix[(at >> log2_size >> coarse) * 8 + (at >> coarse & 7)];
  }
};

// Depends on lc.qp_y, so a QP delta of this unit has to be read before the block is.
Scaling scaling_for(const HEVCDEC_LOCAL_CONTEXT& lc, int log2_size, int c) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  if (lc.cu.cu_transquant_bypass_flag) return {};
  int qp = lc.qp_y;
  if (c > 0) {
    qp += ctx.pps.chroma_qp_offset[c - 1] + ctx.sh.slice_chroma_qp_offset[c - 1];
    // The lower bound is the qp that lands on entry 0 of kLevelScale once qp_bd_offset is added
    // below.
    qp = hevc_chroma_qp(std::max(qp, -ctx.sps.qp_bd_offset));
  }
  const int scale = kLevelScale[static_cast<size_t>(qp + ctx.sps.qp_bd_offset)];
  // At 8 bits and 4 x 4 the shift is 5. With qp 28 and the flat factor a level of 1 becomes 1024 *
  // 16 >> 5 = 512.
  const int shift = ctx.sps.bit_depth + log2_size - 5;
  if (!ctx.sps.scaling_list_enable_flag) return {scale * kFlat, shift};

  const HEVCDEC_SCALING_LIST& list =
      ctx.pps.scaling_list_data_present_flag ? ctx.pps.scaling_list : ctx.sps.scaling_list;
  // Blocks of 32 x 32 have one matrix for intra and one for inter; smaller ones have three of
  // each, by component.
  const int id = log2_size == 5 ? !lc.cu.intra : 3 * !lc.cu.intra + c;
  const uint8_t* matrix = list.coef[log2_size - 2][id];
  // Up to 8 x 8 the DC factor is simply the matrix's first entry, so Factor needs no case for it.
  return {scale, shift, matrix, log2_size >= 4 ? list.dc_coef[log2_size - 4][id] : matrix[0]};
}

// ---- Syntax elements ----

[[gnu::always_inline]] inline unsigned read_last_prefix(CabacReader& reader, unsigned context, int log2_size,
                                                        bool luma) {
  const auto size = static_cast<unsigned>(log2_size);
  // For luma each size has its own run of states, and neighbouring bins share one by the shift. At
  // log2_size 3 the run starts at 3 and the five bins use states 3, 3, 4, 4, 5. Chroma sizes all
  // start at 15 and differ in the shift alone.
  CabacState* states = reader.States() + context + (luma ? 3 * (size - 2) + ((size - 1) >> 2) : 15);
  const unsigned shift = luma ? (size + 1) >> 2 : size - 2;
  // The longest prefix has no closing zero, so the count must end the loop too: at 3 for a side of
  // 4, at 9 for a side of 32.
  unsigned prefix = 0;
  while (prefix < 2 * size - 1 && reader.Decision(states + (prefix >> shift))) ++prefix;
  return prefix;
}

[[gnu::always_inline]] inline unsigned read_last_suffix(CabacReader& reader, unsigned prefix) {
  if (prefix <= 3) return prefix;
  // Prefix 6 gives length 2 and a base of 2 << 2 = 8, so the position is 8 to 11. Prefix 9 gives
  // 24 to 31.
  const unsigned length = (prefix >> 1) - 1;
  return ((2 + (prefix & 1)) << length) + reader.Bypass(length);
}

// Opens its own reader on the same state, so the caller has to Store before the call and Load
// after it. The four ones dropped here stand for 4 << rice; what follows is an Exp-Golomb code of
// order rice + 1.
[[gnu::noinline]] uint32_t read_long_remaining(HEVCDEC_CABAC& cabac, unsigned rice) {
  CabacReader reader(cabac);
  reader.Bypass(4);
  return (4u << rice) + hevc_bypass_golomb(reader, rice + 1);
}

[[gnu::always_inline]] inline uint32_t HEVCDEC_coeff_abs_level_remaining_decode(CabacReader& reader,
                                                                                HEVCDEC_CABAC& cabac, unsigned rice) {
  constexpr unsigned kPeeked = CabacReader::kMostBins;
  const uint32_t bins = reader.PeekBypass(kPeeked);
  // The bins are moved to the top of the word. The zeros that follow them end the count at
  // kPeeked, even if all the bins are ones.
  const auto prefix = static_cast<unsigned>(std::countl_one(bins << (32 - kPeeked)));
  const unsigned escape = std::max(prefix, 3u) - 3;
  const unsigned suffix = escape + rice;
  const unsigned length = prefix + 1 + suffix;
  if (length > kPeeked) [[unlikely]] {
    reader.Store();
    const uint32_t value = read_long_remaining(cabac, rice);
    reader.Load();
    return value;
  }
  const uint32_t code = bins >> (kPeeked - length);
  reader.TakeBypass(code, length);
  // Up to a prefix of 3 each step is worth 1 << rice. With rice 1 the bins 1101 have prefix 2 and
  // suffix 1, which gives (2 << 1) + 1 = 5. From 4 on the ranges double: with rice 0, prefix 4
  // covers 4 to 5 and prefix 5 covers 6 to 9.
  return ((prefix - escape + (1u << escape) - 1) << rice) + (code & ((1u << suffix) - 1));
}

// Reads the block into coeffs. Answers the OR of the places of all coefficients.
[[gnu::always_inline]] inline unsigned read_coefficients(HEVCDEC_LOCAL_CONTEXT& lc, CabacReader& reader, int log2_size,
                                                         int scan_idx, bool luma, const Scaling& scaling) {
  // Both prefixes come before both suffixes in the stream, so one coordinate can't be finished
  // before the other is begun.
  unsigned last_x = read_last_prefix(reader, kHevcLastSigCoeffXPrefix, log2_size, luma);
  unsigned last_y = read_last_prefix(reader, kHevcLastSigCoeffYPrefix, log2_size, luma);
  last_x = read_last_suffix(reader, last_x);
  last_y = read_last_suffix(reader, last_y);
  // With the vertical scan the stream holds the two coordinates exchanged.
  if (scan_idx == kHevcVerticalScan) std::swap(last_x, last_y);

  const Scan& scan = kScans[static_cast<size_t>(scan_idx)][static_cast<size_t>(log2_size - 2)];
  const int last_sub_block = scan.sub_block_index[8 * (last_y >> 2) + (last_x >> 2)];
  const bool sign_hiding = lc.ctx->pps.sign_data_hiding_flag && !lc.cu.cu_transquant_bypass_flag;
  CabacState* const dc_state = reader.States() + kHevcSigCoeffFlag + (luma ? 0 : 27);
  unsigned size_offset = log2_size == 2 ? 0 : luma ? 21 : 12;
  if (log2_size == 3) size_offset = luma && scan_idx != kHevcDiagonalScan ? 15 : 9;

  // One bit for each sub-block already found to be coded, at 8 * y + x, so the right neighbour is
  // one bit further and the lower one eight.
  uint64_t coded_sub_blocks = 0;
  unsigned places = 0;
  unsigned greater1 = 0;  // bit j: the flag of the sub-block's coefficient j
  for (int i = last_sub_block; i >= 0; --i) {
    const unsigned sub_block = scan.sub_block[i];
    // Right of the last column stands the next row's first, whose turn is still to come.
    const uint64_t from_here = coded_sub_blocks >> sub_block;
    const auto around = static_cast<unsigned>((from_here >> 1 & 1) | (from_here >> 7 & 2));

    // The significant coefficients, by falling index.
    uint8_t found[17];
    unsigned count = 0;
    int next = 15;
    if (i == last_sub_block) {
      // The last position is known to hold a coefficient, so no flag is read for it and the search
      // starts just below it.
      next = found[count++] = scan.index[4 * (last_y & 3) + (last_x & 3)];
      --next;
    } else if (i > 0 && !reader.Decision(kHevcCodedSubBlockFlag + (luma ? 0 : 2) + (around != 0))) {
      // greater1 keeps its value here, so the next choice of a context set still goes by the
      // latest sub-block that had coefficients.
      continue;
    }
    coded_sub_blocks |= uint64_t{1} << sub_block;
    const bool inner_luma = luma && i > 0;
    if (next >= 0) {
      CabacState* const states = dc_state + size_offset + (inner_luma ? 3 : 0);
      const uint8_t* const sig_ctx = scan.sig_ctx[around];
      for (; next > 0; --next) {
        // The index is stored before its flag is known. If the flag is 0, count stays and the next
        // index overwrites it.
        found[count] = static_cast<uint8_t>(next);
        count += reader.Decision(states + sig_ctx[next]);
      }
      found[count] = 0;
      // A sub-block between the last and the first was signalled as coded, so if all its other
      // flags were 0, index 0 must be significant and no bin is spent on it. The first sub-block
      // has no such signal: its flag is read, with the DC's own context, and it may turn out
      // empty.
      count += i > 0 && count == 0 ? 1 : reader.Decision(i > 0 ? states + sig_ctx[0] : dc_state);
      if (count == 0) break;
    }

    // Here greater1 is still that of the previous sub-block with coefficients. It must not be
    // cleared before this line.
    const unsigned set = (luma ? 0 : 4) + (inner_luma ? 2 : 0) + (greater1 != 0);
    CabacState* const greater1_states = reader.States() + kHevcCoeffAbsLevelGreater1Flag + 4 * set;
    greater1 = 0;
    // At most eight flags are read. Their states run 1, 2, 3, 3 and so on until a flag is 1; after
    // that state 0 serves the rest.
    for (unsigned j = 0; j < std::min(count, 8u); ++j)
      greater1 |= reader.Decision(greater1_states + (greater1 ? 0 : std::min(j + 1, 3u))) << j;
    unsigned greater2 = 0;
    // Coefficients from the ninth on have no flags, so the rest of their level is always read.
    unsigned remaining = 0xFF00;
    if (greater1) {
      // The first coefficient above 1 alone gets a second flag. With greater1 = 0110 and that flag
      // set, first and greater2 are 0010 and remaining gains 0110: coefficient 1 starts from 3,
      // coefficient 2 from 2, and both read a rest.
      const unsigned first = greater1 & -greater1;
      greater2 = first * reader.Decision(kHevcCoeffAbsLevelGreater2Flag + set);
      remaining |= (greater1 ^ first) | greater2;
    }

    // The found indices fall, so this is the distance between the first and the last. A distance
    // above 3 needs two coefficients, hence signed_count is at least 1 and the shift below stays
    // under 32.
    const unsigned hidden = sign_hiding && found[0] - found[count - 1] > 3;
    const unsigned signed_count = count - hidden;
    uint32_t signs = reader.Bypass(signed_count) << (32 - signed_count);
    const unsigned origin = (sub_block >> 3 << 2 << log2_size) + (sub_block & 7) * 4;
    unsigned rice = 0;
    uint32_t sum = 0;
    for (unsigned j = 0; j < count; ++j, signs <<= 1) {
      uint32_t level = 1 + (greater1 >> j & 1) + (greater2 >> j & 1);
      if (remaining >> j & 1) {
        level += HEVCDEC_coeff_abs_level_remaining_decode(reader, lc.cabac, rice);
        // Judged by the whole level, not by the part just read. At rice 0 a level of 4 raises it
        // to 1; it stops at 4.
        rice += level > 3u << rice && rice < 4;
      }
      sum += level;
      // Where j reaches signed_count the sign was left out and all sign bits have been shifted
      // away. An odd sum of the levels, this one included, then means negative. The result is 0 or
      // -1, which the next lines use to negate without a branch.
      const int64_t negative = -int64_t{signs >> 31 | (sum & (j == signed_count))};
      const unsigned at = origin + scan.offset[found[j]];
      int64_t value = ((level ^ negative) - negative) * scaling.scale;
      if (scaling.matrix) value *= scaling.Factor(at, log2_size);
      // The same as adding half of 1 << shift and shifting once: 24 with shift 4 gives 3, then (3
      // + 1) >> 1 = 2. The shift has to be at least 1.
      value = ((value >> (scaling.shift - 1)) + 1) >> 1;
      lc.coeffs[at] = static_cast<int16_t>(std::clamp<int64_t>(value, INT16_MIN, INT16_MAX));
      places |= at;
    }
  }
  return places;
}

}  // namespace

void HEVCDEC_hls_residual_coding(HEVCDEC_LOCAL_CONTEXT& lc, uint8_t* dst, int log2_size, int scan_idx, int c) {
  const HEVCDEC_CONTEXT& ctx = *lc.ctx;
  const bool luma = c == 0;
  const bool bypass = lc.cu.cu_transquant_bypass_flag;
  bool transform_skip;
  unsigned places;
  {
    CabacReader reader(lc.cabac);
    // The flag is in the stream just when all three conditions hold, so they have to be tested
    // before the bin is read.
    transform_skip = ctx.pps.transform_skip_enabled_flag && log2_size == 2 && !bypass &&
                     reader.Decision(kHevcTransformSkipFlag + !luma);
    places = read_coefficients(lc, reader, log2_size, scan_idx, luma, scaling_for(lc, log2_size, c));
  }
  const HEVCDEC_dsp_table& dsp = ctx.kernels.dsp;
  const ptrdiff_t stride = ctx.linesize[!luma];
  if (bypass) {
    dsp.transquant_bypass[log2_size - 2](dst, lc.coeffs, stride);
  } else if (transform_skip) {
    dsp.transform_skip(dst, lc.coeffs, stride);
  } else if (luma && log2_size == 2 && lc.cu.intra) {
    dsp.idct_4x4_luma(dst, lc.coeffs, stride);
  } else {
    // Coefficients at column 1, row 0 and column 2, row 4 of a 16 x 16 block have places 1 and 66,
    // whose OR is 67: columns up to 3 and rows up to 4. The bound may be too large but is never
    // too small.
    dsp.idct[log2_size - 2](dst, lc.coeffs, stride, static_cast<int>(places & ((1u << log2_size) - 1)),
                            static_cast<int>(places >> log2_size));
  }
}
