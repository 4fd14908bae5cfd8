#pragma once

#include <cstdint>

#include "render/SR_Render.h"

// Draws views of a fisheye picture in up to 31 windows, its sub-ports 1 to 31. A handle has one picture. It also knows
// the movable views of other handles, and outlines them on its own. Any thread may call; functions answer 1 for done.

using GR_DrawCallback = void (*)(void* user, uint32_t port, uint32_t, void* context, uint32_t width, uint32_t height);

GLYREND_API void* GR_CreateHandle();
GLYREND_API int GR_DestroyHandle(void* handle);
GLYREND_API int GR_Init(void* handle, int pixel_format, int engine);
GLYREND_API int GR_SetConfig(void* handle, int code, void* value);

// effect: a FisheyeEffect.
GLYREND_API int GR_AddSubPort(void* handle, uint32_t port, int effect);
GLYREND_API int GR_AddSubPortEx(void* handle, void* window, uint32_t port, int effect);
GLYREND_API int GR_DelSubPort(void* handle, uint32_t port);
GLYREND_API int GR_SetCallBack(void* handle, uint32_t port, int flag, GR_DrawCallback function, void* user);
GLYREND_API int GR_UpdateFrameData(void* handle, const uint8_t* picture, uint32_t width, uint32_t height);
GLYREND_API int GR_Display(void* handle, uint32_t port, void* window, int, int);
// Fills the port's window with a colour: red, green, blue, alpha.
GLYREND_API int GR_SetDisplayRect(void* handle, uint32_t port, const uint32_t color[4], int);

// Where a movable view looks, in the square around the fisheye circle.
GLYREND_API int GR_FEC_UpDatePTZPosition(void* handle, uint32_t port, float x, float y);
GLYREND_API int GR_FEC_UpDateRangeParam(void* handle, uint32_t port, float zoom);
GLYREND_API int GR_FEC_UpDatePTZandRangeParam(void* handle, uint32_t port, float x, float y, float zoom);
// Where a panorama begins, in radians.
GLYREND_API int GR_FEC_UpDateWideScanAngle(void* handle, uint32_t port, float angle);
// The circle in the picture; for all ports.
GLYREND_API int GR_FEC_UpDateCircyeParam(void* handle, uint32_t port, float left, float right, float top, float bottom);

// What a movable view shows, in two words that another handle takes to outline it. The first is never 0.
GLYREND_API int GR_GetRangePoints(void* handle, uint32_t port, uintptr_t* first, uintptr_t* second);
GLYREND_API int GR_SetRangePoints(void* handle, uint32_t port, uintptr_t first, uintptr_t second);
// The outlined view at a position; 0 when there is none.
GLYREND_API int GR_GetCurrentPTZPort(void* handle, float x, float y, uint32_t* port);
// Its outline is drawn bolder.
GLYREND_API int GR_SetCurrentPTZPort(void* handle, uint32_t port);
// 0 nothing, 1 where the views look, 2 their outlines.
GLYREND_API int GR_SetPTZOutLineShowMode(void* handle, uint32_t mode);
// red, green, blue, alpha; with alpha 0 the outline has its usual colour.
GLYREND_API int GR_SetCurrentPTZColor(void* handle, uint32_t port, const uint8_t color[4]);
