/*
 * Picks the block kernels for a set of CPU features and supplies those that work on one block at a
 * time. The plain ones take their transform as a template argument and combine, clip and clear in
 * loops; the lane ones leave all of that to write_block. In both, the output mode is a template
 * argument too, so it costs no test at run time.
 */
#include <algorithm>

#include "codecs/idct/idct_lanes.h"
#include "common/CpuFeatures.h"

namespace idct {
namespace {

template <void TRANSFORM(int16_t*), Output OUTPUT>
void write_plain(int16_t* blocks, uint8_t* const* targets, const uint32_t* strides, int count) {
  for (int i = 0; i < count; ++i, blocks += 64) {
    TRANSFORM(blocks);
    for (size_t y = 0; y < 8; ++y) {
      uint8_t* line = targets[i] + y * strides[i];
      for (size_t x = 0; x < 8; ++x) {
        const int base = OUTPUT == Output::kAdd ? line[x] : OUTPUT == Output::kStoreAboveGrey ? 128 : 0;
        line[x] = lanes::clip255(base + blocks[8 * y + x]);
      }
    }
    std::fill_n(blocks, 64, int16_t{0});
  }
}

template <void TRANSFORM(int16_t*)>
constexpr BlockKernels kPlain = {write_plain<TRANSFORM, Output::kStore>,
                                 write_plain<TRANSFORM, Output::kStoreAboveGrey>, write_plain<TRANSFORM, Output::kAdd>};

// Binds the rounders, since write_plain wants a transform whose only argument is the block.
void mpeg_packed_transform(int16_t* block) {
  packed_transform(block, kMpegRounders);
}

#if ZELVO_LANES
template <Output OUTPUT>
void write_lanes(int16_t* blocks, uint8_t* const* targets, const uint32_t* strides, int count) {
  for (int i = 0; i < count; ++i) write_block<OUTPUT>(blocks + 64 * i, kMpegRounders, targets[i], strides[i]);
}
#endif

}  // namespace

BlockKernels block_kernels([[maybe_unused]] unsigned features) {
#if ZELVO_LANES
  // Has to come before the SSE2 test: a CPU with AVX2 has SSE2 as well and would get the one-block
  // kernels.
  if (features & kCpuAvx2) return avx2_kernels();
  if (features & kCpuSse2) {
    return {write_lanes<Output::kStore>, write_lanes<Output::kStoreAboveGrey>, write_lanes<Output::kAdd>};
  }
#endif
  return kPlain<idct_int32>;
}

BlockKernels plain_packed_kernels() {
  return kPlain<mpeg_packed_transform>;
}

}  // namespace idct
