#pragma once

#include <cstdint>

#include "codecs/idct/idct.h"

// Kernels transform a block of dequantised coefficients in raster order, write its samples and leave it cleared. The
// level shift is in the DC coefficient.

// Which half or quarter of the 8x8 samples at dst a halved block fills is told by the parities of its column and row.
using JpegPut = void(uint8_t* dst, uint32_t stride, int16_t* coef, uint32_t column_parity, uint32_t row_parity);

struct JpegDecoderKernels {
  JpegPut* idct8x8_put[4];  // whole, halved across, halved down, halved both ways
  // Two whole blocks that follow each other.
  void (*idct8x8_pair)(uint8_t* first, uint32_t first_stride, uint8_t* second, uint32_t second_stride, int16_t* coef);
};

inline constexpr idct::Rounders IdctRounders = {65536, 3597, 2260, 0, 1203, 120, 512, 512};

constexpr unsigned kJpegDecoderSse2 = 4;
constexpr unsigned kJpegDecoderAvx2 = 8;
unsigned JPEG_cpu_id();

// The portable set has a transform of its own, whose samples differ from those of the others by 1 here and there.
JpegDecoderKernels JPGDEC_kernels(unsigned features);
// The vector set in plain loops: what its forms are checked against.
JpegDecoderKernels JPGDEC_plain_packed_kernels();

void JPGDEC_fill_sse2(JpegDecoderKernels& kernels);  // jpeg_idct_lanes.cpp
void JPGDEC_fill_avx2(JpegDecoderKernels& kernels);  // jpeg_idct_avx2.cpp
