#include "common/Fields.h"

#include <algorithm>
#include <array>

#include "common/BitReader.h"
#include "common/StartCode.h"

namespace zelvo {

namespace {
constexpr uint32_t kBoth = Fields::kTop | Fields::kBottom;
}

Fields H264Fields(std::span<const uint8_t> frame, uint32_t frame_num_bits) {
  Fields fields;
  for (size_t at = FindStartCode(frame); at + 4 < frame.size(); at = FindStartCode(frame, at + 3)) {
    const uint32_t type = frame[at + 3] & 31;
    if (type != 1 && type != 5) continue;
    std::array<uint8_t, 16> head;
    const size_t length = std::min(head.size(), frame.size() - at - 4);
    BitReader bits(head.data(), RemoveEmulation(frame.subspan(at + 4, length), head.data()));
    for (int i = 0; i < 3; ++i) bits.ReadUe();  // first macroblock, slice type, picture parameter set
    fields.picture = bits.Read(frame_num_bits);
    fields.parities |= !bits.Flag() ? kBoth : bits.Flag() ? Fields::kBottom : Fields::kTop;
    if (fields.parities == kBoth) break;
  }
  return fields;
}

Fields Mpeg2Fields(std::span<const uint8_t> frame) {
  constexpr uint32_t kPictureCoding = 8;
  Fields fields;
  for (size_t at = FindStartCode(frame); at + 6 < frame.size(); at = FindStartCode(frame, at + 3)) {
    const uint8_t code = frame[at + 3];
    BitReader bits(frame.subspan(at + 4, 3));
    if (code == 0) {
      fields.picture = bits.Read(10);  // temporal_reference
    } else if (code == 0xB5 && bits.Read(4) == kPictureCoding) {
      bits.Skip(18);
      fields.parities |= bits.Read(2);  // picture_structure
    } else if (code < 0xB0 && fields.parities == 0) {
      fields.parities = kBoth;  // a slice of MPEG-1
    }
    if (fields.parities == kBoth) break;
  }
  return fields;
}

}  // namespace zelvo
