/*
 * Rebuilds a full picture from two interlaced fields, keeping the first field's luma lines and
 * recomputing the inner ones of the second. The caller asks for the size, supplies the block,
 * creates the context in it and then passes pictures in display order. A call copies the second
 * field's luma into the context, where it feeds this picture and, in mode 0, is the motion
 * reference for the next. Chroma is copied without filtering.
 */
#include "image/deinterlace.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

#include "image/field_kernels.h"

namespace {

enum Result : uint32_t {
  kDone = 1,
  kNullArgument = 0x80000001,
  kSizeNotSupported = 0x80000002,
  kBadStrideOrLevel = 0x80000003,
  kBadMode = 0x80000004,
};

constexpr uint32_t kVersion = 0x05211C52;  // 1.9.1 of 2014-02-18
constexpr uint32_t kAlignment = 64;

struct ZRDEI_CONTEXT {
  uint32_t width;
  uint32_t height;
  bool has_previous;
  uint8_t* previous;  // the second field of the picture before
  uint8_t* current;   // that of this picture, whose own lines the output may replace
  FieldKernels kernels;
};
static_assert(sizeof(ZRDEI_CONTEXT) <= kAlignment);  // the two fields follow at the next boundary

template <class Sample>
Sample* Line(Sample* plane, uint32_t y, uint32_t stride) {
  return plane + size_t{y} * stride;
}

void CopyLine(const uint8_t* from, uint32_t width, uint8_t* to) {
  if (from != to) std::copy_n(from, width, to);
}

void MakeLuma(const ZRDEI_CONTEXT& context, const ZRDEI_PROC_PARAM& picture, bool follow_motion) {
  const uint32_t lines = context.height / 2;
  const uint32_t width = context.width;
  auto first = [&](uint32_t y) { return Line(picture.first[0], y, picture.luma_stride); };
  auto second = [&](uint32_t y) { return Line(context.current, y, width); };
  auto previous = [&](uint32_t y) { return Line(context.previous, y, width); };
  auto keep_second = [&](uint32_t y) {
    std::copy_n(Line(picture.second[0], y, picture.luma_stride), width, second(y));
  };
  uint8_t* out = picture.output[0];
  keep_second(0);
  for (uint32_t y = 0; y < lines; ++y) {
    CopyLine(first(y), width, out);
    out += picture.output_luma_stride;
    // Kept before out reaches it, since the output may overwrite the frame it comes from. In such
    // a frame line y - 1 is already replaced, so the neighbours have to be read from the copy.
    if (y + 1 < lines) keep_second(y + 1);
    // The outermost lines lack a neighbour in their own field, the last one also a first-field
    // line below it, so they are copied.
    if (y == 0 || y == lines - 1) {
      std::copy_n(second(y), width, out);
    } else {
      const uint8_t* const own[3] = {second(y - 1), second(y), second(y + 1)};
      if (follow_motion) {
        const uint8_t* const before[3] = {previous(y - 1), previous(y), previous(y + 1)};
        context.kernels.adapt(out, first(y), first(y + 1), own, before, static_cast<int>(width),
                              static_cast<int>(picture.level) - 2);
      } else {
        context.kernels.interpolate(out, first(y), first(y + 1), own, static_cast<int>(width));
      }
    }
    out += picture.output_luma_stride;
  }
}

void MakeChroma(const ZRDEI_CONTEXT& context, const ZRDEI_PROC_PARAM& picture, int plane, bool weave) {
  const uint32_t lines = context.height / 2;
  const uint32_t last = context.height / 4 - 1;  // of a field; an odd number of lines ends with it once more
  uint8_t* out = picture.output[plane];
  for (uint32_t row = 0; row < lines; ++row, out += picture.output_chroma_stride) {
    const uint8_t* const* field = weave && row % 2 ? picture.second : picture.first;
    CopyLine(Line(field[plane], std::min(row / 2, last), picture.chroma_stride), context.width / 2, out);
  }
}

}  // namespace

