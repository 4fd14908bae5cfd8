// Sharpening and level scaling.

#include <algorithm>

#include "image/postproc.h"
#include "image/switches.h"

namespace {

uint8_t Clamp(int value) {
  return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

// Subtracts the second difference, which deepens the contrast to both neighbours. 10, 20, 10 has a
// difference of -20: the middle becomes 40 with a shift of 0 and 25 with a shift of 2. It works in
// place, so each block is copied first, and its last sample is saved as the next block's left
// neighbour before being overwritten. At the ends a sample is its own neighbour.
void SharpenLine(uint8_t* line, int width, int shift) {
  constexpr int kBlock = 256;
  uint8_t before[kBlock + 2];  // samples as they were, with a neighbour on each side
  uint8_t left = line[0];
  for (int start = 0; start < width; start += kBlock) {
    const int count = std::min(kBlock, width - start);
    const int last = start + count - 1;
    before[0] = left;
    std::copy_n(line + start, count, before + 1);
    before[count + 1] = line[std::min(last + 1, width - 1)];
    left = line[last];
    for (int x = 0; x < count; ++x) {
      line[start + x] = Clamp(before[x + 1] - ((before[x] - 2 * before[x + 1] + before[x + 2]) >> shift));
    }
  }
}

// Maps 16 to 0 and 16 + range to 255; 4080 is 16 x 255.
void Scale(uint8_t* samples, size_t count, int range) {
  uint8_t table[256];
  for (int i = 0; i < 256; ++i) table[i] = Clamp((255 * i - 4080) / range);
  for (size_t i = 0; i < count; ++i) samples[i] = table[samples[i]];
}

// Gain is in 64ths and only close to the exact ratio: luma of 126 becomes 130 here, but 128
// through the table.
void ScaleFixedPoint(uint8_t* samples, size_t count, int gain) {
  for (size_t i = 0; i < count; ++i) samples[i] = Clamp(((samples[i] - 16) * gain) >> 6);
}

}  // namespace

void POSTPROC_SharpenYV12(uint8_t* picture, int width, int height, int level) {
  if (level < 1 || width < 1) return;
  // Only luma is sharpened. Level 1 shifts by 5, the weakest effect, and levels from 6 on by 0.
  for (int y = 0; y < height; ++y, picture += width) SharpenLine(picture, width, 6 - std::min(level, 6));
}

int POSTPROC_YCScaleYV12(uint8_t* picture, int width, int height) {
  if (width <= 0 || height <= 0) return 1;
  const size_t luma = static_cast<size_t>(width) * static_cast<size_t>(height);
  // Both chroma planes together, since they lie one after the other.
  const size_t chroma = static_cast<size_t>(width) * static_cast<size_t>(height / 2);
  if (VEK_ISSE2_ENABLE_FLAG && width % 16 == 0) {
    ScaleFixedPoint(picture, luma, 76);
    ScaleFixedPoint(picture + luma, chroma, 73);
  } else {
    Scale(picture, luma, 219);
    Scale(picture + luma, chroma, 224);
  }
  return 1;
}
