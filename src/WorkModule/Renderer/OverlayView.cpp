/*
 * Maps analysis coordinates to window pixels. Turn works on fractions from 0 to 1 and follows the
 * picture's rotation; MapColumn and MapRow then shift and scale pixels for the region that fills
 * the window.
 */
#include "src/WorkModule/Renderer/OverlayView.h"

#include <algorithm>
#include <cmath>

namespace {

bool Inside(float value) {
  return value >= 0 && value <= 1;
}

int MapSide(int at, uint32_t picture, uint32_t window, uint32_t start, uint32_t length) {
  if (window == 0 || length == 0) return 0;
  const auto side = static_cast<float>(window);
  // With a picture 1920 wide, a window of 960 and a region of 960 from 960 on, column 720 is
  // picture column 1440 and lands at 480.
  const float in_picture = static_cast<float>(picture) * (static_cast<float>(at) / side);
  return ToInt((in_picture - static_cast<float>(start)) * side / static_cast<float>(length));
}

}  // namespace

int ToInt(float value) {
  // A cast of NaN or of a float beyond the range of int is undefined, and clamp lets NaN through.
  constexpr float kFar = 1 << 28;
  return std::isnan(value) ? 0 : static_cast<int>(std::clamp(value, -kFar, kFar));
}

IntelPoint OverlayView::Turn(IntelPoint point) const {
  if (!Inside(point.x) || !Inside(point.y)) return point;
  switch (angle) {
    case 0:
      return {point.y, 1 - point.x};
    case 1:
      return {1 - point.y, point.x};
    case 2:
      return {1 - point.x, 1 - point.y};
    default:
      return point;
  }
}

IntelRect OverlayView::Turn(IntelRect rect) const {
  if (angle > 2 || !Inside(rect.x) || !Inside(rect.y) || !Inside(rect.width) || !Inside(rect.height)) return rect;
  const IntelPoint corner = Turn(IntelPoint{rect.x, rect.y});
  // Extents may turn negative: {0.1, 0.2, 0.3, 0.4} becomes {0.2, 0.9, 0.4, -0.3}, reaching up
  // from 0.9 to 0.6.
  if (angle == 0) return {corner.x, corner.y, rect.height, -rect.width};
  if (angle == 1) return {corner.x, corner.y, -rect.height, rect.width};
  return {corner.x, corner.y, -rect.width, -rect.height};
}

int OverlayView::MapColumn(int column) const {
  return MapSide(column, width, window_width, region.x, region.width);
}
int OverlayView::MapRow(int row) const {
  return MapSide(row, height, window_height, region.y, region.height);
}
