// Snapshots, and conversion of pictures that the application holds.

#include "ZR_CrossPlatformLib/ZR_IO.h"
#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "ZelvoPlayer.h"
#include "Zelvoctl.h"
#include "src/ToolModule/ImageProcess.h"
#include "zelvoctl/PortCall.h"

namespace {

constexpr int kBmpDepth = 24;

int GetPicture(int port, _MP_PICTURE_ format, unsigned char* buffer, unsigned int buffer_size, unsigned int* size) {
  PortCall call(port);
  if (!call) return 0;
  if (!buffer || !size) return call.Result(MP_E_PARAMETER);
  uint32_t length = buffer_size;
  int detail = format == MP_PICTURE_JPEG ? call.Record().jpeg_quality.load() : kBmpDepth;
  int taken = call.Do(MP_GetPictureData, format, detail, buffer, &length, 0, 0);
  *size = length;
  return taken;
}

bool Within(int value, int least, int most) {
  return value >= least && value <= most;
}

// UYVY is taken here in the sizes that cameras have.
bool Converts(int type, int width, int height) {
  return Within(width, 32, 6000) && Within(height, 32, 6000) &&
         (type != 1 || (Within(width, 96, 3840) && Within(height, 64, 3072)));
}

int ConvertTo(decltype(&CVekImage::IMAGE_VideoDataToJpeg) encode, char* data, int size, int width, int height, int type,
              char* out, int capacity, int* length) {
  if (!length || !Converts(type, width, height) || capacity < 0) return 0;
  auto written = static_cast<uint32_t>(capacity);
  _MP_PICDATA_INFO_ info{};
  info.buffer = reinterpret_cast<uint8_t*>(out);
  info.size = &written;
  if ((CVekImage().*encode)(static_cast<uint32_t>(type), reinterpret_cast<uint8_t*>(data), static_cast<uint32_t>(size),
                            static_cast<uint32_t>(width), static_cast<uint32_t>(height), &info) != MP_OK) {
    return 0;
  }
  *length = static_cast<int>(written);
  return 1;
}

using Convert = decltype(&Zelvo_ConvertToJpeg);

int ConvertToFile(Convert convert, char* data, int size, int width, int height, int type, const char* path) {
  if (!path) return 0;
  ZR_FILE file = ZR_OpenFile(path, kOpenWrite);
  if (!file) return 0;
  int length = 0;
  int capacity = 0;
  ZR_AlignedPtr<char> buffer;
  if (Converts(type, width, height)) {
    // Room for the bitmap of a field, which is saved at twice its height; no JPEG is larger. Zeroed, since pixels
    // that are not converted are saved too.
    capacity = width * height * 2 * 4 + static_cast<int>(kBmpHeaderSize);
    buffer.reset(static_cast<char*>(ZR_Aligned_Calloc(static_cast<size_t>(capacity), 64)));
  }
  bool written = buffer && convert(data, size, width, height, type, buffer.get(), capacity, &length) &&
                 ZR_WriteFile(file, static_cast<uint32_t>(length), buffer.get()) == static_cast<uint32_t>(length);
  return ZR_CloseFile(file) == 0 && written;
}

}  // namespace

int Zelvo_GetBMP(int port, unsigned char* buffer, unsigned int buffer_size, unsigned int* size) {
  return GetPicture(port, MP_PICTURE_BMP, buffer, buffer_size, size);
}

int Zelvo_GetJPEG(int port, unsigned char* buffer, unsigned int buffer_size, unsigned int* size) {
  return GetPicture(port, MP_PICTURE_JPEG, buffer, buffer_size, size);
}

int Zelvo_SetJpegQuality(int quality) {
  if (!Within(quality, 0, 100)) quality = CPortPara::kDefaultJpegQuality;
  for (CPortPara& record : g_cPortPara) record.jpeg_quality = quality;
  return 1;
}

int Zelvo_GetCropBMP(int port, CROP_PIC_INFO* info) {
  return PortCall(port).Do(MP_GetCropPictureData, MP_PICTURE_BMP, kBmpDepth, info);
}

int Zelvo_GetCropJPEG(int port, CROP_PIC_INFO* info) {
  PortCall call(port);
  return call ? call.Do(MP_GetCropPictureData, MP_PICTURE_JPEG, call.Record().jpeg_quality.load(), info) : 0;
}

int Zelvo_ConvertToJpeg(char* data, int size, int width, int height, int type, char* out, int capacity, int* length) {
  if (length) *length = 0;
  return ConvertTo(&CVekImage::IMAGE_VideoDataToJpeg, data, size, width, height, type, out, capacity, length);
}

int Zelvo_ConvertToBmp(char* data, int size, int width, int height, int type, char* out, int capacity, int* length) {
  return ConvertTo(&CVekImage::IMAGE_VideoDataToBmp, data, size, width, height, type, out, capacity, length);
}

int Zelvo_ConvertToJpegFile(char* data, int size, int width, int height, int type, char* path) {
  return ConvertToFile(Zelvo_ConvertToJpeg, data, size, width, height, type, path);
}

int Zelvo_ConvertToBmpFile(char* data, int size, int width, int height, int type, char* path) {
  return ConvertToFile(Zelvo_ConvertToBmp, data, size, width, height, type, path);
}

int ZElvo_ConvertToBmpFile(char* data, int size, int width, int height, int type, char* path) {
  return Zelvo_ConvertToBmpFile(data, size, width, height, type, path);
}
