#include "demux/iso_demux/Restore.h"

#include <algorithm>
#include <cstring>

#include "common/ByteReader.h"
#include "demux/iso_demux/IsoDemux.h"
#include "demux/payload/AdtsHeader.h"

namespace zelvo::iso {

namespace {

using Area = std::span<uint8_t>;

enum class Unit { kOther, kParameterSet, kDelimiter };

Unit UnitType(uint32_t codec, uint8_t header) {
  if (codec == kIsoH264) {
    const int type = header & 31;
    return type == 7 || type == 8 ? Unit::kParameterSet : type == 9 ? Unit::kDelimiter : Unit::kOther;
  }
  const int type = header >> 1 & 63;
  return type >= 32 && type <= 34 ? Unit::kParameterSet : type == 35 ? Unit::kDelimiter : Unit::kOther;
}

// Moves the units to the front of the area, start codes in place of their lengths. What is written never reaches
// what is still to be read: the head has its room in front of the sample.
uint32_t restore_nal_units(SampleEntry& entry, bool key, Delimiter delimiter, Area area, uint32_t* length) {
  constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
  constexpr size_t kPrefix = 4;
  const auto head = entry.Head();
  size_t read = RestoreLead(entry, key);
  size_t written = 0;
  const bool with_head = read != 0;
  const auto write_head = [&] {
    if (with_head)
      written = static_cast<size_t>(std::copy(head.begin(), head.end(), area.begin() + written) - area.begin());
  };
  while (area.size() - read > kPrefix) {
    const size_t size = ByteReader(area.subspan(read)).U32Be();
    read += kPrefix;
    if (size > area.size() - read) return kIsoBadSize;
    if (size == 0) continue;
    const size_t from = read;
    read += size;
    const Unit unit = UnitType(entry.codec, area[from]);
    const bool first = written == 0;
    if (unit == Unit::kParameterSet && !entry.superseded) {
      entry.superseded = std::ranges::search(head, area.subspan(from, size)).empty();
    }
    const bool leads = unit == Unit::kDelimiter && delimiter == Delimiter::kBeforeParameterSets;
    if (leads && !first) continue;
    if (first && !leads) write_head();
    std::memmove(&area[written + kPrefix], &area[from], size);
    std::copy(std::begin(kStartCode), std::end(kStartCode), area.begin() + written);
    written += kPrefix + size;
    if (leads) write_head();
  }
  *length = static_cast<uint32_t>(written);
  return kIsoOk;
}

void Keep(Area area, size_t from, size_t size, uint32_t* length) {
  std::memmove(area.data(), area.data() + from, size);
  *length = static_cast<uint32_t>(size);
}

uint32_t restore_vehicle_data(Area area, uint32_t* length) {
  constexpr size_t kHeader = 12;
  constexpr uint8_t kFilled = 0x40;
  if (area.size() < kHeader) return kIsoBadSize;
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
  const auto sample_size = static_cast<uint32_t>(area.size() - RestoreLead(entry, key));
  switch (entry.codec) {
    case kIsoH264:
    case kIsoH265:
      return restore_nal_units(entry, key, delimiter, area, length);
    case kIsoAac:
      WriteAdtsHeader(area.data(), AdtsVersion::kMpeg2, entry.rate_index, entry.channels, sample_size);
      break;
    case kIsoMpeg4:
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
