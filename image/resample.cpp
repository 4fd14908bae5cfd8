// Twice the height, half the size, and blocks that become one sample.

#include <algorithm>

#include "image/postproc.h"
#include "image/switches.h"

namespace {

// Follows each line with the average of it and the next, rounded up: 10 and 13 give 12. The last
// line has no next one and is simply repeated.
void DoubleLines(const uint8_t* source, uint8_t* destination, int width, int lines) {
  for (int y = 0; y < lines; ++y, source += width) {
    destination = std::copy_n(source, width, destination);
    const uint8_t* next = y + 1 < lines ? source + width : source;
    for (int x = 0; x < width; ++x) *destination++ = static_cast<uint8_t>((source[x] + next[x] + 1) >> 1);
  }
}

// Even output lines are copies; odd ones weigh the four nearest source lines with -1, 9, 9 and -1
// sixteenths. These add up to 1, so even areas keep their value.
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
      // The negative weights can leave the range of a sample: 0, 255, 255, 0 gives 287, and 255,
      // 0, 0, 255 gives -32. Hence the clamp.
      int value = (9 * (l[1][x] + l[2][x]) - l[0][x] - l[3][x] + 8) >> 4;
      destination[x] = static_cast<uint8_t>(std::clamp(value, 0, 255));
    }
  }
}

// Half of width and height.
void Halve(const uint8_t* source, uint8_t* destination, int width, int height, bool in_two_steps) {
  // An odd last line is dropped, and the width has to be even for the planes to stay in step.
  for (int y = 0; y < height / 2; ++y, source += 2 * static_cast<ptrdiff_t>(width), destination += width / 2) {
    const uint8_t* below = source + width;
    for (int x = 0; x < width / 2; ++x) {
      const int a = source[2 * x], b = source[2 * x + 1], c = below[2 * x], d = below[2 * x + 1];
      // Two steps round up twice and come out brighter at times: 0, 0, 0, 1 gives 1, but 0 in a
      // single step.
      const int average = in_two_steps ? (((a + b + 1) >> 1) + ((c + d + 1) >> 1) + 1) >> 1 : (a + b + c + d + 2) >> 2;
      destination[x] = static_cast<uint8_t>(average);
    }
  }
}

// The usual numbers of columns are given at compile time, too: that makes vector code.
template <uint32_t COLUMNS>
void Average(const uint16_t* sums, uint8_t* destination, uint32_t count, uint32_t columns, float share) {
  // COLUMNS of 0 stands for a number known only at run time.
  if (COLUMNS) columns = COLUMNS;
  for (uint32_t i = 0; i < count; ++i, sums += columns) {
    int sum = 0;
    for (uint32_t column = 0; column < columns; ++column) sum += sums[column];
    // A sum is at most 128 x 128 x 255 = 4177920, which a float holds exactly. Adding 0.5 makes
    // the cut to an integer round to the nearest.
    destination[i] = static_cast<uint8_t>(static_cast<int>(static_cast<float>(sum) * share + 0.5f));
  }
}

// Adds up whole rows first, since most of the samples go there.
void ReducePlane(const uint8_t* source, uint8_t* destination, size_t stride, PictureSize reduced, uint32_t columns,
                 uint32_t rows) {
  constexpr uint32_t kBatch = 4096;
  uint16_t sums[kBatch];
  // Output samples per batch, so columns must not be 0. With 3 columns these are 1365 samples from
  // 4095 sums; with the maximum of 128 there are still 32.
  const uint32_t most = kBatch / columns;
  const float share = 1 / static_cast<float>(columns * rows);
  const auto average = columns == 2 ? Average<2> : columns == 3 ? Average<3> : Average<0>;
  for (uint32_t y = 0; y < reduced.height; ++y, source += rows * stride) {
    for (uint32_t x = 0; x < reduced.width; x += most) {
      const uint32_t count = std::min(most, reduced.width - x), length = count * columns;
      const uint8_t* from = source + size_t{x} * columns;
      std::fill_n(sums, length, uint16_t{0});
      for (uint32_t row = 0; row < rows; ++row, from += stride) {
        // 128 rows of 255 add up to 32640, so 16 bits are enough as long as kMostReduced is
        // respected.
        for (uint32_t i = 0; i < length; ++i) sums[i] = static_cast<uint16_t>(sums[i] + from[i]);
      }
      average(sums, destination, count, columns, share);
      destination += count;
    }
  }
}

}  // namespace

// Sizes the chroma planes first and doubles the result for luma, which keeps the planes matched
// and the size even. 100 x 50 reduced by 3 x 3 has chroma of 50 x 25, which becomes 16 x 8, so the
// picture becomes 32 x 16 and only 96 x 48 luma samples are used.
PictureSize POSTPROC_ReduceYV12(const uint8_t* source, uint8_t* destination, PictureSize size, uint32_t columns,
                                uint32_t rows) {
  const PictureSize chroma = {size.width / 2, size.height / 2};
  const PictureSize pairs = {chroma.width / columns, chroma.height / rows};
  const PictureSize reduced = {2 * pairs.width, 2 * pairs.height};
  ReducePlane(source, destination, size.width, reduced, columns, rows);
  for (int plane = 0; plane < 2; ++plane) {
    const size_t from = size_t{size.width} * size.height + size_t(plane) * chroma.width * chroma.height;
    const size_t to = size_t{reduced.width} * reduced.height + size_t(plane) * pairs.width * pairs.height;
    ReducePlane(source + from, destination + to, chroma.width, pairs, columns, rows);
  }
  return reduced;
}

// The height is that of the result; the source has half as many lines. Below 4, chroma would have
// no line at all.
int POSTPROC_VerInterpolateYV12(const uint8_t* source, uint8_t* destination, int width, int output_height) {
  if (width % 16 || output_height < 4) return 0;
  const int lines = output_height / 2;
  const size_t luma = static_cast<size_t>(width) * static_cast<size_t>(lines);
  DoubleLines(source, destination, width, lines);
  for (size_t plane : {0, 1}) {
    // Each plane doubles in size, so its offset does too: for 16 x 4 samples of luma, U moves from
    // 64 to 128 and V from 80 to 160.
    DoubleLines(source + luma + plane * (luma / 4), destination + 2 * (luma + plane * (luma / 4)), width / 2,
                lines / 2);
  }
  return 1;
}

// Width, lines and strides are those of luma in the source and destination; the chroma strides
// must be half of them.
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
  // Read once, so that all three planes are rounded in the same way.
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
