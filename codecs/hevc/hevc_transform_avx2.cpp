/*
 * Instantiates the vector residual kernels for 8 and 10 bits when SSE2 is available.
 */
#if defined(__SSE2__)
#include "codecs/hevc/hevc_transform_lanes.h"

template <int DEPTH>
void hevc_fill_transform_avx2(HEVCDEC_dsp_table& table) {
  fill_transform<DEPTH>(table);
}
template void hevc_fill_transform_avx2<8>(HEVCDEC_dsp_table&);
template void hevc_fill_transform_avx2<10>(HEVCDEC_dsp_table&);
#endif
