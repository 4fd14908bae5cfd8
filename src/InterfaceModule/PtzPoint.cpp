/*
 * Works out where a view's centre goes when it is dragged: the point becomes an offset from the
 * picture's middle with up positive, is moved straight or by angle and radius, and is turned back.
 */
#include "src/InterfaceModule/PtzPoint.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr uint32_t kStraight = 0x101;
constexpr double kOuterRadius = 0.399f;
constexpr double kInnerRadius = 0.01;
constexpr double kHalfTurn = 3.1415926;

// Anticlockwise about the centre, 0 to a full turn.
double AngleOf(double right, double up) {
  // Keeps the division below from a zero divisor.
  if (right == 0) return up > 0 ? kHalfTurn / 2 : kHalfTurn * 1.5;
  const double angle = std::atan(up / right);
  if (right < 0) return angle + kHalfTurn;
  return angle < 0 ? angle + 2 * kHalfTurn : angle;
}

}  // namespace

std::optional<tagPTZParam> MovePtzPoint(uint32_t type, tagPTZParam point, const PtzDrag& drag, VerticalDrag vertical) {
  double right = point.x - 0.5;
  double up = 0.5 - point.y;
  double radius = std::hypot(right, up);
  // The negated test refuses NaN as well.
  if (!(static_cast<float>(radius) >= 0.0001f)) return {};
  if (type == kStraight) {
    right += 0.5 * drag.x;
    up += (vertical == VerticalDrag::kAlong ? -0.5 : 0.5) * drag.y;
    radius = std::hypot(right, up);
    // Both parts shrink alike, so the direction stays: an offset of 0.798 is halved.
    const double scale = radius > kOuterRadius ? kOuterRadius / radius : 1.0;
    right *= scale;
    up *= scale;
  } else {
    // A drag of 0.1 to the right turns the view clockwise by 0.5 radians.
    const double angle = AngleOf(right, up) - 5.0 * drag.x;
    radius = std::clamp(radius + 0.5 * drag.y, -kOuterRadius, kOuterRadius);
    // Past the centre the view comes out on the other side only when it was dragged all the way.
    if (radius > -kOuterRadius && radius < kInnerRadius) radius = kInnerRadius;
    right = radius * std::cos(angle);
    up = radius * std::sin(angle);
  }
  return tagPTZParam{static_cast<float>(0.5 + right), static_cast<float>(0.5 - up)};
}
