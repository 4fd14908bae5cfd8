#pragma once

// The sibling libraries. They lie beside this one and are looked for nowhere else.
constexpr char kRenderLibrary[] = "libGlyrend.so";
constexpr char kEnhanceLibrary[] = "libEnhalo.so";
constexpr char kHardwareDecodeLibrary[] = "libFerrodec.so";

// 1 when *library holds a handle already or now, 0 (and null) when the library can't be loaded.
int ZR_LoadLibrary(void** library, const char* file_name);
// The function of that name, null when there is none.
void* ZR_GetFunction(void* library, const char* name);
int ZR_FreeLibrary(void* library);  // always 1

// Binds a function pointer. False, and null, when the library has no such function.
template <typename Function>
bool ZR_BindFunction(void* library, const char* name, Function*& function) {
  function = reinterpret_cast<Function*>(ZR_GetFunction(library, name));
  return function != nullptr;
}
