#pragma once

#include "codecs/avc/avc_kernels.h"

// Put the AVX2 forms into a family's table.
void avc_fill_luma_mc_avx2(AvcKernels& table);
void avc_fill_chroma_mc_avx2(AvcKernels& table);
