/*
 * Checks the caller's arguments, lays the decoder out in the caller's block and passes images on
 * to JPGDEC_decode_frame. The usual order is JPGDEC_GetImageInfo, JPGDEC_GetMemSize, JPGDEC_Create
 * and then one JPGDEC_DecodeOneFrame for each image. The extension words written by the first
 * steer the next two: the sampling sets the planes, and the progressive word decides whether
 * coefficient stores are laid out. lay_out serves both measuring and making, so that both take the
 * same pieces in the same order.
 */
#include <algorithm>
#include <new>

#include "codecs/jpeg_decoder/jpeg_context.h"
#include "codecs/jpeg_decoder/jpeg_decoder.h"
#include "codecs/support/carver.h"
#include "codecs/support/watermark.h"
#include "common/JpegHeader.h"
#include "common/JpegTables.h"

namespace {

enum Word { kSamplingWord, kComponentsWord, kProgressiveWord };

int32_t answer(uint32_t result) {
  return static_cast<int32_t>(result);
}

uint32_t check_size(const _VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  constexpr uint32_t kLargestSide = 16000;
  // At 16000 by 16000, three planes of 8x8 blocks need 3 * 2000 * 2000 * 128 = 1536000000 bytes of
  // coefficients, which still fits in the 32 bits of memory_size.
  if (create.width > kLargestSide || create.height > kLargestSide) return kCodecUnsupported;
  return create.width == 0 || create.height == 0 ? kCodecBadParameter : kCodecOk;
}

// Measures, or with a carver that has a buffer, makes the decoder.
JPGDEC_CTX* lay_out(Carver& carver, const _VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  const JpegSampling sampling = {create.extension[kSamplingWord]};
  JPGDEC_CTX* const place = carver.Take<JPGDEC_CTX>(1);
  JpegStore stores[kJpegPlanes] = {};
  for (int c = 0; c < sampling.Planes() && create.extension[kProgressiveWord]; ++c) {
    // Doubled factors make MCUs of 16 samples in any sampling.
    stores[c].coef_blocks_per_row = JpegCount(create.width, 16) * 16 / sampling.BlockWidth(c);
    stores[c].rows = JpegCount(create.height, 16) * 16 / sampling.BlockHeight(c);
    const size_t blocks = size_t{stores[c].coef_blocks_per_row} * stores[c].rows;
    stores[c].coef_buf = carver.Take<int16_t>(64 * blocks);
    stores[c].coef_state = carver.Take<uint8_t>(blocks);
  }
  uint8_t* const watermark = carver.Take<uint8_t>(kJpegWatermarkBytes);
  // A carver that only measures has seen every piece by now and goes no further.
  if (!carver.Fits()) return nullptr;

  JPGDEC_CTX* const ctx = new (place) JPGDEC_CTX();
  ctx->width = create.width;
  ctx->height = create.height;
  ctx->created_sampling = sampling;
  // Without stores this is 0, which the count of a valid frame header can't equal, so
  // JPGDEC_decode_sof refuses progressive images.
  ctx->stored_comps = create.extension[kProgressiveWord] ? static_cast<int>(create.extension[kComponentsWord]) : 0;
  std::copy_n(stores, kJpegPlanes, ctx->stores);
  ctx->wm_buf = watermark;
  return ctx;
}

size_t measure(const _VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  Carver carver;
  lay_out(carver, create);
  return carver.Needed();
}

// Many cameras send no tables.
void JPGDEC_default_hufftbl(JPGDEC_CTX* ctx) {
  // A stream's own tables replace these and stay in force for later images; slots 2 and 3 get none
  // here.
  JPGDEC_make_hufftbl(true, bits_dc_luminance, val_dc_luminance, &ctx->dc_tbl[0]);
  JPGDEC_make_hufftbl(true, bits_dc_chrominance, val_dc_chrominance, &ctx->dc_tbl[1]);
  JPGDEC_make_hufftbl(false, bits_ac_luminance, val_ac_luminance, &ctx->ac_tbl[0]);
  JPGDEC_make_hufftbl(false, bits_ac_chrominance, val_ac_chrominance, &ctx->ac_tbl[1]);
}

uint32_t describe_frame(zelvo::ByteReader in, bool progressive, _VEK_VIDEO_INFORMATION_STRU* info) {
  JpegFrameHeader header = {};
  // A header that fails before its size is read leaves the caller's width and height as they were.
  header.width = info->width;
  header.height = info->height;
  const uint32_t result = JPGDEC_intepret_sof(in, &header);
  info->width = header.width;
  info->height = header.height;
  info->extension[kProgressiveWord] = progressive;
  if (header.num_comps > 0) info->extension[kComponentsWord] = static_cast<uint32_t>(header.num_comps);
  // Any failure becomes kCodecDamagedData, even an unsupported precision; by now the size and the
  // progressive word are written, but not the sampling.
  if (result != kCodecOk) return kCodecDamagedData;
  info->extension[kSamplingWord] = header.sampling.code;
  return kCodecOk;
}

bool is_length(uint32_t length) {
  return length > 0 && length <= INT32_MAX;
}

}  // namespace

