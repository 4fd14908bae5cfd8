#pragma once

#include <cstddef>
#include <cstdint>

#include "codecs/avc/avc_kernels.h"

// The sample kernels of the private profile. They keep the conventions of the standard decoder's (Cb and Cr in turn in
// one plane, levels column by column and cleared when used), so that its kernels serve wherever the two agree.

enum H264Feature : unsigned {
  kH264Mmx = 1,
  kH264Sse = 2,
  kH264Sse2 = 4,
  kH264Avx2 = 16,
};

// A 16x16 block. Of the vector only the fractions may be set.
struct H264Interpolation {
  AvcMotionFn put;
  AvcMotionFn avg;  // the rounded mean of destination and prediction
};

struct H264EdgeParam : AvcEdgeParam {
  int strong_below;  // the JM2.0 filter smooths steps from 2 up to this one
};

// For each vertical, then each horizontal edge, the strengths of its four segments, a byte each.
struct H264_MB_STRENGTH {
  uint32_t edge[2][4];
};

// params: of Y, Cb and Cr.
using H264DeblockFn = void (*)(uint8_t* luma, uint8_t* chroma, int stride, const H264_MB_STRENGTH& strength,
                               const H264EdgeParam* params);

// Energies up to these make a block still enough to take 7/8, 3/4 and 1/2 of the previous picture.
struct H264NoiseLimits {
  uint16_t t1, t2, t3;
};

struct H264DEC_simd_funcs {
  AvcResidualFn H264_luma_idct;
  AvcResidualFn H264_luma_idct_inter8x8;
  AvcResidualFn H264_luma_idct8x8;  // 32 scales, four times too large
  decltype(AvcKernels::luma16x16_dequant_idct4x4) H264_luma_idct16x16;
  decltype(AvcKernels::cr8x8_dequant_idct4x4) H264_chroma_idct;

  H264Interpolation H264_luma_prediction_2tap;
  H264Interpolation H264_luma_prediction_6tap;
  H264Interpolation H264_luma_prediction_bicubic;
  H264Interpolation H264_chroma_prediction;
  // The rounded mean of two areas whose width is a multiple of 16.
  void (*H264_average)(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* a, ptrdiff_t a_stride, const uint8_t* b,
                       ptrdiff_t b_stride, int width, int rows);

  AvcIntraBlockFn intra4x4[9];
  AvcIntraMbFn intra16x16[4];
  AvcIntraMbFn intra_chroma[4];

  H264DeblockFn H264_DeblockMb_jm20;
  H264DeblockFn H264_DeblockMb_jm61e;

  // map: the energy of the macroblock's first 4x4 block.
  void (*H264_MacroBlockNoiseReducer)(uint8_t* current, const uint8_t* previous, ptrdiff_t stride, uint16_t* map,
                                      ptrdiff_t map_stride, const H264NoiseLimits& limits);
  decltype(AvcKernels::nv12toyv12_cr) split_chroma;
};

struct H264ProcessorRecord {
  uint32_t untouched[11];
  uint32_t family, model, stepping;
  uint32_t features, usable_features;
  uint32_t known_features;
};

// The mask of MMX, SSE and SSE2. The kernels go by H264_cpu_id, which knows AVX2 too.
unsigned H264_GetCPUID(H264ProcessorRecord* record);

H264DEC_simd_funcs H264_select_kernels(unsigned features);

// Each stores the forms that it has.
void H264_fill_interpolation(H264DEC_simd_funcs& table);                     // h264_interpolation.cpp
void H264_fill_edge_filters(H264DEC_simd_funcs& table);                      // h264_edge_filters.cpp
void H264_fill_noise_reducer(H264DEC_simd_funcs& table, unsigned features);  // h264_noise_reducer.cpp
void H264_fill_sse2(H264DEC_simd_funcs& table);                              // h264_kernels_sse2.cpp
void H264_fill_avx2(H264DEC_simd_funcs& table);                              // h264_kernels_avx2.cpp

// Taps for the samples from one before to two behind, by the fraction, and the shift that undoes their sum.
constexpr int16_t SubsampleBicubic[4][4] = {{0, 1, 0, 0}, {-4, 53, 18, -3}, {-1, 9, 9, -1}, {-3, 18, 53, -4}};
constexpr int kH264BicubicShift[4] = {0, 6, 4, 6};
