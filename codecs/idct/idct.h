#pragma once

#include <array>
#include <cstdint>

// The 8x8 inverse DCTs of MPEG-2, MPEG-4 and JPEG. A block is 64 coefficients in raster order, transformed in place;
// any 16-bit value is safe. The two transforms differ by 1 in a few samples, so a decoder keeps to one of them.
namespace idct {

// 32-bit butterflies. Results lie in -256 to 255.
void idct_int32(int16_t* block);

// What the packed transform adds to the sums of each row before it scales them down.
using Rounders = std::array<int32_t, 8>;
inline constexpr Rounders kMpegRounders = {65536, 3597, 2260, 1203, 0, 120, 512, 512};

// Rows by multiply-adds, columns in saturating 16-bit arithmetic. This plain form is the reference of the vector
// forms in idct_lanes.h. Results lie in -512 to 511.
void packed_transform(int16_t* block, const Rounders& rounders);

enum class Output { kStore, kStoreAboveGrey, kAdd };

// Transforms count blocks that follow each other, writes each to its own 8x8 samples, clipped, and leaves it cleared.
using BlockKernel = void(int16_t* blocks, uint8_t* const* targets, const uint32_t* strides, int count);

struct BlockKernels {
  BlockKernel* store;
  BlockKernel* store_above_grey;  // 128 higher
  BlockKernel* add;               // to the samples that are there
};

// For a mask of CpuFeature: the packed transform with kMpegRounders where there is SSE2, else the integer transform.
BlockKernels block_kernels(unsigned features);
// The packed transform in plain loops: what the vector forms are checked against.
BlockKernels plain_packed_kernels();

}  // namespace idct
