/*
 * Turns coefficient levels into differences and adds them to a picture that already holds the
 * prediction. A kernel scales its levels, with a flat factor table or with a scaling list, runs an
 * inverse 4x4 or 8x8 transform and clips the sums to 8 bits. The DC levels of 16x16 luma and of
 * chroma are worked out apart and put back at the head of their blocks before the transform.
 * Coefficients are zeroed once their block has been transformed, so the buffer is ready for the
 * next one. Callers reach the kernels through the table that avc_fill_residual sets up.
 */
#include "codecs/avc/avc_residual.h"

#include <cstring>

#include "codecs/support/lanes.h"

// Residuals: levels are scaled, transformed and added to the prediction that lies in the picture.

// Factors of the quantisers 0 to 5 for the kinds of positions in a block, repeated at twice the size every 6 steps.
#define ROW4(s, even, odd, mixed) \
  { (even) << s, (mixed) << s, (even) << s, (mixed) << s, (mixed) << s, (odd) << s, (mixed) << s, (odd) << s }
#define ROWS4(s) ROW4(s, 10, 16, 13), ROW4(s, 11, 18, 14), ROW4(s, 13, 20, 16), ROW4(s, 14, 23, 18)
#define SIXTH4(s) ROWS4(s), ROW4(s, 16, 25, 20), ROW4(s, 18, 29, 23)

// Indexed by quantiser, then by position: the pattern repeats after two lines of a block, so
// position k reads factor k & 7. Quantiser 28 is 4 * 6 + 4, so its row is that of 16, 25 and 20
// shifted by 4 and begins with 256.
const int16_t AVCDEC_DEQUANT4x4_SHIFT_TBL[52][8] = {SIXTH4(0), SIXTH4(1), SIXTH4(2), SIXTH4(3), SIXTH4(4),
                                                    SIXTH4(5), SIXTH4(6), SIXTH4(7), ROWS4(8)};

#define HALF8(s, a, b) (a) << s, (b) << s
#define COLUMN8(s, a, b, c) HALF8(s, a, b), HALF8(s, c, b), HALF8(s, a, b), HALF8(s, c, b)
#define ROW8(s, a, b, c, d, e, f) \
  { COLUMN8(s, a, d, e), COLUMN8(s, d, b, f), COLUMN8(s, e, f, c), COLUMN8(s, d, b, f) }
#define ROWS8(s)                                                                                     \
  ROW8(s, 20, 18, 32, 19, 25, 24), ROW8(s, 22, 19, 35, 21, 28, 26), ROW8(s, 26, 23, 42, 24, 33, 31), \
      ROW8(s, 28, 25, 45, 26, 35, 33)
#define SIXTH8(s) ROWS8(s), ROW8(s, 32, 28, 51, 30, 40, 38), ROW8(s, 36, 32, 58, 34, 46, 43)

// Here the pattern repeats after four of the eight lines, so 32 factors serve 64 positions through
// k & 31.
const int16_t AVCDEC_DEQUANT8x8_SHIFT_TBL[52][32] = {SIXTH8(0), SIXTH8(1), SIXTH8(2), SIXTH8(3), SIXTH8(4),
                                                     SIXTH8(5), SIXTH8(6), SIXTH8(7), ROWS8(8)};

// Equal to the index up to 29, slower after that and flat at 39 from 48 on, so that indices above
// 51 still read a valid quantiser.
const uint8_t AVCDEC_QP_SCALE_CR_TBL[64] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                                            16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 29, 30,
                                            31, 32, 32, 33, 34, 34, 35, 35, 36, 36, 37, 37, 37, 38, 38, 38,
                                            39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39, 39};

