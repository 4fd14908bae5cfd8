/*
 * Builds the table of sample kernels for a set of processor features and reports the processor to
 * callers. Kernels shared with the standard decoder are copied from its table, then the private
 * ones are filled in, from the general forms to the most specialised.
 */
#include <algorithm>

#include "codecs/h264_private/h264_kernels.h"
#include "codecs/support/lanes.h"
#include "common/CpuFeatures.h"

// The same feature mask goes to avc_fill_kernels and to the tests below, so the bits must agree.
static_assert(+kH264Mmx == kAvcMmx && +kH264Sse == kAvcSse && +kH264Sse2 == kAvcSse2 && +kH264Avx2 == kAvcAvx2);

unsigned H264_GetCPUID(H264ProcessorRecord* record) {
  constexpr unsigned kKnown = kH264Mmx | kH264Sse | kH264Sse2;
  const unsigned features = H264_cpu_id() & kKnown;
  if (record) {
    // A signature of 0x652 gives family 6, model 5, stepping 2.
    const uint32_t signature = CpuidLeaf(1, 0)[0];
    record->family = signature >> 8 & 15;
    record->model = signature >> 4 & 15;
    record->stepping = signature & 15;
    record->features = record->usable_features = features;
    record->known_features = kKnown;
  }
  return features;
}

H264DEC_simd_funcs H264_select_kernels(unsigned features) {
  AvcKernels avc = {};
  avc_fill_kernels(avc, features);

  H264DEC_simd_funcs table = {};
  table.H264_luma_idct = avc.luma4x4_dequant_idct4x4;
  table.H264_luma_idct_inter8x8 = avc.luma8x8_dequant_idct4x4;
  table.H264_luma_idct8x8 = avc.luma8x8_dequant_idct8x8;
  table.H264_luma_idct16x16 = avc.luma16x16_dequant_idct4x4;
  table.H264_chroma_idct = avc.cr8x8_dequant_idct4x4;
  table.H264_luma_prediction_6tap = {avc.luma_mc_put[kAvc16x16], avc.luma_mc_avg[kAvc16x16]};
  table.H264_chroma_prediction = {avc.chroma_mc_put[kAvc16x16], avc.chroma_mc_avg[kAvc16x16]};
  std::ranges::copy(avc.intra_luma_pred4x4, table.intra4x4);
  std::ranges::copy(avc.intra_luma_pred16x16, table.intra16x16);
  std::ranges::copy(avc.intra_chroma_pred8x8, table.intra_chroma);
  table.split_chroma = avc.nv12toyv12_cr;

  H264_fill_interpolation(table);
  H264_fill_edge_filters(table);
  H264_fill_noise_reducer(table, features);
#if ZELVO_LANES
  // These come after the general fills, and AVX2 last, so that the forms they have replace the
  // earlier ones.
  if (features & kH264Sse2) H264_fill_sse2(table);
  if (features & kH264Avx2) H264_fill_avx2(table);
#endif
  return table;
}
