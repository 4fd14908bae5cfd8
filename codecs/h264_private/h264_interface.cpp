/*
 * Offers the decoder to its caller through plain functions that answer with a result code. The
 * caller asks for the memory size, provides the block, and creates the decoder inside it; settings
 * can then be changed between calls. A decode call takes one group: the reference picture comes
 * first in the stream, and its B pictures follow. Pictures are placed in display order, with the
 * reference last, and the noise filter runs over them only when the whole group was intact.
 */
#include <algorithm>
#include <cstring>
#include <new>

#include "codecs/h264_private/h264_decoder.h"
#include "codecs/support/carver.h"
#include "codecs/support/watermark.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"

namespace {

constexpr uint32_t kLargestSide = 16384;
constexpr size_t kLargestBlock = size_t{1} << 30;
constexpr uint32_t kLeastInterlacedHeight = 350;

constexpr int32_t answer(VideoCodecResult result) {
  return static_cast<int32_t>(result);
}

bool size_allowed(const _VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  return create.width > 0 && create.width <= kLargestSide && create.width % 16 == 0 && create.height > 0 &&
         create.height <= kLargestSide;
}

// Both callers have checked that extension isn't null. The size query and the creation start from
// this same state, so that they carve the same buffers.
H264DEC_INSTANCE H264_init_param(const _VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  H264DEC_INSTANCE d = {};
  d.interlace = create.extension[0];
  d.width = static_cast<int32_t>(create.width);
  d.display_height = static_cast<int32_t>(create.height);
  // parities() reads interlace, which therefore has to be set first. An interlaced height of 360
  // is rounded up to 368, which gives fields of 184 rows and an mb_height of 11.
  d.height = ((d.display_height + 15) & ~15) / d.parities();
  d.mb_width = d.width / 16;
  d.mb_height = d.height / 16;
  d.kind = d.output_kinds[0] = kH264I;
  d.syntax_version = kH264Jm20;
  d.b_decode_count = 2;
  return d;
}

template <class T>
int32_t set(void* decoder, T H264DEC_INSTANCE::*setting, T value) {
  if (!decoder) return answer(kCodecNullArgument);
  static_cast<H264DEC_INSTANCE*>(decoder)->*setting = value;
  return kCodecOk;
}

// Counts the reference and its B pictures; 0 stands for a type that can't be decoded.
int pictures_in_group(uint32_t type) {
  switch (type) {
    case kFrameI:
    case kFrameP:
      return 1;
    case kFrameOneB:
      return 2;
    case kFrameTwoB:
      return 3;
    default:
      return 0;
  }
}

bool usable(const H264Planes& planes) {
  const auto aligned = [](const uint8_t* plane) { return plane && reinterpret_cast<uintptr_t>(plane) % 16 == 0; };
  return aligned(planes.y) && aligned(planes.cb) && aligned(planes.cr);
}

// Each picture starts with 20 bytes: 14 of fields, 2 that are skipped and 4 with the payload's
// length. The reader is checked once, before any of it is used. place is the index in display
// order.
bool decode_next(H264DEC_INSTANCE& d, zelvo::ByteReader& chain, const H264Planes* planes, int place) {
  H264_PICTURE_HEADER header;
  header.type = chain.U16Le();
  header.key_word = chain.U16Le();
  header.first_field_length = chain.U32Le();
  header.flags = chain.U32Le();
  header.qp = static_cast<int8_t>(chain.U8());
  header.deblock_mode = static_cast<int8_t>(chain.U8());
  chain.Skip(2);
  header.payload = chain.Take(chain.U32Le());
  if (!chain.Ok() || !H264_DecodeOneFrame(d, header, planes[place])) return false;
  d.output_kinds[1 + place] = d.kind;
  return true;
}

}  // namespace

int32_t H264_GetDecoderMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
  if (!create || !create->extension) return answer(kCodecNullArgument);
  if (!size_allowed(*create)) return answer(kCodecBadParameter);
  H264DEC_INSTANCE d = H264_init_param(*create);
  // Without a block the carver only adds up sizes. The order of the requests has to match the one
  // in H264_CreateDecoder.
  Carver carver;
  carver.Take<H264DEC_INSTANCE>(1);
  H264_init_buffers(d, carver);
  const bool fits = carver.Needed() < kLargestBlock;
  create->memory_size = fits ? static_cast<uint32_t>(carver.Needed()) : 0;
  return answer(fits ? kCodecOk : kCodecMemory);
}