namespace {

// The 4x4 transform counts in uint32_t so that overflow wraps instead of being undefined. Halving
// needs the sign, hence the signed shift: the bits of -6 become those of -3.
constexpr uint32_t half(uint32_t value) {
  return static_cast<uint32_t>(static_cast<int32_t>(value) >> 1);
}

// One dimension, in place, over four values STEP apart. All four sums are formed before the first
// write, since each input goes into two of them.
template <int STEP>
void transform4(uint32_t* v) {
  const uint32_t e0 = v[0] + v[2 * STEP];
  const uint32_t e1 = v[0] - v[2 * STEP];
  const uint32_t e2 = half(v[STEP]) - v[3 * STEP];
  const uint32_t e3 = v[STEP] + half(v[3 * STEP]);
  v[0] = e0 + e3;
  v[STEP] = e1 + e2;
  v[2 * STEP] = e1 - e2;
  v[3 * STEP] = e0 - e3;
}

// Adds one 4x4 block of scaled levels to samples that lie PITCH bytes apart: 1 in luma, 2 in chroma.
template <int PITCH>
void add4x4(uint8_t* dst, int stride, uint32_t (&levels)[16]) {
  // One pass over values 4 apart, one over neighbours. A block's levels lie column by column,
  // which is why the sample at x, y takes levels[4 * x + y].
  for (int row = 0; row < 4; ++row) transform4<4>(levels + row);
  for (int column = 0; column < 4; ++column) transform4<1>(levels + 4 * column);
  for (int y = 0; y < 4; ++y, dst += stride) {
    for (int x = 0; x < 4; ++x) {
      // Adding 32 before the shift by 6 rounds to the nearest; the cast comes first so that
      // negative differences keep their sign.
      dst[x * PITCH] = lanes::clip255(dst[x * PITCH] + (static_cast<int32_t>(levels[4 * x + y] + 32) >> 6));
    }
  }
}

void AVCDEC_luma4x4_dequant_idct4x4_c(uint8_t* dst, int16_t* coeffs, const int16_t* dequant, int stride) {
  uint32_t levels[16];
  for (int k = 0; k < 16; ++k) levels[k] = static_cast<uint32_t>(coeffs[k] * dequant[k & 7]);
  add4x4<1>(dst, stride, levels);
  // The next block to use this buffer must find zeros wherever no level is written.
  std::memset(coeffs, 0, 16 * sizeof *coeffs);
}

void AVCDEC_luma4x4_scal_dequant_idct4x4_c(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* scale, int qp) {
  const avc::Scaler scaled = avc::level_scaler(qp, 4);
  uint32_t levels[16];
  // A scaling list has a factor for each of the 16 positions, so k needs no mask here.
  for (int k = 0; k < 16; ++k) levels[k] = static_cast<uint32_t>(scaled(coeffs[k], scale[k]));
  add4x4<1>(dst, stride, levels);
  std::memset(coeffs, 0, 16 * sizeof *coeffs);
}

void AVCDEC_luma8x8_dequant_idct4x4_c(uint8_t* dst, int16_t* coeffs, const int16_t* dequant, int stride) {
  // The four blocks share one set of factors; block_samples and block_levels lead to matching
  // places in the picture and in the levels.
  for (int b = 0; b < 4; ++b) {
    AVCDEC_luma4x4_dequant_idct4x4_c(dst + avc::block_samples(b, stride), coeffs + avc::block_levels(b), dequant,
                                     stride);
  }
}

void AVCDEC_luma8x8_scal_dequant_idct4x4_c(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* scale, int qp) {
  for (int b = 0; b < 4; ++b) {
    AVCDEC_luma4x4_scal_dequant_idct4x4_c(dst + avc::block_samples(b, stride), coeffs + avc::block_levels(b), stride,
                                          scale, qp);
  }
}

// The levels come in already scaled. A has_ac of 0 promises that at most the first one is set.
void AVCDEC_idct4x4_c(uint8_t* dst, int16_t* coeffs, int stride, int has_ac) {
  if (has_ac) {
    uint32_t levels[16];
    for (int k = 0; k < 16; ++k) levels[k] = static_cast<uint32_t>(coeffs[k]);
    add4x4<1>(dst, stride, levels);
  } else {
    // A lone DC level passes through both transform passes unchanged, so one rounded value serves
    // all 16 samples: 100 gives 132 >> 6 = 2.
    const int mean = (coeffs[0] + 32) >> 6;
    for (int y = 0; y < 4; ++y, dst += stride) {
      for (int x = 0; x < 4; ++x) dst[x] = lanes::clip255(dst[x] + mean);
    }
  }
  std::memset(coeffs, 0, 16 * sizeof *coeffs);
}

// levels: 16 blocks whose AC levels are scaled.
void add_intra16x16(uint8_t* dst, const int16_t* dc, int16_t* levels, int stride, int cbp) {
  for (int q = 0; q < 4; ++q) {
    // Each bit of cbp covers a quadrant of four blocks; has_ac is the bit itself, not 0 or 1.
    const int has_ac = cbp & 1 << q;
    for (int b = 0; b < 4; ++b) {
      int16_t* block = levels + avc::quadrant_levels(q) + avc::block_levels(b);
      // The DC level replaces whatever stood in the block's first place. Its index is the number
      // of the block in the order of the levels, not in raster order of the picture.
      block[0] = dc[(block - levels) / 16];
      // Nothing would be added, so the block is passed over.
      if (!has_ac && block[0] == 0) continue;
      AVCDEC_idct4x4_c(dst + avc::quadrant_samples(q, stride) + avc::block_samples(b, stride), block, stride, has_ac);
    }
  }
}

void AVCDEC_luma16x16_dequant_idct4x4_c(uint8_t* dst, const int16_t* dc, int16_t* coeffs, const int16_t* dequant,
                                        int stride, int cbp) {
  int16_t levels[16];
  // The DC levels come from their own array with their own scaling. The loop below multiplies the
  // first place of each block too, but add_intra16x16 overwrites it.
  avc::luma_dc_levels(dc, dequant[0], avc::kFlatLumaDc, levels);
  for (int k = 0; k < 256; ++k) coeffs[k] = static_cast<int16_t>(coeffs[k] * dequant[k & 7]);
  add_intra16x16(dst, levels, coeffs, stride, cbp);
}

void AVCDEC_luma16x16_scal_dequant_idct4x4_c(uint8_t* dst, const int16_t* dc, int16_t* coeffs, int qp,
                                             const int32_t* scale, int stride, int cbp) {
  const avc::Scaler scaled = avc::level_scaler(qp, 4);
  int16_t levels[16];
  avc::luma_dc_levels(dc, scale[0], avc::scaled_luma_dc(qp), levels);
  // The list's 16 factors are used again for each of the 16 blocks.
  for (int k = 0; k < 256; ++k) coeffs[k] = static_cast<int16_t>(scaled(coeffs[k], scale[k & 15]));
  add_intra16x16(dst, levels, coeffs, stride, cbp);
}

// Chroma.

void add_chroma(uint8_t* dst, int16_t* coeffs, int stride) {
  for (int b = 0; b < 8; ++b) {
    uint32_t levels[16];
    for (int k = 0; k < 16; ++k) levels[k] = static_cast<uint32_t>(coeffs[16 * b + k]);
    // Cb and Cr samples alternate, so b >> 2 picks the component by one byte, b & 1 moves 8 bytes
    // or four samples to the right, and b & 2 moves four lines down. Block 7 starts at 4 * stride
    // + 9.
    add4x4<2>(dst + (b & 2) * 2 * ptrdiff_t{stride} + (b & 1) * 8 + (b >> 2), stride, levels);
  }
  std::memset(coeffs, 0, 128 * sizeof *coeffs);
}

void AVCDEC_cr8x8_dequant_idct4x4_c(uint8_t* dst, int16_t* coeffs, const int16_t* dequant_cb, const int16_t* dequant_cr,
                                    int stride) {
  for (int c = 0; c < 2; ++c) {
    const int16_t* dequant = c == 0 ? dequant_cb : dequant_cr;
    int16_t* blocks = coeffs + 64 * c;
    int16_t dc[4];
    // Has to come before the scaling loop, which changes the first place of every block; the
    // finished DC levels are then written over those places.
    avc::chroma_dc_levels(blocks, dequant[0], avc::kFlatChromaDc, dc);
    for (int k = 0; k < 64; ++k) blocks[k] = static_cast<int16_t>(blocks[k] * dequant[k & 7]);
    for (int b = 0; b < 4; ++b) blocks[16 * b] = dc[b];
  }
  add_chroma(dst, coeffs, stride);
}

void AVCDEC_cr8x8_scal_dequant_idct4x4_c(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* const* scale,
                                         const int* qp) {
  for (int c = 0; c < 2; ++c) {
    // Cb and Cr each have their own quantiser and scaling list.
    const avc::Scaler scaled = avc::level_scaler(qp[c], 4);
    int16_t* blocks = coeffs + 64 * c;
    int16_t dc[4];
    avc::chroma_dc_levels(blocks, scale[c][0], avc::scaled_chroma_dc(qp[c]), dc);
    for (int k = 0; k < 64; ++k) blocks[k] = static_cast<int16_t>(scaled(blocks[k], scale[c][k & 15]));
    for (int b = 0; b < 4; ++b) blocks[16 * b] = dc[b];
  }
  add_chroma(dst, coeffs, stride);
}

// 8x8 transform. Everything but the last sums is kept in 16 bits, as the wide forms do, so that even the levels of a
// damaged stream give the same samples on every processor.

struct Eight {
  int16_t v[8];
};

// Does one dimension up to the last sums, which add8x8 forms from v[2 * i] and v[7 - 2 * i]. Each
// intermediate is cut to 16 bits as soon as it is formed, so moving a narrow changes the results
// for large levels.
template <int STEP>
Eight first_stages(const int16_t* d) {
  const auto narrow = [](int value) { return static_cast<int16_t>(value); };
  const int16_t d0 = d[0], d1 = d[STEP], d2 = d[2 * STEP], d3 = d[3 * STEP];
  const int16_t d4 = d[4 * STEP], d5 = d[5 * STEP], d6 = d[6 * STEP], d7 = d[7 * STEP];
  const int16_t e0 = narrow(d0 + d4);
  const int16_t e1 = narrow(d5 - d3 - d7 - (d7 >> 1));
  const int16_t e2 = narrow(d0 - d4);
  const int16_t e3 = narrow(d1 + d7 - d3 - (d3 >> 1));
  const int16_t e4 = narrow((d2 >> 1) - d6);
  const int16_t e5 = narrow(d7 - d1 + d5 + (d5 >> 1));
  const int16_t e6 = narrow(d2 + (d6 >> 1));
  const int16_t e7 = narrow(d3 + d5 + d1 + (d1 >> 1));
  return {{narrow(e0 + e6), narrow(e1 + (e7 >> 2)), narrow(e2 + e4), narrow(e3 + (e5 >> 2)), narrow(e2 - e4),
           narrow((e3 >> 2) - e5), narrow(e0 - e6), narrow(e7 - (e1 >> 2))}};
}

// levels are scaled, and 32 is added to the first, which goes through to every sample as the final rounding.
void add8x8(uint8_t* dst, int stride, int16_t (&levels)[64]) {
  for (int row = 0; row < 8; ++row) {
    // The result is a copy, so the same eight levels can be overwritten below.
    const Eight f = first_stages<8>(levels + row);
    for (int i = 0; i < 4; ++i) {
      // Outputs i and 7 - i are the sum and the difference of one pair: for i = 1, v[2] and v[5]
      // give outputs 1 and 6.
      const int first = f.v[2 * i], second = f.v[7 - 2 * i];
      levels[8 * i + row] = static_cast<int16_t>(first + second);
      levels[8 * (7 - i) + row] = static_cast<int16_t>(first - second);
    }
  }
  for (int x = 0; x < 8; ++x) {
    const Eight f = first_stages<1>(levels + 8 * x);
    for (int i = 0; i < 4; ++i) {
      // These last sums stay in int and are not cut to 16 bits before the shift.
      const int first = f.v[2 * i], second = f.v[7 - 2 * i];
      uint8_t* upper = dst + i * ptrdiff_t{stride} + x;
      uint8_t* lower = dst + (7 - i) * ptrdiff_t{stride} + x;
      *upper = lanes::clip255(*upper + ((first + second) >> 6));
      *lower = lanes::clip255(*lower + ((first - second) >> 6));
    }
  }
}

void AVCDEC_luma8x8_dequant_idct8x8_c(uint8_t* dst, int16_t* coeffs, const int16_t* dequant, int stride) {
  int16_t levels[64];
  // The product is divided by 4 with rounding, unlike in the 4x4 kernels: level 3 with factor 20
  // gives 62 >> 2 = 15.
  for (int k = 0; k < 64; ++k) levels[k] = static_cast<int16_t>((coeffs[k] * dequant[k & 31] + 2) >> 2);
  levels[0] = static_cast<int16_t>(levels[0] + 32);
  add8x8(dst, stride, levels);
  std::memset(coeffs, 0, 64 * sizeof *coeffs);
}

void AVCDEC_luma8x8_scal_dequant_idct8x8_c(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* scale, int qp) {
  const avc::Scaler scaled = avc::level_scaler(qp, 6);
  int16_t levels[64];
  // This list has a factor for each of the 64 positions.
  for (int k = 0; k < 64; ++k) levels[k] = static_cast<int16_t>(scaled(coeffs[k], scale[k]));
  levels[0] = static_cast<int16_t>(levels[0] + 32);
  add8x8(dst, stride, levels);
  std::memset(coeffs, 0, 64 * sizeof *coeffs);
}

}  // namespace

