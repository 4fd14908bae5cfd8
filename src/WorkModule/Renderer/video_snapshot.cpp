// Pictures for the application's own use, and the adjustments that a window's pictures get.
#include "src/ToolModule/ImageProcess.h"
#include "src/WorkModule/Renderer/VideoDisplay.h"

namespace {

// One byte of luma per pixel and two chroma planes of a quarter each: 1920 x 1080 gives 3110400.
// Widening the first factor makes the whole product 64 bits wide.
uint64_t SizeOf(const RENDER_PARA& frame) {
  return uint64_t{frame.width} * frame.height * 3 / 2;
}

ZR_AlignedPtr<uint8_t> NewPicture(uint64_t size) {
  return ZR_AlignedPtr<uint8_t>(static_cast<uint8_t*>(ZR_Aligned_Malloc(size, 64)));
}

// Packs the rows of a plane without gaps and returns the place behind the last one, where the next
// plane can follow. It has to be a move, for a crop reads and writes the same buffer.
uint8_t* CopyPlane(uint8_t* to, const uint8_t* from, size_t stride, uint32_t width, uint32_t height) {
  for (uint32_t row = 0; row < height; ++row, to += width, from += stride) ZR_MemMove(to, from, width);
  return to;
}

struct Cut {
  uint32_t left;
  uint32_t top;
  uint32_t width;
  uint32_t height;
};

// Rounds a rectangle, the last row and column of which belong to it, to what can be encoded. False when it lies
// outside of the picture.
bool FindCut(const _MP_RECT_& rect, uint32_t width, uint32_t height, Cut* cut) {
  constexpr uint32_t kLeastSide = 16;
  // A negative coordinate becomes a huge unsigned one, so the comparisons below refuse it, too.
  const auto left = static_cast<uint32_t>(rect.left);
  const auto top = static_cast<uint32_t>(rect.top);
  const auto right = static_cast<uint32_t>(rect.right);
  const auto bottom = static_cast<uint32_t>(rect.bottom);
  if (width < kLeastSide || height < kLeastSide || right >= width || bottom >= height || left > right || top > bottom) {
    return false;
  }
  // Serves the width and the height alike. An even start keeps the chroma samples in step with the
  // luma: 101 becomes 100.
  const auto side = [](uint32_t from, uint32_t to, uint32_t most, uint32_t* start) {
    *start = from & ~1u;
    // Too near the far edge for 16 samples, the cut moves back: from 1915 of 1920 it begins at
    // 1904.
    if (*start + kLeastSide > most) {
      *start = most - kLeastSide;
      return kLeastSide;
    }
    // Both ends belong to the rectangle, hence the one added. From 100 to 200 there are 101
    // samples, rounded down to 96.
    return (to + 1 - *start) / kLeastSide * kLeastSide;
  };
  cut->width = side(left, right, width, &cut->left);
  cut->height = side(top, bottom, height, &cut->top);
  return true;
}

}  // namespace

// The picture on screen. Encoding takes long, so that it works on a copy and holds up nobody.
uint32_t CVideoDisplay::CopyPicture(ZR_AlignedPtr<uint8_t>* picture, RENDER_PARA* frame) {
  // Held until the copy is done, for shown points into the queue.
  CMPLock lock(main_mutex_);
  const DATA_NODE* const shown = queues_[kMain] ? queues_[kMain]->GetHangDataNode() : nullptr;
  if (!shown) return MP_E_NO_PICTURE;
  if (decode_engine_ == kHardware || shown->frame.type != kRenderYv12) return MP_E_NOT_SUPPORTED;
  *frame = shown->frame;
  // A node with fewer bytes than its dimensions call for would be read past its end.
  if (shown->data_length < SizeOf(*frame)) return MP_E_NO_PICTURE;
  *picture = NewPicture(SizeOf(*frame));
  if (!*picture) return MP_E_NO_MEMORY;
  ZR_MemoryCopy(picture->get(), shown->data, SizeOf(*frame));
  return MP_OK;
}

