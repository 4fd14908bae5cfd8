#pragma once

#include <cstdint>

// Draws YV12 pictures in the application's windows. A handle has one picture and shows it in one window, its
// sub-port 0. Any thread may call; functions that answer do so with 1 for done.

#define GLYREND_API extern "C" __attribute__((visibility("default")))

struct tagSRPointF {
  float x;
  float y;
};
struct tagSRRectF {
  float top;  // of the height, 0 to 1
  float bottom;
  float left;
  float right;
};
struct tagSRColor {
  float red;
  float green;
  float blue;
  float alpha;
};

// While a picture is drawn, before it is seen: SR_DrawLines and the application draw on it. The context is null:
// OpenGL ES draws on the calling thread, and window pixels begin at the top left.
using SR_DrawCallback = void (*)(void* user, uint32_t, uint32_t, void* context, uint32_t, uint32_t);

GLYREND_API void* SR_CreateHandle();
GLYREND_API int SR_DestroyHandle(void* handle);
GLYREND_API int SR_Init(void* handle, int pixel_format, int engine, int);
// For SR_SetConfig and GR_SetConfig, which take every code, but heed few: the Colours of the pictures that follow.
constexpr int kConfigColours = 0x1000;
// For SR_SetConfig, with the window: the next picture covers those of handles that were given it before.
constexpr int kConfigOnTop = 0x1001;
GLYREND_API int SR_SetConfig(void* handle, int code, void* value);
GLYREND_API int SR_AddSubPort(void* handle, void* window, uint32_t port, int effect);
GLYREND_API int SR_DelSubPort(void* handle, uint32_t port);
// Called whatever the flag.
GLYREND_API int SR_SetCallBack(void* handle, uint32_t port, int flag, SR_DrawCallback function, void* user);
// Pictures appear with every period-th refresh of the screen; 0 at once.
GLYREND_API int SR_SetVerticalSyncPeriod(void* handle, uint32_t port, int period);
GLYREND_API int SR_UpdateFrameData(void* handle, const uint8_t* picture, uint32_t width, uint32_t height, void*);
// The part of the picture that fills the window.
GLYREND_API int SR_SetDisplayRect(void* handle, uint32_t port, const tagSRRectF* part, void*);
// Draws the last picture, also again. 0 when the window is gone.
GLYREND_API int SR_Display(void* handle, uint32_t port, void* window);
// Joins the points, from inside the callback only. width in pixels.
GLYREND_API int SR_DrawLines(void* handle, const tagSRPointF* const* points, int count, uint32_t port,
                             const tagSRColor* color, int width);

GLYREND_API int SR_GetWindowSize(void* window, uint32_t* width, uint32_t* height);
// What was drawn last, as red, green, blue and alpha from the top left. Without a display pictures are drawn off
// screen, in the size of the part that is shown.
GLYREND_API int SR_ReadPixels(void* handle, uint8_t* pixels, uint32_t capacity, uint32_t* width, uint32_t* height);
