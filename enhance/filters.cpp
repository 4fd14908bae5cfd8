/*
 * Changes planes of 8-bit samples in place, by lookup table or by filters over neighbouring
 * pixels, and measures their levels. A filter must not read what it has just written, so each uses
 * the caller's work plane: sharpening and speck removal read from a copy there, while smoothing
 * leaves its first pass in it. Nothing is kept between calls.
 */
#include "enhance/filters.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

void Copy(Plane from, Plane to) {
  for (uint32_t y = 0; y < from.height; ++y) std::memcpy(to.Row(y), from.Row(y), from.width);
}

uint8_t Limit(int value) {
  return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

// Every pixel but those of the border, from itself and its neighbours.
template <typename Filter>
void FilterInside(Plane plane, Plane work, Filter filter) {
  Copy(plane, work);
  // Adding to y instead of taking from height keeps a height of 0 from wrapping round. Planes
  // under three pixels wide or high stay unchanged.
  for (uint32_t y = 1; y + 1 < plane.height; ++y) {
    const uint8_t* const above = work.Row(y - 1);
    const uint8_t* const row = work.Row(y);
    const uint8_t* const below = work.Row(y + 1);
    uint8_t* const out = plane.Row(y);
    for (uint32_t x = 1; x + 1 < plane.width; ++x) out[x] = filter(above + x, row + x, below + x);
  }
}

// A pixel's likeness among neighbours that stride apart, up to distance to either side.
template <typename Read>
int AverageAlike(int centre, int from, int to, int threshold, Read read) {
  // The centre must lie within from..to: it always matches itself, so count is at least 1. With
  // centre 100 and threshold 5, the values 98, 100 and 140 give (198 + 1) / 2 = 99.
  int sum = 0, count = 0;
  for (int at = from; at <= to; ++at) {
    const int value = read(at);
    if (std::abs(value - centre) > threshold) continue;
    sum += value;
    ++count;
  }
  return (sum + count / 2) / count;
}

}  // namespace

void Apply(const Curve& curve, Plane plane) {
  for (uint32_t y = 0; y < plane.height; ++y) {
    uint8_t* const row = plane.Row(y);
    for (uint32_t x = 0; x < plane.width; ++x) row[x] = curve.level[row[x]];
  }
}

uint8_t FindLevel(Plane plane, float share) {
  uint32_t count[256] = {};
  for (uint32_t y = 0; y < plane.height; ++y) {
    const uint8_t* const row = plane.Row(y);
    for (uint32_t x = 0; x < plane.width; ++x) ++count[row[x]];
  }
  auto below = static_cast<int64_t>(share * static_cast<float>(plane.width) * static_cast<float>(plane.height));
  int level = 0;
  // Passes over levels until the share is used up. For pixels 10, 20, 30 and 40 and a share of
  // 0.5, below starts at 2, is 0 after level 20, and the empty levels are skipped up to 30.
  for (; level < 255 && below >= count[level]; ++level) below -= count[level];
  return static_cast<uint8_t>(level);
}

void Sharpen(Plane plane, Plane work, int strength) {
  FilterInside(plane, work, [=](const uint8_t* above, const uint8_t* at, const uint8_t* below) {
    // Zero on flat areas, which stay as they are. A pixel of 110 among 100s has an edge of 40, and
    // strength 60 makes it 119.
    const int edge = 4 * at[0] - above[0] - below[0] - at[-1] - at[1];
    return Limit(at[0] + edge * strength / 256);
  });
}

void Smooth(Plane plane, Plane work, int strength, int distance, int threshold) {
  const int width = static_cast<int>(plane.width), height = static_cast<int>(plane.height);
  for (int y = 0; y < height; ++y) {
    const uint8_t* const row = plane.Row(static_cast<uint32_t>(y));
    uint8_t* const out = work.Row(static_cast<uint32_t>(y));
    for (int x = 0; x < width; ++x) {
      out[x] = static_cast<uint8_t>(AverageAlike(row[x], std::max(x - distance, 0), std::min(x + distance, width - 1),
                                                 threshold, [&](int at) { return row[at]; }));
    }
  }
  // The columns average the row averages in work, while plane still holds the original to blend
  // with.
  for (int y = 0; y < height; ++y) {
    uint8_t* const out = plane.Row(static_cast<uint32_t>(y));
    const int from = std::max(y - distance, 0), to = std::min(y + distance, height - 1);
    for (int x = 0; x < width; ++x) {
      const uint8_t* const column = work.data + x;
      const auto read = [&](int at) { return column[static_cast<size_t>(at) * work.pitch]; };
      const int smooth = AverageAlike(read(y), from, to, threshold, read);
      // Strength 255 takes the average whole, 0 keeps the pixel; 100 with an average of 90 and
      // strength 80 becomes 97.
      out[x] = Limit(out[x] + (smooth - out[x]) * strength / 255);
    }
  }
}

void RemoveSpecks(Plane plane, Plane work) {
  FilterInside(plane, work, [](const uint8_t* above, const uint8_t* at, const uint8_t* below) {
    // The pixel itself is left out, or it could never fall outside the range. Among neighbours of
    // 90 to 110, 255 becomes 110.
    const auto [least, most] =
        std::minmax({above[-1], above[0], above[1], at[-1], at[1], below[-1], below[0], below[1]});
    return std::clamp(at[0], least, most);
  });
}