int32_t H264_CreateDecoder(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
  if (!create || !decoder || !create->extension) return answer(kCodecNullArgument);
  if (!create->memory) return answer(kCodecMemory);
  if (!size_allowed(*create) || (create->extension[0] && create->height < kLeastInterlacedHeight)) {
    return answer(kCodecBadParameter);
  }
  H264DEC_INSTANCE d = H264_init_param(*create);
  Carver carver(create->memory, create->memory_size);
  H264DEC_INSTANCE* const place = carver.Take<H264DEC_INSTANCE>(1);
  H264_init_buffers(d, carver);
  // Nothing is written to the caller's block before this check; until then the state is a local
  // copy.
  if (!carver.Fits()) return answer(kCodecMemory);
  // Stands in for a reference that was never written, which is read with a stride of 0.
  std::memset(d.zero_row, 0, static_cast<size_t>(d.stride));
  d.kernels = H264_select_kernels(H264_cpu_id());
  *decoder = new (place) H264DEC_INSTANCE(d);
  return kCodecOk;
}

int32_t H264_Decode(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame || !frame->frame_info) return answer(kCodecNullArgument);
  return frame->stream ? H264_DecodeEx(decoder, frame) : answer(kCodecMemory);
}

// Expects pointers that H264_Decode has already checked.
int32_t H264_DecodeEx(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame) {
  H264DEC_INSTANCE& d = *static_cast<H264DEC_INSTANCE*>(decoder);
  const uint32_t type = frame->frame_info[kH264InfoGroupType];
  const int coded = pictures_in_group(type);
  if (coded == 0) return answer(kCodecUnsupported);
  // This covers the planes of every coded picture, even of B pictures that b_decode_count leaves
  // out.
  if (!std::all_of(frame->picture, frame->picture + coded, usable)) return answer(kCodecMemory);

  // With two B pictures coded and a count of 1, the reference goes to picture[1] and the first B
  // picture to picture[0]; the second stays unread.
  const int b_pictures = std::min(d.b_decode_count, coded - 1);
  frame->frame_info[kH264InfoPictures] = static_cast<uint32_t>(b_pictures + 1);
  frame->frame_info[kH264InfoInterlaced] = d.interlace;
  frame->width = static_cast<uint32_t>(d.width);
  frame->height = static_cast<uint32_t>(d.display_height);
  d.watermark_count = 0;

  zelvo::ByteReader chain(frame->stream, frame->stream_length);
  bool intact = decode_next(d, chain, frame->picture, b_pictures);
  if (intact) d.td = coded;
  for (int k = 0; intact && k < b_pictures; ++k) intact = decode_next(d, chain, frame->picture, k);
  // B pictures move the E-frame scheme on; later references must not depend on whether they were decoded.
  if (coded > 1 && (!intact || b_pictures < coded - 1)) d.e_frame_state = 0;
  // After damage the noise filter is left out, and output_kinds[0] keeps its value from the last
  // intact group.
  if (!intact) return answer(kCodecDamagedData);

  if (d.de_noise) {
    H264_FilterDUzizTemporalDeNoise(d, {frame->picture, static_cast<size_t>(b_pictures + 1)}, type == kFrameI);
  }
  // The noise filter still needs the old entry, so the reference's kind moves to the front only
  // now, for the next group.
  d.output_kinds[0] = d.output_kinds[1 + b_pictures];
  return kCodecOk;
}

// A count of 0 or less leaves only the reference pictures.
int32_t H264_SetBDecodeNum(void* decoder, int32_t count) {
  return set(decoder, &H264DEC_INSTANCE::b_decode_count, std::max(count, 0));
}

int32_t H264_SetBDeblock(void* decoder, uint32_t on) {
  return set(decoder, &H264DEC_INSTANCE::b_deblock, on != 0);
}

int32_t H264_SetDeflash(void* decoder, uint32_t on) {
  return set(decoder, &H264DEC_INSTANCE::de_noise, on != 0);
}

int32_t H264_SetInterlace(void* decoder, uint32_t on) {
  return set(decoder, &H264DEC_INSTANCE::set_interlace, on != 0);
}

int32_t H264_SetDetectWatermark(void* decoder, uint32_t on) {
  return set(decoder, &H264DEC_INSTANCE::detect_watermark, on != 0);
}

// Answers the payload's length, or 0 if detection is off or the length is out of bounds; payload
// is then left as it was. Otherwise it points into the decoder's own buffer.
int32_t H264_GetWatermark(void* decoder, const uint8_t** payload) {
  if (!decoder || !payload) return answer(kCodecNullArgument);
  const H264DEC_INSTANCE& d = *static_cast<const H264DEC_INSTANCE*>(decoder);
  if (!d.detect_watermark) return 0;
  const int32_t length = watermark::record_length(d.watermark, d.watermark_count) - watermark::kHead;
  // For 1920 x 1088 the upper bound is 8160 * 4 - 8 = 32632.
  if (length < 0 || length > d.width * d.height / 256 * 4 - 8) return 0;
  *payload = d.watermark + watermark::kHead;
  return length;
}

uint32_t H264_GetVersion() {
  return 0x0C401C54;  // 3.2.0 of 2014-02-20
}
