// Twice the height, half the size.

#include <algorithm>

#include "image/postproc.h"
#include "image/switches.h"

namespace {

void DoubleLines(const uint8_t* source, uint8_t* destination, int width, int lines) {
  for (int y = 0; y < lines; ++y, source += width) {
    destination = std::copy_n(source, width, destination);
    const uint8_t* next = y + 1 < lines ? source + width : source;
    for (int x = 0; x < width; ++x) *destination++ = static_cast<uint8_t>((source[x] + next[x] + 1) >> 1);
  }
}

void DoubleLinesSmoothly(const uint8_t* source, uint8_t* destination, int width, int lines, int source_stride,
                         int destination_stride) {
  auto line = [&](int y) { return source + static_cast<ptrdiff_t>(y) * source_stride; };
  for (int y = 0; y < 2 * lines; ++y, destination += destination_stride) {
    const int above = y / 2;
    // There is nothing to look at beyond the outermost lines.
    if (y % 2 == 0 || above == 0 || above >= lines - 2) {
      std::copy_n(line(above), width, destination);
      continue;
    }
    const uint8_t* l[4] = {line(above - 1), line(above), line(above + 1), line(above + 2)};
    for (int x = 0; x < width; ++x) {
      int value = (9 * (l[1][x] + l[2][x]) - l[0][x] - l[3][x] + 8) >> 4;
      destination[x] = static_cast<uint8_t>(std::clamp(value, 0, 255));
    }
  }
}

// Half of width and height.
void Halve(const uint8_t* source, uint8_t* destination, int width, int height, bool in_two_steps) {
  for (int y = 0; y < height / 2; ++y, source += 2 * static_cast<ptrdiff_t>(width), destination += width / 2) {
    const uint8_t* below = source + width;
    for (int x = 0; x < width / 2; ++x) {
      const int a = source[2 * x], b = source[2 * x + 1], c = below[2 * x], d = below[2 * x + 1];
      const int average = in_two_steps ? (((a + b + 1) >> 1) + ((c + d + 1) >> 1) + 1) >> 1 : (a + b + c + d + 2) >> 2;
      destination[x] = static_cast<uint8_t>(average);
    }
  }
}

}  // namespace

int POSTPROC_VerInterpolateYV12(const uint8_t* source, uint8_t* destination, int width, int output_height) {
  if (width % 16 || output_height < 4) return 0;
  const int lines = output_height / 2;
  const size_t luma = static_cast<size_t>(width) * static_cast<size_t>(lines);
  DoubleLines(source, destination, width, lines);
  for (size_t plane : {0, 1}) {
    DoubleLines(source + luma + plane * (luma / 4), destination + 2 * (luma + plane * (luma / 4)), width / 2,
                lines / 2);
  }
  return 1;
}

void ZoomYUV_VertDouble(const uint8_t* const* source, uint8_t* const* destination, int width, int lines,
                        int source_stride, int destination_stride) {
  DoubleLinesSmoothly(source[0], destination[0], width, lines, source_stride, destination_stride);
  for (int plane : {1, 2}) {
    DoubleLinesSmoothly(source[plane], destination[plane], width / 2, lines / 2, source_stride / 2,
                        destination_stride / 2);
  }
}

int POSTPROC_QuarterDownSizeYV12(const uint8_t* source, uint8_t* destination, int width, int height) {
  if (!source || !destination || width <= 0 || width % 16 || height <= 0) return 0;
  const bool in_two_steps = VEK_ISSE_ENABLE_FLAG != 0;
  auto size = [](int w, int h) { return static_cast<size_t>(w) * static_cast<size_t>(h); };
  Halve(source, destination, width, height, in_two_steps);
  source += size(width, height);
  destination += size(width / 2, height / 2);
  for (int plane = 0; plane < 2; ++plane) {
    Halve(source, destination, width / 2, height / 2, in_two_steps);
    source += size(width / 2, height / 2);
    destination += size(width / 4, height / 4);
  }
  return 1;
}
