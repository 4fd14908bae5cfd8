/*
 * Assembles the table of sample and coefficient functions that suits the processor. The
 * half-sample predictors are instantiated here from shared templates, once plain and once with
 * SIMD lanes; the other families enter their own functions through the fill calls.
 */
#include "codecs/mpeg4/mpeg4_kernels.h"
#include "codecs/support/half_sample.h"
#include "common/CpuFeatures.h"

namespace {

using half_sample::Blend;

template <int WIDTH, int HEIGHT, Blend BLEND, bool LANES, int ROUNDING>
[[gnu::always_inline]] inline void predict(uint8_t* dst, const uint8_t* src, ptrdiff_t stride, int dx, int dy) {
#if ZELVO_LANES
  if constexpr (LANES) {
    return half_sample::predict_lanes<WIDTH, BLEND, ROUNDING>(dst, stride, src, stride, HEIGHT, dx & 1, dy & 1);
  }
#endif
  half_sample::predict_plain<WIDTH, BLEND, ROUNDING>(dst, stride, src, stride, HEIGHT, dx & 1, dy & 1);
}

// Only B-VOPs average, and they have no rounding control.
template <int WIDTH, int HEIGHT, Blend BLEND, bool LANES>
void interpolate_switch(uint8_t* dst, const uint8_t* src, ptrdiff_t stride, int dx, int dy, int rounding) {
  // Turns the run-time rounding into a template argument, so that the sample loops have it as a
  // constant. For averaging it is ignored.
  if constexpr (BLEND == Blend::kPut) {
    if (rounding) return predict<WIDTH, HEIGHT, BLEND, LANES, 1>(dst, src, stride, dx, dy);
  }
  predict<WIDTH, HEIGHT, BLEND, LANES, 0>(dst, src, stride, dx, dy);
}

// The entries follow the member order of MP4DEC_PREDICTORS. The empty braces leave the
// quarter-sample functions null.
template <Blend BLEND, bool LANES>
constexpr MP4DEC_PREDICTORS kHalfSamples = {
    interpolate_switch<16, 16, BLEND, LANES>,
    interpolate_switch<8, 8, BLEND, LANES>,
    interpolate_switch<16, 8, BLEND, LANES>,
    interpolate_switch<8, 4, BLEND, LANES>,
    {},
};

}  // namespace

uint32_t MP4DEC_GetCPUID() {
  return CpuFeaturesAs({{kCpuMmx, 1}, {kCpuSse, 2}, {kCpuSse2, 4}});
}

MP4DEC_KERNELS MP4DEC_x86_simd_switch() {
  const unsigned features = CpuFeatures();
  MP4DEC_KERNELS table = {};
  const idct::BlockKernels transforms = idct::block_kernels(features);
  table.idct_intra = transforms.store;
  table.idct_inter = transforms.add;
  // Both assignments replace whole groups, including QP_Funcs, so they must come before
  // mpeg4_fill_quarterpel, whose entries they would otherwise erase.
  table.put = features & kCpuSse2 ? kHalfSamples<Blend::kPut, true> : kHalfSamples<Blend::kPut, false>;
  table.add = features & kCpuSse2 ? kHalfSamples<Blend::kAverage, true> : kHalfSamples<Blend::kAverage, false>;
  mpeg4_fill_dequant(table, features);
  mpeg4_fill_quarterpel(table, features);
  mpeg4_fill_deblock(table, features);
  mpeg4_fill_deinterlace(table, features);
  return table;
}
