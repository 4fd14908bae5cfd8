/*
 * Turns a private frame into its type, sub-type, value and the part to hand out. ReadPrivateFrame
 * looks up the type in kKinds, where every kind has one layout for MPEG-2 streams and one for RTP,
 * and cuts the output from the frame without copying. Watermarks take their own path through
 * ReadWatermark, which needs a sample of the video frame they belong to. Position text is
 * deciphered where it lies, so the caller's frame changes.
 */
#include "demux/payload/PrivateFrames.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/ByteReader.h"
#include "common/SystemKeys.h"

namespace zelvo {

namespace {

// Where a field of the private information comes from: the frame's header, or always the same.
enum class From { kZero, kOnes, kHeader };

// A skip smaller than the header hands out part of the header too: 4 drops just the type and the
// length word. A kind's fields may still be read from there.
struct Layout {
  From sub_type;
  From value;
  uint32_t skip;  // bytes in front of what is handed out
  uint32_t cut;   // bytes at the end that are not handed out
};

struct Kind {
  uint32_t type;
  Layout mpeg2;
  Layout rtp;
};

constexpr Kind kKinds[] = {
    // intelligent data
    {3, {From::kHeader, From::kHeader, 12, 0}, {From::kHeader, From::kHeader, 8, 0}},
    {4, {From::kHeader, From::kHeader, 12, 0}, {From::kHeader, From::kHeader, 8, 0}},
    {5, {From::kHeader, From::kHeader, 12, 0}, {From::kHeader, From::kHeader, 8, 0}},
    // motion statistics
    {6, {From::kHeader, From::kHeader, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    // position text
    {7, {From::kHeader, From::kOnes, 12, 0}, {From::kHeader, From::kOnes, 8, 0}},
    // motion, and with its position
    {8, {From::kZero, From::kZero, 4, 0}, {From::kZero, From::kZero, 0, 0}},
    {9, {From::kHeader, From::kHeader, 12, 0}, {From::kHeader, From::kHeader, 8, 0}},
    // device
    {11, {From::kHeader, From::kOnes, 12, 0}, {From::kHeader, From::kOnes, 8, 0}},
    // fire point
    {12, {From::kZero, From::kOnes, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    // picture
    {13, {From::kZero, From::kZero, 4, 0}, {From::kZero, From::kOnes, 0, 8}},
    // MPR
    {14, {From::kZero, From::kZero, 12, 0}, {From::kZero, From::kZero, 8, 0}},
    // eagle eye, AUTOME, UAV
    {15, {From::kZero, From::kOnes, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    {16, {From::kZero, From::kOnes, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    {17, {From::kZero, From::kOnes, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    // thermal: plain, extended, raw
    {0x101, {From::kHeader, From::kOnes, 0, 0}, {From::kHeader, From::kOnes, 0, 0}},
    {0x102, {From::kZero, From::kOnes, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    {0x103, {From::kZero, From::kOnes, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    // vessel
    {0x104, {From::kZero, From::kZero, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    // fisheye
    {0x200, {From::kZero, From::kOnes, 12, 0}, {From::kZero, From::kOnes, 8, 0}},
    // extended metadata
    {0x801, {From::kZero, From::kZero, 12, 0}, {From::kZero, From::kZero, 8, 0}},
};

const Kind* FindKind(uint32_t type) {
  const auto* const found = std::ranges::find(kKinds, type, &Kind::type);
  return found == std::end(kKinds) ? nullptr : found;
}

struct HeaderFields {
  uint32_t sub_type;
  uint32_t value;
};

// The value's halves lie three bytes apart behind the sub-type.
HeaderFields ReadHeader(PrivateHeader header, uint32_t type, std::span<const uint8_t> frame) {
  ByteReader in(frame);
  // Motion with its position has four more bytes in front of the sub-type even in RTP, as if it
  // had the longer header.
  if (header == PrivateHeader::kMpeg2 || type == kPrivateMotionPosition) in.Skip(4);
  uint32_t sub_type = in.U16Be();
  in.Skip(1);
  // Read in a statement of its own, as the operands of | are evaluated in no fixed order. The
  // bytes 00 01 80 12 34 80 56 78 give sub-type 1 and value 0x12345678.
  uint32_t high = in.U16Be();
  in.Skip(1);
  return {sub_type, high << 16 | in.U16Be()};
}

uint32_t ReadWatermark(PrivateHeader header, std::span<uint8_t> frame, DECRYPT_PARAM* param, bool sampled,
                       _IDMX_PRIVATE_INFO* info, std::span<uint8_t>* out) {
  bool mpeg2 = header == PrivateHeader::kMpeg2;
  ByteReader in(frame);
  in.Skip(mpeg2 ? 4 : 0);
  info->sub_type = in.U16Be();
  in.Skip(8);
  uint32_t length = in.U8() & 15u;
  length = length * 16 + in.U8();
  auto data = in.Take(length);
  // Checked once for all the reads above, before any of the values is relied on.
  if (!in.Ok()) return kIdmxBadData;
  auto key = GetWatermarkKey();
  // A sub-type without a known cipher, or a system without a key, is no error of the stream, so
  // the frame is passed over.
  if ((info->sub_type != 1 && info->sub_type != 2) || !key) return kIdmxMoreData;
  if (!param->has_sample) return mpeg2 ? kIdmxMoreData : kIdmxBadData;
  if (!sampled) return kIdmxBadData;

  std::copy(key->begin(), key->end(), param->key);
  param->data = data.data();
  param->length = length;
  int deciphered = waterdata_decrypt(param, info->sub_type == 1 ? 3 : 10);
  // The record outlives this call, so the key is wiped before the outcome is looked at, on failure
  // as well.
  std::memset(param->key, 0, sizeof param->key);
  if (!deciphered) return kIdmxMoreData;

  constexpr size_t kMark = 4;
  ByteReader result(param->result, param->result_length);
  auto mark = result.Take(kMark);
  std::string_view text(reinterpret_cast<const char*>(mark.data()), mark.size());
  uint32_t size = result.U16Le();
  // A wrong key shows here: the mark must be readable and the size must match what is left
  // exactly. With 64 bytes deciphered, mark and size take 6, so the size must be 58.
  if ((text != "ZWMI" && text != "UWMI") || size != result.Left()) return kIdmxBadData;
  // Moved to the front of the frame, over its header, so that the output lies in the frame and not
  // in the record, which the next watermark overwrites. It fits, being shorter than the data it
  // came from.
  std::memcpy(frame.data(), result.Rest().data(), size);
  *out = frame.first(size);
  return 0;
}

// False when the text is enciphered and the system has no key.
bool DecipherPositionText(uint32_t sub_type, std::span<uint8_t> text) {
  // Other sub-types are plain text and need no key.
  if (sub_type != 1 && sub_type != 2) return true;
  auto key = GetPositionTextKey();
  if (!key) return false;
  // Sub-type 1 means ten rounds here but three for a watermark, so the two choices can't share
  // code.
  DecryptBytes(text, key->data(), sub_type == 1 ? 10 : 3);
  return true;
}

}  // namespace

bool IsPrivateKind(uint32_t type) {
  // Watermarks have no entry in the table, so the answer for them is false.
  return FindKind(type) != nullptr;
}

std::optional<uint32_t> PrivateTypeOf(std::span<const uint8_t> frame) {
  ByteReader in(frame);
  uint32_t type = in.U16Be();
  uint32_t words = in.U16Be();
  // The length word counts four-byte words behind itself: a frame of 32 bytes has 28 left and must
  // say 7.
  if (!in.Ok() || words * 4 != in.Left()) return std::nullopt;
  return type;
}

uint32_t ReadPrivateFrame(PrivateHeader header, uint32_t type, std::span<uint8_t> frame, DECRYPT_PARAM* watermark,
                          bool sampled, _IDMX_PRIVATE_INFO* info, std::span<uint8_t>* out) {
  *info = {.type = type, .sub_type = 0, .value = 0, .reserved = 0, .relative_time = 0};
  // Has to come before the lookup, which would refuse the type.
  if (type == kPrivateWatermark) return ReadWatermark(header, frame, watermark, sampled, info, out);
  const Kind* const kind = FindKind(type);
  if (!kind) return kIdmxRefused;

  const bool mpeg2 = header == PrivateHeader::kMpeg2;
  const Layout& layout = mpeg2 ? kind->mpeg2 : kind->rtp;
  const uint32_t header_size = mpeg2 ? 12 : 8;
  // The fields are read even where the layout ignores them, so the header must be there in full.
  // The sum keeps the subtraction for the output from wrapping; a picture in RTP with 100 bytes
  // hands out 92.
  if (frame.size() < std::max(header_size, layout.skip + layout.cut)) return kIdmxBadData;
  HeaderFields fields = ReadHeader(header, type, frame);
  if (layout.sub_type == From::kHeader) info->sub_type = fields.sub_type;
  if (type == kPrivateDevice && info->sub_type > 1) info->sub_type = 0;
  if (layout.value != From::kZero) info->value = layout.value == From::kOnes ? 0xFFFFFFFF : fields.value;
  *out = frame.subspan(layout.skip, frame.size() - layout.skip - layout.cut);
  // Comes after the sub-type is set, which chooses the cipher. Without a key, info and out are
  // already filled, so the caller must go by the answer.
  if (type == kPrivatePositionText && !DecipherPositionText(info->sub_type, *out)) return kIdmxMoreData;
  return 0;
}

}  // namespace zelvo
