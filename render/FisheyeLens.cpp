/*
 * Turns a point of the fisheye circle into a direction, and that direction into three
 * perpendicular axes with half extents, against which other directions are tested. Views travel
 * packed as floats in two words, and unpacking rebuilds them through the same constructor.
 */
#include "render/FisheyeLens.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace {

constexpr float kRightAngle = std::numbers::pi_v<float> / 2;

float Dot(Direction a, Direction b) {
  return a.x * b.x + a.y * b.y + a.z * b.z;
}

Direction Cross(Direction a, Direction b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

Direction Normalize(Direction a) {
  const float length = std::sqrt(Dot(a, a));
  return {a.x / length, a.y / length, a.z / length};
}

// Where up is, for a camera on the ceiling, the floor or a wall. Leaning a little, so that a view along the axis has
// an up as well.
Direction Up(int effect) {
  switch (effect) {
    case kPtzCeiling:
      return {0, -0.01f, -1};
    case kPtzFloor:
      return {0, -0.01f, 1};
    default:
      return {0, -1, 0};
  }
}

// Keeps the exact bits of both floats; the shift needs a 64-bit uintptr_t.
uintptr_t Pack(float high, float low) {
  return uintptr_t{std::bit_cast<uint32_t>(high)} << 32 | std::bit_cast<uint32_t>(low);
}

float High(uintptr_t word) {
  return std::bit_cast<float>(static_cast<uint32_t>(word >> 32));
}

float Low(uintptr_t word) {
  return std::bit_cast<float>(static_cast<uint32_t>(word));
}

}  // namespace

Direction LensDirection(float x, float y) {
  const float right = 2 * x - 1, down = 2 * y - 1;
  const float distance = std::hypot(right, down);
  // The centre has no sideways direction, and dividing by its distance would fail.
  if (distance < 1e-6f) return {0, 0, 1};
  // Corners outside the circle count as its rim: (1, 1) has distance 1.41 but gets a right angle.
  const float angle = std::min(distance, 1.f) * kRightAngle;
  return {std::sin(angle) * right / distance, std::sin(angle) * down / distance, std::cos(angle)};
}

PtzView::PtzView(int effect, float x, float y, float zoom, float aspect) {
  Turn(Up(effect), LensDirection(x, y));
  // Extents are measured at distance 1 ahead: zoom 0 gives 1, the tangent of 45 degrees, and zoom
  // 1 gives 0.1.
  half_width_ = 1 / (1 + 9 * std::clamp(zoom, 0.f, 1.f));
  half_height_ = half_width_ / aspect;
}

PtzView::PtzView(float x, float y) {
  Turn(Up(kPtzCeiling), LensDirection(x, y));
}

void PtzView::Turn(Direction up, Direction forward) {
  const Direction right = Normalize(Cross(forward, up));
  axes_[0] = right;
  // Already of unit length, since both factors are and stand perpendicular.
  axes_[1] = Cross(forward, right);
  axes_[2] = forward;
}

bool PtzView::Contains(Direction direction) const {
  const float ahead = Dot(direction, axes_[2]);
  // Scaling the extents by ahead avoids a division; without ahead > 0, directions behind could
  // pass.
  return ahead > 0 && std::abs(Dot(direction, axes_[0])) <= half_width_ * ahead &&
         std::abs(Dot(direction, axes_[1])) <= half_height_ * ahead;
}

RangeWords PackView(int effect, float x, float y, float zoom, float aspect) {
  // Doubling the effect leaves room for x = 1: effect 3 gives 7, and 7 / 2 truncates back to 3.
  return {Pack(static_cast<float>(2 * effect) + std::clamp(x, 0.f, 1.f), y), Pack(zoom, aspect)};
}

std::optional<PtzView> UnpackView(RangeWords words) {
  if (words.first == 0) return std::nullopt;
  const float effect_and_x = High(words.first);
  const int effect = static_cast<int>(effect_and_x / 2);
  const float aspect = Low(words.second);
  // Written this way, the test also turns away a NaN aspect.
  if (!IsPtz(effect) || !(aspect > 0)) return std::nullopt;
  return PtzView(effect, effect_and_x - static_cast<float>(2 * effect), Low(words.first), High(words.second), aspect);
}
