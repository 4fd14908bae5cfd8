/*
 * Instantiates the table filler for 8-bit and 10-bit samples, given at least SSE2.
 */
#if defined(__SSE2__)
#include "codecs/hevc/hevc_mc_lanes.h"

template <int DEPTH>
void hevc_fill_mc_avx2(HEVCDEC_dsp_table& table) {
  fill_mc<DEPTH>(table);
}
template void hevc_fill_mc_avx2<8>(HEVCDEC_dsp_table&);
template void hevc_fill_mc_avx2<10>(HEVCDEC_dsp_table&);
#endif
