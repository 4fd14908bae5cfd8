/*
 * Turns the levels of the six blocks of an intra macroblock into coefficients, in place and
 * limited to -2048 to 2047. dequantise handles the DC values, and the kernel passed to it scales
 * the rest by the H.263 or the matrix rule. Only the H.263 rule has an SSE2 kernel.
 */
#include <algorithm>
#include <cstring>

#include "codecs/mpeg4/mpeg4_kernels.h"
#include "codecs/support/lanes.h"
#include "common/CpuFeatures.h"

namespace {

int16_t saturated(int value) {
  return static_cast<int16_t>(std::clamp(value, -2048, 2047));
}

// scale_block treats all 64 levels of a block as AC.
template <class ScaleBlock>
void dequantise(int16_t* block, const uint32_t dc_scaler[2], ScaleBlock scale_block) {
  for (int i = 0; i < 6; ++i, block += 64) {
    // Taken before scale_block overwrites it. Blocks 0 to 3 use the first scaler, 4 and 5 the
    // second.
    const int16_t dc = saturated(block[0] * static_cast<int>(dc_scaler[i / 4]));
    scale_block(block);
    block[0] = dc;
  }
}

void MP4DEC_dequant_h263_intra_MB_c(int16_t* blocks, uint32_t quant, const uint32_t dc_scaler[2], const uint16_t*) {
  // The offset is quant made odd downwards: 5 for both 5 and 6. With quant 6, level 3 becomes 3 *
  // 12 + 5 = 41 and level -3 becomes -41, while zero stays zero.
  const int step = 2 * static_cast<int>(quant), offset = (static_cast<int>(quant) - 1) | 1;
  dequantise(blocks, dc_scaler, [&](int16_t* block) {
    for (int i = 0; i < 64; ++i) {
      if (block[i] != 0) block[i] = saturated(block[i] * step + (block[i] < 0 ? -offset : offset));
    }
  });
}

// There is no mismatch control in intra blocks.
void MP4DEC_dequant_mpeg_intra_MB_c(int16_t* blocks, uint32_t quant, const uint32_t dc_scaler[2],
                                    const uint16_t* matrix) {
  dequantise(blocks, dc_scaler, [&](int16_t* block) {
    constexpr int16_t kEmptyRow[8] = {};
    for (int row = 0; row < 64; row += 8) {
      if (std::memcmp(block + row, kEmptyRow, sizeof kEmptyRow) == 0) continue;
      // The division rounds towards zero: level -3 with quant 5 and weight 17 gives -255 / 8 =
      // -31.
      for (int i = row; i < row + 8; ++i) block[i] = saturated(block[i] * static_cast<int>(quant) * matrix[i] / 8);
    }
  });
}

#if ZELVO_LANES
void MP4DEC_dequant_h263_intra_MB_sse2(int16_t* blocks, uint32_t quant, const uint32_t dc_scaler[2], const uint16_t*) {
  const auto all = [](int value) { return _mm_set1_epi16(static_cast<int16_t>(value)); };
  // Must not be 0, as the limit below divides by it.
  const int q = static_cast<int>(quant);
  // The smallest level that saturates: products stay within 16 bits up to it.
  const int limit = 1024 / q + 1;
  // With quant 5 the limit is 205, and 205 * 10 + 5 = 2055 is still cut to 2047, so limiting the
  // level first doesn't change the result.
  const __m128i step = all(2 * q), offset = all((q - 1) | 1), low = all(-limit), high = all(limit), zero = all(0);
  dequantise(blocks, dc_scaler, [&](int16_t* block) {
    for (int i = 0; i < 64; i += 8) {
      const __m128i level = _mm_min_epi16(_mm_max_epi16(lanes::load<16>(block + i), low), high);
      __m128i value = _mm_mullo_epi16(level, step);
      // The masks add the offset to positive levels and subtract it from negative ones; zero
      // matches neither.
      value = _mm_add_epi16(value, _mm_and_si128(_mm_cmpgt_epi16(level, zero), offset));
      value = _mm_sub_epi16(value, _mm_and_si128(_mm_cmplt_epi16(level, zero), offset));
      lanes::store<16>(block + i, _mm_min_epi16(_mm_max_epi16(value, all(-2048)), all(2047)));
    }
  });
}
#endif

}  // namespace

void mpeg4_fill_dequant(MP4DEC_KERNELS& table, [[maybe_unused]] unsigned features) {
  table.dequant_h263_intra_MB = MP4DEC_dequant_h263_intra_MB_c;
  table.dequant_mpeg_intra_MB = MP4DEC_dequant_mpeg_intra_MB_c;
#if ZELVO_LANES
  if (features & kCpuSse2) table.dequant_h263_intra_MB = MP4DEC_dequant_h263_intra_MB_sse2;
#endif
}
