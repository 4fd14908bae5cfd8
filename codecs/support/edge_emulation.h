#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

// Copies the block from (x, y) on, which may lie anywhere, out of a plane whose edges are thought repeated without end.
// plane is its sample (0, 0); strides count bytes, all else samples. Reads and writes exactly.
template <class Sample = uint8_t>
void emulate_edges(uint8_t* to, ptrdiff_t to_stride, const uint8_t* plane, ptrdiff_t plane_stride, int block_width,
                   int block_height, int x, int y, int plane_width, int plane_height) {
  if (plane_width <= 0 || plane_height <= 0 || block_width <= 0) return;
  // Further out, all blocks look the same; from here on at least one column lies inside.
  x = std::clamp(x, 1 - block_width, plane_width - 1);
  y = std::min(y, plane_height - 1);
  const int first = std::max(0, -x), end = std::min(block_width, plane_width - x);
  for (int row = 0; row < block_height; ++row, to += to_stride) {
    const uint8_t* line = plane + std::clamp(y + row, 0, plane_height - 1) * plane_stride;
    const Sample* from = reinterpret_cast<const Sample*>(line) + (x + first);
    Sample* samples = reinterpret_cast<Sample*>(to);
    std::fill_n(samples, first, from[0]);
    std::memcpy(samples + first, from, static_cast<size_t>(end - first) * sizeof(Sample));
    std::fill_n(samples + end, block_width - end, from[end - first - 1]);
  }
}
