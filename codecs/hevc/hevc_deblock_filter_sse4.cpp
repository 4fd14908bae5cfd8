/*
 * Where __SSE2__ is defined, instantiates the vector deblocking functions for bit depths 8 and 10.
 */
#if defined(__SSE2__)
#include "codecs/hevc/hevc_deblock_filter_lanes.h"

template <int DEPTH>
void hevc_fill_deblock_sse4(HEVCDEC_dsp_table& table) {
  fill_deblock<DEPTH>(table);
}
template void hevc_fill_deblock_sse4<8>(HEVCDEC_dsp_table&);
template void hevc_fill_deblock_sse4<10>(HEVCDEC_dsp_table&);
#endif
