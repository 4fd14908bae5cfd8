#pragma once

#include <memory>

#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "common/Stages.h"
#include "enhance/Enhalo.h"

struct VIE_FUNCTIONS {
  decltype(&MP_VIE_GetMemSize) get_mem_size;
  decltype(&MP_VIE_Create) create;
  decltype(&MP_VIE_GetConfig) get_config;
  decltype(&MP_VIE_SetConfig) set_config;
  decltype(&MP_VIE_Process) process;
};
// The enhancement library, loaded as long as anybody holds it. Null when it isn't there or lacks a function.
std::shared_ptr<const VIE_FUNCTIONS> LoadEnhancementLibrary();

// Runs the pictures of one renderer through the enhancement library. Modules are a bit each in a mask from 1 to 255;
// with none, nothing is loaded and pictures stay as they are.
class ImageEnhancer {
 public:
  using Loader = std::shared_ptr<const VIE_FUNCTIONS> (*)();
  explicit ImageEnhancer(Loader load = LoadEnhancementLibrary) : load_(load) {}
  ~ImageEnhancer() { ReleaseVIELib(); }
  ImageEnhancer(const ImageEnhancer&) = delete;
  ImageEnhancer& operator=(const ImageEnhancer&) = delete;

  uint32_t VIE_SetModuConfig(int modules, int on);
  uint32_t VIE_GetModuConfig(int* modules);
  // Only this part of the picture is changed; null: all of it. width and height: of the picture on screen.
  uint32_t VIE_SetRegion(int region, _MP_RECT_* rect, uint32_t width, uint32_t height);
  uint32_t VIE_SetParaConfig(const _ZELVO_VIE_DYNPARAM_* param);
  uint32_t VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_* param);

  // Changes the picture in place. A failure leaves it as it is.
  uint32_t Process(uint8_t* picture, uint32_t length, uint32_t width, uint32_t height);

 private:
  using Block = ZR_AlignedPtr<uint8_t>;

  uint32_t InitVIELib(uint32_t width, uint32_t height);
  void ReleaseVIELib();
  uint32_t SetConfig(const _IPG_KEY_PARAM_LIST_& list);
  uint32_t Run(uint8_t* picture, uint32_t width, uint32_t height);

  const Loader load_;
  CMPMutex mutex_;
  std::shared_ptr<const VIE_FUNCTIONS> library_;
  uint32_t modules_ = 0;
  void* instance_ = nullptr;
  _IPG_KEY_PARAM_LIST_ pending_ = {};  // for the next instance
  _MP_RECT_ region_ = {};
  uint32_t width_ = 0;  // that the instance is for
  uint32_t height_ = 0;
  Block memory_[2];
  Block output_;
  Block cut_;
};
