/*
 * Turns blocks of 64 coefficients into samples in plain loops and picks the kernels for the
 * processor. put transforms a block in place, averages neighbouring samples where the plane is
 * halved, stores the clipped result and clears the block. It is instantiated over two transforms,
 * Portable and Packed, whose put and pair forms fill one table each. JPGDEC_kernels starts from
 * the portable table and lets the vector fills replace its entries.
 */
#include <algorithm>

#include "codecs/jpeg_decoder/jpeg_kernels.h"
#include "codecs/support/lanes.h"
#include "common/CpuFeatures.h"

namespace {

// Unsigned, because the sums wrap.
constexpr uint32_t W1 = 22725, W2 = 21407, W3 = 19266, W4 = 16383, W5 = 12873, W6 = 8867, W7 = 4520;

template <int STEP, int SHIFT>
void transform_line(int16_t* line, uint32_t rounder) {
  uint32_t x[8];
  for (int i = 0; i < 8; ++i) x[i] = static_cast<uint32_t>(line[i * STEP]);
  const uint32_t dc = W4 * x[0] + rounder;
  const uint32_t even[4] = {dc + W2 * x[2] + W4 * x[4] + W6 * x[6], dc + W6 * x[2] - W4 * x[4] - W2 * x[6],
                            dc - W6 * x[2] - W4 * x[4] + W2 * x[6], dc - W2 * x[2] + W4 * x[4] - W6 * x[6]};
  const uint32_t odd[4] = {W1 * x[1] + W3 * x[3] + W5 * x[5] + W7 * x[7], W3 * x[1] - W7 * x[3] - W1 * x[5] - W5 * x[7],
                           W5 * x[1] - W1 * x[3] + W7 * x[5] + W3 * x[7],
                           W7 * x[1] - W5 * x[3] + W3 * x[5] - W1 * x[7]};
  for (int i = 0; i < 4; ++i) {
    // Back to signed before the shift, so that negative sums keep their sign.
    line[i * STEP] = static_cast<int16_t>(static_cast<int32_t>(even[i] + odd[i]) >> SHIFT);
    line[(7 - i) * STEP] = static_cast<int16_t>(static_cast<int32_t>(even[i] - odd[i]) >> SHIFT);
  }
}

void JPGDEC_idct8x8_row(int16_t* row) {
  // Not just a shortcut: the sums would come out 1 lower at times.
  if (std::all_of(row + 1, row + 8, [](int16_t value) { return value == 0; })) {
    // A row of 2000 and zeros would otherwise give (16383 * 2000 + 1024) >> 11 = 15999 and not
    // 16000.
    std::fill_n(row, 8, static_cast<int16_t>(row[0] * 8));
  } else {
    transform_line<1, 11>(row, 1024);
  }
}

struct Portable {
  static constexpr bool kAveragesFirst = false;
  static void transform(int16_t* block) {
    for (int y = 0; y < 8; ++y) JPGDEC_idct8x8_row(block + 8 * y);
    // Rows scale by 8 and columns by 1/64: a lone DC of 80 becomes 640 and then 10 in every
    // sample.
    for (int x = 0; x < 8; ++x) transform_line<8, 20>(block + x, W4 * 32);
  }
};

struct Packed {
  static constexpr bool kAveragesFirst = true;  // where rows are joined, and clips afterwards
  static void transform(int16_t* block) { idct::packed_transform(block, IdctRounders); }
};

template <class Set, int H_SHIFT, int V_SHIFT>
void put(uint8_t* dst, uint32_t stride, int16_t* coef, uint32_t column_parity, uint32_t row_parity) {
  Set::transform(coef);
  // Where Packed joins rows, the sums keep their overshoot: 300 and 200 average to 250, but to 228
  // when clipped first.
  if (!(Set::kAveragesFirst && V_SHIFT)) {
    for (int i = 0; i < 64; ++i) coef[i] = lanes::clip255(coef[i]);
  }
  // An odd column or row starts 4 samples further on, but just in a halved direction.
  dst += 4 * (H_SHIFT * column_parity + V_SHIFT * row_parity * size_t{stride});
  for (int y = 0; y < 8; y += 1 << V_SHIFT, dst += stride) {
    for (int x = 0; x < 8; x += 1 << H_SHIFT) {
      int sum = 1 << (H_SHIFT + V_SHIFT) >> 1;
      for (int j = 0; j <= V_SHIFT; ++j) {
        for (int i = 0; i <= H_SHIFT; ++i) sum += coef[8 * (y + j) + x + i];
      }
      dst[x >> H_SHIFT] = lanes::clip255(sum >> (H_SHIFT + V_SHIFT));
    }
  }
  std::fill_n(coef, 64, int16_t{0});
}

template <class Set>
void pair(uint8_t* first, uint32_t first_stride, uint8_t* second, uint32_t second_stride, int16_t* coef) {
  put<Set, 0, 0>(first, first_stride, coef, 0, 0);
  put<Set, 0, 0>(second, second_stride, coef + 64, 0, 0);
}

template <class Set>
constexpr JpegDecoderKernels kKernels = {{put<Set, 0, 0>, put<Set, 1, 0>, put<Set, 0, 1>, put<Set, 1, 1>}, pair<Set>};

}  // namespace

unsigned JPEG_cpu_id() {
  return CpuFeaturesAs({{kCpuSse2, kJpegDecoderSse2}, {kCpuAvx2, kJpegDecoderAvx2}});
}

JpegDecoderKernels JPGDEC_kernels([[maybe_unused]] unsigned features) {
  JpegDecoderKernels kernels = kKernels<Portable>;
#if ZELVO_LANES
  if (features & kJpegDecoderSse2) {
    JPGDEC_fill_sse2(kernels);
    // AVX2 brings only the pair kernel, so it counts only on top of SSE2.
    if (features & kJpegDecoderAvx2) JPGDEC_fill_avx2(kernels);
  }
#endif
  return kernels;
}

JpegDecoderKernels JPGDEC_plain_packed_kernels() {
  return kKernels<Packed>;
}
