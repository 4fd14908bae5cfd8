/*
 * Plain C++ inverse transforms for luma and chroma, and the step that adds two planes of chroma
 * residuals to interleaved samples. transform does the arithmetic for both block sizes and hands
 * each residual to a callback, which adds or stores it. The functions are reached through the
 * table that svac_fill_transforms fills, and each leaves its input buffer zeroed for the next
 * block.
 */
#include "codecs/svac/svac_transform.h"

#include <algorithm>

#include "codecs/support/lanes.h"
#include "codecs/svac/svac_kernels.h"

namespace {

// Calls use(x, y, residual) for each sample of the block.
template <int N, class Use>
void transform(int32_t* coefficients, Use use) {
  // Both passes of an 8x8 block shift by 3. The limit keeps a rounded residual within -256 to 256:
  // 65535 + 128 shifted by 8 is 256.
  constexpr int kPassShift = N == 8 ? 3 : 0, kShift = N == 8 ? 8 : 10, kLimit = (256 << kShift) - 1;
  const auto pass = [&](int32_t* first, int step) {
    uint32_t line[N];
    for (int i = 0; i < N; ++i) line[i] = static_cast<uint32_t>(first[i * step]);
    if constexpr (N == 8) {
      svac_inverse8(line);
    } else {
      svac_inverse4(line);
    }
    for (int i = 0; i < N; ++i) first[i * step] = static_cast<int32_t>(line[i]) >> kPassShift;
  };
  for (int y = 0; y < N; ++y) pass(coefficients + N * y, 1);
  for (int x = 0; x < N; ++x) pass(coefficients + x, N);
  for (int y = 0; y < N; ++y) {
    for (int x = 0; x < N; ++x) {
      use(x, y, (std::clamp(coefficients[N * y + x], -kLimit, kLimit) + (1 << kShift >> 1)) >> kShift);
    }
  }
  // Clears 64 even after a 4x4 block, so the buffer must always hold that many.
  std::fill_n(coefficients, 64, 0);
}

template <int N>
void add_luma(uint8_t* dst, int32_t* coefficients, ptrdiff_t stride) {
  transform<N>(coefficients, [&](int x, int y, int residual) {
    dst[y * stride + x] = lanes::clip255(dst[y * stride + x] + residual);
  });
}

void SVACDEC_idct8x8_cr_c(int16_t* out, int32_t* coefficients, ptrdiff_t stride) {
  transform<8>(coefficients, [&](int x, int y, int residual) { out[y * stride + x] = static_cast<int16_t>(residual); });
}

void SVACDEC_rec_cr_nv12_c(int16_t* residual, const uint8_t* pred, uint8_t* dst, ptrdiff_t dst_stride,
                           ptrdiff_t pred_stride) {
  for (int y = 0; y < 8; ++y) {
    for (int i = 0; i < 16; ++i) {
      // Cb residuals fill the first 64 places and Cr the next: byte 5 of a row takes place 64 + 8
      // * y + 2.
      dst[y * dst_stride + i] = lanes::clip255(pred[y * pred_stride + i] + residual[64 * (i & 1) + 8 * y + i / 2]);
    }
  }
  std::fill_n(residual, 128, int16_t{0});
}

}  // namespace

void svac_fill_transforms(SVACDEC_simd_funcs& table) {
  table.idct8x8_add_lum = add_luma<8>;
  table.idct4x4_add_lum = add_luma<4>;
  table.idct8x8_cr = SVACDEC_idct8x8_cr_c;
  table.rec_cr_nv12 = SVACDEC_rec_cr_nv12_c;
}
