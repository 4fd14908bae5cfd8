#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The sample kernels of the H.265 decoder and the tables through which they are called.
//
// Conventions of all kernels:
// - Samples are bytes at 8 bits and 16-bit words at 9 and 10, and are addressed by byte pointers either way. Strides
//   count bytes; widths and coordinates count samples of the plane in question.
// - A store to a plane never leaves the block, and nothing needs more alignment than its type's.
// - Where a comment says so, a load goes up to kHevcOverread bytes past the right end of a row that it needs; what lies
//   there never shows. Planes that threads share should have so many spare bytes in every row, the last included.
// - Kernels check nothing, keep no state and never allocate.

namespace zelvo {
class BitReader;
}

inline constexpr int kHevcOverread = 32;

// ---- The processor ----

enum HevcFeature : unsigned {
  kHevcMmx = 1,
  kHevcSse = 2,
  kHevcSse2 = 4,
  kHevcSse3 = 8,
  kHevcSsse3 = 16,
  kHevcSse41 = 32,
  kHevcSse42 = 64,
  kHevcAvx = 128,
  kHevcAvx2 = 256,
};
using HEVCDEC_cpu_feature_mask = unsigned;

// Tests narrow the answer with NarrowedCpu.
HEVCDEC_cpu_feature_mask HEVCDEC_get_cpu_feature();

// ---- Residuals ----
//
// coeffs: the scaled coefficients of a square block, row by row, a row as long as the block. Every kernel adds the
// residual to the prediction at dst and leaves coeffs all zero, so the array is cleared once and never again.

using HevcResidualFn = void (*)(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride);
// No coefficient lies right of column last_x or below row last_y. Any bound inside the block will do (the OR of all
// coordinates is one); the tighter, the faster, and 0, 0 is the shortcut for a lone DC coefficient.
using HevcTransformFn = void (*)(uint8_t* dst, int16_t* coeffs, ptrdiff_t stride, int last_x, int last_y);
// pcm_bit_depth: 1 to the depth of the picture.
using HevcPcmFn = void (*)(uint8_t* dst, ptrdiff_t stride, int size, zelvo::BitReader& bits, int pcm_bit_depth);

// ---- Inter prediction ----
//
// Widths are those that hevc_pel_weight knows; heights are even, 2 to 64. src is the reference at the whole-sample part
// of the vector; mx and my are its fractions, quarters for luma and eighths for chroma. In a direction with a fraction,
// luma needs 3 samples before the block and 4 behind it, chroma 1 and 2. Rows of src are over-read.
//
// The fastest way through the table, for each plane:
//   one list, default weights      *_uni (which copies rows where both fractions are 0)
//   two lists, default weights     put_hevc_qpel or _epel for one list, then *_bi for the other;
//                                  put_pixels_avg alone where all four fractions are 0
//   explicit weights               put_hevc_qpel or _epel for each list, then weighted_pred or weighted_pred_avg
// A weight of 1 << denominator with offset 0 is a default weight.

// An intermediate block holds predictions on the 14-bit scale less kHevcPredBias, so that the filters' peaks fit 16
// bits too. Its rows may be read and written past the width.
inline constexpr int kHevcPredBias = 1 << 13;
inline constexpr int kHevcPredStride = 64;  // elements
struct alignas(32) HevcPredBlock {
  int16_t values[64 * kHevcPredStride];
};

// The first index of every inter kernel, by the width of the block in its plane.
inline constexpr int kHevcWidthCount = 10;
inline constexpr int kHevcWidths[kHevcWidthCount] = {2, 4, 6, 8, 12, 16, 24, 32, 48, 64};
inline constexpr std::array<uint8_t, 65> hevc_pel_weight = [] {
  std::array<uint8_t, 65> index{};
  for (uint8_t i = 0; i < kHevcWidthCount; ++i) index[static_cast<size_t>(kHevcWidths[i])] = i;
  return index;
}();

using HevcPutFn = void (*)(int16_t* dst, const uint8_t* src, ptrdiff_t src_stride, int width, int height, int mx,
                           int my);
using HevcUniFn = void (*)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width,
                           int height, int mx, int my);
// other: the intermediate block of the other list.
using HevcBiFn = void (*)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride, int width,
                          int height, int mx, int my, const int16_t* other);
using HevcPixelsAvgFn = void (*)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src0, ptrdiff_t src0_stride,
                                 const uint8_t* src1, ptrdiff_t src1_stride, int width, int height);

