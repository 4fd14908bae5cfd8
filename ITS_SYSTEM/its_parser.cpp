#include "ITS_SYSTEM/its_parser.h"

#include <algorithm>

namespace {

class ItsReader : public IntelReader {
 public:
  explicit ItsReader(const INTEL_RECORD& record) : IntelReader({record.data, record.length}, record.length) {}

  uint8_t Byte(unsigned bits) { return static_cast<uint8_t>(Bits(bits)); }
  // 0 to 1.
  float Unit() { return static_cast<float>(Bits(16)) / 65535.0f; }
  IntelPoint Point() {
    const float x = Unit();
    return {x, Unit()};
  }
  IntelRect Rect() {
    const IntelPoint corner = Point();
    const IntelPoint size = Point();
    return {corner.x, corner.y, size.x, size.y};
  }
};

bool IsEmpty(const INTEL_RECORD& record) {
  return !record.data || record.length == 0;
}

}  // namespace

uint32_t ITS_TARGET_LIST_sys_parse(IntelTargets* targets, const INTEL_RECORD& record) {
  if (!targets || IsEmpty(record)) return kIntelNoData;
  ItsReader reader(record);
  reader.SkipBits(1);
  const uint32_t extra = reader.Bits(3) * 4;
  reader.SkipBits(4);
  targets->count = static_cast<uint8_t>(std::min(reader.Bits(8), ZELVO_MOST_TARGETS));
  for (uint32_t i = 0; i < targets->count; ++i) {
    IntelTarget& target = targets->target[i];
    target.flag = reader.Byte(1);
    const uint32_t part = reader.Bits(15) << 16;
    target.id = part | reader.Bits(16);
    target.type = reader.Byte(8);
    target.rect = reader.Rect();
    reader.SkipBits(extra);
  }
  return reader.Result();
}

uint32_t ITS_AID_INFO_sys_parse(IntelIncident* incident, const INTEL_RECORD& record) {
  if (!incident || !record.data) return kIntelNoData;
  ItsReader reader(record);
  incident->present = reader.Byte(1);
  incident->state = reader.Byte(2);
  reader.SkipBits(1);
  incident->type = reader.Byte(3);
  incident->flag = reader.Byte(1);
  incident->lane = reader.Bits(8);
  incident->rect = reader.Rect();
  reader.SkipBits(8);
  incident->value = reader.Bits(16);
  incident->arrow[0] = reader.Point();
  incident->arrow[1] = reader.Point();
  return reader.Result();
}

uint32_t ITS_TPS_INFO_sys_parse(IntelLaneStatistics* statistics, const INTEL_RECORD& record) {
  if (!statistics || IsEmpty(record)) return kIntelNoData;
  ItsReader reader(record);
  statistics->count = reader.Byte(4);
  reader.SkipBits(1);
  const uint32_t extra = reader.Bits(3) * 4;
  reader.SkipBits(24);
  if (statistics->count > ZELVO_MOST_LANES) return kIntelOutOfRange;
  for (uint32_t i = 0; i < statistics->count; ++i) {
    IntelLaneStatistic& lane = statistics->lane[i];
    lane.lane = reader.Bits(4);
    lane.flag = reader.Bits(1);
    lane.state = reader.Bits(3);
    lane.count[1] = reader.Bits(8);
    lane.count[0] = reader.Bits(16);
    lane.count[2] = reader.Bits(16);
    lane.count[3] = reader.Bits(16);
    lane.ratio[0] = reader.Unit();
    lane.length = reader.Bits(16);
    lane.area[0] = reader.Unit();
    lane.area[1] = reader.Unit();
    for (uint32_t k = 1; k < 5; ++k) lane.ratio[k] = reader.Unit();
    lane.area[2] = reader.Unit();
    lane.kind = reader.Bits(8);
    for (uint32_t& number : lane.number) number = reader.Bits(16);
    lane.value = reader.Bits(8);
    reader.SkipBits(extra);
  }
  return reader.Result();
}

uint32_t ITS_TPS_RULE_LIST_sys_parse(IntelLaneRules* rules, const INTEL_RECORD& record) {
  constexpr uint32_t kLeastPoints = 4;
  if (!rules || IsEmpty(record)) return kIntelNoData;
  ItsReader reader(record);
  rules->count = reader.Bits(4);
  reader.SkipBits(1);
  const uint32_t extra = reader.Bits(3) * 4;
  if (rules->count > ZELVO_MOST_LANES) return kIntelOutOfRange;
  for (uint32_t i = 0; i < rules->count; ++i) {
    IntelLaneRule& lane = rules->lane[i];
    lane.lane = reader.Byte(4);
    for (uint8_t& flag : lane.flag) flag = reader.Byte(1);
    lane.value = reader.Bits(16);
    lane.state = reader.Bits(1);
    lane.type = reader.Bits(2);
    for (IntelPoint& point : lane.line) point = reader.Point();
    lane.region.count = reader.Bits(6);
    if (lane.region.count < kLeastPoints || lane.region.count > ZELVO_MOST_POINTS) return kIntelOutOfRange;
    for (uint32_t k = 0; k < lane.region.count; ++k) lane.region.point[k] = reader.Point();
    reader.SkipBits(extra);
  }
  return reader.Result();
}
