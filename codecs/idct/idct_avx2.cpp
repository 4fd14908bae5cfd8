/*
 * Writes blocks two at a time, 128 coefficients a step, through write_two_blocks; a last odd one
 * goes through write_block, so five blocks take two pairs and one single.
 */
#include "codecs/idct/idct_lanes.h"

#if defined(__AVX2__)
namespace idct {
namespace {

template <Output OUTPUT>
void write_in_pairs(int16_t* blocks, uint8_t* const* targets, const uint32_t* strides, int count) {
  for (; count >= 2; count -= 2, blocks += 128, targets += 2, strides += 2) {
    write_two_blocks<OUTPUT>(blocks, kMpegRounders, targets[0], strides[0], targets[1], strides[1]);
  }
  if (count == 1) write_block<OUTPUT>(blocks, kMpegRounders, targets[0], strides[0]);
}

}  // namespace

BlockKernels avx2_kernels() {
  return {write_in_pairs<Output::kStore>, write_in_pairs<Output::kStoreAboveGrey>, write_in_pairs<Output::kAdd>};
}

}  // namespace idct
#endif
