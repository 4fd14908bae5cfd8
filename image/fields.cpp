/*
 * Rebuilds lines of one plane from separately addressed fields with the kernels chosen for the
 * processor. One path weaves a whole picture and smooths the inner lines of one field; the other
 * fills consecutive lines with the picture before as a guide. Nothing is kept between calls.
 */
#include "image/fields.h"

#include <algorithm>
#include <cstddef>

#include "image/field_kernels.h"

void POSTPROC_DeInterlaceYV12(const uint8_t* first, const uint8_t* second, uint8_t* destination, int width, int height,
                              int source_stride, int destination_stride, int smooth_first) {
  if (width <= 0 || height < 4 || height % 2) return;
  const FieldKernels& kernels = GetFieldKernels();
  const uint8_t* const fields[2] = {first, second};
  const int smoothed = smooth_first ? 0 : 1;
  for (int row = 0; row < height; ++row, destination += destination_stride) {
    const int field = row % 2;
    auto line = [&](int of, int y) { return fields[of] + static_cast<ptrdiff_t>(y) * source_stride; };
    const int y = row / 2;
    // The outermost lines of the smoothed field lack a neighbour and are copied. At height 4 that
    // is all of them, which leaves a plain weave.
    if (field != smoothed || y == 0 || y == height / 2 - 1) {
      std::copy_n(line(field, y), width, destination);
      continue;
    }
    const uint8_t* const own[3] = {line(field, y - 1), line(field, y), line(field, y + 1)};
    const int above = field ? y : y - 1;  // in the kept field
    kernels.interpolate(destination, line(1 - field, above), line(1 - field, above + 1), own, width);
  }
}

void Deinterlace(const uint8_t* first, const uint8_t* second, uint8_t* destination, int width, int height,
                 int source_stride, int destination_stride, int smooth_first) {
  POSTPROC_DeInterlaceYV12(first, second, destination, width, height, source_stride, destination_stride, smooth_first);
}

void POSTPROC_DeInterlace_3D(int width, int stride, int rows, int level, const uint8_t* previous,
                             const uint8_t* current, const uint8_t* other_field, uint8_t* destination) {
  const int shift = std::clamp(level - 2, 0, 8);  // 8 leaves no motion
  for (int row = 0; row < rows; ++row) {
    previous += row ? stride : 0;
    current += row ? stride : 0;
    other_field += row ? stride : 0;
    destination += stride;
    const uint8_t* const own[3] = {current, current + stride, current + 2 * static_cast<ptrdiff_t>(stride)};
    const uint8_t* const before[3] = {previous, previous + stride, previous + 2 * static_cast<ptrdiff_t>(stride)};
    GetFieldKernels().adapt(destination, other_field, other_field + stride, own, before, std::max(width, 0), shift);
  }
}
