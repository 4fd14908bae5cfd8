#pragma once

#include <cstdint>

// The sample kernels of the H.264 decoder, the table through which they are called, and the steps of reconstruction
// that the macroblock loop calls.
//
// Conventions of all kernels: samples are 8 bits wide and strides are in bytes. Chroma lies in one plane, Cb and Cr
// byte by byte in turn, with the stride of the luma plane. The levels of a block are stored column by column, and a
// residual kernel clears what it consumes. Kernels keep no state, never allocate and never fail.

struct AVCDEC_CONTEXT;
struct AVCDEC_MB_RECORD;
struct AVCDEC_MV;

// What a processor offers. A table can be filled for any combination; bits that a form doesn't know are ignored.
enum AvcFeature : unsigned {
  kAvcMmx = 1,    // 4-lane forms
  kAvcSse = 2,    // 4-lane forms of the residual, prefetch
  kAvcSse2 = 4,   // 8-lane forms
  kAvcAvx2 = 16,  // 16-lane forms
};

// Block shapes of inter prediction, by their luma size. The chroma block of a shape is half as wide and high.
enum AvcShape { kAvc16x16, kAvc16x8, kAvc8x16, kAvc8x8, kAvc4x4, kAvcShapes };

// Motion compensation. src is the block's own position in the reference; mv holds the horizontal and the vertical
// displacement in quarter luma samples or, which is the same number, eighth chroma samples.
using AvcMotionFn = void (*)(const uint8_t* src, uint8_t* dst, int src_stride, int dst_stride, const int16_t* mv);

// Weighting of predictions that lie in blocks with a row pitch of 16 bytes. Chroma weights and offsets are pairs: Cb,
// Cr.
using AvcLumaWeightFn = void (*)(uint8_t* dst, const uint8_t* src, int dst_stride, int weight, int offset, int log_wd);
using AvcChromaWeightFn = void (*)(uint8_t* dst, const uint8_t* src, int dst_stride, const int16_t* weight,
                                   const int16_t* offset, int log_wd);
using AvcLumaBiWeightFn = void (*)(uint8_t* dst, const uint8_t* src0, const uint8_t* src1, int dst_stride, int weight0,
                                   int weight1, int offset, int shift);
using AvcChromaBiWeightFn = void (*)(uint8_t* dst, const uint8_t* src0, const uint8_t* src1, int dst_stride,
                                     const int16_t* weight0, const int16_t* weight1, const int16_t* offset, int shift);

// Intra prediction. avail: bit 0 left, 1 top, 2 top right, 3 top left. Left sample i is left[i * left_step]; the top
// left sample is top[-1] in block row 0, left[-left_step] below it.
using AvcIntraMbFn = void (*)(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride);
using AvcIntraBlockFn = void (*)(uint8_t* dst, const uint8_t* left, const uint8_t* top, unsigned avail, int stride,
                                 int left_step, int block_row);

// Residuals. dequant: row of a flat table for the quantiser; scale: row of level scales for the quantiser modulo 6.
using AvcResidualFn = void (*)(uint8_t* dst, int16_t* coeffs, const int16_t* dequant, int stride);
using AvcScaledResidualFn = void (*)(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* scale, int qp);

// What decides whether motion asks for deblocking. Cells as in the caches of the context: rows of 8, the macroblock's
// first block at cell 12.
struct AvcMotionCells {
  const AVCDEC_MV* mv;    // list 0, then list 1
  int vertical_limit;     // vectors further apart than this differ; horizontally it is always 3
  const uint8_t* ref[2];  // a number for each reference picture; with two lists 0 means that the list isn't in use
};
using AvcMotionStrengthFn = void (*)(const AvcMotionCells& cells, uint8_t* strength);

// Raises strengths to 2 where a block on either side of the edge has coefficients. counts: of the macroblock's first
// block, among cells as above; 0: no coefficients.
using AvcCountStrengthFn = void (*)(uint8_t* strength, const uint8_t* counts);

