#pragma once

#include <cstdint>

// What the encoder does to every block. Blocks, divisors and biases begin on 16-byte boundaries.
struct JpegKernels {
  // Eight rows of eight samples to coefficients in natural order.
  void (*fdct8x8)(const uint8_t* samples, int16_t* coefficients, uint32_t stride);
  void (*quant)(const int16_t* coefficients, const uint16_t* divisors, const uint16_t* biases, int16_t* out);
  // Bit k tells whether coefficient k is other than 0.
  uint64_t (*get_mask)(const int16_t* block);
};

// For features of common/CpuFeatures.h.
JpegKernels ChooseJpegKernels(unsigned features);
// Those of this processor.
const JpegKernels& GetJpegKernels();

// The portable transform, in place, of samples from -128 to 127.
void JPGENC_fdct_islow_ti(int16_t* block);