int32_t JPGDEC_GetImageInfo(const uint8_t* data, uint32_t length, _VEK_VIDEO_INFORMATION_STRU* info) {
  if (!info || !info->extension) return answer(kCodecNullArgument);
  if (!data) return answer(kCodecMemory);
  if (!is_length(length)) return answer(kCodecNullArgument);
  const uint8_t* const end = data + length;
  for (int marker; (marker = JPGDEC_search_marker(&data, end)) >= 0;) {
    const zelvo::ByteReader in({data, end});
    if (marker <= 0xC2) return answer(describe_frame(in, marker == 0xC2, info));
    if (marker == 0xC3) return answer(kCodecUnsupported);
    // These two have no segment behind them to skip.
    if (marker == 0xD8 || marker == 0xD9) continue;
    // Read from a copy, so that in still starts at the length. The length counts its own 2 bytes:
    // one of 67 moves data by 67, to just behind the segment.
    const size_t segment = zelvo::ByteReader(in).U16Be();
    if (segment >= in.Left()) break;
    data += segment;
  }
  return answer(kCodecDamagedData);
}

int32_t JPGDEC_GetMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
  if (!create || !create->extension) return answer(kCodecNullArgument);
  // JPGDEC_Create answers kCodecUnsupported for the same sampling.
  if (!JpegSampling{create->extension[kSamplingWord]}.IsKnown()) return answer(kCodecBadParameter);
  if (const uint32_t result = check_size(*create); result != kCodecOk) return answer(result);
  create->memory_size = static_cast<uint32_t>(measure(*create));
  return kCodecOk;
}

int32_t JPGDEC_Create(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
  if (!create || !create->extension || !decoder) return answer(kCodecNullArgument);
  if (!create->memory) return answer(kCodecMemory);
  *decoder = nullptr;
  if (!JpegSampling{create->extension[kSamplingWord]}.IsKnown()) return answer(kCodecUnsupported);
  if (const uint32_t result = check_size(*create); result != kCodecOk) return answer(result);
  if (create->extension[kComponentsWord] < 1 || create->extension[kComponentsWord] > 4)
    return answer(kCodecBadParameter);
  // The size is measured again and memory_size isn't read, so the block must have been sized by
  // JPGDEC_GetMemSize for these same parameters.
  Carver carver(create->memory, measure(*create));
  JPGDEC_CTX* const ctx = lay_out(carver, *create);
  JPGDEC_default_hufftbl(ctx);
  ctx->kernels = JPGDEC_kernels(JPEG_cpu_id());
  *decoder = ctx;
  return kCodecOk;
}

int32_t JPGDEC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame) return answer(kCodecNullArgument);
  if (!frame->stream) return answer(kCodecMemory);
  if (!is_length(frame->stream_length)) return answer(kCodecNullArgument);
  const _VEK_VIDEO_DECODER_PICTURE_PLANES& picture = frame->picture[0];
  if (!picture.y || !picture.cb || !picture.cr) return answer(kCodecMemory);
  auto* const ctx = static_cast<JPGDEC_CTX*>(decoder);
  // Odd sides lose their last sample, so 1281 becomes 1280 with 640 for the chroma. Width doubles
  // as stride: the planes have no padding.
  frame->width = ctx->width & ~1u;
  frame->height = ctx->height & ~1u;
  ctx->planes[0] = {picture.y, frame->width, frame->height, 0, 0};
  ctx->planes[1] = {picture.cb, frame->width / 2, frame->height / 2, 0, 0};
  ctx->planes[2] = {picture.cr, frame->width / 2, frame->height / 2, 0, 0};
  return answer(JPGDEC_decode_frame(ctx, {frame->stream, frame->stream_length}));
}

int32_t JPGDEC_SetDecWatermark(void* decoder, uint32_t on) {
  if (!decoder) return answer(kCodecNullArgument);
  static_cast<JPGDEC_CTX*>(decoder)->wm_enable = on != 0;
  return kCodecOk;
}

// The record's own head tells its length, which is accepted only up to the square of the number of
// 16-line rows: a coded height of 1088 gives 68 rows and a limit of 4624 bytes.
int32_t JPGDEC_announced_watermark(const JPGDEC_CTX* ctx) {
  if (ctx->wm_len < watermark::kHead) return 0;
  const uint32_t length = watermark::kHead + zelvo::ByteReader(ctx->wm_buf + 4, 2).U16Le();
  const uint32_t rows = ctx->created_sampling.CodedHeight(ctx->height) / 16;
  return length <= rows * rows ? static_cast<int32_t>(length) : 0;
}

int32_t JPGDEC_GetDecoderWatermark(void* decoder, uint8_t** record) {
  if (!decoder || !record) return answer(kCodecNullArgument);
  const auto* const ctx = static_cast<const JPGDEC_CTX*>(decoder);
  if (!ctx->wm_enable || ctx->wm_overflow || ctx->wm_len == 0) return 0;
  *record = ctx->wm_buf;
  const int32_t length = JPGDEC_announced_watermark(ctx);
  // 0 when fewer bytes were gathered than the head announces; *record is set all the same.
  return length <= ctx->wm_len ? length : 0;
}

// out must hold kJpegHeaderSize bytes, and the sides must fit in 16 bits.
int32_t JPGDEC_GenerateFileHdr(int32_t quality, uint32_t width, uint32_t height, uint8_t* out, uint32_t* length) {
  if (quality < 0 || quality > 99) return answer(kCodecBadParameter);
  *length = zelvo::WriteJpegHeader({out, zelvo::kJpegHeaderSize},
                                   {static_cast<uint16_t>(width), static_cast<uint16_t>(height)},
                                   zelvo::JpegQuantisersOf(quality));
  return kCodecOk;
}

uint32_t JPGDEC_GetVersion() {
  return 0x08801C5C;  // 2.4.0 of 28 February 2014
}