struct AvcKernels {
  // Luma residuals: one 4x4 block; the four 4x4 blocks of a quadrant; one 8x8 block.
  AvcResidualFn luma4x4_dequant_idct4x4;
  AvcScaledResidualFn luma4x4_scal_dequant_idct4x4;
  AvcResidualFn luma8x8_dequant_idct4x4;
  AvcScaledResidualFn luma8x8_scal_dequant_idct4x4;
  AvcResidualFn luma8x8_dequant_idct8x8;
  AvcScaledResidualFn luma8x8_scal_dequant_idct8x8;
  // A 4x4 block of levels that are scaled already. has_ac 0: only the first one counts.
  void (*idct4x4)(uint8_t* dst, int16_t* coeffs, int stride, int has_ac);
  // The luma of an Intra16x16 macroblock: 16 DC levels, 256 levels, coded block pattern.
  void (*luma16x16_dequant_idct4x4)(uint8_t* dst, const int16_t* dc, int16_t* coeffs, const int16_t* dequant,
                                    int stride, int cbp);
  void (*luma16x16_scal_dequant_idct4x4)(uint8_t* dst, const int16_t* dc, int16_t* coeffs, int qp, const int32_t* scale,
                                         int stride, int cbp);
  // Both chroma blocks of a macroblock, DC and AC. scale and qp: one each for Cb and Cr.
  void (*cr8x8_dequant_idct4x4)(uint8_t* dst, int16_t* coeffs, const int16_t* dequant_cb, const int16_t* dequant_cr,
                                int stride);
  void (*cr8x8_scal_dequant_idct4x4)(uint8_t* dst, int16_t* coeffs, int stride, const int32_t* const* scale,
                                     const int* qp);

  // The edges of one macroblock, in place; strength: 32 bytes, 4 for each vertical, then each horizontal edge.
  void (*deblock_one_mb)(AVCDEC_CONTEXT* ctx, uint8_t* luma, uint8_t* chroma, const uint8_t* strength);

  // put writes the prediction, avg the rounded mean of destination and prediction.
  AvcMotionFn luma_mc_put[kAvcShapes];
  AvcMotionFn luma_mc_avg[kAvcShapes];
  AvcMotionFn chroma_mc_put[kAvcShapes];
  AvcMotionFn chroma_mc_avg[kAvcShapes];

  AvcLumaWeightFn luma_weighted_mc_pred[kAvcShapes];
  AvcChromaWeightFn chroma_weighted_mc_pred[kAvcShapes];
  AvcLumaBiWeightFn luma_bi_weighted_mc_pred[kAvcShapes];
  AvcChromaBiWeightFn chroma_bi_weighted_mc_pred[kAvcShapes];

  // The 32 strengths that motion gives an inter macroblock among inter neighbours, 0 or 1: [0] one reference list in
  // use, [1] two.
  AvcMotionStrengthFn motion_strength[2];
  // For coefficients: the 4 strengths of the upper and of the left border, those of the inner edges from byte 4 on.
  AvcCountStrengthFn horedge_strng_nnz;
  AvcCountStrengthFn veredge_strng_nnz;
  AvcCountStrengthFn nonedge_strng_nnz;

  // Hints: four rows of luma, two of chroma.
  void (*prefetch_luma)(const uint8_t* address, int stride);
  void (*prefetch_chroma)(const uint8_t* address, int stride);

  // Keeps a macroblock's unfiltered bottom rows and right columns for the intra prediction of its neighbours.
  void (*backup_intra_border)(AVCDEC_CONTEXT* ctx, const uint8_t* luma, const uint8_t* chroma);

  // Splits a plane of Cb and Cr in turn; width and height in samples of one component.
  void (*nv12toyv12_cr)(const uint8_t* src, uint8_t* cb, uint8_t* cr, int width, int height, int src_stride);

  // Picture borders. row: first byte of the first row to fill or extend; length: bytes of a buffer row; step: bytes
  // from one row of the frame or field to the next.
  void (*line_mb_hor_padding_luma)(uint8_t* row, int length, int step);
  void (*line_mb_hor_padding_chroma)(uint8_t* row, int length, int step);
  void (*line_mb_vertop_padding_luma)(uint8_t* row, int length, int step);
  void (*line_mb_vertop_padding_chroma)(uint8_t* row, int length, int step);
  void (*line_mb_verbot_padding_luma)(uint8_t* row, int length, int step);
  void (*line_mb_verbot_padding_chroma)(uint8_t* row, int length, int step);

  // Intra predictors: 16x16 in the order DC, horizontal, vertical, plane; the others by the standard's mode number.
  AvcIntraMbFn intra_luma_pred16x16[4];
  AvcIntraMbFn intra_chroma_pred8x8[4];
  AvcIntraBlockFn intra_luma_pred4x4[9];
  AvcIntraBlockFn intra_luma_pred8x8[9];
};