uint32_t CVideoDisplay::GetPictureData(_MP_PICDATA_INFO_* info, int) {
  ZR_AlignedPtr<uint8_t> picture;
  RENDER_PARA frame;
  // Comes before the check of info, so that the lack of a picture is reported ahead of a bad
  // parameter.
  const uint32_t result = CopyPicture(&picture, &frame);
  if (result != MP_OK) return result;
  if (!info || !info->size) return MP_E_PARAMETER;
  const auto size = static_cast<uint32_t>(SizeOf(frame));
  CVekImage image;
  switch (info->format) {
    case MP_PICTURE_JPEG:
      // Asks for room for the uncompressed picture, whatever the quality: 3110400 bytes for 1920 x
      // 1080.
      if (*info->size < size) return MP_E_SMALL_BUFFER;
      image.IMAGE_SetJpegQuality(static_cast<int>(info->depth_or_quality));
      return image.IMAGE_VideoDataToJpeg(frame.type, picture.get(), size, frame.width, frame.height, info);
    case MP_PICTURE_BMP:
      // Four bytes per pixel and the header, reckoned in 64 bits so that a large picture can't
      // wrap round to a small need.
      if (*info->size < uint64_t{frame.width} * frame.height * 4 + kBmpHeaderSize) return MP_E_SMALL_BUFFER;
      return image.IMAGE_VideoDataToBmp(frame.type, picture.get(), size, frame.width, frame.height, info);
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

uint32_t CVideoDisplay::GetPictureFile(_MP_PICFILE_INFO_* info, int) {
  if (!info || !info->path) return MP_E_ORDER;
  ZR_AlignedPtr<uint8_t> picture;
  RENDER_PARA frame;
  const uint32_t result = CopyPicture(&picture, &frame);
  if (result != MP_OK) return result;
  const auto size = static_cast<uint32_t>(SizeOf(frame));
  CVekImage image;
  switch (info->format) {
    case MP_PICTURE_JPEG:
      image.IMAGE_SetJpegQuality(static_cast<int>(info->depth_or_quality));
      return image.IMAGE_VideoDataToJpegFile(frame.type, picture.get(), size, frame.width, frame.height, info->path);
    case MP_PICTURE_BMP:
      return image.IMAGE_VideoDataToBmpFile(frame.type, picture.get(), size, frame.width, frame.height, info->path);
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

// Cuts the copy in place and encodes the packed result. Without a crop the whole copy goes to the
// encoder.
uint32_t CVideoDisplay::GetCropPictureData(_MP_PICTURE_ format, int quality, MP_CROP_PIC_INFO* info) {
  ZR_AlignedPtr<uint8_t> picture;
  RENDER_PARA frame;
  uint32_t result = CopyPicture(&picture, &frame);
  if (result != MP_OK) return result;
  if (!info) return MP_E_PARAMETER;
  Cut cut = {0, 0, frame.width, frame.height};
  if (info->crop) {
    if (!FindCut(*info->crop, frame.width, frame.height, &cut)) return MP_E_PARAMETER;
    // In place: no sample moves to a later place than its own.
    const size_t luma = size_t{frame.width} * frame.height;
    const uint32_t pairs = frame.width / 2;
    // The same offset serves both chroma planes. In 1920 x 1080, a cut at left 100 and top 50
    // begins 25 rows of 960 and 50 samples, that is 24050, into each.
    const uint8_t* chroma = picture.get() + luma + size_t{cut.top / 2} * pairs + cut.left / 2;
    uint8_t* to = CopyPlane(picture.get(), picture.get() + size_t{cut.top} * frame.width + cut.left, frame.width,
                            cut.width, cut.height);
    // The luma has to be packed by now, for the chroma may land where uncut luma lay.
    to = CopyPlane(to, chroma, pairs, cut.width / 2, cut.height / 2);
    CopyPlane(to, chroma + size_t{pairs} * (frame.height / 2), pairs, cut.width / 2, cut.height / 2);
  }
  CVekImage image;
  image.SetWhole(frame.width, frame.height);
  info->width = cut.width;
  // For a cut that counts as a field, the height reported is doubled, while the encoder still gets
  // the cut's own.
  info->height = cut.height * (image.IsField(cut.width, cut.height) ? 2 : 1);
  const uint32_t size = cut.width * cut.height * 3 / 2;
  // The size in out is info->buffer_size itself, so what the encoder leaves there becomes
  // info->size on success.
  _MP_PICDATA_INFO_ out = {format, static_cast<uint32_t>(quality), info->buffer, &info->buffer_size};
  switch (format) {
    case MP_PICTURE_JPEG:
      image.IMAGE_SetJpegQuality(quality);
      result = image.IMAGE_VideoDataToJpeg(kRenderYv12, picture.get(), size, cut.width, cut.height, &out);
      break;
    case MP_PICTURE_BMP:
      result = image.IMAGE_VideoDataToBmp(kRenderYv12, picture.get(), size, cut.width, cut.height, &out);
      break;
    default:
      return MP_E_NOT_SUPPORTED;
  }
  if (result == MP_OK) info->size = info->buffer_size;
  return result;
}

uint32_t CVideoDisplay::SR_Capture(uint32_t kind, char* path) {
  CMPLock lock(main_mutex_);
  return windows_[0].display ? windows_[0].display->SR_CaptureEx(kind, path) : MP_E_ORDER;
}

// Null when memory is short.
const uint8_t* CVideoDisplay::Adjust(const uint8_t* picture, uint32_t width, uint32_t height, const Look& look) {
  const uint32_t luma = width * height;
  const uint32_t size = luma * 3 / 2;
  // The result lies in adjusted_, which the next call fills again: the pointer is good only until
  // then. The caller's picture stays as it was.
  if (!adjusted_.Reserve(size)) return nullptr;
  uint8_t* const out = adjusted_.Data();
  ZR_MemoryCopy(out, picture, size);
  CVekImage image;
  if (look.HasColour()) {
    // YV12 keeps V in front of U, so U lies a quarter of the luma further on: for 1920 x 1080, V
    // is at 2073600 and U at 2592000.
    YUV_FRAME planes = {out, out + luma + luma / 4, out + luma};
    image.IMAGE_AdjustYV12(look.brightness, look.contrast, look.hue, look.saturation, static_cast<int>(luma), &planes);
  }
  if (look.sharpen) image.IMAGE_SharpenYV12(out, width, height, look.sharpen);
  if (look.full_range) image.IMAGE_YCScaleYV12(out, static_cast<int>(width), static_cast<int>(height));
  return out;
}

// Gives the lock back before the answer is used, so the enhancer is called without it.
bool CVideoDisplay::IsHardware() {
  CMPLock lock(main_mutex_);
  return decode_engine_ == kHardware;
}

uint32_t CVideoDisplay::VIE_SetModuConfig(int modules, int on) {
  return IsHardware() ? MP_E_NOT_SUPPORTED : enhancer_.VIE_SetModuConfig(modules, on);
}

uint32_t CVideoDisplay::VIE_GetModuConfig(int* modules) {
  return IsHardware() ? MP_E_NOT_SUPPORTED : enhancer_.VIE_GetModuConfig(modules);
}

uint32_t CVideoDisplay::VIE_SetRegion(int region, _MP_RECT_* rect) {
  uint32_t width;
  uint32_t height;
  {
    // The two sides are read under one lock, so that they belong to the same picture.
    CMPLock lock(main_mutex_);
    width = last_width_;
    height = last_height_;
  }
  return IsHardware() ? MP_E_NOT_SUPPORTED : enhancer_.VIE_SetRegion(region, rect, width, height);
}

uint32_t CVideoDisplay::VIE_SetParaConfig(_ZELVO_VIE_DYNPARAM_* param) {
  return IsHardware() ? MP_E_NOT_SUPPORTED : enhancer_.VIE_SetParaConfig(param);
}

uint32_t CVideoDisplay::VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_* param) {
  return IsHardware() ? MP_E_NOT_SUPPORTED : enhancer_.VIE_GetParaConfig(param);
}
