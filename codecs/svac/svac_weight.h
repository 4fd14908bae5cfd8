#pragma once

#include <cstddef>
#include <cstdint>

// Weighting of predictions that lie in the picture. No slice has a syntax for weights, so the decoder never calls
// these.

struct SvacWeight {
  uint32_t scale;  // 32 is 1
  int32_t shift;   // added after the scaling
};

// Parks the first prediction of a block, its rows packed.
void SVACDEC_get_tmpblock(const uint8_t* src, uint8_t* dst, ptrdiff_t src_stride, int width, int rows);

void SVACDEC_sig_weight_lpred_16x16(uint8_t* dst, ptrdiff_t stride, SvacWeight weight);
void SVACDEC_sig_weight_lpred_8x8(uint8_t* dst, ptrdiff_t stride, SvacWeight weight);
void SVACDEC_sig_weight_cpred_8x8(uint8_t* dst, ptrdiff_t stride, SvacWeight weight);
void SVACDEC_sig_weight_cpred_4x4(uint8_t* dst, ptrdiff_t stride, SvacWeight weight);

// The mean of the parked prediction and the one in dst, each weighted and clipped.
void SVACDEC_bi_weight_lpred_16x16(uint8_t* dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp,
                                   SvacWeight of_dst);
void SVACDEC_bi_weight_lpred_8x8(uint8_t* dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp,
                                 SvacWeight of_dst);
void SVACDEC_bi_weight_cpred_8x8(uint8_t* dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp,
                                 SvacWeight of_dst);
void SVACDEC_bi_weight_cpred_4x4(uint8_t* dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp,
                                 SvacWeight of_dst);
