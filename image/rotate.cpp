/*
 * Rotates the three planes of a picture one after another, each packed without padding. A quarter
 * turn swaps the sides, so destination lines are as long as the source is high. Source and
 * destination must not overlap, since samples are written while others are still to be read.
 */
#include "image/rotate.h"

#include <algorithm>
#include <cstddef>

namespace {

// In tiles that stay in the cache, since one side always runs across lines.
void TurnQuarter(uint8_t* destination, const uint8_t* source, int width, int height, bool left) {
  constexpr int kTile = 32;
  for (int top = 0; top < height; top += kTile) {
    const int bottom = std::min(top + kTile, height);
    for (int start = 0; start < width; start += kTile) {
      const int end = std::min(start + kTile, width);
      for (int x = start; x < end; ++x) {
        // A source column becomes a destination line. Turning left, the last column becomes the
        // first line, read from the top; turning right, the first column does, read from the
        // bottom.
        const int row = left ? width - 1 - x : x;
        uint8_t* out = destination + static_cast<ptrdiff_t>(row) * height;
        const uint8_t* column = source + x;
        for (int y = top; y < bottom; ++y) out[left ? y : height - 1 - y] = column[static_cast<ptrdiff_t>(y) * width];
      }
    }
  }
}

}  // namespace

void VEK_RotateImage(uint8_t* destination, const uint8_t* source, int width, int height, uint32_t mode) {
  if (width <= 0 || height <= 0) return;
  if (mode > 2) {
    std::copy_n(source, size_t{3} * static_cast<uint32_t>(width) * static_cast<uint32_t>(height) / 2, destination);
    return;
  }
  for (int plane = 0; plane < 3; ++plane) {
    const int w = plane ? width / 2 : width;
    const int h = plane ? height / 2 : height;
    const ptrdiff_t size = static_cast<ptrdiff_t>(w) * h;
    if (mode == 2) {
      // Reversing the order of all samples in a plane turns it by half, as it flips lines and
      // columns at once.
      std::reverse_copy(source, source + size, destination);
    } else {
      TurnQuarter(destination, source, w, h, mode == 0);
    }
    source += size;
    destination += size;
  }
}
