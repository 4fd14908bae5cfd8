/*
 * Turns the two fields of an interlaced picture into one progressive picture, by the deinterlacing
 * library where it can and by reordering lines where it can't. DeinterlaceProcess lets Run try the
 * library first; Run has Prepare keep an instance that fits the picture's size. Stacked fields go
 * through field_buffer_ and are copied back, while interleaved ones are worked on in place. Both
 * buffers are kept from picture to picture and replaced when the size changes.
 */
#include "ZR_VDecode/Deinterlacer.h"

#include <cstring>

namespace {

constexpr uint32_t kLeastWidth = 704;
constexpr uint32_t kLeastHeight = 480;
constexpr uint32_t kDone = 1;

struct Plane {
  size_t offset;
  uint32_t width;
  uint32_t height;
};

struct Planes {
  // The planes lie without gaps: 720 x 576 gives 414720 bytes of luma and 103680 for each chroma
  // plane, so these start at 414720 and 518400, and the size is 622080.
  Planes(uint32_t width, uint32_t height) {
    const size_t luma = size_t{width} * height;
    const size_t chroma = size_t{width / 2} * (height / 2);
    plane[0] = {0, width, height};
    plane[1] = {luma, width / 2, height / 2};
    plane[2] = {luma + chroma, width / 2, height / 2};
    size = luma + 2 * chroma;
  }
  Plane plane[3];
  size_t size;
};

// Takes lines in turn from the upper and the lower half of each plane. The two must not overlap,
// as output lines would overwrite input that is still to be read.
void Weave(const uint8_t* from, uint8_t* to, const Planes& planes) {
  for (const Plane& plane : planes.plane) {
    const uint8_t* first = from + plane.offset;
    const uint8_t* second = first + size_t{plane.height / 2} * plane.width;
    uint8_t* out = to + plane.offset;
    for (uint32_t line = 0; line < plane.height / 2; ++line) {
      std::memcpy(out, first, plane.width);
      std::memcpy(out + plane.width, second, plane.width);
      first += plane.width;
      second += plane.width;
      out += size_t{2} * plane.width;
    }
  }
}

}  // namespace

bool Deinterlacer::AllocTwoFieldBuf(size_t size) {
  if (size == field_buffer_size_) return true;
  field_buffer_.reset(static_cast<uint8_t*>(ZR_Aligned_Malloc(size, 64)));
  // A failed allocation leaves 0 here, so the next picture tries again.
  field_buffer_size_ = field_buffer_ ? size : 0;
  return field_buffer_size_ > 0;
}

bool Deinterlacer::DeinterlaceProcess(uint8_t* picture, uint32_t width, uint32_t height, FieldLayout layout) {
  if (layout == FieldLayout::kInterleaved) {
    // The result doesn't matter here: lines that lie interleaved are in the order of viewing
    // already.
    Run(picture, picture, width, height, layout);
    return true;
  }
  const Planes planes(width, height);
  if (!AllocTwoFieldBuf(planes.size)) return false;
  if (!Run(picture, field_buffer_.get(), width, height, layout)) {
    // An odd last line has no partner and stays.
    std::memcpy(field_buffer_.get(), picture, planes.size);
    Weave(picture, field_buffer_.get(), planes);
  }
  std::memcpy(picture, field_buffer_.get(), planes.size);
  return true;
}

bool Deinterlacer::Prepare(uint32_t width, uint32_t height) {
  // A size that the library has refused stays in param_ and isn't tried again until the size
  // changes; handle_ is null then, which answers false.
  if (param_.width == width && param_.height == height) return handle_;
  handle_ = nullptr;
  param_ = {width, height, nullptr, 0};
  if (ZRDEI_GetMemSize(&param_) != kDone) return false;
  memory_.reset(static_cast<uint8_t*>(ZR_Aligned_Calloc(param_.memory_size, 64)));
  if (!memory_) {
    param_ = {};  // tried again with the next picture
    return false;
  }
  param_.memory = memory_.get();
  if (ZRDEI_Create(&param_, &handle_) != kDone) handle_ = nullptr;
  return handle_;
}

bool Deinterlacer::Run(const uint8_t* picture, uint8_t* output, uint32_t width, uint32_t height, FieldLayout layout) {
  if (width < kLeastWidth || height < kLeastHeight || !Prepare(width, height)) return false;
  const Planes planes(width, height);
  const bool stacked = layout == FieldLayout::kStacked;
  ZRDEI_PROC_PARAM param = {};
  for (int i = 0; i < 3; ++i) {
    const Plane& plane = planes.plane[i];
    param.first[i] = picture + plane.offset;
    // For 720 x 576 the second luma field starts at 207360 if stacked, with rows 720 apart, and at
    // 720 if interleaved, with rows 1440 apart.
    param.second[i] = param.first[i] + (stacked ? size_t{plane.height / 2} * plane.width : plane.width);
    param.output[i] = output + plane.offset;
  }
  param.luma_stride = stacked ? width : 2 * width;
  param.chroma_stride = param.luma_stride / 2;
  param.output_luma_stride = width;
  param.output_chroma_stride = width / 2;
  param.mode = 0;
  param.level = 3;
  return ZRDEI_DeInterlaceProcess(handle_, &param) == kDone;
}