uint32_t ZRDEI_GetMemSize(ZRDEI_PARAM* param) {
  if (!param) return kNullArgument;
  // Each stored field takes width x (height / 2) bytes. The constant also has to cover up to 63
  // bytes lost to alignment and the 64 that hold the context. 704 x 480 gives 337920 + 1068 =
  // 338988.
  param->memory_size = param->width * 2 * (param->height / 2) + 1068;
  return kDone;
}

// Builds the context inside the caller's block, which must outlive the handle and be as large as
// ZRDEI_GetMemSize answers for the same width and height.
uint32_t ZRDEI_Create(ZRDEI_PARAM* param, void** deinterlacer) {
  if (!param || !deinterlacer || !param->memory) return kNullArgument;
  if (param->height < 480 || param->width < 704 || param->width % 16) return kSizeNotSupported;
  uint8_t* aligned = param->memory + (0 - reinterpret_cast<uintptr_t>(param->memory)) % kAlignment;
  uint8_t* const fields = aligned + kAlignment;
  *deinterlacer = new (aligned) ZRDEI_CONTEXT{
      param->width, param->height, false, fields, Line(fields, param->height / 2, param->width), GetFieldKernels()};
  return kDone;
}

uint32_t ZRDEI_DeInterlaceProcess(void* deinterlacer, ZRDEI_PROC_PARAM* picture) {
  if (!deinterlacer || !picture) return kNullArgument;
  for (int i = 0; i < 3; ++i) {
    if (!picture->first[i] || !picture->second[i] || !picture->output[i]) return kNullArgument;
  }
  ZRDEI_CONTEXT& context = *static_cast<ZRDEI_CONTEXT*>(deinterlacer);
  if (picture->luma_stride > 2 * context.width) return kBadStrideOrLevel;
  if (picture->mode > 1) return kBadMode;
  const bool follows_motion = picture->mode == 0;
  if (follows_motion && (picture->level < 2 || picture->level > 6)) return kBadStrideOrLevel;

  MakeLuma(context, *picture, follows_motion && context.has_previous);
  for (int plane : {1, 2}) MakeChroma(context, *picture, plane, !follows_motion);
  // Swapping the pointers makes the field just kept the next reference without a copy. Mode 1
  // leaves previous alone, so a later picture in mode 0 is compared with the last one done in mode
  // 0.
  if (follows_motion) {
    std::swap(context.previous, context.current);
    context.has_previous = true;
  }
  return kDone;
}

uint32_t ZRDEI_GetVersion() {
  return kVersion;
}

void ZRDEI_deinterlace_3d_orign(int width, int stride, int output_stride, int rows, int level, const uint8_t* previous,
                                int previous_stride, const uint8_t* second_field, const uint8_t* first_field,
                                uint8_t* output) {
  for (int row = 0; row < rows; ++row) {
    output += output_stride;
    const uint8_t* before[3] = {previous, previous + previous_stride, previous + 2 * previous_stride};
    const uint8_t* own[3] = {second_field, second_field + stride, second_field + 2 * stride};
    for (int x = 0; x < width; ++x) {
      auto moved = [&](int i) { return std::abs(own[i][x] - before[i][x]); };
      const int motion = std::min((moved(0) + 2 * moved(1) + moved(2)) >> level, 15);
      const int above = first_field[x], below = first_field[stride + x], was = before[1][x];
      const int detail = 2 * (2 * was - before[0][x] - before[2][x]);
      const int estimate = std::clamp(((above + below + 1) >> 1) + (detail >> motion), 0, 255);
      // At level 2, differences of 4, 6 and 4 add up to 20 and give motion 5, not below 4, so the
      // estimate goes out without the median. From level 4 on the bound is at least 16 while
      // motion ends at 15, and the median is applied to every sample.
      const bool still = motion < 1 << level;
      output[x] = static_cast<uint8_t>(still ? Median<int>(own[1][x], estimate, Median(above, was, below)) : estimate);
    }
    previous += previous_stride;
    second_field += stride;
    first_field += stride;
  }
}
