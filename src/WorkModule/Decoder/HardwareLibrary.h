#pragma once

#include <cstdint>

// The hardware decoder's records; what has no name is 0.
struct HWD_CREATE_PARAM {
  uint32_t width;
  uint32_t height;
  uint32_t kind;  // 1 H.264, 2 HEVC
  uint32_t reserved[17];
};
struct HWD_CAPABILITY {
  uint32_t kind;
  uint32_t reserved1[2];
  uint32_t width;
  uint32_t height;
  uint32_t reserved2[15];
};
static_assert(sizeof(HWD_CREATE_PARAM) == 80 && sizeof(HWD_CAPABILITY) == 80);

enum HwdResult : int32_t {
  kHwdOk = 1,
  kHwdLost = 7,  // it has to be reset and to wait for a key frame, as with the next one
  kHwdLost8 = 8,
  kHwdBusy = 17,  // the same frame again, as with the next one
  kHwdBusy20 = 20,
};

// A sibling library that decodes on the graphics card. Its pictures stay there as surfaces.
class HardwareLibrary {
 public:
  ~HardwareLibrary() { Unload(); }

  // False when the library isn't there or lacks a function.
  bool Load();
  void Unload();

  int32_t (*HWD_CreateHandle)(void** decoder, const HWD_CREATE_PARAM* param) = nullptr;
  int32_t (*HWD_DestroyHandle)(void* decoder) = nullptr;
  int32_t (*HWD_DecodeFrame)(void* decoder, const uint8_t* data, uint32_t length, void** surface) = nullptr;
  int32_t (*HWD_ReturnSurface)(void* decoder, void* surface) = nullptr;
  int32_t (*HWD_Reset)(void* decoder) = nullptr;
  int32_t (*HWD_SetWnd)(void* decoder, void* window) = nullptr;
  int32_t (*HWD_GetCapability)(const HWD_CAPABILITY* capability) = nullptr;
  int32_t (*HWD_SetConfig)(void* decoder, uint32_t config, void* value) = nullptr;

 private:
  bool LoadFerrodecAPI();
  void InitFerrodecAPI();

  void* library_ = nullptr;
};
