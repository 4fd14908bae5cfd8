/*
 * Tells from the first header bits of a frame whether it holds a top field, a bottom field or
 * both. Each function walks the units of the frame, gathers parities with OR, and stops as soon as
 * both are there.
 */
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
  for (const Unit unit : Units(frame, 2)) {
    const uint32_t type = unit[0] & 31;
    // Types 1 and 5 are slices of ordinary and of IDR pictures.
    if (type != 1 && type != 5) continue;
    std::array<uint8_t, 16> head;
    const auto behind_header = unit.Rest().subspan(1);
    const size_t length = std::min(head.size(), behind_header.size());
    // Emulation bytes must go before the bits are read, or they would shift the fields behind
    // them.
    BitReader bits(head.data(), RemoveEmulation(behind_header.first(length), head.data()));
    for (int i = 0; i < 3; ++i) bits.ReadUe();  // first macroblock, slice type, picture parameter set
    fields.picture = bits.Read(frame_num_bits);
    // The second flag exists only when the first is set: 0 is a whole picture, 1 0 a top field, 1
    // 1 a bottom field.
    fields.parities |= !bits.Flag() ? kBoth : bits.Flag() ? Fields::kBottom : Fields::kTop;
    if (fields.parities == kBoth) break;
  }
  return fields;
}

Fields Mpeg2Fields(std::span<const uint8_t> frame) {
  constexpr uint32_t kPictureCoding = 8;
  Fields fields;
  for (const Unit unit : Units(frame, 4)) {
    const uint8_t code = unit[0];
    BitReader bits(unit.Rest().subspan(1, 3));
    if (code == 0) {
      fields.picture = bits.Read(10);  // temporal_reference
    } else if (code == 0xB5 && bits.Read(4) == kPictureCoding) {
      // With the 4 bits of the identifier and the 2 read next, this uses exactly the 24 bits given
      // to the reader. The values 1, 2 and 3 match kTop, kBottom and both.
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
