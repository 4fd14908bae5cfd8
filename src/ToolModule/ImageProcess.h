#pragma once

#include <cstdint>
#include <optional>

#include "ZelvoPlayer.h"
#include "image/postproc.h"

// Turns decoded pictures into BMP and JPEG, in memory and in files. type is that of a RENDER_PARA: 3 YV12,
// 1 UYVY (BMP only), 7 pixels that are not converted (BMP headers only). A 704 x 240 or 704 x 288 YV12
// picture is one field of a frame and is saved at twice its height.
//
// Results: MP_OK, MP_E_PARAMETER for what is no such picture, MP_E_NO_ROOM for too small a buffer,
// MP_E_NO_MEMORY, MP_E_ORDER for a BMP file that can't be created, MP_E_NOT_READY for a file that could not
// be written whole.
class CVekImage {
 public:
  uint32_t IMAGE_SetJpegQuality(int quality);
  // What follows are parts of a picture of this size, and fields when that is one.
  void SetWhole(uint32_t width, uint32_t height) { whole_ = {width, height}; }
  bool IsField(uint32_t width, uint32_t height) const;

  // out: buffer and size (in: capacity, out: length).
  uint32_t IMAGE_VideoDataToJpeg(uint32_t type, const uint8_t* data, uint32_t size, uint32_t width, uint32_t height,
                                 _MP_PICDATA_INFO_* out);
  uint32_t IMAGE_VideoDataToBmp(uint32_t type, const uint8_t* data, uint32_t size, uint32_t width, uint32_t height,
                                _MP_PICDATA_INFO_* out);
  uint32_t IMAGE_VideoDataToJpegFile(uint32_t type, const uint8_t* data, uint32_t size, uint32_t width, uint32_t height,
                                     const char* path);
  uint32_t IMAGE_VideoDataToBmpFile(uint32_t type, const uint8_t* data, uint32_t size, uint32_t width, uint32_t height,
                                    const char* path);

  // What the renderer does to pictures before it shows them, in place but for the halving.
  uint32_t IMAGE_AdjustYV12(float brightness, float contrast, float hue, float saturation, int samples,
                            YUV_FRAME* planes);
  uint32_t IMAGE_SharpenYV12(uint8_t* picture, uint32_t width, uint32_t height, uint32_t level);
  uint32_t IMAGE_QuaterYV12(const uint8_t* source, uint8_t* destination, int width, int height);
  uint32_t IMAGE_YCScaleYV12(uint8_t* picture, int width, int height);

 private:
  struct Size {
    uint32_t width;
    uint32_t height;
  };

  uint32_t quality_ = 80;
  std::optional<Size> whole_;
};

constexpr uint32_t kBmpHeaderSize = 54;

// The pixels of a BMP: blue, green, red, 255, rows from top to bottom. 1, or 0 when size isn't that of such a
// picture.
int YV12toBMP(uint8_t* pixels, const uint8_t* source, uint32_t size, uint32_t width, uint32_t height);
int UYVYtoBMP(uint8_t* pixels, const uint8_t* source, uint32_t size, uint32_t width, uint32_t height);
