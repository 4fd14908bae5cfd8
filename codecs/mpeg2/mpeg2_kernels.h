#pragma once

#include <cstdint>

#include "codecs/idct/idct.h"

// Predicts height rows, an even number; the flags ask for half a sample further right and further down.
using Mpeg2Predict = void(const uint8_t* source, uint8_t* target, int stride, int height, int half_x, int half_y);

struct MP2DEC_simd_funcs {
  Mpeg2Predict* mc_copy_w16;
  Mpeg2Predict* mc_copy_w8;
  Mpeg2Predict* mc_add_w16;  // averages with what is there
  Mpeg2Predict* mc_add_w8;
  idct::BlockKernel* intra_idct;
  idct::BlockKernel* inter_idct;
};

// The kernels for this processor.
MP2DEC_simd_funcs MP2DEC_x86_function_init();
