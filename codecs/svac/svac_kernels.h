#pragma once

#include <cstddef>
#include <cstdint>

// The kernels of the SVAC decoder. Chroma lies in one plane, Cb and Cr in turn, with the stride of luma.

// In quarter samples of luma, which are eighths of chroma.
struct alignas(4) SvacVector {
  int16_t x, y;
  bool operator==(const SvacVector&) const = default;
};

// What the quantisers beside an edge make of its filter, scaled to the bit depth.
struct SvacEdgeThresholds {
  int alpha;
  int beta;
  int tc0[3];  // by strength - 1
};
// The indexes may lie outside the tables.
SvacEdgeThresholds svac_edge_thresholds(int alpha_index, int beta_index, int bit_depth);

// Streams code the first five luma and the first four chroma modes; the others stand in where a neighbour is missing.
enum SvacLumaMode {
  kSvacVertical,
  kSvacHorizontal,
  kSvacDc,
  kSvacDownLeft,
  kSvacDownRight,
  kSvacDcLeft,
  kSvacDcTop,
  kSvacDc128
};
enum SvacChromaMode {
  kSvacChromaDc,
  kSvacChromaHorizontal,
  kSvacChromaVertical,
  kSvacChromaPlane,
  kSvacChromaDcLeft,
  kSvacChromaDcTop,
  kSvacChromaDc128
};

struct SVACDEC_simd_funcs {
  // top and left begin with the corner and go on beyond the block: 18 samples of luma, 10 pairs of chroma.
  using Intra = void (*)(uint8_t* dst, const uint8_t* top, const uint8_t* left, ptrdiff_t stride);
  // Reads up to two samples before the block and three behind it, in both directions.
  using Luma = void (*)(uint8_t* dst, const uint8_t* src, ptrdiff_t stride);
  // Takes only the fractions of the vector; reads one pair and one row beyond the block.
  using Chroma = void (*)(const uint8_t* src, uint8_t* dst, ptrdiff_t stride, SvacVector mv);
  // The transforms leave their coefficients zero.
  using AddTransform = void (*)(uint8_t* dst, int32_t* coefficients, ptrdiff_t stride);
  // A strength for each half of the edge. 3 in the first takes the strong filter for both.
  using Edge = void (*)(uint8_t* edge, ptrdiff_t stride, const SvacEdgeThresholds& limits, int bs_first, int bs_second);

  Intra intra_pred_l[8];
  Intra intra_pred_l4x4[8];
  Intra intra_pred_c[7];

  // By horizontal phase + 4 * vertical phase. avg takes the mean with what the destination holds.
  Luma put_qpel_pixels_tab16[16];
  Luma put_qpel_pixels_tab8[16];
  Luma avg_qpel_pixels_tab16[16];
  Luma avg_qpel_pixels_tab8[16];
  Chroma inter_pred_put_chroma8x8;
  Chroma inter_pred_put_chroma4x4;
  Chroma inter_pred_avg_chroma8x8;
  Chroma inter_pred_avg_chroma4x4;

  AddTransform idct8x8_add_lum;
  AddTransform idct4x4_add_lum;
  // Forms may differ in residuals beyond 256, which clip alike.
  void (*idct8x8_cr)(int16_t* residual, int32_t* coefficients, ptrdiff_t stride);
  // residual: 64 of Cb, 64 of Cr; left zero.
  void (*rec_cr_nv12)(int16_t* residual, const uint8_t* pred, uint8_t* dst, ptrdiff_t dst_stride,
                      ptrdiff_t pred_stride);

  Edge filter_lv;
  Edge filter_lh;
  Edge filter_cv;
  Edge filter_ch;

  void (*nv12toyv12_cr)(const uint8_t* src, uint8_t* cb, uint8_t* cr, int pairs, int rows, ptrdiff_t stride);
};

enum SvacFeature : unsigned { kSvacMmx = 1, kSvacSse = 2, kSvacSse2 = 4 };
unsigned SVACDEC_get_cpu_id();

// The table for this processor.
SVACDEC_simd_funcs SVACDEC_init_simd_funcs();

void svac_fill_intra(SVACDEC_simd_funcs& table);
void svac_fill_mc(SVACDEC_simd_funcs& table);
void svac_fill_transforms(SVACDEC_simd_funcs& table);
void svac_fill_edge_filters(SVACDEC_simd_funcs& table);
void svac_fill_intra_lanes(SVACDEC_simd_funcs& table);
void svac_fill_mc_lanes(SVACDEC_simd_funcs& table);
void svac_fill_transform_lanes(SVACDEC_simd_funcs& table);
void svac_fill_edge_filter_lanes(SVACDEC_simd_funcs& table);
