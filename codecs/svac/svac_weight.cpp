/*
 * Applies a scale and a shift to predicted samples in place, for one prediction or the mean of
 * two. The exported functions fix the block size for weigh_one or weigh_two, which pass each
 * sample through weighted. For two predictions, SVACDEC_get_tmpblock must first copy one aside.
 */
#include "codecs/svac/svac_weight.h"

#include <algorithm>

#include "codecs/support/lanes.h"

namespace {

// Sample 100 with scale 40 and shift -5 gives 4016 >> 5 = 125, then 120. The sum is unsigned, so a
// negative shift works by wrapping, and the cast restores the sign before the clipping.
uint8_t weighted(uint8_t sample, SvacWeight weight) {
  return lanes::clip255(
      static_cast<int32_t>(((sample * weight.scale + 16) >> 5) + static_cast<uint32_t>(weight.shift)));
}

template <int BYTES, int ROWS>
void weigh_one(uint8_t* dst, ptrdiff_t stride, SvacWeight weight) {
  for (int y = 0; y < ROWS; ++y, dst += stride) {
    for (int x = 0; x < BYTES; ++x) dst[x] = weighted(dst[x], weight);
  }
}

template <int BYTES, int ROWS>
void weigh_two(uint8_t* __restrict dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp, SvacWeight of_dst) {
  // tmp moves on by BYTES, so it must have been packed with exactly that width. The mean rounds
  // up: 100 and 101 give 101.
  for (int y = 0; y < ROWS; ++y, dst += stride, tmp += BYTES) {
    for (int x = 0; x < BYTES; ++x)
      dst[x] = static_cast<uint8_t>((weighted(tmp[x], of_tmp) + weighted(dst[x], of_dst) + 1) >> 1);
  }
}

}  // namespace

void SVACDEC_get_tmpblock(const uint8_t* src, uint8_t* dst, ptrdiff_t src_stride, int width, int rows) {
  for (ptrdiff_t y = 0; y < rows; ++y) std::copy_n(src + y * src_stride, width, dst + y * width);
}

void SVACDEC_sig_weight_lpred_16x16(uint8_t* dst, ptrdiff_t stride, SvacWeight weight) {
  weigh_one<16, 16>(dst, stride, weight);
}

void SVACDEC_sig_weight_lpred_8x8(uint8_t* dst, ptrdiff_t stride, SvacWeight weight) {
  weigh_one<8, 8>(dst, stride, weight);
}

// Eight pairs of chroma samples make rows of 16 bytes, and both components get the same weight.
void SVACDEC_sig_weight_cpred_8x8(uint8_t* dst, ptrdiff_t stride, SvacWeight weight) {
  weigh_one<16, 8>(dst, stride, weight);
}

void SVACDEC_sig_weight_cpred_4x4(uint8_t* dst, ptrdiff_t stride, SvacWeight weight) {
  weigh_one<8, 4>(dst, stride, weight);
}

void SVACDEC_bi_weight_lpred_16x16(uint8_t* dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp,
                                   SvacWeight of_dst) {
  weigh_two<16, 16>(dst, stride, tmp, of_tmp, of_dst);
}

void SVACDEC_bi_weight_lpred_8x8(uint8_t* dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp,
                                 SvacWeight of_dst) {
  weigh_two<8, 8>(dst, stride, tmp, of_tmp, of_dst);
}

void SVACDEC_bi_weight_cpred_8x8(uint8_t* dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp,
                                 SvacWeight of_dst) {
  weigh_two<16, 8>(dst, stride, tmp, of_tmp, of_dst);
}

void SVACDEC_bi_weight_cpred_4x4(uint8_t* dst, ptrdiff_t stride, const uint8_t* tmp, SvacWeight of_tmp,
                                 SvacWeight of_dst) {
  weigh_two<8, 4>(dst, stride, tmp, of_tmp, of_dst);
}
