/*
 * Chooses prediction and block transform kernels for the processor at run time and returns them as
 * a table. The local templates adapt the shared half-sample code to the table's signature, with
 * one stride for source and target.
 */
#include "codecs/mpeg2/mpeg2_kernels.h"

#include "codecs/mpeg2/mpeg2.h"
#include "codecs/support/half_sample.h"
#include "common/CpuFeatures.h"

namespace {

using half_sample::Blend;

template <int WIDTH, Blend BLEND>
void predict_plain(const uint8_t* source, uint8_t* target, int stride, int height, int half_x, int half_y) {
  half_sample::predict_plain<WIDTH, BLEND>(target, stride, source, stride, height, half_x, half_y);
}

#if ZELVO_LANES
template <int WIDTH, Blend BLEND>
void predict_lanes(const uint8_t* source, uint8_t* target, int stride, int height, int half_x, int half_y) {
  // Most blocks are square, and a constant height unrolls.
  if (height == WIDTH) {
    half_sample::predict_lanes<WIDTH, BLEND>(target, stride, source, stride, WIDTH, half_x, half_y);
  } else {
    half_sample::predict_lanes<WIDTH, BLEND>(target, stride, source, stride, height, half_x, half_y);
  }
}
#endif

}  // namespace

uint32_t MP2DEC_GetCPUID() {
  // A processor with all three features gives 1 + 2 + 4 = 7.
  return CpuFeaturesAs({{kCpuMmx, 1}, {kCpuSse, 2}, {kCpuSse2, 4}});
}

MP2DEC_simd_funcs MP2DEC_x86_function_init() {
  const idct::BlockKernels blocks = idct::block_kernels(CpuFeatures());
#if ZELVO_LANES
  // Having lanes in the build isn't enough: a processor without SSE2 still gets the plain kernels.
  // Both lists must follow the member order of MP2DEC_simd_funcs.
  if (CpuFeatures() & kCpuSse2) {
    return {predict_lanes<16, Blend::kPut>,    predict_lanes<8, Blend::kPut>, predict_lanes<16, Blend::kAverage>,
            predict_lanes<8, Blend::kAverage>, blocks.store_above_grey,       blocks.add};
  }
#endif
  return {predict_plain<16, Blend::kPut>,    predict_plain<8, Blend::kPut>, predict_plain<16, Blend::kAverage>,
          predict_plain<8, Blend::kAverage>, blocks.store_above_grey,       blocks.add};
}
