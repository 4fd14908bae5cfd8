#pragma once

#include "render/SR_Render.h"

// The sibling library that draws in windows, loaded with the first display and never let go: its threads of the
// graphics driver may outlive any player.
struct GlyrendLibrary {
  decltype(&::SR_CreateHandle) SR_CreateHandle;
  decltype(&::SR_DestroyHandle) SR_DestroyHandle;
  decltype(&::SR_Init) SR_Init;
  decltype(&::SR_SetConfig) SR_SetConfig;
  decltype(&::SR_AddSubPort) SR_AddSubPort;
  decltype(&::SR_DelSubPort) SR_DelSubPort;
  decltype(&::SR_SetCallBack) SR_SetCallBack;
  decltype(&::SR_SetVerticalSyncPeriod) SR_SetVerticalSyncPeriod;
  decltype(&::SR_UpdateFrameData) SR_UpdateFrameData;
  decltype(&::SR_SetDisplayRect) SR_SetDisplayRect;
  decltype(&::SR_Display) SR_Display;
  decltype(&::SR_DrawLines) SR_DrawLines;
  decltype(&::SR_GetWindowSize) SR_GetWindowSize;

  // Null when the library isn't there or lacks a function.
  static const GlyrendLibrary* Get();

 private:
  bool Load();
};
