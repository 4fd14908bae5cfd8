/*
 * Builds the decoder's table of kernels in two passes: the portable forms first, then, if the
 * processor has SSE2, the lane forms over them. The order matters, because the lane fillers may
 * leave slots alone, such as the chroma plane mode, which then keep their portable kernel.
 */
#include "codecs/support/lanes.h"
#include "codecs/svac/svac_kernels.h"
#include "common/CpuFeatures.h"

namespace {

void SVACDEC_nv12toyv12_cr_c(const uint8_t* __restrict src, uint8_t* __restrict cb, uint8_t* __restrict cr, int pairs,
                             int rows, ptrdiff_t stride) {
  // Only src has a stride; the rows of cb and cr follow each other without gaps.
  for (int y = 0; y < rows; ++y, src += stride, cb += pairs, cr += pairs) {
    for (int x = 0; x < pairs; ++x) {
      cb[x] = src[2 * x];
      cr[x] = src[2 * x + 1];
    }
  }
}

}  // namespace

unsigned SVACDEC_get_cpu_id() {
  return CpuFeaturesAs({{kCpuMmx, kSvacMmx}, {kCpuSse, kSvacSse}, {kCpuSse2, kSvacSse2}});
}

SVACDEC_simd_funcs SVACDEC_init_simd_funcs() {
  SVACDEC_simd_funcs table = {};
  svac_fill_intra(table);
  svac_fill_mc(table);
  svac_fill_transforms(table);
  svac_fill_edge_filters(table);
  table.nv12toyv12_cr = SVACDEC_nv12toyv12_cr_c;
#if ZELVO_LANES
  if (SVACDEC_get_cpu_id() & kSvacSse2) {
    svac_fill_intra_lanes(table);
    svac_fill_mc_lanes(table);
    svac_fill_transform_lanes(table);
    svac_fill_edge_filter_lanes(table);
  }
#endif
  return table;
}
