/*
 * Replaces the portable deblocking according to processor features, AVX2 last so that it wins over
 * SSE2.
 */
#include "codecs/avc/avc_edge_filters_lanes.h"

#if ZELVO_LANES
void avc_fill_deblock_lanes(AvcKernels& table, unsigned features) {
  if (features & kAvcSse2) table.deblock_one_mb = avc::deblock_one_mb<WideFilters>;
  if (features & kAvcAvx2) avc_fill_deblock_avx2(table);
}
#else
void avc_fill_deblock_lanes(AvcKernels&, unsigned) {}
#endif