using HevcUnweightedFn = void (*)(uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src, int width, int height);
using HevcAverageFn = void (*)(uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src0, const int16_t* src1, int width,
                               int height);
// denom: log2 of the denominator, 0 to 7. Weights: -128 to 255. Offsets: -128 to 127, not yet scaled to the bit depth.
using HevcWeightFn = void (*)(int denom, int weight, int offset, uint8_t* dst, ptrdiff_t dst_stride, const int16_t* src,
                              int width, int height);
using HevcWeightAvgFn = void (*)(int denom, int weight0, int weight1, int offset0, int offset1, uint8_t* dst,
                                 ptrdiff_t dst_stride, const int16_t* src0, const int16_t* src1, int width, int height);

// Copies the block_w x block_h samples from (x, y) on, which may lie anywhere, out of a plane of pic_w x pic_h samples
// whose edges are thought repeated without end. plane is its sample (0, 0). Reads and writes exactly.
using HevcEdgeFn = void (*)(uint8_t* buf, ptrdiff_t buf_stride, const uint8_t* plane, ptrdiff_t plane_stride,
                            int block_w, int block_h, int x, int y, int pic_w, int pic_h);
// Room for the largest block with the margins of the filter and what is over-read, at any depth.
inline constexpr int kHevcEdgeStride = 192;  // bytes
struct alignas(32) HevcEdgeBlock {
  uint8_t bytes[71 * kHevcEdgeStride];
};

// ---- Deblocking ----
//
// A call filters a run of segments, each of four lines, along one edge; the longer the runs, the faster. h: a
// horizontal edge, followed to the right; v: a vertical one, followed downwards. pix is q0 of the first line.
// tc has an entry for each segment, beta one for each pair: the values of the standard's tables, not yet scaled to the
// bit depth. A tc of 0 leaves its segment as it is, and costs next to nothing. Luma runs have an even length.
//
// Within the run's lines, also those with a tc of 0, kernels may read four luma or two chroma samples on each side of
// the edge and write them back unchanged (across a horizontal edge they write only three and one). Nothing else is
// touched.

using HevcLumaEdgeFn = void (*)(uint8_t* pix, ptrdiff_t stride, const uint8_t* beta, const uint8_t* tc, int segments);
using HevcChromaEdgeFn = void (*)(uint8_t* pix, ptrdiff_t stride, const uint8_t* tc, int segments);
// no_p, no_q: for each segment, whether that side must stay as it is. These forms are slow.
using HevcGuardedLumaEdgeFn = void (*)(uint8_t* pix, ptrdiff_t stride, const uint8_t* beta, const uint8_t* tc,
                                       int segments, const uint8_t* no_p, const uint8_t* no_q);
using HevcGuardedChromaEdgeFn = void (*)(uint8_t* pix, ptrdiff_t stride, const uint8_t* tc, int segments,
                                         const uint8_t* no_p, const uint8_t* no_q);

// ---- Sample adaptive offset ----
//
// One component of one CTB; width and height are multiples of 4 up to 64. offset_val: five entries, the first 0, scaled
// to the bit depth.

// Neighbouring CTBs whose samples must not be looked at: outside the picture (diagonal ones too), or behind a slice or
// tile edge that isn't filtered across. A sample that would need one keeps its value.
enum HevcSaoClosed : unsigned {
  kHevcSaoLeft = 1,
  kHevcSaoRight = 2,
  kHevcSaoAbove = 4,
  kHevcSaoBelow = 8,
  kHevcSaoAboveLeft = 16,
  kHevcSaoAboveRight = 32,
  kHevcSaoBelowRight = 64,
  kHevcSaoBelowLeft = 128,
};

// dst may be src: band offsets need no copy. Reads exactly.
using HevcSaoBandFn = void (*)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                               const int16_t* offset_val, int band_position, int width, int height);
// src: the deblocked samples, apart from dst, with a readable margin of one sample all round, and no more. What stands
// in the margin towards a closed neighbour doesn't matter; class 0 reads no row of the margin, class 1 no column.
using HevcSaoEdgeFn = void (*)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, ptrdiff_t src_stride,
                               const int16_t* offset_val, int eo_class, int width, int height, unsigned closed);

