#include "codecs/avc/avc_edge_filters_lanes.h"

// The same filters, whose instructions leave their operands whole for processors with AVX2.
#if ZELVO_LANES
void avc_fill_deblock_avx2(AvcKernels& table) {
  table.deblock_one_mb = avc::deblock_one_mb<WideFilters>;
}
#endif
