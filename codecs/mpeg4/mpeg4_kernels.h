#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "codecs/idct/idct.h"

// The work on samples and coefficients. Kernels check nothing.

// Levels of the six blocks of a macroblock become coefficients. The scalers are those of luma and chroma.
using MP4DEC_DEQUANT_INTRA = void (*)(int16_t* blocks, uint32_t quant, const uint32_t dc_scaler[2],
                                      const uint16_t* matrix);

// src is where the whole part of the vector leads; of dx and dy only the half-sample bits count.
using MP4DEC_INTERPOLATE = void (*)(uint8_t* dst, const uint8_t* src, ptrdiff_t stride, int dx, int dy, int rounding);

// One direction of the quarter-sample filter: count rows if it is horizontal, else as many columns as rows.
using MP4DEC_QP_PASS = void (*)(uint8_t* dst, const uint8_t* src, int count, ptrdiff_t stride, int rounding);

// The filtered value alone, averaged with the sample before it, and with the one behind it; first horizontally, then
// vertically; first for 16 samples, then for 8.
using MP4DEC_QP_FUNCS = std::array<MP4DEC_QP_PASS, 12>;

// Eight lines across a block edge; edge is the first sample behind it.
using MP4DEC_DEBLOCK = void (*)(uint8_t* edge, ptrdiff_t stride, int quant, int dering);

using MP4DEC_DEINTERLACE = void (*)(const uint8_t* top, const uint8_t* bottom, uint8_t* dst, int width, int height,
                                    ptrdiff_t src_stride, ptrdiff_t dst_stride, int parity);

struct MP4DEC_PREDICTORS {
  MP4DEC_INTERPOLATE interpolate16x16_switch;
  MP4DEC_INTERPOLATE interpolate8x8_switch;
  MP4DEC_INTERPOLATE interpolate16x8_switch_field;
  MP4DEC_INTERPOLATE interpolate8x4_switch_chroma;
  MP4DEC_QP_FUNCS QP_Funcs;
};

struct MP4DEC_KERNELS {
  idct::BlockKernel* idct_intra;
  idct::BlockKernel* idct_inter;
  MP4DEC_DEQUANT_INTRA dequant_h263_intra_MB;
  MP4DEC_DEQUANT_INTRA dequant_mpeg_intra_MB;
  MP4DEC_PREDICTORS put;
  MP4DEC_PREDICTORS add;  // average with what the destination holds
  MP4DEC_DEBLOCK deblock8x8_h;
  MP4DEC_DEBLOCK deblock8x8_v;
  MP4DEC_DEINTERLACE deinterlace;
};

// 1 MMX, 2 SSE, 4 SSE2.
uint32_t MP4DEC_GetCPUID();

// The table for this processor; each decoder keeps its own copy. Without SSE2 the inverse DCT is another one, whose
// samples may differ by 1.
MP4DEC_KERNELS MP4DEC_x86_simd_switch();

// Each family's share of that, for features of common/CpuFeatures.h.
void mpeg4_fill_dequant(MP4DEC_KERNELS& table, unsigned features);
void mpeg4_fill_quarterpel(MP4DEC_KERNELS& table, unsigned features);
void mpeg4_fill_quarterpel_ssse3(MP4DEC_KERNELS& table);
void mpeg4_fill_deblock(MP4DEC_KERNELS& table, unsigned features);
void mpeg4_fill_deinterlace(MP4DEC_KERNELS& table, unsigned features);

// Predicts SIZE x SIZE samples (16 or 8) with table.put or table.add as last. src is where the whole part of the vector
// leads; the scratch has SIZE + 1 rows of the same stride.
template <int SIZE>
void MP4DEC_interpolate_quarterpel(const MP4DEC_KERNELS& table, const MP4DEC_PREDICTORS& last, uint8_t* dst,
                                   const uint8_t* src, uint8_t* scratch, ptrdiff_t stride, int dx, int dy,
                                   int rounding) {
  constexpr int kHorizontal = SIZE == 16 ? 0 : 6, kVertical = kHorizontal + 3;
  constexpr int kPassOf[4] = {0, 1, 0, 2};
  const int fx = dx & 3, fy = dy & 3;
  if (fy == 0) {
    if (fx != 0) return last.QP_Funcs[kHorizontal + kPassOf[fx]](dst, src, SIZE, stride, rounding);
    return (SIZE == 16 ? last.interpolate16x16_switch : last.interpolate8x8_switch)(dst, src, stride, 0, 0, rounding);
  }
  if (fx != 0) {
    table.put.QP_Funcs[kHorizontal + kPassOf[fx]](scratch, src, SIZE + 1, stride, rounding);
    src = scratch;
  }
  last.QP_Funcs[kVertical + kPassOf[fy]](dst, src, SIZE, stride, rounding);
}
