#pragma once

#include "src/WorkModule/Renderer/OverlayView.h"

// The borders of the parts of a picture that moved, as lines in its window: draw is called with the ends of each.
using DrawMotionLine = void (*)(void* context, int from_x, int from_y, int to_x, int to_y);
// MP_E_PARAMETER and nothing drawn for a grid that doesn't fit a picture.
uint32_t DrawMotionGrid(const _MOTION_DETECT_INFO& motion, const OverlayView& view, DrawMotionLine draw, void* context);
