/*
 * Sorts the units of a video stream by what they mean for frame boundaries, from a few bytes
 * behind the start code. HEVC and MPEG-4 units are judged by themselves, while H.264 and MPEG-2
 * pictures go through OfPicture, which remembers a first field until its second arrives. An answer
 * of nothing comes before any state changes, so the same unit can be offered again with more
 * bytes.
 */
#include "demux/mpeg2_demux/UnitRoles.h"

#include <algorithm>

#include "common/MediaTypes.h"
#include "common/StartCode.h"
#include "demux/payload/VideoCodecInfo.h"

namespace zelvo {

namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kCode = 3;

// The first bytes of a unit, or all of a shorter one. Nothing while they aren't there.
std::optional<Bytes> HeadOf(Bytes data, size_t enough) {
  data = data.first(std::min(data.size(), enough));
  const size_t size = FindStartCode(data, kCode);
  // A start code found early proves that the unit is complete; without one, it takes the full
  // count. With enough at 12, a unit of 9 bytes passes once the next start code follows it.
  return size < data.size() || size == enough ? std::optional(data.first(size)) : std::nullopt;
}

UnitRole OfHevc(Bytes unit) {
  const uint32_t type = unit[0] >> 1 & 63;
  // The layer number straddles two bytes. 0x26 0x01 0x80 is type 19 in layer 0 with the
  // first-slice bit set, so a picture.
  const bool base_layer = !(unit[0] & 1) && unit[1] >> 3 == 0;
  if (type < 32) return base_layer && unit[2] & 0x80 ? UnitRole::kPicture : UnitRole::kRest;
  if (!base_layer) return UnitRole::kNone;
  if (type == 35) return UnitRole::kDelimiter;
  return type <= 34 || type == 39 ? UnitRole::kHeader : UnitRole::kNone;
}

UnitRole OfMpeg4(uint8_t code) {
  if (code == 0xB6) return UnitRole::kPicture;
  return code <= 0x2F || code == 0xB0 || code == 0xB3 || code == 0xB5 ? UnitRole::kHeader : UnitRole::kNone;
}

}  // namespace

std::optional<UnitRole> UnitRoles::Take(uint32_t codec, Bytes data) {
  if (data.size() < kCode + 3) return std::nullopt;
  switch (codec) {
    case kCodecH264:
      return OfH264(data);
    case kCodecHevc:
      return OfHevc(data.subspan(kCode));
    case kCodecMpeg2:
      return OfMpeg2(data);
    default:
      return OfMpeg4(data[kCode]);
  }
}

std::optional<UnitRole> UnitRoles::OfH264(Bytes data) {
  switch (data[kCode] & 31) {
    case 1:
    case 2:
    case 5: {
      // The slice's first macroblock number is an Exp-Golomb code, in which 0 is a single 1 bit.
      const bool first_macroblock = data[kCode + 1] & 0x80;
      if (!first_macroblock) return UnitRole::kRest;
      if (frame_number_bits_ == 0) return OfPicture({});
      const std::optional<Bytes> head = HeadOf(data, 12);
      return head ? std::optional(OfPicture(H264Fields(*head, frame_number_bits_))) : std::nullopt;
    }
    case 3:
    case 4:
    case 19:
    case 20:
      return UnitRole::kRest;
    case 7: {
      const std::optional<Bytes> head = HeadOf(data, 1024);
      if (!head) return std::nullopt;
      frame_number_bits_ = H264FieldNumberBits(head->subspan(kCode));
      return UnitRole::kHeader;
    }
    case 6:
    case 8:
    case 14:
    case 15:
      return UnitRole::kHeader;
    case 9:
      return UnitRole::kDelimiter;
    default:
      return UnitRole::kNone;
  }
}

std::optional<UnitRole> UnitRoles::OfMpeg2(Bytes data) {
  constexpr uint8_t kPicture = 0, kSequence = 0xB3, kGroup = 0xB8;
  constexpr size_t kWithExtension = 32;  // and too little to reach that of the next picture
  if (data[kCode] == kPicture) {
    if (data.size() < kWithExtension) return std::nullopt;
    return OfPicture(Mpeg2Fields(data.first(kWithExtension)));
  }
  if (data[kCode] != kSequence && data[kCode] != kGroup) return UnitRole::kNone;
  first_field_ = {};
  return UnitRole::kHeader;
}

UnitRole UnitRoles::OfPicture(const Fields& fields) {
  const bool is_second = fields.Completes(first_field_);
  // A completed pair is forgotten, so three fields that could each complete the one before give
  // kPicture, kSecondField, kPicture.
  first_field_ = is_second ? Fields{} : fields;
  return is_second ? UnitRole::kSecondField : UnitRole::kPicture;
}

}  // namespace zelvo
