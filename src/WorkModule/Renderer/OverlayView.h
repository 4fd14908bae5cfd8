#pragma once

#include <cstdint>

#include "common/IntelInfo.h"

constexpr uint32_t kNotRotated = 0xFFFFFFFF;

// Truncates. What is far outside any window stays so, but leaves room to add to it.
int ToInt(float value);

// Where the points of a picture lie in its window.
struct OverlayView {
  struct Region {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    bool operator==(const Region&) const = default;
  };

  uint32_t width = 0;  // of the picture as it is drawn, turned already
  uint32_t height = 0;
  Region region;  // the part of it that fills the window
  uint32_t window_width = 0;
  uint32_t window_height = 0;
  uint32_t angle = kNotRotated;

  // Turns a point, or a rectangle with the extents that it then has, as the picture was turned. What lies outside
  // the picture stays as it is.
  IntelPoint Turn(IntelPoint point) const;
  IntelRect Turn(IntelRect rect) const;
  // A column or row of the window, were the whole picture shown, to where it is now.
  int MapColumn(int column) const;
  int MapRow(int row) const;
  // Window pixels of a point from 0 to 1, were the whole picture shown.
  int Column(float x) const { return ToInt(x * static_cast<float>(window_width)); }
  int Row(float y) const { return ToInt(y * static_cast<float>(window_height)); }
};
