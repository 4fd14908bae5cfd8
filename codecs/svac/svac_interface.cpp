/*
 * The entry points that programs call. SVAC_GetDecoderMemSize() works out how many bytes a decoder
 * needs, the caller supplies them, and SVAC_CreateDecoder() lays out the context, its lines and
 * its pictures in them; both go through the same layout function, so they agree on sizes. The
 * handle then goes to the calls that decode, save, restore or copy out pictures, while a sequence
 * header or a frame type is read from the stream without a decoder.
 */
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>

#include "codecs/support/carver.h"
#include "codecs/svac/svac.h"
#include "codecs/svac/svac_context.h"

namespace {

constexpr size_t kMemoryLimit = 0x40000000;
constexpr uint32_t kMemorySpare = 1024;
// Intra prediction looks beyond both ends of the lines.
constexpr size_t kLineSpare = 32;

// What follows the planes of a saved reference picture. Everything else in it is set up anew by each picture.
struct Trailer {
  SvacContent content;
  uint8_t unused[39];
  uint8_t distance[2];  // low byte first
  uint8_t spare[14];
};
// The members add up to 1 + 39 + 2 + 14 = 56 bytes without padding. The trailer is copied whole to
// and from the caller's buffers, so this size is part of their layout.
static_assert(sizeof(Trailer) == 56);

constexpr int32_t answer(uint32_t result) {
  return static_cast<int32_t>(result);
}

SVACDEC_CONTEXT& context_of(void* decoder) {
  return *static_cast<SVACDEC_CONTEXT*>(decoder);
}

int rounded(uint32_t size) {
  // The next multiple of 16: 1080 becomes 1088, while 1920 stays.
  return static_cast<int>((size + 15) & ~15u);
}

// Keeps all that follows within an int.
bool plausible_size(const _VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  // Bounds each side at 16,777,215 and refuses 0. The product isn't tested here; the callers check
  // the total that the carver adds up.
  return create.width > 0 && create.height > 0 && create.width < kMemoryLimit / 64 && create.height < kMemoryLimit / 64;
}

// Describes the layout in ctx without touching it; answers the place of the context itself.
SVACDEC_CONTEXT* SVACDEC_init_decoder_buffers(Carver& carver, const _VIDEO_DECODER_CREATE_PARAM_STRU& create,
                                              SVACDEC_CONTEXT& ctx) {
  SVACDEC_CONTEXT* place = carver.Take<SVACDEC_CONTEXT>(1);
  ctx.width = static_cast<int>(create.width);
  ctx.height = static_cast<int>(create.height);
  ctx.scalable = create.extension[0] != 0;
  const int width = rounded(create.width), height = rounded(create.height);
  const auto mb_width = static_cast<size_t>(width / 16);
  // One more macroblock at either end, so that a row can be read at -1 and at mb_width.
  for (SvacMacroblock*& row : ctx.mb_rows) row = carver.Take<SvacMacroblock>(mb_width + 2);
  ctx.luma_line = carver.Take<uint8_t>(16 * mb_width + 2 * kLineSpare);
  ctx.chroma_line = carver.Take<uint8_t>(16 * mb_width + 2 * kLineSpare);
  ctx.region_row = carver.Take<uint8_t>(mb_width);
  for (int layer = 0; layer <= ctx.scalable; ++layer) {
    // With two layers, layer 0 has half the size and layer 1 the full one: 1920 by 1088 gives 960
    // by 544 first. A single layer isn't halved.
    const int halved = ctx.scalable - layer;
    ctx.done[layer] = carver.Take<uint8_t>((mb_width >> halved) * static_cast<size_t>(height / 16 >> halved));
    for (SVACDEC_PICTURE& slot : ctx.slots) {
      SvacPlanes& planes = slot.layers[layer];
      planes.width = width >> halved;
      planes.height = height >> halved;
      planes.luma = carver.Take<uint8_t>(planes.luma_size());
      planes.chroma = carver.Take<uint8_t>(planes.luma_size() / 2);
    }
  }
  return place;
}

bool aligned(const uint8_t* plane) {
  return plane && reinterpret_cast<uintptr_t>(plane) % 16 == 0;
}

}  // namespace

