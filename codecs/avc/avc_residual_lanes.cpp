/*
 * Scales the levels of a macroblock's residual, transforms them back and adds the result to the
 * samples already at dst, one routine per block layout. Nearly all routines take the same path:
 * take() or a load reads the levels and clears their store, Flat or Scaled multiplies them, and an
 * add function transforms them and ends in add_row. The scale is a template parameter, so flat and
 * scaled entry points share one body. DC levels that need a transform of their own are worked out
 * first and put into lane 0 after scaling. avc_fill_residual_lanes puts the routines into the
 * kernel table.
 */
#include "codecs/avc/avc_residual.h"
#include "codecs/support/lanes.h"

// Residual kernels with one level or sample in each 16-bit lane. LANES 4: one 4x4 block at a time; LANES 8: two that
// lie side by side, or the Cb and the Cr block of one place. Legal streams never leave 16 bits, and 32 added to a
// block's DC level reaches every sample as the final rounding.

#if ZELVO_LANES
namespace {

using lanes::load;
using lanes::store;

inline __m128i add(__m128i a, __m128i b) {
  return _mm_add_epi16(a, b);
}
inline __m128i sub(__m128i a, __m128i b) {
  return _mm_sub_epi16(a, b);
}
template <int BITS>
inline __m128i shift(__m128i a) {
  return _mm_srai_epi16(a, BITS);
}

// A 4x4 block: its first two and its last two columns.
struct Levels {
  __m128i c01;
  __m128i c23;
};

// Reads a block and leaves zeros behind, so its levels can be taken once. Whoever needs the raw
// levels, as chroma does for its DC, must read them before this call.
inline Levels take(int16_t* coeffs) {
  const Levels levels = {load<16>(coeffs), load<16>(coeffs + 8)};
  store<16>(coeffs, _mm_setzero_si128());
  store<16>(coeffs + 8, _mm_setzero_si128());
  return levels;
}

// Factors for 8 levels at a time: a row of a flat table, which every 8 levels repeat.
struct Flat {
  __m128i row;
  explicit Flat(const int16_t* dequant) : row(load<16>(dequant)) {}
  // Keeps the low 16 bits of each product. The same row serves both halves: lane 1 scales levels 1
  // and 9.
  Levels operator()(Levels l) const { return {_mm_mullo_epi16(l.c01, row), _mm_mullo_epi16(l.c23, row)}; }
};

// 8 levels times 8 factors, (levels * factors + rounding) >> down << up, the low 16 bits. A factor is below 2^15, so
// that one multiply-add forms the product and adds the rounding from the other half of the lane.
struct LevelScale {
  __m128i rounding, up, down;
  explicit LevelScale(const avc::Scaler& scaler)
      : rounding(_mm_set1_epi32(static_cast<int>(scaler.rounding << 16))),
        up(_mm_cvtsi32_si128(scaler.up)),
        down(_mm_cvtsi32_si128(scaler.down)) {}
  // Each 32-bit lane of the first argument holds a level below a 1, and each factor has the
  // rounding in its empty upper half, so the multiply-add yields level * factor + rounding.
  // Rounding before the shift up agrees with Scaler, because level_scaler sets either up or the
  // rounding, not both.
  __m128i four(__m128i level_and_one, const int32_t* factors) const {
    const __m128i sum = _mm_madd_epi16(level_and_one, _mm_or_si128(load<16>(factors), rounding));
    const __m128i scaled = _mm_sra_epi32(_mm_sll_epi32(sum, up), down);
    // Sign-extends the low 16 bits, so that the saturating pack that follows passes them on
    // unchanged and large values wrap as in a cast to int16_t.
    return _mm_srai_epi32(_mm_slli_epi32(scaled, 16), 16);
  }
  __m128i operator()(__m128i levels, const int32_t* factors) const {
    const __m128i one = _mm_set1_epi16(1);
    return _mm_packs_epi32(four(_mm_unpacklo_epi16(levels, one), factors),
                           four(_mm_unpackhi_epi16(levels, one), factors + 4));
  }
};

// Sixteen factors, one for each level, with a shift that follows from qp. At qp 10 the power is 1
// - 4 = -3, so level 3 with factor 160 gives (480 + 4) >> 3 = 60; at qp 30 it is 5 - 4 = 1, a
// shift up by one.
struct Scaled {
  LevelScale scale;
  const int32_t* factors;
  Scaled(const int32_t* level_scale, int qp) : scale(avc::level_scaler(qp, 4)), factors(level_scale) {}
  Levels operator()(Levels l) const { return {scale(l.c01, factors), scale(l.c23, factors + 8)}; }
};

// Touches lane 0 alone, the DC level. It saturates because a DC level may already stand at 32767,
// where a wrapping add would turn the brightest block into the darkest.
inline Levels with_rounding(Levels l) {
  return {_mm_adds_epi16(l.c01, _mm_cvtsi32_si128(32)), l.c23};
}
// Replaces whatever the scaling left in lane 0, so it has to come after the scale and before the
// rounding.
inline Levels with_dc(Levels l, int16_t dc) {
  return {_mm_insert_epi16(l.c01, dc, 0), l.c23};
}

// Shifting by two bytes drops lane 0 and keeps the other seven, so a DC level of any value,
// rounding included, doesn't count. Two blocks can be tested at once by passing the OR of their
// levels.
inline bool only_dc(__m128i c01, __m128i c23) {
  const __m128i ac = _mm_or_si128(_mm_srli_si128(c01, 2), c23);
  return _mm_movemask_epi8(_mm_cmpeq_epi8(ac, _mm_setzero_si128())) == 0xFFFF;
}

// One pass of the 4-point inverse transform across the four registers, the same for every lane.
// v[0] enters all four outputs with weight one, which is what carries the rounding to each sample
// and makes the DC shortcuts exact. The halves round down: -3 becomes -1 - 1 = -2.
inline void transform4(__m128i (&v)[4]) {
  const __m128i e0 = add(v[0], v[2]), e1 = sub(v[0], v[2]);
  const __m128i e2 = sub(shift<1>(v[1]), v[3]), e3 = add(v[1], shift<1>(v[3]));
  v[0] = add(e0, e3);
  v[1] = add(e1, e2);
  v[2] = sub(e1, e2);
  v[3] = sub(e0, e3);
}

// Adds a row of differences, scaled up by 64.
template <int LANES>
inline void add_row(uint8_t* dst, __m128i row) {
  // The shift leaves -512 to 511, so adding a sample can't overflow the lane before clipping. The
  // rounding is in the row by now: a lone DC level of 100 arrives as 132 and adds 2.
  lanes::store_clipped<LANES>(dst, add(lanes::load_wide<LANES>(dst), shift<6>(row)));
}

template <int LANES>
inline void add_rows(uint8_t* dst, ptrdiff_t stride, const __m128i (&rows)[4]) {
  for (int y = 0; y < 4; ++y) add_row<LANES>(dst + y * stride, rows[y]);
}

// The first pass runs across the columns, the transpose turns its result into rows, and the second
// pass runs down them. Only the low four lanes count; the second column that v[0] and v[2] carry
// in their upper halves is computed along and dropped by the low unpacks.
inline void add_block(uint8_t* dst, ptrdiff_t stride, Levels l) {
  l = with_rounding(l);
  __m128i v[4] = {l.c01, _mm_srli_si128(l.c01, 8), l.c23, _mm_srli_si128(l.c23, 8)};
  transform4(v);
  const __m128i even = _mm_unpacklo_epi16(v[0], v[1]), odd = _mm_unpacklo_epi16(v[2], v[3]);
  v[0] = _mm_unpacklo_epi32(even, odd);
  v[1] = _mm_srli_si128(v[0], 8);
  v[2] = _mm_unpackhi_epi32(even, odd);
  v[3] = _mm_srli_si128(v[2], 8);
  transform4(v);
  add_rows<4>(dst, stride, v);
}

// Two blocks side by side.
template <int LANES>
inline void add_pair(uint8_t* dst, ptrdiff_t stride, Levels left, Levels right) {
  // With four lanes the blocks go one after the other. add_block adds the rounding itself, so this
  // branch must leave before the additions below.
  if constexpr (LANES == 4) {
    add_block(dst, stride, left);
    add_block(dst + 4, stride, right);
    return;
  }
  left = with_rounding(left);
  right = with_rounding(right);
  if (only_dc(_mm_or_si128(left.c01, right.c01), _mm_or_si128(left.c23, right.c23))) {
    // With DC alone every sample of a block gets the same difference, so one row, four lanes for
    // each block, serves all four lines.
    const __m128i row = _mm_unpacklo_epi64(_mm_shufflelo_epi16(left.c01, 0), _mm_shufflelo_epi16(right.c01, 0));
    add_rows<8>(dst, stride, {row, row, row, row});
    return;
  }
  // Register i holds column i of both blocks, left in the low half and right in the high half, so
  // one transform4 call serves the two.
  __m128i v[4] = {_mm_unpacklo_epi64(left.c01, right.c01), _mm_unpackhi_epi64(left.c01, right.c01),
                  _mm_unpacklo_epi64(left.c23, right.c23), _mm_unpackhi_epi64(left.c23, right.c23)};
  transform4(v);
  const __m128i left01 = _mm_unpacklo_epi16(v[0], v[1]), left23 = _mm_unpacklo_epi16(v[2], v[3]);
  const __m128i right01 = _mm_unpackhi_epi16(v[0], v[1]), right23 = _mm_unpackhi_epi16(v[2], v[3]);
  // Each of these holds two rows of one block; joining their halves below gives full rows that run
  // across both blocks.
  const __m128i left_upper = _mm_unpacklo_epi32(left01, left23), left_lower = _mm_unpackhi_epi32(left01, left23);
  const __m128i right_upper = _mm_unpacklo_epi32(right01, right23), right_lower = _mm_unpackhi_epi32(right01, right23);
  v[0] = _mm_unpacklo_epi64(left_upper, right_upper);
  v[1] = _mm_unpackhi_epi64(left_upper, right_upper);
  v[2] = _mm_unpacklo_epi64(left_lower, right_lower);
  v[3] = _mm_unpackhi_epi64(left_lower, right_lower);
  transform4(v);
  add_rows<8>(dst, stride, v);
}

template <int LANES, class Scale>
inline void add_quadrant(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride, const Scale& scale) {
  // Blocks lie in raster order over the whole macroblock, four of 16 levels to a row, so the
  // quadrant's lower pair starts 64 levels on.
  for (int row = 0; row < 2; ++row, dst += 4 * stride, coeffs += 64) {
    const Levels left = take(coeffs), right = take(coeffs + 16);
    const __m128i any = _mm_or_si128(_mm_or_si128(left.c01, left.c23), _mm_or_si128(right.c01, right.c23));
    // Without levels only the rounding would be left, and 32 >> 6 is 0, so the samples stay as
    // they are.
    if (_mm_movemask_epi8(_mm_cmpeq_epi8(any, _mm_setzero_si128())) == 0xFFFF) continue;
    add_pair<LANES>(dst, stride, scale(left), scale(right));
  }
}

void luma4x4(uint8_t* dst, int16_t* coeffs, const int16_t* dequant, int stride) {
  add_block(dst, stride, Flat(dequant)(take(coeffs)));
}

void luma4x4_scaled(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* scale, int qp) {
  add_block(dst, stride, Scaled(scale, qp)(take(coeffs)));
}

// Takes levels that need no scaling. Without has_ac only the first level is used, though all
// sixteen are still cleared.
void idct4x4(uint8_t* dst, int16_t* coeffs, int stride, int has_ac) {
  const Levels levels = take(coeffs);
  if (has_ac) {
    add_block(dst, stride, levels);
  } else {
    const __m128i row = _mm_shufflelo_epi16(with_rounding(levels).c01, 0);
    add_rows<4>(dst, stride, {row, row, row, row});
  }
}

template <int LANES>
void luma_quadrant(uint8_t* dst, int16_t* coeffs, const int16_t* dequant, int stride) {
  add_quadrant<LANES>(dst, coeffs, stride, Flat(dequant));
}

template <int LANES>
void luma_quadrant_scaled(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* scale, int qp) {
  add_quadrant<LANES>(dst, coeffs, stride, Scaled(scale, qp));
}

// Goes through the macroblock in pairs of blocks. The DC levels come scaled and in raster order,
// and they replace lane 0 even where a quadrant has levels of its own.
template <class Scale>
inline void add_intra16x16(uint8_t* dst, const int16_t* dc, int16_t* coeffs, ptrdiff_t stride, int cbp,
                           const Scale& scale) {
  for (int row = 0; row < 4; ++row) {
    for (int half = 0; half < 2; ++half) {
      const int block = 4 * row + 2 * half;
      uint8_t* at = dst + 4 * row * stride + 8 * half;
      Levels left = {_mm_setzero_si128(), _mm_setzero_si128()};
      Levels right = left;
      // The bit of the quadrant that holds the pair: row 3, half 1 gives 2 + 1, bit 3. Where it is
      // clear the levels are neither read nor cleared, and the pair is built from DC alone.
      if (cbp & 1 << ((row & 2) + half)) {
        left = scale(take(coeffs + 16 * block));
        right = scale(take(coeffs + 16 * block + 16));
      } else if ((dc[block] | dc[block + 1]) == 0) {
        continue;
      }
      add_pair<8>(at, stride, with_dc(left, dc[block]), with_dc(right, dc[block + 1]));
    }
  }
}

void luma16x16(uint8_t* dst, const int16_t* dc, int16_t* coeffs, const int16_t* dequant, int stride, int cbp) {
  int16_t levels[16];
  // With dc[0] = 16, the rest 0 and a factor of 10, every block gets (160 + 2) >> 2 = 40, and each
  // sample then rises by (40 + 32) >> 6 = 1.
  avc::luma_dc_levels(dc, dequant[0], avc::kFlatLumaDc, levels);
  add_intra16x16(dst, levels, coeffs, stride, cbp, Flat(dequant));
}

void luma16x16_scaled(uint8_t* dst, const int16_t* dc, int16_t* coeffs, int qp, const int32_t* scale, int stride,
                      int cbp) {
  int16_t levels[16];
  avc::luma_dc_levels(dc, scale[0], avc::scaled_luma_dc(qp), levels);
  add_intra16x16(dst, levels, coeffs, stride, cbp, Scaled(scale, qp));
}

// The Cb and the Cr block of one place; their samples take turns.
inline void add_chroma_blocks(uint8_t* dst, ptrdiff_t stride, Levels cb, Levels cr) {
  cb = with_rounding(cb);
  cr = with_rounding(cr);
  // Lanes alternate between Cb and Cr, in the order of the samples in memory, so the finished rows
  // need no further shuffling.
  __m128i v[4] = {_mm_unpacklo_epi16(cb.c01, cr.c01), _mm_unpackhi_epi16(cb.c01, cr.c01),
                  _mm_unpacklo_epi16(cb.c23, cr.c23), _mm_unpackhi_epi16(cb.c23, cr.c23)};
  if (only_dc(_mm_or_si128(cb.c01, cr.c01), _mm_or_si128(cb.c23, cr.c23))) {
    // The first 32 bits are the two DC levels, Cb then Cr; repeating them fills the row in sample
    // order.
    const __m128i row = _mm_shuffle_epi32(v[0], 0);
    add_rows<8>(dst, stride, {row, row, row, row});
    return;
  }
  transform4(v);
  // The transpose moves 32-bit units, so a Cb value and its Cr neighbour stay together.
  const __m128i upper01 = _mm_unpacklo_epi32(v[0], v[1]), upper23 = _mm_unpacklo_epi32(v[2], v[3]);
  const __m128i lower01 = _mm_unpackhi_epi32(v[0], v[1]), lower23 = _mm_unpackhi_epi32(v[2], v[3]);
  v[0] = _mm_unpacklo_epi64(upper01, upper23);
  v[1] = _mm_unpackhi_epi64(upper01, upper23);
  v[2] = _mm_unpacklo_epi64(lower01, lower23);
  v[3] = _mm_unpackhi_epi64(lower01, lower23);
  transform4(v);
  add_rows<8>(dst, stride, v);
}

template <class Scale>
inline void add_chroma(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride, const int16_t (&dc)[2][4], const Scale& cb,
                       const Scale& cr) {
  for (int b = 0; b < 4; ++b) {
    // A block of four sample pairs is 8 bytes wide, hence the step of 8 across but 4 lines down.
    // The Cr levels start 64 after those of Cb.
    add_chroma_blocks(dst + (b >> 1) * 4 * stride + (b & 1) * 8, stride, with_dc(cb(take(coeffs + 16 * b)), dc[0][b]),
                      with_dc(cr(take(coeffs + 64 + 16 * b)), dc[1][b]));
  }
}

void chroma(uint8_t* dst, int16_t* coeffs, const int16_t* dequant_cb, const int16_t* dequant_cr, int stride) {
  int16_t dc[2][4];
  // Both DC transforms must run before add_chroma, which clears the first level of every block as
  // it takes it.
  avc::chroma_dc_levels(coeffs, dequant_cb[0], avc::kFlatChromaDc, dc[0]);
  avc::chroma_dc_levels(coeffs + 64, dequant_cr[0], avc::kFlatChromaDc, dc[1]);
  add_chroma(dst, coeffs, stride, dc, Flat(dequant_cb), Flat(dequant_cr));
}

void chroma_scaled(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* const* scale, const int* qp) {
  int16_t dc[2][4];
  for (int c = 0; c < 2; ++c) {
    avc::chroma_dc_levels(coeffs + 64 * c, scale[c][0], avc::scaled_chroma_dc(qp[c]), dc[c]);
  }
  add_chroma(dst, coeffs, stride, dc, Scaled(scale[0], qp[0]), Scaled(scale[1], qp[1]));
}

// 8x8 transform, a column or row of the block in each register.

inline void first_stages(__m128i (&d)[8]) {
  const __m128i e0 = add(d[0], d[4]);
  const __m128i e1 = sub(sub(sub(d[5], d[3]), d[7]), shift<1>(d[7]));
  const __m128i e2 = sub(d[0], d[4]);
  const __m128i e3 = sub(sub(add(d[1], d[7]), d[3]), shift<1>(d[3]));
  const __m128i e4 = sub(shift<1>(d[2]), d[6]);
  const __m128i e5 = add(add(sub(d[7], d[1]), d[5]), shift<1>(d[5]));
  const __m128i e6 = add(d[2], shift<1>(d[6]));
  const __m128i e7 = add(add(add(d[3], d[5]), d[1]), shift<1>(d[1]));
  d[0] = add(e0, e6);
  d[1] = add(e1, shift<2>(e7));
  d[2] = add(e2, e4);
  d[3] = add(e3, shift<2>(e5));
  d[4] = sub(e2, e4);
  d[5] = sub(shift<2>(e3), e5);
  d[6] = sub(e0, e6);
  d[7] = sub(e7, shift<2>(e1));
}

// Each round interleaves register i with register i + 4. After three rounds lane x of register y
// has moved to lane y of register x.
inline void transpose8(__m128i (&v)[8]) {
  __m128i w[8];
  for (int i = 0; i < 4; ++i) {
    w[2 * i] = _mm_unpacklo_epi16(v[i], v[i + 4]);
    w[2 * i + 1] = _mm_unpackhi_epi16(v[i], v[i + 4]);
  }
  for (int i = 0; i < 4; ++i) {
    v[2 * i] = _mm_unpacklo_epi16(w[i], w[i + 4]);
    v[2 * i + 1] = _mm_unpackhi_epi16(w[i], w[i + 4]);
  }
  for (int i = 0; i < 4; ++i) {
    w[2 * i] = _mm_unpacklo_epi16(v[i], v[i + 4]);
    w[2 * i + 1] = _mm_unpackhi_epi16(v[i], v[i + 4]);
  }
  for (int i = 0; i < 8; ++i) v[i] = w[i];
}

inline void add8x8(uint8_t* dst, ptrdiff_t stride, __m128i (&v)[8]) {
  // Lane 0 of the first register is the DC level, whose rounding reaches all 64 samples through
  // both passes.
  v[0] = add(v[0], _mm_cvtsi32_si128(32));
  first_stages(v);
  __m128i rows[8];
  for (int i = 0; i < 4; ++i) {
    rows[i] = add(v[2 * i], v[7 - 2 * i]);
    rows[7 - i] = sub(v[2 * i], v[7 - 2 * i]);
  }
  transpose8(rows);
  first_stages(rows);
  // Saturation keeps what lies beyond 16 bits on its side of the sample range.
  for (int i = 0; i < 4; ++i) {
    add_row<8>(dst + i * stride, _mm_adds_epi16(rows[2 * i], rows[7 - 2 * i]));
    add_row<8>(dst + (7 - i) * stride, _mm_subs_epi16(rows[2 * i], rows[7 - 2 * i]));
  }
}

void luma8x8(uint8_t* dst, int16_t* coeffs, const int16_t* dequant, int stride) {
  const __m128i one = _mm_set1_epi16(1), two = _mm_set1_epi16(2);
  __m128i v[8];
  for (int i = 0; i < 8; ++i) {
    // The flat table has 32 factors, which repeat after four registers: registers 1 and 5 use the
    // same eight.
    const __m128i levels = load<16>(coeffs + 8 * i), factors = load<16>(dequant + 8 * (i & 3));
    store<16>(coeffs + 8 * i, _mm_setzero_si128());
    // Pairs of level and 1 times pairs of factor and 2 give level * factor + 2 in 32 bits. Level 5
    // with factor 25 makes 127, and a quarter of that, rounded down, is 31.
    const __m128i low = _mm_madd_epi16(_mm_unpacklo_epi16(levels, one), _mm_unpacklo_epi16(factors, two));
    const __m128i high = _mm_madd_epi16(_mm_unpackhi_epi16(levels, one), _mm_unpackhi_epi16(factors, two));
    // The low 16 bits of sum / 4.
    v[i] = _mm_packs_epi32(_mm_srai_epi32(_mm_slli_epi32(low, 14), 16), _mm_srai_epi32(_mm_slli_epi32(high, 14), 16));
  }
  add8x8(dst, stride, v);
}

void luma8x8_scaled(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* scale, int qp) {
  // Here the power is qp / 6 - 6: qp 30 shifts down by one with a rounding of 1, qp 36 not at all,
  // qp 42 up by one. Each of the 64 levels has its own factor.
  const LevelScale scaled(avc::level_scaler(qp, 6));
  __m128i v[8];
  for (int i = 0; i < 8; ++i) {
    v[i] = scaled(load<16>(coeffs + 8 * i), scale + 8 * i);
    store<16>(coeffs + 8 * i, _mm_setzero_si128());
  }
  add8x8(dst, stride, v);
}

}  // namespace

