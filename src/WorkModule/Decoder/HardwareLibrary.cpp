/*
 * Loads the hardware decoding library at run time and fills the function pointers from it. They
 * are usable only after Load has returned true, and Unload sets them all back to null.
 */
#include "src/WorkModule/Decoder/HardwareLibrary.h"

#include <type_traits>

#include "ZR_CrossPlatformLib/ZR_Library.h"

bool HardwareLibrary::Load() {
  // HWD_SetConfig is looked up last and the chain stops at the first failure, so a non-null value
  // proves that the others were found too.
  if (library_ && HWD_SetConfig) return true;
  if (ZR_LoadLibrary(&library_, kHardwareDecodeLibrary) == 0) return false;
  if (LoadFerrodecAPI()) return true;
  // Also clears the pointers found before the missing one.
  Unload();
  return false;
}

void HardwareLibrary::Unload() {
  InitFerrodecAPI();
  if (library_) ZR_FreeLibrary(library_);
  library_ = nullptr;
}

bool HardwareLibrary::LoadFerrodecAPI() {
  const auto find = [this](auto& function, const char* name) {
    function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(ZR_GetFunction(library_, name));
    return function != nullptr;
  };
  return find(HWD_CreateHandle, "HWD_CreateHandle") && find(HWD_DestroyHandle, "HWD_DestroyHandle") &&
         find(HWD_DecodeFrame, "HWD_DecodeFrame") && find(HWD_ReturnSurface, "HWD_ReturnSurface") &&
         find(HWD_Reset, "HWD_Reset") && find(HWD_SetWnd, "HWD_SetWnd") &&
         find(HWD_GetCapability, "HWD_GetCapability") && find(HWD_SetConfig, "HWD_SetConfig");
}

void HardwareLibrary::InitFerrodecAPI() {
  HWD_CreateHandle = nullptr;
  HWD_DestroyHandle = nullptr;
  HWD_DecodeFrame = nullptr;
  HWD_ReturnSurface = nullptr;
  HWD_Reset = nullptr;
  HWD_SetWnd = nullptr;
  HWD_GetCapability = nullptr;
  HWD_SetConfig = nullptr;
}
