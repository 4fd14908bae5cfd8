#pragma once

#include <cstddef>
#include <cstdint>

struct Plane {
  uint8_t* data;
  uint32_t width;
  uint32_t height;
  uint32_t pitch;

  uint8_t* Row(uint32_t y) const { return data + size_t{y} * pitch; }
};

// A table from a level to the one that replaces it.
struct Curve {
  uint8_t level[256];
};

// Calls make(level) for each level; the answer is rounded and limited.
template <typename Make>
Curve MakeCurve(Make make) {
  Curve curve;
  for (int level = 0; level < 256; ++level) {
    const float value = make(static_cast<float>(level)) + 0.5f;
    curve.level[level] = value <= 0 ? 0 : value >= 255 ? 255 : static_cast<uint8_t>(value);
  }
  return curve;
}

void Apply(const Curve& curve, Plane plane);

// The level below which this share of the plane's pixels lies.
uint8_t FindLevel(Plane plane, float share);

// The filters need a plane of the same size to work in.
void Sharpen(Plane plane, Plane work, int strength);
// Averages what lies within distance pixels and differs by threshold at most.
void Smooth(Plane plane, Plane work, int strength, int distance, int threshold);
// Replaces a pixel outside the range of all its neighbours by the nearest of them.
void RemoveSpecks(Plane plane, Plane work);
