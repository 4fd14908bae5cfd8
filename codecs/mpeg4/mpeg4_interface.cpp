/*
 * Checks the arguments of the public calls and passes the work on to the decoder behind an untyped
 * handle. A caller first asks for the memory size, then supplies that memory to the create call,
 * and gives the handle it receives to the decoding, setting and reference calls. Decoding goes on
 * to the frame or stream functions, while the settings and the saved reference change fields of
 * the decoder record directly. Finding the type of a frame needs no decoder.
 */
#include <algorithm>
#include <cstring>

#include "codecs/mpeg4/mpeg4_decoder.h"
#include "codecs/mpeg4/mpeg4_headers.h"

namespace {

constexpr auto kNullArgument = static_cast<int32_t>(kCodecNullArgument);
constexpr auto kNoMemory = static_cast<int32_t>(kCodecMemory);
constexpr auto kBadParameter = static_cast<int32_t>(kCodecBadParameter);

MP4DEC_DECODER& instance(void* decoder) {
  return *static_cast<MP4DEC_DECODER*>(decoder);
}

// Testing the smaller and the larger side covers both limits at once: 8191 x 1 passes, 0 x 16 and
// 8192 x 16 do not. It must come before the casts to int and before MP4DEC_memory_size, whose
// 32-bit sum stays near 524 million at the largest size.
bool has_possible_size(const _VIDEO_DECODER_CREATE_PARAM_STRU& create) {
  constexpr uint32_t kLongestSide = 8191;
  return std::min(create.width, create.height) >= 1 && std::max(create.width, create.height) <= kLongestSide;
}

// Touches only the bits in flags, so deblocking and deringing can be switched independently. Any
// nonzero value of on sets them.
int32_t set_postproc(void* decoder, uint32_t flags, int32_t on) {
  if (!decoder) return kNullArgument;
  uint32_t& set = instance(decoder).postproc_flags;
  set = on ? set | flags : set & ~flags;
  return kCodecOk;
}

// The checks shared by both group calls. All nine planes must be present and begin at a multiple
// of 16. Pointers are tested before the mode, so a call that is wrong in both answers kNoMemory.
int32_t check_group(const void* decoder, const MP4DEC_DATA* data, int32_t mode, uint8_t* const planes[9]) {
  const auto usable = [](const uint8_t* plane) { return plane && reinterpret_cast<uintptr_t>(plane) % 16 == 0; };
  if (!decoder || !data || !planes || !std::all_of(planes, planes + 9, usable)) return kNoMemory;
  return mode < 0 || mode > 2 ? kBadParameter : int32_t{kCodecOk};
}

}  // namespace

int32_t MP4DEC_GetMemSize(_VIDEO_DECODER_CREATE_PARAM_STRU* create) {
  if (!create) return kNullArgument;
  if (!has_possible_size(*create)) return kBadParameter;
  create->memory_size = MP4DEC_memory_size(static_cast<int>(create->width), static_cast<int>(create->height));
  return kCodecOk;
}

int32_t MP4DEC_Create(_VIDEO_DECODER_CREATE_PARAM_STRU* create, void** decoder) {
  if (!create || !decoder) return kNullArgument;
  if (!create->memory) return kNoMemory;
  if (!has_possible_size(*create)) return kBadParameter;
  const auto width = static_cast<int>(create->width), height = static_cast<int>(create->height);
  // The size needed is written back, so that the caller can allocate that much and call again.
  if (const uint32_t needed = MP4DEC_memory_size(width, height); create->memory_size < needed) {
    create->memory_size = needed;
    return kNoMemory;
  }
  *decoder = MP4DEC_decoder_create(create->memory, create->memory_size, width, height);
  // A null from MP4DEC_decoder_create has by now been stored in the caller's handle as well.
  return *decoder ? int32_t{kCodecOk} : kNoMemory;
}

int32_t MP4DEC_DecodeOneFrame(void* decoder, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame) return kNullArgument;
  if (!frame->stream) return kNoMemory;
  // The length is judged as a signed number, so 2^31 bytes and more are refused together with
  // anything shorter than a start code of four bytes.
  if (static_cast<int32_t>(frame->stream_length) < 4) return kBadParameter;
  const MP4DEC_PLANES& planes = frame->picture[0];
  if (!planes.y || !planes.cb || !planes.cr) return kNoMemory;
  return static_cast<int32_t>(MP4DEC_decode_one_frame(instance(decoder), *frame));
}

int32_t MP4DEC_Decode(void* decoder, const MP4DEC_DATA* units, int32_t count, int32_t mode, uint8_t* const planes[9]) {
  if (const int32_t result = check_group(decoder, units, mode, planes); result != kCodecOk) return result;
  // Has to precede the cast to size_t, which would turn -1 into an enormous span. Zero is let
  // through as an empty one.
  if (count < 0) return kBadParameter;
  return static_cast<int32_t>(
      MP4DEC_decode_rawstream(instance(decoder), {units, static_cast<size_t>(count)}, mode, planes));
}

