#pragma once

#include <cstdint>
#include <optional>

// A direction from the camera: x to the right and y down in its picture, z along its axis.
struct Direction {
  float x = 0;
  float y = 0;
  float z = 0;
};

// How a fisheye picture is shown.
enum FisheyeEffect : int {
  kUncorrected = 0,
  kPtzCeiling = 1,
  kPtzFloor = 2,
  kPtzWall = 3,
  kTwoHalvesCeiling = 4,
  kRoundCeiling = 5,
  kTwoHalvesFloor = 6,
  kRoundFloor = 7,
  kWide = 8,
};
constexpr bool IsPtz(int effect) {
  return effect >= kPtzCeiling && effect <= kPtzWall;
}

// The direction at a point of the fisheye circle, whose square reaches from 0 to 1. The lens is equidistant and sees
// half the world: the angle to its axis grows with the distance to the centre, to a right angle at the rim.
Direction LensDirection(float x, float y);

// The part of the world that a movable view shows.
class PtzView {
 public:
  // zoom: 0 a right angle wide, 1 a tenth of that. aspect: width by height.
  PtzView(int effect, float x, float y, float zoom, float aspect);
  // A mark at a position.
  PtzView(float x, float y);

  // Columns to the right, down and forward.
  const Direction (&Axes() const)[3] { return axes_; }
  float HalfWidth() const { return half_width_; }
  float HalfHeight() const { return half_height_; }
  bool Contains(Direction direction) const;

 private:
  void Turn(Direction up, Direction forward);

  Direction axes_[3];
  float half_width_ = 0.06f;
  float half_height_ = 0.06f;
};

// A view in the two words that travel between handles; the first is never 0.
struct RangeWords {
  uintptr_t first = 0;
  uintptr_t second = 0;
};
RangeWords PackView(int effect, float x, float y, float zoom, float aspect);
std::optional<PtzView> UnpackView(RangeWords words);
