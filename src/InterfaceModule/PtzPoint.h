#pragma once

#include <optional>

#include "ZelvoTypes.h"

// Whether the centre of the view follows a vertical drag or goes against it.
enum class VerticalDrag { kOpposite, kAlong };

// How far the pointer went, in parts of the view.
struct PtzDrag {
  PtzDrag(tagPTZParam from, tagPTZParam to) : x(double{to.x} - from.x), y(double{to.y} - from.y) {}
  double x;
  double y;
};

inline bool IsInPicture(tagPTZParam point) {
  return point.x >= 0 && point.x <= 1 && point.y >= 0 && point.y <= 1;
}

// Moves the centre of a PTZ view on the fisheye picture by a drag in the view. Coordinates run from 0 to 1. Views of
// type 0x101 move on straight lines; the others turn about the centre of the picture, which they can't start from
// (then there is no result).
std::optional<tagPTZParam> MovePtzPoint(uint32_t type, tagPTZParam point, const PtzDrag& drag, VerticalDrag vertical);
