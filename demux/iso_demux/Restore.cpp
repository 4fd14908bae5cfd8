/*
 * Turns a stored sample, in place, into a frame that a decoder can read. RestoreLead tells how
 * many bytes have to be free in front of the sample, and restore_frame_data works the same number
 * out again to find where the sample begins, so the entry must not change between the two calls.
 * The codec then decides what is put in front, replaced or cut off. Parameter sets that differ
 * from the stored ones mark the entry as superseded, and from then on RestoreLead leaves no room
 * for the head.
 */
#include "demux/iso_demux/Restore.h"

#include <algorithm>
#include <cstring>

#include "common/ByteReader.h"
#include "common/StartCode.h"
#include "demux/iso_demux/IsoDemux.h"
#include "demux/payload/AdtsHeader.h"

namespace zelvo::iso {

namespace {

using Area = std::span<uint8_t>;

enum class Unit { kOther, kVideoSet, kSequenceSet, kPictureSet, kDelimiter };

// H.264 keeps the type in the low five bits, H.265 in the six above the lowest: 0x67 & 31 is 7 and
// 0x42 >> 1 & 63 is 33, both sequence sets.
Unit UnitType(uint32_t codec, uint8_t header) {
  const bool h264 = codec == kIsoH264;
  const int type = h264 ? header & 31 : header >> 1 & 63;
  if (!h264 && type == 32) return Unit::kVideoSet;
  if (type == (h264 ? 7 : 33)) return Unit::kSequenceSet;
  if (type == (h264 ? 8 : 34)) return Unit::kPictureSet;
  return type == (h264 ? 9 : 35) ? Unit::kDelimiter : Unit::kOther;
}

// Decoders are made for the first sequence parameter set of a key frame, so an outdated one must not stand there.
bool ReplacesHead(const SampleEntry& entry, std::span<const uint8_t> sample) {
  // An unknown sequence set alone doesn't replace the head; a picture set has to follow it in the
  // same sample.
  bool other_sequence = false;
  for (ByteReader in(sample); in.Ok() && in.Left() > 0;) {
    const std::span<const uint8_t> bytes = in.Take(in.U32Be());
    const Unit unit = bytes.empty() ? Unit::kOther : UnitType(entry.codec, bytes[0]);
    if (unit == Unit::kPictureSet && other_sequence) return true;
    other_sequence |= unit == Unit::kSequenceSet && !entry.IsInHead(bytes);
  }
  return false;
}

// Moves the units to the front of the area, start codes in place of their lengths. What is written never reaches
// what is still to be read: the head has its room in front of the sample.
uint32_t restore_nal_units(SampleEntry& entry, bool key, Delimiter delimiter, Area area, uint32_t* length) {
  constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
  constexpr size_t kPrefix = 4;
  const auto head = entry.Head();
  size_t read = RestoreLead(entry, key);
  size_t written = 0;
  const bool with_head = read != 0 && !ReplacesHead(entry, area.subspan(read));
  const auto write_head = [&] {
    if (with_head)
      written = static_cast<size_t>(std::copy(head.begin(), head.end(), area.begin() + written) - area.begin());
  };
  // Four bytes or fewer at the end can't hold a length and a unit, and are dropped.
  while (area.size() - read > kPrefix) {
    const size_t size = ByteReader(area.subspan(read)).U32Be();
    read += kPrefix;
    if (size > area.size() - read) return kIsoBadSize;
    if (size == 0) continue;
    const size_t from = read;
    read += size;
    const Unit unit = UnitType(entry.codec, area[from]);
    const bool first = written == 0;
    // This acts on later key frames only, since with_head is settled before the loop.
    if (unit != Unit::kOther && unit != Unit::kDelimiter) entry.superseded |= !entry.IsInHead(area.subspan(from, size));
    // A delimiter that leads goes in front of the head, so the head waits for it. Further ones in
    // the sample are dropped.
    const bool leads = unit == Unit::kDelimiter && delimiter == Delimiter::kBeforeParameterSets;
    if (leads && !first) continue;
    if (first && !leads) write_head();
    std::memmove(&area[written + kPrefix], &area[from], size);
    std::copy(std::begin(kStartCode), std::end(kStartCode), area.begin() + written);
    written += kPrefix + size;
    // Not before the delimiter has moved, as the head may cover the place it came from. With a
    // head of 40 bytes and a delimiter of 2, the delimiter goes from 44 to 4 and the head fills 6
    // to 46, just where the next length is read.
    if (leads) write_head();
  }
  *length = static_cast<uint32_t>(written);
  return kIsoOk;
}

void Keep(Area area, size_t from, size_t size, uint32_t* length) {
  std::memmove(area.data(), area.data() + from, size);
  *length = static_cast<uint32_t>(size);
}

// Whether a sample of MPEG-4 video has a layer header of its own in front of its picture, and not the stored one.
bool HasOtherLayer(std::span<const uint8_t> sample, const SampleEntry& entry) {
  constexpr uint8_t kLayer = 0x20, kPicture = 0xB6;
  for (const zelvo::Unit unit : Units(sample)) {
    if (unit[0] == kPicture) break;
    if ((unit[0] & 0xF0) == kLayer) return !entry.IsInHead(unit.Payload());
  }
  return false;
}

uint32_t restore_vehicle_data(Area area, uint32_t* length) {
  constexpr size_t kHeader = 12;
  constexpr uint8_t kFilled = 0x40;
  if (area.size() < kHeader) return kIsoBadSize;
  // The last byte counts the filler, itself included in what is cut off: of 40 bytes ending in 3,
  // 40 - 12 - 3 = 25 remain.
  const size_t filler = area[9] & kFilled ? area.back() : 0;
  if (filler > area.size() - kHeader) return kIsoBadSize;
  Keep(area, kHeader, area.size() - kHeader - filler, length);
  return kIsoOk;
}

}  // namespace

uint32_t RestoreLead(const SampleEntry& entry, bool key) {
  if (entry.codec == kIsoAac) return kAdtsHeaderSize;
  return key && !entry.superseded ? static_cast<uint32_t>(entry.Head().size()) : 0;
}

uint32_t restore_frame_data(SampleEntry& entry, bool key, Delimiter delimiter, Area area, uint32_t* length) {
  constexpr size_t kTextLength = 2;
  // Taken before the entry can be marked as superseded below: RestoreLead would then answer 0, and
  // the free bytes would pass for part of the sample.
  const auto sample_size = static_cast<uint32_t>(area.size() - RestoreLead(entry, key));
  switch (entry.codec) {
    case kIsoH264:
    case kIsoH265:
      return restore_nal_units(entry, key, delimiter, area, length);
    case kIsoAac:
      WriteAdtsHeader(area.data(), AdtsVersion::kMpeg2, entry.rate_index, entry.channels, sample_size);
      break;
    case kIsoMpeg4:
      if (HasOtherLayer(area.last(sample_size), entry)) entry.superseded = true;
      if (entry.superseded) {
        // A key frame may still have room for the head in front, which has to be closed.
        Keep(area, area.size() - sample_size, sample_size, length);
        return kIsoOk;
      }
      if (key) std::copy(entry.Head().begin(), entry.Head().end(), area.begin());
      break;
    case kIsoText:
      if (area.size() < kTextLength) return kIsoBadSize;
      Keep(area, kTextLength, area.size() - kTextLength, length);
      return kIsoOk;
    case kIsoVehicleData:
      return restore_vehicle_data(area, length);
    default:
      break;
  }
  *length = static_cast<uint32_t>(area.size());
  return kIsoOk;
}

}  // namespace zelvo::iso