// The portable kernels fill their entries first. avc_fill_residual_lanes must come last, or the
// assignments here would overwrite whatever it chose for the given features.
void avc_fill_residual(AvcKernels& table, unsigned features) {
  table.luma4x4_dequant_idct4x4 = AVCDEC_luma4x4_dequant_idct4x4_c;
  table.luma4x4_scal_dequant_idct4x4 = AVCDEC_luma4x4_scal_dequant_idct4x4_c;
  table.luma8x8_dequant_idct4x4 = AVCDEC_luma8x8_dequant_idct4x4_c;
  table.luma8x8_scal_dequant_idct4x4 = AVCDEC_luma8x8_scal_dequant_idct4x4_c;
  table.luma8x8_dequant_idct8x8 = AVCDEC_luma8x8_dequant_idct8x8_c;
  table.luma8x8_scal_dequant_idct8x8 = AVCDEC_luma8x8_scal_dequant_idct8x8_c;
  table.idct4x4 = AVCDEC_idct4x4_c;
  table.luma16x16_dequant_idct4x4 = AVCDEC_luma16x16_dequant_idct4x4_c;
  table.luma16x16_scal_dequant_idct4x4 = AVCDEC_luma16x16_scal_dequant_idct4x4_c;
  table.cr8x8_dequant_idct4x4 = AVCDEC_cr8x8_dequant_idct4x4_c;
  table.cr8x8_scal_dequant_idct4x4 = AVCDEC_cr8x8_scal_dequant_idct4x4_c;
  avc_fill_residual_lanes(table, features);
}
