/*
 * Loads the drawing library once per process and hands out one shared table of its functions. The
 * first call does the work and its outcome is kept: after a failure, later calls answer null
 * without another try.
 */
#include "src/WorkModule/Renderer/GlyrendLibrary.h"

#include "ZR_CrossPlatformLib/ZR_Library.h"

const GlyrendLibrary* GlyrendLibrary::Get() {
  static GlyrendLibrary library{};
  static const bool loaded = library.Load();
  return loaded ? &library : nullptr;
}

bool GlyrendLibrary::Load() {
  void* library = nullptr;
  if (ZR_LoadLibrary(&library, kRenderLibrary) == 0) return false;
#define FIND(name) ZR_BindFunction(library, #name, name)
  return FIND(SR_CreateHandle) && FIND(SR_DestroyHandle) && FIND(SR_Init) && FIND(SR_SetConfig) &&
         FIND(SR_AddSubPort) && FIND(SR_DelSubPort) && FIND(SR_SetCallBack) && FIND(SR_SetVerticalSyncPeriod) &&
         FIND(SR_UpdateFrameData) && FIND(SR_SetDisplayRect) && FIND(SR_Display) && FIND(SR_DrawLines) &&
         FIND(SR_GetWindowSize);
#undef FIND
}