int32_t SVAC_GetDecoderMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
  if (!create || !create->extension) return answer(kCodecNullArgument);
  if (!plausible_size(*create)) return answer(kCodecMemory);
  Carver counter;
  SVACDEC_CONTEXT layout = {};
  SVACDEC_init_decoder_buffers(counter, *create, layout);
  if (counter.Needed() >= kMemoryLimit) return answer(kCodecMemory);
  create->memory_size = static_cast<uint32_t>(counter.Needed()) + kMemorySpare;
  return kCodecOk;
}

int32_t SVAC_CreateDecoder(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
  if (!create || !decoder) return answer(kCodecNullArgument);
  *decoder = nullptr;
  // *decoder is null by now, so a call that fails from here on leaves no stale handle.
  if (!create->memory || !create->extension) return answer(kCodecNullArgument);
  if (!plausible_size(*create)) return answer(kCodecMemory);
  Carver carver(create->memory, create->memory_size);
  SVACDEC_CONTEXT layout = {};
  SVACDEC_CONTEXT* place = SVACDEC_init_decoder_buffers(carver, *create, layout);
  // The context and its rows are written after this test, so that they can't run past the end of
  // too small a block.
  if (!carver.Fits()) return answer(kCodecMemory);

  SVACDEC_CONTEXT& ctx = *new (place) SVACDEC_CONTEXT(layout);
  const auto width = static_cast<size_t>(rounded(create->width));
  // The fill starts at the margin and row moves on by one, so row[-1] and the entry past the end
  // both hold kSvacNoMacroblock.
  for (SvacMacroblock*& row : ctx.mb_rows) std::uninitialized_fill_n(row++, width / 16 + 2, kSvacNoMacroblock);
  for (uint8_t** line : {&ctx.luma_line, &ctx.chroma_line}) {
    std::memset(*line, 0, width + 2 * kLineSpare);
    *line += kLineSpare;
  }
  ctx.simd_funcs = SVACDEC_init_simd_funcs();
  *decoder = &ctx;
  return kCodecOk;
}

int32_t SVAC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame,
                            SVAC_SURVEILLANCE_INFO* surveillance) {
  if (!decoder || !frame || !surveillance) return answer(kCodecNullArgument);
  const auto [y, cb, cr] = frame->picture[0];
  if (!frame->stream || !aligned(y) || !aligned(cb) || !aligned(cr)) return answer(kCodecMemory);
  return answer(SVACDEC_decode_raw(context_of(decoder), *frame, *surveillance));
}

int32_t SVAC_InterpretSequenceHdr(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
  if (!data) return answer(kCodecMemory);
  if (!info || !info->extension) return answer(kCodecNullArgument);
  SVACDEC_BITSTREAM bits({data, length});
  const SVACDEC_SEQUENCE_HDR header = svac_read_sequence_hdr(bits);
  // So it also ends where the payload is too short to hold a size.
  if (header.full_width() > UINT32_MAX || header.full_height() > UINT32_MAX) return answer(kCodecDamagedData);
  info->width = static_cast<uint32_t>(header.full_width());
  info->height = static_cast<uint32_t>(header.full_height());
  info->extension[0] = header.progressive;
  info->extension[2] = header.scalable;
  if (header.hrd) {
    std::puts("Unsupported hrd_parameters_present_flag.");
    return 0;
  }
  info->extension[1] = header.frame_rate;
  return kCodecOk;
}

int32_t SVAC_SetDecoderBDeblock(void* decoder, uint32_t) {
  return answer(decoder ? kCodecOk : kCodecNullArgument);
}

// A luma plane of 2,088,960 bytes makes 3,133,440 with chroma and 3,133,496 with the trailer.
// Saving and restoring both need a buffer of this size.
int32_t SVAC_GetRefImageSize(void* decoder, uint32_t* size) {
  if (!decoder || !size) return answer(kCodecNullArgument);
  *size = static_cast<uint32_t>(context_of(decoder).slots[1].layers[0].luma_size() * 3 / 2 + sizeof(Trailer));
  return kCodecOk;
}

