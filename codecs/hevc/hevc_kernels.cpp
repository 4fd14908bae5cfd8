/*
 * Fills the tables of function pointers for one bit depth and one set of processor features.
 * Portable forms go in first, then SSE4 forms, then AVX2 forms, each written over what is there,
 * so the last writer of a slot wins and a slot that a vector family leaves out keeps its earlier
 * form. Vector forms are installed at exactly 8 and 10 bits; 9 bits stays portable, as does a
 * build without ZELVO_LANES.
 */
#include "codecs/hevc/hevc_kernels_forms.h"
#include "codecs/support/edge_emulation.h"
#include "codecs/support/lanes.h"

namespace {

template <int DEPTH>
void fill_portable(HEVCDEC_dsp_table& table) {
  hevc_fill_transform<DEPTH>(table);
  hevc_fill_mc<DEPTH>(table);
  hevc_fill_deblock<DEPTH>(table);
  hevc_fill_sao<DEPTH>(table);
}

#if ZELVO_LANES
// Both bits must be set; a single test against their OR would accept either one alone.
bool has_sse4(HEVCDEC_cpu_feature_mask mask) {
  return (mask & kHevcSse41) && (mask & kHevcSse42);
}

template <int DEPTH>
void fill_vector(HEVCDEC_dsp_table& table, HEVCDEC_cpu_feature_mask mask) {
  if (has_sse4(mask)) {
    hevc_fill_transform_sse4<DEPTH>(table);
    hevc_fill_mc_sse4<DEPTH>(table);
    hevc_fill_deblock_sse4<DEPTH>(table);
    hevc_fill_sao_sse4<DEPTH>(table);
  }
  // Must come after the SSE4 block, which would otherwise overwrite these faster forms.
  if (mask & kHevcAvx2) {
    hevc_fill_transform_avx2<DEPTH>(table);
    hevc_fill_mc_avx2<DEPTH>(table);
    hevc_fill_deblock_avx2<DEPTH>(table);
    hevc_fill_sao_avx2<DEPTH>(table);
  }
}
#endif

template <class Fill>
Fill* by_depth(int bit_depth, Fill* for_8, Fill* for_9, Fill* for_10) {
  return bit_depth == 9 ? for_9 : bit_depth == 10 ? for_10 : for_8;
}

}  // namespace

void HEVCDEC_pred_init(HEVCDEC_pred_table* table, int bit_depth, HEVCDEC_cpu_feature_mask mask) {
  by_depth(bit_depth, hevc_fill_intra<8>, hevc_fill_intra<9>, hevc_fill_intra<10>)(*table);
  hevcpred_init_x86(table, bit_depth, mask);
}

// Takes no mask and installs portable forms only. hevcdsp_init_x86 has to run after it, since a
// later call of this function would put the portable forms back.
void HEVCDEC_dsp_init(HEVCDEC_dsp_table* table, int bit_depth) {
  by_depth(bit_depth, fill_portable<8>, fill_portable<9>, fill_portable<10>)(*table);
}

void HEVCDEC_videodsp_init(HEVCDEC_videodsp_table* table, int bit_depth) {
  // Only the sample size matters here, so 9 and 10 bits share a form.
  table->emulated_edge_mc = bit_depth > 8 ? emulate_edges<uint16_t> : emulate_edges<uint8_t>;
}

#if ZELVO_LANES
void hevcpred_init_x86(HEVCDEC_pred_table* table, int bit_depth, HEVCDEC_cpu_feature_mask mask) {
  if (bit_depth == 8 && has_sse4(mask)) hevc_fill_intra_sse4<8>(*table);
  if (bit_depth == 10 && has_sse4(mask)) hevc_fill_intra_sse4<10>(*table);
}

void hevcdsp_init_x86(HEVCDEC_dsp_table* table, int bit_depth, HEVCDEC_cpu_feature_mask mask) {
  if (bit_depth == 8) fill_vector<8>(*table, mask);
  if (bit_depth == 10) fill_vector<10>(*table, mask);
}
#else
void hevcpred_init_x86(HEVCDEC_pred_table*, int, HEVCDEC_cpu_feature_mask) {}
void hevcdsp_init_x86(HEVCDEC_dsp_table*, int, HEVCDEC_cpu_feature_mask) {}
#endif

HevcKernels hevc_kernels_for(int bit_depth, HEVCDEC_cpu_feature_mask mask) {
  HevcKernels kernels;
  HEVCDEC_pred_init(&kernels.pred, bit_depth, mask);
  HEVCDEC_dsp_init(&kernels.dsp, bit_depth);
  hevcdsp_init_x86(&kernels.dsp, bit_depth, mask);
  HEVCDEC_videodsp_init(&kernels.videodsp, bit_depth);
  return kernels;
}
