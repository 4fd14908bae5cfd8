/*
 * Tells from unit and slice headers whether a P frame needs the key frame alone. SmartFrameType
 * goes by the first two bytes of each unit and keeps no state, while KeyReferences has to see
 * frames in stream order, as parameter sets and what the last key frame said stay in its members.
 * For H.264 those sets give the field lengths with which SkipCounts reaches the flags that matter
 * in a slice header. For HEVC the temporal layers decide. In both, the first slice settles the
 * answer.
 */
#include "demux/payload/SmartFrame.h"

#include <algorithm>
#include <array>

#include "common/MediaTypes.h"
#include "common/StartCode.h"

namespace zelvo {

namespace {

SmartFrame OfUnit(uint8_t first, uint8_t second) {
  constexpr uint8_t kHevcTrailing = 0x02;
  switch (first) {
    case 0x01:
    case 0x21:
      return kSmartOrdinary;
    case 0x41:
      return kSmartRefersToKey;
    case kHevcTrailing:
      if (second == 0x03) return kSmartOrdinary;
      return second == 0x02 ? kSmartRefersToKey : kSmartNone;
    default:
      return kSmartNone;
  }
}

// The beginning of a unit behind its header byte.
class Head {
 public:
  // The unit must hold at least its header byte, or size() - 1 wraps around. bytes_ has to stay
  // declared before size_, whose initializer writes into it.
  explicit Head(std::span<const uint8_t> unit)
      : size_(RemoveEmulation(unit.subspan(1, std::min(unit.size() - 1, bytes_.size())), bytes_.data())) {}
  BitReader Bits() const { return BitReader(bytes_.data(), size_); }

 private:
  std::array<uint8_t, 32> bytes_;
  size_t size_;
};

}  // namespace

SmartFrame SmartFrameType(std::span<const uint8_t> frame, StartCodes start_codes) {
  for (const Unit unit : Units(frame, 3)) {
    // A zero just before 00 00 01 makes it a four-byte code. With kFourBytes, units behind a bare
    // three-byte code are passed over.
    const bool is_long = unit.Offset() > 0 && frame[unit.Offset() - 1] == 0;
    if (start_codes == StartCodes::kFourBytes && !is_long) continue;
    const SmartFrame type = OfUnit(unit[0], unit[1]);
    if (type != kSmartNone) return type;
  }
  return kSmartNone;
}

bool KeyReferences::RefersToKey(uint32_t codec, std::span<const uint8_t> frame) {
  return codec == kCodecHevc ? HevcRefersToKey(frame) : codec == kCodecH264 && H264RefersToKey(frame);
}

bool KeyReferences::H264RefersToKey(std::span<const uint8_t> frame) {
  for (const Unit unit : Units(frame, 3)) {
    const uint32_t type = unit[0] & 31;
    // A sequence set that can't be used also makes the picture set unknown, so slices aren't
    // judged until another picture set is read.
    if (type == 7 && !ReadH264Counting(unit.Rest(), &counting_)) picture_set_.is_known = false;
    if (type == 8) ReadPictureSet(unit.Rest());
    if (type != 1 && type != 5) continue;
    // A slice of type 5 renews keeps_key_ but can't return true below, as 0x41 is of type 1.
    if (type == 5) keeps_key_ = picture_set_.is_known && StaysReference(unit.Rest());
    return unit[0] == 0x41 && picture_set_.is_known && NamesReference(unit.Rest());
  }
  return false;
}

void KeyReferences::ReadPictureSet(std::span<const uint8_t> unit) {
  const Head head(unit);
  BitReader bits = head.Bits();
  bits.ReadUe();
  bits.ReadUe();
  bits.Skip(1);
  picture_set_ = {};
  picture_set_.has_order_change = bits.Flag();
  const bool has_slice_groups = bits.ReadUe() != 0;
  picture_set_.references = bits.ReadUe() + 1;
  bits.ReadUe();
  bits.Skip(3);
  for (int i = 0; i < 3; ++i) bits.ReadSe();
  bits.Skip(2);
  picture_set_.has_redundant = bits.Flag();
  // Slice groups put further fields before the ones read above, so a set that has them counts as
  // unknown.
  picture_set_.is_known = bits.Ok() && !has_slice_groups;
}

// What a slice header says of its picture's number and order.
void KeyReferences::SkipCounts(bool is_key, BitReader& bits) const {
  bits.ReadUe();
  bits.Skip(counting_.number_bits);
  const bool is_field = counting_.may_have_fields && bits.Flag();
  if (is_field) bits.Skip(1);
  if (is_key) bits.ReadUe();
  const bool has_second_change = picture_set_.has_order_change && !is_field;
  // order_bits is 0 unless the order type is 0, so nothing is skipped here for types 1 and 2.
  bits.Skip(counting_.order_bits);
  if (counting_.order_has_changes) bits.ReadSe();
  if (has_second_change && (counting_.order_type == 0 || counting_.order_has_changes)) bits.ReadSe();
  if (picture_set_.has_redundant) bits.ReadUe();
}

bool KeyReferences::StaysReference(std::span<const uint8_t> slice) const {
  const Head head(slice);
  BitReader bits = head.Bits();
  bits.ReadUe();
  bits.ReadUe();
  SkipCounts(true, bits);
  bits.Skip(1);
  return bits.Flag() && bits.Ok();
}

// By default a P picture refers to the one before it. One that refers to the key frame alone has to say so.
bool KeyReferences::NamesReference(std::span<const uint8_t> slice) const {
  constexpr uint32_t kPSlice = 0, kOnlyPSlices = 5;
  const Head head(slice);
  BitReader bits = head.Bits();
  const bool begins_picture = bits.ReadUe() == 0;
  const uint32_t type = bits.ReadUe();
  if (!begins_picture || (type != kPSlice && type != kOnlyPSlices)) return false;
  SkipCounts(false, bits);
  // A slice may override the picture set's number of references. It is stored less one, so a 0
  // read here means one reference.
  const uint32_t references = bits.Flag() ? bits.ReadUe() + 1 : picture_set_.references;
  return references == 1 && bits.Flag() && bits.Ok();
}

// The key frame's temporal layer refers to nothing above it, and the layer of these pictures only to itself and that.
bool KeyReferences::HevcRefersToKey(std::span<const uint8_t> frame) {
  constexpr uint32_t kSequenceSet = 33;
  for (const Unit unit : Units(frame, 3)) {
    const uint32_t type = unit[0] >> 1;
    const uint32_t layer = unit[1] & 7;
    // The field holds the number of temporal layers less one, so a value of 2 means three layers.
    if (type == kSequenceSet) keeps_key_ = (unit[2] >> 1 & 7) >= 2;
    if (type >= 32) continue;
    const bool begins_picture = unit[2] & 0x80;
    // The layer field is the temporal layer plus one. Header bytes 02 02 give type 1 and layer 2,
    // which passes only while no picture of layer 1 has come since the key frame.
    if (type < 16 && layer > 1) return unit[0] == 0x02 && layer == 2 && begins_picture && !has_base_pictures_;
    has_base_pictures_ = type < 16;
    break;
  }
  return false;
}

}  // namespace zelvo