int32_t SVAC_SaveRefImage(void* decoder, uint8_t* buffer) {
  if (!decoder) return answer(kCodecNullArgument);
  if (!buffer) return answer(kCodecMemory);
  SVACDEC_PICTURE& slot = context_of(decoder).slots[1];
  SvacPlanes& planes = slot.layers[0];
  planes.reach(planes.rows());
  // copy_n() answers the end of what it wrote, which strings the planes and the trailer together
  // in the order that SVAC_UpdateRefImage() reads them.
  buffer = std::copy_n(planes.luma, planes.luma_size(), buffer);
  buffer = std::copy_n(planes.chroma, planes.luma_size() / 2, buffer);
  const Trailer trailer = {
      planes.content, {}, {static_cast<uint8_t>(slot.distance), static_cast<uint8_t>(slot.distance >> 8)}, {}};
  std::memcpy(buffer, &trailer, sizeof trailer);
  return kCodecOk;
}

int32_t SVAC_UpdateRefImage(void* decoder, const uint8_t* buffer) {
  if (!decoder) return answer(kCodecNullArgument);
  if (!buffer) return answer(kCodecMemory);
  SVACDEC_PICTURE& slot = context_of(decoder).slots[1];
  SvacPlanes& planes = slot.layers[0];
  const size_t size = planes.luma_size();
  std::memcpy(planes.luma, buffer, size);
  std::memcpy(planes.chroma, buffer + size, size / 2);
  Trailer trailer;
  std::memcpy(&trailer, buffer + size * 3 / 2, sizeof trailer);
  // Bytes 0x2C and 0x01 make 300. Two bytes hold distances up to 65535; saving drops higher bits.
  slot.distance = trailer.distance[0] | trailer.distance[1] << 8;
  planes.content = trailer.content;
  planes.cleared_rows = planes.rows();
  const bool fields = planes.content == SvacContent::kFields;
  SVACDEC_expand_ref(SvacView(planes, fields, false));
  // Fields are separate views of the same planes, so the second one needs a call of its own.
  if (fields) SVACDEC_expand_ref(SvacView(planes, true, true));
  return kCodecOk;
}

uint32_t SVAC_GetDecoderVersion() {
  return 0x012D1F18;  // 0.9.13 of 24 August 2015
}

int32_t SVAC_GetFrameType(const uint8_t* data, uint32_t length, uint32_t* type) {
  if (!data || !type) return answer(kCodecMemory);
  const std::span<const uint8_t> stream(data, length);
  auto unit = SVACDEC_get_one_unit(stream, 0);
  while (unit && !unit->slice()) unit = SVACDEC_get_one_unit(stream, unit->start + 3);
  if (!unit) return answer(kCodecDamagedData);
  // Stays for slice units of another type than kSvacSlice. The answer counts from kSvacI, which
  // itself gives 0.
  SvacSliceType slice_type = kSvacI;
  if (unit->type() == kSvacSlice) {
    SVACDEC_BITSTREAM bits(stream.subspan(unit->start + 4));
    if (unit->authenticated()) bits.skip_bytes(1);
    // These values come before the slice type and are read just to get past them. Running out of
    // data shows in the one Ok() test at the end, before *type is written.
    bits.get_ue();
    bits.skip_bytes(1);
    bits.get_ue();
    slice_type = svac_slice_type(bits.get_ue());
    if (!bits.window.Ok()) return answer(kCodecDamagedData);
  }
  *type = slice_type - kSvacI;
  return kCodecOk;
}

int32_t SVAC_GetBasicPic(void* decoder, uint8_t* y, uint8_t* cb, uint8_t* cr, uint32_t nv12) {
  if (!decoder) return answer(kCodecNullArgument);
  if (!y || !cb || !cr) return answer(kCodecMemory);
  SVACDEC_CONTEXT& ctx = context_of(decoder);
  SvacPlanes& planes = ctx.slots[1].layers[0];
  // Without scalable layers, layer 0 is the full picture and there is no smaller one to hand out.
  if (!ctx.scalable || planes.content == SvacContent::kMissing) return 0;
  planes.reach(planes.rows());
  // Half of the true size, not of the rounded one, so the padding up to whole macroblocks stays
  // out: 1080 lines give 540, though the layer has 544.
  svac_copy_out(ctx.simd_funcs, planes, {{y, cb, cr}, ctx.width / 2, ctx.height / 2, nv12 != 0, ctx.grey});
  return kCodecOk;
}