struct HEVCDEC_dsp_table {
  HevcPcmFn put_pcm;
  HevcResidualFn transquant_bypass[4];  // [log2 size - 2]
  HevcResidualFn transform_skip;        // 4x4
  HevcResidualFn idct_4x4_luma;         // the sine transform
  HevcTransformFn idct[4];              // [log2 size - 2]

  HevcSaoBandFn sao_band_filter;
  HevcSaoEdgeFn sao_edge_filter;

  // [hevc_pel_weight[width]][my != 0][mx != 0]; qpel is luma, epel chroma.
  HevcPutFn put_hevc_qpel[kHevcWidthCount][2][2];
  HevcPutFn put_hevc_epel[kHevcWidthCount][2][2];
  HevcUniFn put_hevc_qpel_uni[kHevcWidthCount][2][2];
  HevcUniFn put_hevc_epel_uni[kHevcWidthCount][2][2];
  HevcBiFn put_hevc_qpel_bi[kHevcWidthCount][2][2];
  HevcBiFn put_hevc_epel_bi[kHevcWidthCount][2][2];

  // [hevc_pel_weight[width]]
  HevcPixelsAvgFn put_pixels_avg[kHevcWidthCount];
  HevcUnweightedFn put_unweighted_pred[kHevcWidthCount];
  HevcAverageFn put_weighted_pred_avg[kHevcWidthCount];
  HevcWeightFn weighted_pred[kHevcWidthCount];
  HevcWeightAvgFn weighted_pred_avg[kHevcWidthCount];

  HevcLumaEdgeFn hevc_h_loop_filter_luma;
  HevcLumaEdgeFn hevc_v_loop_filter_luma;
  HevcChromaEdgeFn hevc_h_loop_filter_chroma;
  HevcChromaEdgeFn hevc_v_loop_filter_chroma;
  HevcGuardedLumaEdgeFn hevc_h_loop_filter_luma_c;
  HevcGuardedLumaEdgeFn hevc_v_loop_filter_luma_c;
  HevcGuardedChromaEdgeFn hevc_h_loop_filter_chroma_c;
  HevcGuardedChromaEdgeFn hevc_v_loop_filter_chroma_c;
};

struct HEVCDEC_videodsp_table {
  HevcEdgeFn emulated_edge_mc;
};

// ---- Intra prediction ----

// Which neighbours of a block of N x N samples may be used: inside the picture, decoded, of the same slice and tile
// and, under constrained intra prediction, intra coded. Bit i stands for the samples 4i to 4i + 3, in the block's own
// plane, of the 2N in the column to the left (from the top down) or in the row above; bits past those are ignored.
// Only samples that may be used are read.
struct HevcNeighbours {
  uint16_t left;
  uint16_t top;
  bool corner;
};

enum HevcIntraFlag : unsigned {
  kHevcIntraLuma = 1,
  kHevcIntraStrongSmoothing = 2,  // the sequence enables it; no matter for chroma
};

// Gathers, substitutes and smooths the neighbours of the block at dst and predicts it. mode: 0 planar, 1 DC, 2 to 34.
using HevcIntraFn = void (*)(uint8_t* dst, ptrdiff_t stride, int mode, HevcNeighbours neighbours, unsigned flags);

struct HEVCDEC_pred_table {
  HevcIntraFn intra_pred[4];  // [log2 size - 2]
};

// ---- Filling the tables ----
//
// Depths other than 9 and 10 count as 8. All forms give the same samples.

void HEVCDEC_pred_init(HEVCDEC_pred_table* table, int bit_depth, HEVCDEC_cpu_feature_mask mask);
void HEVCDEC_dsp_init(HEVCDEC_dsp_table* table, int bit_depth);
void HEVCDEC_videodsp_init(HEVCDEC_videodsp_table* table, int bit_depth);
// These put vector forms over the portable ones.
void hevcpred_init_x86(HEVCDEC_pred_table* table, int bit_depth, HEVCDEC_cpu_feature_mask mask);
void hevcdsp_init_x86(HEVCDEC_dsp_table* table, int bit_depth, HEVCDEC_cpu_feature_mask mask);

struct HevcKernels {
  HEVCDEC_pred_table pred;
  HEVCDEC_dsp_table dsp;
  HEVCDEC_videodsp_table videodsp;
};

// All three tables with the fastest forms that the mask allows.
HevcKernels hevc_kernels_for(int bit_depth, HEVCDEC_cpu_feature_mask mask);