// One function a family: stores the family's best forms for the features given.
void avc_fill_luma_mc(AvcKernels& table, unsigned features);       // avc_mc_luma.cpp
void avc_fill_chroma_mc(AvcKernels& table, unsigned features);     // avc_mc_chroma.cpp
void avc_fill_weighted(AvcKernels& table, unsigned features);      // avc_weight.cpp
void avc_fill_residual(AvcKernels& table, unsigned features);      // avc_residual.cpp
void avc_fill_intra_pred(AvcKernels& table, unsigned features);    // avc_intra_pred.cpp
void avc_fill_intra_border(AvcKernels& table, unsigned features);  // avc_recon.cpp: backup_intra_border
void avc_fill_strength(AvcKernels& table, unsigned features);      // avc_strength.cpp
void avc_fill_deblock(AvcKernels& table, unsigned features);       // avc_deblock.cpp
void avc_fill_border(AvcKernels& table, unsigned features);        // avc_border.cpp
void avc_fill_output(AvcKernels& table, unsigned features);        // avc_kernel_table.cpp: prefetch, nv12toyv12_cr

// All families for the features given.
void avc_fill_kernels(AvcKernels& table, unsigned features);

// The table that every decoder of the process uses; read only once a decoder exists.
extern AvcKernels AVCDEC_simd_funcs;

// Fills the process's table unless it suits the processor's features already; every decoder creation calls it.
void AVCDEC_init_simd_funcs();
// The features of this processor.
unsigned H264_cpu_id();

// Tables of the quantisers 0 to 51. A flat row holds the factors of a block's first two (4x4) or four (8x8) columns,
// which the other columns repeat, times 2 to the power of quantiser / 6.
extern const int16_t AVCDEC_DEQUANT4x4_SHIFT_TBL[52][8];   // avc_residual.cpp
extern const int16_t AVCDEC_DEQUANT8x8_SHIFT_TBL[52][32];  // avc_residual.cpp
extern const uint8_t AVCDEC_QP_SCALE_CR_TBL[64];           // avc_residual.cpp: chroma quantiser of a luma quantiser

// Thresholds of the deblocking filter for one component of one kind of edge.
struct AvcEdgeParam {
  int alpha;
  int beta;
  const uint8_t* clip;  // 4 bytes: the clipping value for each strength
};
// qp: mean quantiser of the two sides, 0 to 51; offsets: twice the slice's, -12 to 12.
AvcEdgeParam avc_edge_param(int qp, int filter_offset_a, int filter_offset_b);  // avc_deblock.cpp

// Steps of reconstruction, called by the slice and macroblock loop.

// Slice start, after the reference lists: picks the drivers of inter prediction (ctx->mc_func, plain or weighted).
void AVCDEC_init_mc_func(AVCDEC_CONTEXT* ctx);  // avc_inter.cpp
// Slice start, after the reference lists: picks how motion is compared for deblocking.
void AVCDEC_init_get_bs_func(AVCDEC_CONTEXT* ctx);  // avc_strength.cpp
// One parsed macroblock to final samples: prediction, residual, intra border kept, deblocking. coeffs is all zero
// after.
void AVCDEC_recon_one_macroblock(AVCDEC_CONTEXT* ctx, int16_t* coeffs);  // avc_recon.cpp
// Extends the macroblock rows first_row to end_row - 1 of the current frame or field to the left and right, and, when
// they include its first or last row, into the top or bottom border. A row must be final, so the row below it
// reconstructed; every row is to be passed once, in order, whether or not its macroblocks arrived.
void AVCDEC_line_mb_padding(AVCDEC_CONTEXT* ctx, int first_row, int end_row);  // avc_border.cpp

// Steps inside AVCDEC_recon_one_macroblock.
void AVCDEC_recon_intra_mb(AVCDEC_CONTEXT* ctx, int16_t* coeffs, uint8_t* luma, uint8_t* chroma);
void AVCDEC_recon_ipcm_mb(AVCDEC_CONTEXT* ctx, int16_t* coeffs, uint8_t* luma, uint8_t* chroma);
void AVCDEC_get_strength_intra(AVCDEC_CONTEXT* ctx, AVCDEC_MB_RECORD* mb, uint8_t* strength, int mb_x, int mb_y);
void AVCDEC_get_strength_inter(AVCDEC_CONTEXT* ctx, AVCDEC_MB_RECORD* mb, uint8_t* strength, int mb_x, int mb_y);