// Entries whose feature bit is missing keep what the table held before.
void avc_fill_residual_lanes(AvcKernels& table, unsigned features) {
  if (features & kAvcSse) {
    table.luma4x4_dequant_idct4x4 = luma4x4;
    table.luma4x4_scal_dequant_idct4x4 = luma4x4_scaled;
    table.luma8x8_dequant_idct4x4 = luma_quadrant<4>;
    table.luma8x8_scal_dequant_idct4x4 = luma_quadrant_scaled<4>;
    table.idct4x4 = idct4x4;
  }
  // Must follow the block above, since it replaces the two quadrant entries set there with forms
  // that handle two blocks at a time.
  if (features & kAvcSse2) {
    table.luma8x8_dequant_idct4x4 = luma_quadrant<8>;
    table.luma8x8_scal_dequant_idct4x4 = luma_quadrant_scaled<8>;
    table.luma16x16_dequant_idct4x4 = luma16x16;
    table.luma16x16_scal_dequant_idct4x4 = luma16x16_scaled;
    table.cr8x8_dequant_idct4x4 = chroma;
    table.cr8x8_scal_dequant_idct4x4 = chroma_scaled;
    table.luma8x8_dequant_idct8x8 = luma8x8;
    table.luma8x8_scal_dequant_idct8x8 = luma8x8_scaled;
  }
}
#else
// Without ZELVO_LANES the table stays as it is.
void avc_fill_residual_lanes(AvcKernels&, unsigned) {}
#endif
