/*
 * Checks MovePtzPoint with a table of drags, each giving a view type, a point, the two ends of the
 * drag and the expected new point. Straight views shift the point, turning views carry it round
 * the centre (0.5, 0.5) or along its radius, and results stay within 0.399 of that centre.
 */
#include <gtest/gtest.h>

#include "src/InterfaceModule/PtzPoint.h"

namespace {

constexpr uint32_t kStraight = 0x101;
constexpr uint32_t kTurning = 0x102;

TEST(PtzPoint, MovesWithinTheCircleOfThePicture) {
  struct Case {
    uint32_t type;
    tagPTZParam point, from, to;
    VerticalDrag vertical;
    tagPTZParam expected;
  };
  constexpr auto kOpposite = VerticalDrag::kOpposite;
  // A drag of 0.314 is two and a half tenths of a turn, so it takes (0.5, 0.3) a quarter round to
  // (0.3, 0.5).
  const Case cases[] = {
      {kTurning, {0.9f, 0.5f}, {0, 0}, {0, 0}, kOpposite, {0.899f, 0.5f}},
      {kTurning, {0.55f, 0.5f}, {0, 0.5f}, {0, 0}, kOpposite, {0.51f, 0.5f}},
      {kTurning, {0.55f, 0.5f}, {0, 0.9f}, {0, 0}, kOpposite, {0.101f, 0.5f}},
      // A tenth of a turn takes 0.1257 of the view.
      {kTurning, {0.5f, 0.3f}, {0.31415926f, 0}, {0, 0}, kOpposite, {0.3f, 0.5f}},
      {kTurning, {0.5f, 0.7f}, {0.31415926f, 0}, {0, 0}, kOpposite, {0.7f, 0.5f}},
      {kTurning, {0.4f, 0.6f}, {0, 0}, {0, 0}, kOpposite, {0.4f, 0.6f}},
      {kTurning, {0.6f, 0.6f}, {0, 0}, {0, 0}, kOpposite, {0.6f, 0.6f}},
      {kStraight, {0.5f, 0.05f}, {0, 0}, {0, 0}, kOpposite, {0.5f, 0.101f}},
      {kStraight, {0.6f, 0.5f}, {0, 0}, {0.2f, 0.1f}, kOpposite, {0.7f, 0.45f}},
      {kStraight, {0.6f, 0.5f}, {0, 0}, {0.2f, 0.1f}, VerticalDrag::kAlong, {0.7f, 0.55f}},
  };
  for (const Case& c : cases) {
    const auto moved = MovePtzPoint(c.type, c.point, {c.from, c.to}, c.vertical);
    ASSERT_TRUE(moved);
    EXPECT_NEAR(moved->x, c.expected.x, 1e-5) << c.point.x << ' ' << c.point.y;
    EXPECT_NEAR(moved->y, c.expected.y, 1e-5) << c.point.x << ' ' << c.point.y;
  }
  // A point in the very centre has no direction to turn from, so there is no result.
  EXPECT_FALSE(MovePtzPoint(kTurning, {0.5f, 0.5f}, {{0, 0}, {0, 0}}, kOpposite));
}

}  // namespace
