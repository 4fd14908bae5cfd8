/*
 * Measures, builds and serves a decoder that lives wholly in one block of the caller's memory.
 * MP2DEC_GetMemSize and MP2DEC_Create share one size formula, and creation carves the context and
 * then three frame stores out of the block. The handle given back is the address of that context,
 * so the block must outlive it. Frame stores are zeroed when first used, not at creation. A
 * reference image is the three planes of the newest reference in a row, each with its spare bytes.
 */
#include <algorithm>
#include <cstring>
#include <new>

#include "codecs/mpeg2/mpeg2_decoder.h"
#include "codecs/support/carver.h"

using namespace mpeg2;

namespace {

constexpr int kMaxWidth = 4096;
// MPEG-2 slice headers gain a vertical position extension above 2800 lines, which
// MP2DEC_slice_header doesn't read.
constexpr int kMaxHeight = 2048;
// Follow each plane, also in a saved reference image.
constexpr size_t kSpareBytes = 64;
// What a block holds beside the samples. Each of the ten pieces may lose two cache lines to the carver.
constexpr int64_t kFixedBytes = 5416;
// Three stores of three planes make the nine. 576 and 1408 bytes go off, which leaves the context
// 3432; a larger one stops the build.
static_assert(sizeof(MP2DEC_CTX) + 9 * kSpareBytes + 11 * 128 <= kFixedBytes);

// The unit must be a power of two, as its negative serves as the mask.
constexpr int round_up(int size, int unit) {
  return (size + unit - 1) & -unit;
}

int64_t needed_bytes(const _VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  // Sizes from 2^31 up turn negative and count as 0. The upper limit keeps round_up within an int.
  const auto side = [](uint32_t size) { return std::clamp(static_cast<int32_t>(size), 0, 1 << 30); };
  const int64_t samples = int64_t{round_up(side(create.width), 16)} * round_up(side(create.height), 32);
  // Three stores of one and a half bytes a sample make 4.5. For 720 by 576 that is 414720 / 2 * 9
  // + 5416 = 1871656. Halving first keeps the largest clamped sizes within 64 bits.
  return samples / 2 * 9 + kFixedBytes;
}

void report_needed_bytes(_VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  create.memory_size = static_cast<uint32_t>(std::min<int64_t>(needed_bytes(create), INT32_MAX));
}

size_t plane_bytes(const MP2DEC_CTX& ctx, int plane) {
  // Chroma has half the width and half the lines. 720 by 576 gives 414784 bytes of luma and 103744
  // for each chroma plane.
  return static_cast<size_t>(ctx.coded_width * ctx.store_height / (plane ? 4 : 1)) + kSpareBytes;
}

void MP2DEC_malloc_imagebuf(Carver& carver, const MP2DEC_CTX& ctx, FrameStore& store) {
  for (int plane = 0; plane < 3; ++plane) store.planes[plane] = carver.Take<uint8_t>(plane_bytes(ctx, plane));
}

// Calls visit(samples, offset in a reference image, bytes) for each plane of the newest reference.
template <class Visit>
int32_t visit_reference(void* decoder, const void* image, Visit visit) {
  if (!decoder) return kCodecNullArgument;
  if (!image) return kCodecMemory;
  MP2DEC_CTX& ctx = *static_cast<MP2DEC_CTX*>(decoder);
  // Saving then copies zeros instead of memory that was never written, and an updated image isn't
  // wiped by a later first use.
  MP2DEC_clear_at_first_use(ctx, ctx.bwd_ref_frame);
  size_t offset = 0;
  for (int plane = 0; plane < 3; offset += plane_bytes(ctx, plane++)) {
    visit(ctx.bwd_ref_frame.planes[plane], offset, plane_bytes(ctx, plane));
  }
  return kCodecOk;
}

}  // namespace

void MP2DEC_clear_at_first_use(const MP2DEC_CTX& ctx, FrameStore& store) {
  if (store.cleared) return;
  for (int plane = 0; plane < 3; ++plane) std::memset(store.planes[plane], 0, plane_bytes(ctx, plane));
  store.cleared = true;
}

int32_t MP2DEC_GetMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
  if (!create) return kCodecMemory;
  report_needed_bytes(*create);
  return kCodecOk;
}

int32_t MP2DEC_Create(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
  if (!create || !create->memory || !decoder) return kCodecMemory;
  // Read as signed, so a size above INT32_MAX counts as too small; report_needed_bytes stays below
  // that limit too.
  const bool too_small = static_cast<int32_t>(create->memory_size) < needed_bytes(*create);
  if (too_small || create->width > kMaxWidth || create->height > kMaxHeight) {
    report_needed_bytes(*create);
    return too_small ? kCodecMemory : kCodecBadParameter;
  }

  Carver carver(create->memory, create->memory_size);
  MP2DEC_CTX& ctx = *new (carver.Take<MP2DEC_CTX>(1)) MP2DEC_CTX;
  ctx.simd_funcs = MP2DEC_x86_function_init();
  ctx.width = static_cast<int>(create->width);
  ctx.height = static_cast<int>(create->height);
  ctx.coded_width = round_up(ctx.width, 16);
  ctx.coded_height = round_up(ctx.height, 16);
  ctx.store_height = round_up(ctx.height, 32);
  ctx.mb_width = ctx.coded_width / 16;
  // Reads store_height, so it has to follow the sizes.
  MP2DEC_default_sequence(ctx);
  for (FrameStore* store : {&ctx.b_frame, &ctx.fwd_ref_frame, &ctx.bwd_ref_frame}) {
    MP2DEC_malloc_imagebuf(carver, ctx, *store);
  }
  if (!carver.Fits()) return kCodecMemory;
  *decoder = &ctx;
  return kCodecOk;
}

int32_t MP2DEC_SetBDecodeMask(void* decoder, uint32_t mask) {
  if (!decoder) return kCodecMemory;
  static_cast<MP2DEC_CTX*>(decoder)->b_decode_mask = mask & 3;
  return kCodecOk;
}

int32_t MP2DEC_SetBDecodeNum(void* decoder, int32_t count) {
  if (!decoder) return kCodecNullArgument;
  static_cast<MP2DEC_CTX*>(decoder)->b_decode_num = std::max(count, 0);
  return kCodecOk;
}

int32_t MP2DEC_SetDetectWatermark(void* decoder, uint32_t on) {
  if (!decoder) return kCodecNullArgument;
  static_cast<MP2DEC_CTX*>(decoder)->detect_watermark = on;
  return kCodecOk;
}

int32_t MP2DEC_GetRefImageSize(void* decoder, uint32_t* size) {
  if (!decoder || !size) return kCodecNullArgument;
  const MP2DEC_CTX& ctx = *static_cast<MP2DEC_CTX*>(decoder);
  *size = static_cast<uint32_t>(plane_bytes(ctx, 0) + 2 * plane_bytes(ctx, 1));
  return kCodecOk;
}

int32_t MP2DEC_SaveRefImage(void* decoder, uint8_t* image) {
  return visit_reference(decoder, image,
                         [&](uint8_t* plane, size_t at, size_t bytes) { std::memcpy(image + at, plane, bytes); });
}

int32_t MP2DEC_UpdateRefImage(void* decoder, const uint8_t* image) {
  // The offsets come from this decoder's own sizes, so the image must have been saved at the same
  // coded size.
  return visit_reference(decoder, image,
                         [&](uint8_t* plane, size_t at, size_t bytes) { std::memcpy(plane, image + at, bytes); });
}

uint32_t MP2DEC_GetVersion() {
  return 0x08801C55;  // 2.4.0 of 21 February 2014
}