int32_t MP4DEC_Decode_frames(void* decoder, const MP4DEC_DATA* buffers, int32_t mode, uint8_t* const planes[9]) {
  if (const int32_t result = check_group(decoder, buffers, mode, planes); result != kCodecOk) return result;
  return static_cast<int32_t>(MP4DEC_execute_decode_frames(instance(decoder), buffers, mode, planes));
}

int32_t MP4DEC_SetBDecodeMask(void* decoder, uint32_t mask) {
  if (!decoder) return kNoMemory;
  // Only the two low bits count, so 5 is kept as 1. A new decoder starts with both set.
  instance(decoder).b_decode_mask = mask & 3;
  return kCodecOk;
}

int32_t MP4DEC_SetDeblock(void* decoder, int32_t on) {
  return set_postproc(decoder, kMpeg4DeblockLuma | kMpeg4DeblockChroma, on);
}

int32_t MP4DEC_SetDering(void* decoder, int32_t on) {
  return set_postproc(decoder, kMpeg4Dering, on);
}

// The caller's buffer takes the three planes one after the other, then the times; kUnused comes on
// top of that.
int32_t MP4DEC_GetRefImageSize(void* decoder, uint32_t* size) {
  constexpr size_t kUnused = 64;
  if (!decoder || !size) return kNullArgument;
  const auto [y, u, v] = MP4DEC_plane_sizes(instance(decoder));
  *size = static_cast<uint32_t>(y + u + v + sizeof(MP4DEC_TIMES) + kUnused);
  return kCodecOk;
}

int32_t MP4DEC_SaveRefImage(void* decoder, uint8_t* buffer) {
  if (!decoder) return kNullArgument;
  if (!buffer) return kNoMemory;
  MP4DEC_DECODER& dec = instance(decoder);
  MP4DEC_need_references(dec, 1);
  // What the picture and its borders occupy of the luma plane. The plane is longer, and its
  // remainder is saved as zeros, so that equal pictures give equal buffers.
  auto samples = static_cast<size_t>(dec.edged_width * dec.edged_height);
  const size_t chroma_samples = samples / 4;
  for (const std::span<uint8_t> plane : MP4DEC_whole_planes(dec, dec.last_ref)) {
    // No picture ever writes the spare bytes.
    buffer = std::fill_n(std::copy_n(plane.data(), samples, buffer), plane.size() - samples, 0);
    // The first plane is luma; the two after it have half the width and half the height.
    samples = chroma_samples;
  }
  // By now buffer points behind the third plane. Copying bytes avoids any demand on the alignment
  // of that address.
  std::memcpy(buffer, &dec.times, sizeof dec.times);
  return kCodecOk;
}

// Reads the layout that MP4DEC_SaveRefImage writes. No length is passed, so the buffer must come
// from a decoder with the same plane sizes.
int32_t MP4DEC_UpdateRefImage(void* decoder, const uint8_t* buffer) {
  if (!decoder) return kNullArgument;
  if (!buffer) return kNoMemory;
  MP4DEC_DECODER& dec = instance(decoder);
  for (const std::span<uint8_t> plane : MP4DEC_whole_planes(dec, dec.last_ref)) {
    std::memcpy(plane.data(), buffer, plane.size());
    buffer += plane.size();
  }
  std::memcpy(&dec.times, buffer, sizeof dec.times);
  // The time resolution of MPEG-4 is a 16-bit number, so a time increment takes no more than 16
  // bits.
  dec.times.time_inc_bits = std::min(dec.times.time_inc_bits, 16u);
  // The restored picture counts as one reference; a higher count is left as it is.
  dec.written_refs = std::max(dec.written_refs, 1);
  return kCodecOk;
}

int32_t MP4DEC_GetFrameType(const uint8_t* data, uint32_t length, uint32_t* type) {
  if (!data) return kNoMemory;
  if (!type) return kNullArgument;
  if (static_cast<int32_t>(length) < 4) return kBadParameter;
  std::span<const uint8_t> rest(data, length);
  // Each unit found is taken off rest, so the search moves past layer and group headers to the
  // first VOP. Its coding type is in the first two bits. No VOP, an empty one or an S-VOP ends in
  // kCodecDamagedData, and for the S-VOP type has been written nevertheless.
  for (MP4DEC_UNIT unit; MP42DEC_get_next_unit(rest, unit);) {
    if (unit.code != kMpeg4Vop) continue;
    if (unit.body.empty()) break;
    *type = MP4DEC_BITREADER(unit.body).Read(2);
    if (*type == kMpeg4SVop) break;
    return kCodecOk;
  }
  return static_cast<int32_t>(kCodecDamagedData);
}

uint32_t MP4DEC_GetVersion() {
  return 0x08201C5C;  // 2.1.0 of 2014-02-28
}
